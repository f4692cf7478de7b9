/*
 * Carries state from picture to picture around the reading of slice data. The begin calls count,
 * mark and reset; read_slice then fills the reply of the open field along with the macroblock
 * records, and notes which fields are finished. The marking is held twice: refs_ serves the slices
 * of the current field, while marked_ is already the state after it. A reply can be listed once
 * complete() holds.
 */
#include "avcdecoder/picture_reader.h"

#include "avcdecoder/damage.h"
#include "avcdecoder/slice.h"

namespace h264::avcdecoder {
namespace {

// Leaves the buffer and its contents alone when the count is unchanged, so that later slices of a
// picture still find the records of earlier ones.
template <class T>
void resize(AlignedBuffer<T>& buffer, size_t count, CExtAllacator allocator) {
  if (buffer.size() != count && !buffer.allocate(count, allocator)) throw std::bad_alloc();
}

}  // namespace

PictureReader::PictureReader(CExtAllacator allocator)
    : allocator_(allocator), replies_{FieldReply(allocator), FieldReply(allocator)} {}

void PictureReader::begin_picture(const ReencodeSliceHeader& slice) {
  // Order counts, references and motion mean nothing across a change of sequence, so they start
  // afresh.
  if (!same_sequence(sps_, *slice.sps)) {
    sps_ = *slice.sps;
    order_ = {};
    marked_ = {};
    motion_ = {};
  }
  picture_ = picture_ == INT32_MAX ? 0 : picture_ + 1;
  own_motion_ = nullptr;
  if (slice.is_reference()) {
    // Reuses an entry whose picture is no longer a reference. There is one entry more than
    // kMaxReferenceFrames, which is why the result is used without a test for the end.
    own_motion_ =
        &*std::ranges::find_if(motion_, [&](auto& m) { return !is_referenced(marked_, m.picture); });
    own_motion_->picture = picture_;
    own_motion_->field_pair = slice.field_pic_flag;
    own_motion_->whole = 0;
  }
  fields_read_ = 0;
  field_ = 0;
  begin_field(slice);
}

void PictureReader::begin_second_field(const ReencodeSliceHeader& slice) {
  field_ = 1;
  begin_field(slice);
}

void PictureReader::begin_field(const ReencodeSliceHeader& slice) {
  // The order matters. refs_ is copied before this slice's marking takes effect, so the field can
  // still use references that it drops itself. A second field copies what the first one left,
  // which lets it refer to that field.
  reencode_set_current_picture(marked_, slice, reencode_decode_poc(order_, slice), picture_);
  refs_ = marked_;
  reencode_mark_references(marked_, slice);
  replies_[field_].clear();
  next_mb_ = 0;
  next_slice_ = 0;
}

void PictureReader::allocate(const ReencodeSliceHeader& slice) {
  const size_t count = static_cast<size_t>(frame_size_in_mbs(*slice.sps));
  resize(records_, count, allocator_);
  resize(fine_motion_, count, allocator_);
  if (own_motion_) resize(own_motion_->mbs, count, allocator_);
}

const PictureMotion* PictureReader::motion_of(i32 picture) const {
  const auto found = std::ranges::find(motion_, picture, &PictureMotion::picture);
  return found == motion_.end() ? nullptr : &*found;
}

void PictureReader::read_slice(const ReencodeSliceHeader& header, RbspReader& bits) {
  // Slices have to join without a gap or overlap: after one that ended at address 40, the next
  // must start at 40.
  require(!unsupported_feature(header) && same_sequence(sps_, *header.sps) && header.first_mb() == next_mb_);
  allocate(header);
  ReencodeRefLists lists;
  reencode_init_ref_lists(refs_, header, lists);
  // Direct prediction takes its co-located motion from the first picture of list 1; the pointer is
  // null when no motion is kept under that number.
  const DirectPredictor direct(header, lists, refs_.counts, motion_of(lists.entry[1][0].picture));
  const Slice slice = {
      .header = header,
      .number = next_slice_++,
      .bits = bits,
      .records = records_.data(),
      .fine_motion = fine_motion_.data(),
      .kept_motion = own_motion_ ? &own_motion_->mbs[own_motion_->start_of(header.structure())] : nullptr,
      .lists = lists,
      .direct = direct,
      .reply = replies_[field_]};
  next_mb_ = header.pps->entropy_coding_mode_flag ? read_cabac_slice(slice) : read_cavlc_slice(slice);
  if (next_mb_ < header.pic_size_in_mbs()) return;
  // A frame sets the whole mask at once, two fields set it in two steps. The kept motion gets the
  // same mask, so it doesn't count as whole while a field is unfinished.
  fields_read_ |= header.structure();
  if (own_motion_) own_motion_->whole = fields_read_;
}

DecoderMbDataReply PictureReader::reply() {
  // The blocks point into replies_, so they hold until the next picture is read. A frame gives 8
  // blocks, a field pair 16, in decoding order.
  for (int i = 0; i <= field_; ++i) replies_[i].list_blocks(blocks_ + i * FieldReply::kBlocks);
  return {blocks_, static_cast<u32>((field_ + 1) * FieldReply::kBlocks)};
}

}  // namespace h264::avcdecoder
