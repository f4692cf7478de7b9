/*
 * Deblocks a picture sample line by sample line, as a plain model of the filter. plain_deblock
 * walks the planes and, in each, the macroblocks by address; macroblock finds the edges and calls
 * line for each sample position along them. line uses place to find the macroblock and block on
 * both sides, derives strength and thresholds from their records, and changes the samples in
 * place. Later edges read what earlier ones wrote, so the order of edges and addresses is part of
 * the result.
 */
#include "deblock/plain_filter_support.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Tables 8-16 and 8-17 from index 16 on; every entry below is 0.
constexpr int kAlpha[] = {4,  4,  5,  6,  7,  8,  9,  10, 12,  13,  15,  17,  20,  22,  25,  28,  32,  36,
                          40, 45, 50, 56, 63, 71, 80, 90, 101, 113, 127, 144, 162, 182, 203, 226, 255, 255};
constexpr int kBeta[] = {2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  6,  6,  7,  7,  8,  8,  9,  9,
                         10, 10, 11, 11, 12, 12, 13, 13, 14, 14, 15, 15, 16, 16, 17, 17, 18, 18};
// The first index is the strength less one, so only strengths 1 to 3 have a row.
constexpr int kTc0[3][36] = {{0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1,  1,  2,
                              2, 2, 2, 3, 3, 3, 4, 4, 4, 5, 6, 6, 7, 8, 9, 10, 11, 13},
                             {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1,  1,  1,  2,  2,  2,
                              2, 3, 3, 3, 4, 4, 5, 5, 6, 7, 8, 8, 10, 11, 12, 13, 15, 17},
                             {0, 1, 1, 1, 1, 1, 1, 1, 1, 1,  1,  2,  2,  2,  2,  3,  3,  3,
                              4, 4, 4, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 23, 25}};

bool is_intra(const MbRecord& mb) { return mb.flags & kMbIntra; }
bool is_field(const MbRecord& mb) { return mb.flags & kMbField; }

class PlainFilter {
 public:
  PlainFilter(const DeblockPicture& picture, PlainPlane* planes) : pic_(picture), planes_(planes) {}

  // With mbaff, two successive addresses form a pair: a field macroblock starts at row 0 or 1 of
  // the pair and takes every second row, while a frame macroblock starts at row 0 or h and takes
  // successive rows.
  void macroblock(int address, int plane) {
    const MbRecord& mb = pic_.mbs[address];
    const int w = width(plane), h = height(plane);
    const int pair = pic_.mbaff ? address / 2 : address;
    const int x0 = pair % pic_.mb_width * w;
    int y0 = pair / pic_.mb_width * h, step = 1;
    bool two_fields = false;  // a frame macroblock below a field pair
    if (pic_.mbaff) {
      y0 *= 2;
      step = is_field(mb) ? 2 : 1;
      if (address & 1) y0 += is_field(mb) ? 1 : h;
      two_fields = !is_field(mb) && !(address & 1) && y0 > 0 && is_field(*place(plane, x0, y0 - 1).mb);
    }
    // In luma, an 8x8 transform leaves only the edges at multiples of 8.
    const auto has_edge = [&](int e) { return plane || !(mb.flags & kMbTransform8x8) || e % 8 == 0; };

    // Vertical edges come before horizontal ones, which then read the samples changed here. At x0
    // = 0 the loop starts at 4, as nothing lies left of the picture.
    for (int e = x0 ? 0 : 4; e < w; e += 4)
      for (int y = 0; has_edge(e) && y < h; ++y) line(plane, x0 + e, y0 + y * step, 1, 0, e == 0);
    for (int x = x0; x < x0 + w; ++x) {
      // The top edge is filtered once for each field above. With y0 = 32, the first call pairs
      // rows 32, 34, ... with 30, 28, ..., and the second pairs rows 33, 35, ... with 31, 29, ...
      if (two_fields) {
        line(plane, x, y0, 0, 2, true);
        line(plane, x, y0 + 1, 0, 2, true);
      } else if (y0 >= step) {
        // The bottom field macroblock of the first pair has y0 = 1 and step 2, so its upper
        // neighbour would lie outside the picture.
        line(plane, x, y0, 0, step, true);
      }
    }
    for (int e = 4; e < h; e += 4)
      for (int x = x0; has_edge(e) && x < x0 + w; ++x) line(plane, x, y0 + e * step, 0, step, false);
  }

 private:
  // The macroblock that holds a sample, and the 4x4 luma block at the sample's place in it.
  struct Place {
    const MbRecord* mb;
    int column, row;
  };

  int width(int plane) const { return plane && pic_.chroma_format != 3 ? 8 : 16; }
  int height(int plane) const { return plane && pic_.chroma_format == 1 ? 8 : 16; }

  // Scales the position to a 4x4 grid, so chroma finds the matching luma block: in a plane 8
  // samples wide, x = 13 is sample 5 of macroblock column 1 and gives block column 5 * 4 / 8 = 2.
  Place place(int plane, int x, int y) const {
    const int w = width(plane), h = height(plane), column = x % w * 4 / w;
    if (!pic_.mbaff) return {pic_.mbs + y / h * pic_.mb_width + x / w, column, y % h * 4 / h};
    const MbRecord* pair = pic_.mbs + 2 * (y / (2 * h) * pic_.mb_width + x / w);
    const int line = y % (2 * h);
    if (is_field(*pair)) return {pair + line % 2, column, line / 2 * 4 / h};
    return {pair + line / h, column, line % h * 4 / h};
  }

  struct Vector {
    u32 picture;
    Mv mv;
  };
  // Returns one entry for each list in use. The reference belongs to an 8x8 quarter, but the
  // vector comes from the 4x4 block when the macroblock has fine vectors.
  std::vector<Vector> vectors(const Place& at) const {
    std::vector<Vector> found;
    for (int list = 0; list < 2; ++list) {
      const MotionEntry& e = at.mb->motion[4 * list + at.row / 2 * 2 + at.column / 2];
      const Mv mv = at.mb->fine ? at.mb->fine->mv[list][4 * at.row + at.column] : e.mv;
      if (e.ref_idx >= 0)
        found.push_back({pic_.slice_of(*at.mb).reference(at.mb->list_set, list, e.ref_idx), mv});
    }
    return found;
  }

  bool motion_differs(const Place& p, const Place& q) const {
    const std::vector<Vector> a = vectors(p), b = vectors(q);
    // Multisets ignore which list names a picture but count one that is used twice. Once they are
    // equal, a and b also have the same size.
    std::multiset<u32> a_pictures, b_pictures;
    for (const Vector& v : a) a_pictures.insert(v.picture);
    for (const Vector& v : b) b_pictures.insert(v.picture);
    if (a_pictures != b_pictures) return true;
    // Four quarter samples of a frame are two of a field in height.
    const int high = is_field(*q.mb) ? 2 : 4;
    const auto far = [&](const Vector& v, const Vector& u) {
      return std::abs(v.mv.x - u.mv.x) >= 4 || std::abs(v.mv.y - u.mv.y) >= high;
    };
    if (a.size() == 1) return far(a[0], b[0]);
    const bool straight = far(a[0], b[0]) || far(a[1], b[1]), crossed = far(a[0], b[1]) || far(a[1], b[0]);
    // With one picture used twice, either pairing of the vectors may match, so both must fail.
    // With two pictures, only vectors into the same picture are compared.
    if (a[0].picture == a[1].picture) return straight && crossed;
    return a[0].picture == b[0].picture ? straight : crossed;
  }

  int strength(const Place& p, const Place& q, bool vertical, bool mb_edge) const {
    const bool fields = is_field(*p.mb) || is_field(*q.mb);
    const bool mixed = is_field(*p.mb) != is_field(*q.mb);
    // Strength 4 needs a macroblock edge; a horizontal one with a field macroblock on either side
    // gets 3.
    if (is_intra(*p.mb) || is_intra(*q.mb)) return mb_edge && (vertical || !fields) ? 4 : 3;
    // Bit 0 is skipped: the block at row 2, column 3 has bit 1 + 8 + 3 = 12.
    const auto coded = [](const Place& at) { return at.mb->luma_cbf >> (1 + 4 * at.row + at.column) & 1; };
    if (coded(p) || coded(q)) return 2;
    // mixed is tested first, so motion_differs gets two field or two frame macroblocks and can
    // take its vertical limit from q alone.
    return mixed || motion_differs(p, q);
  }

  int quantiser(const MbRecord& mb, int plane) const {
    const int luma = mb.flags & kMbPcm ? 0 : mb.qp_y;
    if (!plane) return luma;
    // Above 8 bits the index may be negative, down to -12 at 10 bits; such values bypass the
    // table.
    const int index = std::clamp(luma + pic_.chroma_qp_offset[plane - 1], -6 * (pic_.bit_depth - 8), 51);
    return index < 0 ? index : ChromaQpTable[index];
  }

  // The line through q0 = (x, y) that crosses an edge; (dx, dy) leads from p to q.
  void line(int plane, int x, int y, int dx, int dy, bool mb_edge) {
    const Place p_at = place(plane, x - dx, y - dy), q_at = place(plane, x, y);
    const DeblockSlice& slice = pic_.slice_of(*q_at.mb);
    if (slice.mode == kFilterNothing) return;
    if (slice.mode == kFilterWithinSlices && p_at.mb->slice != q_at.mb->slice) return;
    const int bs = strength(p_at, q_at, dx, mb_edge);
    const int average = (quantiser(*p_at.mb, plane) + quantiser(*q_at.mb, plane) + 1) >> 1;
    // The tables start at index 16, hence the subtraction. An average of 20 with an offset of -6
    // gives -2, and the line stays unfiltered.
    const int a = std::clamp(average + slice.filter_offset_a, 0, 51) - 16;
    const int b = std::clamp(average + slice.filter_offset_b, 0, 51) - 16;
    if (bs == 0 || a < 0 || b < 0) return;
    const int scale = 1 << (pic_.bit_depth - 8), alpha = kAlpha[a] * scale, beta = kBeta[b] * scale;

    int* p[4] = {};
    int* q[4] = {};
    // Chroma leaves p[2], p[3], q[2] and q[3] null, so each use of them below depends on plane
    // being 0.
    const int reach = plane ? 2 : 4;
    for (int i = 0; i < reach; ++i) {
      p[i] = &planes_[plane].at(x - (i + 1) * dx, y - (i + 1) * dy);
      q[i] = &planes_[plane].at(x + i * dx, y + i * dy);
    }
    // These copies keep the unfiltered values, which the formulas need after the first samples
    // have been overwritten.
    const int p0 = *p[0], p1 = *p[1], q0 = *q[0], q1 = *q[1];
    if (std::abs(p0 - q0) >= alpha || std::abs(p1 - p0) >= beta || std::abs(q1 - q0) >= beta) return;
    const int p2 = plane ? 0 : *p[2], q2 = plane ? 0 : *q[2];
    const bool ap = !plane && std::abs(p2 - p0) < beta, aq = !plane && std::abs(q2 - q0) < beta;

    if (bs == 4) {
      const bool small = std::abs(p0 - q0) < (alpha >> 2) + 2;
      if (ap && small) {
        *p[0] = (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3;
        *p[1] = (p2 + p1 + p0 + q0 + 2) >> 2;
        *p[2] = (2 * *p[3] + 3 * p2 + p1 + p0 + q0 + 4) >> 3;
      } else {
        *p[0] = (2 * p1 + p0 + q1 + 2) >> 2;
      }
      if (aq && small) {
        *q[0] = (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3;
        *q[1] = (p0 + q0 + q1 + q2 + 2) >> 2;
        *q[2] = (2 * *q[3] + 3 * q2 + q1 + q0 + p0 + 4) >> 3;
      } else {
        *q[0] = (2 * q1 + q0 + p1 + 2) >> 2;
      }
      return;
    }
    const int tc0 = kTc0[bs - 1][a] * scale, tc = plane ? tc0 + 1 : tc0 + ap + aq;
    // With p1, p0, q0, q1 = 58, 60, 70, 72 the sum is 40 - 14 + 4 = 30, so delta is 3. If tc is 2,
    // p0 becomes 62 and q0 becomes 68.
    const int delta = std::clamp((((q0 - p0) << 2) + (p1 - q1) + 4) >> 3, -tc, tc);
    const int maximum = (1 << pic_.bit_depth) - 1;
    *p[0] = std::clamp(p0 + delta, 0, maximum);
    *q[0] = std::clamp(q0 - delta, 0, maximum);
    if (ap) *p[1] = p1 + std::clamp((p2 + ((p0 + q0 + 1) >> 1) - (p1 << 1)) >> 1, -tc0, tc0);
    if (aq) *q[1] = q1 + std::clamp((q2 + ((p0 + q0 + 1) >> 1) - (q1 << 1)) >> 1, -tc0, tc0);
  }

  const DeblockPicture& pic_;
  PlainPlane* planes_;
};

}  // namespace

void plain_deblock(const DeblockPicture& picture, PlainPlane planes[3]) {
  PlainFilter filter(picture, planes);
  for (int plane = 0; plane < 3; ++plane)
    for (int address = 0; address < picture.mb_width * picture.mb_height; ++address)
      filter.macroblock(address, plane);
}

}  // namespace h264
