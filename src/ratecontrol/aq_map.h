// Adaptive quantisation: one QP a macroblock from the picture's QP and the activity of the source.
#pragma once

#include "records/picture.h"
#include "runtime/thread_pool.h"

namespace h264 {

class CRcCalcQuant {
 public:
  // Reads the masking strengths. Returns 0; the pool isn't needed: one pass over the macroblocks is short.
  int Init(const CodingContext& coding, SharedThreadPool* pool);

  // Writes context.aq_map whole. Called before every coding of the picture.
  void ComputeQpMap(EncFrameContext& context, int qp) const;

 private:
  enum class Kind { Flat, Direct, Smoothed, Power };
  Kind kind_ = Kind::Flat;
  float strength_ = 0;
  const CodingContext* coding_ = nullptr;
};

}  // namespace h264
