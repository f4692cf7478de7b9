// Bins and macroblocks a second: the serial part of every slice, and the estimates of mode decision.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "records/slice.h"
#include "syntax/bitstream/bit_writer.h"
#include "syntax/bitstream/cabac.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

// Times the entropy coders on one slice of 8160 macroblocks. The constructor of Slice draws the
// records and their levels once, from a fixed seed. In each iteration code_all() calls start(),
// which puts the writer and the context back to the beginning, and hands over the macroblocks in
// raster order. The writing benchmarks then close the slice data and add up what was written,
// while BM_Estimate only sums the returned bits.
constexpr int kWidth = 120, kHeight = 68;

// A P slice of inter macroblocks with the residual that a busy picture leaves: few levels, mostly small.
struct Slice {
  // The records get their full number here and never grow, because neighbours are linked by
  // pointer. The slice also points to members of this object, so it must not be copied or moved.
  explicit Slice(bool cabac) : records(kWidth * kHeight) {
    sps.chroma_format_idc = 1;
    pps.entropy_coding_mode_flag = cabac;
    std::mt19937 random(1);
    for (size_t i = 0; i < records.size(); ++i) {
      MbRecord& mb = records[i];
      mb.mb_addr = static_cast<i32>(i);
      mb.flags = kMbInter;
      mb.mb_type = 1;
      mb.cbp = 0x2f;
      mb.qp = 28;
      // The first column has no left neighbour and the first row none above; their links stay as
      // they were initialised.
      if (i % kWidth) mb.nb_a.rec = &records[i - 1], mb.nb_a.available = 1;
      if (i >= kWidth) mb.nb_b.rec = &records[i - kWidth], mb.nb_b.available = 1;
      for (int q = 0; q < 4; ++q) {
        mb.motion[q].ref_idx = 0;
        mb.mvd[q] = {static_cast<i16>(random() % 5 - 2), static_cast<i16>(random() % 5 - 2)};
      }
      // Appends one block to `levels` and returns its number of nonzero levels.
      auto block = [&](int count) {
        u8 total = 0;
        size_t start = levels.size(), used = start;
        for (int k = 0; k < count; ++k) {
          // The chance halves with every second position: 40 in 64 for the first two, then 20, 10,
          // 5, 2 and 1. From position 12 on the shift gives 0, so nothing is coded there.
          bool coded = random() % 64 < 40u >> (k / 2);
          levels.push_back(coded ? (random() % 3 ? 1 : 2 + random() % 3) * (random() % 2 ? 1 : -1) : 0);
          if (coded) used = levels.size(), ++total;
        }
        // Cuts the zeros after the last nonzero level: 1, 0, -1, 0, 0 keeps three entries with a
        // total of 2, and an empty block keeps none. The total is thus enough to find where a
        // block ends.
        levels.resize(used);
        return total;
      };
      for (int b = 0; b < 16; ++b) {
        // Blocks are appended in coding order, which goes through each 8x8 quarter in turn. b = 6
        // gives column 2, row 1: its total goes to index 4 * 2 + 1 = 9, by columns, but its flag
        // to bit 1 + 2 + 4 = 7, by rows.
        int column = (b & 1) + (b >> 1 & 2), row = (b >> 1 & 1) + (b >> 2 & 2);
        u8 total = mb.luma_total[4 * column + row] = block(16);
        mb.luma_cbf |= u32{total != 0} << (1 + column + 4 * row);
      }
      // The DC flag is assigned to bit 0, so this must come before the AC blocks add bits 1 to 4.
      mb.cb_cbf = (mb.cb_dc_total = block(4)) != 0;
      mb.cr_cbf = (mb.cr_dc_total = block(4)) != 0;
      for (int plane = 0; plane < 2; ++plane)
        for (int b = 0; b < 4; ++b) {
          u8 total = (plane ? mb.cr_total : mb.cb_total)[4 * (b & 1) + (b >> 1)] = block(15);
          (plane ? mb.cr_cbf : mb.cb_cbf) |= u32{total != 0} << (1 + b);
        }
    }
    if (!writer.allocate(1 << 24, CExtAllacator())) std::abort();
    slice.writer = &writer;
    slice.cabac = &engine;
    slice.slice_type = kSliceP;
    slice.qp = 28;
    slice.header.pps = &pps;
  }

  void start() {
    writer.reset();
    MbWriterContext& ctx = slice.write;
    ctx = {};
    ctx.sps = &sps;
    ctx.pps = &pps;
    ctx.slice_type = kSliceP;
    ctx.writer = &writer;
    ctx.levels = levels.data();
    ctx.mb_width = kWidth;
    ctx.previous_qp = slice.qp;
    ctx.active_refs[0] = 1;
    ctx.cabac = &engine;
    ctx.contexts = slice.contexts;
    // Comes last, when the context is complete.
    start_slice_data(ctx);
  }

  template <class Code>
  void code_all(Code code) {
    start();
    for (MbRecord& mb : records) {
      slice.write.current = &mb;
      code(slice.write);
      // Set after the call, so that the coder sees the macroblock before this one; the first has
      // none.
      slice.write.previous = &mb;
    }
  }

  SpsValues sps{};
  PpsRecord pps{};
  std::vector<MbRecord> records;
  std::vector<i16> levels;
  BitWriter writer;
  CabacEngine engine;
  SliceEncoder slice;
};

void report(benchmark::State& state, double macroblocks, double bits) {
  state.counters["macroblocks"] = benchmark::Counter(macroblocks, benchmark::Counter::kIsRate);
  state.counters["bits"] = benchmark::Counter(bits, benchmark::Counter::kIsRate);
}

void BM_WriteCabac(benchmark::State& state) {
  Slice s(true);
  double bins = 0, bits = 0, macroblocks = 0;
  for (auto _ : state) {
    s.code_all(write_mb_cabac);
    finish_slice_data(s.slice.write);
    bins += s.engine.bins;
    bits += s.writer.bits_written();
    macroblocks += s.records.size();
  }
  report(state, macroblocks, bits);
  state.counters["bins"] = benchmark::Counter(bins, benchmark::Counter::kIsRate);
}
BENCHMARK(BM_WriteCabac)->Unit(benchmark::kMillisecond);

void BM_WriteCavlc(benchmark::State& state) {
  Slice s(false);
  double bits = 0, macroblocks = 0;
  for (auto _ : state) {
    s.code_all(write_mb_cavlc);
    finish_slice_data(s.slice.write);
    bits += s.writer.bits_written();
    macroblocks += s.records.size();
  }
  report(state, macroblocks, bits);
}
BENCHMARK(BM_WriteCavlc)->Unit(benchmark::kMillisecond);

void BM_Estimate(benchmark::State& state) {
  // The argument picks the coder for the slice and, below, the estimate that belongs to it.
  Slice s(state.range(0));
  double bits = 0, macroblocks = 0;
  for (auto _ : state) {
    s.code_all([&](MbWriterContext& ctx) {
      bits += state.range(0) ? estimate_mb_bits_cabac(ctx) : estimate_mb_bits_cavlc(ctx);
    });
    macroblocks += s.records.size();
  }
  report(state, macroblocks, bits);
}
BENCHMARK(BM_Estimate)->ArgName("cabac")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace h264
