// The second pass: what it plans from the statistics of the first, and what it tells of them.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "ratecontrol/stats_file.h"
#include "ratecontrol/stream_model_support.h"

namespace h264 {
namespace {

// What a first pass leaves in memory, header included.
std::vector<u8> statistics(const std::vector<RcPictureRecord>& records) {
  // The controller has to accept a default-constructed header, since the tests below demand pass
  // number 2 from these bytes.
  const StatisticsHeader header;
  std::vector<u8> bytes(sizeof header + records.size() * sizeof(RcPictureRecord));
  std::memcpy(bytes.data(), &header, sizeof header);
  std::memcpy(bytes.data() + sizeof header, records.data(), records.size() * sizeof(RcPictureRecord));
  return bytes;
}

// The context handed to the controller holds pointers to the members of this fixture, so they have
// to stay in place while a controller is in use. A further Create() overwrites the same members
// and is meant for after the previous controller is gone.
class SecondPassController : public testing::Test {
 protected:
  HostPtr<RateControl> Create(const std::vector<RcPictureRecord>& records) {
    stored_ = statistics(records);
    links_.stat_in_buffer = stored_.data();
    // Defaults come first because they fill both structures; the values set below must survive
    // them.
    set_default_settings(&settings_, &format_);
    format_.Width = 1280, format_.Height = 720;
    settings_.RCMode = static_cast<i32>(RateMode::Vbr);
    settings_.Pass = 2;
    settings_.StatInSize = static_cast<i32>(stored_.size());
    settings_.UpdateStatFile = 0;
    settings_.StatFirstRecord = first_;
    // Derived only now, when size and settings are final.
    params_ = derive_stream_params(settings_, format_);
    context_.settings = &settings_, context_.links = &links_, context_.format = &format_;
    context_.sps = &params_.sps, context_.aux = &params_.aux;
    context_.luma = &params_.luma, context_.chroma = &params_.chroma, context_.mb_map = &params_.mb_map;
    return create_rate_control(context_);
  }

  EncSettings settings_{};
  PictureFormat format_;
  StreamParams params_;
  SettingsLinks links_;
  CodingContext context_;
  std::vector<u8> stored_;
  // Records to leave out at the start of the statistics. Create() reads it, so set it before the
  // call.
  i32 first_ = 0;
};

// Coding order I P B, displayed as I B P.
TEST_F(SecondPassController, FindsRecordsByDisplayOrder) {
  std::vector<RcPictureRecord> records(6);
  const int types[] = {kPictureI, kPictureP, kPictureB}, shown[] = {0, 2, 1};
  for (int i = 0; i < 6; ++i) {
    RcPictureRecord& r = records[i];
    // For example i = 4 is a P with number 3 + 2 = 5 and qp 24. The qp is different in each record
    // and so tells which one a lookup found.
    r.type = types[i % 3], r.number = i / 3 * 3 + shown[i % 3], r.flags = kPicFrame;
    r.qp = 20 + i, r.duration = 2, r.gop_time = 2 * i, r.next_gop_time = 2 * i + 2, r.residual_bits = 50000;
  }
  // Once with both groups and once without the first, whose three records are then skipped.
  for (first_ = 0; first_ <= 3; first_ += 3) {
    const auto control = Create(records);
    EXPECT_EQ(control->GetPassNumber(), 2);
    EXPECT_EQ(control->GetStatsRecordCount(), 6 - first_);
    ASSERT_NE(control->GetStatsRecord(2), nullptr);
    // Display position 2 is the P, coded second. With first_ = 3 it is record 4, number 5, qp 24:
    // positions count from the first record taken, not from the start of the film.
    EXPECT_EQ(control->GetStatsRecord(2)->qp, 21 + first_);
    EXPECT_EQ(control->GetStatsRecord(1)->qp, 22 + first_);
    EXPECT_EQ(control->GetStatsRecord(-1), nullptr);
    EXPECT_EQ(control->GetStatsRecord(6 - first_), nullptr);
  }

  // The first picture beyond the plan ends it.
  first_ = 0;
  const auto control = Create(records);
  ASSERT_EQ(control->GetPassNumber(), 2);
  EncFrameContext c;
  c.flags = kPicFrame;
  // Coding numbers advance by two for each frame, so 12 is the seventh frame, while the plan has
  // six records.
  c.coding_number = 2 * 6;
  control->BeginPicture(c, false);
  // The controller goes on as in a single pass, and its records can no longer be looked up.
  EXPECT_EQ(control->GetPassNumber(), 1);
  EXPECT_EQ(control->GetStatsRecord(1), nullptr);
}

// Statistics come from outside: whatever passes for possible must lead to a plan, and soon.
TEST_F(SecondPassController, PlansFromAnyStatistics) {
  // The fixed seed repeats the same runs, so the run and picture in a failure message can be found
  // again.
  std::mt19937 random(1);
  // Spreads values evenly over magnitudes, from 0 to the largest. With 3000 and a random fraction
  // of 0.5 it gives 54 - 1 = 53, so about half the draws are that small and short or tiny cases
  // turn up often.
  const auto up_to = [&](double largest) {
    return static_cast<i32>(std::pow(largest + 1, random() / 4294967296.0)) - 1;
  };
  for (int run = 0; run < 60; ++run) {
    std::vector<RcPictureRecord> records(1 + up_to(3000));
    // Limits drawn once for each run, so that whole runs are small or huge. Halving the ticks
    // below keeps gop_time + duration near 1e9 at most, within 32 bits.
    const double bits = 1 + up_to(2e9), ticks = 1 + up_to(1e9);
    for (RcPictureRecord& r : records) {
      r.type = random() % 4, r.qp = random() % 53, r.number = up_to(5000), r.flags = random() % 1024;
      r.duration = up_to(ticks / 2), r.gop_time = up_to(ticks / 2), r.next_gop_time = r.gop_time + r.duration;
      r.residual_bits = up_to(bits), r.header_bits = up_to(bits), r.other_bits = up_to(bits);
      // The grain takes any 32-bit value, negative ones included.
      r.intra_mbs = up_to(1e6), r.grain_percent = static_cast<i32>(random());
    }
    const auto control = Create(records);
    ASSERT_EQ(control->GetPassNumber(), 2);
    EncFrameContext c;
    SourceFrameData frame;
    c.flags = kPicFrame;
    for (size_t i = 0; i < records.size(); ++i) {
      // Pictures with and without a source frame mix within a run.
      c.frame = records[i].intra_mbs > 0 || records[i].qp > kMaxQp ? &frame : nullptr;  // compressed input
      c.type = records[i].type;
      c.coding_number = static_cast<i32>(2 * i);
      const int qp = control->BeginPicture(c, false);
      ASSERT_TRUE(qp >= settings_.QuantMin && qp <= settings_.QuantMax) << "run " << run << " picture " << i;
    }
  }
}

// Statistics of a part, of a film that was cut or filtered since, of other groups: the rate holds, and no
// picture is given up for it.
TEST(SecondPass, HoldsTheRateWithStatisticsThatDoNotFit) {
  struct {
    const char* what;
    int first, count;  // records
    double detail;     // of the second pass, over that of the first
    int gop;
  } const cases[] = {{"a part", 500, 250, 1, 50},
                     {"one picture", 0, 1, 1, 50},
                     {"twice the detail", 0, 0, 2, 50},
                     {"less detail", 0, 0, 0.8, 50},
                     {"other groups", 0, 0, 1, 77}};
  const std::string file = testing::TempDir() + "misfit" + std::to_string(getpid()) + ".log";
  std::vector<ModelFrame> film = make_frames(1000, 50, 2);
  for (size_t i = 0; i < film.size(); ++i) film[i].detail = i / 250 % 2 ? 700 : 2500;
  for (const RateMode mode : {RateMode::Vbr, RateMode::Cbr}) {
    const auto run = [&](const std::vector<ModelFrame>& frames, int pass, int first, int count) {
      ModelCase c;
      c.tune = [&](EncSettings& s) {
        s.RCMode = static_cast<i32>(mode);
        s.AvgBitrate = 4000000;
        s.HssRate = s.CpbSize = mode == RateMode::Cbr ? 4000000 : 6000000;
        s.BFramesCount = 2;
        s.Pass = pass;
        s.UpdateStatFile = pass == 1;
        s.StatFirstRecord = first, s.StatRecordCount = count;
        std::strcpy(s.StatFile, file.c_str());
      };
      return run_model(c, frames);
    };
    run(film, 1, 0, 0);
    for (const auto& k : cases) {
      std::vector<ModelFrame> frames = make_frames(1000, k.gop, 2);
      // Detail is taken by position in the whole film, so this must come before the cut below. "A
      // part" then keeps film pictures 500 to 749, the ones its 250 records describe.
      for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = film[i].detail * k.detail;
      frames.erase(frames.begin(), frames.begin() + k.first);
      // With a single record the film stays at full length, and nearly all of it is coded without
      // statistics.
      if (k.count > 1) frames.resize(k.count);
      const ModelResult r = run(frames, 2, k.first, k.count);
      EXPECT_EQ(r.buffer_faults(), "") << k.what;
      i64 used = 0;
      int skipped = 0;
      for (const ModelPicture& p : r.pictures) used += p.slice_bits, skipped += p.emergency;
      const double seconds = double(frames.size()) / 25;
      // A deviation of 7.5% is allowed at the constant rate, 2% at the variable one.
      EXPECT_NEAR(double(used) / seconds, 4000000, mode == RateMode::Cbr ? 300000 : 80000) << k.what;
      EXPECT_EQ(skipped, 0) << k.what;
    }
  }
  std::remove(file.c_str());
}

// At a constant rate easy scenes can't save for later ones once the buffer is full, and hard ones can't take
// more than it holds. Within a scene nothing may show of that.
TEST(SecondPass, KeepsScenesSteadyAtAConstantRate) {
  const std::string file = testing::TempDir() + "steady" + std::to_string(getpid()) + ".log";
  std::vector<ModelFrame> frames = make_frames(1000, 50, 2);
  for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = i / 250 % 2 ? 3000 : 500;
  ModelResult r;
  // The second pass reads the file the first one wrote, and r keeps the result of the second only.
  for (const int pass : {1, 2}) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::Cbr);
      s.AvgBitrate = s.CpbSize = s.HssRate = 6000000;
      s.MaxIntraPeriod = 50;
      s.BFramesCount = 2;
      s.Pass = pass;
      s.UpdateStatFile = pass == 1;
      std::strcpy(s.StatFile, file.c_str());
    };
    r = run_model(c, frames);
  }
  std::remove(file.c_str());
  EXPECT_EQ(r.buffer_faults(), "");
  EXPECT_NEAR(r.bit_rate, 6000000, 60000);
  // Fifty pictures are one intra period, so each mean covers a like mix of picture types.
  const auto mean_qp = [&](size_t first) {
    double sum = 0;
    for (size_t i = first; i < first + 50; ++i) sum += r.pictures[i].qp;
    return sum / 50;
  };
  EXPECT_LT(r.filler, 0.19) << "the price of a hard end";
  // The first 50 pictures of each scene are left out, as the change may show there. In the first
  // scene the means from 50, 100, 150 and 200 are compared, each with the next.
  for (size_t scene = 0; scene < 1000; scene += 250)
    for (size_t i = scene + 50; i < scene + 200; i += 50)
      EXPECT_NEAR(mean_qp(i), mean_qp(i + 50), 1.2) << "pictures from " << i;
}

}  // namespace
}  // namespace h264
