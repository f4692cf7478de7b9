/*
 * Codes the macroblocks of a slice in address order, each from its imported record to its bits. A
 * macroblock passes through fixed steps: place and neighbours, prediction, levels, type, writing.
 * The steps read what earlier ones put into the current output record, and later macroblocks are
 * predicted from that record, so neither steps nor macroblocks can change order. When steering is
 * on, the bits written so far set the quantiser increase of the next macroblock.
 */
#include "reencode/mb/slice.h"

#include "analysis/mb_fill.h"
#include "analysis/prefetch.h"
#include "reencode/mb/rebuild.h"
#include "reencode/mb/requantise.h"
#include "reencode/mb/steering.h"
#include "reencode/mb/to_syntax.h"
#include "settings/codes.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/macroblock/mb_common.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

// Made for one slice and one sample type. The writer's context points to `engine_` and `contexts_`
// inside the object, so a copied or moved loop would write through the old one's memory.
template <class Pel>
class SliceLoop {
 public:
  SliceLoop(const PictureState& picture, ReencodeSliceContext& slice, u32 number, BitWriter& writer)
      : picture_(picture),
        slice_(slice),
        header_(*slice.header),
        number_(number),
        cabac_(picture.pps->entropy_coding_mode_flag),
        tools_(picture.tier, picture.depth(), picture.sps->chroma_format_idc) {
    around_.mb_records = picture.records;
    around_.mb_width = picture.mb_width;
    around_.first_mb = header_.first_mb();
    around_.mbaff = picture.mbaff();
    around_.constrained_intra = picture.pps->constrained_intra_pred_flag;

    out_.sps = picture.sps;
    out_.pps = picture.pps;
    out_.slice_type = header_.slice_type;
    out_.field_pic_flag = picture.is_field();
    out_.cabac_init_idc = header_.cabac_init_idc;
    out_.writer = &writer;
    out_.mb_width = picture.mb_width;
    out_.previous_qp = header_.slice_qp();
    out_.cabac = &engine_;
    out_.contexts = contexts_;
  }

  // False leaves the slice unfinished: the bits written up to the failing macroblock stay in the
  // writer, and finish_slice_data isn't reached.
  bool run() {
    if (out_.previous_qp < 0 || out_.previous_qp > kMaxQp) return false;
    slice_.steering.qp_delta_cur = slice_.steering.qp_delta_base;
    slice_.steering.qp_delta_sum = 0;
    start_slice_data(out_);
    for (int address = around_.first_mb; address < slice_.end_mb; ++address) {
      // The records of a large picture have left the cache since their import.
      if (address + 1 < slice_.end_mb) prefetch_record(&picture_.mb_records[address + 1]);
      if (!code_macroblock(address)) return false;
      if (slice_.steering.qp_mode == kQpSteered) steer();
    }
    finish_slice_data(out_);
    return true;
  }

 private:
  bool code_macroblock(int address) {
    const ReencodeMbRecord& in = picture_.mb_records[address];
    begin_macroblock(in, address);
    if (!fill_prediction(in, around_, header_.slice_type, out_.active_refs, picture_.fine[address]) ||
        !is_legal(in))
      return false;
    const LevelFormat format = level_format();
    const std::optional<Residual> residual = choose_levels(in, format);
    if (!residual) return false;
    fill_levels(rec(), *residual, format, cabac_, level_stream_);
    settle_type(in, residual->qp);
    write_macroblock();
    return true;
  }

  MbRecord& rec() const { return *around_.cur_rec; }
  bool is_bottom() const { return around_.mbaff & rec().mb_addr; }

  void begin_macroblock(const ReencodeMbRecord& in, int address) {
    // In MBAFF two addresses share a position. With 10 columns, address 25 has position 12 and
    // bottom 1, so column 2 and pair row 1: a frame macroblock gets row 2 * 1 + 1 = 3, while one
    // of a field pair keeps row 1 and takes the bottom field.
    const int mbaff = around_.mbaff, position = address >> mbaff, bottom = address & mbaff;
    const int paired_field = mbaff && in.field_flag;
    place_ = {position % picture_.mb_width, position / picture_.mb_width, picture_.structure};
    if (paired_field)
      place_.structure = bottom ? kBottomField : kTopField;
    else if (mbaff)
      place_.row = 2 * place_.row + bottom;

    around_.cur_rec = &picture_.records[address];
    around_.mb_x = 16 * place_.column;
    around_.field_mb = place_.structure != kFrame;
    rec().slice = number_;
    rec().flags = around_.field_mb ? u32{kMbField} : 0;
    // 0 for a frame macroblock, 1 in a field picture or for the top of a field pair, 2 for the
    // bottom of one.
    rec().list_set = around_.field_mb + (paired_field & bottom);
    setup_mb_neighbours(around_);
    // A field macroblock of a frame refers to single fields, two for each frame in the list: 3
    // references become 6.
    for (int list = 0; list < 2; ++list) out_.active_refs[list] = header_.active_refs(list) << paired_field;
  }

  // What fill_prediction hasn't looked at.
  bool is_legal(const ReencodeMbRecord& in) const {
    if (in.qp > kMaxQp) return false;
    if (is_bottom() && (rec().flags ^ out_.previous->flags) & kMbField) return false;
    return !(rec().flags & kMbTransform8x8) ||
           (picture_.pps->transform_8x8_mode_flag && allows_transform_8x8(rec(), *picture_.sps));
  }

  LevelFormat level_format() const {
    // Eight chroma rows make 4 blocks in a plane, sixteen make 8. Below the High profile, CAVLC's
    // level_prefix stops at 15, which bounds a level's magnitude.
    return {.factors = picture_.qp_tables.of(rec().flags & kMbIntra),
            .transform_8x8 = (rec().flags & kMbTransform8x8) != 0,
            .intra16x16 = (rec().flags & kMbIntra16x16) != 0,
            .chroma_blocks = tools_.chroma_height / 2,
            .depth = tools_.depth,
            .short_levels = !cabac_ && picture_.sps->profile_idc < kProfileHigh};
  }

  // The levels that the output gets; the picture's samples follow them. Nothing when there are none to be
  // had.
  std::optional<Residual> choose_levels(const ReencodeMbRecord& in, const LevelFormat& format) {
    const Residual input = input_residual(in, format);
    const int target_qp = std::min(input.qp + increase_, kMaxQp);
    const bool b_slice = header_.slice_type == kSliceB;
    std::optional<Residual> output = input;
    if (b_slice)
      output = reencode_requantise_mb(input, target_qp, slice_.steering.error_threshold, format, new_levels_);
    // Comparing the pointers tells whether the input's own levels are still in use. Those of a
    // CABAC input can exceed what the writer's entropy code can express.
    if (output->levels == input.levels && picture_.cabac_input && !writer_takes(input, format))
      output = requantise_to_fit(input, format, new_levels_);
    // Nothing predicts from a B picture that is no reference, so its samples needn't be rebuilt.
    if (!output || (b_slice && !picture_.reference)) return output;

    const bool may_search = !b_slice && in.mb_kind != kKindPSkip && output->levels == input.levels;
    return rebuild_mb(tools_, {picture_, slice_, around_, in, format, place_, target_qp, may_search}, input,
                      *output, new_levels_);
  }

  // Two skipped macroblocks send no field flag, and their pair takes that of a neighbour (clause 7.3.4).
  bool skip_would_change_pair() const {
    if (!is_bottom() || !(out_.previous->flags & kMbSkip)) return false;
    const MbRecord* top = out_.previous;
    // Records lie by address, two to a pair: `top - 2` is the top of the left pair, and 2 *
    // mb_width back is the top of the pair above. With neither, the pair is taken as a frame pair.
    const MbRecord* model = top->flags & kMbAvailLeft  ? top - 2
                            : top->flags & kMbAvailTop ? top - 2 * picture_.mb_width
                                                       : nullptr;
    return (model ? model->flags & kMbField : 0) != (top->flags & kMbField);
  }

  // What follows from the levels that are left.
  void settle_type(const ReencodeMbRecord& in, int qp) {
    MbRecord& mb = rec();
    // transform_size_8x8_flag isn't sent for an inter macroblock without luma levels, and a
    // decoder then takes it as 0.
    if (!(mb.cbp & 15) && !(mb.flags & kMbIntra)) mb.flags &= ~kMbTransform8x8;
    // A bottom macroblock whose skip would flip the pair's inferred field flag is coded in full,
    // which sends the flag.
    if (!mb.cbp && (in.mb_kind == kKindPSkip || in.mb_kind == kKindBDirect) && !skip_would_change_pair()) {
      mb.flags = (mb.flags & ~kMbKindMask) | kMbSkip;
      // A skipped macroblock sends no vector difference, and the CABAC contexts of its neighbours
      // count it as zero.
      std::fill_n(mb.mvd, 8, Mv{});
    }
    // Without mb_qp_delta a decoder keeps the previous QP, so the record must hold that one, not
    // the wanted one.
    mb.qp = mb.qp_y = static_cast<u8>(has_qp_delta(mb) ? qp : out_.previous_qp);
    mb.mb_type = static_cast<u8>(derive_mb_type(header_.slice_type, in.intra_modes[0], mb));
  }

  void write_macroblock() {
    out_.current = &rec();
    out_.levels = level_stream_;
    out_.last_macroblock = rec().mb_addr + 1 == slice_.end_mb;
    cabac_ ? write_mb_cabac(out_) : write_mb_cavlc(out_);
    out_.previous = out_.current;
  }

  void steer() {
    const i64 position = cabac_ ? cabac_bits(engine_) : static_cast<i64>(out_.writer->bits_written());
    const bool ends_intra_row = header_.slice_type == kSliceI && place_.column == picture_.mb_width - 1;
    increase_ = reencode_mb_qp_control(slice_.steering, position, picture_.mb_width, ends_intra_row);
  }

  const PictureState& picture_;
  ReencodeSliceContext& slice_;
  const ReencodeSliceHeader& header_;
  const u32 number_;
  const bool cabac_;
  const SampleTools<Pel> tools_;

  MbNeighbourhood around_;
  MbPlace place_ = {};
  int increase_ = 0;  // for the next macroblock
  MbLevels new_levels_;

  MbWriterContext out_;
  CabacEngine engine_;
  u8 contexts_[kCabacContexts];
  i16 level_stream_[kLevelsPerMb];
};

}  // namespace

bool reencode_slice(const PictureState& picture, ReencodeSliceContext& slice, u32 number, BitWriter& writer) {
  if (picture.depth() == 8) return SliceLoop<u8>(picture, slice, number, writer).run();
  return SliceLoop<u16>(picture, slice, number, writer).run();
}

}  // namespace h264
