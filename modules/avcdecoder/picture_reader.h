// Reads the slices of one picture after another into a reply, and keeps what later pictures need of earlier
// ones: order counts, marking and motion.
#pragma once

#include "avcdecoder/colocated.h"
#include "avcdecoder/reply.h"

namespace h264::avcdecoder {

class PictureReader {
 public:
  explicit PictureReader(CExtAllacator allocator);

  // With the first slice of a frame or first field, and with that of a second field. They count and mark the
  // picture whatever becomes of its slice data.
  void begin_picture(const ReencodeSliceHeader& slice);
  void begin_second_field(const ReencodeSliceHeader& slice);

  // `bits` stands behind the header. Throws Damage or std::bad_alloc: then the picture is lost.
  void read_slice(const ReencodeSliceHeader& slice, RbspReader& bits);

  bool complete() const { return fields_read_ == kFrame; }
  DecoderMbDataReply reply();  // of a complete picture

 private:
  void begin_field(const ReencodeSliceHeader& slice);
  void allocate(const ReencodeSliceHeader& slice);
  const PictureMotion* motion_of(i32 picture) const;

  CExtAllacator allocator_;

  // The sequence.
  SpsValues sps_{};
  ReencodePocState order_;
  ReencodeRefContext refs_;    // as the current frame or field finds them
  ReencodeRefContext marked_;  // and as it leaves them
  std::array<PictureMotion, kMaxReferenceFrames + 1> motion_;

  // The current picture.
  i32 picture_ = 0;  // counts on, so that kept motion never takes a later picture for the one it meant
  PictureMotion* own_motion_ = nullptr;  // of a reference
  u8 fields_read_ = 0;                   // PictureStructure
  FieldReply replies_[2];
  DecoderDataBlock blocks_[2 * FieldReply::kBlocks] = {};

  // The current frame or field.
  int field_ = 0;  // in decoding order
  int next_mb_ = 0;
  u32 next_slice_ = 0;
  AlignedBuffer<MbRecord> records_;
  AlignedBuffer<FineMotion> fine_motion_;
};

}  // namespace h264::avcdecoder
