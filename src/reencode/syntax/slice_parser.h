// Reads slice_header() (clause 7.3.3) into the record that write_slice_header takes.
#pragma once

#include "records/slice.h"
#include "reencode/syntax/parameter_store.h"

namespace h264 {

inline constexpr i32 kSliceSp = 3, kSliceSi = 4;  // beside SliceType: recognised, to be refused

inline constexpr int kMaxReferenceFrames = 16;

// The fields that a picture has: also a mask.
enum PictureStructure : u8 { kTopField = 1, kBottomField = 2, kFrame = 3 };

// `sps` and `pps` point into the store, where the next parameter set may overwrite them: whoever keeps a
// header points them at copies.
struct ReencodeSliceHeader : SliceHeaderValues {
  NalUnitHeader nal;
  i32 colour_plane_id = 0;

  bool idr() const { return nal.nal_unit_type == kNalIdrSlice; }
  bool is_reference() const { return nal.nal_ref_idc != 0; }
  PictureStructure structure() const {
    return !field_pic_flag ? kFrame : bottom_field_flag ? kBottomField : kTopField;
  }
  bool mbaff() const { return sps->mb_adaptive_frame_field_flag && !field_pic_flag; }
  i32 first_mb() const { return first_mb_in_slice << mbaff(); }  // its address
  i32 pic_size_in_mbs() const { return frame_size_in_mbs(*sps) >> field_pic_flag; }
  i32 slice_qp() const { return 26 + pps->pic_init_qp_minus26 + slice_qp_delta; }
  i32 list_count() const {
    return slice_type == kSliceB ? 2 : slice_type == kSliceP || slice_type == kSliceSp;
  }
  i32 active_refs(int list) const { return list < list_count() ? num_ref_idx_active_minus1[list] + 1 : 0; }
  bool unmarks_all() const;  // has marking operation 5
};

enum class SliceParseResult { kOk, kNoParameterSet, kDamaged };

// `reader` stands behind `nal_byte`, the header of a unit of type 1, 2 or 5, and afterwards at the slice data
// (before the alignment bits of CABAC). Every value has been checked against its range. Offsets of weighted
// prediction are at sample scale.
[[nodiscard]] SliceParseResult reencode_parse_slice_header(RbspReader& reader, u8 nal_byte,
                                                           const ParameterStore& sets,
                                                           ReencodeSliceHeader& header);

// What keeps a slice from being transrated, as far as its header tells ("slice groups"); null when nothing
// does.
const char* unsupported_feature(const ReencodeSliceHeader& header);

}  // namespace h264
