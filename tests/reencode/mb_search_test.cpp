// The search of I and P slices, which gives most candidates up early, against one that codes each of them
// whole.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>

#include "reencode/mb/search.h"

namespace h264 {
namespace {

using Samples = MbSamples<u8>;

// Each plane counts alike whatever its number of samples: 256 luma samples at weight 1, 64 chroma
// samples at 4 in 4:2:0, 128 at 2 in 4:2:2. A difference of 1 throughout is 256 per plane.
i32 plain_distance(const Samples& a, const Samples& b, const LevelFormat& format) {
  i32 sum = 0;
  for (int plane = 0; plane < 3; ++plane) {
    const int weight = plane == 0 ? 1 : format.chroma_blocks == 4 ? 4 : 2;
    for (int i = 0; i < 16 * format.blocks(plane); ++i)
      sum += weight * std::abs(a.plane(plane)[i] - b.plane(plane)[i]);
  }
  return sum;
}

i32 plain_size(const MbLevels& levels) {
  i32 sum = 0;
  for (int plane = 0; plane < 3; ++plane)
    for (int i = 0; i < (plane ? 64 : 256); ++i) sum += std::abs(levels.plane(plane)[i]);
  return sum;
}

// Codes the whole macroblock at `qp`, block after block, and gives up on nothing. Only the levels
// are returned: plain_search reconstructs from them anew.
MbLevels plain_levels(const SearchTask<u8>& task, int qp) {
  const LevelFormat& format = task.mb.format;
  const ReencodeKernelSet<u8>& kernels = task.mb.tools.transforms;
  // A copy, which turns from prediction into reconstruction block by block. Intra 4x4 and 8x8
  // blocks predict from their neighbours' reconstruction, so each block must be dequantised before
  // the next one is coded.
  Samples samples = task.prediction.samples;
  MbLevels out = {};
  for (int plane = 0; plane < 3; ++plane) {
    const bool large = format.large_blocks(plane);
    const i32* factors = format.factors_of(plane, qp);
    i32 dc[16];
    const auto code_block = [&](int offset, int slot) {
      i32 coefs[64];
      u8* block = samples.plane(plane) + offset;
      i16* levels = out.plane(plane) + 16 * slot;
      kernels.fdct[large](coefs, task.dec.plane(plane) + offset, block, Samples::stride(plane));
      kernels.quant_div[large](levels, coefs, factors);
      kernels.dequant_idct_add[large](block, Samples::stride(plane), levels, factors, nullptr);
      // Kept before quantisation, since planes with a DC transform code these values together
      // below. Without one they go unused.
      dc[block_in_slot(plane, slot)] = coefs[0];
      return true;
    };
    if (plane == 0 && task.prediction.luma_edge)
      task.mb.each_predicted_block(samples.luma, *task.prediction.luma_edge, code_block);
    else
      for (int slot = 0; slot < format.blocks(plane); slot += large ? 4 : 1)
        code_block(Samples::area_offset(plane, slot / 4) + Samples::block_offset(plane, slot % 4), slot);

    const DcKind kind = format.dc_kind(plane);
    if (kind == DcKind::None) continue;
    forward_dc(kind, dc);
    for (int i = 0; i < format.blocks(plane); ++i)
      dc[i] = quant_div_dc(dc[i], format.dc_factor(plane, qp) / (kind == DcKind::Chroma420 ? 2 : 4));
    // Overwrites what quant_div left in the DC places. A refusal fails the test instead of
    // dropping the candidate.
    EXPECT_TRUE(unpack_dc(dc, plane, format, out));
  }
  return out;
}

// Returns the QP. `levels` and `rec` come as the input's.
int plain_search(const SearchTask<u8>& task, int input_qp, MbLevels& levels, Samples& rec) {
  const LevelFormat& format = task.mb.format;
  // The input competes as the first best, so a candidate must beat it, not merely equal it.
  LevelCost best = {plain_size(levels), plain_distance(rec, task.dec, format)};
  int best_qp = input_qp, qp = task.target_qp;
  do {
    const MbLevels candidate = plain_levels(task, qp);
    const Residual residual = residual_of(candidate, qp, format);
    Samples samples;
    task.mb.reconstruct(samples, task.prediction, residual);
    const LevelCost cost = {plain_size(candidate), plain_distance(samples, task.dec, format)};
    // In a do loop `continue` still runs the condition, so the QP goes down after a refusal too.
    // Input 10 and target 13 try 13, 12, 11; input 0 and target 3 try 3 and 2. A target equal to
    // the input's QP is tried once.
    if (cost.distance >= task.limit || !is_better(cost, best) || !decoder_takes(residual, format)) continue;
    best = cost, best_qp = qp, levels = candidate, rec = samples;
  } while (--qp > std::max(input_qp, 1));
  return best_qp;
}

// Random macroblocks for both searches. The generator has a fixed seed, so a failing round comes
// back in each run, as long as no call of `any` is added or moved before it.
class RandomSearch : public testing::Test {
 protected:
  RandomSearch() {
    ScalingWeights lists = flat_scaling();
    // Four times the flat weight of 16.
    std::memset(lists.w4x4[3], 64, sizeof lists.w4x4[3]);  // inter luma: coarse enough to overflow a decoder
    tables_->build(lists, 8, 2, -3);
  }

  int any(int n) { return static_cast<int>(random_() % n); }

  template <class T, size_t N>
  void fill_samples(T (&samples)[N], bool extreme) {
    // Extreme samples are 0 or 255, the others 100 to 119, so that residuals are either huge or
    // small.
    for (T& sample : samples) sample = static_cast<T>(extreme ? 255 * any(2) : 100 + any(20));
  }
  Samples any_samples(bool extreme) {
    Samples out;
    fill_samples(out.luma, extreme);
    for (auto& chroma : out.chroma) fill_samples(chroma, extreme);
    return out;
  }

  // Returns whether a candidate has won.
  bool check(const MbReconstructor<u8>& mb, bool by_blocks, bool extreme) {
    const LevelFormat& format = mb.format;
    // The target is up to 24 above the input's QP and may equal it, which leaves the search a
    // single candidate.
    const int qp = extreme ? 40 + any(8) : any(30), target_qp = std::min(qp + any(25), kMaxQp);
    MbLevels levels = {};
    for (int count = any(30); count > 0; --count)
      levels.plane(count % 3)[any(16 * format.blocks(count % 3))] = static_cast<i16>(any(9) - 4);
    // plain_search overwrites `levels`, while `input` must go on pointing at unchanged ones.
    const MbLevels input_levels = levels;
    const Residual input = residual_of(input_levels, qp, format);

    Samples predicted = any_samples(extreme), dec, rec;
    EdgeSamples<u8> edge = {.top = {}, .left = {}, .corner = 110};
    fill_samples(edge.top, false);
    fill_samples(edge.left, false);
    const MbPrediction<u8> prediction = {predicted, by_blocks ? &edge : nullptr};
    // `dec` is made before the lowest bits of some predicted samples flip, `rec` after, so that
    // the two can drift apart a little. Extreme rounds replace `dec` with noise.
    mb.reconstruct(dec, prediction, input);
    if (extreme) dec = any_samples(true);
    for (int count = any(30); count > 0; --count) predicted.plane(count % 3)[any(128)] ^= 1;
    mb.reconstruct(rec, prediction, input);

    // The limit is 32 to 1024, or 1 << 20 in extreme rounds. That is out of reach, as the largest
    // distance is 3 x 256 x 255 = 195840, so there size and decoder limits decide.
    const SearchTask<u8> task = {
        mb, prediction, dec, target_qp, mb.distance(dec, rec), extreme ? 1 << 20 : 32 << any(6)};
    MbLevels spare;
    Samples expected = rec;
    const Residual out = search_levels(task, input, spare, rec);
    EXPECT_EQ(out.qp, plain_search(task, qp, levels, expected));
    EXPECT_EQ(plain_distance(rec, expected, format), 0);
    for (int plane = 0; plane < 3; ++plane)
      EXPECT_EQ(std::memcmp(out.levels->plane(plane), levels.plane(plane), 32 * format.blocks(plane)), 0);
    // Compares pointers: a search without a winner hands back the input's own levels.
    return out.levels != input.levels;
  }

  const std::unique_ptr<QpTables> tables_ = std::make_unique<QpTables>();
  std::mt19937 random_{1};
};

TEST_F(RandomSearch, ChoosesAsThePlainOneDoes) {
  enum Kind { kInter4x4, kInter8x8, kIntra4x4, kIntra8x8, kIntra16x16, kKinds };
  constexpr int kRounds = 1000;
  int won = 0;
  for (int round = 0; round < kRounds && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const int kind = round % kKinds, chroma_format = 1 + any(2);
    const SampleTools<u8> tools(SimdTier::Sse2, 8, chroma_format);
    // The first argument relies on the order of Kind, where the intra kinds come last.
    const LevelFormat format = {tables_->of(kind >= kIntra4x4),
                                kind == kInter8x8 || kind == kIntra8x8,
                                kind == kIntra16x16,
                                4 * chroma_format,
                                8,
                                false};
    MbRecord record;
    for (auto& modes : record.intra_modes) modes[0] = static_cast<u8>(any(kIntraModeCountNxN));
    won += check({tools, format, record, {true, true, true, 0xffff}}, kind == kIntra4x4 || kind == kIntra8x8,
                 any(5) == 0);
  }
  // Guards the test itself: if hardly any or nearly all candidates won, one side of the choice
  // would go almost unchecked.
  EXPECT_GT(won, kRounds / 5);
  EXPECT_LT(won, kRounds * 4 / 5);
}

}  // namespace
}  // namespace h264
