#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <random>

#include "ratecontrol/stream_model_support.h"

namespace h264 {
namespace {

// 30 seconds whose detail changes every five.
std::vector<ModelFrame> changing_frames(int b) {
  std::vector<ModelFrame> frames = make_frames(750, 25, b);
  for (size_t i = 0; i < frames.size(); ++i) {
    frames[i].detail = i / 125 % 2 ? 2500 : 800;
    if (i % 125 == 0) frames[i].kind = FrameKind::SceneChange;
  }
  return frames;
}

double mean_qp(const ModelResult& r) {
  double sum = 0;
  for (const ModelPicture& p : r.pictures) sum += p.qp;
  return sum / r.pictures.size();
}

struct RateCase {
  RateMode mode;
  int rate, b;
  bool hrd;
  double error[2];  // allowed in each pass, in percent
  double filler[2] = {};
};

class AverageRate : public testing::TestWithParam<RateCase> {};

TEST_P(AverageRate, IsMetInOnePassAndInTwo) {
  const RateCase p = GetParam();
  const std::string file = testing::TempDir() + "rates" + std::to_string(getpid()) + ".log";
  const std::vector<ModelFrame> frames = changing_frames(p.b);
  double one_pass_qp = 0;
  for (const int pass : {1, 2}) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(p.mode);
      s.AvgBitrate = s.CpbSize = p.rate;
      s.HssRate = p.mode == RateMode::Cbr ? p.rate : p.rate * 3 / 2;
      s.HrdMaintain = p.hrd;
      s.MaxIntraPeriod = 25;
      s.BFramesCount = p.b;
      s.Pass = pass;
      s.UpdateStatFile = pass == 1;
      std::strcpy(s.StatFile, file.c_str());
    };
    const ModelResult r = run_model(c, frames);
    const double error = 100 * (r.bit_rate / p.rate - 1);
    EXPECT_NEAR(error, 0, p.error[pass - 1]) << "percent in pass " << pass;
    EXPECT_LE(100 * r.filler, p.filler[pass - 1]) << "a constant rate is met whatever the pictures get of it";
    EXPECT_LT(r.codings, 1.03);
    EXPECT_EQ(p.hrd ? r.buffer_faults() : "", "");
    if (pass == 1) one_pass_qp = mean_qp(r);
    EXPECT_LT(mean_qp(r), one_pass_qp + 1.2);  // planning costs little, for a rate that is met
  }
  std::filesystem::remove(file);
}

INSTANTIATE_TEST_SUITE_P(
    Modes, AverageRate,
    testing::Values(RateCase{RateMode::Vbr, 1500000, 0, true, {5.5, 0.5}},
                    RateCase{RateMode::Vbr, 4000000, 3, true, {3.5, 0.5}},
                    RateCase{RateMode::Vbr, 4000000, 0, false, {11, 1}},
                    RateCase{RateMode::Vbr, 20000000, 3, true, {3, 0.5}},
                    // The last scene is hard: a plan that fits it into the rate pads the easy ones.
                    RateCase{RateMode::Cbr, 1500000, 3, true, {1.2, 1.2}, {4, 16}},
                    RateCase{RateMode::Cbr, 4000000, 0, true, {1.5, 1.2}, {0.5, 0.5}},
                    RateCase{RateMode::Cbr, 20000000, 3, true, {1.2, 1.2}, {1.5, 10.5}}));

constexpr i32 kVariableRate = 1500000;  // with a peak of four times as much

ModelCase variable_rate(int intra_period, bool hrd) {
  ModelCase c;
  c.tune = [=](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Vbr);
    s.AvgBitrate = kVariableRate;
    s.HssRate = s.CpbSize = 4 * kVariableRate;
    s.HrdMaintain = hrd;
    s.MaxIntraPeriod = intra_period;
    s.BFramesCount = 2;
  };
  return c;
}

// By how many percent it is missed. A host that follows its network changes it a little with each group.
double rate_error(const std::vector<ModelFrame>& frames, int intra_period, bool hrd, bool changes = false) {
  ModelCase c = variable_rate(intra_period, hrd);
  c.changes_often = changes;
  if (changes) c.change = [](EncSettings& s) { s.AvgBitrate = 2 * kVariableRate + 20000 - s.AvgBitrate; };
  return 100 * (run_model(c, frames).bit_rate / kVariableRate - 1);
}

// The last third is ten times as hard as all before. It may cost more than its share, but not without bounds.
TEST(VariableRate, IsMetWhenTheEndIsHard) {
  std::vector<ModelFrame> frames = make_frames(750, 50, 2);
  for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = i < 500 ? 300 : 3000;
  for (const bool hrd : {false, true}) EXPECT_NEAR(rate_error(frames, 50, hrd), 0, hrd ? 9.5 : 12.5);
}

// A fixed camera: the I pictures take most of the bits.
TEST(VariableRate, IsMetWhereLittleMoves) {
  std::vector<ModelFrame> frames = make_frames(1500, 33, 2);
  for (ModelFrame& f : frames) f.motion = 0.02;
  for (const bool hrd : {false, true})
    for (const bool changes : {false, true})
      EXPECT_NEAR(rate_error(frames, 33, hrd, changes), 0, 10) << hrd << changes;
}

// Slides: text, then photographs, which cost far more, again and again.
TEST(VariableRate, IsMetWithSlides) {
  constexpr double kText = 2000, kPhotograph = 20000;
  constexpr size_t kSlide = 66, kSlidesOfAKind = 6;
  std::vector<ModelFrame> frames = make_frames(6600, 33, 2);
  for (size_t i = 0; i < frames.size(); ++i) {
    const size_t slide = i / kSlide;
    frames[i].motion = 0.005;
    frames[i].detail = slide / kSlidesOfAKind % 2 == 0 ? kText : kPhotograph * double(1 + slide % 3) / 2;
    if (i % kSlide == 0) frames[i].kind = FrameKind::SceneChange;
  }
  for (const bool changes : {false, true})
    EXPECT_NEAR(rate_error(frames, 33, true, changes), 0, 7) << changes;
}

// Ten seconds that cost several times the rate even at the largest QP. Ten seconds later an easy scene isn't
// starved for it any more.
TEST(VariableRate, RecoversFromASceneBeyondIt) {
  std::vector<ModelFrame> frames = make_frames(1250, 33, 2);
  for (size_t i = 250; i < 500; ++i) frames[i].detail = 60000;
  for (const size_t i : {250, 500}) frames[i].kind = FrameKind::SceneChange;
  for (const int buffer_seconds : {1, 20}) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::Vbr);
      s.AvgBitrate = 4000000;
      s.HssRate = 10 * s.AvgBitrate;
      s.CpbSize = buffer_seconds * s.AvgBitrate;
      s.MaxIntraPeriod = 33;
      s.BFramesCount = 2;
    };
    const std::vector<ModelPicture> pictures = run_model(c, frames).pictures;
    const auto mean = [&](size_t from, size_t to) {
      double sum = 0;
      for (size_t i = from; i < to; ++i) sum += pictures[i].qp;
      return sum / double(to - from);
    };
    EXPECT_LT(mean(750, 1250), mean(100, 250) + 4) << buffer_seconds << " seconds of buffer";
  }
}

// A film in long groups that takes a little more than its rate: I pictures cost too little to pay for it.
TEST(VariableRate, KeepsRareIPicturesFine) {
  constexpr i32 kMbs = 3600, kFirstQp = 27, kOtherQp = 24, kTarget = 160000;
  EncSettings settings{};
  PictureFormat format;
  set_default_settings(&settings, &format);
  format.Width = 1280, format.Height = 720;
  settings.RCMode = static_cast<i32>(RateMode::Vbr);
  settings.AvgBitrate = 25 * kTarget;
  settings.HrdMaintain = 0;
  settings.MaxIntraPeriod = 250;
  const StreamParams params = derive_stream_params(settings, format);
  CodingContext context;
  context.settings = &settings, context.format = &format, context.sps = &params.sps;
  context.luma = &params.luma, context.chroma = &params.chroma, context.mb_map = &params.mb_map;
  const auto control = create_rate_control(context);
  SourceFrameData frame;
  for (int i = 0; i <= 250; ++i) {
    EncFrameContext c;
    c.type = i % 250 ? kPictureP : kPictureI;
    c.flags = kPicFrame;
    c.frame = &frame;
    c.duration = 2;
    c.coding_number = c.display_number = 2 * i;
    c.complexity = 1000000;
    const int qp = control->BeginPicture(c, false);
    if (i == 250) {
      EXPECT_LT(qp, kOtherQp);
    }
    control->ResetMbStats();
    control->AddMbStats({.coded_mbs = kMbs, .qp_sum = kMbs * (i ? kOtherQp : kFirstQp)});
    control->EndPicture(&c, i ? kTarget * 6 / 5 : 10 * kTarget, true);
  }
}

// Film at ten frames a second or so, whose repeated frames are hardly more than headers. Hours of stills
// before it don't make those count as content.
TEST(VariableRate, IsUsedBehindHoursOfStills) {
  constexpr size_t kFilm = 750;
  const auto film_qp = [](size_t stills) {
    std::vector<ModelFrame> frames = make_frames(static_cast<int>(stills + kFilm), 25, 0);
    for (size_t i = 0; i < frames.size(); ++i) {
      frames[i].repeats = frames[i].type != 'I' && (i < stills || i % 3 != 0);
      if (i < stills) frames[i].motion = 0.0005;
    }
    frames[stills].kind = FrameKind::SceneChange;
    ModelCase c = variable_rate(25, true);
    c.tune = [tune = c.tune](EncSettings& s) { tune(s), s.VBVPreview = 1; };
    const std::vector<ModelPicture> pictures = run_model(c, frames).pictures;
    double sum = 0;
    for (size_t i = stills; i < pictures.size(); ++i) sum += pictures[i].qp;
    return sum / kFilm;
  };
  EXPECT_NEAR(film_qp(100000), film_qp(1000), 1);
}

// I pictures that their own limit makes coarse leave the others as fine as the rate allows.
TEST(SmallIPictures, LeaveTheRateToTheOthers) {
  constexpr i32 kRate = 4000000, kLimit = 200000;
  for (const RateMode mode : {RateMode::Vbr, RateMode::Cbr})
    for (const int b : {0, 2})
      for (const bool fields : {false, true}) {
        ModelCase c;
        c.tune = [&](EncSettings& s) {
          s.RCMode = static_cast<i32>(mode);
          s.AvgBitrate = kRate;
          s.HssRate = s.CpbSize = mode == RateMode::Cbr ? kRate : 2 * kRate;
          s.MaxIntraPeriod = 25;
          s.BFramesCount = b;
          s.InterlaceMode = fields;
          s.MaxFrameSize[kPictureI] = kLimit;
        };
        const ModelResult r = run_model(c, make_frames(1000, 25, b));
        EXPECT_EQ(r.buffer_faults(), "");
        const double used = r.bit_rate * (1 - r.filler);
        EXPECT_NEAR(100 * (used / kRate - 1), 0, 6) << "percent in mode " << static_cast<i32>(mode)
                                                    << " with " << b << " B pictures, fields: " << fields;
        for (const ModelPicture& p : r.pictures) ASSERT_LE(p.type == kPictureI ? p.slice_bits : 0, kLimit);
      }
}

// The last third takes the largest rate that the buffer lets through; the rest has to use what that leaves.
TEST(SecondPass, SpendsWhatTheBufferKeepsFromHardScenes) {
  const std::string file = testing::TempDir() + "peak" + std::to_string(getpid()) + ".log";
  std::vector<ModelFrame> frames = make_frames(750, 50, 2);
  for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = i < 500 ? 300 : 4000;
  double error = 0;
  for (const int pass : {1, 2}) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::Vbr);
      s.AvgBitrate = s.CpbSize = 1500000;
      s.HssRate = 2250000;
      s.MaxIntraPeriod = 50;
      s.BFramesCount = 2;
      s.Pass = pass;
      s.UpdateStatFile = pass == 1;
      std::strcpy(s.StatFile, file.c_str());
    };
    const ModelResult r = run_model(c, frames);
    EXPECT_EQ(r.buffer_faults(), "");
    error = 100 * (r.bit_rate / 1500000 - 1);
  }
  EXPECT_NEAR(error, 0, 1);
  std::filesystem::remove(file);
}

// Random sessions at rates where an I picture fits at the largest QP: scene changes, pyramids, field
// pictures, all numbers of pictures in flight, rates that change on the way.
TEST(Buffer, HoldsInEverySession) {
  std::mt19937 random(1);
  const auto pick = [&](int n) { return static_cast<int>(random() % n); };
  for (int run = 0; run < 250; ++run) {
    const int rate = 1000000 << pick(5), gop = 10 + pick(60), b = pick(5), mode = 1 + pick(2);
    const int interlace = pick(3) == 0, preview = pick(2), full = 30 + pick(70), target = 50 * pick(2);
    const double seconds = 0.5 + 0.25 * pick(5);
    ModelCase c;
    c.in_flight = 1 + pick(4);
    c.noise = 0.1 * pick(5);
    c.tune = [&](EncSettings& s) {
      s.RCMode = mode;
      s.AvgBitrate = rate;
      s.HssRate = mode == 1 ? rate * 3 / 2 : rate;
      s.CpbSize = static_cast<i32>(rate * seconds);
      s.MaxIntraPeriod = gop;
      s.BFramesCount = b;
      s.InterlaceMode = interlace;
      s.VBVPreview = preview;
      s.CpbFullness = full;
      s.CpbFullnessTarget = target;
      s.CpbRemovalDelay = run % 3 * 40;
    };
    const bool up = pick(2);
    if (pick(3) == 0)
      c.change = [up](EncSettings& s) {
        for (i32* v : {&s.AvgBitrate, &s.HssRate, &s.CpbSize}) *v = up ? *v * 2 : *v / 2;
      };
    std::vector<ModelFrame> frames = make_frames(500, gop, b);
    double detail = 1000;
    for (ModelFrame& f : frames) {
      if ((f.type == 'I' || f.type == 'P') && pick(40) == 0) {
        detail = rate / 2000.0 * (0.1 + pick(100) / 50.0);
        if (f.type == 'I') f.kind = FrameKind::SceneChange;
      }
      f.detail = detail;
      f.motion = 0.05 + pick(20) / 40.0;
    }
    const ModelResult r = run_model(c, frames);
    ASSERT_EQ(r.buffer_faults().substr(0, 500), "") << "run " << run << " mode " << mode << " rate " << rate;
  }
}

// Whatever the quality that is aimed at, the stream promises a buffer.
TEST(TargetQuality, KeepsToTheBuffer) {
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::TargetQuality);
    s.AvgBitrate = 1000000;
    s.HssRate = s.CpbSize = 2000000;
    s.MaxIntraPeriod = 25;
    s.BFramesCount = 2;
    s.QuantI = s.QuantP = s.QuantB = 16;
  };
  const ModelResult r = run_model(c, make_frames(250, 25, 2));
  EXPECT_EQ(r.buffer_faults(), "");
}

// At a constant rate the buffer runs over while a picture stands for longer than it holds. Filler has to take
// that up: the picture's quality is no remedy.
TEST(ConstantRate, CodesPicturesThatLastLongerThanTheBuffer) {
  std::vector<ModelFrame> frames = make_frames(400, 50, 2);
  for (size_t i = 0; i < frames.size(); ++i)
    if (i >= 200 || i % 50 == 30) frames[i].duration = 100;
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Cbr);
    s.AvgBitrate = s.HssRate = s.CpbSize = 4000000;
    s.BFramesCount = 2;
  };
  for (const ModelPicture& p : run_model(c, frames).pictures) ASSERT_TRUE(p.qp < 40 && !p.emergency) << p.qp;
}

// What was hard and is over must not keep the rest coarse: the rate would go into filler.
TEST(ConstantRate, RecoversFromHardScenes) {
  std::vector<ModelFrame> frames = make_frames(1500, 50, 2);
  for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = i < 750 ? 5000 : 300;
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Cbr);
    s.AvgBitrate = s.HssRate = s.CpbSize = 4000000;
    s.BFramesCount = 2;
  };
  const ModelResult r = run_model(c, frames);
  EXPECT_EQ(r.buffer_faults(), "");
  double used = 0, all = 0;
  for (size_t i = 750; i < r.pictures.size(); ++i)
    used += double(r.pictures[i].slice_bits), all += double(r.pictures[i].bits);
  EXPECT_GT(used, 0.85 * all);
}

// Webcams and converted frame rates: a repeated frame has no complexity, and yet takes bits.
TEST(ConstantRate, IsUsedWhereFramesRepeat) {
  std::vector<ModelFrame> frames = make_frames(1000, 250, 0);
  for (size_t i = 0; i < frames.size(); ++i) frames[i].repeats = i % 5 == 4;
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Cbr);
    s.AvgBitrate = s.HssRate = 4000000;
    s.CpbSize = 500000;
  };
  const ModelResult r = run_model(c, frames);
  EXPECT_EQ(r.buffer_faults(), "");
  EXPECT_LT(100 * r.filler, 20);
}

// The time since the last group says nothing to a buffer that begins with this one.
TEST(ConstantRate, BeginsAnewWhenTheBufferIsSwitchedOn) {
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Cbr);
    s.AvgBitrate = s.HssRate = s.CpbSize = 4000000;
    s.HrdMaintain = 0;
  };
  c.change = [](EncSettings& s) { s.HrdMaintain = 1; };
  const ModelResult r = run_model(c, make_frames(1000, 250, 0));
  i64 most = 0;
  for (const ModelPicture& p : r.pictures) most = std::max(most, p.bits - p.slice_bits);
  EXPECT_LT(most, 400000) << "bits of filler";
}

// What was spent or saved at the old rate is soon no measure for the new one, and a plan for the old one
// isn't either: the pictures get all of the new rate, and no more.
TEST(NewRate, GoesToThePictures) {
  struct Rate {
    RateMode mode;
    i32 average, peak;
  };
  constexpr RateMode kVbr = RateMode::Vbr, kCbr = RateMode::Cbr;
  struct {
    Rate before, after;
    int pass, b;
  } const cases[] = {{{kCbr, 12000000, 12000000}, {kCbr, 2000000, 2000000}, 0, 2},
                     {{kVbr, 12000000, 24000000}, {kCbr, 2000000, 2000000}, 0, 0},
                     {{kVbr, 99000000, 99000000}, {kVbr, 2000000, 4000000}, 0, 2},  // more than can be spent
                     {{kVbr, 2000000, 16000000}, {kVbr, 4000000, 16000000}, 2, 2},
                     {{kCbr, 2000000, 2000000}, {kCbr, 4000000, 4000000}, 2, 2}};
  const std::string file = testing::TempDir() + "update" + std::to_string(getpid()) + ".log";
  const auto set_rate = [](EncSettings& s, const Rate& r) {
    s.RCMode = static_cast<i32>(r.mode);
    s.AvgBitrate = r.average;
    s.HssRate = r.peak;
    s.CpbSize = r.peak * (r.mode == kCbr ? 1.25 : 1);
  };
  for (const auto& k : cases) {
    ModelResult r;
    for (int pass = std::min(k.pass, 1); pass <= k.pass; ++pass) {
      ModelCase c;
      c.tune = [&](EncSettings& s) {
        set_rate(s, k.before);
        s.MaxIntraPeriod = 25;
        s.BFramesCount = k.b;
        s.Pass = pass;
        s.UpdateStatFile = pass == 1;
        std::strcpy(s.StatFile, file.c_str());
      };
      if (pass == k.pass) c.change = [&](EncSettings& s) { set_rate(s, k.after); };
      r = run_model(c, make_frames(4000, 25, k.b));
    }
    EXPECT_EQ(r.buffer_faults(), "");
    constexpr int kSeconds = 70;
    i64 used = 0;
    for (size_t i = r.pictures.size() - 25 * kSeconds; i < r.pictures.size(); ++i)
      used += r.pictures[i].slice_bits;
    EXPECT_NEAR(double(used) / kSeconds / k.after.average, 1, 0.02) << "case " << &k - cases;
  }
  std::filesystem::remove(file);
}

// A network that nearly fails for some seconds leaves debts that are long for its rate, and short for the
// usual one.
TEST(NewRate, IsUsedAgainBehindAnOutage) {
  constexpr int kGroup = 25, kFirst = 10, kGroups = 6, kSeconds = 10, kWait = 5;
  for (const bool hrd : {false, true}) {
    ModelCase c = variable_rate(kGroup, hrd);
    c.changes_often = true;
    c.change = [&, group = 0](EncSettings& s) mutable {
      s.AvgBitrate = group >= kFirst && group < kFirst + kGroups ? kVariableRate / 30 : kVariableRate;
      ++group;
    };
    const ModelResult r = run_model(c, make_frames(1000, kGroup, 2));
    i64 used = 0;
    for (int i = 0; i < 25 * kSeconds; ++i)
      used += r.pictures[kGroup * (kFirst + kGroups + kWait) + i].slice_bits;
    EXPECT_GT(double(used) / kSeconds / kVariableRate, 0.75) << "with a buffer: " << hrd;
  }
}

// A constant rate that follows its network for minutes leaves each I picture enough of the buffer.
TEST(NewRate, LeavesRoomInTheBuffer) {
  constexpr i32 kHigh = 4000000;
  constexpr int kGroup = 25, kScene = 200;
  struct {
    i32 low;
    double buffer;  // seconds at the higher rate
    bool follows;   // with each change
    int groups;     // from one change to the next
  } const cases[] = {{3000000, 0.5, true, 1}, {1000000, 4, false, 4}};
  std::vector<ModelFrame> frames = make_frames(20000, kGroup, 0);
  for (size_t i = 0; i < frames.size(); ++i) {
    frames[i].detail = i / kScene % 3 == 0 ? 3000 : 1000;
    if (i % kScene == 0) frames[i].kind = FrameKind::SceneChange;
  }
  for (const auto& k : cases) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::Cbr);
      s.AvgBitrate = s.HssRate = kHigh;
      s.CpbSize = static_cast<i32>(kHigh * k.buffer);
      s.MaxIntraPeriod = kGroup;
    };
    c.changes_often = true;
    c.change = [&, group = 0](EncSettings& s) mutable {
      if (++group % k.groups != 0) return;
      s.AvgBitrate = s.HssRate = kHigh + k.low - s.AvgBitrate;
      if (k.follows) s.CpbSize = static_cast<i32>(s.AvgBitrate * k.buffer);
    };
    const ModelResult r = run_model(c, frames);
    EXPECT_EQ(r.buffer_faults().find("underflow"), std::string::npos) << k.low;
    int squeezed = 0;  // I pictures
    for (const ModelPicture& p : r.pictures) squeezed += p.type == kPictureI && p.qp == kMaxQp;
    EXPECT_EQ(squeezed, 0) << k.low;
  }
}

// What was coded elsewhere teaches no quantisers, is no debt, and leaves no buffer empty or too full.
TEST(ForeignPictures, ChangeNothingForTheOthers) {
  constexpr double kLarge = 8000, kSmall = 1;  // bits a macroblock
  struct {
    RateMode mode;
    decltype(ModelFrame::road) road;
    double size;
    bool hrd;
  } const cases[] = {
      {RateMode::Vbr, ModelFrame::kCompressed, kLarge, false},
      {RateMode::Cbr, ModelFrame::kCompressed, kLarge, false},
      {RateMode::Cbr, ModelFrame::kCompressed, kLarge, true},
      {RateMode::Cbr, ModelFrame::kCompressed, kSmall, true},
      {RateMode::TargetQuality, ModelFrame::kCompressed, kLarge, false},
      {RateMode::Intra, ModelFrame::kCompressed, kLarge, false},
      {RateMode::Intra, ModelFrame::kPrecoded, kLarge, false},
  };
  for (const auto& k : cases) {
    const int gop = k.mode == RateMode::Intra ? 1 : 25;
    ModelCase c;
    if (k.road == ModelFrame::kPrecoded) c.in_flight = 1;  // else the first two count by their estimates
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(k.mode);
      s.HrdMaintain = k.hrd;
      s.AvgBitrate = s.HssRate = s.CpbSize = 20000000;
      s.MaxIntraPeriod = gop;
    };
    std::vector<ModelFrame> own = make_frames(100, gop, 0);
    for (ModelFrame& f : own) f.detail = 6000;  // the level demands more compression of the first one
    std::vector<ModelFrame> mixed = make_frames(50, gop, 0);
    for (ModelFrame& f : mixed) f.road = k.road, f.detail = k.size;
    mixed.insert(mixed.end(), own.begin(), own.end());
    const std::vector<ModelPicture> expected = run_model(c, own).pictures,
                                    found = run_model(c, mixed).pictures;
    ASSERT_EQ(found.size(), own.size());
    for (size_t i = 0; i < own.size(); ++i)
      ASSERT_EQ(found[i].qp, expected[i].qp) << "case " << &k - cases << ", picture " << i;
  }
}

// Contradictory limits, no rates, no buffer, pictures of nothing and of noise: every session ends, with no
// picture coded more often than the QP has steps down and up again.
TEST(Recoding, EndsUnderAnyLimits) {
  std::mt19937 random(2);
  const auto pick = [&](int n) { return static_cast<int>(random() % n); };
  for (int run = 0; run < 300; ++run) {
    EncSettings odd{};
    odd.RCMode = pick(5);
    odd.AvgBitrate = pick(4) ? 1000 << pick(16) : 0;
    odd.HssRate = pick(4) ? 1000 << pick(16) : 0;
    odd.CpbSize = pick(4) ? 1000 << pick(16) : 0;
    odd.HrdMaintain = pick(2);
    odd.MaxIntraPeriod = pick(30);
    odd.QuantMin = pick(52);
    odd.QuantMax = odd.QuantMin + pick(52 - odd.QuantMin);
    odd.QuantI = odd.QuantP = odd.QuantB = odd.QuantMin;
    odd.MaxSliceSize = pick(3) ? 0 : 100 << pick(12);
    odd.LiveMode = pick(4) == 0;
    odd.VBVPreview = pick(2);
    odd.MaskingStrengthCplx = pick(100);
    odd.PulseReduction = pick(11);
    odd.Pass = pick(3);
    constexpr i32 kPresets[] = {0, 8, 19, 78, 83, 84, 86, 93};
    odd.VideoType = kPresets[pick(8)];
    for (int t = 0; t < 4; ++t) {
      odd.MaxFrameSize[t] = pick(3) ? 0 : 100 << pick(14);
      odd.MinFrameSize[t] = pick(3) ? 0 : 100 << pick(14);
    }
    ModelCase c;
    c.width = 320, c.height = 192;
    c.in_flight = 1 + pick(3);
    c.noise = 0.4;
    c.tune = [&](EncSettings& s) {
      for (auto member : {&EncSettings::RCMode, &EncSettings::AvgBitrate, &EncSettings::HssRate,
                          &EncSettings::CpbSize, &EncSettings::HrdMaintain, &EncSettings::MaxIntraPeriod,
                          &EncSettings::QuantMin, &EncSettings::QuantMax, &EncSettings::QuantI,
                          &EncSettings::QuantP, &EncSettings::QuantB, &EncSettings::MaxSliceSize,
                          &EncSettings::LiveMode, &EncSettings::VBVPreview, &EncSettings::MaskingStrengthCplx,
                          &EncSettings::PulseReduction, &EncSettings::Pass, &EncSettings::VideoType})
        s.*member = odd.*member;
      std::copy_n(odd.MaxFrameSize, 4, s.MaxFrameSize);
      std::copy_n(odd.MinFrameSize, 4, s.MinFrameSize);
      s.StatFile[0] = 0;
    };
    std::vector<ModelFrame> frames = make_frames(60, 12, odd.RCMode == 4 ? 0 : pick(4));
    for (ModelFrame& f : frames) {
      f.detail = pick(5) ? 1 << pick(16) : 0;
      if (odd.RCMode == 4) f.type = 'I';
    }
    const ModelResult r = run_model(c, frames);
    ASSERT_LT(r.most_codings, 120) << "run " << run << " mode " << odd.RCMode;
    for (const ModelPicture& p : r.pictures) ASSERT_TRUE(p.qp >= 0 && p.qp <= 51) << "run " << run;
  }
}

TEST(Recoding, KeepsPicturesBetweenTheirSizes) {
  for (const bool live : {false, true}) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::ConstantQp);
      s.QuantI = s.QuantP = 30;
      s.LiveMode = live;
      s.MinFrameSize[1] = 150000, s.MaxFrameSize[1] = 200000;
    };
    std::vector<ModelFrame> frames = make_frames(60, 60, 0);
    for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = 200 << (i / 10);
    double padded = 0;
    for (const ModelPicture& p : run_model(c, frames).pictures) {
      if (p.type != kPictureP) continue;
      EXPECT_TRUE(p.bits >= 150000 && p.bits <= 200000) << p.bits << " at QP " << p.qp;
      padded += p.pad_bits > 0;
    }
    EXPECT_EQ(padded > 15, live);  // live coding has no time for finer pictures
  }
}

TEST(IntraBudget, IsFilledExactlyOrNeverPassed) {
  struct {
    int video_type, fps;
    i64 bytes;
    bool fixed;
  } const cases[] = {
      {19, 25, 559104, true}, {19, 30, 462848, true}, {18, 25, 271360, true}, {86, 25, 462848, false}};
  for (const auto& k : cases) {
    ModelCase c;
    c.width = 1920, c.height = 1080, c.fps = k.fps;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::Intra);
      s.VideoType = k.video_type;
      s.QuantI = 24;
      s.MaxIntraPeriod = 1;
    };
    std::vector<ModelFrame> frames = make_frames(100, 1, 0);
    for (size_t i = 0; i < frames.size(); ++i) frames[i].detail = i / 25 % 2 ? 6000 : 2500 + 10.0 * i;
    double used = 0;
    for (const ModelPicture& p : run_model(c, frames).pictures) {
      const i64 headers = 400;
      if (k.fixed)
        EXPECT_EQ(p.bits - headers, 8 * k.bytes);
      else
        EXPECT_LE(p.slice_bits, 8 * k.bytes);
      used += double(p.slice_bits) / (8 * k.bytes) / frames.size();
    }
    EXPECT_GT(used, 0.8) << "preset " << k.video_type;
  }
}

TEST(IntraBudget, TakesTheLargestQuantiserWhereNoneIsEnough) {
  ModelCase c;
  c.tune = [](EncSettings& s) {
    s.RCMode = static_cast<i32>(RateMode::Intra);
    s.HssRate = 300000;
    s.MaxIntraPeriod = 1;
  };
  for (const ModelPicture& p : run_model(c, make_frames(20, 1, 0)).pictures) EXPECT_EQ(p.qp, 51);
}

TEST(TargetQuality, FollowsComplexityWithinLimits) {
  const auto run = [](double detail, int qp, int most) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::TargetQuality);
      s.QuantI = qp - 2, s.QuantP = qp, s.QuantB = qp + 2, s.QuantMax = most;
      s.HrdMaintain = 0;
      s.AvgBitrate = 4000000;
      s.BFramesCount = 2;
    };
    std::vector<ModelFrame> frames = make_frames(200, 25, 2);
    for (ModelFrame& f : frames) f.detail = detail;
    return mean_qp(run_model(c, frames));
  };
  EXPECT_GT(run(4000, 26, 51), run(500, 26, 51) + 1);
  EXPECT_NEAR(run(1500, 32, 51) - run(1500, 26, 51), 6, 1.5);
  EXPECT_LE(run(4000, 30, 28), 28);
}

TEST(TargetQuality, CodesBPicturesCoarserTheHigherTheirQuantiser) {
  const auto b_qp = [](int quant_b) {
    ModelCase c;
    c.tune = [&](EncSettings& s) {
      s.RCMode = static_cast<i32>(RateMode::TargetQuality);
      s.QuantI = s.QuantP = 26, s.QuantB = quant_b;
      s.HrdMaintain = 0;
      s.BFramesCount = 2;
    };
    double sum = 0, count = 0;
    for (const ModelPicture& p : run_model(c, make_frames(200, 25, 2)).pictures)
      if (p.type == kPictureB) sum += p.qp, ++count;
    return sum / count;
  };
  EXPECT_NEAR(b_qp(32) - b_qp(26), 6, 0.5);
}

}  // namespace
}  // namespace h264
