// How well each macroblock of a source picture hides coding noise, and how much grain the picture carries:
// both steer the quantiser.
#pragma once

#include "pipeline/inque/queue_config.h"
#include "records/source_frame.h"
#include "runtime/thread_pool.h"

namespace h264 {

// What one row of macroblocks adds to a picture.
struct alignas(64) MaskingRowSums {
  u32 activity = 0;
  u32 energy[64] = {};  // squares of the 8x8 coefficients, raster order
};

// For the host thread; works on all the pool's threads.
class CMasking {
 public:
  explicit CMasking(CExtAllacator allocator) : allocator_(allocator) {}

  // Returns 0 or 2. The configuration and the pool must outlive the object.
  int Init(const SourceQueueConfig& config, SharedThreadPool* pool);
  // Fills the picture's activity, its mean and the grain estimate. Nothing to do without masking and grain.
  void ComputeRows(SourcePicture& picture);

 private:
  // Luma, contrast and complexity: the share of each in a macroblock's value, and whether it counts inverted.
  struct Term {
    float weight = 0;
    bool inverted = false;
  };

  template <class Pel>
  void ComputeRow(SourcePicture& picture, int row, int columns);
  i32 EstimateGrain(int rows) const;

  const CExtAllacator allocator_;
  const SourceQueueConfig* config_ = nullptr;
  SharedThreadPool* pool_ = nullptr;
  int threads_ = 1;
  Term luma_, contrast_, complexity_;
  bool masks_ = false;
  AlignedBuffer<MaskingRowSums> sums_;
};

}  // namespace h264
