// The look-ahead: what a picture costs on its own and against a reference, before it is coded. It reads every
// second line only, except for intra-only coding.
#pragma once

#include "pipeline/inque/block_estimators.h"
#include "pipeline/inque/src_frame.h"
#include "runtime/wavefront.h"

namespace h264 {

// Sums over a picture that stand for "no reference".
inline constexpr i32 kNoReferenceCost = 0x0fffffff;

// What one row of macroblocks adds to a picture.
struct alignas(64) AnalysisRowSums {
  i64 intra = 0, best = 0, weighted_best = 0, cost = 0, weighted_cost = 0;
  i32 intra_mbs = 0, static_mbs = 0;
};

// For the host thread; works on all the pool's threads.
class avc_frame_analysis_c {
 public:
  explicit avc_frame_analysis_c(CExtAllacator allocator) : allocator_(allocator) {}

  // Returns 0 or 2. The configuration and the pool must outlive the analyser.
  int Init(const SourceQueueConfig& config, SharedThreadPool* pool);

  // Measures the frame against a reference, or alone, and adds to the sums of its picture. Returns the kind
  // that follows: Normal; Fade when a weighted reference fits better; Flash when intra coding looks cheaper.
  FrameKind AnalyseFrame(src_frame_c& frame, const src_frame_c* reference, bool weighting);

 private:
  // One analysis: planes as the rows read them.
  struct Job {
    src_frame_c* frame;
    const void* reference;       // null: none
    const void* weighted;        // the same as `reference` without a weighted copy
    AlignedBuffer<Mv>* vectors;  // plain, weighted
    bool measure_intra;          // else the costs of an earlier analysis hold
  };

  template <class Pel>
  FrameKind Analyse(src_frame_c& frame, const src_frame_c* reference, bool weighting);
  template <class Pel>
  void MeasureLuma(SourcePicture& picture);
  template <class Pel>
  const Pel* BuildWeightedReference(const SourcePicture& picture, const SourcePicture& reference);
  template <class Pel>
  void AnalysePiece(const Job& job, const Wavefront::Piece& piece);
  template <class Pel>
  void AnalyseIntraRow(const Job& job, int row);

  const CExtAllacator allocator_;
  const SourceQueueConfig* config_ = nullptr;
  SharedThreadPool* pool_ = nullptr;
  int threads_ = 1;
  int line_shift_ = 1;
  int rows_ = 0;
  SearchTables search_;
  Wavefront wavefront_;
  AlignedBuffer<AnalysisRowSums> sums_;  // by row
  AlignedBuffer<u8> weighted_reference_;
};

}  // namespace h264
