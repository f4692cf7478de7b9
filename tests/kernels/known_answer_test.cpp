// The portable kernels against the formulas of H.264 and against values worked out by hand. The other tiers
// are compared with the portable one in tier_test.cpp.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <random>
#include <vector>

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"

namespace h264 {
namespace {

// u16 kernels default to 10 bits, so a test at 9 bits has to pass the depth.
template <class Pel>
const KernelTable<Pel>& kernels(int depth = sizeof(Pel) == 1 ? 8 : 10) {
  return kernel_table<Pel>(SimdTier::Portable, depth);
}

template <class Pel>
const KernelTableIntra<Pel>& intra(int depth = sizeof(Pel) == 1 ? 8 : 10) {
  return kernel_table_intra<Pel>(SimdTier::Portable, depth);
}

// --- interpolation ---

// A small reference plane whose samples are mostly at the ends of the range, where clipping matters.
template <class Pel>
struct Plane {
  // The plane is 48 x 48 and origin() is at row 8, column 8, so filters can read before the block
  // without leaving the vector.
  static constexpr int kStride = 48;
  int depth;
  std::vector<Pel> samples = std::vector<Pel>(kStride * 48);

  // The depth is also the seed, so each depth gets the same samples on every run.
  explicit Plane(int bits) : depth(bits) {
    std::mt19937 random(bits);
    const int max = (1 << bits) - 1;
    for (Pel& s : samples) s = Pel(random() % 3 == 0 ? random() % (max + 1) : (random() & 1) * max);
  }
  const Pel* origin() const { return &samples[8 * kStride + 8]; }
  int at(int x, int y) const { return origin()[y * kStride + x]; }
  int clip(int v) const { return std::clamp(v, 0, (1 << depth) - 1); }
};

// The six-tap filter without rounding. Its weights sum to 1 - 5 + 20 + 20 - 5 + 1 = 32, so a
// caller shifts by 5 after one pass and by 10 after two.
int taps(const std::function<int(int)>& s) {
  return s(-2) - 5 * s(-1) + 20 * s(0) + 20 * s(1) - 5 * s(2) + s(3);
}

// The luma sample at a position in quarter samples (clause 8.4.2.2.1, Figure 8-4).
template <class Pel>
int luma_sample(const Plane<Pel>& p, int qx, int qy) {
  // The shift rounds down for negative positions too, which check_halfpel_planes needs: qx = -4
  // gives x = -1.
  const int x = qx >> 2, y = qy >> 2;
  auto b = [&](int dy) { return p.clip((taps([&](int i) { return p.at(x + i, y + dy); }) + 16) >> 5); };
  auto h = [&](int dx) { return p.clip((taps([&](int i) { return p.at(x + dx, y + i); }) + 16) >> 5); };
  // The centre sample filters the unrounded sums of six rows and rounds and clips once at the end.
  // Clipping each row first would give other values at the ends of the range.
  auto j = [&] {
    return p.clip((taps([&](int k) { return taps([&](int i) { return p.at(x + i, y + k); }); }) + 512) >> 10);
  };
  auto avg = [](int a, int c) { return (a + c + 1) >> 1; };
  // The index is 4 * fy + fx in quarter samples. Positions with an odd part average two
  // neighbours: qx = 7, qy = 5 has fx = 3, fy = 1, so case 7 averages b in this row with h one
  // column to the right.
  switch (4 * (qy & 3) + (qx & 3)) {
    case 0:
      return p.at(x, y);
    case 1:
      return avg(p.at(x, y), b(0));
    case 2:
      return b(0);
    case 3:
      return avg(b(0), p.at(x + 1, y));
    case 4:
      return avg(p.at(x, y), h(0));
    case 5:
      return avg(b(0), h(0));
    case 6:
      return avg(b(0), j());
    case 7:
      return avg(b(0), h(1));
    case 8:
      return h(0);
    case 9:
      return avg(h(0), j());
    case 10:
      return j();
    case 11:
      return avg(j(), h(1));
    case 12:
      return avg(h(0), p.at(x, y + 1));
    case 13:
      return avg(h(0), b(1));
    case 14:
      return avg(j(), b(1));
    default:
      return avg(h(1), b(1));
  }
}

template <class Pel>
void check_luma(int depth) {
  const Plane<Pel> plane(depth);
  for (int wide : {0, 1}) {
    const int width = 4 << wide;
    for (int position = 0; position < 16; ++position) {
      const int fx = position % 4, fy = position / 4;
      // Quarter positions 1 and 3 share a kernel, and the last two arguments tell them apart. fx =
      // 3, fy = 2 gives kind 3 * 2 + 1 = 7 with the first flag set.
      const int kind = 3 * (fy == 3 ? 1 : fy) + (fx == 3 ? 1 : fx);
      std::array<Pel, 16 * 16> out{};
      kernels<Pel>(depth).luma_qpel[wide][kind](out.data(), plane.origin(), 16, plane.kStride, fx == 3,
                                                fy == 3);
      for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < width; ++x) {
          ASSERT_EQ(out[16 * y + x], luma_sample(plane, 4 * x + fx, 4 * y + fy))
              << "depth " << depth << " width " << width << " position " << position;
        }
      }
    }
  }
}

// Each output row of 128 holds four planes 32 apart: whole samples, then those half a sample to
// the right, half a sample down, and both. The output starts three rows above the origin and one
// column to its left.
template <class Pel>
void check_halfpel_planes(int depth) {
  const Plane<Pel> plane(depth);
  constexpr int kWidth = 18, kHeight = 16;
  std::vector<Pel> out(128 * (kHeight + 6));
  kernels<Pel>(depth).halfpel_planes(plane.origin(), out.data(), kWidth, kHeight, plane.kStride);
  for (int row = 0; row < kHeight + 6; ++row) {
    for (int x = 0; x < kWidth + 2; ++x) {
      const Pel* at = &out[128 * row + x];
      const int qx = 4 * (x - 1), qy = 4 * (row - 3);
      ASSERT_EQ(at[0], luma_sample(plane, qx, qy));
      ASSERT_EQ(at[32], luma_sample(plane, qx + 2, qy));
      // The two planes with vertical half samples are compared only for rows 2 to kHeight + 2,
      // which are y = -1 to 15.
      if (row < 2 || row > kHeight + 2) continue;
      ASSERT_EQ(at[64], luma_sample(plane, qx, qy + 2));
      ASSERT_EQ(at[96], luma_sample(plane, qx + 2, qy + 2));
    }
  }
}

TEST(Interpolation, LumaIsThatOfTheStandardAtEveryPosition) {
  check_luma<u8>(8);
  check_luma<u16>(9);
  check_luma<u16>(10);
}

TEST(Interpolation, HalfSamplePlanesHoldTheFourNeighboursOfEachSample) {
  check_halfpel_planes<u8>(8);
  check_halfpel_planes<u16>(9);
  check_halfpel_planes<u16>(10);
}

TEST(Interpolation, ChromaWeightsTheFourNearestSamples) {
  const Plane<u16> plane(10);
  for (int dy = 0; dy < 8; ++dy) {
    for (int dx = 0; dx < 8; ++dx) {
      std::array<u16, 64> out{};
      kernels<u16>().chroma_mc[2](out.data(), plane.origin(), 8, plane.kStride, dx, dy);
      for (int i = 0; i < 64; ++i) {
        const int x = i % 8, y = i / 8;
        // The weights sum to 64, hence 32 for rounding and the shift by 6. For dx = 2, dy = 4 they
        // are 24, 8, 24 and 8.
        const int expected = ((8 - dx) * (8 - dy) * plane.at(x, y) + dx * (8 - dy) * plane.at(x + 1, y) +
                              (8 - dx) * dy * plane.at(x, y + 1) + dx * dy * plane.at(x + 1, y + 1) + 32) >>
                             6;
        ASSERT_EQ(out[i], expected);
      }
    }
  }
}

// --- intra prediction ---

// p[x, -1] and p[-1, y] of the standard, from gathered neighbours. The corner is x = -1 or y = -1.
struct Neighbours {
  // top and left point four samples into the arrays, so that index -1 is valid. The pointers refer
  // to this object's own arrays, so a copy would still point into the original.
  std::array<u8, 40> top_row, left_column;
  u8* top = &top_row[4];
  u8* left = &left_column[4];

  explicit Neighbours(unsigned seed) {
    std::mt19937 random(seed);
    for (u8& s : top_row) s = u8(random());
    for (u8& s : left_column) s = u8(random());
    // Both edges meet in one corner sample, so it must have the same value seen from either side.
    left[-1] = top[-1];
  }
};

// The directional predictions of clauses 8.3.1.2.4 to 8.3.1.2.9 and 8.3.2.2.5 to 8.3.2.2.10, size 4 or 8.
int directional_sample(const Neighbours& n, int mode, int size, int x, int y) {
  auto t = [&](int i) { return int(n.top[i]); };
  auto l = [&](int i) { return int(n.left[i]); };
  auto two = [](int a, int b) { return (a + b + 1) >> 1; };
  auto three = [](int a, int b, int c) { return (a + 2 * b + c + 2) >> 2; };
  switch (mode) {
    case kIntraDiagDownLeft:
      // The last sample would need t(2 * size), one past the row, so the final neighbour is used
      // twice.
      if (x == size - 1 && y == size - 1) return three(t(2 * size - 2), t(2 * size - 1), t(2 * size - 1));
      return three(t(x + y), t(x + y + 1), t(x + y + 2));
    case kIntraDiagDownRight:
      if (x > y) return three(t(x - y - 2), t(x - y - 1), t(x - y));
      if (x < y) return three(l(y - x - 2), l(y - x - 1), l(y - x));
      return three(t(0), t(-1), l(0));
    case kIntraVerticalRight: {
      // z selects the formula: even values average two samples, odd ones filter three, -1 is
      // centred on the corner and lower ones use the left column. In size 4, x = 0, y = 3 gives z
      // = -3 and filters l(2), l(1), l(0).
      const int z = 2 * x - y, i = x - (y >> 1);
      if (z >= 0 && z % 2 == 0) return two(t(i - 1), t(i));
      if (z >= 0) return three(t(i - 2), t(i - 1), t(i));
      if (z == -1) return three(l(0), l(-1), t(0));
      return three(l(y - 2 * x - 1), l(y - 2 * x - 2), l(y - 2 * x - 3));
    }
    case kIntraHorizontalDown: {
      // The same scheme as for vertical right, with x and y and the two edges exchanged.
      const int z = 2 * y - x, i = y - (x >> 1);
      if (z >= 0 && z % 2 == 0) return two(l(i - 1), l(i));
      if (z >= 0) return three(l(i - 2), l(i - 1), l(i));
      if (z == -1) return three(l(0), l(-1), t(0));
      return three(t(x - 2 * y - 1), t(x - 2 * y - 2), t(x - 2 * y - 3));
    }
    case kIntraVerticalLeft: {
      const int i = x + (y >> 1);
      return y % 2 == 0 ? two(t(i), t(i + 1)) : three(t(i), t(i + 1), t(i + 2));
    }
    default: {
      const int z = x + 2 * y, i = y + (x >> 1), last = size - 1;
      // Positions beyond the left column repeat its last sample. In size 4 the limit is z = 5: x =
      // 1, y = 2 still filters l(2), l(3), l(3), and later positions are plain l(3).
      if (z > 2 * size - 3) return l(last);
      if (z == 2 * size - 3) return three(l(last - 1), l(last), l(last));
      return z % 2 == 0 ? two(l(i), l(i + 1)) : three(l(i), l(i + 1), l(i + 2));
    }
  }
}

TEST(IntraPrediction, DirectionalModesAreThoseOfTheStandard) {
  for (unsigned seed = 0; seed < 20; ++seed) {
    const Neighbours n(seed);
    // Relies on the directional modes being numbered without gaps from kIntraDiagDownLeft to the
    // end.
    for (int mode = kIntraDiagDownLeft; mode < kIntraModeCountNxN; ++mode) {
      std::array<u8, 64> small{}, large{};
      intra<u8>().i4x4[mode](small.data(), n.top, n.left);
      intra<u8>().i8x8[mode](large.data(), n.top, n.left);
      for (int i = 0; i < 16; ++i) {
        ASSERT_EQ(small[i], directional_sample(n, mode, 4, i % 4, i / 4)) << mode;
      }
      for (int i = 0; i < 64; ++i) {
        ASSERT_EQ(large[i], directional_sample(n, mode, 8, i % 8, i / 8)) << mode;
      }
    }
  }
}

TEST(IntraPrediction, PredictAndMeasureSearchAgreesWithThePredictors) {
  std::mt19937 random(1);
  std::array<u8, 256> mb, blocks;
  for (u8& s : mb) s = u8(random());
  // Rearranges the macroblock into sixteen runs of 16 samples, one for each 4x4 block, counted row
  // by row.
  intra<u8>().load_src(blocks.data(), mb.data());
  for (int block = 0; block < 16; ++block) {
    const Neighbours n(block);
    const int x = 4 * (block % 4), y = 4 * (block / 4);
    std::array<u8, 16> out{}, expected;
    Intra4x4SadState<u8> state;
    // begin sets up the state once for the block; the calls for each mode then work from it.
    intra<u8>().begin(state, n.top, n.left, &blocks[16 * block], out.data());
    for (int mode = 0; mode < kIntraModeCountNxN; ++mode) {
      if (mode == kIntraDc) continue;
      intra<u8>().i4x4[mode](expected.data(), n.top, n.left);
      u32 sad = 0;
      for (int i = 0; i < 16; ++i) sad += std::abs(expected[i] - mb[16 * (y + i / 4) + x + i % 4]);
      EXPECT_EQ(intra<u8>().sad[mode](state), sad) << mode;
      // Must follow the sad call of the same mode, as the prediction it writes to out is the one
      // held in the state.
      intra<u8>().store_pred(state);
      EXPECT_EQ(out, expected) << mode;
    }
  }
}

TEST(IntraPrediction, PlaneAndDcModes) {
  std::array<u8, 256> out;
  std::array<u8, 17> full, empty{};
  full.fill(255);
  empty[0] = 255;  // the corner
  intra<u8>().i16x16[kI16Plane](out.data(), &full[1], &empty[1]);
  // Only the left edge has a slope: V = 8 * (0 - 255) = -2040 and c = (5 * V + 32) >> 6 = -159.
  // Row 0 is (16 * 255 + 7 * 159 + 16) >> 5 = 162, row 15 is (4080 - 8 * 159 + 16) >> 5 = 88.
  EXPECT_EQ(out[0], 162);
  EXPECT_EQ(out[15], 162);
  EXPECT_EQ(out[255], 88);
  intra<u8>().chroma420[kIChromaPlane](out.data(), &full[1], &empty[1]);
  // Here V = 4 * (0 - 255) = -1020 and c = (34 * V + 32) >> 6 = -542, so row 0 is (4080 + 3 * 542
  // + 16) >> 5 = 178.
  EXPECT_EQ(out[0], 178);
  EXPECT_EQ(out[63], 60);

  std::array<u8, 17> ramp{};
  for (int i = 0; i < 16; ++i) ramp[i + 1] = u8(16 * i);
  intra<u8>().i16x16[kI16Plane](out.data(), &ramp[1], &ramp[1]);
  // The corner is 0 and not -16, so H = V = 6400 and both slopes are 500: (16 * 480 - 14 * 500 +
  // 16) >> 5 = 21. At the far corner the sum gives 490, which is clipped to 255.
  EXPECT_EQ(out[0], 21);
  EXPECT_EQ(out[3], 68);
  EXPECT_EQ(out[255], 255);

  // The vertical slope of a tall block is that of 16x16.
  intra<u8>().chroma422[kIChromaPlane](out.data(), &full[1], &empty[1]);
  EXPECT_EQ(out[0], 162);
  EXPECT_EQ(out[8 * 15], 88);

  std::array<u16, 17> peak, zero{};
  peak.fill(511);
  zero[0] = 511;
  std::array<u16, 64> high;
  intra<u16>(9).chroma420[kIChromaPlane](high.data(), &peak[1], &zero[1]);
  EXPECT_LE(*std::max_element(high.begin(), high.end()), 511);

  // The DC predictors take ready means, one for each 4x4 block, and no left edge. chroma420 reads
  // them row by row, the two others column by column: in chroma422 sample 100 is in block row 3,
  // column 1, and takes dc[4 + 3].
  const std::array<u8, 16> dc = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  intra<u8>().chroma420[kIChromaDc](out.data(), dc.data(), nullptr);
  EXPECT_EQ((std::array{out[0], out[4], out[32], out[36]}), (std::array<u8, 4>{0, 1, 2, 3}));
  intra<u8>().chroma422[kIChromaDc](out.data(), dc.data(), nullptr);
  EXPECT_EQ((std::array{out[0], out[4], out[32], out[100]}), (std::array<u8, 4>{0, 4, 1, 7}));
  intra<u8>().chroma444[kIChromaDc](out.data(), dc.data(), nullptr);
  EXPECT_EQ((std::array{out[0], out[4], out[64], out[255]}), (std::array<u8, 4>{0, 4, 1, 15}));
}

TEST(IntraPrediction, ReferenceFilterFollowsAvailability) {
  struct Case {
    bool corner, top, left;
    int new_corner, top0, top7, top8, left0;
  };
  // With everything available the corner becomes (50 + 2 * 100 + 200 + 2) >> 2 = 113. Without the
  // left edge the corner itself takes its place: (3 * 100 + 200 + 2) >> 2 = 125. Without the top
  // edge, that row stays as it was.
  const Case cases[] = {{true, true, true, 113, 175, 160, 80, 63},
                        {false, true, true, 100, 200, 160, 80, 50},
                        {true, true, false, 125, 175, 160, 80, 50},
                        {true, false, true, 88, 200, 200, 40, 63},
                        {false, false, true, 100, 200, 200, 40, 50}};
  for (const Case& c : cases) {
    std::array<u8, 17> top;
    std::array<u8, 9> left;
    // The step from 200 to 40 lies between top samples 7 and 8, so their results show that the
    // filter runs across it: (200 + 2 * 200 + 40 + 2) >> 2 = 160 and (200 + 2 * 40 + 40 + 2) >> 2
    // = 80.
    std::fill(top.begin(), top.begin() + 9, 200);
    std::fill(top.begin() + 9, top.end(), 40);
    left.fill(50);
    top[0] = left[0] = 100;
    intra<u8>().filter_i8x8_refs(&top[1], &left[1], c.corner, c.top, c.left);
    EXPECT_EQ(top[0], c.new_corner);
    EXPECT_EQ(left[0], c.new_corner);
    EXPECT_EQ((std::array<int, 4>{top[1], top[8], top[9], left[1]}),
              (std::array<int, 4>{c.top0, c.top7, c.top8, c.left0}));
  }
}

// --- measures ---

TEST(Distortion, WorstBlocksDoNotOverflow) {
  // The signs that drive a Hadamard transform to its largest sum.
  constexpr int kSigns[16] = {0, 1, 1, 0, 1, 0, 1, 0, 1, 1, 0, 0, 0, 0, 0, 0};
  std::array<u16, 256> a, b;
  for (int i = 0; i < 256; ++i) {
    const int up = kSigns[4 * ((i / 16) % 4) + i % 4];
    a[i] = u16(up * 1023);
    // b is the complement of a, so each difference is 1023 or -1023.
    b[i] = u16(1023 - a[i]);
  }
  // Each 4x4 block has 16 coefficients of size 4 * 1023, together 65472. That just fits in 16
  // bits, but the sum of two blocks doesn't.
  EXPECT_EQ(kernels<u16>().satd.packed[2](a.data(), b.data()), 16u * 65472);
  EXPECT_EQ(kernels<u16>().sad.packed[2](a.data(), b.data()), 261888u);
  EXPECT_EQ(kernels<u16>().ssd.packed[2](a.data(), b.data()), 267911424u);
  u16 parts[4];
  EXPECT_EQ(kernels<u16>().sad_s16[3](a.data(), b.data(), 16, parts), 261888u);
  EXPECT_EQ(parts[3], 65472);
}

TEST(Distortion, SatdIsNotHalvedAndAveragesRoundUp) {
  std::array<u8, 16> a{}, ramp, ones;
  for (int i = 0; i < 16; ++i) ramp[i] = u8(i % 4);
  ones.fill(1);
  EXPECT_EQ(kernels<u8>().satd.packed[0](a.data(), ones.data()), 16u);
  // Each row 0, 1, 2, 3 transforms to sums of size 6, 4, 0 and 2, together 12; four equal rows
  // make 48.
  EXPECT_EQ(kernels<u8>().satd.packed[0](a.data(), ramp.data()), 48u);
  EXPECT_EQ(kernels<u8>().sad.avg[0](a.data(), a.data(), ones.data(), 4, 4, 4), 16u);
  EXPECT_EQ(kernels<u8>().ssd.h[0](a.data(), ones.data(), 4, 4, 0), 0u);
}

TEST(Distortion, WeightedReferenceIsClippedBeforeTheDifference) {
  std::array<u8, 256> cur, ref;
  cur.fill(0);
  ref.fill(3);
  u16 parts[4];
  EXPECT_EQ(kernels<u8>().wsad[3](cur.data(), ref.data(), 16, parts, 1, 0, 1, 1), 512u);
  // 3 * 127 = 381 is clipped to 255 for each of the 64 samples; in the next call -3 is clipped to
  // 0.
  EXPECT_EQ(kernels<u8>().wsad[0](cur.data(), ref.data(), 16, nullptr, 127, 0, 0, 0), 64u * 255);
  EXPECT_EQ(kernels<u8>().wsad[0](cur.data(), ref.data(), 16, nullptr, -1, 0, 0, 0), 0u);
}

TEST(Statistics, ActivityTruncatesItsMeansAndBrightnessRounds) {
  std::array<u8, 256> block{};
  block[0] = 255;
  // The index selects blocks of 4x4, 8x8 or 16x16. For 4x4 the mean is 255 / 16 = 15, so the sum
  // is 240 + 15 * 15 = 465; for 8x8 it is 3, giving 252 + 63 * 3 = 441; for 16x16 it is 0, giving
  // 255.
  EXPECT_EQ(kernels<u8>().mad_16x16[0](block.data()), 465u);
  EXPECT_EQ(kernels<u8>().mad_16x16[1](block.data()), 441u);
  EXPECT_EQ(kernels<u8>().mad_16x16[2](block.data()), 255u);
  u32 mean, range;
  kernels<u8>().minmax_mean_16x16(block.data(), &mean, &range);
  // (255 + 128) / 256 gives 1, where truncation alone would give 0.
  EXPECT_EQ(mean, 1u);
  EXPECT_EQ(range, 382u);
}

TEST(Statistics, CoefficientWeightAndEnergyDifferByWidth) {
  std::array<i16, 64> narrow{};
  std::array<i32, 64> wide{};
  narrow[63] = 1000;
  narrow[0] = 16000;
  wide[63] = 65472;
  wide[1] = -3;
  EXPECT_EQ(kernels<u8>().weighted_coef_sum_8x8(narrow.data()), 828u);
  EXPECT_EQ(kernels<u16>().weighted_coef_sum_8x8(wide.data()), 27105u);
  // The first sum starts at the largest u32. Adding 1 to it below wraps to 0, so the sums don't
  // saturate.
  u32 sums[64] = {0xFFFFFFFF};
  kernels<u16>().accumulate_coef_energy_16x16(wide.data(), sums);
  EXPECT_EQ(sums[1], 4u);
  narrow[0] = 1;
  kernels<u8>().accumulate_coef_energy_16x16(narrow.data(), sums);
  EXPECT_EQ(sums[0], 0u);
}

TEST(Statistics, PartitionMinimaSurviveSumsBeyond16Bits) {
  u16 minima[8];
  std::fill(minima, minima + 8, 65535);
  // Blocks 0 and 2 together cost 80000. That must leave the minimum at 65535; cut to 16 bits it
  // would be 14464 and win wrongly.
  const u16 costs[4] = {40000, 0, 40000, 0};
  kernels<u8>().track_partition_minima(costs, minima);
  EXPECT_EQ((std::vector<u16>(minima, minima + 8)),
            (std::vector<u16>{40000, 0, 40000, 0, 65535, 0, 40000, 40000}));
}

TEST(Statistics, SsimOfFlatPlanesAndOfPlanesTooSmallForAWindow) {
  constexpr int kWidth = 18, kHeight = 16;
  std::vector<u8> white(kWidth * kHeight, 255), black(kWidth * kHeight, 0), dark(kWidth * kHeight, 39);
  std::vector<u32> sums(5 * kWidth);
  auto ssim = [&](const std::vector<u8>& a, const std::vector<u8>& b, int w, int h, int field) {
    return kernels<u8>().ssim_8x8(a.data(), b.data(), w, h, kWidth, field, sums.data());
  };
  EXPECT_EQ(ssim(white, white, kWidth, kHeight, 0), 1.0);
  // Flat planes leave only the brightness term, C / (255 * 255 + C) with C = (0.01 * 255)^2, which
  // is 1 / 10001. Each field has 8 lines here, just enough for a window.
  EXPECT_NEAR(ssim(white, black, kWidth, kHeight, 1), 1 / 10001.0, 1e-9);
  EXPECT_EQ(ssim(dark, black, kWidth, kHeight, 0), 1.0);  // dark windows do not count
  EXPECT_EQ(ssim(white, black, 6, kHeight, 0), 1.0);
  // With 14 rows a field has only 7 lines, so no 8x8 window fits and the result is 1, as for the
  // width of 6 above.
  EXPECT_EQ(ssim(white, black, kWidth, 14, 1), 1.0);
}

// --- transforms, weights ---

TEST(Transform, ForwardGoesRowsFirstAndInverseRounds) {
  alignas(32) i16 block[64], coef[64];
  // The checkerboard equals its own transpose, so an exact transform would give the same result in
  // either order of passes. Only rounding can tell them apart.
  for (int i = 0; i < 64; ++i) block[i] = (i / 8 + i % 8) % 2 == 0 ? 255 : -255;
  kernels<u8>().fdct_8x8(block, coef);
  EXPECT_EQ((std::vector<i16>(coef, coef + 8)), (std::vector<i16>{0, -4, 0, -4, 0, 4, 0, -4}));
  EXPECT_EQ((std::vector<i16>(coef + 56, coef + 64)),
            (std::vector<i16>{0, 2468, 0, 3460, 0, 5437, 0, 15318}));

  std::fill(coef, coef + 64, 0);
  // This is row 1, column 1. The first sample gets 256 * 1.5 * 1.5 = 576 and (576 + 32) >> 6 = 9;
  // the last of that row gets (-576 + 32) >> 6 = -9.
  coef[9] = 256;
  kernels<u8>().idct_8x8(block, coef);
  EXPECT_EQ((std::vector<i16>(block, block + 8)), (std::vector<i16>{9, 8, 5, 2, -2, -4, -7, -9}));
  EXPECT_EQ((std::vector<i16>(block + 56, block + 64)), (std::vector<i16>{-9, -7, -4, -2, 2, 5, 8, 9}));
}

TEST(Transform, ResidualCostSaturatesOnlyForWideSamples) {
  std::array<u8, 64> src{}, pred{};
  std::array<u16, 64> weights, wide_src, wide_pred{};
  weights.fill(65535);
  src[0] = 100;
  EXPECT_EQ(kernels<u8>().residual_8x8_cost(src.data(), pred.data(), 8, 8, weights.data()), 64);
  src.fill(255);
  EXPECT_EQ(kernels<u8>().residual_8x8_cost(src.data(), pred.data(), 8, 8, weights.data()), 5);
  weights.fill(40000);
  // The DC coefficient of this flat block is 64 * 1023 = 65472, beyond a signed 16-bit value; for
  // bytes it is at most 64 * 255 = 16320.
  wide_src.fill(1023);
  EXPECT_EQ(kernels<u16>().residual_8x8_cost(wide_src.data(), wide_pred.data(), 8, 8, weights.data()), 5);
}

TEST(WeightedPrediction, ClipsAtTheDepthAndRoundsTheOffsets) {
  std::array<u8, 16> a, b;
  a.fill(255);
  b.fill(0);
  kernels<u8>().weight_bi[0](a.data(), a.data(), b.data(), 4, 4, 32, -3, 32, -4, 32, 6);
  // (255 * 32 + 0 * 32 + 32) >> 6 = 128, and the two offsets combine to (-3 - 4 + 1) >> 1 = -3.
  EXPECT_EQ(a[15], 128 - 3);
  kernels<u8>().weight_uni[0](a.data(), 4, 4, 1, -126, 0, 0);
  // Depends on the call before it: a holds 125, and 125 - 126 = -1 is clipped to 0.
  EXPECT_EQ(a[15], 0);
  for (int depth : {9, 10}) {
    std::array<u16, 16> row;
    row.fill(300);
    kernels<u16>(depth).row_weighted_pred(row.data(), row.data(), 127, 0, 16, 5, 16);
    // 300 * 127 / 32 is about 1191, above the maximum at both depths, so the result shows which
    // depth's limit the kernel applies.
    EXPECT_EQ(row[0], (1 << depth) - 1);
  }
}

}  // namespace
}  // namespace h264
