// Every pipeline in every processor tier: what it reconstructs must be what a decoder makes of its levels,
// and all that it reports must be what the portable form reports.
#include "transform/tq.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "plain_decoder.h"
#include "transform/quant_tables.h"

namespace h264 {
namespace {

// The order carries meaning: values index kShapes and the list of luma functions in code(),
// everything from kChroma420 on is chroma, and among luma kinds everything from kInter4x4 on is
// inter.
enum Kind : int {
  kIntra4x4,
  kIntra8x8,
  kIntra16x16,
  kInter4x4,
  kInter8x8,
  kChroma420,
  kChroma422,
  kChroma444,
  kKinds
};

// Geometry of one kind. Source and prediction are packed at a stride of width, while the
// reconstruction uses recon_stride, so a 4x4 block is read at stride 4 and written at stride 16.
// With dc set, the DC coefficients are coded apart from the blocks.
struct Shape {
  const char* name;
  int width, height, transform, recon_stride;
  bool dc;
};

// One entry for each Kind, in the same order.
constexpr Shape kShapes[kKinds] = {
    {"intra4x4", 4, 4, 4, 16, false},         {"intra8x8", 8, 8, 8, 16, false},
    {"intra16x16", 16, 16, 4, 16, true},      {"inter16x16_4x4", 16, 16, 4, 16, false},
    {"inter16x16_8x8", 16, 16, 8, 16, false}, {"chroma420", 8, 8, 4, 8, true},
    {"chroma422", 8, 16, 4, 8, true},         {"chroma444", 16, 16, 4, 16, true},
};

struct Coding {
  int depth, qp;
  bool cabac, field, inter_slice;
};

template <class Pel>
struct Block {
  alignas(64) Pel src[256], pred[256];
};

// Everything a pipeline writes, with guard values on both sides of each buffer: 16 entries around
// recon and levels, 8 around dc_levels. The payload therefore starts at index 16 or 8.
template <class Pel>
struct Coded {
  std::vector<Pel> recon = std::vector<Pel>(256 + 32, 77);
  std::vector<i16> levels = std::vector<i16>(256 + 32, 99), dc_levels = std::vector<i16>(16 + 16, 99);
  u32 result = 0, mask = 0;
  i32 dc_coded = 0;

  const Pel* picture() const { return recon.data() + 16; }
  // The fixed offsets are guard plus payload: 272 = 16 + 256 and 24 = 8 + 16. A smaller kind that
  // writes past its own blocks but within the payload is not noticed here.
  bool guards_intact() const {
    for (int i = 0; i < 16; ++i) {
      if (recon[i] != 77 || recon[272 + i] != 77 || levels[i] != 99 || levels[272 + i] != 99) return false;
      if (i < 8 && (dc_levels[i] != 99 || dc_levels[24 + i] != 99)) return false;
    }
    return true;
  }
};

// Keeps the weights beside the tables made from them, as the pipelines use the tables and Decoder
// works from the weights alone. The parameters point into tables, so a copy made after set() would
// still refer to the first object's rows.
struct Quant {
  QuantTables tables;
  ScalingWeights weights;
  QuantParams luma4x4{}, luma8x8{}, cb{};

  Quant(const ScalingWeights& w, int optimization) : weights(w) {
    fill_quant_tables(tables, w, optimization);
  }
  // Has to run before code() for each new Coding. Chroma is set up for plane 0 only, with a QP
  // offset of 2 that Decoder repeats.
  void set(const Coding& s) {
    const QuantSlice slice = {s.depth, s.cabac, s.inter_slice, false};
    set_luma_quant(luma4x4, luma8x8, tables, slice, s.qp);
    set_chroma_quant(cb, tables, slice, 0, s.qp, 2);
    // Neither setter is given the field flag, so it is stored separately, and in all three sets.
    luma4x4.field = luma8x8.field = cb.field = s.field;
  }
};

// Runs one pipeline and gathers its outputs in one form for luma and chroma. Output pointers skip
// the guards. Fields that the kernel leaves alone stay zero, because the block descriptor is
// value-initialised.
template <class Pel>
Coded<Pel> code(const KernelTableTq<Pel>& t, Kind kind, const Block<Pel>& in, const Quant& q) {
  Coded<Pel> out;
  if (kind >= kChroma420) {
    TqChromaBlock<Pel> b{};
    b.src[0] = in.src, b.pred[0] = in.pred, b.recon[0] = out.recon.data() + 16;
    b.dc_levels[0] = out.dc_levels.data() + 8, b.ac_levels[0] = out.levels.data() + 16;
    auto* f = kind == kChroma420 ? t.chroma420 : kind == kChroma422 ? t.chroma422 : t.chroma444;
    out.result = f(b, q.cb, 0);
    out.mask = b.ac_mask[0];
    out.dc_coded = b.dc_coded[0];
  } else {
    TqLumaBlock<Pel> b{};
    b.src = in.src, b.pred = in.pred, b.recon = out.recon.data() + 16;
    b.dc_levels = out.dc_levels.data() + 8, b.levels = out.levels.data() + 16;
    // In the order of the first five kinds, since kind is the index.
    typename KernelTableTq<Pel>::Luma* const f[] = {t.intra4x4, t.intra8x8, t.intra16x16, t.inter16x16_4x4,
                                                    t.inter16x16_8x8};
    out.result = f[kind](b, kShapes[kind].transform == 8 ? q.luma8x8 : q.luma4x4);
    out.mask = b.coded_mask;
    out.dc_coded = b.dc_coded;
  }
  return out;
}

// Whether the caller may read the levels of block k.
template <class Pel>
bool coded(const Coded<Pel>& c, Kind kind, int k) {
  const Shape& s = kShapes[kind];
  // These kinds flag block k in bit k of the result, counted from the lowest.
  if (s.transform == 8 || kind == kIntra4x4) return c.result >> k & 1;
  // The mask counts the other way, with block 0 in the highest used bit: 16 blocks put it at
  // 0x8000, and the 4 blocks of chroma 4:2:0 put it at 8.
  return c.mask >> (s.width * s.height / 16 - 1 - k) & 1;
}

// Rebuilds the picture from levels, prediction and weights, without the quantiser tables. Holds
// pointers into q.weights, so q must outlive it.
template <class Pel>
class Decoder {
 public:
  Decoder(const Coding& s, const Quant& q, Kind kind) : s_(s), shape_(kShapes[kind]), kind_(kind) {
    const bool chroma = kind >= kChroma420;
    // Luma takes intra or inter from the kind itself, chroma from the slice.
    inter_ = chroma ? s.inter_slice : kind >= kInter4x4;
    // Lists 0 and 1 serve intra luma and the first chroma plane, 3 and 4 the same for inter.
    w4x4_ = q.weights.w4x4[3 * inter_ + chroma];
    w8x8_ = q.weights.w8x8[inter_];
    // The chroma table is applied to the QP without its depth part, and 6 for each bit above 8 is
    // added afterwards. The 2 is the offset given in Quant::set.
    qp_ = (chroma ? ChromaQpTable[std::min(s.qp + 2, 51)] : s.qp) + 6 * (s.depth - 8);
  }

  // The picture at a stride of its width; range: the highest value on the way.
  std::vector<Pel> decode(const Block<Pel>& in, const Coded<Pel>& c, plain_decoder::Range& range) const {
    // Stays zero when no DC levels are coded, and is then still put into each block.
    int dc[16] = {};
    if (shape_.dc && c.dc_coded) decode_dc(c.dc_levels.data() + 8, dc, range);
    std::vector<Pel> out(shape_.width * shape_.height);
    const int n = shape_.transform, across = shape_.width / n;
    for (int k = 0; k < across * shape_.height / n; ++k) {
      // Levels of a block that is not flagged are not to be read, so a null pointer stands for all
      // zeros.
      const i16* levels = coded(c, kind_, k) ? c.levels.data() + 16 + k * n * n : nullptr;
      // Raster position of the block's first sample. In chroma 4:2:2, two blocks across, k = 3
      // gives 1 * 4 * 8 + 1 * 4 = 36, which is column 4 of row 4.
      const int first = k / across * n * shape_.width + k % across * n;
      n == 4 ? decode_block<4>(levels, dc[k], &in.pred[first], &out[first], range)
             : decode_block<8>(levels, 0, &in.pred[first], &out[first], range);
    }
    return out;
  }

 private:
  void decode_dc(const i16* levels, int* dc, plain_decoder::Range& range) const {
    using plain_decoder::scaled;
    const int across = shape_.width / 4, down = shape_.height / 4, n = across * down;
    // The eight DC coefficients of 4:2:2 are scaled at a QP higher by 3. All DC coefficients use
    // the weight at position 0.
    const int qp = n == 8 ? qp_ + 3 : qp_, scale = plain_decoder::level_scale4x4(qp, 0, 0, w4x4_[0]);
    // Puts the levels into raster order: 4:2:0 already has it, 4:2:2 comes column by column, so
    // that i = 1 lands at 2 and i = 4 at 1, and 16 coefficients follow the frame or field scan.
    for (int i = 0; i < n; ++i)
      dc[n == 4 ? i : n == 8 ? i % 4 * 2 + i / 4 : Scan4x4[s_.field][i]] = levels[i];
    // The transform precedes the scaling here, the reverse of what happens to the other
    // coefficients, so rounding acts on the transformed sums.
    plain_decoder::inverse_dc(dc, across, down);
    for (int i = 0; i < n; ++i) {
      // 4:2:0 shifts down by 5 without rounding; the larger planes round within scaled().
      dc[i] = range(n == 4 ? (dc[i] * scale * (1 << (qp / 6))) >> 5 : scaled(dc[i] * scale, qp, 6));
    }
  }

  template <int N>
  void decode_block(const i16* levels, int dc, const Pel* pred, Pel* out, plain_decoder::Range& range) const {
    int d[N][N] = {};
    // Starts at 1 if the DC is coded apart, which leaves slot 0 of the levels unread, and does not
    // run at all for a null pointer.
    for (int i = shape_.dc; levels && i < N * N; ++i) {
      const int at = (N == 4 ? Scan4x4[s_.field] : Scan8x8[s_.field])[i], x = at % N, y = at / N;
      // Without CABAC an 8x8 block is held as four interleaved runs of 16: coefficient 5 is the
      // second of run 1 and stands at 16 + 1 = 17.
      const int level = levels[N == 8 && !s_.cabac ? 16 * (i % 4) + i / 4 : i];
      d[y][x] =
          N == 4 ? plain_decoder::scaled(level * plain_decoder::level_scale4x4(qp_, x, y, w4x4_[at]), qp_, 4)
                 : plain_decoder::scaled(level * plain_decoder::level_scale8x8(qp_, x, y, w8x8_[at]), qp_, 6);
    }
    // Already scaled by decode_dc, and set even for a block without levels, which may still carry
    // a DC difference.
    if (shape_.dc) d[0][0] = dc;
    plain_decoder::inverse(d, range);
    for (int y = 0; y < N; ++y) {
      for (int x = 0; x < N; ++x) {
        const int at = y * shape_.width + x;
        out[at] = static_cast<Pel>(std::clamp(pred[at] + d[y][x], 0, (1 << s_.depth) - 1));
      }
    }
  }

  Coding s_;
  const Shape& shape_;
  Kind kind_;
  bool inter_;
  const u8 *w4x4_, *w8x8_;
  int qp_;
};

// Pictures of growing contrast; the last ones reach every extreme of the transforms.
template <class Pel>
Block<Pel> make_block(std::mt19937& rng, int pattern, int depth) {
  const int max = (1 << depth) - 1;
  const auto pick = [&](int lo, int hi) { return std::uniform_int_distribution<int>(lo, hi)(rng); };
  Block<Pel> b;
  // The frequencies and the lift are drawn once, so that they hold for the whole block.
  const int fx = pick(0, 7), fy = pick(0, 7), lift = pick(-max, max);
  for (int i = 0; i < 256; ++i) {
    const int x = i % 16, y = i / 16;
    int pred = pick(0, max), src = pred;
    switch (pattern) {
      case 0:
        break;
      case 1:
        // The factor keeps the noise in proportion to the depth: 1 at 8 bits, 2 at 9 and 4 at 10.
        src = pred + pick(-3, 3) * (max / 255);
        break;
      case 2:
        src = pred + pick(-20, 20) * (max / 255);
        break;
      case 3:
        src = pred + lift;
        break;
      case 4:
        src = pick(0, max);
        break;
      case 5:
        // Prediction and source stand at opposite ends, so every difference is plus or minus max.
        src = pick(0, 1) * max, pred = max - src;
        break;
      default: {  // the signs of one basis function, which drive a single coefficient to its end
        // Each axis contributes a stripe number and the parity of their sum gives the sign. With
        // fx = 4 and fy = 0 the sign flips every two columns, as (2 * x + 1) * 4 / 16 runs 0, 0,
        // 1, 1.
        const bool up = (((2 * x + 1) * fx / 16) + ((2 * y + 1) * fy / 16)) % 2;
        // Deep samples change from 16 to 32 bits between 511 and 512.
        const int contrast = pattern == 6 ? max : std::min(511 + (lift & 1), max);
        src = up ? contrast : 0, pred = contrast - src;
      }
    }
    // Source values may leave the sample range in patterns 1 to 3 and are cut back; the prediction
    // is within it in each case.
    b.src[i] = static_cast<Pel>(std::clamp(src, 0, max));
    b.pred[i] = static_cast<Pel>(pred);
  }
  return b;
}
constexpr int kPatterns = 8;

ScalingWeights weights_of(const std::string& name) {
  ScalingWeights w = flat_scaling();
  if (name == "default") {
    // The first three lists get the intra default, the last three the inter one.
    for (int i = 0; i < 6; ++i) std::copy_n(DefaultScaling4x4[i / 3], 16, w.w4x4[i]);
    std::memcpy(w.w8x8, DefaultScaling8x8, sizeof w.w8x8);
  }
  std::mt19937 rng(5);
  // Overwrites the structure byte by byte. Both callers start at 1 or more, so no weight becomes
  // zero, and the fixed seed gives the same lists on each call.
  const auto fill = [&](int lo, int hi) {
    u8* bytes = reinterpret_cast<u8*>(&w);
    for (size_t i = 0; i < sizeof w; ++i)
      bytes[i] = static_cast<u8>(std::uniform_int_distribution<int>(lo, hi)(rng));
  };
  if (name == "coarse") fill(100, 255);
  if (name == "fine") fill(1, 12);
  return w;
}

bool runs_here(SimdTier tier) {
  __builtin_cpu_init();
  if (tier == SimdTier::Sse41) return __builtin_cpu_supports("sse4.1");
  if (tier == SimdTier::Avx2) return __builtin_cpu_supports("avx2");
  // The portable form needs no extension, and SSE2 belongs to every 64-bit x86 processor.
  return true;
}

// Codes a block with a tier and compares it with a decoder's picture and with the portable form.
template <class Pel>
void check_one(SimdTier tier, Kind kind, const Block<Pel>& in, const Quant& q, const Coding& s) {
  const Shape& shape = kShapes[kind];
  const Coded<Pel> c = code(kernel_table_tq<Pel>(tier, s.depth), kind, in, q);
  EXPECT_TRUE(c.guards_intact());

  plain_decoder::Range range;
  const std::vector<Pel> decoded = Decoder<Pel>(s, q, kind).decode(in, c, range);
  // The limit is 32768 at 8 bits, so that every value on the decoder's way fits 16 bits, and
  // 131072 at 10 bits.
  EXPECT_LT(range.highest, 1 << (7 + s.depth));
  for (int i = 0; i < shape.width * shape.height; ++i) {
    const int x = i % shape.width, y = i / shape.width;
    ASSERT_EQ(c.picture()[y * shape.recon_stride + x], decoded[i]) << "sample " << x << ", " << y;
  }

  const Coded<Pel> p = code(kernel_table_tq<Pel>(SimdTier::Portable, s.depth), kind, in, q);
  EXPECT_EQ(c.result, p.result);
  EXPECT_EQ(c.mask, p.mask);
  EXPECT_EQ(c.dc_coded, p.dc_coded);
  // Compared whole, guards included, whether or not a DC level was coded.
  EXPECT_EQ(c.dc_levels, p.dc_levels);
  const int n = shape.transform * shape.transform;
  for (int k = 0; k < shape.width * shape.height / n; ++k) {
    const i16 *a = &c.levels[16 + k * n], *b = &p.levels[16 + k * n];
    // Only flagged blocks have to agree in their levels; what is left in the others may differ
    // between tiers. The flags themselves were compared above.
    if (coded(p, kind, k)) {
      // Adding shape.dc skips slot 0, which has no meaning when the DC is coded apart.
      EXPECT_TRUE(std::equal(a + shape.dc, a + n, b + shape.dc)) << "block " << k;
      // A flag on a block without any level would contradict what it tells the caller.
      EXPECT_TRUE(std::any_of(a + shape.dc, a + n, [](i16 level) { return level != 0; })) << "block " << k;
    }
  }
}

// The parameters are tier, bit depth and the name of the scaling lists as weights_of knows it.
class TqTiers : public testing::TestWithParam<std::tuple<SimdTier, int, const char*>> {
 protected:
  template <class Pel>
  void check_all() {
    const auto [tier, depth, lists] = GetParam();
    // Nine bits is the depth that also exercises the tuned rounding offsets.
    Quant q(weights_of(lists), depth == 9 ? 2 : 0);
    // Seeded by depth alone, so all tiers and lists of one depth see the same pictures.
    std::mt19937 rng(static_cast<unsigned>(depth));
    for (int qp = 0; qp < 52; ++qp) {
      for (int round = 0; round < 4; ++round) {
        // Four rounds go through each pairing of CABAC and field scan, and the slice type
        // alternates so that it changes with both round and QP.
        const Coding s = {depth, qp, round % 2 != 0, round / 2 != 0, (qp + round) % 2 != 0};
        q.set(s);
        for (int pattern = 0; pattern < kPatterns; ++pattern) {
          const Block<Pel> in = make_block<Pel>(rng, pattern, depth);
          for (int kind = 0; kind < kKinds; ++kind) {
            check_one(tier, static_cast<Kind>(kind), in, q, s);
            // An ASSERT in check_one ends only that call, so the failure is looked for here and
            // reported with its kind, QP and pattern.
            if (HasFailure()) FAIL() << kShapes[kind].name << " QP " << qp << " pattern " << pattern;
          }
        }
      }
    }
  }
};

TEST_P(TqTiers, ReconstructAsADecoderDoes) {
  const auto [tier, depth, lists] = GetParam();
  if (!runs_here(tier)) GTEST_SKIP() << "not on this processor";
  // Samples above 8 bits need the 16-bit kernels.
  depth == 8 ? check_all<u8>() : check_all<u16>();
}

// A decoder undoes whatever stands in the levels, and tiers can agree on a wrong transform. Only this proves
// that the levels are the source's: with flat lists no coefficient is further off than a step of the
// quantiser, and so is the whole block on average.
template <class Pel>
void check_likeness(int depth) {
  // Quantiser steps for QP 0 to 5; each further 6 doubles them. They hold for a flat weight of 16,
  // which is why the lists here are flat.
  constexpr double kSteps[6] = {0.625, 0.6875, 0.8125, 0.875, 1, 1.125};
  std::mt19937 rng(3);
  Quant q(flat_scaling(), 0);
  for (int qp = 0; qp < 52; ++qp) {
    q.set({depth, qp, true, qp % 4 == 1, qp % 2 != 0});
    for (int pattern = 0; pattern < kPatterns; ++pattern) {
      const Block<Pel> in = make_block<Pel>(rng, pattern, depth);
      for (int kind = 0; kind < kKinds; ++kind) {
        const Shape& shape = kShapes[kind];
        const Coded<Pel> c =
            code(kernel_table_tq<Pel>(SimdTier::Portable, depth), static_cast<Kind>(kind), in, q);
        // Follows the same path as Decoder's QP, with the offset of 2, the chroma table and then
        // the depth.
        const int plane_qp =
            (kind >= kChroma420 ? ChromaQpTable[std::min(qp + 2, 51)] : qp) + 6 * (depth - 8);
        // QP 26 at 8 bits gives 0.8125 * 2^4 = 13.
        const double step = std::ldexp(kSteps[plane_qp % 6], plane_qp / 6);
        double error = 0;
        const int samples = shape.width * shape.height;
        for (int i = 0; i < samples; ++i) {
          const double d = c.picture()[i / shape.width * shape.recon_stride + i % shape.width] - in.src[i];
          error += d * d / samples;
        }
        // Compares squares. The extra 1 leaves room for rounding to whole samples, which counts at
        // low QP: at QP 0 the squared step is only 0.39.
        ASSERT_LE(error, step * step + 1) << shape.name << " QP " << qp << " pattern " << pattern;
      }
    }
  }
}

TEST(TqLikeness, ErrorStaysWithinAStep) {
  check_likeness<u8>(8);
  check_likeness<u16>(10);
}

// Coarse lists turn DC coefficients of like magnitude into levels that add up to more than a stream may hold.
// Here each 4x4 block is flat, and the signs spread its DC coefficient over all of the plane's.
template <class Pel>
void check_dc_range(SimdTier tier, int depth) {
  std::mt19937 rng(7);
  const int max = (1 << depth) - 1;
  // Covers 50 to 255, the highest value a weight can hold, at QP 51, the coarsest combinations.
  // The check that matters is the one on range.highest in check_one.
  for (int weight = 50; weight < 256; weight += 5) {
    ScalingWeights weights;
    std::memset(&weights, weight, sizeof weights);
    Quant q(weights, 0);
    const Coding s = {depth, 51, true, false, false};
    q.set(s);
    for (int round = 0; round < 40; ++round) {
      for (Kind kind : {kIntra16x16, kChroma420, kChroma422, kChroma444}) {
        const int stride = kShapes[kind].width;
        Block<Pel> in{};
        int contrast[4][4];
        for (auto& row : contrast) {
          // Between about three quarters of max and max, so the blocks differ a little but all
          // remain strong: 193 to 255 at 8 bits.
          for (int& c : row) c = max - static_cast<int>(rng() % (max / 4));
        }
        for (int i = 0; i < stride * kShapes[kind].height; ++i) {
          const int x = i % stride / 4, y = i / stride / 4;
          ((x == 3) != (y == 3) ? in.src : in.pred)[i] = static_cast<Pel>(contrast[y][x]);
        }
        check_one(tier, kind, in, q, s);
        if (testing::Test::HasFailure()) FAIL() << kShapes[kind].name << " weight " << weight;
      }
    }
  }
}

TEST(TqRange, DcCoefficientsFitWhateverTheList) {
  for (SimdTier tier : {SimdTier::Portable, SimdTier::Sse2, SimdTier::Sse41, SimdTier::Avx2}) {
    if (!runs_here(tier)) continue;
    check_dc_range<u8>(tier, 8);
    check_dc_range<u16>(tier, 10);
  }
}

// A picture of one value with some areas raised or lowered.
struct Bump {
  // Position and size in samples within the kind's own width; by is added to 100, so the sum must
  // remain a valid sample.
  int x, y, width, height, by;
};

Coded<u8> code_bumps(Kind kind, const std::vector<Bump>& bumps, bool cabac, int qp = 26) {
  // Built once and shared by all calls, each of which sets its own QP and entropy coding first.
  static Quant q(flat_scaling(), 0);
  q.set({8, qp, cabac, false, false});
  const int stride = kShapes[kind].width;
  Block<u8> in;
  std::fill_n(in.src, 256, u8{100});
  std::fill_n(in.pred, 256, u8{100});
  for (const Bump& b : bumps) {
    for (int i = 0; i < b.width * b.height; ++i) {
      // A later bump overwrites an earlier one where they overlap, as it starts from 100 again.
      in.src[(b.y + i / b.width) * stride + b.x + i % b.width] = static_cast<u8>(100 + b.by);
    }
  }
  return code(kernel_table_tq<u8>(SimdTier::Portable, 8), kind, in, q);
}

// A third of a step is added in intra blocks and a sixth in inter blocks, to DC coefficients that are coded
// apart too: so much of a flat difference survives at QP 40.
TEST(TqRounding, DecidesWhichDifferencesSurvive) {
  const struct {
    Kind kind;
    // The smallest difference that leaves any level. At QP 40 the step is 64, and a flat
    // difference d in a 4x4 block makes a normalised DC of 4 * d: intra needs 4 * d / 64 + 1 / 3
    // >= 1, so 11, while inter with a sixth needs 14.
    int least;
  } cases[] = {{kIntra4x4, 11},  {kInter4x4, 14}, {kIntra8x8, 6},  {kInter8x8, 7},
               {kIntra16x16, 3}, {kChroma420, 4}, {kChroma422, 3}, {kChroma444, 2}};
  for (const auto& [kind, least] : cases) {
    const Shape& s = kShapes[kind];
    for (int by : {least - 1, least}) {
      const Coded<u8> c = code_bumps(kind, {{0, 0, s.width, s.height, by}}, true, 40);
      EXPECT_EQ(c.result || c.dc_coded, by == least) << s.name << " difference " << by;
    }
  }
}

TEST(TqFlags, NameTheCodedBlocks) {
  const struct {
    Kind kind;
    std::vector<Bump> bumps;
    bool cabac;
    // For luma the result has a bit for each 8x8 quadrant; for chroma it is 1 for DC alone and 2
    // once other coefficients are coded. The block at 4, 4 is number 5 in raster order, so its
    // mask bit is 15 - 5 = 10, or 0x0400.
    u32 result, mask;
    // All ones when the plane has a coded DC level. Halves of +60 and -60 cancel within a block,
    // which leaves the DC uncoded.
    i32 dc_coded;
  } cases[] = {
      {kInter4x4, {}, true, 0, 0, 0},
      {kInter4x4, {{4, 4, 4, 4, 30}}, true, 1, 0x0400, 0},
      {kInter4x4, {{12, 0, 4, 4, 30}, {0, 8, 4, 4, 30}}, true, 6, 0x1080, 0},
      {kInter8x8, {{8, 0, 8, 8, 30}, {0, 8, 8, 8, 30}}, true, 6, 0x2080, 0},
      {kInter8x8, {{8, 0, 8, 8, 30}, {0, 8, 8, 8, 30}}, false, 6, 0, 0},
      {kIntra16x16, {{0, 0, 16, 16, 30}}, true, 0, 0, -1},
      {kIntra16x16, {{0, 0, 2, 4, 90}}, true, 15, 0x8000, -1},
      {kChroma420, {{0, 0, 8, 8, 30}}, true, 1, 0, -1},
      {kChroma420, {{4, 4, 2, 4, 60}, {6, 4, 2, 4, -60}}, true, 2, 1, 0},
      {kChroma422, {{4, 12, 2, 4, 60}, {6, 12, 2, 4, -60}}, true, 2, 1, 0},
  };
  for (const auto& c : cases) {
    const Coded<u8> got = code_bumps(c.kind, c.bumps, c.cabac);
    EXPECT_EQ(got.result, c.result) << &c - cases;
    EXPECT_EQ(got.mask, c.mask) << &c - cases;
    EXPECT_EQ(got.dc_coded, c.dc_coded) << &c - cases;
  }
}

TEST(TqFlags, ChromaDc422StandsColumnByColumn) {
  // Gives the position of the single nonzero DC level, -1 if there is none and 99 if there are
  // several.
  const auto only_level = [](const std::vector<Bump>& bumps) {
    const Coded<u8> c = code_bumps(kChroma422, bumps, true);
    int found = -1;
    for (int i = 0; i < 8; ++i) {
      if (c.dc_levels[8 + i]) found = found < 0 ? i : 99;
    }
    return found;
  };
  // A difference between top and bottom belongs to the second coefficient of the first column,
  // index 1; one between left and right opens the second column, index 4.
  EXPECT_EQ(only_level({{0, 0, 8, 8, 20}, {0, 8, 8, 8, -20}}), 1);
  EXPECT_EQ(only_level({{0, 0, 4, 16, 20}, {4, 0, 4, 16, -20}}), 4);
}

// Indexes the names by the tier's value, so they must follow the order of SimdTier. Names use
// letters and digits only, as GoogleTest demands: Avx2 at 10 bits with coarse lists is
// Avx210coarse.
std::string name_of(const testing::TestParamInfo<std::tuple<SimdTier, int, const char*>>& info) {
  static const char* const tiers[] = {"Portable", "Sse2", "Sse41", "Avx2"};
  const auto [tier, depth, lists] = info.param;
  return tiers[static_cast<int>(tier)] + std::to_string(depth) + lists;
}

// Makes 4 * 3 * 4 = 48 runs; those whose tier the processor lacks are skipped inside the test.
INSTANTIATE_TEST_SUITE_P(
    All, TqTiers,
    testing::Combine(testing::Values(SimdTier::Portable, SimdTier::Sse2, SimdTier::Sse41, SimdTier::Avx2),
                     testing::Values(8, 9, 10), testing::Values("flat", "default", "coarse", "fine")),
    name_of);

}  // namespace
}  // namespace h264
