/*
 * Rates each macroblock by a weighted mix of mean luma, contrast and transform complexity, and
 * estimates grain from the same 8x8 transforms. Init turns the strengths into weights and must
 * come before ComputeRows. ComputeRows spreads the macroblock rows over the threads; each row
 * writes its own stretch of the activity map and its own entry of sums_, so the rows need no lock.
 * The entries are then added up into the mean and the grain estimate.
 */
#include "pipeline/inque/masking.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "runtime/side_by_side.h"
#include "transform/quant_tables.h"

namespace h264 {

int CMasking::Init(const SourceQueueConfig& config, SharedThreadPool* pool) {
  config_ = &config;
  pool_ = pool;
  threads_ = pool ? pool->GetThreadCount() + 1 : 1;

  Term* const terms[3] = {&luma_, &contrast_, &complexity_};
  float sum = 0;
  // The sign only selects inversion, the size gives the share: strengths 50, -100 and 50 become
  // 0.5, 1 and 0.5, sum 2, so the weights end as 0.25, 0.5 and 0.25 with contrast inverted.
  for (int i = 0; i < 3; ++i) {
    const i32 strength = config.masking_strengths[i];
    *terms[i] = {static_cast<float>(std::abs(strength)) / 100, strength < 0};
    sum += terms[i]->weight;
  }
  for (Term* term : terms)
    if (term->weight != 0) term->weight /= sum;
  // Intra-only coding goes by the look-ahead's own weights.
  masks_ = !config.intra_only && sum != 0;
  const int rows = config.mb_height;
  return sums_.allocate(rows, allocator_) ? 0 : 2;
}

void CMasking::ComputeRows(SourcePicture& picture) {
  if (!masks_ && !config_->fgo_strength) return;
  // Of a field pair the first line of each two is measured; the values serve both fields.
  const int rows = config_->mb_height >> (config_->field_coding ? 1 : 0), columns = config_->mb_width;
  run_side_by_side(rows, pool_, threads_, [&](int row) {
    config_->deep() ? ComputeRow<u16>(picture, row, columns) : ComputeRow<u8>(picture, row, columns);
  });
  i64 sum = 0;
  for (int i = 0; i < rows; ++i) sum += sums_[i].activity;
  const i64 count = i64{rows} * columns;
  // Half the count is added to round to the nearest: 10 over 4 macroblocks gives 12 / 4 = 3.
  picture.mean_activity = (sum + count / 2) / count;
  picture.grain_estimate = config_->fgo_strength ? EstimateGrain(rows) : 0;
}

template <class Pel>
void CMasking::ComputeRow(SourcePicture& picture, int row, int columns) {
  const SourceQueueConfig& c = *config_;
  const KernelTable<Pel>& kernels = c.kernels<Pel>();
  const i64 stride = i64{c.luma.stride} << (c.field_coding ? 1 : 0);
  const Pel* line = picture.planes.get<Pel>(0) + 16 * row * stride;
  const i32 maximum = (1 << c.bit_depth) - 1;
  const auto value_of = [maximum](i64 value, const Term& term) {
    // With 8 bits an inverted mean of 60 counts as 195. The clamp keeps a value above the maximum
    // from turning negative.
    return static_cast<float>(term.inverted ? std::clamp<i64>(maximum - value, 0, maximum) : value);
  };
  MaskingRowSums sums;

  for (int x = 0; x < columns; ++x) {
    alignas(64) Pel mb[256];
    kernels.copy_h[2](mb, line + 16 * x, 16, static_cast<int>(stride), 16);
    u32 complexity = 0;
    if (complexity_.weight != 0 || c.fgo_strength) {
      for (int quarter = 0; quarter < 4; ++quarter) {
        // The copy is 16 samples wide, so quarter 3 starts at 128 + 8 = 136, which is row 8,
        // column 8.
        const Pel* from = mb + 128 * (quarter >> 1) + 8 * (quarter & 1);
        alignas(64) i16 samples[64];
        alignas(64) typename KernelTable<Pel>::Coef coefficients[64];
        for (int y = 0; y < 8; ++y)
          for (int i = 0; i < 8; ++i) samples[8 * y + i] = static_cast<i16>(from[16 * y + i]);
        kernels.fdct_8x8(samples, coefficients);
        if (c.fgo_strength) kernels.accumulate_coef_energy_16x16(coefficients, sums.energy);
        if (complexity_.weight != 0) complexity += kernels.weighted_coef_sum_8x8(coefficients);
      }
      complexity = std::min<u32>(complexity / 256, maximum);
    }
    u32 mean, contrast;
    kernels.minmax_mean_16x16(mb, &mean, &contrast);
    const float value =
        (value_of(contrast, contrast_) * contrast_.weight + value_of(mean, luma_) * luma_.weight) +
        value_of(complexity, complexity_) * complexity_.weight;
    const i64 activity = static_cast<i64>(value);
    picture.activity[i64{row} * columns + x] = activity;
    sums.activity += static_cast<u32>(activity);
  }
  sums_[row] = sums;
}

// High frequencies against low ones, by the middle energy of each band, in percent.
i32 CMasking::EstimateGrain(int rows) const {
  constexpr int kLow = 3, kHigh = 10;  // scan positions where the bands begin
  const u8* scan = Scan8x8[config_->field_coding];
  u64 energy[64];
  for (int i = 0; i < 64; ++i) {
    energy[i] = 0;
    for (int row = 0; row < rows; ++row) energy[i] += sums_[row].energy[scan[i]];
  }
  // Sorted apart, each band has its median at a fixed index, 6 for 3 to 9 and 37 for 10 to 63,
  // which a few strong coefficients can't pull away. The first three scan positions are left out.
  std::sort(energy + kLow, energy + kHigh);
  std::sort(energy + kHigh, energy + 64);
  const u64 low = energy[kLow + (kHigh - kLow) / 2], high = energy[kHigh + (64 - kHigh) / 2];
  // The added 1 avoids a division by zero. A high of 100 and a low of 1000 give 40001 / 1001 = 39;
  // the cap is reached when high is about a quarter of low.
  return static_cast<i32>(std::min<u64>((high * 400 + 1) / (low + 1), 100));
}

}  // namespace h264
