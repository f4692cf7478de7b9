// The filters across one edge (clauses 8.7.2.2 to 8.7.2.4), for any direction and sample width.
#pragma once

#include "runtime/types.h"

namespace h264 {

// Thresholds at sample scale. The edge stays as it is when alpha is 0.
struct EdgeThresholds {
  i32 alpha = 0, beta = 0;
  i32 tc0[5] = {-1};  // by strength, 1 to 3; strength 0 keeps its -1
};

// The offsets are FilterOffsetA and FilterOffsetB, twice what the slice header codes.
EdgeThresholds edge_thresholds(int average_qp, int offset_a, int offset_b, int bit_depth);

// A whole edge. `q0` is the first sample behind it; `across` leads over the edge, `along` to its next line;
// one of the two is 1. Each strength covers four lines, or `lines` (2 or 4); all of them are 4, or none is.
// Shallow samples may stand in a wide type.
template <class Pel>
struct EdgeFilters {
  void (*luma)(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], const EdgeThresholds& t,
               int bit_depth);
  void (*chroma)(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], int lines,
                 const EdgeThresholds& t, int bit_depth);
};

// Every tier gives the same samples. Wider vectors than those of SSE2 don't pay: an edge is too short.
template <class Pel>
const EdgeFilters<Pel>& edge_filters(SimdTier tier);
template <class Pel>
const EdgeFilters<Pel>& edge_filters_sse2();

// One line.
template <class Pel>
void filter_luma_line(Pel* q0, ptrdiff_t across, int strength, const EdgeThresholds& t, int bit_depth);
template <class Pel>
void filter_chroma_line(Pel* q0, ptrdiff_t across, int strength, const EdgeThresholds& t, int bit_depth);

}  // namespace h264
