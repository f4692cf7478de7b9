// Random macroblocks of every kind that H.264 has, as the import would leave them, and their way through the
// macroblock layer into a stream:
//
//   const RandomRecords records(shape, seed);
//   const Recoded out = recode(records, {.cabac = true});
//   EXPECT_EQ(difference(referee::decode_plainly(out.stream), out.rec), "");
#pragma once

#include <vector>

#include "reencode/mb/records.h"
#include "referee/referee.h"

namespace h264 {

enum class Interlace { None, Fields, Mbaff, Mixed };  // Mixed: MBAFF frames and field pairs by chance

enum class DirectBlocks {
  // Spatial, where the co-located picture is intra: the records hold the motion that a decoder derives.
  Known,
  // The stream is legal, but neither the records' motion nor the reconstructions are those of a decoder.
  AnySpatial,
  AnyTemporal,
};

struct RecordShape {
  Interlace interlace = Interlace::None;
  int chroma_format_idc = 1;
  int bit_depth = 8;
  bool high_profile = true;  // else Main: no 8x8 transform
  bool scaling_lists = false;
  bool constrained_intra = false;
  bool direct_8x8_inference = true;  // interlaced sequences must have it
  int weighted_bipred_idc = 0;       // 1 also weights P slices
  bool long_term = false;            // the first picture; not with fields
  bool any_marking = false;    // and with spatial direct prediction any list modification; not with Known
  bool order_cycle = false;    // pic_order_cnt_type 1
  bool all_references = true;  // else every second B frame is none
  DirectBlocks direct = DirectBlocks::Known;
  int max_qp = 51;
  bool full_lists = false;    // else their lengths are by chance
  int slice_length = 0;       // macroblocks, or pairs of them; 0: by chance
  int frames = 9;             // 1 + a multiple of 4, up to 17
  int width = 5, height = 4;  // macroblocks
};

// A frame or a field.
struct RecordPicture {
  int frame = 0;  // in display order
  OrderCounts counts;
  std::vector<ReencodeSliceHeader> slices;
  std::vector<ReencodeMbRecord> mbs;
};

// Not to be copied: the headers point to the parameter sets.
struct RandomRecords {
  RandomRecords(const RecordShape& shape, unsigned seed);
  RandomRecords(const RandomRecords&) = delete;

  RecordShape shape;
  SpsValues sps{};
  PpsRecord pps{};
  ScalingWeights scaling;
  std::vector<RecordPicture> pictures;  // in coding order
};

struct RecodeOptions {
  bool cabac = false;
  int increase = 0;    // the first and the largest one; 0 keeps the quantisers
  i64 bit_budget = 0;  // of each picture
  int error_threshold = 128;
  SimdTier tier = SimdTier::Sse2;
  int fallback_drift = 0;  // the fallback picture is all 0, but for so many 1s at the start of its `dec`
};

struct Recoded {
  bool taken = true;  // by the layer, all of it
  referee::Bytes stream;
  // Frames in display order, as in referee::Video; empty for those that are no references.
  std::vector<referee::Bytes> dec, rec;
  int increase_sum = 0;  // over all macroblocks
};

Recoded recode(const RandomRecords& records, const RecodeOptions& options);

// Empty when the video shows these frames, as far as they are there.
std::string difference(const referee::Video& video, const std::vector<referee::Bytes>& frames);

}  // namespace h264
