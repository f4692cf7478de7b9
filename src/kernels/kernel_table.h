// The pixel kernels of one processor tier, for one sample width. Strides count samples; loads and
// stores are unaligned. Tables are built once and never change: an encoder keeps a pointer to its own.
#pragma once

#include <type_traits>

#include "runtime/types.h"

namespace h264 {

template <class Pel>
struct KernelTable {
  using Coef = std::conditional_t<sizeof(Pel) == 1, i16, i32>;

  // Block sizes of the three-entry arrays: 0 is 4 wide, 1 is 8 wide, 2 is 16 wide.
  struct Dist {
    u32 (*packed[3])(const Pel* cur, const Pel* ref);  // 4x4, 8x8, 16x16; both blocks packed
    u32 (*h[3])(const Pel* cur, const Pel* ref, int cs, int rs, int h);
    u32 (*avg[3])(const Pel* cur, const Pel* r0, const Pel* r1, int cs, int rs, int h);
  };
  Dist sad, ssd, satd;

  // sad_8x8_s16, sad_8x16_s16, sad_16x8_s16, sad_16x16_s16_parts; cur has stride 16.
  u32 (*sad_s16[4])(const Pel* cur, const Pel* ref, int rs, u16 parts[4]);
  u32 (*wsad[4])(const Pel* cur, const Pel* ref, int rs, u16 parts[4], int w, int o, int rnd, int shift);
  u32 (*mad_16x16[3])(const Pel*);  // by4, by8, by16
  u32 (*weighted_coef_sum_8x8)(const Coef*);
  void (*fdct_8x8)(const i16* src, Coef* dst);
  void (*idct_8x8)(i16* dst, const Coef* src);
  u32 (*row_sad_value)(const Pel* row, int value, int n);
  void (*row_weighted_pred)(const Pel* src, Pel* dst, int w, int o, int rnd, int shift, int n);
  void (*track_partition_minima)(const u16 costs[4], u16 minima[8]);
  void (*accumulate_coef_energy_16x16)(const Coef*, u32 sums[64]);

  // [0] 4 wide, [1] 8 wide; then full, ac, b, dn, egpr, fq, h, ik, j. dst has stride 16.
  void (*luma_qpel[2][9])(Pel* dst, const Pel* src, int h, int stride, int co, int ro);
  void (*chroma_mc[3])(Pel* dst, const Pel* src, int h, int stride, int dx,
                       int dy);  // 2, 4, 8 wide; dst stride 8

  void (*minmax_mean_16x16)(const Pel*, u32* mean, u32* range);
  void (*copy[3])(Pel* dst, const Pel* src);
  void (*copy_h[3])(Pel* dst, const Pel* src, int ds, int ss, int h);
  void (*avg_h[3])(Pel* dst, const Pel* a, const Pel* b, int ds, int ss, int h);  // dst may be a
  void (*weight_uni[3])(Pel* blk, int h, int stride, int w, int o, int rnd, int shift);
  void (*weight_bi[3])(Pel* dst, const Pel* a, const Pel* b, int h, int stride, int w0, int o0, int w1,
                       int o1, int rnd, int shift);
  void (*halfpel_planes)(const Pel* src, Pel* planes, int w, int h, int stride);
  // sums: 5 x width words of the caller's.
  double (*ssim_8x8)(const Pel* a, const Pel* b, int w, int h, int stride, int field_shift, u32* sums);
  void (*residual_16x16)(const Pel* src, const Pel* pred, i16* res, int ss);
  int (*residual_8x8_cost)(const Pel* src, const Pel* pred, int ss, int ps, const u16 w[64]);
  void (*pred_i8x8[3])(Pel* dst, const Pel* top, const Pel* left);  // vertical, horizontal, DC
  void (*pred_i16x16[3])(Pel* dst, const Pel* top, const Pel* left);
};

// depth: 8 for u8 samples, 9 or 10 for u16 samples. The table lives as long as the program.
template <class Pel>
const KernelTable<Pel>& kernel_table(SimdTier tier, int depth);

}  // namespace h264
