/*
 * Checks explicit weighted prediction in two steps: the weight and offset that SetupReferences
 * estimates from a reference and a source picture, and the weighted copy of the reference that
 * build_weighted_references makes of them. Pictures are drawn with a known mean and deviation, so
 * the expected numbers can be worked out by hand. The last test sets the weights itself and looks
 * only at the copies of two fields.
 */
#include "pipeline/weights.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "pipeline/dpb.h"
#include "pipeline/pipeline_support.h"

namespace h264 {
namespace {

// Every line of the picture alternates between mean - deviation and mean + deviation.
template <class Pel>
void draw(const DpbPicture& p, int plane, int mean, int deviation) {
  const PlaneGeometry& g = plane ? *p.chroma : *p.luma;
  // A field has half the lines, each two strides from the last, so drawing one leaves the lines of
  // the other alone.
  const int field = p.flags & kPicFrame ? 0 : 1;
  for (int y = 0; y < g.aligned_height >> field; ++y)
    for (int x = 0; x < g.aligned_width; ++x)
      p.planes.get<Pel>(plane)[i64{y} * (g.stride << field) + x] =
          static_cast<Pel>(x & 1 ? mean + deviation : mean - deviation);
}

struct Brightness {
  int mean, deviation;
};
// The weight counts in 1/32, so 32 leaves contrast as it is; the offset is in samples of the given
// depth.
struct WeightCase {
  const char* name;
  int depth;
  i32 type;
  Brightness reference, now;
  int weight, offset;
};

// One reference, then a fading picture that is predicted from it.
template <class Pel>
void check_weights(const WeightCase& c) {
  TestCoding coding(32, 32);
  coding.settings.WeightedPred = coding.settings.WeightedBiPred = 1;
  coding.settings.BitDepthLuma = coding.settings.BitDepthChroma = c.depth;
  coding.settings.NumRefFrames = 2;
  // Comes after the settings, because the queue is set up from the context that belongs to them.
  coding.derive();
  CDPBQueue dpb{CExtAllacator()};
  ASSERT_EQ(dpb.Init(coding.context, 2), 0);

  EncFrameContext context;
  context.settings = coding.settings;
  context.pps = &coding.params.pps.record[0];
  context.source_mode = static_cast<i32>(FrameKind::Fade);
  context.flags = kPicFrame | kPicReference | kPicIdr;
  DpbPicture* reference = dpb.AcquirePicture(context.flags);
  dpb.SetupReferences(*reference, context);
  // The reference is drawn before it is stored and before the second SetupReferences, which has to
  // find its final samples.
  for (int plane = 0; plane < 3; ++plane)
    draw<Pel>(*reference, plane, c.reference.mean, c.reference.deviation);
  dpb.StorePicture(*reference, context.marking);

  // The same context now describes the second picture; what isn't set again here stays as it was
  // for the reference.
  context.type = c.type;
  context.flags = kPicFrame;
  context.frame_num = 1;
  context.poc = 2;
  DpbPicture* source = dpb.AcquirePicture(context.flags);  // its planes serve as the source picture
  for (int plane = 0; plane < 3; ++plane) draw<Pel>(*source, plane, c.now.mean, c.now.deviation);
  context.source = source->planes;
  // The weights are read right after this call, so the source has to be drawn and put into the
  // context before it.
  dpb.SetupReferences(*source, context);
  EXPECT_EQ(context.weights.luma_weight[0][0], c.weight);
  EXPECT_EQ(context.weights.luma_offset[0][0], c.offset);
  EXPECT_EQ(context.weights.used, c.reference.mean != c.now.mean || c.reference.deviation != c.now.deviation);

  build_weighted_references(context, coding.context);
  if (!context.weights.used) return;
  const int max = (1 << c.depth) - 1;
  // Column 5 is odd and thus holds mean + deviation. In the first case 145 becomes (145 * 26 + 16
  // >> 5) + 3 = 121. With weight 127 and offset -128, 105 would become 289 and is clamped to 255.
  const int sample = reference->planes.get<Pel>(0)[5];
  const int expected = std::clamp(((sample * c.weight + 16) >> 5) + c.offset, 0, max);
  EXPECT_EQ(static_cast<Pel*>(reference->weighted_luma)[5], expected);
}

TEST(Weights, FollowFromBrightnessAndContrast) {
  // The weight is the ratio of deviations and the offset makes up for the mean: 32 * 20 / 25 gives
  // 26, and 100 - 120 * 26 / 32 = 2.5 gives 3. A flat reference has no ratio, so it keeps 32 and
  // only the offset works. At ten bits H.264 scales offsets by 4, so the 10 that is wanted becomes
  // 8.
  const WeightCase cases[] = {
      {"darker and flatter", 8, kPictureP, {120, 25}, {100, 20}, 26, 3},
      {"unchanged", 8, kPictureP, {120, 25}, {120, 25}, 32, 0},
      {"out of a flat picture", 8, kPictureP, {60, 0}, {40, 10}, 32, -20},
      {"much more contrast", 8, kPictureP, {100, 5}, {100, 40}, 127, -128},
      // Two weights of a B picture must not add up to more than 128.
      {"much more contrast, B", 8, kPictureB, {100, 5}, {100, 40}, 64, -100},
      {"ten bits", 10, kPictureP, {480, 100}, {400, 80}, 26, 8},
  };
  for (const WeightCase& c : cases) {
    SCOPED_TRACE(c.name);
    if (c.depth == 8)
      check_weights<u8>(c);
    else
      check_weights<u16>(c);
  }
}

// Two fields of one frame share a buffer but not their weights.
TEST(Weights, EachFieldIsWeightedAlone) {
  TestCoding coding(32, 32);
  coding.settings.InterlaceMode = 1;
  coding.settings.WeightedPred = 1;
  coding.derive();
  CDPBQueue dpb{CExtAllacator()};
  ASSERT_EQ(dpb.Init(coding.context, 1), 0);
  DpbPicture* top = dpb.AcquirePicture(kPicTop | kPicFirstField);
  DpbPicture* bottom = dpb.AcquirePicture(kPicBottom);
  draw<u8>(*top, 0, 100, 0);
  draw<u8>(*bottom, 0, 100, 0);

  EncFrameContext context;
  context.flags = kPicTop | kPicFirstField;
  // Only offsets are set after the reset, so 100 has to become exactly 110 in one field and 90 in
  // the other.
  context.weights.reset();
  context.weights.used = true;
  context.refs.active[1][0] = 2;
  context.refs.list[1][0][0] = top;
  context.refs.list[1][0][1] = bottom;
  context.weights.luma_offset[0][0] = 10;
  context.weights.luma_offset[0][1] = -10;
  build_weighted_references(context, coding.context);
  // The first, a middle and the last of a field's 16 lines; a copy that ran over both fields would
  // spoil the other one's value.
  for (int y : {0, 7, 15}) {
    EXPECT_EQ(static_cast<u8*>(top->weighted_luma)[y * 2 * top->luma->stride], 110);
    EXPECT_EQ(static_cast<u8*>(bottom->weighted_luma)[y * 2 * top->luma->stride], 90);
  }
}

}  // namespace
}  // namespace h264
