// The samples of the pictures that transrating rebuilds, each held twice: as the input shows it and as the
// output does. Pictures go by the numbers that the reference marking knows them by.
#pragma once

#include "reencode/mb/records.h"
#include "reencode/refs/marking.h"

namespace h264 {

class ReencodePictureStore {
 public:
  explicit ReencodePictureStore(CExtAllacator allocator) : allocator_(allocator) {}

  // Drops all pictures. False when there is no memory.
  [[nodiscard]] bool reencode_alloc_picture_buffers(const SpsValues& sps);

  // A picture that is no reference; it gets its memory when it is first needed. kNoPicture without that.
  i32 reencode_take_picture(const ReencodeRefContext& refs);

  const ReencodePictureView* view(i32 number) const { return &pictures_[number].view; }
  const ReencodePictureView* fallback() const { return &grey_.view; }  // stands in for a missing reference

  // Repeats the edges to the left and the right of the rows of a frame or field.
  void reencode_extend_borders(i32 number, PictureStructure structure);

  // The top left of the output's picture in tight planes, valid until the next call. Throws std::bad_alloc.
  const void* reencode_export_picture(i32 number, int width, int height);

 private:
  struct Picture {
    AlignedBuffer<u8> samples;
    ReencodePictureView view;
  };

  bool allocate(Picture& picture, int copies) const;
  size_t sample_bytes() const { return bit_depth_ > 8 ? 2 : 1; }

  const CExtAllacator allocator_;
  ReencodePictureView shape_;  // of every picture, without samples
  int bit_depth_ = 8;
  std::array<Picture, kMaxReferenceFrames + 1> pictures_;
  Picture grey_;
  AlignedBuffer<u8> export_;
};

}  // namespace h264
