/*
 * Works out how strongly each edge of one macroblock is to be filtered. compute_mb_bs rates the
 * inner edges from the macroblock alone, then the left and upper edges against neighbours, which
 * mbaff_neighbours finds when macroblocks come in pairs. Intra macroblocks settle an edge at once;
 * otherwise coefficient flags and motion comparisons become words with one byte for each piece,
 * which set_strengths merges. The strengths of an outer edge are filled in only if its neighbour
 * pointer is set, so test the pointer before reading them.
 */
#include "deblock/strength.h"

#include <cstdlib>
#include <cstring>

namespace h264 {
namespace {

// The motion of a block as the filter compares it: pictures, not indices.
struct Motion {
  u32 id[2];
  Mv mv[2];
};

Motion motion_of(const MbRecord& mb, int quarter, const DeblockPicture& pic) {
  const DeblockSlice& slice = pic.slice_of(mb);
  Motion m;
  for (int list = 0; list < 2; ++list) {
    const MotionEntry& e = mb.motion[4 * list + quarter];
    // Id 0 stands for a list that isn't used. Its vector is zeroed so that two unused lists
    // compare as equal.
    m.id[list] = slice.reference(mb.list_set, list, e.ref_idx);
    m.mv[list] = m.id[list] ? e.mv : Mv{};
  }
  return m;
}

// Of a 4x4 block in raster order.
Motion motion_of_block(const MbRecord& mb, int block, const DeblockPicture& pic) {
  Motion m = motion_of(mb, quarter_of_block(block), pic);
  for (int list = 0; list < 2; ++list)
    if (m.id[list]) m.mv[list] = mb.block_mv(list, block);
  return m;
}

bool far_apart(Mv a, Mv b, int vertical_limit) {
  return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= vertical_limit;
}

// Whether two inter blocks predict from other pictures or with other vectors.
bool motion_differs(const Motion& p, const Motion& q, int limit) {
  // The same two pictures may stand in swapped lists. With ids {7, 7} on both sides, vectors (0,
  // 0), (8, 0) against (8, 0), (0, 0) are far apart straight but equal crossed, so nothing
  // differs. If only one pairing fits the pictures, it decides alone.
  const bool straight = p.id[0] == q.id[0] && p.id[1] == q.id[1];
  const bool crossed = p.id[0] == q.id[1] && p.id[1] == q.id[0];
  if (!straight && !crossed) return true;
  const auto straight_far = [&] {
    return far_apart(p.mv[0], q.mv[0], limit) || far_apart(p.mv[1], q.mv[1], limit);
  };
  const auto crossed_far = [&] {
    return far_apart(p.mv[0], q.mv[1], limit) || far_apart(p.mv[1], q.mv[0], limit);
  };
  return (!straight || straight_far()) && (!crossed || crossed_far());
}

constexpr bool is_intra(const MbRecord& mb) { return mb.flags & kMbIntra; }
constexpr bool is_field(const MbRecord& mb) { return mb.flags & kMbField; }
constexpr bool is_coded(const MbRecord& mb, int row, int column) {
  return mb.luma_cbf >> (1 + 4 * row + column) & 1;
}

// An edge has four pieces, each a byte of one word, the first one lowest.
constexpr u32 kAll = 0x01010101;

// Which 4x4 blocks of a row or column have coefficients: 0 or 1 in each byte.
constexpr u32 coded_row(const MbRecord& mb, int row) {
  // The factor adds copies shifted by 0, 7, 14 and 21, which never overlap, so bit i also lands at
  // 8 * i. Binary 0101 gives 0x00A14285, masked to 0x00010001.
  return (mb.luma_cbf >> (1 + 4 * row) & 15) * 0x00204081 & kAll;
}
constexpr u32 coded_column(const MbRecord& mb, int column) {
  // Bits 0, 4, 8 and 12 move to 0, 8, 16 and 24: first the upper two by 8, then the second of each
  // two by 4.
  u32 bits = mb.luma_cbf >> (1 + column) & 0x1111;
  bits = (bits | bits << 8) & 0x00110011;
  return (bits | bits << 4) & kAll;
}

constexpr u32 two_halves(bool first, bool second) { return first * 0x0101u + second * 0x01010000u; }

// Strength 2 beside coefficients, else 1 where the motion differs. Both words hold 0 or 1 in each byte.
void set_strengths(u8 edge[4], u32 coded, u32 motion) {
  // A coded byte gives 1 + 1 = 2 whatever its motion, and no byte carries into the next. The copy
  // relies on little-endian order to put the first piece in edge[0].
  const u32 word = coded + (coded | motion);
  std::memcpy(edge, &word, 4);
}
void set_all(u8 edge[4], u32 strength) { std::memset(edge, strength, 4); }

// Vertical vectors of fields count half the lines of the frame.
constexpr int vertical_limit(const MbRecord& mb) { return is_field(mb) ? 2 : 4; }

// How an inter macroblock is divided. The motion of a derived one can change from quarter to quarter.
int motion_shape(const MbRecord& mb, const DeblockPicture& pic) {
  if (mb.flags & (kMbSkip | kMbDirect)) return pic.slice_of(mb).slice_type == kSliceB ? kPart8x8 : kPart16x16;
  return mb.flags & kMbInter8x8 ? int{kPart8x8} : mb.partition;
}

// Where the motion differs across the left or upper edge of column or row `e` of q's blocks: 0 or 1 in each
// byte. For edge 0, p is the neighbour, else q itself.
u32 fine_motion_edge(const MbRecord& p, const MbRecord& q, int e, bool vertical, const DeblockPicture& pic) {
  const int across = vertical ? 1 : 4, along = vertical ? 4 : 1;
  u32 pieces = 0;
  for (int i = 0; i < 4; ++i) {
    // (e + 3) % 4 is the block before e, or 3 for edge 0: in the third piece of a vertical edge 0,
    // block 11 of p meets block 8 of q.
    const Motion before = motion_of_block(p, i * along + (e + 3) % 4 * across, pic);
    const Motion behind = motion_of_block(q, i * along + e * across, pic);
    pieces |= u32{motion_differs(before, behind, vertical_limit(q))} << 8 * i;
  }
  return pieces;
}

// An edge between two inter macroblocks of the same kind.
void strengths_between(const MbRecord& p, const MbRecord& q, bool vertical, const DeblockPicture& pic,
                       u8 edge[4]) {
  const u32 coded = vertical ? coded_column(p, 3) | coded_column(q, 0) : coded_row(p, 3) | coded_row(q, 0);
  // Motion can't raise a strength of 2, so the comparison is skipped.
  if (coded == kAll) return set_all(edge, 2);
  const bool uniform = motion_shape(p, pic) == kPart16x16 && motion_shape(q, pic) == kPart16x16;
  if (!uniform && (p.fine || q.fine))
    return set_strengths(edge, coded, fine_motion_edge(p, q, 0, vertical, pic));
  const auto differs = [&](int half) {
    // The quarters that touch the edge: 1 and 3 of p against 0 and 2 of q if it is vertical, else
    // 2 and 3 against 0 and 1.
    const int p_quarter = vertical ? 2 * half + 1 : 2 + half, q_quarter = vertical ? 2 * half : half;
    return motion_differs(motion_of(p, p_quarter, pic), motion_of(q, q_quarter, pic), vertical_limit(q));
  };
  const bool first = differs(0);
  set_strengths(edge, coded, two_halves(first, uniform ? first : differs(1)));
}

void inner_strengths(const MbRecord& mb, const DeblockPicture& pic, EdgeStrengths& s) {
  std::memset(s.inner_v, is_intra(mb) ? 3 : 0, sizeof s.inner_v);
  std::memset(s.inner_h, is_intra(mb) ? 3 : 0, sizeof s.inner_h);
  s.inner = true;
  if (is_intra(mb)) return;

  u32 motion_v[3] = {}, motion_h[3] = {};
  const bool divided = motion_shape(mb, pic) != kPart16x16;
  if (divided && mb.fine) {
    for (int e = 0; e < 3; ++e) {
      motion_v[e] = fine_motion_edge(mb, mb, e + 1, true, pic);
      motion_h[e] = fine_motion_edge(mb, mb, e + 1, false, pic);
    }
  } else if (divided) {
    Motion m[4];
    for (int k = 0; k < 4; ++k) m[k] = motion_of(mb, k, pic);
    const int limit = vertical_limit(mb);
    // Without `fine`, vectors are compared by quarter, so only the middle edge can differ and the
    // outer two keep 0.
    motion_v[1] = two_halves(motion_differs(m[0], m[1], limit), motion_differs(m[2], m[3], limit));
    motion_h[1] = two_halves(motion_differs(m[0], m[2], limit), motion_differs(m[1], m[3], limit));
  }
  // The shift drops bit 0, as the flags of the 4x4 blocks start at bit 1. If nothing is found, the
  // zeros set above stand.
  s.inner = mb.luma_cbf >> 1 || motion_v[1] || motion_h[1] || (divided && mb.fine);
  if (!s.inner) return;
  for (int e = 0; e < 3; ++e) {
    set_strengths(s.inner_v[e], coded_column(mb, e) | coded_column(mb, e + 1), motion_v[e]);
    set_strengths(s.inner_h[e], coded_row(mb, e) | coded_row(mb, e + 1), motion_h[e]);
  }
}

bool may_filter(const DeblockPicture& pic, const MbRecord& mb, const MbRecord& neighbour) {
  // The mode is taken from the current macroblock's slice; the neighbour's has no say.
  return mb.slice == neighbour.slice || pic.slice_of(mb).mode != kFilterWithinSlices;
}

void left_strengths(const MbRecord& mb, const MbRecord& left, const DeblockPicture& pic, EdgeStrengths& s) {
  s.left_mb = &left;
  if (is_intra(mb) || is_intra(left)) return set_all(s.left, 4);
  strengths_between(left, mb, true, pic, s.left);
}

// The macroblock and its left pair are of different kinds.
void left_strengths_by_row(const MbRecord& mb, const MbRecord* pair, bool bottom, EdgeStrengths& s) {
  s.left_by_row = true;
  s.left_mb = pair;
  for (int i = 0; i < 16; ++i) {
    const int line = is_field(mb) ? 2 * i + bottom : i + 16 * bottom;  // within the pair
    const int which = is_field(mb) ? line >> 4 : line & 1;
    const int row = is_field(mb) ? line & 15 : line >> 1;
    const MbRecord& left = pair[which];
    s.left_row_mb[i] = &left;
    // Motion isn't compared between different kinds; the strength is at least 1.
    s.left_row[i] =
        is_intra(mb) || is_intra(left) ? 4 : 1 + (is_coded(mb, i >> 2, 0) || is_coded(left, row >> 2, 3));
  }
}

void top_strengths(const MbRecord& mb, const MbRecord& top, const DeblockPicture& pic, u8 edge[4]) {
  const bool fields = is_field(mb) || is_field(top);
  // Strength 4 on a horizontal edge needs frame macroblocks on both sides.
  if (is_intra(mb) || is_intra(top)) return set_all(edge, fields ? 3 : 4);
  if (is_field(mb) == is_field(top)) return strengths_between(top, mb, false, pic, edge);
  set_strengths(edge, coded_row(top, 3) | coded_row(mb, 0), kAll);
}

void mbaff_neighbours(const DeblockPicture& pic, const MbRecord& mb, int address, EdgeStrengths& s) {
  const bool bottom = address & 1;
  // The two of a pair lie side by side, the top one at the even address, so pointers step by 2 for
  // a pair and by 2 * mb_width for a row of pairs.
  const MbRecord* pair = &mb - bottom;
  if (address / 2 % pic.mb_width > 0) {
    const MbRecord* left = pair - 2;
    if (may_filter(pic, mb, *left)) {
      if (is_field(mb) == is_field(*left))
        left_strengths(mb, left[bottom], pic, s);
      else
        left_strengths_by_row(mb, left, bottom, s);
    }
  }
  // The neighbour is the top macroblock of the same pair, which shares its slice, so may_filter
  // isn't asked.
  if (bottom && !is_field(mb)) {
    s.top_mb = pair;
  } else if (address >= 2 * pic.mb_width) {
    const MbRecord* above = pair - 2 * pic.mb_width;
    if (!may_filter(pic, mb, *above)) return;
    if (!is_field(*above)) {
      s.top_mb = above + 1;
    } else if (is_field(mb)) {
      s.top_mb = above + bottom;
    } else {
      s.top_mb = above;
      s.top2_mb = above + 1;
      top_strengths(mb, above[1], pic, s.top2);
    }
  }
  if (s.top_mb) top_strengths(mb, *s.top_mb, pic, s.top);
}

}  // namespace

EdgeStrengths compute_mb_bs(const DeblockPicture& pic, int address) {
  const MbRecord& mb = pic.mbs[address];
  EdgeStrengths s;
  s.left_mb = s.top_mb = s.top2_mb = nullptr;
  s.left_by_row = false;
  inner_strengths(mb, pic, s);
  if (pic.mbaff) {
    mbaff_neighbours(pic, mb, address, s);
    return s;
  }
  // Records lie in raster order here: the neighbours are 1 and mb_width back, and the first column
  // and row have none.
  if (address % pic.mb_width > 0 && may_filter(pic, mb, (&mb)[-1])) left_strengths(mb, (&mb)[-1], pic, s);
  if (address >= pic.mb_width) {
    const MbRecord& top = *(&mb - pic.mb_width);
    if (may_filter(pic, mb, top)) {
      s.top_mb = &top;
      top_strengths(mb, top, pic, s.top);
    }
  }
  return s;
}

}  // namespace h264
