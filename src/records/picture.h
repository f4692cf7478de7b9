// Pictures in coding: the reconstructed picture, the reference lists and the state of a picture in flight.
#pragma once

#include <atomic>
#include <vector>

#include "records/mb_record.h"
#include "records/rate.h"
#include "records/source_frame.h"

namespace h264 {

class BitWriter;
struct SliceEncoder;

enum PictureType : i32 { kPictureI = 0, kPictureP = 1, kPictureB = 2, kPictureRefB = 3 };

enum SliceType : i32 { kSliceP = 0, kSliceB = 1, kSliceI = 2 };

inline SliceType slice_type_of(i32 picture_type) {
  return picture_type == kPictureI ? kSliceI : picture_type == kPictureP ? kSliceP : kSliceB;
}

enum PictureFlag : u32 {
  kPicFrame = 1,
  kPicTop = 2,
  kPicBottom = 4,
  kPicReference = 8,
  kPicIdr = 16,
  kPicFirstField = 32,   // its source frame is returned with the second field
  kPicShortTerm = 128,   // DpbPicture: marked as a short-term reference
  kPicGopStart = 0x200,  // a buffering period begins here
};

// One entry of the decoded picture buffer: a frame, or one of its fields over the same planes.
struct DpbPicture {
  u32 id = 0;  // identity as a reference, never 0; a frame and its two fields have three
  i32 type = 0;
  u32 flags = 0;  // PictureFlag
  i32 poc = 0;
  i32 frame_num = 0;
  i32 idr_number = 0;
  const PlaneGeometry* luma = nullptr;
  const PlaneGeometry* chroma = nullptr;
  MbMotionRecord* motion = nullptr;  // one a macroblock, written by the analysis, read as co-located motion
  SamplePlanes planes;
  void* weighted_luma = nullptr;  // the luma plane under the current picture's explicit weights
  void* aux = nullptr;            // alpha plane, 8 bits

  // Statistics for explicit weights, taken when a picture that fades first refers to this one; -1 until then.
  i32 luma_mean = -1, luma_deviation = 0;
  i32 chroma_mean[2] = {}, chroma_deviation[2] = {};

  DpbPicture* frame = nullptr;  // the three entries of the plane set
  DpbPicture* top = nullptr;
  DpbPicture* bottom = nullptr;
};

// Reference lists of a picture. Set 0 serves frame macroblocks, set 1 field pictures and the top field
// macroblocks of MBAFF frames, set 2 bottom field macroblocks of MBAFF frames.
struct RefPicLists {
  DpbPicture* list[3][2][32] = {};
  i32 active[3][2] = {};
  i32 past[3] = {}, future[3] = {};  // how many list entries lie before and after the picture
  i32 modification[2] = {};          // the slice headers must reorder list 0, list 1
  i32 l1_swapped = 0;                // the first two entries of list 1 were exchanged
};

// Explicit weights, by list and reference index: the same tables serve prediction and the slice header.
struct WeightTables {
  i32 luma_weight[2][32];       // 32 is 1.0
  i32 luma_offset[2][32];       // at sample scale
  i32 chroma_weight[2][2][32];  // [list][Cb, Cr]; 1 is 1.0
  i32 chroma_offset[2][2][32];
  bool used;  // some entry differs from the defaults

  void reset();
};

inline void WeightTables::reset() {
  for (int l = 0; l < 2; ++l)
    for (int i = 0; i < 32; ++i) {
      luma_weight[l][i] = 32;
      luma_offset[l][i] = 0;
      for (int c = 0; c < 2; ++c) chroma_weight[l][c][i] = 1, chroma_offset[l][c][i] = 0;
    }
  used = false;
}

// One memory_management_control_operation; a list ends with operation 0.
enum MarkingOperation : i32 {
  kMarkingEnd,
  kUnmarkShortTerm,
  kUnmarkLongTerm,
  kMakeLongTerm,
  kLimitLongTerm,
  kUnmarkAll,
  kMarkCurrentLongTerm,
};
struct MarkingCommand {
  i32 operation = kMarkingEnd;
  i32 difference_of_pic_nums_minus1 = 0;  // operations 1 and 3
  i32 long_term_pic_num = 0;              // 2
  i32 long_term_frame_idx = 0;            // 3 and 6
  i32 max_long_term_frame_idx_plus1 = 0;  // 4
};

// What rate control reads of the frames behind a picture, in coding order, taken when it was fetched.
struct LookaheadEntry {
  i32 type = 0;  // PictureType
  i32 complexity = 0;
  i32 kind = 0;  // FrameKind
  i32 duration = 0;
  i32 intra_mb_count = 0, inter_mb_count = 0, static_mb_count = 0;
};

// Values of the picture timing message that the SEI writer chose.
struct TimingInfo {
  i32 counting_type = 0, n_frames = 0, seconds = 0, minutes = 0, hours = 0;
  i32 pic_struct = 0;  // as written: of a field picture 1 or 2
};

// One picture in flight.
struct EncFrameContext {
  // Set by prepare_frame_context, then final.
  i32 type = 0;         // PictureType
  i32 source_mode = 0;  // FrameKind; 2 asks for explicit weights
  u32 flags = 0;        // PictureFlag
  i32 poc = 0;
  i32 frame_num = 0;  // counter, not yet reduced to its coded length
  i32 idr_number = 0;
  const PlaneGeometry* luma = nullptr;
  const PlaneGeometry* chroma = nullptr;
  const PlaneGeometry* mb_map = nullptr;
  SamplePlanes source;     // the picture's own lines: a bottom field starts one line down
  i64 display_number = 0;  // fields
  i64 coding_number = 0;   // fields
  i32 pic_struct = 0;
  i32 cpb_removal_delay = 0, dpb_output_delay = 0;
  i32 gop_time = 0;      // ticks since the last GOP start (this picture's own, at a GOP start 0)
  i32 duration = 0;      // ticks
  i64 start_time = 0;    // ticks, sum of the earlier durations
  i64 pts = 0, dts = 0;  // fields
  i32 complexity = 0, intra_cost = 0;  // the two complexities of rate control
  i32 intra_mb_count = 0, inter_mb_count = 0, static_mb_count = 0;
  i32 grain_estimate = 0;
  i32 luma_mean = 0;  // at 8-bit scale
  SourceFrameData* frame = nullptr;
  std::vector<LookaheadEntry> lookahead;  // following frames; capacity reserved at Init
  i32 pictures_left = 0;  // this one and those that follow, when the end of the stream is in sight
  i32 end_in_sight = 0;   // fewer than the look-ahead depth follow
  i32 lookahead_depth = 0;
  IntraRefreshWindow refresh;  // the band as it stood when the picture was fetched
  // The coding tools of this picture: a copy, so that a later change can't reach it.
  EncSettings settings;

  // Set by the encoding loop before coding starts.
  const PpsRecord* pps = nullptr;
  DpbPicture* picture = nullptr;
  MbRecord* mb_records = nullptr;
  i32 slice_count = 0;
  RefPicLists refs;
  WeightTables weights;
  i32 adaptive_ref_pic_marking_mode_flag = 0;
  MarkingCommand marking[34];
  i32 repeat_parameter_sets = 0;
  i32 emergency = 0;  // P and B pictures are coded as skips; also lifts the macroblock bit cap

  // Rate control and statistics.
  i32 qp = 0;
  i32 min_qp = 51, max_qp = 0;
  i64 qp_sum = 0;
  double average_qp = 0;  // over the picture's macroblocks, after writing
  double size_ratio = 1;
  i32 largest_slice_bits = 0;
  double densest_slice = 0;  // bits a macroblock, of the slice that has most; set with the line above
  i64 slice_bits = 0;
  i64 estimated_bits = 0, accounted_bits = 0, access_unit_bits = 0;
  i32 recode_count = 0, write_count = 0;
  i32 final_attempt = 0;
  i32 initial_removal_delay = 0, initial_removal_delay_offset = 0;
  i32 fullness_before = 0, fullness_after = 0;
  i32 filler_bytes = 0;
  std::vector<i8> aq_map;  // one QP a macroblock of a frame, raster order

  // Written by the header composer.
  u8 sps_written = 0, pps_written = 0;
  i32 pps_offset = 0;  // bytes from the start of the unit to the first picture parameter set
  u32 sei_mask = 0;    // settings/sei_bits.h: what the picture asked for
  TimingInfo timing;

  u64 start_stamp = 0;

  // Shared by the jobs of the picture.
  std::atomic<i32> slices_encoded{0};

  bool is_idr() const { return flags & kPicIdr; }
  bool is_reference() const { return flags & kPicReference; }
  bool is_field() const { return !(flags & kPicFrame); }
  bool is_bottom() const { return flags & kPicBottom; }
  bool opens_frame() const { return flags & (kPicFrame | kPicFirstField); }
};

// The coding resources of one picture in flight; pipeline/ owns them.
struct PictureEncodeSlot {
  EncFrameContext* context = nullptr;
  DpbPicture* picture = nullptr;
  MbRecord* mb_records = nullptr;
  BitWriter* header_writer = nullptr;  // scratch for one unit
  BitWriter* output_writer = nullptr;  // the access unit
  SliceEncoder* slices = nullptr;
  i32 slice_count = 0;
  i32 index = 0;
};

}  // namespace h264
