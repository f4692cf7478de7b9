/*
 * Cuts each chunk into NAL units and sends every unit on by its type and the current mode: to
 * pass-through, to the transrater, or to the extraction of user data. Slices get their header
 * parsed and their place in a picture settled on the way, while parameter sets are stored first,
 * since later headers are parsed against them. The reader and the parsed header are shared by all
 * units, so what is taken from them has to be used or copied before the next unit.
 */
#include "reencode/driver.h"

namespace h264 {
namespace {

// More than the longest header with all its commands and weights takes: the slice data needn't be unescaped.
constexpr size_t kMaxSliceHeaderBytes = 4096;

}  // namespace

HostPtr<ReencodeDriver> ReencodeDriver::create(const ReencodeContextParams& params, ReencodeOutput& output,
                                               OpenDecoderStream module) {
  HostPtr<ReencodeDriver> driver = make_host<ReencodeDriver>(params.printers.allocator(), params, output);
  DecoderBridge& decoder = driver->context_.decoder;
  if (decoder.load(module) && decoder.open(params.first_mode)) return driver;
  params.printers.err_printf(
      "H.264/AVC Error: compressed input needs the decoder module tw_avcdecoder.so, which can't be opened.");
  return nullptr;
}

ReencodeDriver::ReencodeDriver(const ReencodeContextParams& params, ReencodeOutput& output)
    : context_(params, output),
      scanner_(context_.allocator),
      reader_(context_.allocator),
      pass_through_(context_),
      user_data_(context_.allocator),
      transrater_(context_) {
  // With room for any header, no slice is lost in reading it.
  const u8 longest[kMaxSliceHeaderBytes] = {};
  reader_.attach(longest);
}

bool ReencodeDriver::put(ReencodeMode mode, std::span<const u8> chunk, u32 tag) {
  mode_ = mode;
  // The payloads belong to one call of put: a caller has to fetch them before the next.
  user_data_.clear();
  if (chunk.empty()) {
    // No start code follows the last unit, so the scanner has to be told that it is complete. The
    // loop below then finds nothing to scan.
    if (scanner_.finish()) handle(scanner_.unit());
    end_sequence();
  }
  while (!context_.host_refuses() && scanner_.scan(chunk, tag)) handle(scanner_.unit());
  return !context_.take_loss();
}

bool ReencodeDriver::drain() {
  // The last unit goes in before the two paths are drained, or its slice would come too late for
  // them.
  if (scanner_.finish()) handle(scanner_.unit());
  pass_through_.drain();
  transrater_.drain();
  context_.forget_cause();
  boundary_.reset();
  return !context_.take_loss();
}

// The handler around the whole body turns a failed allocation into a reported fault, so that put
// can go on to the next unit.
void ReencodeDriver::handle(const InputUnit& unit) try {
  switch (unit.type()) {
    case kNalSlice:
    case kNalIdrSlice:
      return handle_slice(unit);
    case kNalPartitionA:
    case kNalPartitionB:
    case kNalPartitionC:
      if (mode_ != H264_REENCODE_EXTRACT_SEI) report(kFaultPartitions);
      return;
    case kNalSps:
    case kNalPps:
      return handle_parameter_set(unit);
    case kNalSei:
      if (mode_ == H264_REENCODE_EXTRACT_SEI) return extract_user_data(unit);
      // The message is read here for the field order and still goes on to the transrater as a
      // unit.
      if (mode_ == H264_REENCODE_TRANSRATE) field_order_.keep(rbsp(unit));
      return handle_other(unit);
    case kNalAccessUnitDelimiter:
    case kNalFiller:
      return handle_other(unit);
    case kNalEndOfSequence:
    case kNalEndOfStream:
      return end_sequence();
    default:
      return;
  }
} catch (const std::bad_alloc&) {
  report(kFaultMemory);
}

void ReencodeDriver::handle_slice(const InputUnit& unit) {
  if (mode_ == H264_REENCODE_EXTRACT_SEI) return;
  const Fault fault = parse_header(unit);
  // Without a readable header, the first macroblock is all that the boundary gets to place the
  // slice by.
  const SlicePlace place =
      fault ? boundary_.add_unreadable(header_.first_mb_in_slice) : boundary_.add(header_);
  // Pictures with a damaged header count too, so a dropped one leaves a hole in the numbers
  // instead of shifting those behind it.
  if (place == SlicePlace::kNewPicture) ++frames_read_;
  const i32 field_order = field_order_.take(fault ? nullptr : header_.sps);
  // This refers to the unit and to header_, which the next slice overwrites, so it is good for
  // this call only.
  const InputSlice slice{unit, header_, fault, place, frames_read_, field_order};
  if (mode_ == H264_REENCODE_PASS_THROUGH)
    pass_through_.add_slice(slice);
  else
    transrater_.add_slice(slice);
}

std::span<const u8> ReencodeDriver::rbsp(const InputUnit& unit) {
  // The first byte is the NAL header, which is no part of the payload.
  reader_.attach(unit.nal().subspan(1));
  return reader_.rbsp();
}

Fault ReencodeDriver::parse_header(const InputUnit& unit) {
  const std::span<const u8> nal = unit.nal();
  // At most the first 4096 bytes behind the NAL header are read: a unit of 50 bytes gives 49, one
  // of 100000 gives 4096.
  reader_.attach(nal.subspan(1, std::min(nal.size() - 1, kMaxSliceHeaderBytes)));
  const SliceParseResult result = reencode_parse_slice_header(reader_, nal[0], context_.sets, header_);
  if (result == SliceParseResult::kOk) return nullptr;
  return result == SliceParseResult::kDamaged ? kFaultSliceHeader : kFaultNoParameterSet;
}

// Taken by value, because a damaged set is marked in this copy before it goes on.
void ReencodeDriver::handle_parameter_set(InputUnit unit) {
  if (!unit.fault) {
    ParameterStore& sets = context_.sets;
    const auto [outcome, id] = unit.type() == kNalSps ? sets.add_sps(unit.nal()) : sets.add_pps(unit.nal());
    if (outcome == ParameterStore::Outcome::kDamaged) {
      // In pass-through, the damaged set goes on without this mark.
      if (mode_ == H264_REENCODE_TRANSRATE) unit.fault = kFaultParameterSet;
    } else if (unit.type() == kNalSps) {
      last_sps_ = &sets.sps(id)->values;
    }
  }
  handle_other(unit);
}

void ReencodeDriver::handle_other(const InputUnit& unit) {
  // In SEI extraction neither condition holds, and the unit ends here.
  if (mode_ == H264_REENCODE_PASS_THROUGH) pass_through_.add_unit(unit);
  if (mode_ == H264_REENCODE_TRANSRATE) transrater_.add_unit(unit);
}

void ReencodeDriver::extract_user_data(const InputUnit& unit) {
  // A unit with a fault has only its beginning, so it is reported and not parsed.
  if (unit.fault) return context_.report(unit.fault);
  const auto [registered, bytes] = reencode_parse_sei(rbsp(unit), last_sps_, context_.sei);
  // Copied, since the parsed bytes needn't outlast the next unit.
  if (!bytes.empty())
    user_data_.push_back({registered, HostVector<u8>(bytes.begin(), bytes.end(), context_.allocator)});
}

void ReencodeDriver::end_sequence() {
  pass_through_.end_sequence();
  transrater_.end_sequence();
  boundary_.reset();
}

void ReencodeDriver::report(Fault fault) {
  if (mode_ == H264_REENCODE_TRANSRATE)
    transrater_.abandon(fault);
  else
    context_.report(fault);
}

}  // namespace h264
