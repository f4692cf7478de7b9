// What rate control records of a picture and of its macroblocks.
#pragma once

#include "runtime/types.h"

namespace h264 {

inline constexpr int kMaxQp = 51;
// In place of a QP: of a picture that can't get smaller, and in statistics of one that wasn't coded.
inline constexpr int kBeyondMaxQp = kMaxQp + 1;

// One coded picture. Its bytes are also one record of the two-pass statistics file.
struct RcPictureRecord {
  i32 type = 0;        // PictureType
  i32 frame_kind = 0;  // FrameKind
  i32 pyramid_level = 0;
  i32 flags = 0;   // PictureFlag
  i32 qp = 0;      // or kBeyondMaxQp
  i32 number = 0;  // display order; fields count singly
  i32 coding_number = 0;
  i32 duration = 0;       // clock ticks
  i32 gop_time = 0;       // ticks since the last GOP start
  i32 next_gop_time = 0;  // the same for the next picture
  i32 residual_bits = 0;
  i32 header_bits = 0;
  i32 other_bits = 0;  // picture bits beyond the two above
  i32 intra_mbs = 0;
  i32 coded_mbs = 0;      // others with residual
  i32 uncoded_mbs = 0;    // others without, skipped ones included
  i32 grain_percent = 0;  // by which a B picture keeps to the scale of the P pictures
};
static_assert(sizeof(RcPictureRecord) == 68);

// The numbers of records wrap round in a long session.
inline i32 pictures_between(i32 earlier, i32 later) { return static_cast<i32>(i64{later} - earlier); }

// Macroblock statistics of one slice; the sums over a picture have the same form.
struct RcMbStats {
  i32 residual_bits = 0;  // of a skipped macroblock: all its bits
  i32 header_bits = 0;
  i32 intra_mbs = 0;
  i32 coded_mbs = 0;
  i32 uncoded_mbs = 0;
  i32 min_qp = kMaxQp;
  i32 max_qp = 0;
  i32 qp_sum = 0;  // as the analysis chose them
};

}  // namespace h264
