/*
 * Passes slices to the decoder module and codes each frame when the module answers for it. A slice
 * goes through check, then begin if nothing runs, then open_picture for a new field, and its bytes
 * are fed last. entries_ holds the frames in the order they were fed, and each answer belongs to
 * the front one. Faults travel up as return values to add_slice, add_unit or end_sequence, where
 * abandon empties the queue and starts the skipping. begin is the way back to Running.
 */
#include "reencode/transrater.h"

namespace h264 {
namespace {

constexpr size_t kMaxEntries = 128;  // frames that a module may hold back

}  // namespace

Transrater::Transrater(ReencodeContext& context)
    : context_(context), coder_(context), entries_(context.allocator) {}

// ---- Units -----------------------------------------------------------------------------------------

void Transrater::add_slice(const InputSlice& slice) {
  // What went wrong before an IDR picture must come out first: it doesn't concern that picture.
  if (slice.place == SlicePlace::kNewPicture && (slice.header.idr() || waits_for_second_field()))
    end_sequence();
  // Asked after end_sequence, which may itself have switched to Skipping; then only an IDR slice
  // passes.
  if (state_ == State::Running || can_begin_with(slice)) {
    if (const Fault fault = take(slice)) abandon(fault);
  } else if (state_ == State::Skipping) {
    // Reported again for each slice that is skipped.
    context_.report(fault_);
  } else {
    fault_ = kFaultNoStart;  // unless a start is found
  }
  // Also for a slice that was not taken: its leading units must not count towards the next one.
  header_bytes_ = 0;
}

void Transrater::add_unit(const InputUnit& unit) {
  if (unit.fault) return abandon(unit.fault);
  // Counted in every state and for every unit type, for the size limit and for the input size of
  // the next field.
  header_bytes_ += unit.bytes.size();
  // Other units stop here. Outside Running the parameter sets need no feeding, since begin sends
  // all that the store holds.
  if (state_ != State::Running || (unit.type() != kNalSps && unit.type() != kNalPps)) return;
  if (const Fault fault = feed(unit.bytes)) abandon(fault);
}

void Transrater::end_sequence() {
  // A single first field can't be flushed as a frame, so it becomes a fault, and abandon delivers
  // what lies before it.
  if (const Fault fault = waits_for_second_field() ? kFaultLoneField : flush()) abandon(fault);
}

void Transrater::drain() {
  end_sequence();
  // A stream in which no start was found has stayed silent until now. Other faults were reported
  // when they occurred.
  if (state_ == State::Searching && fault_) context_.report(fault_);
  state_ = State::Searching;
  fault_ = nullptr;
  header_bytes_ = 0;
}

void Transrater::abandon(Fault fault) {
  // Its result is dropped, because the fault that led here is the one to report. Frames that it
  // couldn't deliver are discarded.
  flush();
  entries_.clear();
  state_ = State::Skipping;
  context_.report(fault_ = fault);
}

// ---- Slices ----------------------------------------------------------------------------------------

bool Transrater::can_begin_with(const InputSlice& slice) const {
  const ReencodeSliceHeader& header = slice.header;
  if (slice.place != SlicePlace::kNewPicture) return false;
  if (state_ == State::Skipping) return header.idr();
  if (slice.header_fault == kFaultNoParameterSet) return false;
  return header.idr() || (picture_type_of(header) == kPictureI && header.first_mb_in_slice == 0);
}

bool Transrater::waits_for_second_field() const {
  if (entries_.empty()) return false;
  const ReencodedFrame& frame = entries_.back()->frame;
  return frame.picture_count == 1 && (frame.picture[0].flags & kPicFirstField);
}

Fault Transrater::check(const InputSlice& slice) const {
  const ReencodeSliceHeader& header = slice.header;
  if (slice.unit.fault) return slice.unit.fault;
  if (header_bytes_ + slice.unit.bytes.size() > kMaxInputBytes) return kFaultTooLarge;
  // Must precede the checks below, which follow the header's pointers to its parameter sets.
  if (slice.header_fault) return slice.header_fault;
  if (const Fault feature = unsupported_feature(header)) return feature;
  // Legal with more than 8 bits a sample, but refused here.
  if (header.slice_qp() < 0) return kFaultNegativeQp;

  const bool opens_frame = slice.place == SlicePlace::kNewPicture;
  // Only the first slice of an IDR picture may change the sequence. The rest must match the SPS
  // that the coder was set up for.
  if (state_ == State::Running && !(opens_frame && header.idr())) {
    if (!same_sequence(sps_, *header.sps)) return kFaultNewSequence;
    if (opens_frame && describer_.has_gap_before(header)) return kFaultGap;
  }
  if (opens_frame && entries_.size() == kMaxEntries) return kFaultModuleStuck;
  if (!opens_frame && entries_.empty()) return kFaultSliceOrder;  // its picture was complete
  if (slice.place != SlicePlace::kSamePicture) return header.first_mb_in_slice ? kFaultSliceOrder : nullptr;

  const ReencodePictureField& field = entries_.back()->last_field();
  // Slices must come in rising order without repeats: 0, 40, 40 fails at the third. back() is
  // valid because take adds a slice to each field it opens.
  if (header.first_mb_in_slice <= field.slices.back().first_mb_in_slice) return kFaultSliceOrder;
  // Compared by content, since the store may have replaced the set under the same id.
  return *header.pps == field.pps ? nullptr : kFaultMixedPps;
}

Fault Transrater::take(const InputSlice& slice) try {
  if (const Fault fault = check(slice)) return fault;
  // Noted now, because begin changes the state.
  const bool begins = state_ != State::Running;
  if (begins)
    if (const Fault fault = begin()) return fault;
  if (begins || (slice.place == SlicePlace::kNewPicture && slice.header.idr())) {
    sps_ = *slice.header.sps;
    // The coder must be ready before the slice is fed, as feeding may already code frames.
    if (!coder_.reencode_setup_for_sps(sps_, begins)) return kFaultMemory;
  }
  if (slice.place != SlicePlace::kSamePicture) open_picture(slice);
  ReencodePictureEntry& entry = *entries_.back();
  entry.last_field().slices.push_back(slice.header);
  entry.last_field().input_bytes += static_cast<i64>(header_bytes_ + slice.unit.bytes.size());
  entry.frame.tag = slice.unit.tag;
  // Comes last: the module may answer at once, which erases entries and makes the reference above
  // invalid.
  return feed(slice.unit.bytes);
} catch (const std::bad_alloc&) {
  return kFaultMemory;
}

// Neither the module's new stream nor whoever reads the output from here on knows a parameter set.
Fault Transrater::begin() {
  if (!context_.decoder.open(H264_REENCODE_TRANSRATE)) return kFaultNoStream;
  state_ = State::Running;
  describer_ = {};
  // Each SPS goes in before the PPSs that refer to it.
  for (i32 id = 0; id < ParameterStore::kSpsIds; ++id)
    if (const ReencodeSpsRecord* sps = context_.sets.sps(id))
      if (const Fault fault = feed_stored_set(sps->unit)) return fault;
  for (i32 id = 0; id < ParameterStore::kPpsIds; ++id)
    if (ReencodePpsRecord* pps = context_.sets.pps(id)) {
      pps->write_flag = true;
      if (const Fault fault = feed_stored_set(pps->unit)) return fault;
    }
  return nullptr;
}

void Transrater::open_picture(const InputSlice& slice) {
  if (slice.place == SlicePlace::kNewPicture)
    entries_.push_back(make_host<ReencodePictureEntry>(context_.allocator, context_.allocator));
  ReencodePictureEntry& entry = *entries_.back();
  const OrderCounts counts = describer_.add_picture(slice, entry.frame);
  ReencodePictureField& field = entry.last_field();
  field.counts = counts;
  // 1 or 2 for a single field; for a frame 3, 4 or 0, as FieldOrderReader found it.
  field.pic_struct = slice.header.field_pic_flag ? i32{slice.header.structure()} : slice.field_order;
  field.pps = *slice.header.pps;
  // A reference into the store: the first field that uses the PPS has it written, and clearing the
  // flag spares the later ones.
  bool& write_flag = context_.sets.pps(field.pps.pic_parameter_set_id)->write_flag;
  field.write_pps = write_flag;
  write_flag = write_flag && *slice.header.sps != sps_;  // an SPS that has come early needs it again
}

// ---- The module ------------------------------------------------------------------------------------

Fault Transrater::feed(std::span<const u8> units) {
  while (!units.empty()) {
    const size_t taken = context_.decoder.put(units), waiting = entries_.size();
    units = units.subspan(taken);
    // Ready frames are taken before more is offered, since a full module may accept nothing until
    // then.
    if (const Fault fault = code_ready_frames()) return fault;
    // If no bytes went in and no frame came out, another round would change nothing.
    if (taken == 0 && entries_.size() == waiting) return kFaultModuleStuck;
  }
  return nullptr;
}

Fault Transrater::feed_stored_set(std::span<const u8> nal_unit) {
  // Stored sets lack the start code that the module's input needs.
  HostVector<u8> unit({0, 0, 0, 1}, context_.allocator);
  unit.insert(unit.end(), nal_unit.begin(), nal_unit.end());
  return feed(unit);
}

Fault Transrater::flush() {
  // A module may have nothing to say at the first question.
  for (int silences = 0; !entries_.empty();) {
    const size_t waiting = entries_.size();
    // Asked anew after each round that delivered a frame, but not after a silent one. The second
    // silence in a row ends the wait.
    if (silences == 0) context_.decoder.flush();
    if (const Fault fault = code_ready_frames()) return fault;
    silences = entries_.size() == waiting ? silences + 1 : 0;
    if (silences == 2) return kFaultModuleStuck;
  }
  return nullptr;
}

Fault Transrater::code_ready_frames() {
  while (context_.decoder.picture_ready()) {
    if (const Fault fault = code_oldest_frame()) {
      entries_.clear();  // they may be predicted from it
      return fault;
    }
    // Erased only after coding, which still uses the entry.
    entries_.erase(entries_.begin());
  }
  return nullptr;
}

Fault Transrater::code_oldest_frame() try {
  const DecoderMbDataReply reply = context_.decoder.take_picture();
  if (reply.count == 0) return kFaultSliceData;
  // The module answered for a frame that was never fed, or for one that still lacks its second
  // field.
  if (entries_.empty() || (entries_.size() == 1 && waits_for_second_field())) return kFaultReply;
  return coder_.reencode_frame(*entries_.front(), reply);
} catch (const std::bad_alloc&) {
  return kFaultMemory;
}

}  // namespace h264
