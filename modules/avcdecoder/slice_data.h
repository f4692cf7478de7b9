// slice_data() and macroblock_layer() (clauses 7.3.4 and 7.3.5), written once for both entropy codes. A
// `Code` reads single syntax elements of the current macroblock, and returns none outside its range: see
// cavlc.cpp and cabac.cpp.
#pragma once

#include <utility>

#include "analysis/level_stream.h"
#include "avcdecoder/inter_prediction.h"
#include "avcdecoder/intra_modes.h"
#include "avcdecoder/residual.h"
#include "kernels/intra_pred.h"

namespace h264::avcdecoder {

// Walks the macroblocks of one slice. For each, enter() makes a blank record current and finds its
// neighbours, then read_macroblock() reads the syntax into the record and the reply. What `Code`
// reads depends on the current record, so flags have to be set before the elements that follow
// them.
template <class Code>
class SliceDataReader {
 public:
  explicit SliceDataReader(const Slice& slice)
      : slice_(slice),
        sps_(*slice.header.sps),
        pps_(*slice.header.pps),
        type_(slice.header.slice_type),
        qp_(slice.header.slice_qp()),
        code_(slice, around_) {
    around_.mb_records = slice.records;
    around_.mb_width = pic_width_in_mbs(sps_);
    around_.first_mb = slice.header.first_mb();
    around_.mbaff = slice.header.mbaff();
    around_.constrained_intra = pps_.constrained_intra_pred_flag;
    // Macroblocks without modes of their own for each block, such as inter ones, count as DC when
    // a neighbour derives its probable mode.
    for (auto& modes : blank_.intra_modes) modes[0] = kIntraDc;
  }

  int read() {
    const int end = slice_.header.pic_size_in_mbs();
    int address = around_.first_mb;
    // With MBAFF, addresses count macroblocks and columns count pairs: address 100 at a width of
    // 45 is pair 50, column 5.
    int column = (address >> around_.mbaff) % around_.mb_width;
    do {
      // Tested before the record is touched, so a slice that runs on can't write behind the
      // picture.
      require(address < end);
      around_.mb_x = 16 * column;
      if (around_.mbaff) {
        read_pair(address);
      } else {
        enter(address, slice_.header.field_pic_flag);
        read_macroblock(skip_flag());
      }
      address += 1 << around_.mbaff;
      if (++column == around_.mb_width) column = 0;
    } while (!code_.end_of_slice(address == end));
    return address;
  }

 private:
  MbRecord& mb() { return *around_.cur_rec; }
  bool skip_flag() { return type_ != kSliceI && code_.mb_skip_flag(); }

  // Makes a blank macroblock the current one.
  void enter(int address, bool field) {
    around_.cur_rec = &slice_.records[address];
    around_.field_mb = field;
    // Wipes what an earlier enter() for the same address left, which read_pair relies on. The
    // neighbours come last, as they depend on the address and the field flag.
    mb() = blank_;
    mb().mb_addr = address;
    if (field) mb().flags = kMbField;
    setup_mb_neighbours(around_);
  }

  // The field flag comes with the first macroblock that isn't skipped, and holds for both. Until then, and
  // without one, it is that of the pair to the left or above.
  void read_pair(int top) {
    const int above = top - 2 * around_.mb_width;
    // At a width of 45, pair 100 looks left to 98, or up to 10 in the first column or at the start
    // of the slice. A model before first_mb belongs to another slice or to none, and then frame
    // decoding is inferred.
    const int model = around_.mb_x > 0 && top > around_.first_mb ? top - 2 : above;
    const bool inferred = model >= around_.first_mb && slice_.records[model].flags & kMbField;
    enter(top, inferred);
    const bool top_skipped = skip_flag();
    bool bottom_skipped = false;
    if (top_skipped) {
      mb().flags |= kMbSkip;
      // The field flag follows the skip flag of the bottom macroblock when the top one is skipped,
      // so that flag is read ahead, with the top already marked as skipped.
      enter(top + 1, inferred);
      bottom_skipped = skip_flag();
    }
    const bool field = bottom_skipped ? inferred : code_.mb_field_decoding_flag();
    // Goes back to the top if the bottom was entered meanwhile, or if the neighbours were set up
    // for the wrong kind of pair.
    if (top_skipped || field != inferred) enter(top, field);
    read_macroblock(top_skipped);
    enter(top + 1, field);
    // A bottom skip flag that was read ahead mustn't be read again.
    read_macroblock(top_skipped ? bottom_skipped : skip_flag());
  }

  void read_macroblock(bool skipped) {
    slice_.reply.begin_macroblock();
    // Cleared first, so that a macroblock without a delta leaves 0 for the next one, whose delta
    // is read with the previous one as context.
    const int previous_delta = std::exchange(qp_delta_, 0);
    if (skipped) {
      mb().flags |= kMbSkip;
      InterPrediction(slice_, around_, code_).skip();
    } else {
      read_prediction(code_.mb_type());
      if (has_qp_delta(mb())) {
        read_qp_delta(previous_delta);
        ResidualReader(code_, mb(), slice_.reply).read(sps_.chroma_format_idc);
      }
    }
    if (!(mb().flags & kMbIntra)) slice_.reply.add_motion(mb(), !sps_.direct_8x8_inference_flag);
    slice_.reply.end_macroblock(slice_.number, around_.mbaff && around_.field_mb, qp_);
    if (slice_.kept_motion) keep_motion(mb(), slice_.lists, around_.mbaff, slice_.kept_motion[mb().mb_addr]);
  }

  // All between mb_type and mb_qp_delta.
  void read_prediction(int mb_type) {
    // In a P slice, type 5 becomes 0 (NxN), 6 becomes 1 (the first 16x16 type) and 30 becomes 25
    // (PCM); types below 5 turn negative and are inter.
    const int intra_type = mb_type - kFirstIntraType[type_];
    if (intra_type == kTypePcm) return read_pcm();
    if (intra_type == kTypeIntraNxN) return read_intra_nxn();
    if (intra_type > 0) return read_intra16x16(intra_type - 1);
    InterPrediction(slice_, around_, code_).read(mb_type);
    code_.read_coded_block_pattern();
    // For inter macroblocks the transform flag follows cbp, and is there only if luma is coded.
    // Intra NxN reads it earlier, as it decides how many modes follow.
    if (mb().cbp & 15 && allows_transform_8x8(mb(), sps_)) read_transform_flag();
  }

  void read_transform_flag() {
    if (pps_.transform_8x8_mode_flag && code_.transform_size_8x8_flag()) mb().flags |= kMbTransform8x8;
  }

  void read_intra_nxn() {
    mb().flags |= kMbIntraNxN;
    read_transform_flag();
    // Each mode is stored before the next is derived, since it may be that one's neighbour.
    for (int i = 0; i < 16; i += mb().flags & kMbTransform8x8 ? 4 : 1)
      derive_intra_mode(around_, kLumaBlocks[i], code_.intra_mode_code());
    finish_intra_modes(0);
    code_.read_coded_block_pattern();
  }

  // `type`: the mode + 4 x the chroma pattern + 12 when luma is coded.
  void read_intra16x16(int type) {
    mb().flags |= kMbIntra16x16;
    // Type 17 gives luma 15, chroma 17 / 4 % 3 = 1 and mode 1, so cbp is 0x1f.
    mb().cbp = static_cast<u8>((type >= 12 ? 15 : 0) | type / 4 % 3 << 4);
    finish_intra_modes(type % 4);
  }

  void finish_intra_modes(int intra16x16_mode) {
    // Stored before the check, which reads it from the record. The modes enter the reply only once
    // their samples are known to exist.
    mb().chroma_pred = static_cast<u8>(code_.intra_chroma_pred_mode());
    require(has_samples_for_modes(around_, intra16x16_mode));
    slice_.reply.add_intra_modes(mb(), intra16x16_mode);
  }

  void read_pcm() {
    mb().flags |= kMbPcm;
    // Neighbours take their contexts from these counts, and PCM blocks count as full.
    reset_level_counts(mb(), 16);
    // The samples are plain bits taken straight from slice_.bits, so code_ has to let go of the
    // stream before its position is used, and takes it up again behind the last sample.
    code_.leave_for_samples();
    slice_.bits.skip(-slice_.bits.position() % 8);
    read_samples(kEntryLuma, 16, 16);
    for (u32 component : {kEntryCb, kEntryCr}) read_samples(component, 8, 8 * sps_.chroma_format_idc);
    code_.resume();
  }

  void read_samples(u32 component, int width, int height) {
    const int depth = 8 + sps_.bit_depth_luma_minus8;
    // Samples travel as levels, with one entry for the whole plane.
    std::generate_n(slice_.reply.next_levels(), width * height,
                    [&] { return static_cast<i16>(slice_.bits.bits(depth)); });
    slice_.reply.add_levels(component, 0, 0, width, height);
  }

  void read_qp_delta(int previous_delta) {
    // QP runs from -offset to 51 and wraps around. With 8 bits, 50 + 5 = 55 becomes 3; with 10
    // bits the span is 64, and -10 - 5 = -15 becomes 49. One step is enough, as a delta is at most
    // half a span.
    const int offset = 6 * sps_.bit_depth_luma_minus8, span = 52 + offset;
    qp_delta_ = code_.mb_qp_delta(previous_delta, span / 2);
    qp_ += qp_delta_;
    if (qp_ < -offset) qp_ += span;
    if (qp_ > 51) qp_ -= span;
  }

  const Slice& slice_;
  const SpsValues& sps_;
  const PpsRecord& pps_;
  const int type_;
  int qp_;
  int qp_delta_ = 0;  // of the last macroblock
  MbRecord blank_;
  // Declared before code_, whose constructor is handed it; members are built in this order.
  MbNeighbourhood around_;
  Code code_;
};

}  // namespace h264::avcdecoder
