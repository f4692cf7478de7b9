// The stream depends on settings and pictures alone.
#include <gtest/gtest.h>

#include "api/host_support.h"

namespace {

using test_host::Clip;

struct Case {
  const char* name;
  int preset;
  Clip clip;
  test_host::Fields fields;
};

const Case kCases[] = {
    {"Constant", 5, Clip{176, 144}, {}},
    {"Deep", 6, Clip{176, 144, 10}, {}},
    {"Mbaff", 5, Clip{352, 304}, {{"interlace_mode", 2}}},
    {"Rate", 5, Clip{176, 144}, {{"bit_rate_mode", 2}, {"bit_rate", 300000}, {"max_bit_rate", 600000}}},
    {"Slices", 5, Clip{176, 144}, {{"slice_arg", 3}}},
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class SameBytes : public testing::TestWithParam<Case> {
 protected:
  // The fields of the case come first and `more` goes behind them. Just the stream is kept of the
  // result, so the comparisons below cover the bytes and not the records beside them.
  test_host::Bytes encode(test_host::Fields more) {
    test_host::Fields fields = GetParam().fields;
    fields.insert(fields.end(), more.begin(), more.end());
    const OutVideoSettings settings = test_host::make_settings(GetParam().preset, GetParam().clip, fields);
    return test_host::encode(settings, GetParam().clip, 20, false).stream;
  }
};

TEST_P(SameBytes, ForEveryProcessorTier) {
  // `cpu_opt` 0 gives the stream that the four tiers are held against. Threads and pictures in
  // flight are the same in these five runs, which leaves the tier as the one difference.
  const test_host::Bytes best = encode({{"cpu_opt", 0}, {"num_threads", 2}, {"num_parallel_pics", 1}});
  for (int tier : {1, 5, 7, 9})
    EXPECT_TRUE(encode({{"cpu_opt", tier}, {"num_threads", 2}, {"num_parallel_pics", 1}}) == best)
        << "cpu_opt " << tier;
}

TEST_P(SameBytes, ForEveryNumberOfThreads) {
  // Each number of pictures in flight has a reference of its own, because under rate control that
  // number may change the stream.
  for (int in_flight : {1, 3}) {
    const test_host::Bytes one = encode({{"num_threads", 1}, {"num_parallel_pics", in_flight}});
    // 8 stands here twice, so that a repeated run is compared as well.
    for (int threads : {2, 5, 8, 8})
      EXPECT_TRUE(encode({{"num_threads", threads}, {"num_parallel_pics", in_flight}}) == one)
          << threads << " threads, " << in_flight << " pictures in flight";
  }
}

INSTANTIATE_TEST_SUITE_P(Streams, SameBytes, testing::ValuesIn(kCases),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
