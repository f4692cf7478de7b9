// The pixel kernels of one processor tier, for one sample width and depth. Every tier gives the same results.
//
// Strides count samples, blocks may start at any address, and unless a member says otherwise it touches no
// sample beyond its block. Heights are 4, 8 or 16; of 16-wide Hadamard sums 8 or 16; of chroma_mc also 2.
#pragma once

#include <type_traits>

#include "runtime/types.h"

namespace h264 {

// A place that the integer search tries: its distance in samples from the block that the vectors start at,
// and what its vector costs.
struct SearchOffer {
  i32 offset, rate;
};

// The state of an integer search from one list of offers to the next.
struct SearchScore {
  i32 best;       // the lowest sum of SAD and rate so far
  i32 enough;     // a sum below this ends the list
  u16 minima[8];  // as track_partition_minima keeps them; of 16x16 blocks only
};

// A sub-sample prediction: the places in halfpel_planes of the two blocks whose average it is.
struct SamplePair {
  i16 first, second;
};
inline constexpr int kHalfpelStride = 128;

// Index of the search kernels: 8x8, 8x16, 16x8, 16x16.
static constexpr int search_shape(int width, int height) {
  return (width == 16 ? 2 : 0) + (height == 16 ? 1 : 0);
}

template <class Pel>
struct KernelTable {
  using Coef = std::conditional_t<sizeof(Pel) == 1, i16, i32>;

  // In arrays of three, entry 0 is 4 wide, 1 is 8 wide and 2 is 16 wide.
  struct Dist {
    u32 (*packed[3])(const Pel* cur, const Pel* ref);  // 4x4, 8x8, 16x16; both blocks packed
    u32 (*h[3])(const Pel* cur, const Pel* ref, int cs, int rs, int h);
    u32 (*avg[3])(const Pel* cur, const Pel* r0, const Pel* r1, int cs, int rs, int h);
  };
  Dist sad, ssd, satd;  // ssd.h takes any multiple of 4 rows, 0 included; satd is not halved

  // The integer search: 8x8, 8x16, 16x8, 16x16; cur has stride 16. Only 16x16 writes parts, the sums of its
  // 8x8 quarters in raster order. wsad weights the reference first.
  u32 (*sad_s16[4])(const Pel* cur, const Pel* ref, int rs, u16 parts[4]);
  u32 (*wsad[4])(const Pel* cur, const Pel* ref, int rs, u16 parts[4], int w, int o, int rnd, int shift);
  // Keeps the least of each quarter, then of the left, right, top and bottom halves.
  void (*track_partition_minima)(const u16 costs[4], u16 minima[8]);
  // Both for a list of offers, in order. Returns the first of those that cost least, or -1 when none is below
  // score.best.
  int (*best_offer[4])(const Pel* cur, const Pel* ref, int rs, const SearchOffer* offers, int count,
                       SearchScore& score);
  // The SADs of eight sub-sample predictions; cur has stride 16. [0] reads only the first block of each pair.
  void (*sad_of_eight[2][4])(const Pel* cur, const Pel* planes, const SamplePair pairs[8], u32 sads[8]);

  // Statistics of a packed 16x16 block: the deviation from the means of its 4x4, 8x8 or 16x16 parts; the mean
  // and one and a half times the range.
  u32 (*mad_16x16[3])(const Pel*);
  void (*minmax_mean_16x16)(const Pel*, u32* mean, u32* range);

  // Packed 8x8 blocks, coefficients in raster order. The transforms are not normalised.
  void (*fdct_8x8)(const i16* src, Coef* dst);
  void (*idct_8x8)(i16* dst, const Coef* src);
  u32 (*weighted_coef_sum_8x8)(const Coef*);
  void (*accumulate_coef_energy_16x16)(const Coef*, u32 sums[64]);  // one 8x8 block of the macroblock's four
  void (*residual_16x16)(const Pel* src, const Pel* pred, i16* res, int ss);  // pred packed
  int (*residual_8x8_cost)(const Pel* src, const Pel* pred, int ss, int ps, const u16 weights[64]);  // bits

  // One row of n samples, a multiple of 8.
  u32 (*row_sad_value)(const Pel* row, int value, int n);
  void (*row_weighted_pred)(const Pel* src, Pel* dst, int w, int o, int rnd, int shift, int n);

  // Luma of a vector with the fractions fx and fy, [0] 4 wide, [1] 8 wide; dst has stride 16. The entry is
  // 3 * fy + fx with a fraction of 3 counted as 1; co is then 1 for fx = 3 and ro for fy = 3.
  // Rows and columns -2 to +3 round the block are read as the six taps need them.
  void (*luma_qpel[2][9])(Pel* dst, const Pel* src, int h, int stride, int co, int ro);
  // Chroma 2, 4 and 8 wide, fractions in eighths; dst has stride 8. One more row is read, and 16 columns.
  void (*chroma_mc[3])(Pel* dst, const Pel* src, int h, int stride, int dx, int dy);
  // The planes of the sub-sample search, side by side in rows of 128: full samples, then the half samples to
  // the right of them, below them and between the four. Column 1 of row 3 belongs to src[0]. Defined are
  // columns 0 to w + 1: rows 0 to h + 5 of the first two planes, rows 2 to h + 2 of the others. w is at most
  // 22. Reads rows -3 to h + 2 and columns -3 to 33.
  void (*halfpel_planes)(const Pel* src, Pel* planes, int w, int h, int stride);

  void (*copy[3])(Pel* dst, const Pel* src);  // packed
  void (*copy_h[3])(Pel* dst, const Pel* src, int ds, int ss, int h);
  void (*avg_h[3])(Pel* dst, const Pel* a, const Pel* b, int ds, int ss, int h);  // dst may be a

  // Explicit weighted prediction: ((x * w + rnd) >> shift) + o, offsets already scaled to the depth. dst may
  // be a source. The weights of both lists add up to at most 128, to 127 with a shift of 8; none of
  // them is above 127.
  void (*weight_uni[3])(Pel* blk, int h, int stride, int w, int o, int rnd, int shift);
  void (*weight_bi[3])(Pel* dst, const Pel* a, const Pel* b, int h, int stride, int w0, int o0, int w1,
                       int o1, int rnd, int shift);

  // Structural similarity of two planes, 1 for equal ones and for planes below 8 columns or lines.
  // field_shift 1 measures every second line. sums: 5 * w words of the caller's.
  double (*ssim_8x8)(const Pel* a, const Pel* b, int w, int h, int stride, int field_shift, u32* sums);

  // Vertical, horizontal, DC; see intra_pred.h for the arguments.
  void (*pred_i8x8[3])(Pel* dst, const Pel* top, const Pel* left);
  void (*pred_i16x16[3])(Pel* dst, const Pel* top, const Pel* left);
};

// The entry of luma_qpel for these fractions: the kernels for 1 and 3 are one, told apart by co and ro.
static constexpr int luma_qpel_entry(int fx, int fy) { return 3 * (fy == 3 ? 1 : fy) + (fx == 3 ? 1 : fx); }

// depth: 8 for u8 samples, 9 or 10 for u16 samples. The table lives as long as the program.
template <class Pel>
const KernelTable<Pel>& kernel_table(SimdTier tier, int depth);

}  // namespace h264
