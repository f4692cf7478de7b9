// A macroblock's levels, already in scan order, go into the level stream and are counted in its record, whose
// cbp says which of them are coded.
#pragma once

#include <algorithm>
#include <bit>

#include "analysis/coefficients.h"
#include "records/mb_record.h"

namespace h264 {

// Before the collectors. total: 0, or 16 for I_PCM.
inline void reset_level_counts(MbRecord& rec, u8 total) {
  rec.cb_cbf = rec.cr_cbf = rec.luma_cbf = 0;
  std::fill_n(rec.luma_total, 16, total);
  std::fill_n(rec.cb_total, 16, total);
  std::fill_n(rec.cr_total, 16, total);
  rec.luma_dc_total = rec.cb_dc_total = rec.cr_dc_total = 0;
}

// Appends the levels up to the last one that isn't 0, and counts those that aren't. nonzero: a bit for each.
inline u8 append_block(i16*& cursor, const i16* levels, u64 nonzero) {
  const int count = std::bit_width(nonzero);
  std::copy_n(levels, count, cursor);
  cursor += count;
  return static_cast<u8>(std::popcount(nonzero));
}

// The blocks of a macroblock start 16 levels apart; those whose DC is coded elsewhere have 15 of their own.
inline u8 append_ac(i16*& cursor, const i16* block) {
  return append_block(cursor, block + 1, nonzero_levels(block) >> 1);
}

// Entry of the total_coeff tables, which run column by column.
constexpr int total_index(int block) { return 4 * (block & 3) + (block >> 2); }

// luma: anything with the members levels, dc_levels, dc_coded and coded_mask of a TqLumaBlock.
template <class Luma>
void collect_luma(MbRecord& rec, u32 flags, const Luma& luma, bool cabac, i16*& cursor) {
  const bool intra16x16 = flags & kMbIntra16x16;
  if (intra16x16 && luma.dc_coded) {
    rec.luma_dc_total = append_block(cursor, luma.dc_levels, nonzero_levels(luma.dc_levels));
    rec.luma_cbf |= 1;
  }
  for (int q = 0; q < 4; ++q) {
    if (!(rec.cbp >> q & 1)) continue;
    if (!(flags & kMbTransform8x8)) {
      for (int j = 0; j < 4; ++j) {
        const int block = block_of_quarter(q, j);
        if (!(luma.coded_mask >> (15 - block) & 1)) continue;
        const i16* levels = luma.levels + 16 * block;
        rec.luma_total[total_index(block)] =
            intra16x16 ? append_ac(cursor, levels) : append_block(cursor, levels, nonzero_levels(levels));
        rec.luma_cbf |= 2u << block;
      }
      continue;
    }
    // CABAC codes an 8x8 block as one run, CAVLC as four, which it stores one after another.
    for (int j = 0; j < (cabac ? 1 : 4); ++j) {
      const int block = block_of_quarter(q, j);
      if (!(luma.coded_mask >> (15 - block) & 1)) continue;
      const i16* levels = luma.levels + 64 * q + 16 * j;
      rec.luma_total[total_index(block)] =
          append_block(cursor, levels, cabac ? nonzero_levels64(levels) : nonzero_levels(levels));
    }
    rec.luma_cbf |= 2u * 0x33 << block_of_quarter(q, 0);
  }
}

// chroma: anything with the members ac_levels, ac_mask, dc_levels and dc_coded of a TqChromaBlock. blocks: of
// a plane.
template <class Chroma>
void collect_chroma(MbRecord& rec, const Chroma& chroma, int blocks, i16*& cursor) {
  u32* cbf[2] = {&rec.cb_cbf, &rec.cr_cbf};
  u8* dc_total[2] = {&rec.cb_dc_total, &rec.cr_dc_total};
  u8* total[2] = {rec.cb_total, rec.cr_total};

  for (int p = 0; p < 2; ++p) {
    if (!(rec.cbp & 0x30) || !chroma.dc_coded[p]) continue;
    const i16* dc = chroma.dc_levels[p];
    // The 4:2:2 transform leaves its levels column by column; they are coded from low to high frequency.
    const i16 ordered[16] = {dc[0], dc[1], dc[4], dc[2], dc[3], dc[5], dc[6], dc[7]};
    const i16* levels = blocks == 8 ? ordered : dc;
    *dc_total[p] = append_block(cursor, levels, nonzero_levels(levels) & ((1u << blocks) - 1));
    *cbf[p] |= 1;
  }
  for (int p = 0; p < 2; ++p) {
    if (!(rec.cbp & 0x20)) continue;
    for (int k = 0; k < blocks; ++k) {
      if (!(chroma.ac_mask[p] >> (blocks - 1 - k) & 1)) continue;
      total[p][4 * (k & 1) + (k >> 1)] = append_ac(cursor, chroma.ac_levels[p] + 16 * k);
      *cbf[p] |= 2u << k;
    }
  }
}

}  // namespace h264
