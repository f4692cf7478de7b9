/*
 * Runs a conversion stage on one plane and compares the tiers sample by sample. StageCase::run
 * builds a stage per tier and gives each the same input through run_stage, which asks the stage
 * for the window of every output row, copies those input rows into fenced memory and collects what
 * make_row writes. Samples are ints outside the stage and one or two bytes inside it. The fenced
 * rows are static, so two stages must not run at once.
 */
#include "convert/stage_support.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "convert/fence_support.h"
#include "convert/transfer_tables.h"
#include "runtime/cpu.h"

namespace h264 {
namespace {

class FencedRow {
 public:
  // By turns at the first fence, at the second, and at an odd address.
  u8* place(size_t size, int turn) const {
    u8* const places[] = {room_.begin(), room_.end() - size, room_.begin() + 1};
    return places[turn % 3];
  }

 private:
  // A row must stay below 8192 bytes, as the third place starts one byte in.
  FencedBytes room_{8192};
};

// Moves by whole steps, so with a step of 2 a row stays in its field: of 4 rows, -1 becomes 1 and
// 5 becomes 3. The final max serves planes shorter than a step, where row 1 of 1 goes to -1 and
// then to 0. The step must be positive, or the loops would not end.
int nearest_row(int row, int step, int height) {
  while (row < 0) row += step;
  while (row >= height) row -= step;
  return std::max(row, 0);
}

SampleRows run_stage(const ConversionStage& stage, const RouteStep& step, const SampleRows& input) {
  static FencedRow window_rows[kMaxWindowRows], output_row;
  const size_t in_size = step.before.bits[0] > 8 ? 2 : 1, out_size = step.after.bits[0] > 8 ? 2 : 1;
  SampleRows output(step.after.rows(0), std::vector<int>(step.after.columns(0)));
  for (int y = 0; y < std::ssize(output); ++y) {
    const RowWindow window = stage.window(y);
    const u8* src[kMaxWindowRows] = {};
    for (int k = 0; k < window.rows; ++k) {
      const auto& samples =
          input[nearest_row(window.first + k * window.step, window.step, step.before.rows(0))];
      u8* const row = window_rows[k].place(samples.size() * in_size, y);
      for (size_t x = 0; x < samples.size(); ++x) std::memcpy(row + x * in_size, &samples[x], in_size);
      src[k] = row;
    }
    u8* const dst[] = {output_row.place(output[y].size() * out_size, y)};
    // A sample that make_row leaves out then reads as 0xA5 bytes and not as a value from an
    // earlier call.
    std::memset(dst[0], 0xA5, output[y].size() * out_size);
    stage.make_row(dst, src, y);
    // Copying only the low bytes gives the right int because output starts as zeros and the
    // platform is little-endian.
    for (size_t x = 0; x < output[y].size(); ++x) std::memcpy(&output[y][x], dst[0] + x * out_size, out_size);
  }
  return output;
}

}  // namespace

SampleRows harsh_rows(int width, int height, int bits, std::mt19937& random) {
  const int top = (1 << bits) - 1;
  SampleRows rows(height, std::vector<int>(width));
  for (auto& row : rows)
    for (int x = 0; x < width; ++x) {
      const int noise = static_cast<int>(random() & top);
      // Columns 0 to 23 are noise and 24 to 71 extremes, about one in five of them 0 and the
      // others top; then the pattern starts again.
      row[x] = x / 24 % 3 == 0 ? noise : noise % 5 == 0 ? 0 : top;
    }
  return rows;
}

RouteStep plane_step(int width, int height, int bits) {
  RouteStep step;
  cc_describe_format(step.before, format::yuv444(bits), 0, true);
  step.before.set_size(width, height);
  // Copied after set_size, so that both sides start with the same size.
  step.after = step.before;
  step.inputs = step.outputs = {1, {0}};
  return step;
}

StagePtr StageCase::build(SimdTier tier) const {
  TransferTables unused;
  StagePtr stage;
  EXPECT_EQ(builder({step, source, destination, options, options.deinterlace, fields_apart, tier, unused,
                     CExtAllacator()},
                    stage),
            kConverted);
  return stage;
}

SampleRows StageCase::run(const SampleRows& input) const {
  const SampleRows portable = run_stage(*build(SimdTier::Portable), step, input);
  // The tier check comes first, so a tier that the processor lacks is neither built nor run.
  for (const SimdTier tier : {SimdTier::Sse2, SimdTier::Sse41, SimdTier::Avx2})
    EXPECT_TRUE(tier > simd_tier(0) || run_stage(*build(tier), step, input) == portable)
        << "tier " << static_cast<int>(tier);
  return portable;
}

}  // namespace h264
