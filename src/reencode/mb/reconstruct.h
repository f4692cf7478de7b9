// A macroblock's samples from its prediction and its levels, and how far two sets of them are apart.
#pragma once

#include "reencode/mb/intra.h"
#include "reencode/mb/residual.h"

namespace h264 {

// One side's prediction. The luma of Intra 4x4 and Intra 8x8 can't be known ahead, for each block is
// predicted from those before it: there the samples round the macroblock stand for it.
template <class Pel>
struct MbPrediction {
  const MbSamples<Pel>& samples;
  const EdgeSamples<Pel>* luma_edge;  // else null
};

template <class Pel>
struct MbReconstructor {
  const SampleTools<Pel>& tools;
  const LevelFormat& format;
  const MbRecord& mb;
  IntraNeighbours have;  // of an intra macroblock

  void reconstruct(MbSamples<Pel>& out, const MbPrediction<Pel>& prediction, const Residual& residual) const;

  // Adds the levels of an area. coded: a bit for each of its four slots that may hold a value.
  void add_area(MbSamples<Pel>& out, int plane, int area, const i16* levels, u32 coded, int qp) const;

  // Predicts the blocks of Intra 4x4 or Intra 8x8 one by one, and calls finish(offset in `luma`, slot) for
  // each to add its residual. Stops when that returns false, and says so.
  template <class Finish>
  bool each_predicted_block(Pel* luma, const EdgeSamples<Pel>& samples, Finish finish) const {
    const IntraPredictor<Pel> predictor = {tools, have};
    const MbEdge<Pel> edge = samples.edge();
    for (int slot = 0; slot < 16; slot += format.transform_8x8 ? 4 : 1) {
      const int block = block_in_slot(0, slot), x = block % 4, y = block / 4, mode = mb.intra_modes[block][0];
      if (format.transform_8x8)
        predictor.template predict_block<8>(luma, edge, x / 2, y / 2, mode);
      else
        predictor.template predict_block<4>(luma, edge, x, y, mode);
      if (!finish(64 * y + 4 * x, slot)) return false;
    }
    return true;
  }

  // Sums of absolute differences, weighted by plane.
  i32 distance(const MbSamples<Pel>& a, const MbSamples<Pel>& b) const;
  i32 area_distance(const MbSamples<Pel>& a, const MbSamples<Pel>& b, int plane, int area) const;
};

}  // namespace h264
