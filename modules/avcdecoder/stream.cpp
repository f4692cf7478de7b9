#include "avcdecoder/stream.h"

#include "avcdecoder/damage.h"
#include "avcdecoder/picture_reader.h"
#include "reencode/syntax/picture_boundary.h"

namespace h264::avcdecoder {
namespace {

class Stream : public DecoderModuleStream {
 public:
  explicit Stream(CExtAllacator allocator);

 private:
  enum class State {
    kIdle,     // slices that belong to the last picture come too late, and are dropped
    kReading,  // a picture is open
    kLost,     // likewise, but it has failed
    kReady,
  };

  u32 put(std::span<const u8> bytes);
  bool take_unit(std::span<const u8> unit);
  void take_parameter_set(std::span<const u8> unit);
  bool take_slice(std::span<const u8> unit);
  bool parse_header(std::span<const u8> unit);
  bool take_unreadable_slice();
  void read_slice_data();
  bool end_open_picture();
  u32 answer(u32 id, void* buffer, u32 size);

  static Stream& self(DecoderModuleStream* stream) { return *static_cast<Stream*>(stream); }

  const CExtAllacator allocator_;
  ParameterStore sets_;
  RbspReader bits_;
  ReencodeSliceHeader header_;
  PictureBoundary boundary_;
  PictureReader pictures_;
  State state_ = State::kIdle;
  bool headless_ = false;  // no header of the open picture could be read so far
  DecoderMbDataReply reply_ = {};
};

Stream::Stream(CExtAllacator allocator)
    : DecoderModuleStream{}, allocator_(allocator), sets_(allocator), bits_(allocator), pictures_(allocator) {
  put_data = [](DecoderModuleStream* stream, const u8* bytes, u32 length) {
    if (bytes) return self(stream).put({bytes, length});
    self(stream).end_open_picture();
    return 0u;
  };
  control = [](DecoderModuleStream* stream, u32, u32 id, void* buffer, u32 size) {
    return self(stream).answer(id, buffer, size);
  };
  close_step1 = [](DecoderModuleStream*, u32) { return 0u; };
  close_step2 = [](DecoderModuleStream* stream) {
    HostDelete{self(stream).allocator_.free}(&self(stream));
    return 0u;
  };
}

u32 Stream::put(std::span<const u8> bytes) {
  std::span<const u8> rest = bytes;
  while (state_ != State::kReady && !rest.empty()) {
    std::span<const u8> behind = rest;
    const std::span<const u8> unit = next_nal_unit(behind);
    if (!unit.empty() && !take_unit(unit)) break;
    const bool long_start_code = !behind.empty() && !unit.empty() && unit.back() == 0;
    rest = rest.last(behind.size() + long_start_code);
  }
  return static_cast<u32>(bytes.size() - rest.size());
}

// False when the unit has to wait until the picture before it is taken.
bool Stream::take_unit(std::span<const u8> unit) {
  const int type = unit[0] & 31;
  if (type == kNalSlice || type == kNalIdrSlice || type == kNalPartitionA) return take_slice(unit);
  if (type == kNalSps || type == kNalPps) take_parameter_set(unit);
  return true;
}

void Stream::take_parameter_set(std::span<const u8> unit) {
  try {
    (unit[0] & 31) == kNalSps ? sets_.add_sps(unit) : sets_.add_pps(unit);
  } catch (const std::bad_alloc&) {
    sets_.clear();  // no picture may be read with the set that this one was to replace
  }
}

bool Stream::parse_header(std::span<const u8> unit) {
  try {
    bits_.attach(unit.subspan(1));
  } catch (const std::bad_alloc&) {
    header_.first_mb_in_slice = unit.size() < 2 || !(unit[1] & 0x80);  // only whether it is 0 matters
    return false;
  }
  return reencode_parse_slice_header(bits_, unit[0], sets_, header_) == SliceParseResult::kOk;
}

bool Stream::take_slice(std::span<const u8> unit) {
  if (!parse_header(unit)) return take_unreadable_slice();
  // What a flush has ended can't be begun again: this is another picture, though its header says the same.
  const bool begins = header_.first_mb_in_slice == 0 && !header_.redundant_pic_cnt;
  if (state_ == State::kIdle && begins && boundary_.place(header_) == SlicePlace::kSamePicture)
    boundary_.reset();
  const SlicePlace place = boundary_.place(header_);
  const bool continues_headless =
      headless_ && (header_.first_mb_in_slice > 0 || place == SlicePlace::kSecondField);
  if (place == SlicePlace::kNewPicture && !continues_headless && end_open_picture()) return false;

  boundary_.add(header_);
  if (place == SlicePlace::kNewPicture) {
    pictures_.begin_picture(header_);
    state_ = continues_headless ? State::kLost : State::kReading;
  } else if (place == SlicePlace::kSecondField) {
    pictures_.begin_second_field(header_);
  }
  headless_ = false;
  if (state_ == State::kReading) read_slice_data();
  return true;
}

// Its first macroblock is all that hints at its picture.
bool Stream::take_unreadable_slice() {
  const bool begins = header_.first_mb_in_slice == 0 && !boundary_.in_first_field();
  if (begins && end_open_picture()) return false;
  if (state_ == State::kIdle) headless_ = true;
  if (begins) boundary_.reset();
  state_ = State::kLost;
  return true;
}

void Stream::read_slice_data() {
  state_ = State::kLost;
  try {
    pictures_.read_slice(header_, bits_);
  } catch (const Damage&) {
    return;
  } catch (const std::bad_alloc&) {
    return;
  }
  state_ = pictures_.complete() ? State::kReady : State::kReading;
  if (state_ == State::kReady) reply_ = pictures_.reply();
}

// Whether there was one. It is ready, without a description.
bool Stream::end_open_picture() {
  if (state_ != State::kReading && state_ != State::kLost) return false;
  state_ = State::kReady;
  headless_ = false;
  return true;
}

u32 Stream::answer(u32 id, void* buffer, u32 size) {
  if (id == kDecoderGetStatus) return state_ == State::kReady ? u32{kDecoderPictureReady} : 0;
  const bool describes = id == kDecoderGetMbData && buffer && size >= sizeof reply_;
  if (describes) *static_cast<DecoderMbDataReply*>(buffer) = reply_;
  if (state_ == State::kReady && (describes || id == kDecoderTakePicture)) {
    state_ = State::kIdle;
    reply_ = {};
  }
  return 0;
}

}  // namespace

DecoderModuleStream* open_stream(CExtAllacator allocator) {
  try {
    return make_host<Stream>(allocator, allocator).release();
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace h264::avcdecoder
