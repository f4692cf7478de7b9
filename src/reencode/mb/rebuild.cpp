/*
 * Predicts a macroblock from both reconstructions, adds the levels of each side and stores the
 * results in the picture. `dec` follows the input's levels and `rec` the output's, so their
 * difference is the drift that the search weighs when it looks for better levels. Later
 * macroblocks predict from the stored samples, so macroblocks have to be rebuilt in coding order.
 * PCM macroblocks skip all this and store the same samples on both sides.
 */
#include "reencode/mb/rebuild.h"

#include "reencode/mb/inter.h"
#include "reencode/mb/search.h"

namespace h264 {
namespace {

template <class Pel>
class Rebuilder {
 public:
  // mb_ reads rec_, so rec_ has to be declared before it. Inter macroblocks need no neighbours and
  // get an empty set.
  Rebuilder(const SampleTools<Pel>& tools, const RebuildTask& task)
      : tools_(tools),
        task_(task),
        rec_(*task.around.cur_rec),
        mb_{tools, task.format, rec_,
            rec_.flags & kMbIntra ? intra_neighbours(task.around) : IntraNeighbours{}} {}

  void store_pcm() {
    const int max_sample = (1 << tools_.depth) - 1;  // the writer sends no other bits
    MbSamples<Pel> samples;
    for (int plane = 0; plane < 3; ++plane)
      for (int i = 0; i < 16 * task_.format.blocks(plane); ++i)
        samples.plane(plane)[i] = static_cast<Pel>(task_.in.plane(plane)[i] & max_sample);
    store(samples, samples);
  }

  Residual rebuild(const Residual& input, Residual output, MbLevels& spare) {
    predict();
    // Where nothing has drifted, the work is done once.
    const bool alike = output.levels == input.levels && !output.empty() && predictions_alike();
    // Rebuilt in place, which destroys the prediction of this side; predictions_alike has to run
    // before.
    MbSamples<Pel>& dec = predicted_[kDec];
    mb_.reconstruct(dec, prediction(kDec), input);
    // `rec` gets a buffer of its own, because the search starts again from the untouched
    // prediction in predicted_[kRec].
    MbSamples<Pel> rebuilt;
    const MbSamples<Pel>* rec = alike ? &dec : &predicted_[kRec];
    // Without levels the prediction is already the result, except for Intra 4x4 and 8x8, whose
    // luma is only predicted during reconstruct.
    if (!alike && (!output.empty() || by_blocks())) {
      mb_.reconstruct(rebuilt, prediction(kRec), output);
      rec = &rebuilt;
    }
    if (task_.may_search) {
      // `alike` means equal samples, so the drift is 0 without measuring it.
      output = search(input, dec, alike ? 0 : mb_.distance(dec, *rec), spare, rebuilt);
      // Levels other than the input's come from the search, and their samples are in `rebuilt`.
      if (output.levels != input.levels) rec = &rebuilt;
    }
    store(dec, *rec);
    return output;
  }

 private:
  bool by_blocks() const { return rec_.flags & kMbIntraNxN; }
  MbPrediction<Pel> prediction(Side side) const {
    return {predicted_[side], by_blocks() ? &luma_edge_[side] : nullptr};
  }
  PlaneLines<Pel> lines_of(int plane) const {
    return {task_.picture.view->plane[plane], task_.place.structure};
  }

  // Inter fills both sides in one call. Intra runs once per side, as each has its own neighbouring
  // samples in the picture.
  void predict() {
    if (!(rec_.flags & kMbIntra))
      return predict_inter(tools_, rec_, task_.place,
                           MbReferences(task_.picture, task_.slice, task_.place.structure), predicted_);
    for (Side side : {kDec, kRec}) predict_intra(side);
  }

  void predict_intra(Side side) {
    const IntraPredictor<Pel> predictor = {tools_, mb_.have};
    const auto edge_of = [&](int plane) {
      const PlaneLines<Pel> lines = lines_of(plane);
      return predictor.gather(mb_origin(lines, tools_, task_.place, plane, side), lines.stride, plane);
    };
    // Kept beyond this call: predictions_alike compares it, and block by block prediction starts
    // from it.
    luma_edge_[side] = edge_of(0);
    if (!by_blocks())
      predictor.predict_16x16(predicted_[side].luma, luma_edge_[side], task_.in.intra_modes[0]);
    for (int plane = 1; plane < 3; ++plane)
      predictor.predict_chroma(predicted_[side].plane(plane), edge_of(plane), rec_.chroma_pred);
  }

  bool predictions_alike() const {
    // Their luma isn't predicted yet, so the edges stand in for it: equal edges and equal levels
    // give equal blocks, one after the other. The loop below then starts at plane 1.
    if (by_blocks() && luma_edge_[kDec] != luma_edge_[kRec]) return false;
    for (int plane = by_blocks(); plane < 3; ++plane) {
      const Pel* dec = predicted_[kDec].plane(plane);
      if (!std::equal(dec, dec + 16 * task_.format.blocks(plane), predicted_[kRec].plane(plane)))
        return false;
    }
    return true;
  }

  Residual search(const Residual& input, const MbSamples<Pel>& dec, i32 drift, MbLevels& levels,
                  MbSamples<Pel>& rec) const {
    const i32 limit = search_limit(task_.slice.steering.error_threshold, rec_.flags & kMbIntra);
    // Returning `input` tells rebuild that nothing new was found and that `rebuilt` isn't to be
    // taken from here.
    if (!needs_search(input, task_.target_qp, drift, limit)) return input;
    return search_levels<Pel>({mb_, prediction(kRec), dec, task_.target_qp, drift, limit}, input, levels,
                              rec);
  }

  void store(const MbSamples<Pel>& dec, const MbSamples<Pel>& rec) const {
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneLines<Pel> lines = lines_of(plane);
      const int width = dec.stride(plane);
      // Both sides are written even when they are equal, since later macroblocks and pictures read
      // each on its own. The copy function is picked by width: 16 / 8 = 2 for luma.
      for (Side side : {kDec, kRec})
        tools_.blocks.copy_h[width / 8](mb_origin(lines, tools_, task_.place, plane, side),
                                        (side == kDec ? dec : rec).plane(plane), lines.stride, width,
                                        tools_.height(plane));
    }
  }

  const SampleTools<Pel>& tools_;
  const RebuildTask& task_;
  const MbRecord& rec_;
  const MbReconstructor<Pel> mb_;
  // After reconstruct, the entry of kDec holds finished samples and no longer the prediction.
  MbSamples<Pel> predicted_[2];  // by Side
  // Set for intra macroblocks only.
  EdgeSamples<Pel> luma_edge_[2];
};

}  // namespace

template <class Pel>
Residual rebuild_mb(const SampleTools<Pel>& tools, const RebuildTask& task, const Residual& input,
                    const Residual& output, MbLevels& spare) {
  Rebuilder<Pel> rebuilder(tools, task);
  // PCM has no prediction and no residual, so its samples can't drift and `input` is returned as
  // it came.
  if (task.in.mb_kind != kKindPcm) return rebuilder.rebuild(input, output, spare);
  rebuilder.store_pcm();
  return input;
}

template Residual rebuild_mb(const SampleTools<u8>&, const RebuildTask&, const Residual&, const Residual&,
                             MbLevels&);
template Residual rebuild_mb(const SampleTools<u16>&, const RebuildTask&, const Residual&, const Residual&,
                             MbLevels&);

}  // namespace h264
