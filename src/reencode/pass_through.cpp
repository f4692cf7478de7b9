/*
 * Gathers the NAL units of a stream into frames and delivers them without coding them again. A
 * unit other than a slice is usually held in waiting_, since only the next slice tells which frame
 * it belongs to; add_slice closes the open frame when a new picture begins, then appends the held
 * units ahead of the slice. A fault that costs the frame some of its bytes stays in frame_fault_
 * until end_sequence drops that frame and clears the state for the next.
 */
#include "reencode/pass_through.h"

#include <algorithm>

#include "runtime/clock.h"

namespace h264 {
namespace {

constexpr size_t kMaxFrameBytes = size_t{1} << 30;

Fault append(HostVector<u8>& to, std::span<const u8> bytes, size_t limit) try {
  if (to.size() + bytes.size() > limit) return kFaultTooLarge;
  to.insert(to.end(), bytes.begin(), bytes.end());
  return nullptr;
} catch (const std::bad_alloc&) {
  return kFaultMemory;
}

}  // namespace

PassThrough::PassThrough(ReencodeContext& context)
    : context_(context), waiting_(context.allocator), frame_bytes_(context.allocator) {}

void PassThrough::add_slice(const InputSlice& slice) {
  if (slice.place == SlicePlace::kNewPicture) end_sequence();
  if (frame_.picture_count == 0) {
    frame_.start_stamp = read_time_counter(context_.params.precise_time);
    if (slice.header.sps) sps_ = *slice.header.sps;
  }
  if (frame_.picture_count == 0 || slice.place == SlicePlace::kSecondField)
    describer_.add_picture(slice, frame_);
  frame_.tag = slice.unit.tag;
  if (slice.unit.fault) lose_frame(slice.unit.fault);
  if (waiting_.size() + slice.unit.bytes.size() > kMaxInputBytes) lose_frame(kFaultTooLarge);
  append_to_frame(waiting_);
  append_to_frame(slice.unit.bytes);
  waiting_.clear();
}

void PassThrough::add_unit(const InputUnit& unit) {
  if (unit.fault) return context_.report(unit.fault);
  // Filler straight behind a slice belongs to that slice's frame and need not wait.
  if (unit.type() == kNalFiller && frame_.picture_count && waiting_.empty())
    return append_to_frame(unit.bytes);
  const bool delimited = !waiting_.empty() && InputUnit{waiting_}.type() == kNalAccessUnitDelimiter;
  if (const Fault fault = append(waiting_, unit.bytes, kMaxInputBytes)) return context_.report(fault);
  // The first delimiter moves to the front and the rest keep their order: SEI, PPS and then a
  // delimiter become delimiter, SEI, PPS.
  if (unit.type() == kNalAccessUnitDelimiter && !delimited)
    std::rotate(waiting_.begin(), waiting_.end() - unit.bytes.size(), waiting_.end());
}

void PassThrough::end_sequence() {
  ReencodeAccessUnitInfo& first = frame_.picture[0];
  if (frame_.picture_count == 1)  // a lone field takes the time of a frame
    first.flags = (first.flags & (kPicReference | kPicIdr)) | kPicFrame;
  frame_.bytes = frame_bytes_;
  if (!frame_fault_ && !frame_bytes_.empty()) context_.deliver(frame_, sps_ ? &*sps_ : nullptr);
  frame_ = {};
  frame_bytes_.clear();
  sps_.reset();
  frame_fault_ = nullptr;
}

void PassThrough::drain() {
  // No slice will follow to claim these units, so they join the open frame, or leave without a
  // picture if there is none.
  append_to_frame(waiting_);
  waiting_.clear();
  end_sequence();
  describer_ = {};
}

void PassThrough::append_to_frame(std::span<const u8> bytes) {
  if (frame_fault_) return context_.report(frame_fault_);
  if (const Fault fault = append(frame_bytes_, bytes, kMaxFrameBytes)) return lose_frame(fault);
  frame_.picture[frame_.picture_count == 2].bytes += static_cast<i64>(bytes.size());
}

void PassThrough::lose_frame(Fault fault) { context_.report(frame_fault_ = fault); }

}  // namespace h264
