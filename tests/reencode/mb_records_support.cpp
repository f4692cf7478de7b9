/*
 * Draws random pictures together with the state that a decoder would have at each macroblock, so
 * that what is drawn next can depend on it. StreamMaker does all its work in its constructor:
 * parameter sets and tables first, then the frames in coding order, each cut into slices whose
 * macroblocks come from a MacroblockMaker of their own. Order counts and reference marking carry
 * over from picture to picture, and neighbours from macroblock to macroblock, so neither may be
 * made out of order. One Dice feeds every choice: a seed fixes the whole stream, and a draw added
 * or moved changes what follows it.
 */
#include "reencode/mb_records_support.h"

#include <algorithm>
#include <memory>
#include <random>

#include "analysis/intra_edges.h"
#include "analysis/mv_pred.h"
#include "kernels/intra_pred.h"
#include "reencode/mb/partitions.h"
#include "reencode/mb/to_syntax.h"
#include "reencode/random_marking_support.h"
#include "settings/codes.h"

namespace h264 {
namespace {

class Dice {
 public:
  explicit Dice(unsigned seed) : random_(seed) {}
  // From 0 to n - 1, so n must be at least 1.
  int any(int n) { return static_cast<int>(random_() % n); }
  // Both ends are included: between(-3, 3) is -3 + any(7).
  int between(int low, int high) { return low + any(high - low + 1); }
  bool chance(int percent) { return any(100) < percent; }
  // Lets the marking helpers draw from the same sequence, so that the one seed covers them too.
  std::mt19937& engine() { return random_; }

 private:
  std::mt19937 random_;
};

// The macroblocks of one slice.
class MacroblockMaker {
 public:
  // The records span the whole picture, so that addresses index them directly, though only those
  // of this slice get filled. fine_ takes its size from records_, which must therefore stay
  // declared before it.
  MacroblockMaker(Dice& dice, const RandomRecords& stream, const QpTables& tables,
                  const ReencodeSliceHeader& header, bool direct)
      : dice_(dice),
        stream_(stream),
        tables_(tables),
        header_(header),
        direct_(direct),
        records_(header.pic_size_in_mbs()),
        fine_(records_.size()) {
    around_.mb_records = records_.data();
    around_.mb_width = stream.shape.width;
    around_.first_mb = header.first_mb();
    around_.mbaff = header.mbaff();
    around_.constrained_intra = stream.shape.constrained_intra;
  }

  void make(ReencodeMbRecord& mb, int address) {
    begin(mb, address);
    if (header_.slice_type == kSliceI || dice_.chance(25))
      make_intra(mb);
    else
      make_inter(mb);
    // Derives the decoder's record of this macroblock from what was drawn. It has to come before
    // make_levels(), which reads the intra flag and the partitions from that record, and before
    // the next macroblock, which sees this one as a neighbour.
    if (!fill_prediction(mb, around_, header_.slice_type, active_refs_, fine_[address])) std::abort();
    make_levels(mb);
  }

 private:
  void begin(ReencodeMbRecord& mb, int address) {
    // With MBAFF only the upper macroblock of a pair draws, and the lower one keeps the choice,
    // since a pair is field or frame as a whole: address 6 draws, 7 follows. Otherwise the header
    // decides for each address.
    if (!(address & around_.mbaff)) around_.field_mb = around_.mbaff ? dice_.any(2) : header_.field_pic_flag;
    around_.cur_rec = &records_[address];
    around_.cur_rec->mb_addr = address;
    around_.cur_rec->flags = around_.field_mb ? u32{kMbField} : 0;
    // Both macroblocks of an MBAFF pair stand in the same column: at a width of 5, addresses 12
    // and 13 are pair 6, so mb_x is 16. The neighbour setup below relies on this, on cur_rec and
    // on field_mb.
    around_.mb_x = 16 * ((address >> around_.mbaff) % around_.mb_width);
    setup_mb_neighbours(around_);

    mb = {};
    mb.field_flag = around_.mbaff && around_.field_mb;
    mb.qp = static_cast<u8>(dice_.any(stream_.shape.max_qp + 1));
    for (int list = 0; list < 2; ++list) {
      // A field macroblock in an MBAFF frame refers to single fields, so three frames give it six
      // indices. In field pictures field_flag stays 0, as their lists hold fields already.
      active_refs_[list] = header_.active_refs(list) << mb.field_flag;
      std::ranges::fill(mb.motion_data[list].ref_idx, -1);
    }
  }

  // One of the modes whose neighbours are there. needs: by mode, 1 above, 2 left, 7 both and the corner.
  int pick_mode(std::string_view needs, bool top, bool left, bool corner) {
    // Draws until a mode needs nothing that is missing. With only the row above there, "0217"
    // gives mode 0 or 2: mode 1 wants bit 2, mode 3 wants all bits. The loop ends because each
    // string passed in has a mode that needs nothing, the DC mode.
    for (;;) {
      const int mode = dice_.any(static_cast<int>(needs.size()));
      if (!((needs[mode] - '0') & ~(top | left << 1 | corner << 2))) return mode;
    }
  }

  // Leaves out what the referee gets wrong: see IntraNeighbours.
  void make_intra(ReencodeMbRecord& mb) {
    const IntraNeighbours have = intra_neighbours(around_);
    // Above 8 bits it also filters I_PCM with the lowest QP, not with 0.
    const bool pcm = stream_.shape.bit_depth == 8 || header_.disable_deblocking_filter_idc == 1;
    mb.mb_kind = static_cast<u8>(pcm && dice_.chance(6) ? int{kKindPcm}
                                                        : dice_.between(kKindIntra4x4, kKindIntra16x16));
    // Intra 8x8 exists only with the High tools; a draw of it turns into 4x4 elsewhere.
    if (mb.mb_kind == kKindIntra8x8 && (!stream_.shape.high_profile || have.split_corner()))
      mb.mb_kind = kKindIntra4x4;
    if (have.half_left() && stream_.shape.chroma_format_idc == 2) mb.mb_kind = kKindPcm;
    if (mb.mb_kind == kKindPcm) return;

    mb.transform_8x8 = mb.mb_kind == kKindIntra8x8;
    mb.chroma_pred_mode =
        static_cast<u8>(have.half_left() ? 0 : pick_mode("0217", have.top, have.left(), have.top_left));
    // This is the Intra 16x16 mode. For the smaller kinds the loop below overwrites it with the
    // mode of the first block.
    mb.intra_modes[0] = static_cast<u8>(pick_mode("1207", have.top, have.left(), have.top_left));
    const int size = mb.transform_8x8 ? 2 : 1;
    for (int y = 0; y < 4 && mb.mb_kind != kKindIntra16x16; y += size)
      for (int x = 0; x < 4; x += size) {
        // Takes the block's edge in samples and its position in blocks of its own size: the last
        // 8x8 block, at x = y = 2, is passed as 8, 1, 1.
        const BlockNeighbours block = block_neighbours(have, 4 * size, x / size, y / size);
        spread(mb.intra_modes, {x, y, size, size},
               static_cast<u8>(pick_mode("120177712", block.top, block.left, block.top_left)));
      }
  }

  // The rectangle is in 4x4 blocks. Vectors are kept for each of these, but reference indices only
  // for each 8x8 quarter, so all parts of a quarter must come with the same index.
  static void set_motion(ReencodeMbRecord& mb, int list, const BlockRect& rect, MotionEntry motion) {
    spread(mb.motion_data[list].mv, rect, motion.mv);
    for (int y = rect.y; y < rect.y + rect.h; ++y)
      for (int x = rect.x; x < rect.x + rect.w; ++x)
        mb.motion_data[list].ref_idx[quarter_of_block(4 * y + x)] = static_cast<i8>(motion.ref_idx);
  }

  // For the macroblock as a whole, even when a single quarter is direct: H.264 derives one spatial
  // direct prediction for all of it.
  MvNeighbours neighbours(int list) const { return partition_neighbours(around_, list, 0, 0, 4); }

  void set_p_skip(ReencodeMbRecord& mb) {
    set_motion(mb, 0, {0, 0, 4, 4}, {skip_vector(around_, neighbours(0)), 0});
  }

  // Beside an intra macroblock in the co-located picture.
  void set_direct(ReencodeMbRecord& mb, const BlockRect& rect) {
    MotionEntry motion[2] = {spatial_direct_predictor(neighbours(0)),
                             spatial_direct_predictor(neighbours(1))};
    // Only when neither list finds a reference do both use index 0. With one found, the other list
    // stays at -1 and unused.
    if (motion[0].ref_idx < 0 && motion[1].ref_idx < 0) motion[0].ref_idx = motion[1].ref_idx = 0;
    for (int list = 0; list < 2; ++list) set_motion(mb, list, rect, motion[list]);
  }

  // Mostly short, so that edges are as often filtered as not; some point far outside the picture.
  Mv any_vector() {
    // One vector in ten reaches up to 500 quarter samples, or 125 samples, more than the 80 of the
    // default width; the rest divide evenly between 40 and 3. The braces below fix which component
    // is drawn first.
    const int reach = dice_.chance(10) ? 500 : dice_.chance(50) ? 40 : 3;
    return {static_cast<i16>(dice_.between(-reach, reach)), static_cast<i16>(dice_.between(-reach, reach))};
  }

  void make_partition(ReencodeMbRecord& mb, const BlockRect& rect, bool quarter) {
    const bool b_slice = header_.slice_type == kSliceB;
    // Returns before sub_part is set, so a direct quarter keeps the 0 from begin().
    if (quarter && b_slice && direct_ && dice_.chance(20)) return set_direct(mb, rect);
    const int shape = quarter && dice_.chance(50) ? dice_.any(4) : kSub8x8;
    mb.sub_part[rect.quarter()] = static_cast<u8>(kSubPart8x8 + shape);
    // A mask: 1 is list 0, 2 is list 1, 3 is both. A list left out keeps the index -1 from
    // begin().
    const int lists = b_slice ? dice_.between(1, 3) : 1;
    for (int list = 0; list < 2; ++list) {
      if (!(lists >> list & 1)) continue;
      // Drawn once for the whole partition, while every part gets a vector of its own, since the
      // parts of a quarter can't differ in reference.
      const int ref_idx = dice_.chance(50) ? 0 : dice_.any(active_refs_[list]);
      each_part(rect, shape, [&](const BlockRect& part) {
        set_motion(mb, list, part, {any_vector(), ref_idx});
      });
    }
  }

  void make_inter(ReencodeMbRecord& mb) {
    const bool b_slice = header_.slice_type == kSliceB;
    // A B slice that may not have direct blocks goes on to a coded partition instead.
    if (dice_.chance(30) && (!b_slice || direct_)) {
      mb.mb_kind = b_slice ? kKindBDirect : kKindPSkip;
      return b_slice ? set_direct(mb, {0, 0, 4, 4}) : set_p_skip(mb);
    }
    // Draws beyond the last partition count as 8x8 too, which makes it twice as likely as each of
    // the others.
    const int partition = std::min(dice_.any(5), int{kPart8x8});
    each_partition(partition,
                   [&](const BlockRect& rect) { make_partition(mb, rect, partition == kPart8x8); });
    // The layer takes the lists of a B partition from its indices.
    constexpr u8 kBKinds[] = {kKindB16x16, kKindB16x8, kKindB16x8 + 1, kKindB8x8};
    mb.mb_kind = static_cast<u8>(b_slice ? kBKinds[partition] : kKindP16x16 + partition);
  }

  void scatter(i16* levels, int count, int step, int limit) {
    // Four blocks in ten stay empty, 6 in a hundred are dense and the rest sparse. A chosen
    // position can still draw a 0.
    const int density = dice_.chance(40) ? 0 : dice_.chance(10) ? 80 : 10;
    for (int i = 0; i < count; ++i)
      if (dice_.chance(density)) levels[i * step] = static_cast<i16>(dice_.between(-limit, limit));
  }

  void make_plane(ReencodeMbRecord& mb, int plane, const LevelFormat& format, int limit) {
    const int size = format.large_blocks(plane) ? 64 : 16;
    // Leaves only the first coefficient of each block.
    const bool dc_only = dice_.chance(30);
    for (int i = 0; i < 16 * format.blocks(plane); i += size)
      scatter(mb.plane(plane) + i, dc_only ? 1 : size, 1, limit);
    if (format.dc_kind(plane) == DcKind::None) return;
    // Planes that code their DC levels apart get them drawn here as a block of their own: 16 for
    // luma, 4 or 8 for chroma. unpack_dc() then puts them into the macroblock's levels.
    i16 levels[16] = {};
    scatter(levels, format.blocks(plane), 1, limit);
    i32 dc[16];
    std::copy_n(levels, 16, dc);
    if (!unpack_dc(dc, plane, format, mb)) std::abort();
  }

  void make_levels(ReencodeMbRecord& mb) {
    const RecordShape& shape = stream_.shape;
    const MbRecord& rec = *around_.cur_rec;
    const bool intra = rec.flags & kMbIntra;
    if (mb.mb_kind == kKindPcm)
      for (int plane = 0; plane < 3; ++plane)
        std::generate_n(mb.plane(plane), plane ? 64 * shape.chroma_format_idc : 256,
                        [&] { return dice_.any(1 << shape.bit_depth); });
    // I_PCM has its samples by now and takes no levels, and P_Skip can't have any. Direct
    // macroblocks go without more often than others, which leaves many B_Skip candidates.
    if (mb.mb_kind == kKindPcm || mb.mb_kind == kKindPSkip ||
        dice_.chance(mb.mb_kind == kKindBDirect ? 60 : 20))
      return;

    // Settled before the format is built, because the block size follows from it. Intra
    // macroblocks have it from their kind.
    if (!intra)
      mb.transform_8x8 = shape.high_profile && allows_transform_8x8(rec, stream_.sps) && dice_.chance(50);
    const LevelFormat format = {
        tables_.of(intra),           mb.transform_8x8 != 0, mb.mb_kind == kKindIntra16x16,
        4 * shape.chroma_format_idc, shape.bit_depth,       !shape.high_profile};
    Residual residual;
    // The quantiser step doubles every 6 QP, so the large limit shrinks with it: 100 at QP 0, 6 at
    // QP 24. At QP 51 it is 0, which the loop raises to 1.
    int limit = dice_.chance(10) ? 100 >> mb.qp / 6 : 2;
    do {
      // Each try starts from no levels; the assignment clears just the base part, so kind, modes
      // and motion stay. A refused residual is drawn again with half the limit, down to levels of
      // -1 to 1.
      static_cast<MbLevels&>(mb) = {};
      for (int plane = 0; plane < 3; ++plane)
        if (dice_.chance(plane ? 50 : 85)) make_plane(mb, plane, format, std::max(limit, 1));
      residual = residual_of(mb, mb.qp, format);
      limit /= 2;
    } while (!decoder_takes(residual, format));
    u32* masks[3] = {&mb.coded_luma, &mb.coded_chroma[0], &mb.coded_chroma[1]};
    // The residual marks blocks by slot, the record by block. The four slots of an 8x8 block all
    // lead to its first one: slots 4 to 7 set the bit of the block in slot 4.
    for (int plane = 0; plane < 3; ++plane)
      for (int slot = 0; slot < 16; ++slot)
        if (residual.coded[plane] >> slot & 1)
          *masks[plane] |= 1u << block_in_slot(plane, format.large_blocks(plane) ? slot & ~3 : slot);
    // Without luma levels the stream has no place for the flag of an inter macroblock, and a
    // decoder takes it as 0. Intra macroblocks keep it, as it tells 8x8 from 4x4.
    if (!intra && !mb.coded_luma) mb.transform_8x8 = 0;
  }

  Dice& dice_;
  const RandomRecords& stream_;
  const QpTables& tables_;
  const ReencodeSliceHeader& header_;
  const bool direct_;
  std::vector<MbRecord> records_;
  std::vector<FineMotion> fine_;
  MbNeighbourhood around_;
  // For the current macroblock; begin() sets them anew each time.
  i32 active_refs_[2];
};

// After the IDR picture, groups of four frames: P, an anchor, and two B frames that are shown between those.
class StreamMaker {
 public:
  // The PPS comes before the tables, which are built from the scaling and chroma offsets drawn
  // there.
  StreamMaker(RandomRecords& stream, unsigned seed) : dice_(seed), stream_(stream), shape_(stream.shape) {
    make_sps(stream.sps);
    make_pps(stream.pps);
    tables_->build(stream.scaling, shape_.bit_depth, stream.pps.chroma_qp_index_offset,
                   stream.pps.second_chroma_qp_index_offset);
    make_frame(0, kSliceI, true);
    // Nine frames are coded as 0, 1, 4, 2, 3, 5, 8, 6, 7. The frame count must be 1 plus a
    // multiple of 4, or the last group would run past it.
    for (int first = 1; first < shape_.frames; first += 4) {
      make_frame(first, kSliceP, true);
      make_frame(first + 3, shape_.direct == DirectBlocks::Known ? kSliceI : kSliceP, true);
      make_frame(first + 1, kSliceB, true);
      make_frame(first + 2, kSliceB, shape_.all_references);
    }
  }

 private:
  void make_sps(SpsValues& sps) const {
    sps.profile_idc = shape_.high_profile ? kProfileHigh422 : kProfileMain;
    sps.level_idc = 51;
    sps.chroma_format_idc = shape_.chroma_format_idc;
    sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = shape_.bit_depth - 8;
    // Eight bits each, so both counters run to 255. Seventeen frames need at most 4 * 16 + 1 = 65
    // for the order count, so neither wraps.
    sps.log2_max_frame_num_minus4 = sps.log2_max_pic_order_cnt_lsb_minus4 = 4;
    sps.pic_order_cnt_type = shape_.order_cycle;
    sps.num_ref_frames_in_pic_order_cnt_cycle = 3 * shape_.order_cycle;
    std::copy_n(std::array{300, -7, 2}.begin(), 3, sps.offset_for_ref_frame);
    sps.offset_for_top_to_bottom_field = -200 * shape_.order_cycle;
    sps.max_num_ref_frames = std::min<int>(shape_.frames, kMaxReferenceFrames);
    sps.frame_mbs_only_flag = shape_.interlace == Interlace::None;
    // Relies on the order of the enumerators: Mbaff and Mixed come last.
    sps.mb_adaptive_frame_field_flag = shape_.interlace >= Interlace::Mbaff;
    sps.pic_width_in_mbs_minus1 = shape_.width - 1;
    // A map unit is two macroblock rows high once fields are allowed, so a height of 4 makes two
    // units, and interlaced shapes need an even height.
    sps.pic_height_in_map_units_minus1 = shape_.height / (2 - sps.frame_mbs_only_flag) - 1;
    sps.direct_8x8_inference_flag = shape_.direct_8x8_inference;
    sps.vui_parameters_present_flag = sps.vui.bitstream_restriction_flag = 1;
    sps.vui.motion_vectors_over_pic_boundaries_flag = 1;
    sps.vui.log2_max_mv_length_horizontal = sps.vui.log2_max_mv_length_vertical = 15;
    // Only the anchor is coded ahead of frames that are shown before it.
    sps.vui.max_num_reorder_frames = 1;
    sps.vui.max_dec_frame_buffering = sps.max_num_ref_frames;
  }

  void make_pps(PpsRecord& pps) {
    pps.bottom_field_pic_order_in_frame_present_flag = pps.deblocking_filter_control_present_flag = 1;
    pps.weighted_pred_flag = shape_.weighted_bipred_idc == 1;
    pps.weighted_bipred_idc = shape_.weighted_bipred_idc;
    pps.constrained_intra_pred_flag = shape_.constrained_intra;
    pps.transform_8x8_mode_flag = shape_.high_profile;
    pps.chroma_qp_index_offset = dice_.between(-12, 12);
    // A Main stream doesn't carry the second offset, and a decoder then uses the first for both
    // chroma planes.
    pps.second_chroma_qp_index_offset =
        shape_.high_profile ? dice_.between(-12, 12) : pps.chroma_qp_index_offset;
    stream_.scaling = flat_scaling();
    if (!shape_.scaling_lists) return;
    pps.scaling.matrix_present_flag = 1;
    std::ranges::fill(pps.scaling.list_present_flag, 1);
    // Every weight goes both into the PPS, for the decoder, and into the weights that the layer
    // works with. The two must agree.
    for (int i = 0; i < 6 * 16; ++i)
      pps.scaling.list_4x4[i / 16][i % 16] = stream_.scaling.w4x4[i / 16][i % 16] =
          static_cast<u8>(dice_.between(5, 40));
    for (int i = 0; i < 2 * 64; ++i)
      pps.scaling.list_8x8[i / 64][i % 64] = stream_.scaling.w8x8[i / 64][i % 64] =
          static_cast<u8>(dice_.between(5, 40));
  }

  void make_frame(int frame, SliceType widest, bool reference) {
    const bool fields =
        shape_.interlace == Interlace::Fields || (shape_.interlace == Interlace::Mixed && dice_.chance(50));
    const int bottom_first = frame > 0 && shape_.interlace != Interlace::None && dice_.chance(30);
    for (int second = 0; second <= fields; ++second) {
      ReencodeSliceHeader h;
      h.sps = &stream_.sps;
      h.pps = &stream_.pps;
      h.nal = {reference, frame == 0 && !second ? kNalIdrSlice : kNalSlice, 1};
      h.long_term_reference_flag = shape_.long_term && frame == 0;
      h.same_type_in_picture = 0;
      h.frame_num = frame_num_;
      h.field_pic_flag = fields;
      // The second field is the bottom one, unless the bottom field comes first.
      h.bottom_field_flag = fields && second != bottom_first;
      // Frame 3 as a frame gets 12 for its top and 13 for its bottom field. With the bottom first,
      // the top gets 13 and the difference below is -1, so the bottom gets 12.
      h.pic_order_cnt_lsb = 4 * frame + (fields ? second : bottom_first);
      h.delta_pic_order_cnt_bottom = fields || shape_.interlace == Interlace::None ? 0 : 1 - 2 * bottom_first;
      h.direct_spatial_mv_pred_flag = shape_.direct != DirectBlocks::AnyTemporal;
      if (shape_.order_cycle) express_in_cycle(h);
      make_picture(frame, h, widest);
    }
    // Only after both fields, which share a number, and only past a reference frame.
    frame_num_ += reference;
  }

  // The same order counts, as differences from those that the cycle expects.
  void express_in_cycle(ReencodeSliceHeader& h) const {
    // Works on a copy, because the real decoding in make_picture() must still find the state of
    // the previous picture.
    ReencodePocState state = order_;
    const OrderCounts expected = reencode_decode_poc(state, h);
    h.delta_pic_order_cnt[0] = h.pic_order_cnt_lsb - expected.top;
    // The cycle puts the bottom field 200 before the top one. A frame that wants it 1 after
    // therefore sends 201.
    h.delta_pic_order_cnt[1] = h.delta_pic_order_cnt_bottom - (expected.bottom - expected.top);
  }

  void make_picture(int frame, ReencodeSliceHeader common, SliceType widest) {
    RecordPicture& picture = stream_.pictures.emplace_back();
    picture.frame = frame;
    picture.counts = reencode_decode_poc(order_, common);
    picture.mbs.resize(common.pic_size_in_mbs());
    reencode_set_current_picture(refs_, common, picture.counts, frame);
    // Chosen once, before the slices copy this header, since all slices of a picture must carry
    // the same marking.
    if (shape_.any_marking && frame > 0)
      choose_marking(dice_.engine(), refs_, common.direct_spatial_mv_pred_flag, common);
    // MBAFF slices are cut in pairs of macroblocks, and first_mb_in_slice counts pairs as well;
    // only the addresses passed to the maker are multiplied out.
    const int unit = 1 + common.mbaff(), units = common.pic_size_in_mbs() / unit;
    for (int first = 0, end; first < units; first = end) {
      end = dice_.chance(50) ? units : dice_.between(first + 1, units);
      if (shape_.slice_length) end = std::min(first + shape_.slice_length, units);
      ReencodeSliceHeader& h = picture.slices.emplace_back(common);
      h.first_mb_in_slice = first;
      h.slice_type = dice_.chance(15) ? kSliceI : widest == kSliceB && dice_.chance(15) ? kSliceP : widest;
      // The referee keeps one set of lists for a co-located picture, whatever the types of its slices.
      if (shape_.direct == DirectBlocks::AnyTemporal && h.slice_type == kSliceP) h.slice_type = widest;
      fill_slice(h, widest);
      // make_lists() writes the list lengths into h while the arguments are evaluated, so they are
      // final before the maker reads them through its reference.
      MacroblockMaker maker(dice_, stream_, *tables_, h, make_lists(h));
      for (int address = unit * first; address < unit * end; ++address)
        maker.make(picture.mbs[address], address);
    }
    reencode_mark_references(refs_, common);
  }

  void fill_slice(ReencodeSliceHeader& h, SliceType widest) {
    // From -26 to 25, which moves a starting QP of 26 across 0 to 51.
    h.slice_qp_delta = dice_.any(52) - 26;
    h.cabac_init_idc = dice_.any(3);
    // In a field with mode 2, the referee predicts from a corner sample that it has filtered already.
    h.disable_deblocking_filter_idc = dice_.chance(60) ? 0 : dice_.any(h.field_pic_flag ? 2 : 3);
    // And from a P slice it doesn't see that a neighbour uses list 1.
    if (h.slice_type == kSliceP && widest == kSliceB)
      h.disable_deblocking_filter_idc = h.field_pic_flag ? 1 : 2;
    // Nor does it tell long-term pictures apart whose indices leave gaps.
    if (shape_.any_marking) h.disable_deblocking_filter_idc = 1;
    // The header has the two offsets only when the filter is on.
    if (h.disable_deblocking_filter_idc != 1) {
      h.slice_alpha_c0_offset_div2 = dice_.between(-6, 6);
      h.slice_beta_offset_div2 = dice_.between(-6, 6);
    }
    if (has_weight_table(h)) make_weights(h);
  }

  // Denominators stay below 7, so that any two weights may be used together.
  void make_weights(ReencodeSliceHeader& h) {
    h.luma_log2_weight_denom = dice_.any(7);
    h.chroma_log2_weight_denom = dice_.any(7);
    const auto draw = [&](bool sent, int log2_denom, i32& weight, i32& offset) {
      // Between minus a half and about twice the neutral weight: a denominator of 5 gives -16 to
      // 63, around 32. An entry that isn't sent must hold the neutral weight and no offset,
      // because that is what a decoder assumes.
      weight = sent ? dice_.between(-(1 << log2_denom) / 2, std::min(2 << log2_denom, 63)) : 1 << log2_denom;
      offset = sent ? dice_.between(-40, 40) * (1 << (shape_.bit_depth - 8)) : 0;
    };
    WeightTables& t = h.weights;
    for (int list = 0; list < 2; ++list)
      for (int i = 0; i < 32; ++i) {
        h.luma_weight_flag[list][i] = dice_.chance(60);
        h.chroma_weight_flag[list][i] = dice_.chance(60);
        draw(h.luma_weight_flag[list][i], h.luma_log2_weight_denom, t.luma_weight[list][i],
             t.luma_offset[list][i]);
        for (int c = 0; c < 2; ++c)
          draw(h.chroma_weight_flag[list][i], h.chroma_log2_weight_denom, t.chroma_weight[list][c][i],
               t.chroma_offset[list][c][i]);
      }
  }

  // Chooses the lists' lengths, and returns whether the slice may have direct blocks.
  bool make_lists(ReencodeSliceHeader& h) {
    h.num_ref_idx_active_override_flag = 1;
    // First asks for the longest lists possible, to count how many references are really there.
    std::ranges::fill(h.num_ref_idx_active_minus1, h.field_pic_flag ? 31 : 15);
    ReencodeRefLists lists;
    reencode_init_ref_lists(refs_, h, lists);
    for (int list = 0; list < h.list_count(); ++list) {
      const auto there = [](const ReencodeRefListEntry& e) { return e.picture != kNoPicture; };
      const int count =
          static_cast<int>(std::count_if(lists.entry[list], lists.entry[list] + lists.count[list], there));
      // Temporal direct prediction must find what the co-located block refers to.
      const bool full = shape_.full_lists || !h.direct_spatial_mv_pred_flag;
      // The field holds the length less 1, so any(count) gives lengths from 1 to count.
      h.num_ref_idx_active_minus1[list] = full ? count - 1 : dice_.any(count);
      if (shape_.any_marking && h.direct_spatial_mv_pred_flag)
        choose_modification(dice_.engine(), refs_, std::span(lists.entry[list], count), list, h);
    }
    // The referee can't take co-located blocks from the first field of the same frame.
    reencode_init_ref_lists(refs_, h, lists);
    if (lists.entry[1][0].picture == refs_.picture) return false;
    // With Known, frames 0, 4, 8 and so on are the intra ones, so direct blocks are allowed only
    // where such a frame comes first in list 1.
    return shape_.direct != DirectBlocks::Known || lists.entry[1][0].picture % 4 == 0;
  }

  Dice dice_;
  RandomRecords& stream_;
  const RecordShape& shape_;
  const std::unique_ptr<QpTables> tables_ = std::make_unique<QpTables>();
  ReencodePocState order_;
  ReencodeRefContext refs_;
  int frame_num_ = 0;
};

}  // namespace

// The maker is a temporary that fills this object and is gone. The headers it leaves behind point
// to the sps and pps in here.
RandomRecords::RandomRecords(const RecordShape& s, unsigned seed) : shape(s) { StreamMaker(*this, seed); }

}  // namespace h264
