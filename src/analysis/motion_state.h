// The motion search's share of the macroblock context: what it keeps from call to call.
#pragma once

#include <algorithm>

#include "kernels/kernel_table.h"
#include "records/mb_record.h"
#include "runtime/types.h"

namespace h264 {

struct MvCostTables;
struct PlaneGeometry;

// Marks a candidate that may not be used; also the start value of every best motion cost.
inline constexpr i32 kMaxCost = (1 << 28) - 1;

// Costs are computed in 64 bits and never rise above it.
inline i32 capped(i64 cost) { return static_cast<i32>(std::min<i64>(cost, kMaxCost)); }

// Inclusive bounds of vector components, in full samples.
struct MvWindow {
  int min_x = 0, max_x = 0, min_y = 0, max_y = 0;
};

// One integer search. Vectors and positions in full luma samples.
struct MotionSearchContext {
  const MvCostTables* tables = nullptr;  // the instance's
  const PlaneGeometry* geom = nullptr;   // luma; set per slice

  // Per macroblock.
  int qp = 0;
  int field_shift = 0;  // 1: rows of the reference are two plane rows apart
  MvWindow window;

  // Per partition.
  int block_x = 0, block_y = 0;  // y in field lines for a field macroblock
  int block_w = 0, block_h = 0;
  int sad_index = 0;             // into KernelTable::best_offer
  const u8* cost_row = nullptr;  // centre of the row for the quantiser and the vector weight
  SearchScore score = {};        // its minima last through all references

  // Per reference.
  Mv predictor;
  int stop_threshold = 0;
  bool coarse = false;
  Mv* candidates = nullptr;  // entry 0 is the search's own
  int candidate_count = 0;
};

struct MotionCost {
  i32 distortion = kMaxCost;
  i32 rate = 0;
};

// What the search of one partition found in each list; in full samples until the sub-sample refinement.
struct MotionSearchResult {
  MotionEntry best[2];
  MotionCost cost[2];
};

// The lowest SAD that the 16x16 search saw for one partition, and the reference it lies in.
struct PartitionRecord {
  MotionEntry motion;
  u16 sad = 0xffff;
};

// Indexed by list, then by partition. The motion of a 16x16 record is the key of the list's shared
// half-sample planes.
struct PartitionRecords {
  PartitionRecord p16x16[2];
  PartitionRecord p16x8[2][2];
  PartitionRecord p8x16[2][2];
  PartitionRecord p8x8[2][4];
};

inline constexpr int kMaxSearchStarts = 8;
inline constexpr int kSearchSlots = 4;  // references from the fourth on share the last slot

}  // namespace h264
