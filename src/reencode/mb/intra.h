// Intra prediction with the input's modes, from the samples of a picture that isn't filtered yet
// (clause 8.3). A neighbour that is missing counts as the mid value.
#pragma once

#include "analysis/intra_edges.h"
#include "reencode/mb/samples.h"

namespace h264 {

// The samples round one plane of a macroblock.
template <class Pel>
struct EdgeSamples {
  Pel top[24], left[16], corner;

  MbEdge<Pel> edge() const {
    MbEdge<Pel> out = {top, {}, corner};
    std::copy_n(left, 16, out.left);
    return out;
  }
  friend bool operator==(const EdgeSamples&, const EdgeSamples&) = default;
};

template <class Pel>
struct IntraPredictor {
  const SampleTools<Pel>& tools;
  IntraNeighbours have;

  // first: the macroblock's first sample in a plane.
  EdgeSamples<Pel> gather(const Pel* first, int stride, int plane) const;

  void predict_16x16(Pel* luma, const EdgeSamples<Pel>& edge, int mode) const;
  void predict_chroma(Pel* chroma, const EdgeSamples<Pel>& edge, int mode) const;
  // The block of Size x Size samples at (x, y), counted in such blocks. `luma` holds the blocks before it.
  template <int Size>
  void predict_block(Pel* luma, const MbEdge<Pel>& edge, int x, int y, int mode) const;
};

}  // namespace h264
