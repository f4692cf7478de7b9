/*
 * Works out the factors for every QP_Y, intra and inter, whenever the scaling lists, the depth or
 * the chroma offsets change. build compares these with the key of the last call and runs fill only
 * on a difference.
 */
#include "reencode/mb/qp_tables.h"

#include <algorithm>
#include <cstring>

namespace h264 {
namespace {

// A list never holds a 0; the factors are divisors too.
i32 factor(int weight, int norm_adjust, int qp) { return std::max(weight, 1) * norm_adjust << qp / 6; }

}  // namespace

void QpTables::fill(QpFactors& factors, int inter, int qp) const {
  // At depth 10, QP 20 becomes 32: column 32 % 6 = 2 of the norm table, shifted left by 32 / 6 =
  // 5.
  const int luma_qp = qp + 6 * (key_.depth - 8);
  for (int i = 0; i < 64; ++i)
    factors.block8x8[i] = factor(key_.lists.w8x8[inter][i], norm_adjust8x8(luma_qp % 6, i), luma_qp);
  for (int plane = 0; plane < 3; ++plane) {
    // Lists 0 to 2 are intra Y, Cb and Cr, 3 to 5 the same for inter.
    const u8* weights = key_.lists.w4x4[3 * inter + plane];
    const int q = plane ? chroma_qp_with_depth(qp, key_.qp_offset[plane - 1], key_.depth) : luma_qp;
    for (int i = 0; i < 16; ++i) factors.block4x4[plane][i] = factor(weights[i], norm_adjust4x4(q % 6, i), q);
    factors.dc422[plane] = factor(weights[0], norm_adjust4x4((q + 3) % 6, 0), q + 3);
  }
}

void QpTables::build(const ScalingWeights& lists, int depth, int cb_qp_offset, int cr_qp_offset) {
  // memcmp would also compare padding, so the key must have none.
  static_assert(std::has_unique_object_representations_v<Key>);
  const Key key = {lists, depth, {cb_qp_offset, cr_qp_offset}};
  if (std::memcmp(&key, &key_, sizeof key) == 0) return;
  key_ = key;
  for (int inter = 0; inter < 2; ++inter)
    for (int qp = 0; qp <= kMaxQp; ++qp) fill(qp_tables_[inter][qp], inter, qp);
}

}  // namespace h264
