/*
 * Takes a picture through its slices and keeps what must outlast one of them. allocate sets up
 * buffers for a frame size, begin_picture resets the progress, and each slice must start at
 * next_mb, where the last one ended. Slices of a reference picture also leave their filter
 * settings behind, which finish_picture uses once all macroblocks are there.
 */
#include "reencode/mb/mb_layer.h"

#include "reencode/mb/filter.h"

namespace h264 {

struct ReencodeMbLayer::State {
  explicit State(CExtAllacator allocator) : slices(allocator) {}

  int mb_count() const { return picture.mb_width * picture.mb_height; }

  // Whether the slice goes on where the last one ended, with lists that a picture like this may have.
  bool takes(const ReencodeSliceContext& slice) const {
    const ReencodeSliceHeader& header = *slice.header;
    // Field macroblocks of an MBAFF picture see each frame of a list as two fields, so 16 entries
    // become 32 there.
    const int longest_list = picture.mbaff() ? 16 : 32;
    return header.first_mb() == next_mb && slice.end_mb > next_mb && slice.end_mb <= mb_count() &&
           !(picture.mbaff() && slice.end_mb % 2) &&
           std::max(header.active_refs(0), header.active_refs(1)) <= longest_list;
  }

  // Kept apart from picture.mb_height, which is halved for a field.
  int frame_rows = 0;
  AlignedBuffer<MbRecord> records;
  AlignedBuffer<FineMotion> fine;
  Wavefront filter_rows;

  PictureState picture;
  HostVector<DeblockSlice> slices;  // of a reference picture
  int next_mb = 0;
};

ReencodeMbLayer::ReencodeMbLayer() = default;
ReencodeMbLayer::~ReencodeMbLayer() = default;

bool ReencodeMbLayer::allocate(int mb_width, int mb_height, SimdTier tier, CExtAllacator allocator) {
  // The old buffers go before new ones are asked for, so the two sizes never take up memory
  // together.
  state_.reset();
  try {
    state_ = make_host<State>(allocator, allocator);
  } catch (const std::bad_alloc&) {
    return false;
  }
  State& s = *state_;
  const int count = mb_width * mb_height;
  if (!s.records.allocate(count, allocator) || !s.fine.allocate(count, allocator) ||
      !s.filter_rows.init(mb_height, allocator))
    return false;
  for (int address = 0; address < count; ++address) s.records[address].mb_addr = address;
  s.frame_rows = mb_height;
  s.picture.tier = tier;
  s.picture.mb_width = mb_width;
  s.picture.records = s.records.data();
  s.picture.fine = s.fine.data();
  return true;
}

void ReencodeMbLayer::begin_picture(const ReencodePictureContext& picture) {
  State& s = *state_;
  // Assigns the base part only: the tier, the width and the buffers from allocate stay.
  static_cast<ReencodePictureContext&>(s.picture) = picture;
  // 68 rows of a frame make 34 of a field.
  s.picture.mb_height = s.frame_rows >> s.picture.is_field();
  s.picture.qp_tables.build(picture.scaling, s.picture.depth(), picture.pps->chroma_qp_index_offset,
                            picture.pps->second_chroma_qp_index_offset);
  s.slices.clear();
  s.next_mb = 0;
}

bool ReencodeMbLayer::reencode_slice_mbs(ReencodeSliceContext& slice, BitWriter& writer) {
  State& s = *state_;
  // takes is asked first, so a slice that doesn't fit writes nothing.
  if (!s.takes(slice) || !reencode_slice(s.picture, slice, static_cast<u32>(s.slices.size()), writer))
    return false;
  try {
    if (s.picture.reference) s.slices.push_back(deblock_slice_of(s.picture, slice));
  } catch (const std::bad_alloc&) {
    return false;
  }
  // Reached only on success; after a failure next_mb still shows the picture as incomplete.
  s.next_mb = slice.end_mb;
  return true;
}

void ReencodeMbLayer::finish_picture() {
  State& s = *state_;
  // Filtering waits for the last slice, because intra prediction needs its neighbours unfiltered.
  if (s.picture.reference && s.next_mb == s.mb_count())
    reencode_deblock_picture(s.picture, s.slices, s.filter_rows);
}

}  // namespace h264
