// What a level is multiplied with at each quantiser: LevelScale of clause 8.5.9 x 2^(qP / 6), in raster
// order.
#pragma once

#include "records/rate.h"
#include "transform/quant_tables.h"

namespace h264 {

// Of one QP_Y; those of chroma belong to the chroma QP that follows from it.
struct alignas(32) QpFactors {
  i32 block8x8[64];
  i32 block4x4[3][16];  // Y, Cb, Cr
  i32 dc422[3];         // of Cb and Cr: the DC factor at the chroma QP + 3
};

class QpTables {
 public:
  // Does nothing when the tables are already those for these values.
  void build(const ScalingWeights& lists, int depth, int cb_qp_offset, int cr_qp_offset);

  // By QP_Y.
  const QpFactors* of(bool intra) const { return qp_tables_[!intra]; }

 private:
  struct Key {
    ScalingWeights lists;
    i32 depth, qp_offset[2];
  };
  void fill(QpFactors& factors, int inter, int qp) const;

  Key key_ = {};
  QpFactors qp_tables_[2][kMaxQp + 1];
};

}  // namespace h264
