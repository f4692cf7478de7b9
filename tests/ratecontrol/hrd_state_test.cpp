#include "ratecontrol/hrd_state.h"

#include <gtest/gtest.h>

#include "settings/derive.h"

namespace h264 {
namespace {

// At a constant rate the buffer stays as full as it is when each picture takes what arrives in its time. That
// holds behind years too, with and without further buffering periods. A few pictures that last for months
// stand for them.
TEST(BufferModel, LosesNoTimeOverYears) {
  constexpr i64 kRate = 4000000, kPictureBits = kRate / 25;
  constexpr i32 kMonths = 1 << 29;  // ticks
  EncSettings settings{};
  PictureFormat format;
  set_default_settings(&settings, &format);
  settings.RCMode = static_cast<i32>(RateMode::Cbr);
  settings.AvgBitrate = settings.HssRate = settings.CpbSize = kRate;
  settings.TimeScale = 25, settings.NumUnitsInTick = 1;
  settings.HrdMaintain = 1;
  const StreamParams params = derive_stream_params(settings, format);
  CodingContext context;
  context.settings = &settings, context.format = &format, context.sps = &params.sps;

  for (const bool periods : {true, false}) {
    HRD_State buffer;
    buffer.Configure(context);
    i32 time = 0;  // ticks since the last period began
    const auto code = [&](i64 bits, i32 ticks, bool starts_period) {
      RcPictureRecord r;
      r.flags = starts_period ? i32{kPicGopStart} : 0;
      r.gop_time = time;
      r.next_gop_time = time + ticks;
      time = starts_period ? ticks : r.next_gop_time;
      buffer.UpdateAfterPicture(bits, 0, r);
    };
    for (int i = 0; i < (periods ? 10 : 1); ++i) code(kPictureBits, kMonths, true);
    code(kRate / 2, 2, false);  // out of a full buffer, where filler would make up for a loss
    const i64 level = buffer.GetFullness();
    for (int i = 0; i < 100000; ++i) code(kPictureBits, 2, periods && i % 25 == 0);
    EXPECT_NEAR(double(buffer.GetFullness()), double(level), 2) << "bits, with periods: " << periods;
  }
}

}  // namespace
}  // namespace h264
