/*
 * Filters the samples across block edges, one line at a time. edge_thresholds turns the mean
 * quantiser and the slice's offsets into limits; a line is changed only if its strength isn't 0
 * and its steps stay under those limits. Strength 4 takes the strong filter, lower ones a
 * correction bounded by tc0. The whole-edge functions repeat the line filters along an edge and
 * are handed out through edge_filters, while the line filters can also be called directly.
 */
#include "deblock/edge_filter.h"

#include <algorithm>
#include <cstdlib>

namespace h264 {
namespace {

// Table 8-16 for 8-bit samples, by indexA and indexB.
constexpr u8 kAlpha[52] = {0,  0,  0,  0,  0,  0,  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,  4,  4,
                           5,  6,  7,  8,  9,  10, 12,  13,  15,  17,  20,  22,  25,  28,  32,  36, 40, 45,
                           50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr u8 kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0, 2,  2,
                          2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9, 10, 10,
                          11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// Table 8-17, by indexA and strength - 1.
constexpr u8 kTc0[52][3] = {
    {0, 0, 0},   {0, 0, 0},    {0, 0, 0},    {0, 0, 0},   {0, 0, 0},  {0, 0, 0},  {0, 0, 0},   {0, 0, 0},
    {0, 0, 0},   {0, 0, 0},    {0, 0, 0},    {0, 0, 0},   {0, 0, 0},  {0, 0, 0},  {0, 0, 0},   {0, 0, 0},
    {0, 0, 0},   {0, 0, 1},    {0, 0, 1},    {0, 0, 1},   {0, 0, 1},  {0, 1, 1},  {0, 1, 1},   {1, 1, 1},
    {1, 1, 1},   {1, 1, 1},    {1, 1, 1},    {1, 1, 2},   {1, 1, 2},  {1, 1, 2},  {1, 1, 2},   {1, 2, 3},
    {1, 2, 3},   {2, 2, 3},    {2, 2, 4},    {2, 3, 4},   {2, 3, 4},  {3, 3, 5},  {3, 4, 6},   {3, 4, 6},
    {4, 5, 7},   {4, 5, 8},    {4, 6, 9},    {5, 7, 10},  {6, 8, 11}, {6, 8, 13}, {7, 10, 14}, {8, 11, 16},
    {9, 12, 18}, {10, 13, 20}, {11, 15, 23}, {13, 17, 25}};

// Whether the step across the edge looks like a coding artefact and not like picture content.
template <class Pel>
bool is_artefact(const Pel* q0, ptrdiff_t s, const EdgeThresholds& t) {
  // All three comparisons are strict, so an alpha or beta of 0 lets no line through.
  return std::abs(q0[-s] - q0[0]) < t.alpha && std::abs(q0[-2 * s] - q0[-s]) < t.beta &&
         std::abs(q0[s] - q0[0]) < t.beta;
}

// One side of a strong luma edge; `s` leads away from the edge, `other` is the other side's first sample.
template <class Pel>
void smooth_side(Pel* x, ptrdiff_t s, int other0, int other1, bool flat) {
  // Read before anything is written, because each result needs the old values. A flat side changes
  // three samples and reads a fourth, x[3 * s]; the other case changes only the first.
  const int x0 = x[0], x1 = x[s], x2 = x[2 * s];
  if (!flat) {
    x[0] = (2 * x1 + x0 + other1 + 2) >> 2;
    return;
  }
  x[0] = (x2 + 2 * x1 + 2 * x0 + 2 * other0 + other1 + 4) >> 3;
  x[s] = (x2 + x1 + x0 + other0 + 2) >> 2;
  x[2 * s] = (2 * x[3 * s] + 3 * x2 + x1 + x0 + other0 + 4) >> 3;
}

template <class Pel>
void strong_luma_line(Pel* q, ptrdiff_t s, const EdgeThresholds& t) {
  const int p0 = q[-s], p1 = q[-2 * s], q0 = q[0], q1 = q[s];
  // With an alpha of 25 the step across the edge must be below (25 >> 2) + 2 = 8 for the longer
  // smoothing.
  const bool small = std::abs(p0 - q0) < (t.alpha >> 2) + 2;
  const bool p_flat = small && std::abs(q[-3 * s] - p0) < t.beta;
  const bool q_flat = small && std::abs(q[2 * s] - q0) < t.beta;
  // The second call gets p0 and p1 as read above, since the first has already overwritten samples
  // on the p side.
  smooth_side(q - s, -s, q0, q1, p_flat);
  smooth_side(q, s, p0, p1, q_flat);
}

template <class Pel>
void move_first_samples(Pel* q, ptrdiff_t s, int tc, int maximum) {
  const int p0 = q[-s], q0 = q[0];
  // With 60, 60 before the edge and 68, 68 after it, the sum is 32 - 8 + 4 = 28 and delta is 3. If
  // tc is at least 3, the first samples become 63 and 65; a tc of 2 gives 62 and 66.
  const int delta = std::clamp((((q0 - p0) * 4) + (q[-2 * s] - q[s]) + 4) >> 3, -tc, tc);
  q[-s] = std::clamp(p0 + delta, 0, maximum);
  q[0] = std::clamp(q0 - delta, 0, maximum);
}

template <class Pel>
void normal_luma_line(Pel* q, ptrdiff_t s, int tc0, const EdgeThresholds& t, int maximum) {
  const int p0 = q[-s], p1 = q[-2 * s], p2 = q[-3 * s], q0 = q[0], q1 = q[s], q2 = q[2 * s];
  const bool p_flat = std::abs(p2 - p0) < t.beta, q_flat = std::abs(q2 - q0) < t.beta;
  const int middle = (p0 + q0 + 1) >> 1;
  // Must run before the second samples change, because it reads them from memory again. Each flat
  // side widens its limit by 1.
  move_first_samples(q, s, tc0 + p_flat + q_flat, maximum);
  // With p2 and p1 at 60 and a middle of 64, the correction is 2. The result moves from p1 towards
  // the mean of p2 and middle and not past it, so it needs no clipping to the sample range.
  if (p_flat) q[-2 * s] = p1 + std::clamp((p2 + middle - 2 * p1) >> 1, -tc0, tc0);
  if (q_flat) q[s] = q1 + std::clamp((q2 + middle - 2 * q1) >> 1, -tc0, tc0);
}

template <class Pel>
void luma_edge(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], const EdgeThresholds& t,
               int bit_depth) {
  for (int i = 0; i < 16; ++i) filter_luma_line(q0 + i * along, across, strength[i >> 2], t, bit_depth);
}

template <class Pel>
void chroma_edge(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], int lines,
                 const EdgeThresholds& t, int bit_depth) {
  // q0 runs on through all four pieces, so 2 or 4 lines a piece cover an edge of 8 or 16.
  for (int piece = 0; piece < 4; ++piece)
    for (int i = 0; i < lines; ++i, q0 += along)
      filter_chroma_line(q0, across, strength[piece], t, bit_depth);
}

}  // namespace

EdgeThresholds edge_thresholds(int average_qp, int offset_a, int offset_b, int bit_depth) {
  const int scale = bit_depth - 8;
  const int a = std::clamp(average_qp + offset_a, 0, 51), b = std::clamp(average_qp + offset_b, 0, 51);
  EdgeThresholds t;
  // A beta of 0 also clears alpha, so callers need to test only alpha to skip an edge. At
  // quantiser 30 without offsets alpha is 25 and beta 8; 10-bit samples scale them to 100 and 32.
  t.alpha = kBeta[b] ? kAlpha[a] << scale : 0;
  t.beta = kBeta[b] << scale;
  // Stored one place up, so that strengths 1 to 3 index it directly. Index 30 gives 1, 1 and 2
  // before scaling.
  for (int i = 0; i < 3; ++i) t.tc0[i + 1] = kTc0[a][i] << scale;
  return t;
}

template <class Pel>
void filter_luma_line(Pel* q0, ptrdiff_t across, int strength, const EdgeThresholds& t, int bit_depth) {
  if (!strength || !is_artefact(q0, across, t)) return;
  if (strength == 4)
    strong_luma_line(q0, across, t);
  else
    normal_luma_line(q0, across, t.tc0[strength], t, (1 << bit_depth) - 1);
}

template <class Pel>
void filter_chroma_line(Pel* q, ptrdiff_t s, int strength, const EdgeThresholds& t, int bit_depth) {
  if (!strength || !is_artefact(q, s, t)) return;
  // Chroma has no flatness test: the limit is always tc0 + 1, and only the first sample on each
  // side changes.
  if (strength < 4) return move_first_samples(q, s, t.tc0[strength] + 1, (1 << bit_depth) - 1);
  const int p0 = q[-s], p1 = q[-2 * s], q0 = q[0], q1 = q[s];
  // Uses the saved values, as the next line needs the old p1 and q0. With 60, 60 and 68, 68 the
  // first samples become 62 and 66.
  q[-s] = (2 * p1 + p0 + q1 + 2) >> 2;
  q[0] = (2 * q1 + q0 + p1 + 2) >> 2;
}

template <class Pel>
const EdgeFilters<Pel>& edge_filters(SimdTier tier) {
  // Static, so the returned reference stays valid. Every tier but Portable gets the SSE2 set.
  static constexpr EdgeFilters<Pel> kPortable = {luma_edge<Pel>, chroma_edge<Pel>};
  return tier == SimdTier::Portable ? kPortable : edge_filters_sse2<Pel>();
}

// The templates are defined in this source file, so both sample types must be instantiated here
// for other files to link to them.
template const EdgeFilters<u8>& edge_filters(SimdTier);
template const EdgeFilters<u16>& edge_filters(SimdTier);
template void filter_luma_line(u8*, ptrdiff_t, int, const EdgeThresholds&, int);
template void filter_luma_line(u16*, ptrdiff_t, int, const EdgeThresholds&, int);
template void filter_chroma_line(u8*, ptrdiff_t, int, const EdgeThresholds&, int);
template void filter_chroma_line(u16*, ptrdiff_t, int, const EdgeThresholds&, int);

}  // namespace h264
