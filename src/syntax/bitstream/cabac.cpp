/*
 * Builds the coder's tables at compile time and holds the parts of the arithmetic coder that run
 * outside its inlined hot path. The inlined calls gather bits in low, and cabac_store moves them
 * to the writer four bytes at a time, settling carries in bytes already stored. A run of coding
 * goes from cabac_engine_init through the bins to a terminating 1, then cabac_engine_finish.
 */
#include "syntax/bitstream/cabac.h"

#include "syntax/bitstream/bit_writer.h"

namespace h264 {
namespace {

// Table 9-44, by pStateIdx.
constexpr u8 kRangeLps[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2},
};

// Table 9-45: transIdxLPS. transIdxMPS is the next state, up to 62.
constexpr u8 kNextLps[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63,
};

// -log2 of the probabilities that the states stand for, 0.5 x (0.0375 ^ (1 / 63)) ^ pStateIdx for the less
// probable value, in 1/65536 bit.
constexpr u32 kMpsCost[64] = {
    65536, 60852, 56612, 52755, 49234, 46009, 43046, 40318, 37798, 35467, 33307, 31301, 29435,
    27697, 26077, 24564, 23150, 21828, 20589, 19428, 18339, 17317, 16357, 15454, 14605, 13807,
    13055, 12346, 11679, 11050, 10456, 9897,  9368,  8870,  8398,  7953,  7533,  7136,  6760,
    6405,  6069,  5751,  5451,  5166,  4897,  4642,  4401,  4172,  3956,  3751,  3557,  3373,
    3199,  3034,  2877,  2729,  2588,  2455,  2329,  2209,  2096,  1988,  1886,  1790,
};
// Rises by about 4928 a state, because each state multiplies the probability by the same factor.
constexpr u32 kLpsCost[64] = {
    65536,  70464,  75391,  80319,  85247,  90174,  95102,  100030, 104957, 109885, 114812, 119740, 124668,
    129595, 134523, 139451, 144378, 149306, 154234, 159161, 164089, 169017, 173944, 178872, 183800, 188727,
    193655, 198582, 203510, 208438, 213365, 218293, 223221, 228148, 233076, 238004, 242931, 247859, 252787,
    257714, 262642, 267570, 272497, 277425, 282352, 287280, 292208, 297135, 302063, 306991, 311918, 316846,
    321774, 326701, 331629, 336557, 341484, 346412, 351340, 356267, 361195, 366122, 371050, 375978,
};

// State 0 becomes 1 when the more probable value is 1, and 126 when it is 0.
constexpr u8 state_byte(int state, int mps) {
  return static_cast<u8>(mps ? 2 * state + 1 : 2 * (63 - state));
}

constexpr CabacTables make_tables() {
  CabacTables t{};
  for (int state = 0; state < 64; ++state) {
    u32 ranges = 0, shifts = 0;
    for (int q = 0; q < 4; ++q) {
      const u32 range = kRangeLps[state][q];
      ranges |= range << 8 * q;
      // The shift that lifts the range to 256 or more: 128 has 8 bits and needs 1, 6 has 3 bits
      // and needs 6. The largest is 7, for a range of 2, so three bits hold it.
      shifts |= u32(9 - std::bit_width(range)) << 8 * q;
    }
    for (int mps = 0; mps < 2; ++mps) {
      const int s = state_byte(state, mps), lps = !mps;
      t.next_state[s][mps] = state_byte(state < 62 ? state + 1 : state, mps);
      // In state 0 both values are equally likely, so a less probable bin swaps them instead of
      // lowering the state.
      t.next_state[s][lps] = state_byte(kNextLps[state], state ? mps : lps);
      t.step[s][mps] = {ranges, 0, 0, 1, t.next_state[s][mps]};
      t.step[s][lps] = {ranges, shifts, ~0u, 0, t.next_state[s][lps]};
      t.cost[s][mps] = kMpsCost[state];
      t.cost[s][lps] = kLpsCost[state];
    }
  }
  return t;
}

}  // namespace

// Must stand before make_level_costs, which reads it at compile time.
constexpr CabacTables kCabacTables = make_tables();

namespace {

constexpr CabacLevelCosts make_level_costs() {
  CabacLevelCosts t{};
  for (u32 magnitude = 1; magnitude <= CabacLevelCosts::kEscape; ++magnitude)
    for (int state = 0; state < 128; ++state) {
      u32 cost = CabacCost::kBit, s = state;
      auto add = [&](int bin) {
        cost += kCabacTables.cost[s][bin];
        s = kCabacTables.next_state[s][bin];
      };
      // Magnitude 3 costs a 1 and a closing 0. At kEscape there are 13 ones and no closing 0, as
      // in cabac_encode_level_rest; the suffix is added by CabacCost::level_rest.
      for (u32 i = 2; i < magnitude; ++i) add(1);
      if (magnitude > 1 && magnitude < CabacLevelCosts::kEscape) add(0);
      t.entry[magnitude][state] = {cost, s};
    }
  return t;
}

}  // namespace

constexpr CabacLevelCosts kCabacLevelCosts = make_level_costs();

void cabac_store(BitWriter& writer, u64 bits, int bytes) {
  u8* at = writer.reserve(bytes);
  if (!at) return;
  // The carry adds 1 to the byte before and goes on while a byte wraps to 0: 12 ff ff becomes 13
  // 00 00. begin() is read after reserve(), which may have moved the buffer.
  if (bits >> (8 * bytes))
    for (u8* before = at; before != writer.begin() && ++*--before == 0;) {
    }
  for (int i = 0; i < bytes; ++i) at[i] = static_cast<u8>(bits >> (8 * (bytes - 1 - i)));
  writer.advance(bytes);
}

void cabac_engine_init(CabacEngine& engine) {
  // Pending bits must reach the buffer first, since cabac_store writes whole bytes straight behind
  // the stored ones.
  flush_bits(*engine.writer);
  engine.low = 0;
  engine.range = 510;
  // low + range is at most 510 here, so bit 9 of the register is 0 and can be dropped.
  engine.queued = -1;
}

void CabacEngine::terminate(u32 bin) {
  range -= 2;
  ++bins;
  if (!bin) {
    // The range is at least 254 after the subtraction, so one shift is enough.
    int n = range < 256;
    range <<= n;
    return shift(n);
  }
  // The last interval has a range of 2, and 7 shifts bring it to 256. The next 3 push out the two
  // remaining code bits and the stop bit; the register is then cleared, as nothing below them is
  // to be stored.
  low += range;
  range = 256;
  shift(7);
  low |= 0x80;  // after bits 9 and 8 of codILow, the stop bit
  shift(3);
  low &= ~u64{0x3ff};
}

void cabac_engine_finish(CabacEngine& engine) {
  // With 13 bits queued, 2 bytes are stored and the bits move up by 3, which leaves three zeros at
  // the end. A carry moves up with them, to just above the bytes.
  int bytes = (engine.queued + 7) / 8;
  cabac_store(*engine.writer, engine.low >> 10 << (8 * bytes - engine.queued), bytes);
  engine.low = 0;
  engine.queued = 0;
}

// Just after a start this is one less than the writer's count, as queued is -1.
i64 cabac_bits(const CabacEngine& engine) {
  return static_cast<i64>(engine.writer->bits_written()) + engine.queued;
}

}  // namespace h264
