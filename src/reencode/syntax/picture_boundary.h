// Tells from the slice headers where pictures begin and which fields are a pair. The library and the decoder
// module both ask here, so that they count alike.
#pragma once

#include <optional>

#include "reencode/syntax/slice_parser.h"

namespace h264 {

enum class SlicePlace {
  kSamePicture,  // in the frame or field of the slice before
  kSecondField,  // begins the field that completes a pair
  kNewPicture,   // begins a frame or a first field
};

// A frame or field begins by clause 7.4.1.2.4, though not by the id of the PPS alone, or with a second
// primary slice at macroblock 0.
class PictureBoundary {
 public:
  SlicePlace place(const ReencodeSliceHeader& slice) const;
  SlicePlace add(const ReencodeSliceHeader& slice);  // the same answer; the slice becomes the last one
  // A slice whose header is damaged begins a picture if it begins at macroblock 0.
  SlicePlace add_unreadable(i32 first_mb_in_slice);

  // The last slice lies in a first field: unless its partner follows, that is a lone one.
  bool in_first_field() const { return last_ && last_->structure != kFrame && !in_second_field_; }
  void reset() { *this = {}; }  // the next slice begins a new picture

 private:
  struct Identity {
    explicit Identity(const ReencodeSliceHeader& slice);
    bool operator==(const Identity&) const = default;

    i32 frame_num;
    PictureStructure structure;
    bool reference, idr;
    i32 idr_pic_id;
    std::array<i32, 4> order;
  };
  bool completes_pair(const ReencodeSliceHeader& slice) const;

  std::optional<Identity> last_;  // none with `has_first_mb_`: the first slice was unreadable
  bool has_first_mb_ = false;
  bool in_second_field_ = false;
  bool unmarked_all_ = false;
};

}  // namespace h264
