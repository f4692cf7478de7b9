/*
 * Turns an input macroblock into the output's record in two passes, since the levels are chosen
 * between them. fill_prediction first resets the record, then sets its kind and its intra modes or
 * motion, together with what these are coded against: most probable modes and vector differences.
 * fill_levels later builds the coded_block_pattern and puts the levels in coding order into the
 * stream, chroma right after luma. Both rely on the record's field flag, which the caller sets
 * before the first pass.
 */
#include "reencode/mb/to_syntax.h"

#include <algorithm>
#include <cstring>

#include "analysis/level_stream.h"
#include "analysis/mv_pred.h"
#include "kernels/intra_pred.h"
#include "reencode/mb/partitions.h"

namespace h264 {
namespace {

// ---- Intra ----------------------------------------------------------------------------------------

bool fill_block_modes(const ReencodeMbRecord& in, const MbNeighbourhood& around) {
  MbRecord& rec = *around.cur_rec;
  const bool large = rec.flags & kMbTransform8x8;
  // Raster order, so the blocks to the left and above are filled before a prediction reads them.
  // With the 8x8 transform a quarter shares the mode and the prediction of its first block: block
  // 7 lies in quarter 1 and takes those of block 2.
  for (int block = 0; block < 16; ++block) {
    const int first = large ? first_block_of(quarter_of_block(block)) : block;
    if (in.intra_modes[first] >= kIntraModeCountNxN) return false;
    rec.intra_modes[block][0] = in.intra_modes[first];
    rec.intra_modes[block][1] = static_cast<u8>(most_probable_mode(around, first));
  }
  return true;
}

bool fill_intra(const ReencodeMbRecord& in, const MbNeighbourhood& around) {
  constexpr u32 kFlags[] = {kMbIntraNxN, kMbIntraNxN | kMbTransform8x8, kMbIntra16x16, kMbPcm};
  MbRecord& rec = *around.cur_rec;
  if (in.mb_kind > kKindPcm) return false;
  rec.flags |= kFlags[in.mb_kind - kKindIntra4x4];
  if (rec.flags & kMbPcm) return true;
  rec.chroma_pred = in.chroma_pred_mode;
  if (rec.chroma_pred > kIChromaPlane) return false;
  return rec.flags & kMbIntraNxN ? fill_block_modes(in, around) : in.intra_modes[0] <= kI16Plane;
}

// ---- Inter ----------------------------------------------------------------------------------------

// MbPartition, or -1 for a kind that slices of this type don't have. Direct prediction goes by quarters.
int partition_of_kind(int kind, int slice_type) {
  // A skipped P macroblock would fall below the 16x16 kind, so it is raised to 0, a 16x16
  // partition.
  if (slice_type == kSliceP)
    return kind < kKindPSkip || kind > kKindP8x8 ? -1 : std::max(kind - kKindP16x16, 0);
  if (slice_type != kSliceB || kind > kKindB8x8) return -1;
  if (kind == kKindBDirect || kind == kKindB8x8) return kPart8x8;
  // From kKindB16x8 on, even kinds are 16x8 and odd ones 8x16: 4 gives the first, 5 the second.
  return kind < kKindB16x8 ? kPart16x16 : kPart16x8 + kind % 2;
}

// Whether the four blocks of a quarter move alike.
bool moves_as_one(const ReencodeMbRecord& in, int quarter) {
  for (const ReencodeMbRecord::Motion& list : in.motion_data) {
    // Vectors are in raster order, four to a row, so 1, 4 and 5 are the quarter's other blocks. A
    // list that the quarter doesn't use has no say.
    const Mv* mv = list.mv + first_block_of(quarter);
    if (list.ref_idx[quarter] >= 0 && (mv[1] != mv[0] || mv[4] != mv[0] || mv[5] != mv[0])) return false;
  }
  return true;
}

// Shapes and direct marks of the quarters. The record points to them unless it can tell them itself.
bool fill_shapes(const ReencodeMbRecord& in, MbRecord& rec, bool b_slice, FineMotion& fine) {
  u8 shape[4], direct = 0;
  for (int q = 0; q < 4; ++q) {
    const int part = rec.flags & kMbDirect ? int{kSubPartDirect} : in.sub_part[q];
    // A direct quarter gets its shape from its vectors: one 8x8 part if they agree, else four 4x4
    // parts. The direct mark is for single quarters, as a wholly direct macroblock has its own
    // flag.
    if (part == kSubPartDirect && b_slice) {
      shape[q] = moves_as_one(in, q) ? kSub8x8 : kSub4x4;
      if (!(rec.flags & kMbDirect)) direct |= 1 << q;
    } else if (part >= kSubPart8x8 && part <= kSubPart4x4) {
      shape[q] = static_cast<u8>(part - kSubPart8x8);
    } else {
      return false;
    }
  }
  // Four 8x8 shapes without a direct mark fit the record's one entry for each quarter and list, so
  // `fine` stays unused.
  if (!direct && std::ranges::count(shape, kSub8x8) == 4) return true;
  fine = {};
  std::copy_n(shape, 4, fine.shape);
  fine.direct = direct;
  rec.fine = &fine;
  return true;
}

// One partition's motion from a list. Those before it are in the record: its vectors are predicted from them.
void fill_partition(const ReencodeMbRecord::Motion& in, const MbNeighbourhood& around, int list,
                    const BlockRect& rect, FineMotion& fine) {
  MbRecord& rec = *around.cur_rec;
  const int q = rect.quarter(), ref_idx = in.ref_idx[q];
  const MotionSyntax<true> syntax = {rec};
  // A direct part sends no vector difference, so its own vector stands in for the prediction and
  // the difference is zero.
  const bool sent = !(rec.flags & kMbDirect) && !syntax.direct(q);
  const auto each_quarter = [&](auto set) {
    // Eight entries, four quarters for each list. The lower 16x8 partition in list 1 starts at
    // quarter 2, so it sets 4 + 2 = 6 and 7.
    for (int y = 0; y < rect.h; y += 2)
      for (int x = 0; x < rect.w; x += 2) set(4 * list + q + y + x / 2);
  };
  each_quarter([&](int i) { rec.motion[i] = {in.mv[rect.block()], ref_idx}; });
  // Each part's vector goes into `fine` before the next part is predicted, which may use it.
  each_part(rect, syntax.shape(q), [&](const BlockRect& part) {
    const Mv mv = in.mv[part.block()];
    const Mv from =
        sent ? predict_partition_vector(around, list, ref_idx, part.x, part.y, part.w, part.h) : mv;
    const Mv mvd = {static_cast<i16>(mv.x - from.x), static_cast<i16>(mv.y - from.y)};
    if (!rec.fine) return each_quarter([&](int i) { rec.mvd[i] = mvd; });
    spread(fine.mv[list], part, mv);
    spread(fine.mvd[list], part, mvd);
  });
}

bool fill_inter(const ReencodeMbRecord& in, const MbNeighbourhood& around, int slice_type,
                const i32 active_refs[2], FineMotion& fine) {
  MbRecord& rec = *around.cur_rec;
  const int partition = partition_of_kind(in.mb_kind, slice_type);
  if (partition < 0) return false;
  rec.partition = static_cast<u8>(partition);
  rec.flags |= in.mb_kind == kKindBDirect ? kMbDirect : partition == kPart8x8 ? kMbInter8x8 : kMbInter;
  if (in.transform_8x8) rec.flags |= kMbTransform8x8;
  // Before the motion, as fill_partition asks for the shapes and the direct marks.
  if (partition == kPart8x8 && !fill_shapes(in, rec, slice_type == kSliceB, fine)) return false;

  // A reference out of range or a partition without a list doesn't end the loop; it makes the
  // result false.
  bool valid = true;
  each_partition(partition, [&](const BlockRect& rect) {
    int used = 0;
    for (int list = 0; list < 2; ++list) {
      const int ref_idx = in.motion_data[list].ref_idx[rect.quarter()];
      if (ref_idx < 0) continue;
      valid &= ref_idx < active_refs[list];
      fill_partition(in.motion_data[list], around, list, rect, fine);
      ++used;
    }
    valid &= used > 0;
  });
  return valid;
}

// ---- Levels ---------------------------------------------------------------------------------------

// Levels in scan order, as the collectors take them.
struct ScannedLuma {
  // `levels` isn't cleared: a block holds values when its bit in coded_mask and its quarter's bit
  // in the coded_block_pattern are both set.
  i16 levels[256], dc_levels[16];
  bool dc_coded = false;
  u32 coded_mask = 0;
};
struct ScannedChroma {
  i16 ac_levels[2][128], dc_levels[2][16] = {};
  bool dc_coded[2] = {};
  u32 ac_mask[2] = {};
};

template <class From>
void scan(i16* to, const From* from, const u8* order, int count) {
  for (int i = 0; i < count; ++i) to[i] = static_cast<i16>(from[order[i]]);
}

// By entropy code and scan.
constexpr auto kScan8x8 = [] {
  std::array<std::array<std::array<u8, 64>, 2>, 2> order{};
  // The index packs entropy code, scan and position: 200 = 128 + 64 + 8 is position 8 of CABAC's
  // field scan. CAVLC needs another order because it sends an 8x8 block as four interleaved lists.
  for (int i = 0; i < 256; ++i)
    order[i >> 7][i >> 6 & 1][i & 63] = static_cast<u8>(level_place8x8(i >> 7, i >> 6 & 1, i & 63));
  return order;
}();

// The quarters that hold one of these slots.
int quarters_of(u32 slots) {
  // Four slots to a quarter: 0x0130 has bits in the second and third group, which gives quarters
  // 6.
  int quarters = 0;
  for (int q = 0; q < 4; ++q) quarters |= int{(slots >> 4 * q & 15) != 0} << q;
  return quarters;
}

void fill_luma(MbRecord& rec, const Residual& residual, const LevelFormat& format, bool cabac, i16*& stream) {
  const bool field = rec.flags & kMbField;
  const i16* levels = residual.levels->coef_luma;
  // Intra16x16 sends its DC levels apart, so AC alone decides the luma pattern, which can be just
  // 0 or 15 there.
  const u32 slots = format.intra16x16 ? residual.ac[0] : residual.coded[0];
  rec.cbp |= format.intra16x16 && slots ? 15 : quarters_of(slots);

  ScannedLuma luma;
  if (format.transform_8x8) {
    luma.coded_mask = 0xffff;  // the lists of CAVLC may be empty
    for (int q = 0; q < 4; ++q)
      if (rec.cbp >> q & 1) scan(luma.levels + 64 * q, levels + 64 * q, kScan8x8[cabac][field].data(), 64);
  } else {
    // Clears the lowest set bit each round. In coded_mask block 0 is the top bit: block 3 sets
    // 0x1000.
    for (u32 left = slots; left; left &= left - 1) {
      const int slot = std::countr_zero(left), block = block_in_slot(0, slot);
      scan(luma.levels + 16 * block, levels + 16 * slot, Scan4x4[field], 16);
      luma.coded_mask |= 0x8000u >> block;
    }
  }
  if (format.intra16x16) {
    i32 dc[16];
    pack_dc(*residual.levels, 0, format, dc);
    scan(luma.dc_levels, dc, Scan4x4[field], 16);
    luma.dc_coded = nonzero_levels(luma.dc_levels);
  }
  collect_luma(rec, rec.flags, luma, cabac, stream);
}

void fill_chroma(MbRecord& rec, const Residual& residual, const LevelFormat& format, i16*& stream) {
  static constexpr u8 kDcOrder[2][8] = {{0, 1, 2, 3}, {0, 2, 4, 6, 1, 3, 5, 7}};  // 4:2:2 column by column
  const int blocks = format.chroma_blocks;
  ScannedChroma chroma;
  for (int p = 0; p < 2; ++p) {
    if (!residual.coded[1 + p]) continue;
    i32 dc[16];
    pack_dc(*residual.levels, 1 + p, format, dc);
    scan(chroma.dc_levels[p], dc, kDcOrder[blocks == 8], blocks);
    chroma.dc_coded[p] = std::any_of(dc, dc + blocks, [](i32 level) { return level != 0; });
    for (u32 left = residual.ac[1 + p]; left; left &= left - 1) {
      const int k = std::countr_zero(left);
      scan(chroma.ac_levels[p] + 16 * k, residual.levels->coef_chroma[p] + 16 * k,
           Scan4x4[!!(rec.flags & kMbField)], 16);
      chroma.ac_mask[p] |= 1u << (blocks - 1 - k);
    }
  }
  // AC levels in either plane give 32, which covers the DC as well; DC alone gives 16.
  rec.cbp |= chroma.ac_mask[0] || chroma.ac_mask[1] ? 32 : chroma.dc_coded[0] || chroma.dc_coded[1] ? 16 : 0;
  collect_chroma(rec, chroma, blocks, stream);
}

}  // namespace

bool fill_prediction(const ReencodeMbRecord& in, const MbNeighbourhood& around, int slice_type,
                     const i32 active_refs[2], FineMotion& fine) {
  MbRecord& rec = *around.cur_rec;
  rec.partition = kPart16x16;
  rec.chroma_pred = 0;
  rec.fine = nullptr;
  std::memset(rec.intra_modes, kIntraDc, sizeof rec.intra_modes);  // what the neighbours count
  std::fill_n(rec.motion, 8, MotionEntry{});
  std::fill_n(rec.mvd, 8, Mv{});
  return in.mb_kind >= kKindIntra4x4 ? fill_intra(in, around)
                                     : fill_inter(in, around, slice_type, active_refs, fine);
}

void fill_levels(MbRecord& rec, const Residual& residual, const LevelFormat& format, bool cabac,
                 i16* stream) {
  const bool pcm = rec.flags & kMbPcm;
  rec.cbp = 0;
  // CAVLC picks its tables by the level counts of neighbouring blocks, and a block of an I_PCM
  // macroblock counts as 16.
  reset_level_counts(rec, pcm ? 16 : 0);
  for (int plane = 0; pcm && plane < 3; ++plane)
    stream = std::copy_n(residual.levels->plane(plane), 16 * format.blocks(plane), stream);
  if (residual.coded[0]) fill_luma(rec, residual, format, cabac, stream);
  if (residual.coded[1] | residual.coded[2]) fill_chroma(rec, residual, format, stream);
}

}  // namespace h264
