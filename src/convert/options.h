// What a caller may ask of a conversion besides the two pictures. The defaults ask for nothing.
//
// The encoder asks for deinterlacing, slices and a pool. No exported function reaches the rest: brightness,
// sharpness, masks, margins and all the others.
#pragma once

#include "runtime/types.h"

namespace h264 {

class SharedThreadPool;

// The weights of chroma resampling. Scaling always uses Lanczos-3.
enum class ScaleFilter : i32 { Bicubic, Lanczos2, Mitchell, Quadratic, GaussNarrow, GaussWide };

enum class DeinterlaceMethod : i32 { Off, Blend, TopField, BottomField };

// Pixels at each side of the destination that are painted black; the picture goes between them.
struct Margins {
  u32 left = 0, top = 0, right = 0, bottom = 0;

  bool operator==(const Margins&) const = default;
};

enum class MaskType : u32 { Blend, Replace };

// A bitmap that is drawn into the luma plane of the source, and turns the chroma under it grey.
struct MaskRect {
  MaskRect* next = nullptr;
  MaskType type = MaskType::Blend;
  const void* data = nullptr;  // width x height bytes; 16-bit entries where it replaces samples above 8 bits
  i32 x = 0, y = 0;            // the conversion moves the rectangle into the picture, and writes these back
  u32 width = 0, height = 0;
};

inline constexpr u32 kMaxStepReduction = 10;

struct ConvertOptions {
  bool use_float = false;       // for colour arithmetic
  bool swap_row_pairs = false;  // the fields change places
  bool no_sse2 = false;         // whole rows go to the portable records, which round floats differently
  bool no_sse41 = false;        // no tier above SSE2
  bool one_slice = false;
  bool use_sample_positions = false;  // of the descriptors; else chroma is taken as centred
  ScaleFilter scale_filter = ScaleFilter::Bicubic;
  DeinterlaceMethod deinterlace = DeinterlaceMethod::Off;
  i32 brightness = 0;               // -100 to 100; more counts as that
  i32 sharpness = 0;                // the same
  bool square_subsampling = false;  // work on planes that are subsampled alike in both directions
  bool flip = false;                // the destination is written bottom-up
  i32 slice_count = 0;              // 0 or less: one for each processor
  i32 gamma_flag = 0;               // these three shape the transfer tables of X'Y'Z'
  i32 luminance_flag = 0;           // 1 is refused
  float luminance = 0;
  Margins margins = {};
  u32 step_reduction = 0;            // 0: scale down by halves; kMaxStepReduction: in one step
  SharedThreadPool* pool = nullptr;  // runs the slices; null: the context makes its own
  MaskRect* masks = nullptr;         // may change from picture to picture, also while the plan is reused

  bool operator==(const ConvertOptions&) const = default;
};

}  // namespace h264
