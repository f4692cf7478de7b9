// The macroblock layer in CAVLC, written once and driven with the bit writer or with a counter of bits.
#include "syntax/bitstream/bit_writer.h"
#include "syntax/macroblock/cavlc_tables.h"
#include "syntax/macroblock/mb_common.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

struct BitSink {
  static constexpr bool kFineMotion = true;
  BitWriter& writer;
  void put(u32 value, int n) { put_bits(writer, value, n); }
  void ue(u32 value) { write_ue(writer, value); }
  void se(i32 value) { write_se(writer, value); }
};

// Offers the same calls as BitSink but adds up lengths only. Without fine motion MotionSyntax
// ignores mb.fine, so the count holds only for records that have none.
struct BitCounter {
  static constexpr bool kFineMotion = false;
  i32 bits = 0;
  void put(u32, int n) { bits += n; }
  void ue(u32 value) { bits += ue_bits(value); }
  void se(i32 value) { bits += se_bits(value); }
};

template <class Sink>
void put_code(Sink& out, VlcCode code) {
  out.put(code.bits, code.length);
}

// One level behind the trailing ones (clause 9.2.2.1). Its magnitude comes reduced by 1 where the standard
// knows that it is above 1.
template <class Sink>
void put_level(Sink& out, i32 magnitude, u32 negative, int suffix_length) {
  // Needs a magnitude of at least 1, even after the reduction: 1 gives 0, -1 gives 1, 2 gives 2.
  u32 code = 2 * magnitude - 2 + negative;
  if (suffix_length == 0) {
    // Without a suffix the code is that many zeros and a 1. Codes 14 to 29 share prefix 14 and add
    // 4 bits, hence 14 + 1 + 4 = 19.
    if (code < 14) return out.put(1, code + 1);
    if (code < 30) return out.put(1 << 4 | (code - 14), 19);
    code -= 30;
  } else {
    // The prefix is what lies above the suffix. For -5 with a suffix of 2 bits the code is 9:
    // prefix 2, suffix 1, sent as 00101.
    if (code >> suffix_length < 15) {
      u32 suffix = code & ((1u << suffix_length) - 1);
      return out.put(1u << suffix_length | suffix, (code >> suffix_length) + 1 + suffix_length);
    }
    code -= 15u << suffix_length;
  }
  // level_prefix 15 has a suffix of 12 bits, each further one doubles what it reaches.
  code += 4096;
  // The added 4096 makes the width tell the prefix. A remainder of 0 gives length 12, so 15 zeros,
  // the 1 and 12 bits; a remainder of 4096 gives length 13 and prefix 16.
  int length = std::bit_width(code) - 1;
  out.put(0, length + 3);
  out.put(1u << length | (code & ((1u << length) - 1)), length + 1);
}

// One block with `total` levels that aren't 0 (clause 9.2). Moves `levels` behind the block.
template <int Max, class Tokens, class Zeros, class Sink>
void put_block(Sink& out, const i16*& levels, int total, const Tokens& tokens, const Zeros& total_zeros) {
  if (!total) return put_code(out, tokens[0][0]);

  i16 level[Max];
  u8 run[Max];  // zeros below each level
  int n = 0, zeros = 0, position = 0;
  // Stops behind the last level that isn't 0, so the zeros above it are neither counted nor
  // expected in the input. Max bounds the reading if total is too high.
  for (int gap = 0; n < total && position < Max; ++position) {
    if (!levels[position]) {
      ++gap;
      continue;
    }
    level[n] = levels[position];
    run[n++] = static_cast<u8>(gap);
    zeros += gap;
    gap = 0;
  }
  levels += position;

  int ones = 0;
  u32 signs = 0;
  // Counts at most three levels of magnitude 1 from the highest position down, their signs in the
  // same order. The bound is tested first, so no index drops below 0.
  while (ones < std::min(n, 3) && std::abs(level[n - 1 - ones]) == 1)
    signs = signs << 1 | (level[n - 1 - ones++] < 0);
  put_code(out, tokens[n][ones]);
  out.put(signs, ones);

  int suffix_length = n > 10 && ones < 3;
  for (int i = n - 1 - ones; i >= 0; --i) {
    i32 magnitude = std::abs(level[i]);
    // With fewer than three trailing ones the next level can't be 1 or -1, or it would have been
    // counted among them. So a lone 2 is sent as if it were 1.
    bool above_one = ones < 3 && i == n - 1 - ones;
    put_level(out, magnitude - above_one, level[i] < 0, suffix_length);
    suffix_length = std::max(suffix_length, 1);
    // Compares the full magnitude, not the reduced one. A first level of 4 raises the suffix from
    // 0 to 1 and at once to 2, because 4 > 3; the next limits are 6, 12, 24 and 48.
    if (suffix_length < 6 && magnitude > 3 << (suffix_length - 1)) ++suffix_length;
  }

  // A full block has no room for zeros, so nothing is sent.
  if (n < Max) put_code(out, total_zeros[n - 1][zeros]);
  // The run of the lowest level is what remains and isn't sent. For 0, 3, 0, 0, 1 there are 3
  // zeros: the run of 2 goes out, and the last zero follows from it.
  for (int i = n - 1; i > 0 && zeros; --i) {
    put_code(out, kRunBefore[std::min(zeros, 7) - 1][run[i]]);
    zeros -= run[i];
  }
}

// Takes the same path as the CABAC class: header(), then residual() if the macroblock is neither
// skipped nor PCM. Both change the context, which carries the skip run, the QP prediction and the
// position in the levels from one macroblock to the next.
template <class Sink>
class CavlcMacroblock {
 public:
  CavlcMacroblock(MbWriterContext& ctx, Sink& out)
      : ctx_(ctx), mb_(*ctx.current), out_(out), neighbours_(mb_) {}

  // Everything before the residual. False when the macroblock is skipped.
  bool header() {
    // Skipped macroblocks are only counted. The run is written by the next coded one, or here when
    // the slice ends with it.
    if (mb_.flags & kMbSkip) {
      ++ctx_.skip_run;
      if (ctx_.last_macroblock) out_.ue(ctx_.skip_run);
      return false;
    }
    if (ctx_.slice_type != kSliceI) out_.ue(ctx_.skip_run);
    ctx_.skip_run = 0;
    // The flag was sent with the top macroblock unless that was skipped. Then the bottom one has
    // to bring it.
    bool top_has_flag = is_bottom(ctx_) && ctx_.previous && !(ctx_.previous->flags & kMbSkip);
    if (is_mbaff(ctx_) && !top_has_flag) flag(kMbField);
    out_.ue(mb_.mb_type - (ctx_.slice_type == kSliceP));  // records count P_Skip as 0
    if (mb_.flags & kMbPcm) return true;
    if (mb_.flags & kMbIntra) intra_prediction();
    if (mb_.flags & kMbInter8x8) sub_mb_types();
    if (mb_.flags & (kMbInter | kMbInter8x8)) motion();
    if (!(mb_.flags & kMbIntra16x16)) {
      bool inter = !(mb_.flags & kMbIntra);
      // The pattern goes out as its place in a table, which differs between intra and inter and
      // between streams with and without chroma.
      out_.ue(ctx_.sps->chroma_format_idc ? kCbpCodes.with_chroma[inter][mb_.cbp]
                                          : kCbpCodes.luma_only[inter][mb_.cbp]);
    }
    if (has_late_transform_flag(ctx_)) flag(kMbTransform8x8);
    // next_qp_delta moves previous_qp on, so it may run only once for each macroblock.
    if (has_qp_delta(mb_)) out_.se(next_qp_delta(ctx_));
    return true;
  }

  void residual() {
    bool intra16 = mb_.flags & kMbIntra16x16;
    // The DC block is sent whatever cbp says, with the nC of the first 4x4 block.
    if (intra16) block<16>(mb_.luma_dc_total, luma_nc({0, 0}));
    for (int i = 0; i < 16; ++i) {
      if (!(mb_.cbp >> i / 4 & 1)) continue;
      BlockPlace b = kLumaBlocks[i];
      int total = mb_.luma_total[4 * b.column + b.row];
      // The AC blocks of intra 16x16 hold 15 levels, as their DC level has gone into the block
      // above.
      intra16 ? block<15>(total, luma_nc(b)) : block<16>(total, luma_nc(b));
    }
    if (mb_.cbp & 0x30) chroma();
  }

 private:
  MotionSyntax<Sink::kFineMotion> own_motion() const { return {mb_}; }
  void flag(u32 which) { out_.put(!!(mb_.flags & which), 1); }

  void intra_prediction() {
    if (mb_.flags & kMbIntraNxN) {
      if (ctx_.pps->transform_8x8_mode_flag) flag(kMbTransform8x8);
      for (int i = 0; i < 16; i += mb_.flags & kMbTransform8x8 ? 4 : 1) {
        IntraModeCode code = intra_mode_code(mb_.intra_modes[kLumaBlocks[i].row * 4 + kLumaBlocks[i].column]);
        // rem is below 8, so its fourth bit is the flag's 0: 6 goes out as 0110.
        code.predicted ? out_.put(1, 1) : out_.put(code.rem, 4);
      }
    }
    if (ctx_.sps->chroma_format_idc) out_.ue(mb_.chroma_pred);
  }

  void sub_mb_types() {
    for (int q = 0; q < 4; ++q)
      out_.ue(ctx_.slice_type == kSliceP ? own_motion().shape(q) : own_motion().b_sub_mb_type(q));
  }

  void motion() {
    const Partitions& parts = partitions_of(mb_);
    for (int list = 0; list < 2; ++list)
      for (int p = 0; p < parts.count && ctx_.active_refs[list] > 1; ++p) {
        i32 ref_idx = own_motion().ref_idx(list, parts.quarter[p]);
        // With two references one inverted bit is enough: index 0 is sent as 1 and index 1 as 0. A
        // negative index means that none is sent.
        if (ref_idx >= 0) ctx_.active_refs[list] == 2 ? out_.put(1 - ref_idx, 1) : out_.ue(ref_idx);
      }
    for (int list = 0; list < 2; ++list)
      for (int p = 0; p < parts.count && ctx_.active_refs[list] > 0; ++p)
        own_motion().each_mvd(list, parts.quarter[p], [&](int block) {
          const Mv mvd = own_motion().mvd(list, block);
          out_.se(mvd.x);
          out_.se(mvd.y);
        });
  }

  int luma_nc(BlockPlace b) const { return neighbours_.predicted_total(&MbRecord::luma_total, b, 4, 4); }

  template <int Max>
  void block(int total, int nc) {
    // The more levels the neighbours have, the more this block is expected to have; nC picks the
    // table made for that.
    const auto& tokens = nc < 2 ? kCoeffToken0 : nc < 4 ? kCoeffToken2 : nc < 8 ? kCoeffToken4 : kCoeffToken8;
    put_block<Max>(out_, ctx_.levels, total, tokens, kTotalZeros);
  }

  void chroma() {
    const int format = ctx_.sps->chroma_format_idc;
    for (int total : {mb_.cb_dc_total, mb_.cr_dc_total}) {
      if (format == 1)
        put_block<4>(out_, ctx_.levels, total, kCoeffTokenDc420, kTotalZerosDc420);
      else if (format == 2)
        put_block<8>(out_, ctx_.levels, total, kCoeffTokenDc422, kTotalZerosDc422);
      else
        put_block<16>(out_, ctx_.levels, total, kCoeffToken0, kTotalZeros);
    }
    if (!(mb_.cbp & 0x20)) return;
    const ChromaGrid grid = kChromaGrids[format];
    // The member pointer picks the plane for both the block's own total and those of its
    // neighbours, so the two can't come from different planes.
    for (BlockTotals totals : {&MbRecord::cb_total, &MbRecord::cr_total})
      for (int i = 0; i < grid.blocks(); ++i) {
        BlockPlace b = grid.place(i);
        block<15>((mb_.*totals)[4 * b.column + b.row],
                  neighbours_.predicted_total(totals, b, grid.columns, grid.rows));
      }
  }

  MbWriterContext& ctx_;
  const MbRecord& mb_;
  Sink& out_;
  const CodedNeighbours neighbours_;
};

}  // namespace

i32 write_mb_cavlc(MbWriterContext& ctx) {
  BitSink sink{*ctx.writer};
  auto bits = [&] { return static_cast<i64>(ctx.writer->bits_written()); };
  i64 start = bits();
  CavlcMacroblock mb(ctx, sink);
  bool coded = mb.header();
  // Everything up to here counts as header and the rest as residual, PCM samples included.
  i64 middle = coded ? bits() : start;
  if (ctx.current->flags & kMbPcm) {
    flush_bits(*ctx.writer);
    write_pcm_samples(ctx);
  } else if (coded) {
    mb.residual();
  }
  i64 end = bits();
  count_macroblock(ctx, middle - start, end - middle);
  return static_cast<i32>(end - start);
}

// Moves skip_run, previous_qp and levels on just as writing does. A skipped macroblock costs 0
// unless it is the last one, and a coded one bears the code for the run before it.
i32 estimate_mb_bits_cavlc(MbWriterContext& ctx) {
  BitCounter counter;
  CavlcMacroblock mb(ctx, counter);
  if (!mb.header()) return counter.bits;
  if (ctx.current->flags & kMbPcm) return counter.bits + pcm_bits(ctx);
  mb.residual();
  return counter.bits;
}

}  // namespace h264
