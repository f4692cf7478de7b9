// What goes wrong in a session is told: by the result of a call, by a message, or by both.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <random>

#include "api/host_support.h"
#include "ratecontrol/annex_c_stream.h"

namespace {

using test_host::Bytes;
using test_host::Clip;
using test_host::Fields;
using test_host::Host;
using Results = std::vector<int>;

// Each failure is a function that drives a session into one kind of trouble and returns the
// results of its calls, 0 for success and 1 for failure. A table pairs it with the expected
// results and with a piece of each expected message, and a single test body runs the rows.
// Messages are emptied before a run and taken after it, so that one too many is noticed as well as
// one that is missing.
constexpr int kHigh = 5, kIntraClass100 = 19, kDash = 76;
constexpr Clip kSmall{64, 48};

Results refuse_the_last_pictures(bool flush) {
  Host host(test_host::make_settings(kHigh, kSmall, {{"buffering", 1}}), kSmall);
  host.sink.accept_bytes = 1;
  host.init();
  host.put_frames(3);
  // The elements of a braced list are evaluated from left to right, so flush, abort and end run in
  // this order. All three have to report the failure, while the message comes once.
  if (flush) return {host.flush(), host.flush(true), host.done()};
  return {host.done()};
}

constexpr Clip kIntraClip{
    .width = 1280, .height = 720, .depth = 10, .wide_chroma = true, .rate = 60000 / 1001.0};

Results put_a_unit_of_another_layout() {
  Host host(test_host::preset_settings(kIntraClass100, kIntraClip), kIntraClip);
  host.init();
  Bytes unit(100, 0x55);
  ReencodeSideInfo info{H264_SIDE_PRECODED, 0, uint32_t(unit.size()), unit.data(), nullptr};
  // The unit is accepted when it is put, and only the end of the session reports its loss. Until
  // then info and unit have to stay alive.
  return {host.put(H264_FRAME_SIDE_INFO, {reinterpret_cast<uintptr_t>(&info)}), host.done()};
}

Results overrun_an_intra_class() {
  Host host(test_host::preset_settings(kIntraClass100, kIntraClip), kIntraClip);
  host.init();
  // Two samples per pixel: one of luma and, with wide chroma, half a one each of Cb and Cr.
  std::vector<uint16_t> noise(kIntraClip.width * kIntraClip.height * 2);
  std::mt19937 random(1);
  // Each sample is either 0 or 1023, the extremes of 10 bits, which hardly compresses.
  for (uint16_t& sample : noise) sample = random() % 2 * 1023;
  const auto put = [&] {
    return h264OutVideoPutFrame(host.encoder, reinterpret_cast<uint8_t*>(noise.data()), kIntraClip.stride(),
                                kIntraClip.width, kIntraClip.height, kIntraClip.fourcc(), 0, nullptr);
  };
  // An overrun is only a warning here: every call succeeds.
  const Results results = {put(), put(), host.done()};
  EXPECT_GE(host.sink.units.size(), 2u) << "both are delivered";
  return results;
}

constexpr Clip kRateClip{176, 144};

OutVideoSettings with_rate(int rate) {
  OutVideoSettings s = test_host::preset_settings(kDash, kRateClip);
  s.level_id = 30;
  s.bit_rate_mode = 0;
  s.bit_rate = s.max_bit_rate = rate;
  s.cpb_size_scale = 8;  // steps of 512 bytes
  // 749568 bytes last about 1 s at 6000000 bits a second but 6 s at 1000000, so a low rate can
  // leave the stream much further ahead than a high one.
  s.bit_rate_buffer_size = 1464 * 512;
  // As many pictures as each rate gets below, so that every change meets an IDR picture at once.
  s.idr_interval = 25;
  s.vcsd_mode = 0;
  return s;
}

// Each rate for a second. The stream has to show those that were accepted.
Results change_a_constant_rate(const std::vector<int>& rates, const Fields& at_first = {}) {
  OutVideoSettings first = with_rate(rates[0]);
  for (const auto& [name, value] : at_first) test_host::set_field(first, name, value);
  Host host(first, kRateClip);
  host.init();
  Results results;
  std::vector<int> expected;
  for (const int rate : rates) {
    // The first update repeats the settings in force, which gives one result for each rate.
    const OutVideoSettings s = results.empty() ? first : with_rate(rate);
    results.push_back(h264OutVideoUpdateSettings(host.encoder, &s));
    // A refused rate leaves the previous one in force: 1000000, 4000000, 1500000 with the second
    // refused should show as 1000000, 1000000, 1500000.
    expected.push_back(results.back() == 0 ? rate : expected.back());
    host.put_frames(25);
  }
  EXPECT_EQ(host.done(), 0);
  EXPECT_EQ(annex_c::faults(annex_c::read_schedule(host.sink.stream)), "");
  const auto units = referee::read_stream(host.sink.stream);
  // Unit 25 * i is the first picture after update i. The stream states its rate in steps of at
  // least 64 bits a second, so 5555555 can't be met exactly.
  for (size_t i = 0; i < rates.size(); ++i)
    EXPECT_NEAR(units.at(25 * i).sps().vui.nal_hrd.bit_rate(), expected[i], expected[i] / 1000);
  return results;
}

constexpr size_t kUserDataBytes = 54321;  // nothing else is about that large

void* no_room_for_user_data(const char* name) {
  void* (*const allocate)(size_t) = [](size_t size) {
    // A range rather than one size, since a copy may ask for some bytes beyond the data. Other
    // sizes are served as usual.
    return size >= kUserDataBytes && size < kUserDataBytes + 200 ? nullptr : std::malloc(size);
  };
  // Both functions are replaced together, because what std::malloc gave has to go back to
  // std::free.
  if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(allocate);
  if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(&std::free);
  return test_host::resources()(name);
}

Results lose_user_data(uint32_t option) {
  Host host(test_host::make_settings(kHigh, kSmall, {}), kSmall, no_room_for_user_data);
  host.init();
  Bytes text(kUserDataBytes, 'x');
  UserDataRecord record{2, uint32_t(text.size()), text.data(), 0, nullptr, 0, 0};
  // The first picture is refused with its user data and the second goes in without any, so the
  // stream has a single picture.
  const Results results = {host.put(option, {reinterpret_cast<uintptr_t>(&record)}), host.put(), host.done()};
  EXPECT_EQ(referee::read_stream(host.sink.stream).size(), 1u);
  return results;
}

// The statistics file is a link to `target`, in a folder of its own.
Results run_a_first_pass_into(const char* target) {
  namespace fs = std::filesystem;
  // The file is opened by a name without a folder, so the working directory is moved for the run
  // and restored before the folder is removed.
  const fs::path before = fs::current_path(),
                 folder = testing::TempDir() + "first" + std::to_string(getpid());
  fs::create_directory(folder);
  fs::current_path(folder);
  Host host(test_host::make_settings(kHigh, kSmall, {{"bit_rate_mode", 2}}), kSmall);
  Results results = {host.init(H264_INIT_FILE_PASS)};
  // The link is made after the session has started and before its first picture. A target in a
  // folder that doesn't exist can't be created; /dev/full can be opened, but writing to it fails
  // for want of space.
  fs::create_symlink(target, "avcstat.log");
  host.put_frames(3);
  results.push_back(host.done());
  fs::current_path(before);
  fs::remove_all(folder);
  return results;
}

struct Failure {
  const char* name;
  Results (*run)();
  Results results;
  std::vector<const char*> messages;  // a piece of each
};
// Lets GoogleTest show the name of a case instead of its raw bytes.
void PrintTo(const Failure& f, std::ostream* out) { *out << f.name; }

const Failure kFailures[] = {
    {"OutputInFlush", [] { return refuse_the_last_pictures(true); }, {1, 1, 1}, {"Unable to transfer"}},
    {"OutputInDone", [] { return refuse_the_last_pictures(false); }, {1}, {"Unable to transfer"}},
    {"PrecodedUnit", put_a_unit_of_another_layout, {0, 1}, {"was dropped"}},
    {"RateComesBack",
     [] {
       return change_a_constant_rate({6000000, 500000, 6000000, 700000, 6000000});
     },
     {0, 0, 0, 0, 0},
     {}},
    {"RateBetweenTheStepsOfTheBuffer",
     [] {
       return change_a_constant_rate({4000000, 5555555}, {{"vbv_buffer_fullness", 0}});
     },
     {0, 0},
     {}},
    {"RateWasVariable",
     [] {
       return change_a_constant_rate({4000000, 4000000}, {{"bit_rate_mode", 2}});
     },
     {0, 0},
     {}},
    {"RateOutOfReach",
     [] {
       // At 1000000 bits a second the buffer can hold a lead of 6 s. Kept at 4000000 that would
       // take about 3000000 bytes, at 1500000 only 1124352.
       return change_a_constant_rate({1000000, 4000000, 1500000});
     },
     {0, 1, 0},
     {"can't rise above"}},
    {"UserData",
     [] { return lose_user_data(H264_FRAME_USER_DATA); },
     {1, 0, 0},
     {"user data copy", "failed to attach"}},
    {"IdrUserData",
     [] { return lose_user_data(H264_FRAME_IDR_USER_DATA); },
     {1, 0, 0},
     {"user data copy", "failed to attach"}},
    {"StatisticsNotCreated",
     [] { return run_a_first_pass_into("nowhere/file"); },
     {0, 0},
     {"can't be created"}},
    {"StatisticsNotWritten", [] { return run_a_first_pass_into("/dev/full"); }, {0, 0}, {"can't be written"}},
    {"IntraOverrun", overrun_an_intra_class, {0, 0, 0}, {"Warning: picture 0 takes"}},
};

class Failures : public testing::TestWithParam<Failure> {};

TEST_P(Failures, AreTold) {
  const Failure& failure = GetParam();
  // Drops what earlier tests have left behind.
  test_host::take_messages();
  EXPECT_EQ(failure.run(), failure.results);
  const std::vector<std::string> messages = test_host::take_messages();
  // Has to stop the test on a mismatch, as the loop uses the same index for both lists.
  ASSERT_EQ(messages.size(), failure.messages.size()) << testing::PrintToString(messages);
  for (size_t i = 0; i < messages.size(); ++i)
    EXPECT_NE(messages[i].find(failure.messages[i]), std::string::npos) << messages[i];
}

TEST(ConstantRate, IsNotHeldBackByABufferThatNobodyFollowed) {
  OutVideoSettings free = with_rate(1000000);
  free.video_type = kHigh;
  free.bit_rate_mode = 2;
  // Without this no buffer is followed, so there is no lead to carry over, and the rise from
  // 1000000 to 4000000 that RateOutOfReach sees refused is accepted.
  free.hrd_maintain = 0;
  Host host(free, kRateClip);
  ASSERT_EQ(host.init(), 0);
  host.put_frames(25);
  const OutVideoSettings constant = with_rate(4000000);
  EXPECT_EQ(h264OutVideoUpdateSettings(host.encoder, &constant), 0);
  host.put_frames(1);
  EXPECT_EQ(host.done(), 0);
  EXPECT_NEAR(referee::read_stream(host.sink.stream).at(25).sps().vui.nal_hrd.bit_rate(), 4000000, 4000);
}

INSTANTIATE_TEST_SUITE_P(Session, Failures, testing::ValuesIn(kFailures),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
