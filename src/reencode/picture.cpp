/*
 * Turns parsed headers and the decoder module's macroblock data into new NAL units, while refs_
 * and store_ carry the reference pictures from one frame to the next. reencode_setup_for_sps has
 * to come first: it adapts the sequence parameters and allocates when the picture's geometry
 * changes. reencode_frame then takes each field through headers, quantiser plan, slices and
 * stuffing, all gathered in output_, and delivers the frame only if no step failed. The bits
 * measured on the way go back to rate_, which plans the next picture with them.
 */
#include "reencode/picture.h"

#include <algorithm>
#include <tuple>

#include "reencode/mb_import.h"
#include "reencode/refs/ref_lists.h"
#include "runtime/clock.h"
#include "settings/codes.h"
#include "settings/levels.h"
#include "syntax/headers/parameter_sets.h"
#include "syntax/headers/slice_header.h"

namespace h264 {
namespace {

constexpr i32 kStartCode = 1;               // units have one
constexpr size_t kFirstWriterBytes = 4096;  // they grow

// The values that the sizes of the buffers hang on: while they stay equal, the memory is kept.
auto geometry(const SpsValues& sps) {
  return std::tuple(pic_width_in_mbs(sps), frame_height_in_mbs(sps), sps.chroma_format_idc,
                    sps.bit_depth_luma_minus8);
}

// Baseline, Extended and CAVLC 4:4:4 Intra have no CABAC.
void allow_cabac(SpsValues& sps) {
  constexpr i32 kCavlc444Intra = 44, kHigh444Predictive = 244;
  if (sps.profile_idc == kProfileBaseline || sps.profile_idc == kProfileExtended)
    sps.profile_idc = kProfileMain;
  if (sps.profile_idc == kCavlc444Intra) sps.profile_idc = kHigh444Predictive;
  // These flags claim that the stream keeps to Baseline or Extended, which CABAC makes untrue.
  sps.constraint_set0_flag = sps.constraint_set2_flag = 0;
}

// Many encoders make these fields as short as their own delays allow. The output's may be longer.
void make_room_for_delays(HrdParameters& hrd) {
  constexpr i32 kLeastBits = 24;
  // The fields hold lengths less one, so 23 stands for 24 bits; longer ones stay.
  for (i32* length : {&hrd.initial_cpb_removal_delay_length_minus1, &hrd.cpb_removal_delay_length_minus1,
                      &hrd.dpb_output_delay_length_minus1})
    *length = std::max(*length, kLeastBits - 1);
}

// 0: it doesn't say. A variable rate tells its ticks, which are more than the frames of any level.
double frame_rate_of(const SpsValues& sps) {
  if (!sps.vui.timing_info_present_flag) return 0;
  // A tick lasts for a field, hence the 2: 60000 / (2 * 1001) gives 29.97 frames.
  const double rate = sps.vui.time_scale / (2.0 * sps.vui.num_units_in_tick);
  // With num_units_in_tick at 0 the quotient is infinite or not a number, fails this comparison
  // and gives 0 as well.
  return rate <= (sps.vui.fixed_frame_rate_flag ? kMostInputRate : kMostFrameRate) ? rate : 0;
}

}  // namespace

ReencodePictureCoder::ReencodePictureCoder(ReencodeContext& context)
    : context_(context),
      rate_(context.params.frame_rate, context.params.bit_rate),
      store_(context.allocator),
      slices_(context.allocator) {}

bool ReencodePictureCoder::reencode_setup_for_sps(const SpsValues& sps, bool new_stream) {
  // allocate() empties mb_records_ first and fills it last, so after a failed attempt the next
  // call allocates again, even for the same geometry.
  const bool fits = mb_records_ && geometry(sps) == geometry(sps_);
  if (!fits && !allocate(sps)) return false;
  // An IDR picture inside a stream with the same frame rate keeps the savings and the ratio learnt
  // so far. sps_ must still hold the old values here.
  if (!fits || new_stream || frame_rate_of(sps) != frame_rate_of(sps_)) rate_.reset(frame_rate_of(sps));
  refs_ = {};
  sps_ = sps;
  if (context_.params.cabac) allow_cabac(sps_);
  for (HrdParameters* hrd : {&sps_.vui.nal_hrd, &sps_.vui.vcl_hrd}) make_room_for_delays(*hrd);
  // Comes after the reset, since it seeds the ratio only while that has its starting value.
  rate_.announce_bit_rate(sps_);
  return opens_sequence_ = true;
}

bool ReencodePictureCoder::allocate(const SpsValues& sps) {
  const CExtAllacator allocator = context_.allocator;
  mb_records_.reset();
  for (BitWriter* writer : {&unit_, &payload_, &output_})
    if (!writer->allocate(kFirstWriterBytes, allocator)) return false;
  return store_.reencode_alloc_picture_buffers(sps) &&
         layer_.allocate(pic_width_in_mbs(sps), frame_height_in_mbs(sps), context_.params.tier, allocator) &&
         mb_records_.allocate(frame_size_in_mbs(sps), allocator);
}

Fault ReencodePictureCoder::reencode_frame(ReencodePictureEntry& entry, const DecoderMbDataReply& reply) {
  ReencodedFrame& frame = entry.frame;
  frame.start_stamp = read_time_counter(context_.params.precise_time);
  if (opens_sequence_) frame.picture[0].flags |= kPicGopStart;
  const i32 number = store_.reencode_take_picture(refs_);
  if (number == kNoPicture) return kFaultMemory;
  rate_.count_input(entry.field[0].input_bytes + entry.field[1].input_bytes);
  output_.reset();
  for (int index = 0; index < frame.picture_count; ++index)
    if (const Fault fault = reencode_picture(entry, index, reply, number)) return fault;
  // Points into output_, so it holds only until the next frame resets the writer.
  frame.bytes = {output_.bytes(), output_.bytes_written()};
  if (output_.failed()) return kFaultMemory;

  const void* samples = nullptr;
  if (context_.params.hook && (frame.picture[0].flags & kPicReference)) {
    const DecodedPictureInfo shown = describe_picture(sps_);
    samples = store_.reencode_export_picture(number, shown.width, shown.height);
  }
  context_.count_transrated(frame.bytes.size(), rate_.frame_seconds());
  context_.deliver(frame, &sps_, samples);
  return nullptr;
}

Fault ReencodePictureCoder::reencode_picture(ReencodePictureEntry& entry, int index,
                                             const DecoderMbDataReply& reply, i32 number) {
  ReencodePictureField& field = entry.field[index];
  ReencodeAccessUnitInfo& info = entry.frame.picture[index];
  if (field.slices.empty()) return kFaultReply;
  const ReencodeSliceHeader& first = field.slices[0];
  // Goes first: it enters the current picture in refs_, from which prepare_slices builds the
  // reference lists.
  const ReencodePictureContext picture = prepare_picture(field, number);
  prepare_slices(field);
  if (const Fault fault = reencode_copy_decoder_mbs(reply, index, field.slices, mb_records_.data()))
    return fault;

  const i64 start = output_.bits_written();
  write_headers(entry, index);
  const i64 header_bits = output_.bits_written() - start;
  // The input size covers headers too, so the output's headers are taken off before slice data is
  // planned. If nothing is left, the rate control plans by its budget instead.
  const QpSteering steering = rate_.reencode_rc_picture_qp(
      info.picture_type, first.field_pic_flag, first.pic_size_in_mbs(), field.input_bytes - header_bits / 8);
  i64 increase_sum = 0;
  layer_.begin_picture(picture);
  if (!write_slices(field, steering, increase_sum)) return kFaultSliceData;
  if (output_.failed()) return kFaultMemory;
  const i64 slice_bits = output_.bits_written() - start - header_bits;
  write_stuffing(rate_.reencode_rc_update(info.picture_type, first.field_pic_flag, header_bits, slice_bits,
                                          increase_sum));
  info.bytes = (output_.bits_written() - start) / 8;

  layer_.finish_picture();
  if (picture.reference) store_.reencode_extend_borders(number, first.structure());
  // Only now, when the picture is complete, may later ones refer to it; the second field of a
  // frame can thus be predicted from the first.
  reencode_mark_references(refs_, first);
  return nullptr;
}

// From here on the field's headers are those of the output.
ReencodePictureContext ReencodePictureCoder::prepare_picture(ReencodePictureField& field, i32 number) {
  ReencodePictureContext picture;
  // The input's entropy mode is kept for the macroblock layer, while the PPS takes on the
  // output's.
  picture.cabac_input = std::exchange(field.pps.entropy_coding_mode_flag, context_.params.cabac);
  for (ReencodeSliceHeader& slice : field.slices) {
    slice.sps = picture.sps = &sps_;
    slice.pps = picture.pps = &field.pps;
    slice.same_type_in_picture = 0;  // the shorter code of slice_type
  }
  const ReencodeSliceHeader& first = field.slices[0];
  reencode_set_current_picture(refs_, first, field.counts, number);
  picture.scaling = scaling_weights(field.pps.scaling.list_4x4, field.pps.scaling.list_8x8);
  picture.mb_records = mb_records_.data();
  picture.view = store_.view(number);
  for (i32 i = 0; i <= kMaxReferenceFrames; ++i) picture.stored[i] = store_.view(i);
  picture.fallback = store_.fallback();
  picture.structure = first.structure();
  picture.reference = first.is_reference();
  picture.counts = field.counts;
  return picture;
}

void ReencodePictureCoder::prepare_slices(const ReencodePictureField& field) {
  slices_.assign(field.slices.size(), {});
  for (size_t i = 0; i < slices_.size(); ++i) {
    const ReencodeSliceHeader& header = field.slices[i];
    ReencodeSliceContext& slice = slices_[i];
    slice.header = &header;
    // A slice ends where the next begins: with first macroblocks 0 and 600 in a picture of 1200,
    // the ends are 600 and 1200.
    slice.end_mb = i + 1 < slices_.size() ? field.slices[i + 1].first_mb() : header.pic_size_in_mbs();
    reencode_init_ref_lists(refs_, header, slice.ref_lists);
  }
}

void ReencodePictureCoder::write_headers(const ReencodePictureEntry& entry, int index) {
  const ReencodePictureField& field = entry.field[index];
  const bool opens_sequence = std::exchange(opens_sequence_, false);
  i32 widest_type = kPictureI;
  for (const ReencodeSliceHeader& slice : field.slices)
    widest_type = std::max(widest_type, picture_type_of(slice));
  // The delimiter has to open the access unit, and the parameter sets come before the SEI
  // messages, whose field lengths the SPS gives.
  write_aud_nal(unit_, output_, widest_type, kStartCode);
  if (opens_sequence) write_sps_nal(unit_, output_, sps_, kStartCode);
  if (field.write_pps) write_pps_nal(unit_, output_, sps_, field.pps, kStartCode);
  SeiUnits units(unit_, payload_, output_, kStartCode, false);
  reencode_build_timing_sei(units, sps_, context_.output.reencode_timing_delays(entry.frame, index),
                            field.pic_struct, opens_sequence, context_.sei);
  if (opens_sequence && !field.slices[0].idr()) {  // or decoders would wait for an IDR picture
    units.Write(kSeiRecoveryPoint, [](BitWriter& w) { write_sei_recovery_point(w); });
    units.Close();
  }
}

// Each slice takes the steering over where the one before left it.
bool ReencodePictureCoder::write_slices(const ReencodePictureField& field, QpSteering steering,
                                        i64& increase_sum) {
  i64 bits = 0;
  for (size_t i = 0; i < slices_.size(); ++i) {
    const ReencodeSliceHeader& header = field.slices[i];
    ReencodeSliceContext& slice = slices_[i];
    write_slice_header(unit_, header, header.nal);
    slice.steering = steering;
    // Makes the position less bit_start count the earlier slices too: after a first slice of 5000
    // bits and a second header of 40, bit_start is -4960, and the count goes on from 5000.
    slice.steering.bit_start = static_cast<i64>(unit_.bits_written()) - bits;
    slice.steering.mb_done = header.first_mb();
    if (!layer_.reencode_slice_mbs(slice, unit_)) return false;
    bits += static_cast<i64>(unit_.bits_written());
    increase_sum += slice.steering.qp_delta_sum;
    steering.qp_delta_base = slice.steering.qp_delta_cur;
    write_nal_unit(unit_, output_, {header.nal.nal_ref_idc, header.nal.nal_unit_type, kStartCode});
  }
  return true;
}

void ReencodePictureCoder::write_stuffing(i64 bytes) {
  // Measures what is really written, so that the rate control is charged for that and not for the
  // bytes asked for.
  const u64 before = output_.bits_written();
  write_filler_nal(unit_, output_, static_cast<i32>(std::min<i64>(bytes, kMaxInputBytes)), kStartCode);
  rate_.spend(static_cast<i64>(output_.bits_written() - before));
}

}  // namespace h264
