/*
 * Walks the macroblocks of a picture and filters their edges in place. deblock_picture hands out
 * pieces of rows and deblock_row does one row alone; both go through deblock_columns, which calls
 * deblock_mb for each macroblock. That computes the edge strengths once and lets an MbPlane apply
 * them to each plane. PictureFilter is shared and only read, while each piece has thresholds of
 * its own. Filtering also changes samples of the left and upper neighbours, so the order of the
 * macroblocks affects the result.
 */
#include "deblock/deblock.h"

#include <algorithm>
#include <cstring>

#include "deblock/edge_filter.h"
#include "deblock/strength.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// Chroma quantisers of deep samples go below 0.
constexpr int kLowestQp = -12;

// What serves every macroblock of the picture.
struct PictureFilter {
  const DeblockPicture& pic;
  i8 qp[3][52];  // of each plane, by that of luma

  explicit PictureFilter(const DeblockPicture& picture) : pic(picture) {
    for (int i = 0; i < 52; ++i) {
      qp[0][i] = static_cast<i8>(i);
      for (int c = 0; c < 2; ++c) {
        // The lower limit is 0 for 8-bit samples and -12, which is kLowestQp, for 10-bit ones.
        // Negative values bypass ChromaQpTable and stand as they are.
        const int index = std::clamp(i + pic.chroma_qp_offset[c], -6 * (pic.bit_depth - 8), 51);
        qp[c + 1][i] = static_cast<i8>(index < 0 ? index : ChromaQpTable[index]);
      }
    }
  }
  // I_PCM counts as quantiser 0.
  int plane_qp(const MbRecord& mb, int plane) const { return qp[plane][mb.flags & kMbPcm ? 0 : mb.qp_y]; }
};

// The thresholds of one slice after the other. Most slices of a picture have the same offsets.
class SliceThresholds {
 public:
  SliceThresholds(const DeblockSlice& slice, int bit_depth) : bit_depth_(bit_depth) { fill(slice); }

  // Comes before at() for each macroblock, as the table holds the offsets of one slice at a time.
  void enter(const DeblockSlice& slice) {
    if (slice.filter_offset_a != offset_a_ || slice.filter_offset_b != offset_b_) fill(slice);
  }
  const EdgeThresholds& at(int average_qp) const { return table_[average_qp - kLowestQp]; }

 private:
  void fill(const DeblockSlice& slice) {
    offset_a_ = slice.filter_offset_a, offset_b_ = slice.filter_offset_b;
    for (int i = kLowestQp; i < 52; ++i)
      table_[i - kLowestQp] = edge_thresholds(i, offset_a_, offset_b_, bit_depth_);
  }

  int bit_depth_, offset_a_, offset_b_;
  EdgeThresholds table_[52 - kLowestQp];
};

bool any(const u8 strength[4]) {
  u32 word;
  std::memcpy(&word, strength, 4);
  return word != 0;
}

// One plane of one macroblock.
template <class Pel>
struct MbPlane {
  const PictureFilter& f;
  const SliceThresholds& thresholds;
  const MbRecord& mb;
  const EdgeStrengths& s;
  int plane;  // 0 luma
  Pel* origin;
  ptrdiff_t line;  // between the macroblock's own lines: a field macroblock of MBAFF has every other one
  ptrdiff_t stride;
  const EdgeFilters<Pel>& filters;

  int own_qp() const { return f.plane_qp(mb, plane); }
  // Rounds the mean up: 27 and 30 give 29. Two values of -12 give -12 again, so the index stays
  // inside the table.
  const EdgeThresholds& between(const MbRecord& other) const {
    return thresholds.at((own_qp() + f.plane_qp(other, plane) + 1) >> 1);
  }
  int width() const { return plane == 0 || f.pic.chroma_format == 3 ? 16 : 8; }
  int height() const { return plane == 0 || f.pic.chroma_format != 1 ? 16 : 8; }

  void edge(Pel* q0, ptrdiff_t across, ptrdiff_t along, const u8 strength[4], int length,
            const EdgeThresholds& t) const {
    // No line passes the test against an alpha of 0, so the whole edge can be skipped. A chroma
    // edge has 8 or 16 lines, so each of the four strengths covers 2 or 4.
    if (!t.alpha || !any(strength)) return;
    if (plane == 0)
      filters.luma(q0, across, along, strength, t, f.pic.bit_depth);
    else
      filters.chroma(q0, across, along, strength, length / 4, t, f.pic.bit_depth);
  }

  // The left edge beside a pair of the other kind: every line has its own neighbour.
  void left_by_row() const {
    // For 8 chroma lines, a field macroblock looks up entries 0, 2, 4 and so on to 14; a frame
    // macroblock looks up 0, 1, 4, 5, 8, 9, 12 and 13.
    const bool field = mb.flags & kMbField;
    for (int r = 0; r < height(); ++r) {
      // A chroma line of 4:2:0 goes with the luma line that faces the same macroblock.
      const int i = height() == 16 ? r : field ? 2 * r : 4 * (r >> 1) + (r & 1);
      const EdgeThresholds& t = between(*s.left_row_mb[i]);
      if (!t.alpha) continue;
      if (plane == 0)
        filter_luma_line(origin + r * line, 1, s.left_row[i], t, f.pic.bit_depth);
      else
        filter_chroma_line(origin + r * line, 1, s.left_row[i], t, f.pic.bit_depth);
    }
  }

  void vertical_edges() const {
    if (s.left_by_row)
      left_by_row();
    else if (s.left_mb)
      edge(origin, 1, line, s.left, height(), between(*s.left_mb));
    if (!s.inner) return;
    // The strengths are indexed by luma edge, from the first inner one. In a plane 8 samples wide,
    // edge 1 at sample 4 matches luma edge 2 at sample 8, so it takes inner_v[1].
    const int scale = 16 / width();
    for (int e = 1; e < width() / 4; ++e)
      if (has_transform_edge(e))
        edge(origin + 4 * e, 1, line, s.inner_v[e * scale - 1], height(), thresholds.at(own_qp()));
  }

  void horizontal_edges() const {
    if (s.top2_mb) {
      // Each field of this frame macroblock against the same field above it.
      edge(origin, 2 * stride, 1, s.top, width(), between(*s.top_mb));
      // One line lower but with the same doubled step, this reaches lines -1, -3 and -5 above the
      // macroblock; the call before reached -2, -4 and -6.
      edge(origin + stride, 2 * stride, 1, s.top2, width(), between(*s.top2_mb));
    } else if (s.top_mb) {
      edge(origin, line, 1, s.top, width(), between(*s.top_mb));
    }
    if (!s.inner) return;
    const int scale = 16 / height();
    for (int e = 1; e < height() / 4; ++e)
      if (has_transform_edge(e))
        edge(origin + 4 * e * line, line, 1, s.inner_h[e * scale - 1], width(), thresholds.at(own_qp()));
  }

  bool has_transform_edge(int e) const { return plane != 0 || !(mb.flags & kMbTransform8x8) || e == 2; }
};

template <class Pel>
void deblock_mb(const PictureFilter& f, SliceThresholds& thresholds, int column, int address) {
  const DeblockPicture& pic = f.pic;
  const MbRecord& mb = pic.mbs[address];
  // The macroblock's samples may still change, through the edges that its right and lower
  // neighbours own.
  if (pic.slice_of(mb).mode == kFilterNothing) return;
  thresholds.enter(pic.slice_of(mb));
  const EdgeStrengths s = compute_mb_bs(pic, address);
  const EdgeFilters<Pel>& filters = edge_filters<Pel>(pic.tier);
  const bool field = pic.mbaff && (mb.flags & kMbField);
  const int row = pic.mbaff ? address / 2 / pic.mb_width : address / pic.mb_width;

  for (int plane = 0; plane < (pic.chroma_format ? 3 : 1); ++plane) {
    const ptrdiff_t stride = plane ? pic.chroma_stride : pic.luma_stride;
    MbPlane<Pel> p{f,      thresholds, mb, s, plane, pic.planes.get<Pel>(plane), field ? 2 * stride : stride,
                   stride, filters};
    int y = row * p.height();
    if (pic.mbaff) y = 2 * y + (address & 1 ? (field ? 1 : p.height()) : 0);
    p.origin += y * stride + column * p.width();
    // The horizontal edges read what the vertical ones have written, an order that the standard
    // prescribes; swapping the calls changes the picture.
    p.vertical_edges();
    p.horizontal_edges();
  }
}

// The thresholds are a copy: they follow the slices of these macroblocks.
void deblock_columns(const PictureFilter& f, SliceThresholds thresholds, int row, int first, int end) {
  const int mbaff = f.pic.mbaff;
  for (int x = first; x < end; ++x)
    for (int i = 0; i <= mbaff; ++i) {
      // In MBAFF the shift gives each pair two addresses. The top macroblock goes first, since the
      // bottom one can filter across the edge between them.
      const int address = ((row * f.pic.mb_width + x) << mbaff) + i;
      if (f.pic.bit_depth > 8)
        deblock_mb<u16>(f, thresholds, x, address);
      else
        deblock_mb<u8>(f, thresholds, x, address);
    }
}

}  // namespace

void deblock_row(const DeblockPicture& pic, int row) {
  deblock_columns(PictureFilter(pic), SliceThresholds(pic.slices[0], pic.bit_depth), row, 0, pic.mb_width);
}

void deblock_picture(const DeblockPicture& pic, Wavefront& rows, SharedThreadPool* pool, int participants,
                     int first_row) {
  const PictureFilter f(pic);
  // There must be at least one slice. It only seeds the table; each piece takes a copy, so that
  // threads never refill a shared one.
  const SliceThresholds thresholds(pic.slices[0], pic.bit_depth);
  // In MBAFF 68 macroblock rows make 34 rows of pairs. Pieces count from 0, so first_row is added
  // back below.
  const int row_count = (pic.mb_height >> pic.mbaff) - first_row;
  const Wavefront::Area area{.count = pic.mb_width * row_count, .width = pic.mb_width, .grain = 8};
  rows.run(area, pool, participants, [&](const Wavefront::Piece& piece) {
    deblock_columns(f, thresholds, first_row + piece.row, piece.first, piece.end);
  });
}

}  // namespace h264
