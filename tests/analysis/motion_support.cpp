/*
 * Builds a complete encoder state around a few small random pictures, so that motion code can run
 * without a real encoder. The constructor goes from geometry through settings, tables, pictures
 * and reference lists to the slice and the macroblock context, and each stage points into members
 * filled before it. Tests may then randomise records or weights, restart the slice, and call begin
 * for each macroblock they look at. All random numbers come from one seeded generator, so the
 * order of the draws decides the content.
 */
#include "analysis/motion_support.h"

#include <algorithm>

namespace h264 {
namespace {

// The buffer holds 2 * padding lines above and below the picture, twice the side border, so that
// each field of a field picture still has padding lines of its own. For 96x96 with padding 32 the
// stride is 160 and the buffer has 160 * 224 samples.
PlaneGeometry make_geometry(int width, int height, int padding) {
  PlaneGeometry g;
  g.width = g.aligned_width = width;
  g.height = g.aligned_height = height;
  g.padding = padding;
  g.stride = width + 2 * padding;
  g.plane_size = width * height;
  g.buffer_size = g.stride * (height + 4 * padding);
  return g;
}

}  // namespace

template <class Pel>
MotionFixture<Pel>::MotionFixture(const MotionScene& s, u32 seed) : scene(s), rng(seed) {
  // With chroma_format 2 the chroma planes keep the full luma height, hence 16 lines per
  // macroblock instead of 8.
  luma = make_geometry(16 * scene.mb_width, 16 * scene.mb_height, 32);
  chroma = make_geometry(8 * scene.mb_width, (scene.chroma_format == 2 ? 16 : 8) * scene.mb_height, 16);
  mb_map.width = mb_map.aligned_width = scene.mb_width;
  mb_map.height = mb_map.aligned_height = scene.mb_height;

  sps.chroma_format_idc = scene.chroma_format;
  sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = kDepth - 8;
  sps.profile_idc = 100;
  sps.field_pictures = is_field();
  sps.mb_adaptive_frame_field_flag = scene.structure == Structure::Mbaff;
  pps.entropy_coding_mode_flag = 1;

  EncSettings& e = frame.settings;
  e = {};
  e.ChromaFormat = scene.chroma_format;
  e.BitDepthLuma = e.BitDepthChroma = kDepth;
  e.SubPelMode = 2;
  e.SubBlockMode = 2;
  e.SearchPattern = 32;
  e.OutOfPicMVs = 1;
  e.EnableInter_16x16 = 1;

  coding.settings = &e;
  coding.sps = &sps;
  coding.luma = &luma;
  coding.chroma = &chroma;
  coding.mb_map = &mb_map;
  coding.bit_depth = kDepth;
  // The portable kernels are chosen whatever the machine offers, so results do not depend on its
  // instruction set.
  if constexpr (sizeof(Pel) == 1) {
    coding.kernels8 = &kernel_table<u8>(SimdTier::Portable, kDepth);
    coding.intra8 = &kernel_table_intra<u8>(SimdTier::Portable, kDepth);
    coding.tq8 = &kernel_table_tq<u8>(SimdTier::Portable, kDepth);
  } else {
    coding.kernels16 = &kernel_table<u16>(SimdTier::Portable, kDepth);
    coding.intra16 = &kernel_table_intra<u16>(SimdTier::Portable, kDepth);
    coding.tq16 = &kernel_table_tq<u16>(SimdTier::Portable, kDepth);
  }
  // The same factor for every quantiser keeps rate-distortion costs comparable between tests.
  std::fill(std::begin(coding.rd_lambda), std::end(coding.rd_lambda), 64);
  // Needs the luma geometry set above. The tables belong to the fixture, and the destructor
  // returns them through the same allocator.
  init_me_tables(coding.mv_cost, luma, 8191, e.SearchMode, coding.alloc);
  fill_quant_tables(*quant, flat_scaling(), 0);

  // Picture 0 must come first: the last one, which is the source, is copied from its samples and
  // reads into its border.
  for (int i = 0; i < kPictures; ++i) make_picture(i);
  records.resize(mb_count());
  for (int i = 0; i < mb_count(); ++i) records[i].mb_addr = i;

  // Index into the three views of a picture: 0 is the frame, 1 the top field, 2 the bottom field.
  // Mbaff codes whole frames and so uses 0.
  const int entry = scene.structure == Structure::TopField      ? 1
                    : scene.structure == Structure::BottomField ? 2
                                                                : 0;
  DpbPicture& current = pictures_[kPictures - 1][entry];
  frame.type = scene.slice_type == kSliceB ? kPictureB : kPictureP;
  frame.flags = current.flags;
  // The references have order counts 0, 2, 4 and 6, so this value lies among them and leaves one
  // on the later side. Tests that need another distance overwrite it before start_slice.
  frame.poc = 4;
  frame.luma = &luma;
  frame.chroma = &chroma;
  frame.mb_map = &mb_map;
  frame.source = current.planes;
  frame.pps = &pps;
  frame.picture = &current;
  frame.mb_records = records.data();
  frame.weights.reset();
  fill_lists();

  slice.first_mb = scene.first_mb;
  slice.coding = &coding;
  slice.quant = quant.get();
  slice.context = &frame;
  slice.picture = &current;
  slice.mb_records = records.data();
  slice.slice_type = scene.slice_type;
  slice.header.weights = frame.weights;

  // Comes last because setting up the context and starting the slice use the coding and slice
  // structures filled above.
  ctx_ = std::make_unique<MbEncoderContext<Pel>>();
  if (!init_mb_encoder(*ctx_, coding)) throw std::bad_alloc();
  start_slice();
}

template <class Pel>
MotionFixture<Pel>::~MotionFixture() {
  free_me_tables(coding.mv_cost, coding.alloc);
}

template <class Pel>
Pel* MotionFixture<Pel>::origin(std::vector<Pel>& samples, int plane) {
  // Skips the lines above the picture and the left border. With stride 160 and padding 32 that is
  // 64 * 160 + 32 = 10272 samples.
  const PlaneGeometry& g = geometry(plane);
  return samples.data() + 2 * g.padding * g.stride + g.padding;
}

// Waves of random length, direction and height: every position differs, neighbours resemble each other.
template <class Pel>
void MotionFixture<Pel>::draw(Planes& planes) {
  for (int plane = 0; plane < 3; ++plane) {
    const PlaneGeometry& g = geometry(plane);
    planes.samples[plane].assign(g.buffer_size + 64, 0);
    Pel* out = origin(planes.samples[plane], plane);
    // Grid nodes lie 6 samples apart and the grid does not wrap. Since the interpolation also
    // reads the next column and row, a plane may be at most 378 samples wide and high.
    std::vector<int> grid(64 * 64);
    for (int& v : grid) v = random(0, (1 << kDepth) - 1);
    for (int y = 0; y < g.height; ++y)
      for (int x = 0; x < g.width; ++x) {
        const int gx = x / 6, gy = y / 6, fx = x % 6, fy = y % 6;
        const int* c = &grid[64 * gy + gx];
        // Bilinear interpolation between four nodes. The weights add up to 36: fx = 2 and fy = 3
        // give 12, 6, 12 and 6. The result therefore stays within the sample range without
        // clamping.
        const int v = ((6 - fy) * ((6 - fx) * c[0] + fx * c[1]) + fy * ((6 - fx) * c[64] + fx * c[65])) / 36;
        out[y * g.stride + x] = static_cast<Pel>(v);
      }
    pad(planes.samples[plane], plane);
  }
}

// Repeats the picture's edge; in field pictures each field's own.
template <class Pel>
void MotionFixture<Pel>::pad(std::vector<Pel>& samples, int plane) {
  const PlaneGeometry& g = geometry(plane);
  Pel* out = origin(samples, plane);
  // The sides are filled before the lines above and below, which are copied over the whole stride
  // and so carry the corners along.
  for (int y = 0; y < g.height; ++y)
    for (int x = 1; x <= g.padding; ++x) {
      out[y * g.stride - x] = out[y * g.stride];
      out[y * g.stride + g.width - 1 + x] = out[y * g.stride + g.width - 1];
    }
  const int lines = is_field() ? 2 : 1;
  for (int y = 1; y <= 2 * g.padding; ++y) {
    const int top = lines == 2 ? y & 1 : 0, bottom = g.height - 1 - (lines == 2 ? y & 1 : 0);
    std::copy_n(out + top * g.stride - g.padding, g.stride, out - y * g.stride - g.padding);
    std::copy_n(out + bottom * g.stride - g.padding, g.stride,
                out + (g.height - 1 + y) * g.stride - g.padding);
  }
}

template <class Pel>
void MotionFixture<Pel>::make_picture(int index) {
  Planes& planes = planes_[index];
  draw(planes);
  // The source keeps the buffers that draw allocated, but its picture area is overwritten with a
  // displaced, noisy copy of picture 0.
  if (index == kPictures - 1) {
    for (int plane = 0; plane < 3; ++plane) {
      const PlaneGeometry& g = geometry(plane);
      // Chroma moves by half the luma shift, here 2 and -3 samples.
      const int sx = plane ? kShiftX / 2 : kShiftX, sy = plane ? kShiftY / 2 : kShiftY;
      Pel* out = origin(planes.samples[plane], plane);
      // Positions run at most 6 lines above the picture and 8 columns past its right edge, which
      // the padding of picture 0 covers.
      const Pel* from = origin(planes_[0].samples[plane], plane);
      for (int y = 0; y < g.height; ++y)
        for (int x = 0; x < g.width; ++x) {
          // Bit 3 of x ^ y changes at each 8x8 block boundary and forms a chequerboard. Blocks
          // that have it set are taken 3 samples further to the right, so the quarters of a
          // macroblock disagree about the best vector.
          const bool quarter = !plane && (x ^ y) & 8;
          const int v = from[(y + sy) * g.stride + x + sx + (quarter ? 3 : 0)] + random(-2, 2);
          out[y * g.stride + x] = static_cast<Pel>(std::clamp(v, 0, (1 << kDepth) - 1));
        }
    }
  }
  // Taken after the displacement, so that the weighted plane matches the final samples.
  planes.weighted = planes.samples[0];
  // The three views share one set of samples. The bottom field merely starts a line lower, and
  // whoever reads a field doubles the stride.
  for (int f = 0; f < 3; ++f) {
    DpbPicture& p = pictures_[index][f];
    // Ids run from 1 to 15 without repeats; the top field of picture 2 gets 8.
    p.id = 3 * index + f + 1;
    p.type = kPictureP;
    p.flags = f == 0 ? kPicFrame : f == 1 ? kPicTop : kPicBottom;
    p.poc = 2 * index;
    p.luma = &luma;
    p.chroma = &chroma;
    planes.motion[f].resize(mb_count());
    p.motion = planes.motion[f].data();
    const int line = f == 2;
    for (int plane = 0; plane < 3; ++plane)
      p.planes.origin[plane] = origin(planes.samples[plane], plane) + line * geometry(plane).stride;
    p.weighted_luma = origin(planes.weighted, 0) + line * luma.stride;
    p.frame = &pictures_[index][0];
    p.top = &pictures_[index][1];
    p.bottom = &pictures_[index][2];
  }
}

// List 0 holds the pictures in order, list 1 backwards; fields alternate, the current parity first.
template <class Pel>
void MotionFixture<Pel>::fill_lists() {
  RefPicLists& refs = frame.refs;
  for (int list = 0; list < 2; ++list) {
    const int n = scene.references[list];
    refs.active[0][list] = n;
    for (int set = 1; set < 3; ++set)
      refs.active[set][list] = scene.structure == Structure::Mbaff ? 2 * n : n;
    // Fills the lists for all four references whatever the active counts say, so entries behind
    // the active ones are valid pointers too. List 0 visits pictures 0, 1, 2, 3 and list 1 visits
    // 3, 2, 1, 0.
    for (int i = 0; i < 2 * (kPictures - 1); ++i) {
      const int index = list == 0 ? i / 2 : kPictures - 2 - i / 2;
      // 3 - first is the opposite parity. A bottom field picture thus gets bottom 0, top 0, bottom
      // 1, top 1 and so on in set 1.
      const int first = scene.structure == Structure::BottomField ? 2 : 1;
      if (i % 2 == 0) refs.list[0][list][i / 2] = &pictures_[index][0];
      refs.list[1][list][i] = &pictures_[index][i % 2 ? 3 - first : first];
      refs.list[2][list][i] = &pictures_[index][i % 2 ? 1 : 2];
    }
  }
  for (int set = 0; set < 3; ++set) {
    refs.past[set] = refs.active[set][0];
    refs.future[set] = refs.active[set][1];
  }
}

template <class Pel>
void MotionFixture<Pel>::randomize_records() {
  const auto entry = [&](int list, int limit) {
    MotionEntry e;
    // A quarter of the entries stays without a reference. The return for an empty list also
    // protects the draw below from an upper limit of -1.
    if (random(0, 3) == 0 || scene.references[list] == 0) return e;
    e.ref_idx = random(0, limit - 1);
    // Small vectors often, for the rules about motion that stands still.
    const int range = random(0, 2) ? 40 : 1;
    e.mv = {static_cast<i16>(random(-range, range)), static_cast<i16>(random(-range, range))};
    return e;
  };
  // The co-located picture is the first one of list 1. It exists even when that list has no active
  // entries, because fill_lists sets the pointers regardless.
  DpbPicture& col = *(scene.structure == Structure::Frame || scene.structure == Structure::Mbaff
                          ? frame.refs.list[0][1][0]
                          : frame.refs.list[1][1][0]);
  const auto fill = [&](u32& flags, MotionEntry* motion, u32 field) {
    const bool intra = random(0, 5) == 0;
    // 0 gives one vector for all quarters, 1 one for each row, 2 one for each column, 3 four
    // separate ones. Quarters are filled in order, so the entry copied from, q - 1 or q - 2, is
    // already there.
    const int partition = random(0, 3);
    flags = (intra ? kMbIntra16x16 : kMbInter) | field;
    for (int list = 0; list < 2; ++list) {
      // A field macroblock of an Mbaff picture chooses among fields, twice as many as there are
      // frames. In field pictures the count already means fields.
      const int limit = scene.references[list] << (scene.structure == Structure::Mbaff && field ? 1 : 0);
      for (int q = 0; q < 4; ++q) {
        const bool same = partition == 0 ? q > 0 : partition == 1 ? q & 1 : partition == 2 ? q > 1 : false;
        MotionEntry& e = motion[4 * list + q];
        if (intra)
          e = {};
        else
          e = same ? motion[4 * list + (partition == 0   ? 0
                                        : partition == 1 ? q - 1
                                                         : q - 2)]
                   : entry(list, limit);
      }
    }
  };
  for (int i = 0; i < mb_count(); ++i) {
    constexpr u32 kField = kMbField;
    u32 field = is_field() ? kField : 0, col_field = field;
    if (scene.structure == Structure::Mbaff) {
      // Both macroblocks of a pair must agree on frame or field: the even one draws, the odd one
      // copies its flag.
      field = i & 1 ? records[i - 1].flags & kMbField : random(0, 1) ? kField : 0;
      col_field = i & 1 ? col.motion[i - 1].flags & kMbField : random(0, 1) ? kField : 0;
    }
    fill(records[i].flags, records[i].motion, field);
    fill(col.motion[i].flags, col.motion[i].motion, col_field);
  }
}

template <class Pel>
void MotionFixture<Pel>::randomize_weights() {
  WeightTables& w = slice.header.weights;
  for (int list = 0; list < 2; ++list)
    for (int i = 0; i < 32; ++i) {
      // A third of the entries keep their previous weights, so weighted and untouched references
      // appear side by side.
      if (random(0, 2) == 0) continue;
      w.luma_weight[list][i] = random(-20, 64);
      // Offsets are drawn on the 8-bit scale and moved up to the sample depth: 40 becomes 160 at
      // 10 bits.
      w.luma_offset[list][i] = random(-40, 40) << (kDepth - 8);
      for (int c = 0; c < 2; ++c) w.chroma_offset[list][c][i] = random(-20, 20) << (kDepth - 8);
    }
  w.used = true;
}

template <class Pel>
void MotionFixture<Pel>::start_slice() {
  // The slice set-up comes before the row. The row starts at column 0 with no context for a row
  // above and no buffer for levels.
  setup_mb_encoder_for_slice(*ctx_, slice);
  begin_mb_row(*ctx_, static_cast<const MbEncoderContext<Pel>*>(nullptr), 0, nullptr);
}

template <class Pel>
void MotionFixture<Pel>::begin(int mb_addr, int field_mb) {
  MbEncoderContext<Pel>& c = *ctx_;
  // In field pictures each macroblock is a field macroblock whatever the caller asks. Otherwise
  // the default of -1 means frame.
  c.field_mb = is_field() ? 1 : field_mb > 0;
  set_mb_qp(c, 30);
  begin_mb(c, mb_addr);
  // Lines of a field lie twice as far apart, so its vertical range is halved, from 32 to 16. The
  // reach beyond the picture is 16 samples sideways and 8 lines vertically, 4 in field pictures
  // and none in Mbaff.
  const int range = frame.settings.SearchPattern, vertical = range >> c.field_mb;
  const int px = luma.padding / 2, py = c.mbaff ? 0 : (px >> c.field_mb) / 2;
  MvWindow& w = c.me.window;
  // The window is relative to the macroblock and in whole samples. In a frame 96 wide, the first
  // column gets -16 to 32 and the last, at 80, gets -32 to 16. Field macroblocks lose one more
  // sample on each side.
  w.min_x = std::max(c.field_mb - c.mb_x - px, -range);
  w.max_x = std::min(px - c.mb_x - c.field_mb + luma.aligned_width - 16, range);
  w.min_y = std::max(c.field_mb - c.mb_y_field - py, -vertical);
  w.max_y = std::min(py - c.mb_y_field - c.field_mb + (luma.aligned_height >> c.field_mb) - 16, vertical);
  set_motion_search_qp(c.me, c.qp, c.field_mb);
  c.partitions = {};
  // Starting at the maximum lets the first candidate replace these values, and nothing carries
  // over from the macroblock before.
  c.search_best_cost = c.best_me_cost = c.best_bits = kMaxCost;
  c.best_cost = (1 << 30) - 1;
}

template <class Pel>
int MotionFixture<Pel>::sample(const DpbPicture& picture, int plane, int x, int y) const {
  const PlaneGeometry& g = geometry(plane);
  // A field is read with twice the stride and half the height; its origin already points to its
  // first line. In a field of a 96-line picture, y = 50 is clamped to 47.
  const int field = picture.flags & kPicFrame ? 0 : 1;
  x = std::clamp(x, 0, g.width - 1);
  y = std::clamp(y, 0, (g.height >> field) - 1);
  return picture.planes.get<Pel>(plane)[static_cast<ptrdiff_t>(y) * (g.stride << field) + x];
}

// The member definitions are in this source file, so other files can link only with these two
// instantiations.
template class MotionFixture<u8>;
template class MotionFixture<u16>;

}  // namespace h264
