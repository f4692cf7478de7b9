// Costs of motion vectors and the step patterns of the motion search.
#pragma once

#include <bit>

#include "runtime/host.h"
#include "runtime/types.h"
#include "settings/coding_context.h"
#include "syntax/bitstream/bit_writer.h"

namespace h264 {

// The weight of one bit against one unit of SAD.
int motion_lambda(int qp);

// Price of a reference index: half its weight in the search. The first reference is free.
inline int ref_bits(int ref_idx) {
  return ref_idx > 0 ? 2 * std::bit_width(static_cast<unsigned>(ref_idx)) - 1 : 0;
}

// Builds the whole record: cost rows, the coarse grid for the picture's width, and the step pattern 0..4.
// max_component bounds the coarse grid. Returns 0, or 2 when memory runs out.
int init_me_tables(MvCostTables& tables, const PlaneGeometry& luma, int max_component, int pattern,
                   CExtAllacator allocator);
void free_me_tables(MvCostTables& tables, CExtAllacator allocator);

// Installs pattern 0..4 and the small diamond for planes with this stride.
void select_search_pattern(MvCostTables& tables, int pattern, int stride);

}  // namespace h264
