/*
 * Reads one block of transform levels and puts the nonzero ones in their scan places. At compile
 * time the code tables become lookups indexed by the leading zeroes and the bits behind the first
 * 1, so that a code takes one peek and one load. read_cavlc_block() then follows the order of the
 * bits: token, signs and levels from the highest frequency down, total of zeroes, runs. Counts
 * that don't fit the block throw Damage before they serve as an index.
 */
#include "avcdecoder/cavlc_blocks.h"

#include <algorithm>
#include <array>

#include "avcdecoder/damage.h"
#include "syntax/macroblock/cavlc_tables.h"

namespace h264::avcdecoder {
namespace {

// A table of codes turned round: found by their leading zeroes and the `Tail` bits behind their first 1.
template <int Tail>
class VlcLookup {
 public:
  constexpr void add(VlcCode code, int value) {
    // A combination without a code adds nothing. Entries that no code fills keep length 0, on
    // which read() throws.
    if (code.length == 0) return;
    const Entry entry = {static_cast<u8>(value), static_cast<u8>(code.length)};
    const int zeroes = code.length - std::bit_width(code.bits);
    // Without a first 1 there is no tail to tell codes apart, so this code takes its row and what
    // lies behind it, for windows with still more zeroes.
    if (code.bits == 0) {
      std::fill(entries_.begin() + (zeroes << Tail), entries_.end(), entry);
      return;
    }
    // Tail bits that the code leaves open; it needs an entry for each of their values. With Tail
    // 2, code 01 fills entries 4 to 7, and 00101 just entry 9.
    const int open_bits = Tail + 1 - std::bit_width(code.bits);
    const int first = (zeroes << Tail) + (code.bits << open_bits) - (1 << Tail);
    std::fill_n(entries_.begin() + first, 1 << open_bits, entry);
  }

  int read(RbspReader& bits) const {
    const u32 window = bits.peek();
    // The added bit caps the count at kLongest, so a window of zeroes still finds the last row.
    const int zeroes = std::countl_zero(window | 1u << (31 - kLongest));
    const Entry entry = entries_[(zeroes << Tail) + (window << zeroes << 1 >> (32 - Tail))];
    require(entry.length);
    bits.skip(entry.length);
    return entry.value;
  }

 private:
  static constexpr int kLongest = 16;
  struct Entry {
    u8 value = 0, length = 0;
  };
  std::array<Entry, (kLongest + 1) << Tail> entries_{};
};

// Its values are 4 x TotalCoeff + TrailingOnes.
using TokenLookup = VlcLookup<5>;

template <int Rows>
constexpr TokenLookup token_lookup(const VlcTable<Rows, 4>& table) {
  TokenLookup lookup;
  for (int total = 0; total < Rows; ++total)
    for (int ones = 0; ones <= std::min(total, 3); ++ones) lookup.add(table[total][ones], 4 * total + ones);
  return lookup;
}

template <int Rows, int Columns>
constexpr auto row_lookups(const VlcTable<Rows, Columns>& table) {
  std::array<VlcLookup<2>, Rows> lookups;
  for (int row = 0; row < Rows; ++row)
    for (int value = 0; value < Columns; ++value) lookups[row].add(table[row][value], value);
  return lookups;
}

constexpr TokenLookup kTokens[] = {token_lookup(kCoeffToken0), token_lookup(kCoeffToken2),
                                   token_lookup(kCoeffToken4), token_lookup(kCoeffToken8)};
constexpr TokenLookup kTokensDc420 = token_lookup(kCoeffTokenDc420),
                      kTokensDc422 = token_lookup(kCoeffTokenDc422);
constexpr auto kZeroes = row_lookups(kTotalZeros);
constexpr auto kZeroesDc420 = row_lookups(kTotalZerosDc420);
constexpr auto kZeroesDc422 = row_lookups(kTotalZerosDc422);
constexpr auto kRuns = row_lookups(kRunBefore);

template <int Count>
int read_token(RbspReader& bits, int nc) {
  if (Count == 4) return kTokensDc420.read(bits);
  if (Count == 8) return kTokensDc422.read(bits);
  return kTokens[(nc >= 2) + (nc >= 4) + (nc >= 8)].read(bits);
}

template <int Count>
int read_total_zeros(RbspReader& bits, int total) {
  // A full block has no room for zeroes, and no code is sent for them.
  if (total == Count) return 0;
  if (Count == 4) return kZeroesDc420[total - 1].read(bits);
  if (Count == 8) return kZeroesDc422[total - 1].read(bits);
  return kZeroes[total - 1].read(bits);
}

// levelCode of a prefix of 14 and more (clause 9.2.2.1).
[[gnu::noinline]] i32 read_long_level_code(RbspReader& bits, int prefix, int suffix_length) {
  constexpr int kEscape = 15, kLongestPrefix = 19;  // a longer one leaves 16 bits
  require(prefix <= kLongestPrefix);
  bits.skip(prefix + 1);
  if (prefix < kEscape) return (prefix << suffix_length) + bits.bits(suffix_length ? suffix_length : 4);
  // The ranges join without a gap: with a suffix_length of 0, prefix 15 takes 12 bits and covers
  // 30 to 4125, and prefix 16 starts at 4126.
  return (kEscape << std::max(suffix_length, 1)) + (1 << (prefix - 3)) - 4096 + bits.bits(prefix - 3);
}

inline i32 read_level_code(RbspReader& bits, int suffix_length) {
  const u32 window = bits.peek();
  const int prefix = std::countl_zero(window);
  if (prefix >= 14) [[unlikely]]
    return read_long_level_code(bits, prefix, suffix_length);
  const int length = prefix + 1 + suffix_length;
  bits.skip(length);
  // The window's part still holds the 1 that ends the prefix, worth 1 << suffix_length, hence
  // prefix - 1. With a suffix_length of 1, 0011 gives 1 x 2 + 3 = 5.
  return (prefix - 1) * (1 << suffix_length) +
         static_cast<i32>(window >> (32 - length));  // with the prefix's 1
}

// From the highest frequency down.
inline void read_levels(RbspReader& bits, int total, int ones, i16* values) {
  const u32 signs = bits.peek();
  bits.skip(ones);
  // Three values are written whatever `ones` is. Those too many are overwritten by the levels
  // below or lie behind `total`, and the smallest Count is 4.
  for (int i = 0; i < 3; ++i) values[i] = static_cast<i16>(1 - 2 * static_cast<i32>(signs >> (31 - i) & 1));
  int suffix_length = total > 10 && ones < 3;
  // With fewer than three trailing ones the next level can't be 1 or -1, so its code is sent 2
  // lower: code 0 stands for level 2.
  i32 known_above_one = ones < 3 ? 2 : 0;
  for (int i = ones; i < total; ++i) {
    const i32 code = read_level_code(bits, suffix_length) + known_above_one;
    // The lowest bit is the sign: code 2 is level 2, and code 3 is -2.
    const i32 magnitude = (code >> 1) + 1, negative = -(code & 1);
    values[i] = as_16_bits((magnitude ^ negative) - negative);
    known_above_one = 0;
    suffix_length = std::max(suffix_length, 1);
    // A first level above 3 takes the length from 0 to 2 at once, since the line above has already
    // made it 1. Later limits are 6, 12 and so on, up to length 6.
    suffix_length += (suffix_length < 6) & (magnitude > 3 << (suffix_length - 1));
  }
}

}  // namespace

template <int Count>
int read_cavlc_block(RbspReader& bits, int nc, const u8* scan, int step, i16* levels) {
  const int token = read_token<Count>(bits, nc);
  const int total = token >> 2;
  if (total == 0) return 0;
  // Blocks of 15 share their token tables with those of 16, so a token can ask for one level too
  // many.
  require(total <= Count);
  i16 values[Count];
  read_levels(bits, total, token & 3, values);
  int zeroes = read_total_zeros<Count>(bits, total);  // below the level that is placed next
  require(total + zeroes <= Count);
  // With 2 levels and 3 zeroes, the first goes to place 4. A run of 1 leaves 2 zeroes, and the
  // second goes to place 2. The last level has no run of its own: what is left lies below it.
  for (int i = 0; i < total; ++i) {
    if (i > 0 && zeroes > 0) {
      zeroes -= kRuns[std::min(zeroes, 7) - 1].read(bits);
      require(zeroes >= 0);
    }
    levels[scan[(total - 1 - i + zeroes) * step]] = values[i];
  }
  return total;
}

// The header only declares the template, so another Count needs its line here to link.
template int read_cavlc_block<4>(RbspReader&, int, const u8*, int, i16*);
template int read_cavlc_block<8>(RbspReader&, int, const u8*, int, i16*);
template int read_cavlc_block<15>(RbspReader&, int, const u8*, int, i16*);
template int read_cavlc_block<16>(RbspReader&, int, const u8*, int, i16*);

}  // namespace h264::avcdecoder
