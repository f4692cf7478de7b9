// The transfer curves of X'Y'Z' conversions as tables: sRGB or a pure gamma of 2.2 on the RGB side, the
// exponent 2.6 on the X'Y'Z' side. A context owns one set, which all its slices read.
//
// prepare() allocates the tables of its direction on first use, and refills them when, and only when, the
// shape differs from the last one. They never move. Call it only while no slice runs.
#pragma once

#include <optional>

#include "convert/kernels/params.h"
#include "runtime/host.h"

namespace h264 {

inline constexpr float kReferenceWhite = 48;  // cd/m²

struct TransferCurves {
  bool pure_gamma = false;            // 2.2 in place of the sRGB curve
  float luminance = kReferenceWhite;  // of RGB white; finite and positive
  bool operator==(const TransferCurves&) const = default;
};

struct ToXyzShape {
  TransferCurves curves;
  int bits = 8;        // of the X'Y'Z' codes
  int index_bits = 8;  // of the R'G'B' values that index the first table
  int fixed_bits = 0;  // fraction bits of the fixed-point sums that index the second; 0 in float
  bool operator==(const ToXyzShape&) const = default;
};

struct FromXyzShape {
  TransferCurves curves;
  int bits = 8;
  u32 low = 0, high = 255;  // the R'G'B' codes are clipped to these
  bool unit_scale = false;  // R'G'B' in 0..1, not as codes
  bool operator==(const FromXyzShape&) const = default;
};

class TransferTables {
 public:
  explicit TransferTables(CExtAllacator allocator = CExtAllacator()) : allocator_(allocator) {}

  // Each sets the block's table pointers. False when there is no memory.
  [[nodiscard]] bool prepare(const ToXyzShape& shape, RgbToXyzParams& block);
  [[nodiscard]] bool prepare(const FromXyzShape& shape, XyzToRgbParams& block);

 private:
  template <class T>
  bool allocate_once(AlignedBuffer<T>& table, size_t size);
  void cc_fill_rgb_to_xyz_luts(const ToXyzShape& shape);

  CExtAllacator allocator_;
  std::optional<ToXyzShape> to_xyz_;  // what the tables hold
  AlignedBuffer<float> linearise_, dci_encode_;
  AlignedBuffer<u16> linearise16_, dci_encode16_;
  std::optional<FromXyzShape> from_xyz_;
  AlignedBuffer<float> dci_decode_, encode_;
};

}  // namespace h264
