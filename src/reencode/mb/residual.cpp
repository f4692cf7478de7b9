/*
 * Maps which slots of a macroblock hold levels, carries DC values to and from their coded form,
 * and tests whether levels may stand in a stream. The maps come first, since both tests skip what
 * they show as empty. A Residual only points to its levels, which must outlive it and stay
 * unchanged while its maps are in use.
 */
#include "reencode/mb/residual.h"

#include <algorithm>
#include <cstdlib>

#include "analysis/coefficients.h"
#include "syntax/macroblock/mb_common.h"
#include "transform/tq_fit.h"

namespace h264 {
namespace {

// Far beyond what a stream may hold, and within what the transforms take.
i32 bounded(i64 coefficient) { return static_cast<i32>(std::clamp<i64>(coefficient, -(1 << 22), 1 << 22)); }

// A mask of exactly 1 means that only the first level is set: the slot is coded, but has no ac
// bit.
void find_coded_blocks(Residual& residual, int plane, const LevelFormat& format) {
  const i16* levels = residual.levels->plane(plane);
  u32 coded = 0, ac = 0;
  for (int slot = 0; slot < format.blocks(plane); ++slot) {
    const u32 nonzero = nonzero_levels(levels + 16 * slot);
    coded |= u32{nonzero != 0} << slot;
    ac |= u32{nonzero > 1} << slot;
  }
  residual.coded[plane] = coded;
  residual.ac[plane] = ac;
}

// Scales the block as a decoder would, then tries the cheap bound on the sum of magnitudes before
// the exact check.
template <int N>
bool block_fits(const i16* levels, int plane, int qp, const LevelFormat& format) {
  constexpr int kShift = N == 4 ? 4 : 6;
  const i32* factors = format.factors_of(plane, qp);
  i32 scaled[N * N];
  // For 4x4 blocks, level 3 with factor 160 gives (480 + 8) >> 4 = 30.
  for (int i = 0; i < N * N; ++i)
    scaled[i] = bounded((i64{levels[i]} * factors[i] + (1 << (kShift - 1))) >> kShift);
  // This value has been through the DC transform already and takes another scaling than the loop
  // gave it.
  if (format.dc_kind(plane) != DcKind::None) scaled[0] = scale_dc(levels[0], plane, qp, format);
  // Can't overflow: 64 values of at most 1 << 22 make 1 << 28.
  i32 sum = 0;
  for (i32 value : scaled) sum += std::abs(value);
  return sum <= safe_scaled_sum(N, format.depth) || coefficients_fit<N>(scaled, format.depth);
}

bool is_short(i32 level) { return std::abs(level) <= kMaxShortLevel; }

bool plane_is_short(const MbLevels& levels, int plane, const LevelFormat& format) {
  const i16* values = levels.plane(plane);
  const bool dc_apart = format.dc_kind(plane) != DcKind::None;
  int large = 0;
  for (int i = 0; i < 16 * format.blocks(plane); ++i) large += !is_short(values[i]);
  if (!large || !dc_apart) return !large;  // a DC level is never larger than all the values made from it
  // First entries are values after the transform, not what is coded, so they leave the count and
  // the packed levels are tested instead. A lone 1600 among 16 luma blocks is coded as levels of
  // magnitude 100.
  for (int slot = 0; slot < format.blocks(plane); ++slot) large -= !is_short(values[16 * slot]);
  i32 dc[16];
  pack_dc(levels, plane, format, dc);
  return !large && std::all_of(dc, dc + format.blocks(plane), is_short);
}

}  // namespace

// I_PCM keeps empty maps because its array holds samples. Otherwise the record's masks only tell
// which planes to scan: for an 8x8 block they mark just the first slot, while the maps here mark
// each slot with a value.
Residual input_residual(const ReencodeMbRecord& mb, const LevelFormat& format) {
  Residual residual = {&mb, mb.qp};
  if (mb.mb_kind == kKindPcm) return residual;
  for (int plane = 0; plane < 3; ++plane)
    if (plane ? mb.coded_chroma[plane - 1] : mb.coded_luma) find_coded_blocks(residual, plane, format);
  return residual;
}

Residual residual_of(const MbLevels& levels, int qp, const LevelFormat& format) {
  Residual residual = {&levels, qp};
  for (int plane = 0; plane < 3; ++plane) find_coded_blocks(residual, plane, format);
  return residual;
}

// Luma slots run through one 8x8 quarter after another, so slot 2 is the block at row 1, column 0:
// raster index 4.
int block_in_slot(int plane, int slot) {
  return plane ? slot : 4 * kLumaBlocks[slot].row + kLumaBlocks[slot].column;
}

// Works in place; the kind must not be None, which would end up in the 2x4 case.
void inverse_dc(DcKind kind, i32* dc) {
  kind == DcKind::Luma ? hadamard4x4(dc) : kind == DcKind::Chroma420 ? hadamard2x2(dc) : hadamard2x4(dc);
}

// Applying the transform twice multiplies by the number of values, which the shift takes out
// again: 4, 0, 0, 0 in 4:2:0 becomes 1, 1, 1, 1. Other input is rounded down.
void forward_dc(DcKind kind, i32* dc) {
  const int log2_count = kind == DcKind::Luma ? 4 : kind == DcKind::Chroma420 ? 2 : 3;
  inverse_dc(kind, dc);
  for (int i = 0; i < 1 << log2_count; ++i) dc[i] >>= log2_count;
}

// Reads the first entry of every slot, coded or not, so empty ones must hold 0.
void pack_dc(const MbLevels& levels, int plane, const LevelFormat& format, i32 dc[16]) {
  for (int slot = 0; slot < format.blocks(plane); ++slot)
    dc[block_in_slot(plane, slot)] = levels.plane(plane)[16 * slot];
  forward_dc(format.dc_kind(plane), dc);
}

bool unpack_dc(i32 dc[16], int plane, const LevelFormat& format, MbLevels& levels) {
  inverse_dc(format.dc_kind(plane), dc);
  bool fits = true;
  for (int slot = 0; slot < format.blocks(plane); ++slot) {
    const i32 value = dc[block_in_slot(plane, slot)];
    levels.plane(plane)[16 * slot] = static_cast<i16>(value);
    // All values are stored even after a misfit, so on false the levels hold truncated numbers and
    // must be dropped.
    fits &= value == static_cast<i16>(value);
  }
  return fits;
}

i32 scale_dc(i16 value, int plane, int qp, const LevelFormat& format) {
  const i64 factor = format.dc_factor(plane, qp);
  return bounded(format.dc_kind(plane) == DcKind::Chroma420 ? scaled_dc420<i64>(value, factor)
                                                            : scaled_dc<i64>(value, factor));
}

bool decoder_takes(const Residual& residual, const LevelFormat& format) {
  for (int plane = 0; plane < 3; ++plane) {
    const bool large = format.large_blocks(plane);
    // A large block spans four slots, and its 64 levels start at the first.
    for (int slot = 0; slot < format.blocks(plane); slot += large ? 4 : 1) {
      if (!residual.has_block(plane, slot, large)) continue;
      const auto fits = large ? block_fits<8> : block_fits<4>;
      if (!fits(residual.levels->plane(plane) + 16 * slot, plane, residual.qp, format)) return false;
    }
  }
  return true;
}

bool writer_takes(const Residual& residual, const LevelFormat& format) {
  if (!format.short_levels) return true;
  for (int plane = 0; plane < 3; ++plane)
    if (residual.coded[plane] && !plane_is_short(*residual.levels, plane, format)) return false;
  return true;
}

}  // namespace h264
