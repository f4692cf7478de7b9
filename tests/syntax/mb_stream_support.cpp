/*
 * Draws pictures of random macroblocks and writes them out as a byte stream in either entropy
 * code. The constructor fills the pictures one after the other and each slice in coding order,
 * because a macroblock takes its neighbours, field flag and first QP from records made before it.
 * write_stream then works on a copy of each picture: it gathers the levels of all its macroblocks
 * into one array, and the slices consume that array from front to back. The order in which collect
 * appends levels must therefore be the order in which the macroblock writers read them.
 */
#include "syntax/mb_stream_support.h"

#include <algorithm>

#include "syntax/bitstream/nal.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

// Announced in the SPS and also the bound for the references that make_picture draws. The two must
// agree, or a slice could refer to a picture that the sliding window has already dropped.
constexpr int kRefFrames = 4;

int picture_rows(const StreamShape& shape) {
  return RandomStream::kHeight / (shape.structure == Structure::Field ? 2 : 1);
}
// 4, 8 or 16 blocks for 4:2:0, 4:2:2 and 4:4:4. For monochrome the result 2 has no meaning, but
// then no chroma bit of cbp is set and no block is visited.
int chroma_blocks(int chroma_format_idc) { return 2 << chroma_format_idc; }  // of a plane, when there is one
int picture_size(const StreamShape& shape) { return RandomStream::kWidth * picture_rows(shape); }

// The upper record of a pair, or null when the pair lies outside the picture or before the slice.
// `exists` is tested first, so a negative pair number never becomes a pointer.
const MbRecord* pair_at(const MbRecord* records, int slice_first, int pair, bool exists) {
  return exists && 2 * pair >= slice_first ? records + 2 * pair : nullptr;
}

// Neighbours and availability of a macroblock that starts in the slice at `first`.
void set_neighbours(MbRecord* records, int mb, int first, Structure structure) {
  // The field flag must be settled before the call, since it selects the neighbours in MBAFF
  // frames. Availability flags are only added, so a second call for the same macroblock does no
  // harm.
  MbRecord& rec = records[mb];
  constexpr int w = RandomStream::kWidth;
  MbRecord *left, *above;
  if (structure != Structure::Mbaff) {
    left = mb % w && mb - 1 >= first ? &records[mb - 1] : nullptr;
    // As `first` is at least 0, this also rules out the top row. With a slice that starts at 8,
    // macroblock 13 has nothing above it (7), but macroblock 14 has (8).
    above = mb - w >= first ? &records[mb - w] : nullptr;
    if (left) rec.flags |= kMbAvailLeft;
    if (above) rec.flags |= kMbAvailTop;
    if (mb % w && mb - w - 1 >= first) rec.flags |= kMbAvailTopLeft;
  } else {
    // Records are in coding order, so pair p is at 2p and 2p + 1, and the pair above is 2w records
    // back.
    int pair = mb / 2, bottom = mb % 2;
    auto* a = const_cast<MbRecord*>(pair_at(records, first, pair - 1, pair % w));
    auto* b = const_cast<MbRecord*>(pair_at(records, first, pair - w, pair >= w));
    // In MBAFF frames the flags speak of neighbouring pairs, not of single macroblocks: a lower
    // frame macroblock has one above it in its own pair even without kMbAvailTop.
    if (a) rec.flags |= kMbAvailLeft;
    if (b) rec.flags |= kMbAvailTop;
    if (pair_at(records, first, pair - w - 1, pair >= w && pair % w)) rec.flags |= kMbAvailTopLeft;
    bool field = rec.flags & kMbField;
    // Pairs of the same kind match upper with upper and lower with lower. When they differ, the
    // first row of either macroblock lies beside the upper one of the left pair.
    left = a && !!(a->flags & kMbField) == field ? a + bottom : a;
    // A lower frame macroblock lies under its own upper one. Otherwise the lower macroblock of the
    // pair above is next, except for an upper field macroblock under a field pair, which continues
    // the upper one there.
    if (!field && bottom)
      above = &records[mb - 1];
    else if (b)
      above = b + (bottom || !field || !(b->flags & kMbField));
    else
      above = nullptr;
  }
  rec.nb_a.rec = left, rec.nb_a.available = left != nullptr;
  rec.nb_b.rec = above, rec.nb_b.available = above != nullptr;
}

}  // namespace

RandomStream::RandomStream(const StreamShape& s, unsigned seed) : shape(s), random_(seed) {
  pictures.resize(shape.pictures);
  for (int i = 0; i < shape.pictures; ++i) make_picture(i);
}

// Both slices of a picture share its type. In MBAFF frames `unit` is 2, so that a slice never
// splits a pair.
void RandomStream::make_picture(int index) {
  RandomPicture& picture = pictures[index];
  int size = picture_size(shape), unit = shape.structure == Structure::Mbaff ? 2 : 1;
  picture.records.resize(size);
  picture.levels.resize(size);
  int refs = std::min(index, kRefFrames);
  // A second field can also refer to the first field of its own frame, which already takes one of
  // the four frame places: field 8 has 2 * 4 = 8 references, field 9 has 2 * 3 + 1 = 7.
  if (shape.structure == Structure::Field)
    refs = index % 2 ? 2 * std::min(index / 2, kRefFrames - 1) + 1 : 2 * std::min(index / 2, kRefFrames);
  // Lies between `unit` and size - unit, so neither slice is empty. A frame of 36 macroblocks
  // splits at 1 to 35, or at an even number from 2 to 34 with pairs.
  int middle = unit * (1 + any(size / unit - 1));
  // The first picture has to be intra: `refs` is 0 there, and any(0) would divide by zero.
  int type = index == 0 || chance(15) ? kSliceI : chance(50) ? kSliceP : kSliceB;
  for (int first : {0, middle}) {
    RandomSlice slice;
    slice.type = type;
    slice.qp = any(52);
    slice.cabac_init_idc = any(3);
    slice.first_mb = first;
    slice.end_mb = first ? size : middle;
    if (slice.type != kSliceI) slice.active_refs[0] = 1 + any(refs);
    if (slice.type == kSliceB) slice.active_refs[1] = 1 + any(refs);
    for (int mb = slice.first_mb; mb < slice.end_mb; ++mb) make_macroblock(picture, slice, mb);
    picture.slices.push_back(slice);
  }
}

int RandomStream::active_refs(const MbRecord& mb, const RandomSlice& slice, int list) const {
  // Field macroblocks of an MBAFF frame refer to single fields, so 3 active frames give 6 indices.
  // Field pictures also carry kMbField, but their counts are in fields already.
  bool doubled = shape.structure == Structure::Mbaff && (mb.flags & kMbField);
  return slice.active_refs[list] << doubled;
}

void RandomStream::make_macroblock(RandomPicture& picture, const RandomSlice& slice, int mb) {
  MbRecord& rec = picture.records[mb];
  rec.mb_addr = mb;
  bool mbaff = shape.structure == Structure::Mbaff, bottom = mbaff && mb % 2;
  auto draw_skip = [&] {
    bool allowed = slice.type != kSliceI;
    return allowed && chance(25) ? u32{kMbSkip} : 0;
  };
  if (!mbaff) {
    rec.flags = draw_skip() | (shape.structure == Structure::Field ? u32{kMbField} : 0);
  } else if (!bottom) {  // draws for the whole pair
    // The upper macroblock sets the flags of both, as they share the field flag. When the lower
    // one has its turn, its flags are kept as they were set here.
    MbRecord& lower = (&rec)[1];
    rec.flags = draw_skip();
    lower.flags = draw_skip();
    u32 field = chance(50) ? u32{kMbField} : 0;
    // Both hold nothing but kMbSkip so far, so the AND is nonzero only when both are skipped.
    if (rec.flags & lower.flags) {
      // Two skipped macroblocks send no field flag: the pair takes that of its neighbours.
      set_neighbours(picture.records.data(), mb, slice.first_mb, shape.structure);
      // The flags speak of pairs, so these steps lead to the upper records of the left pair and
      // the pair above. The left one goes first, and without either the pair is a frame pair.
      const MbRecord* model = rec.flags & kMbAvailLeft  ? &rec - 2
                              : rec.flags & kMbAvailTop ? &rec - 2 * kWidth
                                                        : nullptr;
      field = model ? model->flags & kMbField : 0;
    }
    rec.flags |= field;
    lower.flags |= field;
  }
  bool skip = rec.flags & kMbSkip;
  // Repeated for upper macroblocks of skipped pairs, as the field flag may have changed since the
  // call above and the neighbours with it.
  set_neighbours(picture.records.data(), mb, slice.first_mb, shape.structure);
  const u32 kInterior = kMbAvailLeft | kMbAvailTop | kMbAvailTopLeft;
  bool interior = (rec.flags & kInterior) == kInterior;

  // A skipped macroblock has a QP drawn too, and the next one starts from it. Most changes are
  // small, from -4 to 4, and stop at the ends: 50 + 4 becomes 51.
  rec.qp = mb == slice.first_mb ? slice.qp : picture.records[mb - 1].qp;
  if (chance(40)) rec.qp = chance(20) ? any(52) : std::clamp(rec.qp + any(9) - 4, 0, 51);

  if (skip) return;
  if (slice.type == kSliceI || chance(25))
    make_intra(rec, slice.type, interior);
  else
    make_inter(rec, slice);
  // Comes last because the type, cbp and transform size decide which levels may be there. Skipped
  // macroblocks return earlier and keep levels of 0.
  make_levels(rec, picture.levels[mb]);
}

void RandomStream::make_intra(MbRecord& mb, int slice_type, bool interior) {
  // In P slices the recorded types are one above the coded ones: the first intra type is 6 here
  // and 5 in the stream. make_inter counts likewise, and expect_same takes the 1 off again.
  const int base = slice_type == kSliceI ? 0 : slice_type == kSliceP ? 6 : 23;
  if (chance(4)) {
    mb.flags |= kMbPcm;
    mb.mb_type = base + 25;
    return;
  }
  if (shape.chroma_format_idc) mb.chroma_pred = interior ? any(4) : 0;
  if (interior && chance(60)) {  // no mode needs more neighbours than these have
    mb.flags |= kMbIntraNxN;
    if (shape.transform_8x8 && chance(50)) mb.flags |= kMbTransform8x8;
    mb.mb_type = base;
    // Entry 0 is the mode and entry 1 its prediction, which is drawn and not derived from the
    // neighbours. A decoder can therefore arrive at another mode than entry 0; both streams still
    // lead it to the same one.
    for (auto& modes : mb.intra_modes) {
      modes[0] = any(9);
      modes[1] = chance(40) ? modes[0] : any(9);
    }
    mb.cbp = any(16);
  } else {
    mb.flags |= kMbIntra16x16;
    // The type has a single bit for luma, so all four quarters are coded or none.
    mb.cbp = 15 * any(2);
    mb.mb_type = base + 1 + (interior ? any(4) : 2) + (mb.cbp ? 12 : 0);
  }
  if (shape.chroma_format_idc) mb.cbp |= any(3) << 4;
  if (mb.flags & kMbIntra16x16) mb.mb_type += 4 * (mb.cbp >> 4);
}

void RandomStream::make_inter(MbRecord& mb, const RandomSlice& slice) {
  mb.cbp = chance(70) ? any(16) : 0;
  if (shape.chroma_format_idc) mb.cbp |= any(3) << 4;
  // The transform size is only sent when luma is coded, so the flag must stay clear with an empty
  // luma cbp.
  if (shape.transform_8x8 && (mb.cbp & 15) && chance(50)) mb.flags |= kMbTransform8x8;
  if (slice.type == kSliceB && chance(15)) {
    mb.flags |= kMbDirect;
    mb.mb_type = 0;
    return;
  }
  mb.partition = any(4);
  mb.flags |= mb.partition == kPart8x8 ? kMbInter8x8 : kMbInter;

  // Which partition each quarter belongs to, and the lists that each partition uses: 0, 1, both.
  static constexpr int kPartitionOf[4][4] = {{0, 0, 0, 0}, {0, 0, 1, 1}, {0, 1, 0, 1}, {0, 1, 2, 3}};
  // All four entries are drawn whatever the partition; the table above picks those that count.
  int uses[4];
  MotionEntry entry[2][4];
  Mv mvd[2][4];
  for (int p = 0; p < 4; ++p) {
    uses[p] = slice.type == kSliceB ? any(3) : 0;
    for (int list = 0; list < 2; ++list) {
      // Skips list 0 when only list 1 is used (1) and list 1 when only list 0 is used (0). The
      // value 2 matches neither, so both lists get a vector.
      if (uses[p] == 1 - list) continue;
      entry[list][p].ref_idx = any(active_refs(mb, slice, list));
      auto component = [&] { return static_cast<i16>(chance(10) ? any(401) - 200 : any(9) - 4); };
      mvd[list][p] = {component(), component()};
    }
  }
  for (int list = 0; list < 2; ++list)
    for (int q = 0; q < 4; ++q) {
      mb.motion[4 * list + q] = entry[list][kPartitionOf[mb.partition][q]];
      mb.mvd[4 * list + q] = mvd[list][kPartitionOf[mb.partition][q]];
    }

  if (slice.type == kSliceP) {
    mb.mb_type = mb.partition + 1;
  } else if (mb.partition == kPart8x8) {
    mb.mb_type = 22;
  } else if (mb.partition == kPart16x16) {
    mb.mb_type = 1 + uses[0];
  } else {
    // Indexed by the lists of the first and second partition. The 8x16 type follows the 16x8 one:
    // list 1 then list 0 is 10 as 16x8 and 11 as 8x16.
    static constexpr u8 kType16x8[3][3] = {{4, 8, 12}, {10, 6, 14}, {16, 18, 20}};
    mb.mb_type = kType16x8[uses[0]][uses[1]] + (mb.partition == kPart8x16);
  }
}

// Nothing, single levels, or a dense block; now and then a large one.
void RandomStream::fill(i16* levels, int count, int limit) {
  // Entries that aren't hit keep their value, so the block has to be all 0 before. `density` is
  // the percentage of levels set, and `size` bounds their magnitude, which is at least 1.
  int density = chance(30) ? 0 : chance(20) ? 100 : 2 + any(50);
  int size = chance(15) ? limit : chance(50) ? 1 : 6;
  for (int i = 0; i < count; ++i)
    if (chance(density)) levels[i] = (1 + any(std::min(size, limit))) * (chance(50) ? 1 : -1);
}

void RandomStream::make_levels(MbRecord& mb, RandomLevels& levels) {
  if (mb.flags & kMbPcm) {
    std::generate_n(levels.pcm, levels_per_mb(shape.chroma_format_idc),
                    [&] { return any(1 << shape.bit_depth); });
    return;
  }
  // Keeps the coefficients within the range that a conforming stream has; 4:4:4 is never decoded.
  int limit = std::max(2, (shape.bit_depth > 8 ? 3000 : 120) >> mb.qp / 6);
  // Otherwise the bound shrinks with the quantiser step: with 8 bits it is 120 >> 5 = 3 at QP 30,
  // and the floor of 2 takes over at QP 36.
  if (shape.chroma_format_idc == 3) limit = 32767;
  if (mb.flags & kMbIntra16x16) fill(levels.luma_dc, 16, limit);
  for (int q = 0; q < 4; ++q) {
    if (!(mb.cbp >> q & 1)) continue;
    if (mb.flags & kMbTransform8x8) {
      fill(levels.luma8[q], 64, limit);
      i16& one = levels.luma8[q][any(64)];
      if (!one) one = 1;  // a coded quarter has no flag to say that it is empty
      continue;
    }
    for (int i = 0; i < 4; ++i) {
      // From quarter and position in it to raster order: quarter 1, position 2 is 2 + 4 = 6, the
      // third block of the second row.
      int block = 8 * (q / 2) + 2 * (q % 2) + 4 * (i / 2) + i % 2;
      bool ac = mb.flags & kMbIntra16x16;
      // Intra 16x16 keeps its DC levels in luma_dc, so its blocks start at entry 1 and entry 0
      // stays 0.
      fill(levels.luma[block] + ac, 16 - ac, limit);
    }
  }
  const int blocks = chroma_blocks(shape.chroma_format_idc);
  for (int plane = 0; plane < 2; ++plane) {
    if (mb.cbp & 0x30) fill(levels.chroma_dc[plane], blocks, limit);
    for (int b = 0; b < blocks && (mb.cbp & 0x20); ++b) fill(levels.chroma[plane][b], 15, limit);
  }
}

namespace {

// Appends the run of a block to the level stream; returns how many levels aren't 0.
template <class Get>
u8 append_run(std::vector<i16>& out, int count, Get level) {
  while (count && !level(count - 1)) --count;
  // Trailing zeros have been cut off, but inner ones are kept: 3, 0, -1, 0 appends three levels
  // and returns 2. Whoever knows the total can tell where the run ends.
  u8 total = 0;
  for (int i = 0; i < count; ++i) {
    out.push_back(level(i));
    total += level(i) != 0;
  }
  return total;
}
u8 append_run(std::vector<i16>& out, const i16* levels, int count) {
  return append_run(out, count, [=](int i) { return levels[i]; });
}

// Totals, coded-block flags and level stream of one macroblock for an entropy code.
void collect(MbRecord& mb, const RandomLevels& levels, int chroma_format_idc, bool cabac,
             std::vector<i16>& out) {
  static constexpr int kFirstBlock[4] = {0, 2, 8, 10};
  mb.luma_cbf = mb.cb_cbf = mb.cr_cbf = 0;
  mb.luma_dc_total = mb.cb_dc_total = mb.cr_dc_total = 0;
  // Neighbouring blocks choose their CAVLC tables by these totals, and a PCM macroblock counts as
  // 16 in every block.
  u8 fill = mb.flags & kMbPcm ? 16 : 0;
  for (int i = 0; i < 16; ++i) mb.luma_total[i] = mb.cb_total[i] = mb.cr_total[i] = fill;
  if (mb.flags & kMbPcm) {
    out.insert(out.end(), levels.pcm, levels.pcm + levels_per_mb(chroma_format_idc));
    return;
  }
  // Totals are stored by columns, unlike the levels: raster block 6, in column 2 and row 1, has
  // its total at 4 * 2 + 1 = 9.
  auto total_of = [](u8* totals, int column, int row) -> u8& { return totals[4 * column + row]; };
  if (mb.flags & kMbIntra16x16) {
    mb.luma_dc_total = append_run(out, levels.luma_dc, 16);
    // Bit 0 stands for the DC block and bit b + 1 for raster block b, in the chroma masks too.
    mb.luma_cbf = mb.luma_dc_total != 0;
  }
  for (int q = 0; q < 4; ++q) {
    if (!(mb.cbp >> q & 1)) continue;
    const i16* whole = levels.luma8[q];
    for (int i = 0; i < 4; ++i) {
      int block = kFirstBlock[q] + 4 * (i / 2) + i % 2;
      u8& total = total_of(mb.luma_total, block % 4, block / 4);
      if (!(mb.flags & kMbTransform8x8)) {
        bool ac = mb.flags & kMbIntra16x16;
        total = append_run(out, levels.luma[block] + ac, 16 - ac);
        mb.luma_cbf |= u32{total != 0} << (block + 1);
      } else {
        // CAVLC sends an 8x8 block as four interleaved runs, of which run i has levels i, i + 4, i
        // + 8 and so on. CABAC sends one run of up to 64, whose total goes to the first block
        // while the other three stay 0.
        if (!cabac)
          total = append_run(out, 16, [=](int k) { return whole[4 * k + i]; });
        else if (i == 0)
          total = append_run(out, whole, 64);
        mb.luma_cbf |= 1u << (block + 1);
      }
    }
  }
  const int blocks = chroma_blocks(chroma_format_idc);
  // The DC runs of both planes come before any AC run, as in the bitstream.
  if (mb.cbp & 0x30) {
    mb.cb_dc_total = append_run(out, levels.chroma_dc[0], blocks);
    mb.cr_dc_total = append_run(out, levels.chroma_dc[1], blocks);
    mb.cb_cbf = mb.cb_dc_total != 0;
    mb.cr_cbf = mb.cr_dc_total != 0;
  }
  for (int plane = 0; plane < 2 && (mb.cbp & 0x20); ++plane)
    for (int i = 0; i < blocks; ++i) {
      const bool wide = chroma_format_idc == 3;  // four columns are coded quarter by quarter, as luma is
      // With 4:4:4, i = 6 is quarter 1, position 2: 2 + 4 + 0 = raster block 6.
      const int b = wide ? kFirstBlock[i / 4] + i % 4 / 2 * 4 + i % 2 : i;
      const int columns = wide ? 4 : 2;
      u8& total = total_of(plane ? mb.cr_total : mb.cb_total, b % columns, b / columns);
      total = append_run(out, levels.chroma[plane][b], 15);
      (plane ? mb.cr_cbf : mb.cb_cbf) |= u32{total != 0} << (b + 1);
    }
}

void write_sps(BitWriter& w, const StreamShape& shape) {
  const bool wide = shape.chroma_format_idc == 3;
  // The profile follows from the format: 100 for 4:2:0 or monochrome with 8 bits, 122 for 4:2:2 or
  // more bits, 144 for 4:4:4.
  put_bits(w, wide ? 144 : shape.chroma_format_idc == 2 || shape.bit_depth > 8 ? 122 : 100, 8);
  put_bits(w, 0, 8);
  put_bits(w, 51, 8);
  write_ue(w, 0);
  write_ue(w, shape.chroma_format_idc);
  if (wide) put_bits(w, 0, 1);  // no residual colour transform
  write_ue(w, shape.bit_depth - 8);
  write_ue(w, shape.bit_depth - 8);
  put_bits(w, 0, 2);  // no transform bypass, no scaling matrix
  // 4 + 4 = 8 bits, the width in which write_slice_header puts frame_num; the same goes for the
  // picture order count.
  write_ue(w, 4);     // log2_max_frame_num_minus4
  write_ue(w, 0);     // pic_order_cnt_type
  write_ue(w, 4);     // log2_max_pic_order_cnt_lsb_minus4
  write_ue(w, kRefFrames);
  put_bits(w, 0, 1);
  bool frames_only = shape.structure == Structure::Frame;
  write_ue(w, RandomStream::kWidth - 1);
  // Counted in pairs of rows unless all pictures are frames: 6 rows are sent as 6 - 1 = 5 or 3 - 1
  // = 2.
  write_ue(w, RandomStream::kHeight / (frames_only ? 1 : 2) - 1);
  put_bits(w, frames_only, 1);
  if (!frames_only) put_bits(w, shape.structure == Structure::Mbaff, 1);
  put_bits(w, 1, 1);  // direct_8x8_inference_flag
  put_bits(w, 0, 2);  // no cropping, no VUI
  write_rbsp_trailing_bits(w);
}

void write_pps(BitWriter& w, const StreamShape& shape, bool cabac) {
  write_ue(w, 0);
  write_ue(w, 0);
  put_bits(w, cabac, 1);
  put_bits(w, 0, 1);
  for (int i = 0; i < 3; ++i) write_ue(w, 0);  // slice groups, default reference counts
  put_bits(w, 0, 3);                           // no weighted prediction
  for (int i = 0; i < 3; ++i) write_se(w, 0);  // QP 26, no chroma offset
  // Only the first bit is set. It makes every slice header carry the field that turns deblocking
  // off.
  put_bits(w, 0b100, 3);                       // deblocking control
  put_bits(w, shape.transform_8x8, 1);
  put_bits(w, 0, 1);
  write_se(w, 0);
  write_rbsp_trailing_bits(w);
}

void write_slice_header(BitWriter& w, const StreamShape& shape, const RandomSlice& slice, int index,
                        bool cabac) {
  bool field = shape.structure == Structure::Field;
  // MBAFF slices are addressed by pairs: macroblock 10 is sent as 5.
  write_ue(w, slice.first_mb / (shape.structure == Structure::Mbaff ? 2 : 1));
  write_ue(w, slice.type);
  write_ue(w, 0);
  put_bits(w, field ? index / 2 : index, 8);  // frame_num
  if (shape.structure != Structure::Frame) put_bits(w, field, 1);
  if (field) put_bits(w, index % 2, 1);
  if (index == 0) write_ue(w, 0);                // idr_pic_id
  // The two fields of a frame count on by one and frames by two. Eight bits have room for frames
  // up to index 127.
  put_bits(w, field ? index : 2 * index, 8);     // pic_order_cnt_lsb
  if (slice.type == kSliceB) put_bits(w, 1, 1);  // spatial direct prediction
  if (slice.type != kSliceI) {
    put_bits(w, 1, 1);
    write_ue(w, slice.active_refs[0] - 1);
    if (slice.type == kSliceB) write_ue(w, slice.active_refs[1] - 1);
    put_bits(w, 0, slice.type == kSliceB ? 2 : 1);  // lists as they are
  }
  // The first picture is an IDR picture, which has two flags here where the others have one.
  put_bits(w, 0, index == 0 ? 2 : 1);  // sliding window
  if (cabac && slice.type != kSliceI) write_ue(w, slice.cabac_init_idc);
  write_se(w, slice.qp - 26);
  write_ue(w, 1);  // no deblocking
  // CABAC data starts at a byte boundary, and the bits up to it are ones.
  if (cabac) flush_bits(w, ~0u);
}

}  // namespace

std::vector<u8> write_stream(const RandomStream& stream, bool cabac, MacroblockObserver* observer) {
  const StreamShape& shape = stream.shape;
  BitWriter rbsp, out;
  if (!rbsp.allocate(1 << 16, CExtAllacator()) || !out.allocate(1 << 20, CExtAllacator())) return {};
  write_sps(rbsp, shape);
  write_nal_unit(rbsp, out, {1, kNalSps, 1});
  rbsp.reset();
  write_pps(rbsp, shape, cabac);
  write_nal_unit(rbsp, out, {1, kNalPps, 1});

  // The macroblock writers go by these values and the decoder by the written sets, so both must
  // say the same.
  SpsValues sps{};
  sps.chroma_format_idc = shape.chroma_format_idc;
  sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = shape.bit_depth - 8;
  sps.mb_adaptive_frame_field_flag = shape.structure == Structure::Mbaff;
  sps.direct_8x8_inference_flag = 1;
  PpsRecord pps{};
  pps.entropy_coding_mode_flag = cabac;
  pps.transform_8x8_mode_flag = shape.transform_8x8;

  for (size_t index = 0; index < stream.pictures.size(); ++index) {
    // collect writes totals and flags that depend on the entropy code into the records, so it
    // needs a copy; `stream` stays fit for the other code.
    RandomPicture picture = stream.pictures[index];
    std::vector<i16> levels;
    for (size_t i = 0; i < picture.records.size(); ++i) {
      MbRecord& mb = picture.records[i];
      // The copy's neighbours are those of the copy.
      for (NeighbourBlock* n : {&mb.nb_a, &mb.nb_b})
        if (n->rec) n->rec = picture.records.data() + (n->rec - stream.pictures[index].records.data());
      collect(mb, picture.levels[i], shape.chroma_format_idc, cabac, levels);
    }
    // Taken only when the levels of the whole picture are in, as a growing vector would move them.
    const i16* position = levels.data();
    for (const RandomSlice& s : picture.slices) {
      rbsp.reset();
      write_slice_header(rbsp, shape, s, static_cast<int>(index), cabac);
      CabacEngine engine;
      SliceEncoder slice;
      slice.writer = &rbsp;
      slice.cabac = &engine;
      slice.slice_type = s.type;
      slice.qp = s.qp;
      slice.header.pps = &pps;
      MbWriterContext& ctx = slice.write;
      ctx.sps = &sps;
      ctx.pps = &pps;
      ctx.slice_type = s.type;
      ctx.cabac_init_idc = s.cabac_init_idc;
      ctx.writer = &rbsp;
      ctx.levels = position;
      ctx.mb_width = RandomStream::kWidth;
      ctx.previous_qp = s.qp;
      ctx.cabac = &engine;
      ctx.contexts = slice.contexts;
      ctx.stats = &slice.write_stats;
      start_slice_data(ctx);
      // Leaves the header out of the count that slice_done gets.
      u64 start = rbsp.bits_written();
      for (int mb = s.first_mb; mb < s.end_mb; ++mb) {
        ctx.current = &picture.records[mb];
        ctx.last_macroblock = mb + 1 == s.end_mb;
        bool doubled = sps.mb_adaptive_frame_field_flag && (ctx.current->flags & kMbField);
        for (int list = 0; list < 2; ++list) ctx.active_refs[list] = s.active_refs[list] << doubled;
        if (observer) observer->before(ctx);
        i32 bits = cabac ? write_mb_cabac(ctx) : write_mb_cavlc(ctx);
        if (observer) observer->after(ctx, bits);
        ctx.previous = ctx.current;
      }
      finish_slice_data(ctx);
      if (observer) observer->slice_done(slice, rbsp.bits_written() - start);
      // The next slice goes on where the writers stopped reading.
      position = ctx.levels;
      write_nal_unit(rbsp, out, {1, index ? kNalSlice : kNalIdrSlice, 1});
    }
  }
  const u8* bytes = out.bytes();
  return {bytes, bytes + out.bytes_written()};
}

}  // namespace h264
