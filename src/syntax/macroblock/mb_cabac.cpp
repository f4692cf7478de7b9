// The macroblock layer in CABAC: the binarisations of clause 9.3, written once and driven
// with the arithmetic coder or with the cost counter.
#include "syntax/bitstream/bit_writer.h"
#include "syntax/macroblock/cabac_contexts.h"
#include "syntax/macroblock/mb_writer.h"

namespace h264 {
namespace {

// Significance map and levels of a block with `count` levels that aren't 0. Moves `levels` behind the block.
template <BlockKind Kind>
[[gnu::noinline]] void code_levels(CabacEngine& shared, u8* states, const i16*& levels, int count,
                                   bool field) {
  constexpr KindTraits kind = kKinds[Kind];
  const BlockStates c = block_states<Kind>(states, field);
  CabacEngine coder = shared;  // in registers as long as the block lasts
  const i16* const block = levels;
  i16 found[kind.levels];
  int n = 0, i = 0;
  // The last position has no flags of its own: if the levels before it fall short of count, it
  // must hold the missing one. The callers pass a count of at least 1.
  for (; i < kind.levels - 1; ++i) {
    i16 level = block[i];
    coder.decision(c.significant[significant_position<Kind>(i, field)], level != 0);
    if (!level) continue;
    found[n++] = level;
    coder.decision(c.last[last_position<Kind>(i)], n == count);
    if (n == count) break;
  }
  if (n < count) found[n++] = block[i];  // at the last position: nothing to say
  // Both ways out leave i at the last level that isn't 0, so the zeros behind it are not in the
  // input: the next block starts right there.
  levels = block + i + 1;

  // Levels go from the highest position down. With 5, 1, -1 in scan order, -1 takes first_bin[1],
  // 1 takes first_bin[2] and 5 takes first_bin[3] and rest[0]; a level after that would take
  // first_bin[0].
  int ones = 1, large = 0;
  while (n) {
    i32 level = found[--n];
    u32 magnitude = std::abs(level), sign = level < 0;
    coder.decision(c.first_bin[large ? 0 : ones], magnitude > 1);
    if (magnitude > 1) {
      cabac_encode_level_rest(coder, magnitude - 2, sign, c.rest[large]);
      large = std::min(large + 1, kind.max_large);
    } else {
      coder.bypass(sign, 1);
      ones = std::min(ones + 1, 4);
    }
  }
  // Until here only the copy has moved on. Without this store the next bin would start from the
  // state before the block.
  shared = coder;
}

// The same bins as a sum. It doesn't ask in which order different contexts come, so that next to no branch
// depends on the levels: wrongly foreseen ones would take half the time.
template <BlockKind Kind>
[[gnu::noinline]] void code_levels(CabacCost& shared, u8* states, const i16*& levels, int count, bool field) {
  constexpr KindTraits kind = kKinds[Kind];
  const BlockStates c = block_states<Kind>(states, field);
  CabacCost coder = shared;
  i16 found[kind.levels];
  u8 place[kind.levels];
  int n = 0, end = 0;
  while (n < count && end < kind.levels) {
    // Stored whether it is 0 or not; n moves on only for a level that isn't 0, so a zero is
    // overwritten by the next one. The test of n before each pass keeps the store inside the
    // arrays.
    found[n] = levels[end];
    place[n] = static_cast<u8>(end);
    n += levels[end++] != 0;
  }

  constexpr int kLastPlace = kind.levels - 1;
  for (int i = 0; i < end && i < kLastPlace; ++i)
    coder.decision(c.significant[significant_position<Kind>(i, field)], levels[i] != 0);
  // A last flag follows each level that isn't 0, except at the final position. It is 1 just for
  // the highest level, k == n - 1.
  for (int k = 0; k < n && place[k] < kLastPlace; ++k)
    coder.decision(c.last[last_position<Kind>(place[k])], k == n - 1);
  levels += end;

  int ones = 1, large = 0;
  while (n) {
    u32 magnitude = std::abs(found[--n]);
    coder.decision(c.first_bin[large ? 0 : ones], magnitude > 1);
    // Called for a magnitude of 1 too and with the full value, where the encoder above takes off 2
    // and branches.
    coder.level_rest(magnitude, c.rest[large]);
    large = std::min(large + (magnitude > 1), kind.max_large);
    // Counts levels above 1 as well, unlike the encoder above. The sum stays the same, because
    // once large is above 0 first_bin[0] is taken whatever ones says.
    ones = std::min(ones + 1, 4);
  }
  shared = coder;
}

// Codes one macroblock: header() first, then residual() unless the macroblock is skipped or PCM.
// Both change the context: header() moves the QP prediction on, residual() moves ctx.levels past
// each coded block, so blocks have to be visited in the order in which their levels are stored.
template <class Coder>
class CabacMacroblock {
 public:
  CabacMacroblock(MbWriterContext& ctx, Coder& coder)
      : ctx_(ctx), mb_(*ctx.current), coder_(coder), states_(ctx.contexts), contexts_(mb_) {}

  // Everything before the residual. False when the macroblock is skipped.
  bool header() {
    // The first macroblock of a slice has none before it. In an MBAFF pair the flag comes only
    // behind the bottom macroblock, so a bottom one sends nothing for its top.
    if (ctx_.previous && !is_bottom(ctx_)) coder_.terminate(0);  // end_of_slice_flag of the one before
    if (ctx_.slice_type != kSliceI) {
      skip_flag();
      if (mb_.flags & kMbSkip) return false;
    }
    // One flag serves the pair. The top sends it unless skipped, then the bottom does; if both are
    // skipped, neither gets this far.
    if (is_mbaff(ctx_) && (!is_bottom(ctx_) || top_was_skipped())) field_flag();
    mb_type();
    if (mb_.flags & kMbPcm) return true;
    if (mb_.flags & kMbIntra) intra_prediction();
    if (mb_.flags & kMbInter8x8) sub_mb_types();
    if (mb_.flags & (kMbInter | kMbInter8x8)) motion();
    // Intra 16x16 has its pattern inside mb_type already, see intra_type.
    if (!(mb_.flags & kMbIntra16x16)) coded_block_pattern();
    if (has_late_transform_flag(ctx_)) transform_flag();
    qp_delta();
    return true;
  }

  void residual() {
    // The DC block is sent whatever cbp says, even if only as a coded_block_flag of 0. The bits of
    // cbp decide about the AC blocks alone.
    if (mb_.flags & kMbIntra16x16) {
      block<kLuma16Dc>(mb_.luma_dc_total, contexts_.dc_increment(&MbRecord::luma_cbf));
      luma_blocks<kLuma16Ac>();
    } else if (mb_.flags & kMbTransform8x8) {
      // An 8x8 block sends no coded_block_flag here. Its total stands at its first 4x4 block,
      // which is number 0, 4, 8 or 12 in coding order.
      for (int q = 0; q < 4; ++q)
        if (int total = mb_.luma_total[total_index(kLumaBlocks[4 * q])]; mb_.cbp >> q & 1 && total)
          code_levels<kLuma8x8>(coder_, states_, ctx_.levels, total, mb_.flags & kMbField);
    } else {
      luma_blocks<kLuma4x4>();
    }
    // cbp >> 4 is 0 for no chroma, 1 for DC only and 2 for DC and AC.
    if (!(mb_.cbp & 0x30)) return;
    const int format = ctx_.sps->chroma_format_idc;
    // Makes the format a template argument, so that block kinds and grid are constants. Format 0
    // would end up in chroma<3>, so a monochrome record must have no chroma bits in cbp.
    format == 1 ? chroma<1>() : format == 2 ? chroma<2>() : chroma<3>();
  }

 private:
  // With the cost counter, Motion never looks at mb.fine, so an estimate holds only for records
  // without fine motion.
  static constexpr bool kFine = std::is_same_v<Coder, CabacEngine>;
  using Motion = MotionSyntax<kFine>;

  // Totals are stored column by column: column 2, row 1 is at 9. The intra modes are stored row by
  // row instead.
  static int total_index(BlockPlace b) { return 4 * b.column + b.row; }
  void bin(int context, u32 value) { coder_.decision(states_[context], value); }
  bool top_was_skipped() const { return ctx_.previous && (ctx_.previous->flags & kMbSkip); }

  void skip_flag() {
    // A copy, since the inferred neighbours count for this flag alone; all later bins use those of
    // the real pair type.
    CabacContexts<kFine> seen = contexts_;
    if (is_mbaff(ctx_) && (!is_bottom(ctx_) || top_was_skipped()))
      infer_skip_neighbours(seen.left, seen.above);
    bin(seen.skip_flag(ctx_.slice_type), !!(mb_.flags & kMbSkip));
  }

  // A decoder reads this flag before it knows whether the pair is a field pair: it takes the neighbours that
  // follow from the flag it infers (clause 7.3.4).
  void infer_skip_neighbours(const MbRecord*& a, const MbRecord*& b) const {
    // The left pair decides, then the one above; without either a frame pair is inferred.
    const MbRecord *left = contexts_.left_pair(), *above = contexts_.above_pair(ctx_.mb_width);
    const MbRecord* model = left ? left : above;
    u32 field = model ? model->flags & kMbField : 0;
    // The inferred type is the real one, so the neighbours are right as they are. Both sides are
    // the masked flag, not 0 or 1.
    if (field == (mb_.flags & kMbField)) return;
    if (is_bottom(ctx_)) {
      // The left pair has the inferred type, so a bottom macroblock lies beside its lower
      // macroblock, while the reference names the upper one.
      if (a && (a->flags & kMbField) == field) ++a;
      // Above a bottom frame macroblock lies the top of its own pair, above a bottom field
      // macroblock the lower one of the pair above, if there is one.
      b = !field ? contexts_.upper() : above ? above + 1 : nullptr;
    } else if (above) {
      // A top macroblock borders on the lower one of the pair above, unless both pairs are field
      // pairs: then it is the upper one, of the same parity.
      b = above + !(field && (above->flags & kMbField));
    }
  }

  void field_flag() { bin(contexts_.field_flag(ctx_.mb_width), !!(mb_.flags & kMbField)); }

  void mb_type() {
    int type = mb_.mb_type;
    if (ctx_.slice_type == kSliceI) {
      intra_type(type, contexts_.i_type(), kIntraSliceTypes);
    } else if (ctx_.slice_type == kSliceP) {
      bin(kCtxMbTypeP, type >= 6);
      if (type >= 6) return intra_type(type - 6, kCtxMbTypeP + 3, kInterSliceTypes);
      // Indexed by the record's type, in which 0 is a skipped macroblock and 6 the first intra
      // type. Type 5 has no entry and must not come here. 16x8 is type 2 with bins 1, 1, and its
      // second bin picks the context of the last.
      static constexpr u8 kBins[5] = {0, 0b00, 0b11, 0b10, 0b01};  // 16x16, 16x8, 8x16, 8x8
      u32 second = kBins[type] >> 1;
      bin(kCtxMbTypeP + 1, second);
      bin(kCtxMbTypeP + 2 + second, kBins[type] & 1);
    } else {
      bin(contexts_.b_type(), type != 0);
      if (type) b_type(type);
    }
  }

  // Table 9-37, behind the first bin.
  void b_type(int type) {
    if (type >= 23) {
      b_type_bins(0b11101, 5);
      return intra_type(type - 23, kCtxMbTypeB + 6, kInterSliceTypes);
    }
    if (type == 22) return b_type_bins(0b11111, 5);
    if (type == 11) return b_type_bins(0b11110, 5);
    // Types 12 to 21 give 110000 to 111001. They stop short of 11101, which keeps the three
    // five-bin codes above free of clashes.
    if (type >= 12) return b_type_bins(0b110000 + type - 12, 6);
    if (type >= 3) return b_type_bins(0b10000 + type - 3, 5);
    b_type_bins(type - 1, 2);
  }
  void b_type_bins(u32 bins, int n) {
    u32 second = bins >> (n - 1);
    bin(kCtxMbTypeB + 4, second);
    bin(kCtxMbTypeB + (second ? 5 : 6), bins >> (n - 2) & 1);
    for (int i = n - 3; i >= 0; --i) bin(kCtxMbTypeB + 6, bins >> i & 1);
  }

  void intra_type(int type, int first, const IntraTypeContexts& c) {
    bin(first, type != 0);
    if (!type) return;
    // For PCM this ends the arithmetic codeword, and the samples follow outside it. All other
    // types but 0 have to send the 0.
    coder_.terminate(type == 25);
    if (type == 25) return;
    // Type 17 gives t = 16: luma is coded, 4 remain, so chroma has DC but no AC, and the mode is
    // 0. The bins are 1, 1, 0, 0, 0.
    int t = type - 1;  // prediction mode + 4 x chroma pattern + 12 when luma is coded
    bin(c.luma, t >= 12);
    t %= 12;
    bin(c.chroma, t >= 4);
    if (t >= 4) bin(c.chroma_ac, t >= 8);
    bin(c.mode_high, t >> 1 & 1);
    bin(c.mode_low, t & 1);
  }

  // Table 9-38.
  void sub_mb_types() {
    for (int q = 0; q < 4; ++q)
      ctx_.slice_type == kSliceP ? p_sub_mb_type(Motion{mb_}.shape(q))
                                 : b_sub_mb_type(Motion{mb_}.b_sub_mb_type(q));
  }
  void p_sub_mb_type(int shape) {
    // 8x8 is 1, 8x4 is 00, 4x8 is 011 and 4x4 is 010.
    bin(kCtxSubMbTypeP, shape == kSub8x8);
    if (shape == kSub8x8) return;
    bin(kCtxSubMbTypeP + 2, shape != kSub8x4);
    if (shape != kSub8x4) bin(kCtxSubMbTypeP + 3, shape == kSub4x8);
  }
  void b_sub_mb_type(int type) {
    bin(kCtxSubMbTypeB, type > 0);
    if (type == 0) return;
    bin(kCtxSubMbTypeB + 1, type > 2);
    if (type <= 2) return bin(kCtxSubMbTypeB + 3, type - 1);
    bin(kCtxSubMbTypeB + 2, type > 6);
    // Types 11 and 12 stop one bin earlier than 7 to 10. Type 9 gives 1, 1, 1, 0 and then the low
    // two bits of 6, so 111010; type 12 gives 11111.
    if (type > 6) bin(kCtxSubMbTypeB + 3, type > 10);
    if (type <= 10) bin(kCtxSubMbTypeB + 3, (type - 3) >> 1 & 1);
    bin(kCtxSubMbTypeB + 3, (type - 3) & 1);
  }

  void intra_prediction() {
    if (mb_.flags & kMbIntraNxN) {
      // Has to come before the modes, because it tells whether 4 or 16 of them follow.
      if (ctx_.pps->transform_8x8_mode_flag) transform_flag();
      for (int i = 0; i < 16; i += mb_.flags & kMbTransform8x8 ? 4 : 1) {
        IntraModeCode code = intra_mode_code(mb_.intra_modes[kLumaBlocks[i].row * 4 + kLumaBlocks[i].column]);
        bin(kCtxPrevIntraMode, code.predicted);
        // Lowest bit first: mode 7 with 2 predicted leaves rem 6, sent as 0, 1, 1.
        for (int b = 0; b < 3 && !code.predicted; ++b) bin(kCtxRemIntraMode, code.rem >> b & 1);
      }
    }
    if (!ctx_.sps->chroma_format_idc) return;
    int mode = mb_.chroma_pred;
    // Truncated unary: 0, 10, 110 and 111 for the modes 0 to 3.
    bin(contexts_.chroma_pred(), mode > 0);
    if (mode > 0) bin(kCtxChromaPred + 3, mode > 1);
    if (mode > 1) bin(kCtxChromaPred + 3, mode > 2);
  }

  void transform_flag() { bin(contexts_.transform_flag(), !!(mb_.flags & kMbTransform8x8)); }

  void motion() {
    const Partitions& parts = partitions_of(mb_);
    // The indices of both lists come before the first difference. With a single active reference
    // there is nothing to choose and no index is sent, but its differences still are.
    for (int list = 0; list < 2; ++list)
      for (int p = 0; p < parts.count && ctx_.active_refs[list] > 1; ++p) ref_idx(list, parts.quarter[p]);
    for (int list = 0; list < 2; ++list)
      for (int p = 0; p < parts.count && ctx_.active_refs[list] > 0; ++p)
        Motion{mb_}.each_mvd(list, parts.quarter[p], [&](int block) { mvd(list, block); });
  }

  void ref_idx(int list, int q) {
    i32 value = Motion{mb_}.ref_idx(list, q);
    // Negative for a direct quarter or one that doesn't use this list.
    if (value < 0) return;
    bin(contexts_.ref_idx(list, q), value > 0);
    if (value > 0) cabac_encode_unary(coder_, value - 1, states_ + kCtxRefIdx + 4);
  }

  void mvd(int list, int block) {
    const auto [x, y] = contexts_.mvd(list, block);
    const Mv value = Motion{mb_}.mvd(list, block);
    mvd_component(value.x, x, kCtxMvdRest);
    mvd_component(value.y, y, kCtxMvdRest + kCtxMvdVertical);
  }

  void mvd_component(i32 value, int first, int rest) {
    bin(first, value != 0);
    if (value) cabac_encode_mvd_rest(coder_, std::abs(value) - 1, value < 0, states_ + rest);
  }

  void coded_block_pattern() {
    for (int q = 0; q < 4; ++q) bin(contexts_.cbp_luma(q), mb_.cbp >> q & 1);
    if (!ctx_.sps->chroma_format_idc) return;
    int chroma = mb_.cbp >> 4;
    bin(contexts_.cbp_chroma(0), chroma > 0);
    if (chroma) bin(contexts_.cbp_chroma(1), chroma > 1);
  }

  void qp_delta() {
    if (!has_qp_delta(mb_)) return;
    // Must be read before next_qp_delta, which overwrites last_qp_delta with the new value.
    int context = kCtxQpDelta + (ctx_.last_qp_delta != 0);
    // Folds the sign in: 1 becomes 1, -1 becomes 2, -2 becomes 4. The first bin says that it isn't
    // 0, the rest goes out reduced by 1.
    u32 value = se_code_num(next_qp_delta(ctx_));
    bin(context, value > 0);
    if (value) cabac_encode_unary(coder_, value - 1, states_ + kCtxQpDelta + 2);
  }

  template <BlockKind Kind>
  void block(int total, u32 increment) {
    bin(coded_block_context(Kind, increment), total != 0);
    // An empty block leaves ctx_.levels where it is, as no levels are stored for it.
    if (total) code_levels<Kind>(coder_, states_, ctx_.levels, total, mb_.flags & kMbField);
  }

  template <BlockKind Kind>
  void luma_blocks() {
    for (int i = 0; i < 16; ++i)
      if (BlockPlace b = kLumaBlocks[i]; mb_.cbp >> i / 4 & 1)
        block<Kind>(mb_.luma_total[total_index(b)], contexts_.block_increment(&MbRecord::luma_cbf, b, 4, 4));
  }

  template <int Format>
  void chroma() {
    constexpr BlockKind kDc = Format == 1 ? kChromaDc420 : Format == 2 ? kChromaDc422 : kChromaDc444;
    constexpr ChromaGrid kGrid = kChromaGrids[Format];
    const u8 dc_total[2] = {mb_.cb_dc_total, mb_.cr_dc_total};
    // The DC blocks of both planes come before the first AC block of either.
    for (int plane = 0; plane < 2; ++plane)
      block<kDc>(dc_total[plane], contexts_.dc_increment(kChromaFlags[plane]));
    if (!(mb_.cbp & 0x20)) return;
    for (int plane = 0; plane < 2; ++plane)
      for (int i = 0; i < kGrid.blocks(); ++i) {
        const BlockPlace b = kGrid.place(i);
        const u8* totals = plane ? mb_.cr_total : mb_.cb_total;
        block<kChromaAc>(totals[total_index(b)],
                         contexts_.block_increment(kChromaFlags[plane], b, kGrid.columns, kGrid.rows));
      }
  }

  MbWriterContext& ctx_;
  const MbRecord& mb_;
  Coder& coder_;
  u8* states_;
  // Built from mb_, so it has to be declared behind it.
  const CabacContexts<kFine> contexts_;
};

}  // namespace

i32 write_mb_cabac(MbWriterContext& ctx) {
  CabacEngine& engine = *ctx.cabac;
  i64 start = cabac_bits(engine);
  CabacMacroblock mb(ctx, engine);
  bool coded = mb.header();
  i64 middle = coded ? cabac_bits(engine) : start;
  if (ctx.current->flags & kMbPcm) {
    // header() has ended the codeword with a terminating bin. The coder must be finished before
    // the raw samples go out and set up anew behind them.
    cabac_engine_finish(engine);
    write_pcm_samples(ctx);
    cabac_engine_init(engine);
  } else if (coded) {
    mb.residual();
  }
  // The next macroblock picks its context by this value and must see 0 after one that sent no
  // delta. It has to wait until header() has used the old value.
  if (!has_qp_delta(*ctx.current)) ctx.last_qp_delta = 0;
  i64 end = cabac_bits(engine);
  count_macroblock(ctx, middle - start, end - middle);
  return static_cast<i32>(end - start);
}

// Changes ctx much as writing does: previous_qp, last_qp_delta and levels move on. To write the
// same macroblock afterwards, a caller needs the values from before.
i32 estimate_mb_bits_cabac(MbWriterContext& ctx) {
  CabacCost cost;
  CabacMacroblock mb(ctx, cost);
  if (mb.header()) {
    // Raw samples cost exactly one bit for each bit, which is what bypass bins cost.
    if (ctx.current->flags & kMbPcm)
      cost.bypass(0, pcm_bits(ctx));
    else
      mb.residual();
  }
  // Rounds from fractions of a bit to the nearest whole one; half a bit goes up.
  return static_cast<i32>((cost.cost + CabacCost::kBit / 2) / CabacCost::kBit);
}

}  // namespace h264
