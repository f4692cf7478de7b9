// The arithmetic coder of clause 9.3.4, the states of its contexts, and a twin that adds up costs in place
// of writing. Both take the same calls, so that syntax is written once for either.
#pragma once

#include <bit>

#include "runtime/types.h"

namespace h264 {

class BitWriter;

// A context's state byte: valMPS in bit 0, above it pStateIdx (valMPS 1) or 63 - pStateIdx (valMPS 0).
struct CabacTables {
  // All that coding a bin takes from its state; those of a range of 256..510 by bits 6 and 7, a byte each.
  struct Step {
    u32 lps;     // codIRangeLPS
    u32 shifts;  // what brings it back to 256 and above; 0 when the bin is the more probable one
    u32 is_lps;  // all ones when the bin is the less probable one
    u8 is_mps, next_state;
  };
  Step step[128][2];      // by state byte and bin
  u8 next_state[128][2];  // once more, close together, for those who only add up costs
  u32 cost[128][2];       // likewise: what the bin costs, in 1/65536 bit
};
extern const CabacTables kCabacTables;

// What follows the first bin of a level, up to the magnitude at which the suffix begins.
struct CabacLevelCosts {
  static constexpr u32 kEscape = 15;
  struct Entry {
    u32 cost;  // with the sign, without a suffix
    u32 next_state;
  } entry[kEscape + 1][128];
};
extern const CabacLevelCosts kCabacLevelCosts;

// The contexts of a slice, in the library's own order.
inline constexpr int kCabacStates = 556;
enum CabacContext : i32 {
  kCtxMbTypeI = 0,
  kCtxSkipP = 11,
  kCtxMbTypeP = 15,
  kCtxMbTypeIntraSuffix = 19,
  kCtxMbTypeB = 22,
  kCtxSkipB = 29,
  kCtxSubMbTypeP = 34,
  kCtxSubMbTypeB = 42,
  kCtxMvd = 51,
  kCtxMvdRest = 61,
  kCtxRefIdx = 71,
  kCtxFieldFlag = 83,
  kCtxTransform8x8 = 87,
  kCtxQpDelta = 90,
  kCtxPrevIntraMode = 94,
  kCtxRemIntraMode = 95,
  kCtxChromaPred = 96,
  kCtxCbpLuma = 100,
  kCtxCbpChroma = 104,
  kCtxCodedBlock = 112,  // from here on six slots each: 16x16 DC, AC, 8x8, 4x4, chroma DC, AC
  kCtxLevelFirst = 136,
  kCtxLevelRest = 166,
  kCtxSignificant = 196,  // frame macroblocks, then field macroblocks
  kCtxLast = 376,         // likewise
};

// Fills the states for the start of a slice (clause 9.3.1.1). cabac_init_idc 0..2, QP 0..51.
void init_cabac_states(u8* states, bool intra_slice, int cabac_init_idc, int qp);

// Copy it into a local variable to code a run of bins: it then lives in registers.
struct CabacEngine {
  u64 low = 0;      // 10 bits of codILow; above them the queued bits, and a carry above those
  u32 range = 510;  // codIRange
  i32 queued = -1;  // bits of low that are still to be stored; the first bit after a start is dropped
  u32 bins = 0;     // since the start of the slice data
  BitWriter* writer = nullptr;

  void decision(u8& state, u32 bin);
  void bypass(u32 bits, int n);  // n equiprobable bins, 1..16
  void terminate(u32 bin);       // a 1 flushes the coder: the last bit written is the stop bit
  void bypass_long(u32 bits, int n);

 private:
  void shift(int n);
};

// Starts coding on an aligned writer; bins keep counting.
void cabac_engine_init(CabacEngine& engine);
// After a terminating 1: stores what is left, padded with zeros to a whole byte.
void cabac_engine_finish(CabacEngine& engine);
// Bits produced so far, those of the writer before the slice data included.
i64 cabac_bits(const CabacEngine& engine);

// Stores the low `bytes` x 8 bits, and carries the bit above them into what stands before.
void cabac_store(BitWriter& writer, u64 bits, int bytes);

// Takes the calls of a CabacEngine, moves the states on as it would, and adds up what the bins cost.
struct CabacCost {
  static constexpr u32 kBit = 65536;
  u32 cost = 0;

  void decision(u8& state, u32 bin) {
    cost += kCabacTables.cost[state][bin];
    state = kCabacTables.next_state[state][bin];
  }
  void bypass(u32, int n) { cost += n * kBit; }
  void bypass_long(u32, int n) { cost += n * kBit; }
  void terminate(u32 bin) { cost += kCabacTables.cost[4][bin]; }
  void level_rest(u32 magnitude, u8& state);  // all behind the first bin of a level, its sign included
};

// The coder must stay inlined where it is a local variable: one call with its address puts it into memory.
[[gnu::always_inline]] inline void CabacEngine::shift(int n) {
  low <<= n;
  queued += n;
  if (queued >= 32) [[unlikely]] {
    queued -= 32;
    cabac_store(*writer, low >> (queued + 10), 4);
    low &= (u64{1} << (queued + 10)) - 1;
  }
}

// The next bin waits for the range, and which value comes can't be foreseen: masks select, nothing branches.
[[gnu::always_inline]] inline void CabacEngine::decision(u8& state, u32 bin) {
  const CabacTables::Step& step = kCabacTables.step[state][bin];
  const u32 column = range >> 3 & 24;
  const u32 lps = step.lps >> column & 255;
  const u32 mps = range - lps;
  state = step.next_state;
  const u32 skipped = mps & step.is_lps;
  const u32 n = (~(mps >> 8) & step.is_mps) | (step.shifts >> column & 7);
  low += skipped;
  range = ((mps ^ skipped) | (lps & step.is_lps)) << n;
  ++bins;
  shift(n);
}

[[gnu::always_inline]] inline void CabacEngine::bypass(u32 bits, int n) {
  low = (low << n) + u64{range} * bits;
  bins += n;
  queued += n;
  shift(0);
}

[[gnu::always_inline]] inline void CabacEngine::bypass_long(u32 bits, int n) {
  if (n > 16) {
    bypass(bits >> 16, n - 16);
    n = 16;
  }
  bypass(bits & 0xffff, n);
}

// v ones and a closing 0: the first bin with state c[0], all others with c[1].
template <class Coder>
[[gnu::always_inline]] inline void cabac_encode_unary(Coder& coder, u32 v, u8* c) {
  if (!v) return coder.decision(c[0], 0);
  coder.decision(c[0], 1);
  while (--v) coder.decision(c[1], 1);
  coder.decision(c[1], 0);
}

inline void CabacCost::level_rest(u32 magnitude, u8& state) {
  constexpr u32 kEscape = CabacLevelCosts::kEscape;
  const CabacLevelCosts::Entry& e = kCabacLevelCosts.entry[magnitude < kEscape ? magnitude : kEscape][state];
  cost += e.cost;
  state = static_cast<u8>(e.next_state);
  if (magnitude >= kEscape) cost += (2 * std::bit_width(magnitude - kEscape + 1) - 1) * kBit;
}

// The k-th order Exp-Golomb suffix of UEGk binarisations, and behind it one more bin, the sign.
template <class Coder>
[[gnu::always_inline]] inline void cabac_encode_suffix(Coder& coder, u32 value, int k, u32 sign) {
  u32 v = value + (1u << k);  // prefix: as many ones as v is longer than k + 1 bits
  int more = std::bit_width(v) - 1 - k;
  u32 ones = (1u << more) - 1;
  int tail = k + more;
  coder.bypass_long(ones << 1, more + 1);
  coder.bypass_long((v & ((1u << tail) - 1)) << 1 | sign, tail + 1);
}

// coeff_abs_level_minus1 without its first bin, v = |level| - 2, and the sign.
template <class Coder>
[[gnu::always_inline]] inline void cabac_encode_level_rest(Coder& coder, u32 v, u32 sign, u8& state) {
  u8 s = state;
  for (u32 i = v < 13 ? v : 13; i; --i) coder.decision(s, 1);
  if (v < 13) coder.decision(s, 0);
  state = s;
  if (v < 13) return coder.bypass(sign, 1);
  cabac_encode_suffix(coder, v - 13, 0, sign);
}

// An mvd component without its first bin, v = |mvd| - 1, and the sign.
template <class Coder>
[[gnu::always_inline]] inline void cabac_encode_mvd_rest(Coder& coder, u32 v, u32 sign, u8* c) {
  for (u32 i = 0; i < v && i < 8; ++i) coder.decision(c[i < 3 ? i : 3], 1);
  if (v >= 8) return cabac_encode_suffix(coder, v - 8, 3, sign);
  coder.decision(c[v < 3 ? v : 3], 0);
  coder.bypass(sign, 1);
}

}  // namespace h264
