/*
 * Translates the state of a re-encoded picture into the terms of the shared deblocking filter.
 * Each slice is condensed beforehand into its offsets and reference identities, which lets the
 * filter tell whether two blocks use the same picture. The planes of the two reconstructions are
 * then filtered one after the other with the same description.
 */
#include "reencode/mb/filter.h"

#include "reencode/mb/references.h"
#include "reencode/mb/samples.h"

namespace h264 {
namespace {

// Another one for each frame and for each of its fields, and never 0.
u32 identity_of(const ReencodeRefListEntry& ref) {
  return (ref.picture - kNoPicture) * kFrame + ref.structure;
}

// list_set: as in MbRecord.
void name_references(DeblockSlice& out, const PictureState& picture, const ReencodeSliceContext& slice,
                     PictureStructure structure, int list_set) {
  const MbReferences references(picture, slice, structure);
  for (int list = 0; list < 2; ++list) {
    // Field macroblocks of a frame see each reference frame as two fields, so 3 active references
    // become 6 entries.
    const int count = slice.header->active_refs(list) << (structure != picture.structure);
    for (int i = 0; i < count; ++i) out.set_reference(list_set, list, i, identity_of(references.at(list, i)));
  }
}

template <class Pel>
void point_to_side(DeblockPicture& out, const PictureState& picture, Side side) {
  for (int plane = 0; plane < 3; ++plane) {
    const PlaneLines<Pel> lines(picture.view->plane[plane], picture.structure);
    // Both chroma planes write the same stride, so they have to be laid out alike.
    out.planes.origin[plane] = lines.origin[side];
    (plane ? out.chroma_stride : out.luma_stride) = lines.stride;
  }
}

}  // namespace

DeblockSlice deblock_slice_of(const PictureState& picture, const ReencodeSliceContext& slice) {
  const ReencodeSliceHeader& header = *slice.header;
  DeblockSlice out;
  out.slice_type = header.slice_type;
  out.mode = header.disable_deblocking_filter_idc;
  // The header holds half of each offset: -3 there means -6 here.
  out.filter_offset_a = 2 * header.slice_alpha_c0_offset_div2;
  out.filter_offset_b = 2 * header.slice_beta_offset_div2;
  // A frame's own lists go to set 0 and those of a field picture to set 1. An MBAFF frame fills
  // sets 1 and 2 as well, for its top and bottom field macroblocks.
  name_references(out, picture, slice, picture.structure, picture.is_field());
  if (picture.mbaff()) {
    name_references(out, picture, slice, kTopField, 1);
    name_references(out, picture, slice, kBottomField, 2);
  }
  return out;
}

void reencode_deblock_picture(const PictureState& picture, std::span<const DeblockSlice> slices,
                              Wavefront& rows) {
  DeblockPicture out;
  out.slices = slices;
  out.mbs = picture.records;
  out.mb_width = picture.mb_width;
  out.mb_height = picture.mb_height;
  out.mbaff = picture.mbaff();
  out.chroma_format = picture.sps->chroma_format_idc;
  out.chroma_qp_offset[0] = picture.pps->chroma_qp_index_offset;
  out.chroma_qp_offset[1] = picture.pps->second_chroma_qp_index_offset;
  out.bit_depth = picture.depth();
  out.tier = picture.tier;
  // Only the origins and strides change between the two passes; the rest of the description holds
  // for both.
  for (Side side : {kDec, kRec}) {
    picture.depth() == 8 ? point_to_side<u8>(out, picture, side) : point_to_side<u16>(out, picture, side);
    deblock_picture(out, rows, nullptr, 1);
  }
}

}  // namespace h264
