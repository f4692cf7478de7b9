// Motion prediction in the plain form of clauses 6.4.12 and 8.4.1, to hold the encoder's against.
#pragma once

#include <algorithm>

#include "analysis/motion_support.h"

namespace h264 {

// A luma position inside a macroblock, as neighbour lookup returns it.
struct PlainSample {
  int mb = -1;  // -1: not available
  int x = 0, y = 0;
};

// Works from the fixture's records alone and takes nothing from the encoder's context, so an error
// there cannot hide in both results. It is built for one macroblock and refers to the fixture,
// which must outlive it.
template <class Pel>
struct PlainMotion {
  const MotionFixture<Pel>& f;
  const int cur;
  const bool cur_field;
  const int bottom_delay = 0;  // delta_pic_order_cnt_bottom

  bool mbaff() const { return f.scene.structure == Structure::Mbaff; }
  bool field(int mb) const { return f.records[mb].flags & kMbField; }

  // Table 6-4 and clause 6.4.12.1, for luma positions relative to the current macroblock.
  PlainSample locate(int x, int y) const {
    const int width = f.scene.mb_width, step = mbaff() ? 2 : 1;
    const int unit = cur / step;  // macroblock or pair
    // Checking the column stops a step over the picture's side from wrapping into the next row:
    // with width 6, unit 11 has no neighbour at dx = 1. Units before the slice's first macroblock
    // do not exist either. An upper limit is not needed, because the lookups go only left or up.
    const auto at = [&](int dx, int dy) {
      const int column = unit % width + dx, address = unit + dy * width + dx;
      const bool exists = column >= 0 && column < width && address >= 0 && address * step >= f.scene.first_mb;
      return exists ? address * step : -1;
    };
    // What lies below, or to the right at the same height, is not decoded yet.
    if (y > 15 || (x > 15 && y >= 0)) return {};
    const int dx = x < 0 ? -1 : x > 15 ? 1 : 0;
    // Wraps into the neighbour: -1 becomes 15 and 16 becomes 0.
    const int xw = x & 15;
    if (dx == 0 && y >= 0) return {cur, x, y};
    if (!mbaff()) return {at(dx, y < 0 ? -1 : 0), xw, y & 15};

    const bool top = !(cur & 1);
    int mb, ym;
    // The left neighbour above a bottom frame macroblock is left out here: it lies in the pair to
    // the left, not in the one above.
    if (y < 0 && !(dx == -1 && !cur_field && !top)) {
      if (!cur_field && !top)
        return dx == 0 ? PlainSample{cur - 1, xw, 15} : PlainSample{};  // x > 15: not available
      mb = at(dx, -1);
      if (mb < 0) return {};
      if (!cur_field) return {mb + 1, xw, 15};
      if (!top) return {mb + 1, xw, 15};
      return field(mb) ? PlainSample{mb, xw, 15} : PlainSample{mb + 1, xw, 14};
    }
    mb = at(-1, 0);
    if (mb < 0) return {};
    if (y < 0) return field(mb) ? PlainSample{mb + 1, xw, 7} : PlainSample{mb, xw, 15};
    if (!cur_field && field(mb)) {
      ym = top ? y >> 1 : (y + 16) >> 1;
      return {y % 2 == 0 ? mb : mb + 1, xw, ym};
    }
    if (cur_field && !field(mb)) {
      ym = (y << 1) + (top ? 0 : 1);
      return y < 8 ? PlainSample{mb, xw, ym} : PlainSample{mb + 1, xw, ym - 16};
    }
    return {top ? mb : mb + 1, xw, y};
  }

  // Clause 8.4.1.3.2.
  MotionEntry motion(PlainSample s, int list) const {
    if (s.mb < 0) return {};
    MotionEntry e = f.records[s.mb].motion[4 * list + 2 * (s.y / 8) + s.x / 8];
    if (e.ref_idx < 0) return {};
    // Vectors and indices are brought to the units of the current macroblock. A frame neighbour
    // seen from a field has its vertical part halved towards zero, -5 to -2, and index 1 becomes
    // 2; the next line does the reverse.
    if (cur_field && !field(s.mb)) e.mv.y /= 2, e.ref_idx *= 2;
    if (!cur_field && field(s.mb)) e.mv.y *= 2, e.ref_idx /= 2;
    return e;
  }

  struct Neighbours {
    PlainSample a, b, c;
  };
  Neighbours around(int x, int y, int w, bool c_decoded) const {
    Neighbours n{locate(x - 1, y), locate(x, y - 1), c_decoded ? locate(x + w, y - 1) : PlainSample{}};
    // A missing above-right neighbour, or one not decoded yet, is replaced by the above-left one.
    if (n.c.mb < 0) n.c = locate(x - 1, y - 1);
    return n;
  }

  // The sum less the smallest and the largest leaves the middle value: 3, -5 and 8 give 6 + 5 - 8
  // = 3.
  static i16 median(int a, int b, int c) {
    return static_cast<i16>(a + b + c - std::min({a, b, c}) - std::max({a, b, c}));
  }

  // Clause 8.4.1.3.1.
  Mv median_prediction(const Neighbours& n, int list, int ref) const {
    MotionEntry a = motion(n.a, list), b = motion(n.b, list), c = motion(n.c, list);
    // With nothing available above, the left neighbour stands for all three.
    if (n.b.mb < 0 && n.c.mb < 0 && n.a.mb >= 0) b = c = a;
    // If exactly one neighbour uses the wanted reference, its vector is taken. Otherwise the
    // median counts neighbours without motion as zero.
    if (a.ref_idx == ref && b.ref_idx != ref && c.ref_idx != ref) return a.mv;
    if (a.ref_idx != ref && b.ref_idx == ref && c.ref_idx != ref) return b.mv;
    if (a.ref_idx != ref && b.ref_idx != ref && c.ref_idx == ref) return c.mv;
    return {median(a.mv.x, b.mv.x, c.mv.x), median(a.mv.y, b.mv.y, c.mv.y)};
  }

  // Clause 8.4.1.3 for a partition in samples.
  Mv predict(int x, int y, int w, int h, int list, int ref) const {
    // Inside the macroblock only the bottom-left quarter finds its above-right neighbour decoded.
    const bool c_decoded = y == 0 || (w == 8 && h == 8 && x == 0);
    const Neighbours n = around(x, y, w, c_decoded);
    if (w == 16 && h == 8 && y == 0 && motion(n.b, list).ref_idx == ref) return motion(n.b, list).mv;
    if (w == 16 && h == 8 && y == 8 && motion(n.a, list).ref_idx == ref) return motion(n.a, list).mv;
    if (w == 8 && h == 16 && x == 0 && motion(n.a, list).ref_idx == ref) return motion(n.a, list).mv;
    if (w == 8 && h == 16 && x == 8 && motion(n.c, list).ref_idx == ref) return motion(n.c, list).mv;
    return median_prediction(n, list, ref);
  }

  // Clause 8.4.1.1.
  Mv skip() const {
    const Neighbours n = around(0, 0, 16, true);
    const MotionEntry a = motion(n.a, 0), b = motion(n.b, 0);
    // The test for standing still sees vectors already scaled by motion(), so a vertical 1 from a
    // frame neighbour counts as 0 in a field macroblock.
    if (n.a.mb < 0 || n.b.mb < 0 || (a.ref_idx == 0 && a.mv == Mv{}) || (b.ref_idx == 0 && b.mv == Mv{}))
      return {};
    return median_prediction(n, 0, 0);
  }

  // Clause 8.4.1.2.1, for the quarter's corner block (direct_8x8_inference_flag 1).
  MotionEntry colocated(int quarter) const {
    const DpbPicture* first =
        mbaff() || !f.is_field() ? f.frame.refs.list[0][1][0] : f.frame.refs.list[1][1][0];
    const int x_col = quarter & 1 ? 12 : 0, y_col = quarter & 2 ? 12 : 0;
    int mb = cur, ym = y_col;
    const bool col_field = first->motion[cur].flags & kMbField;
    if (mbaff() && !cur_field && col_field) {
      // Picks the field nearer in order count. With first->poc 6 and a delay of 1 the fields are
      // at 6 and 7: a picture at 2 takes the top one, a picture at 20 the bottom one. Equal
      // distances take the bottom.
      const int top_poc = first->poc + (bottom_delay < 0), bottom_poc = top_poc + bottom_delay;
      mb = 2 * (cur / 2) + (std::abs(top_poc - f.frame.poc) < std::abs(bottom_poc - f.frame.poc) ? 0 : 1);
      ym = 8 * (cur % 2) + 4 * (y_col / 8);
    } else if (mbaff() && cur_field && !col_field) {
      // A field macroblock covers the whole pair, so its upper quarters look into the upper frame
      // macroblock and its lower ones into the lower.
      mb = 2 * (cur / 2) + y_col / 8;
      ym = (2 * y_col) % 16;
    }
    const MotionEntry* m = first->motion[mb].motion + 2 * (ym / 8) + x_col / 8;
    // List 1 motion counts only where list 0 has none. An intra macroblock has neither, and the
    // negative index says so.
    return m[0].ref_idx >= 0 ? m[0] : m[4];
  }

  // Clause 8.4.1.2.2.
  void direct(MotionEntry out[8]) const {
    const Neighbours n = around(0, 0, 16, true);
    int ref[2];
    for (int list = 0; list < 2; ++list) {
      ref[list] = -1;
      for (const PlainSample s : {n.a, n.b, n.c}) {
        // Each list takes the smallest reference index among the neighbours, and -1 if none uses
        // it.
        const int r = motion(s, list).ref_idx;
        if (r >= 0 && (ref[list] < 0 || r < ref[list])) ref[list] = r;
      }
    }
    const bool zero = ref[0] < 0 && ref[1] < 0;
    for (int list = 0; list < 2; ++list)
      for (int q = 0; q < 4; ++q) {
        const MotionEntry col = colocated(q);
        const bool col_zero = col.ref_idx == 0 && std::abs(col.mv.x) <= 1 && std::abs(col.mv.y) <= 1;
        MotionEntry& e = out[4 * list + q];
        e = {{}, zero ? 0 : ref[list]};
        // The vector stays zero when both lists lack a reference, when this list is unused, or
        // when reference 0 is paired with a co-located block that hardly moves.
        if (!zero && ref[list] >= 0 && !(ref[list] == 0 && col_zero))
          e.mv = median_prediction(n, list, ref[list]);
      }
  }
};

}  // namespace h264
