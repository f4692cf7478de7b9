#include "analysis/mb_neighbours.h"

#include <algorithm>

namespace h264 {
namespace {

// Addresses of the macroblocks left, above, above-right and above-left; in MBAFF frames of the top
// macroblocks of those pairs.
struct Around {
  int a, b, c, d;
};

Around addresses_around(const MbNeighbourhood& ctx) {
  const int n = ctx.cur_rec->mb_addr;
  const int width = ctx.mb_width;
  if (!ctx.mbaff) return {n - 1, n - width, n - width + 1, n - width - 1};
  const int top = n & ~1;
  return {top - 2, top - 2 * width, top - 2 * width + 2, top - 2 * width - 2};
}

// A slice's macroblocks are consecutive, so the address alone tells whether one belongs to it. (Records of
// other slices may be changing at this moment.)
u32 available_around(const MbNeighbourhood& ctx, const Around& n) {
  const int first = ctx.first_mb;
  u32 flags = 0;
  if (ctx.mb_x > 0 && n.a >= first) flags |= kMbAvailLeft;
  if (n.b >= first) flags |= kMbAvailTop;
  if (ctx.mb_x < 16 * (ctx.mb_width - 1) && n.c >= first) flags |= kMbAvailTopRight;
  if (ctx.mb_x > 0 && n.d >= first) flags |= kMbAvailTopLeft;
  return flags;
}

bool is_field(const MbNeighbourhood& ctx, int mb_addr) { return ctx.mb_records[mb_addr].flags & kMbField; }

struct Location {
  int mb_addr;  // meaningful when available
  int y;        // row in that macroblock; -1 stands for its last one
  bool available;
};

Location locate(const Around& n, u32 flags, int x, int y) {
  if (y >= 0) return {n.a, y, (flags & kMbAvailLeft) != 0};
  if (x < 0) return {n.d, y, (flags & kMbAvailTopLeft) != 0};
  if (x >= 16) return {n.c, y, (flags & kMbAvailTopRight) != 0};
  return {n.b, y, (flags & kMbAvailTop) != 0};
}

// A sample above the macroblock, in the pair whose top macroblock is `pair`.
Location locate_above_mbaff(const MbNeighbourhood& ctx, int pair, bool available) {
  if (!available) return {pair, -1, false};
  const bool top_field = ctx.field_mb && !(ctx.cur_rec->mb_addr & 1);
  if (!top_field) return {pair + 1, -1, true};
  if (is_field(ctx, pair)) return {pair, -1, true};
  return {pair + 1, -2, true};  // the last row of the pair's even lines
}

// A sample left of the macroblock, in row y >= -1 of it; -1 only below the top macroblock of a frame pair.
Location locate_left_mbaff(const MbNeighbourhood& ctx, int pair, bool available, int y) {
  if (!available) return {pair, y, false};
  const int bottom = ctx.cur_rec->mb_addr & 1;
  const bool field = ctx.field_mb;
  if (is_field(ctx, pair) == field) return {pair + bottom, y, true};
  const int line = field ? 2 * y + bottom : y + 16 * bottom;  // of the pair
  return field ? Location{pair + (line >> 4), line & 15, true} : Location{pair + (line & 1), line >> 1, true};
}

// Clause 6.4.12.2.
Location locate_mbaff(const MbNeighbourhood& ctx, const Around& n, u32 flags, int x, int y) {
  const bool bottom_frame = !ctx.field_mb && (ctx.cur_rec->mb_addr & 1);
  const bool left = flags & kMbAvailLeft;
  if (y >= 0) return locate_left_mbaff(ctx, n.a, left, y);
  if (!bottom_frame) {
    const Location flat = locate(n, flags, x, y);
    return locate_above_mbaff(ctx, flat.mb_addr, flat.available);
  }
  if (x >= 16) return {n.c, -1, false};
  if (x >= 0) return {ctx.cur_rec->mb_addr - 1, -1, true};
  if (left && !is_field(ctx, n.a)) return {n.a, -1, true};
  return locate_left_mbaff(ctx, n.a, left, y);
}

// The block that holds the sample at (x, y) of the macroblock, outside it.
NeighbourBlock neighbour_at(const MbNeighbourhood& ctx, const Around& n, u32 flags, int x, int y) {
  const Location at = ctx.mbaff ? locate_mbaff(ctx, n, flags, x, y) : locate(n, flags, x, y);
  NeighbourBlock block;
  block.block_x = x >> 2 & 3;
  block.block_y = at.y >> 2 & 3;
  if (at.available) {
    block.rec = &ctx.mb_records[at.mb_addr];
    block.available = 1;
    block.nb_intra = (block.rec->flags & kMbIntra) != 0;
  }
  return block;
}

// Samples of constrained intra prediction's left column when the pair to the left is of the other kind:
// each row may come from either of its macroblocks.
u32 mixed_left_rows(const MbNeighbourhood& ctx) {
  const MbRecord* pair = &ctx.mb_records[addresses_around(ctx).a];
  const bool top = pair[0].flags & kMbIntra, bottom = pair[1].flags & kMbIntra;
  if (ctx.field_mb) return (top ? 0x00ff : 0) | (bottom ? 0xff00 : 0);
  return (top ? 0x5555 : 0) | (bottom ? 0xaaaa : 0);
}

}  // namespace

// The part of the tables that is the same for every macroblock.
MbNeighbourhood::MbNeighbourhood() {
  for (int i = 0; i < 16; ++i) {
    const u8 x = i & 3, y = i >> 2, left = (x - 1) & 3, above = (y - 1) & 3;
    nb_left[i] = {nullptr, 1, left, y, 0};
    nb_top[i] = {nullptr, 1, x, above, 0};
    nb_topleft[i] = {nullptr, 1, left, above, 0};
  }
}

void setup_mb_neighbours(MbNeighbourhood& ctx) {
  const Around around = addresses_around(ctx);
  const u32 flags = available_around(ctx, around);
  ctx.cur_rec->flags |= flags;
  const auto at = [&](int x, int y) { return neighbour_at(ctx, around, flags, x, y); };

  // Blocks inside the macroblock keep their places; only the record changes.
  for (int i = 0; i < 16; ++i) ctx.nb_left[i].rec = ctx.nb_top[i].rec = ctx.nb_topleft[i].rec = ctx.cur_rec;

  ctx.nb_topright = at(16, -1);
  ctx.nb_topleft[0] = at(-1, -1);
  ctx.nb_top[0] = at(0, -1);
  for (int x = 1; x < 4; ++x) {
    ctx.nb_top[x] = ctx.nb_top[0];
    ctx.nb_top[x].block_x = x;
    ctx.nb_topleft[x] = ctx.nb_top[x - 1];
  }
  for (int y = 0; y < 4; ++y) {
    ctx.nb_left[4 * y] = at(-1, 4 * y);
    if (y > 0) ctx.nb_topleft[4 * y] = ctx.mbaff ? at(-1, 4 * y - 1) : ctx.nb_left[4 * (y - 1)];
  }
  ctx.cur_rec->nb_a = ctx.nb_left[0];
  ctx.cur_rec->nb_b = ctx.nb_top[0];
}

IntraNeighbours intra_neighbours(const MbNeighbourhood& ctx) {
  const bool constrained = ctx.constrained_intra;
  const auto usable = [&](const NeighbourBlock& n) { return n.available && (!constrained || n.nb_intra); };
  IntraNeighbours out;
  out.top = usable(ctx.nb_top[0]);
  out.top_right = usable(ctx.nb_topright);
  out.top_left = usable(ctx.nb_topleft[0]);
  const NeighbourBlock& left = ctx.nb_left[0];
  const bool mixed =
      constrained && ctx.mbaff && left.available && !(left.rec->flags & kMbField) == !!ctx.field_mb;
  out.left_rows = mixed ? mixed_left_rows(ctx) : usable(left) ? 0xffff : 0;
  return out;
}

int most_probable_mode(const MbNeighbourhood& ctx, int block) {
  const NeighbourBlock &a = ctx.nb_left[block], &b = ctx.nb_top[block];
  const bool constrained = ctx.constrained_intra;
  // Inside the macroblock nb_intra isn't kept up to date: its blocks are intra by themselves.
  const auto usable = [&](const NeighbourBlock& n) {
    return n.available && (!constrained || n.nb_intra || n.rec == ctx.cur_rec);
  };
  if (!usable(a) || !usable(b)) return 2;
  const auto mode = [](const NeighbourBlock& n) { return n.rec->intra_modes[4 * n.block_y + n.block_x][0]; };
  return std::min(mode(a), mode(b));
}

}  // namespace h264
