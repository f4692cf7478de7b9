#include "deblock/strength.h"

#include <cstdlib>
#include <cstring>

namespace h264 {
namespace {

// The motion of an 8x8 quarter as the filter compares it: pictures, not indices.
struct Motion {
  u32 id[2];
  Mv mv[2];
};

Motion motion_of(const MbRecord& mb, int quarter, const RefIds& ids) {
  Motion m;
  for (int list = 0; list < 2; ++list) {
    const MotionEntry& e = mb.motion[4 * list + quarter];
    m.id[list] = ids.id[mb.list_set][list][e.ref_idx + 1];
    m.mv[list] = m.id[list] ? e.mv : Mv{};
  }
  return m;
}

bool far_apart(Mv a, Mv b, int vertical_limit) {
  return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= vertical_limit;
}

// Whether two inter blocks predict from other pictures or with other vectors.
bool motion_differs(const Motion& p, const Motion& q, int limit) {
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

// Vertical vectors of fields count half the lines of the frame.
constexpr int vertical_limit(const MbRecord& mb) { return is_field(mb) ? 2 : 4; }

void fill(u8* edge, u8 strength) { std::memset(edge, strength, 4); }

// An edge between two macroblocks of the same kind. Piece i lies between p's block (pr, pc) and q's (qr, qc).
void strengths_between(const MbRecord& p, const MbRecord& q, bool vertical, const RefIds& ids, u8 edge[4]) {
  for (int half = 0; half < 2; ++half) {
    u8* piece = edge + 2 * half;
    for (int i = 0; i < 2; ++i) {
      const int n = 2 * half + i;
      const bool coded =
          vertical ? is_coded(q, n, 0) || is_coded(p, n, 3) : is_coded(q, 0, n) || is_coded(p, 3, n);
      piece[i] = coded ? 2 : 0;
    }
    if (piece[0] && piece[1]) continue;
    const int q_quarter = vertical ? 2 * half : half;
    const int p_quarter = vertical ? 2 * half + 1 : 2 + half;
    const bool differs =
        motion_differs(motion_of(p, p_quarter, ids), motion_of(q, q_quarter, ids), vertical_limit(q));
    for (int i = 0; i < 2; ++i)
      if (!piece[i]) piece[i] = differs;
  }
}

// An edge between a frame and a field macroblock, neither of them intra: never 0.
u8 mixed_strength(bool coded) { return coded ? 2 : 1; }

void inner_motion(const MbRecord& mb, const RefIds& ids, bool b_slice, EdgeStrengths& s) {
  const bool derived = b_slice && (mb.flags & (kMbSkip | kMbDirect));
  const int shape = derived ? int{kPart8x8} : mb.partition;
  if (shape == kPart16x16 && !(mb.flags & kMbInter8x8)) return;
  Motion m[4];
  for (int k = 0; k < 4; ++k) m[k] = motion_of(mb, k, ids);
  const int limit = vertical_limit(mb);
  for (int i = 0; i < 4; ++i) {
    const int half = i >> 1;
    s.inner_v[1][i] = motion_differs(m[2 * half], m[2 * half + 1], limit);
    s.inner_h[1][i] = motion_differs(m[half], m[half + 2], limit);
  }
}

void inner_strengths(const MbRecord& mb, const RefIds& ids, bool b_slice, EdgeStrengths& s) {
  if (is_intra(mb)) {
    std::memset(s.inner_v, 3, sizeof s.inner_v);
    std::memset(s.inner_h, 3, sizeof s.inner_h);
    return;
  }
  std::memset(s.inner_v, 0, sizeof s.inner_v);
  std::memset(s.inner_h, 0, sizeof s.inner_h);
  inner_motion(mb, ids, b_slice, s);
  if (!(mb.luma_cbf >> 1)) return;
  for (int e = 0; e < 3; ++e)
    for (int i = 0; i < 4; ++i) {
      if (is_coded(mb, i, e) || is_coded(mb, i, e + 1)) s.inner_v[e][i] = 2;
      if (is_coded(mb, e, i) || is_coded(mb, e + 1, i)) s.inner_h[e][i] = 2;
    }
}

bool may_filter(const DeblockPicture& pic, const MbRecord& mb, const MbRecord& neighbour) {
  return pic.slice_edges || (mb.flags ^ neighbour.flags) >> kMbSliceShift == 0;
}

void left_strengths(const MbRecord& mb, const MbRecord& left, const RefIds& ids, EdgeStrengths& s) {
  s.left_mb = &left;
  if (is_intra(mb) || is_intra(left)) return fill(s.left, 4);
  strengths_between(left, mb, true, ids, s.left);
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
    s.left_row[i] = is_intra(mb) || is_intra(left)
                        ? 4
                        : mixed_strength(is_coded(mb, i >> 2, 0) || is_coded(left, row >> 2, 3));
  }
}

void top_strengths(const MbRecord& mb, const MbRecord& top, const RefIds& ids, u8 edge[4]) {
  const bool fields = is_field(mb) || is_field(top);
  if (is_intra(mb) || is_intra(top)) return fill(edge, fields ? 3 : 4);
  if (is_field(mb) == is_field(top)) return strengths_between(top, mb, false, ids, edge);
  for (int i = 0; i < 4; ++i) edge[i] = mixed_strength(is_coded(mb, 0, i) || is_coded(top, 3, i));
}

void mbaff_neighbours(const DeblockPicture& pic, const RefIds& ids, const MbRecord& mb, int address,
                      EdgeStrengths& s) {
  const bool bottom = address & 1;
  const MbRecord* pair = &mb - bottom;
  if (address / 2 % pic.mb_width > 0) {
    const MbRecord* left = pair - 2;
    if (may_filter(pic, mb, *left)) {
      if (is_field(mb) == is_field(*left))
        left_strengths(mb, left[bottom], ids, s);
      else
        left_strengths_by_row(mb, left, bottom, s);
    }
  }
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
      top_strengths(mb, above[1], ids, s.top2);
    }
  }
  if (s.top_mb) top_strengths(mb, *s.top_mb, ids, s.top);
}

}  // namespace

void fill_ref_ids(const RefPicLists& refs, RefIds& ids) {
  std::memset(&ids, 0, sizeof ids);
  for (int set = 0; set < 3; ++set)
    for (int list = 0; list < 2; ++list)
      for (int i = 0; i < refs.active[set][list]; ++i) ids.id[set][list][i + 1] = refs.list[set][list][i]->id;
}

EdgeStrengths compute_mb_bs(const DeblockPicture& pic, const RefIds& ids, int address) {
  const MbRecord& mb = pic.mbs[address];
  EdgeStrengths s;
  s.left_mb = s.top_mb = s.top2_mb = nullptr;
  s.left_by_row = false;
  inner_strengths(mb, ids, pic.slice_type == kSliceB, s);
  if (pic.mbaff) {
    mbaff_neighbours(pic, ids, mb, address, s);
    return s;
  }
  if (address % pic.mb_width > 0 && may_filter(pic, mb, (&mb)[-1])) left_strengths(mb, (&mb)[-1], ids, s);
  if (address >= pic.mb_width) {
    const MbRecord& top = *(&mb - pic.mb_width);
    if (may_filter(pic, mb, top)) {
      s.top_mb = &top;
      top_strengths(mb, top, ids, s.top);
    }
  }
  return s;
}

}  // namespace h264
