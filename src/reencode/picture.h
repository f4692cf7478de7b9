// Codes the frames of compressed input again: headers, slices at the quantisers of its own rate control,
// stuffing; and keeps the references that the next ones are predicted from.
#pragma once

#include "reencode/context.h"
#include "reencode/frames.h"
#include "reencode/mb/mb_layer.h"
#include "reencode/rate.h"
#include "reencode/refs/marking.h"
#include "reencode/refs/picture_store.h"

namespace h264 {

// The headers of a frame or a field of the input.
struct ReencodePictureField {
  HostVector<ReencodeSliceHeader> slices;  // by their first macroblocks; their parameter sets may be gone
  PpsRecord pps{};
  bool write_pps = false;
  i32 pic_struct = 0;
  OrderCounts counts{};
  i64 input_bytes = 0;
};

struct ReencodePictureEntry {
  explicit ReencodePictureEntry(CExtAllacator allocator)
      : field{{HostVector<ReencodeSliceHeader>(allocator)}, {HostVector<ReencodeSliceHeader>(allocator)}} {}
  ReencodePictureField& last_field() { return field[frame.picture_count - 1]; }

  ReencodedFrame frame;
  ReencodePictureField field[2];
};

class ReencodePictureCoder {
 public:
  explicit ReencodePictureCoder(ReencodeContext& context);

  // Before an IDR picture, or the first picture of a stream. False when there is no memory.
  [[nodiscard]] bool reencode_setup_for_sps(const SpsValues& sps, bool new_stream);

  // Delivers the whole frame or nothing. May throw std::bad_alloc. After a failure a new stream must begin.
  [[nodiscard]] Fault reencode_frame(ReencodePictureEntry& entry, const DecoderMbDataReply& reply);

 private:
  bool allocate(const SpsValues& sps);
  Fault reencode_picture(ReencodePictureEntry& entry, int index, const DecoderMbDataReply& reply, i32 number);
  ReencodePictureContext prepare_picture(ReencodePictureField& field, i32 number);
  void prepare_slices(const ReencodePictureField& field);
  void write_headers(const ReencodePictureEntry& entry, int index);
  bool write_slices(const ReencodePictureField& field, QpSteering steering, i64& increase_sum);
  void write_stuffing(i64 bytes);

  ReencodeContext& context_;
  ReencodeRateControl rate_;
  SpsValues sps_{};  // as the output has it
  bool opens_sequence_ = false;

  ReencodePictureStore store_;
  ReencodeRefContext refs_;
  ReencodeMbLayer layer_;
  AlignedBuffer<ReencodeMbRecord> mb_records_;  // of one picture; empty until all the above has its memory
  HostVector<ReencodeSliceContext> slices_;
  BitWriter unit_, payload_, output_;  // an RBSP, an SEI message, the frame
};

}  // namespace h264
