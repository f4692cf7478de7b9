// Estimates for one macroblock of the look-ahead: its best motion, and what it costs as an intra macroblock.
#pragma once

#include "pipeline/inque/queue_config.h"
#include "records/mb_record.h"
#include "runtime/host.h"

namespace h264 {

// Costs of one macroblock over all analyses of its picture; the lowest so far. 0xffff: none yet.
struct MbAnalysisCost {
  u16 best = 0xffff;           // against a reference itself
  u16 weighted_best = 0xffff;  // against its weighted copy
  u16 intra = 0xffff;
};

// Costs of vectors, and the step patterns.
struct SearchTables {
  AlignedBuffer<u8> costs;
  const u8* cost = nullptr;  // centre: by the difference of a component in samples
  MvCostTables patterns;     // only the points are filled

  [[nodiscard]] bool Init(int mode, CExtAllacator allocator);
};

// Where a vector may lead, both ends included. Vectors count samples of the grid that is analysed.
struct SearchWindow {
  int min_x, max_x, min_y, max_y;

  Mv clamp(Mv v) const;
  bool inside(int x, int y, int margin) const {
    return x >= min_x + margin && x <= max_x - margin && y >= min_y + margin && y <= max_y - margin;
  }
};

// One macroblock: column and row in the analysed grid, whose lines are 1 << line_shift plane lines apart.
struct SearchBlock {
  int column, row, line_shift;
};

SearchWindow search_window(const PlaneGeometry& luma, int range, const SearchBlock& block);

// The vectors of neighbouring macroblocks; zero where there is none.
struct SearchNeighbours {
  Mv left, above, above_left;
};

// Searches the packed macroblock in a reference. Returns its cost, at least 1.
template <class Pel>
int search_mb_motion(const SearchTables& tables, const KernelTable<Pel>& kernels, const PlaneGeometry& luma,
                     const SearchBlock& block, const SearchWindow& window, const SearchNeighbours& neighbours,
                     const Pel* mb, const Pel* reference, Mv& vector);

// Cost of a macroblock as intra, predicted from the source itself. `source`: its first sample in the plane.
template <class Pel>
int intra_only_mb_cost(const KernelTable<Pel>& kernels, int column, int row, const Pel* source, int stride,
                       int mid_value, const u16* weights);

// How busy each macroblock is next to the mean cost: 0.3 to 2.8, or 1 everywhere in an even picture.
void intra_only_mb_weights(const MbAnalysisCost* costs, int count, int mean, double* weights);

}  // namespace h264
