// The macroblock layer of the re-encoding: the input's macroblocks, with their modes and motion, become slice
// data at raised quantisers, and reference pictures are rebuilt as both streams show them.
//
//   layer.allocate(width, height, tier, allocator);     // for each picture size
//   layer.begin_picture(picture);                       // for each frame or field
//   for each slice, in order:
//     ... the slice header into `writer` ...
//     layer.reencode_slice_mbs(slice, writer);
//   layer.finish_picture();
#pragma once

#include "reencode/mb/records.h"
#include "runtime/host.h"

namespace h264 {

class BitWriter;

class ReencodeMbLayer {
 public:
  ReencodeMbLayer();
  ~ReencodeMbLayer();

  // The size of a frame in macroblocks. False when the memory can't be had.
  [[nodiscard]] bool allocate(int mb_width, int mb_height, SimdTier tier, CExtAllacator allocator);

  // What `picture` points to stays as it is until finish_picture.
  void begin_picture(const ReencodePictureContext& picture);

  // Writes slice_data() and the trailing bits. Slices cover the picture without a gap. False when a record is
  // out of range or memory runs out: the picture is lost then. Whether the writer had room, it tells itself.
  [[nodiscard]] bool reencode_slice_mbs(ReencodeSliceContext& slice, BitWriter& writer);

  // Filters `dec` and `rec` of a reference picture. The side borders are left to the caller.
  void finish_picture();

 private:
  struct State;
  HostPtr<State> state_;
};

}  // namespace h264
