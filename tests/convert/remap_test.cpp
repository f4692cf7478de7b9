// Range and depth of one plane, in every tier.
#include "convert/remap.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "convert/stage_support.h"

namespace h264 {
namespace {

using Numbers = std::vector<int>;

CodeRange full(int bits) { return {0, (1u << bits) - 1, bits}; }
// The 8-bit limits are shifted up with the depth: 10 bits give 64..940. The shift needs at least 8
// bits.
CodeRange luma(int bits) { return {16u << (bits - 8), 235u << (bits - 8), bits}; }
CodeRange chroma(int bits) { return {16u << (bits - 8), 240u << (bits - 8), bits}; }

// Runs the remap stage on plane 0 alone. The rows must not be empty and must be equally long,
// because the first one sets the width.
SampleRows remapped(const SampleRows& rows, CodeRange in, CodeRange out) {
  const auto width = static_cast<int>(rows[0].size()), height = static_cast<int>(rows.size());
  RouteStep step = plane_step(width, height, in.bits);
  step.after = plane_step(width, height, out.bits).after;
  // These limits replace whatever plane_step chose, so the range is independent of the depth.
  step.before.minimum[0] = in.low;
  step.before.maximum[0] = in.high;
  step.after.minimum[0] = out.low;
  step.after.maximum[0] = out.high;
  return StageCase{cc_build_remap_stage, step}.run(rows);
}

// A code becomes ((code - in.low) * scale + round >> shift) + out.low, held to the output range.
// For full to luma at 8 bits, 128 gives (128 * 220 + 108) >> 8 = 110, plus 16 is 126. Going from 8
// to 16 bits only shifts, so 255 becomes 65280 and not 65535.
TEST(Remap, KnownLines) {
  const struct {
    CodeRange in, out;
    Numbers shift_scale_round, from, to;
  } kCases[] = {{full(8), luma(8), {8, 220, 108}, {0, 128, 255}, {16, 126, 235}},
                {luma(8), full(8), {7, 149, 60}, {0, 16, 235, 255}, {0, 0, 255, 255}},
                {full(8), full(8), {7, 128, 64}, {0, 1, 127, 255}, {0, 1, 127, 255}},
                {luma(10), luma(8), {16, 16440, 32768}, {64, 502, 940}, {16, 126, 235}},
                {full(8), full(16), {6, 16384, 32}, {1, 255}, {256, 65280}},
                {full(8), full(15), {0, 128, 0}, {1, 255}, {128, 32640}},
                {luma(8), luma(10), {6, 255, 32}, {16, 235, 236}, {64, 937, 940}},
                {chroma(8), chroma(10), {6, 255, 32}, {128}, {510}},
                {full(10), full(8), {16, 16384, 16384}, {2, 3, 1023}, {0, 1, 255}}};
  for (const auto& c : kCases) {
    const RangeRemapParams p = cc_remap_params(c.in, c.out);
    EXPECT_EQ((Numbers{p.shift, p.scale, p.round}), c.shift_scale_round);
    EXPECT_EQ(remapped({c.from}, c.in, c.out)[0], c.to);
  }
}

// A host's words may hold more bits than their depth: those clamp like any code above the range.
TEST(Remap, EveryPairOfRangesFollowsItsLine) {
  std::vector<CodeRange> ranges;
  for (int bits = 8; bits <= 16; ++bits) ranges.insert(ranges.end(), {full(bits), luma(bits), chroma(bits)});
  std::mt19937 random(1);
  for (const CodeRange& in : ranges)
    for (const CodeRange& out : ranges) {
      SCOPED_TRACE(testing::Message() << in.low << ".." << in.high << " to " << out.low << ".." << out.high);
      const int width = 15 + static_cast<int>(random() % 60);
      SampleRows rows = harsh_rows(width, 2, in.bits, random);
      // An extra row with samples of the whole storage word, which for 9 to 15 bits can exceed the
      // declared depth.
      rows.push_back(harsh_rows(width, 1, in.bits > 8 ? 16 : 8, random)[0]);
      const SampleRows result = remapped(rows, in, out);
      const RangeRemapParams p = cc_remap_params(in, out);
      // The rows are turned into their own expectation, which is why the stage has to run first.
      // Codes below the input range count as its lowest one, and only the upper end needs a clamp
      // afterwards.
      for (auto& row : rows)
        for (int& v : row)
          v = static_cast<int>(std::min<i64>(
              ((std::max<i64>(i64{v} - in.low, 0) * p.scale + p.round) >> p.shift) + out.low, out.high));
      ASSERT_EQ(result, rows);
    }
}

}  // namespace
}  // namespace h264
