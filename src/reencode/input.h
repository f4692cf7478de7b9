// Cuts a byte stream that comes in chunks of any size into NAL units (Annex B).
//
//   while (scanner.scan(chunk, tag)) use(scanner.unit());
#pragma once

#include <span>

#include "reencode/faults.h"
#include "runtime/host.h"

namespace h264 {

inline constexpr size_t kStartCodeBytes = 4;
// The most that a slice and the units between it and the slice before may have together.
inline constexpr size_t kMaxInputBytes = 14155776;

struct InputUnit {
  std::span<const u8> bytes;  // a four-byte start code, the header byte, the payload without zeros behind it
  u32 tag = 0;                // of the chunk with its last byte
  Fault fault = nullptr;      // why only its beginning is there

  std::span<const u8> nal() const { return bytes.subspan(kStartCodeBytes); }
  int type() const { return bytes[kStartCodeBytes] & 31; }
};

class NalScanner {
 public:
  explicit NalScanner(CExtAllacator allocator);  // throws std::bad_alloc

  // Takes bytes off the chunk, up to the start code that completes a unit. False when there is none left.
  bool scan(std::span<const u8>& chunk, u32 tag);
  // The stream ends, and with it the unit in scanning. False when there is none.
  bool finish();

  InputUnit unit() const { return {bytes_, tag_, fault_}; }  // valid until the next call

 private:
  enum class State { Outside, Before, Inside };  // of a unit; before it: behind its start code

  void append(std::span<const u8> bytes, u32 tag);

  State state_ = State::Outside;
  HostVector<u8> bytes_;
  size_t zeros_ = 0;  // just scanned: they are payload only if something other than a start code follows
  u32 tag_ = 0;
  Fault fault_ = nullptr;
};

}  // namespace h264
