// residual() of clause 7.3.5.3. Levels go straight to their raster places in the reply; DC levels pass their
// inverse Hadamard transform on the way.
#pragma once

#include "avcdecoder/damage.h"
#include "avcdecoder/slice.h"
#include "transform/dc_transforms.h"
#include "transform/quant_tables.h"

namespace h264::avcdecoder {

// For the current macroblock. The `Code` reads one block into levels that are 0, each to the place that a
// scan names, and returns whether it had any.
template <class Code>
class ResidualReader {
 public:
  ResidualReader(Code& code, const MbRecord& mb, FieldReply& reply)
      : code_(code), mb_(mb), reply_(reply), field_(mb.flags & kMbField) {}

  // The low four bits of cbp stand for the luma quarters. Above them, 1 means chroma DC alone and
  // 2 means AC as well.
  void read(int chroma_format_idc) {
    if (mb_.flags & kMbIntra16x16)
      luma_with_dc();
    else
      for (int q = 0; q < 4; ++q)
        if (mb_.cbp >> q & 1) mb_.flags& kMbTransform8x8 ? luma8x8(q) : luma4x4(q);
    if (mb_.cbp >> 4) chroma_format_idc == 1 ? chroma<4>() : chroma<8>();
  }

 private:
  void add(u32 component, BlockPlace b, int size) {
    reply_.add_levels(component, 4 * b.column, 4 * b.row, size, size);
  }

  // Room is cleared for each block, but it becomes part of the reply only through add(). A block
  // without levels leaves the end where it was, and the next one takes the same place.
  void luma4x4(int quarter) {
    for (int i = 4 * quarter; i < 4 * quarter + 4; ++i)
      if (code_.template luma_block<16>(kLumaBlocks[i], Scan4x4[field_], reply_.blank_levels<16>()))
        add(kEntryLuma, kLumaBlocks[i], 4);
  }

  void luma8x8(int quarter) {
    if (code_.luma_8x8(quarter, Scan8x8[field_], reply_.blank_levels<64>()))
      add(kEntryLuma, kLumaBlocks[4 * quarter], 8);
  }

  // For blocks whose DC level was coded apart. It takes raster place 0, and the scan is passed
  // from its second entry on, so that AC levels can't land there.
  template <class ReadAc>
  void block_with_dc(u32 component, BlockPlace b, i32 dc, ReadAc read_ac) {
    i16* levels = reply_.blank_levels<16>();
    levels[0] = as_16_bits(dc);
    // read_ac has to stand first: with the operands swapped, a DC level other than 0 would skip
    // the call and leave the AC bits unread.
    if (read_ac(Scan4x4[field_] + 1, levels) || dc) add(component, b, 4);
  }

  void luma_with_dc() {
    i16 coded[16] = {};
    i32 dc[16] = {};
    if (code_.luma_dc(Scan4x4[field_], coded)) {
      // Widened before the transform, as a sum of 16 levels can outgrow 16 bits: 16 * 2048 is
      // 32768.
      std::ranges::copy(coded, dc);
      hadamard4x4(dc);
    } else if (!(mb_.cbp & 15)) {
      // Neither DC nor AC is coded. With AC alone the blocks are still read, with a DC of 0.
      return;
    }
    // Blocks come in decoding order but dc is in raster order: row 1, column 2 takes dc[6].
    for (BlockPlace b : kLumaBlocks)
      block_with_dc(kEntryLuma, b, dc[4 * b.row + b.column], [&](const u8* scan, i16* levels) {
        return mb_.cbp & 15 && code_.template luma_block<15>(b, scan, levels);
      });
  }

  template <int Blocks>
  void chroma() {
    // 4 blocks a plane select grid 1 (4:2:0), 8 select grid 2 (4:2:2).
    constexpr ChromaGrid kGrid = kChromaGrids[Blocks / 4];
    i32 dc[2][Blocks] = {};
    // The stream has the DC levels of both planes before the first AC level, hence two loops. A
    // plane without DC keeps its zeros.
    for (int plane = 0; plane < 2; ++plane) {
      i16 coded[Blocks] = {};
      if (!code_.template chroma_dc<Blocks>(plane, Blocks == 4 ? ScanChromaDc420 : ScanChromaDc422, coded))
        continue;
      std::ranges::copy(coded, dc[plane]);
      Blocks == 4 ? hadamard2x2(dc[plane]) : hadamard2x4(dc[plane]);
    }
    for (int plane = 0; plane < 2; ++plane)
      for (int i = 0; i < Blocks; ++i)
        block_with_dc(kEntryCb + plane, kGrid.place(i), dc[plane][i], [&](const u8* scan, i16* levels) {
          // Tests the AC bit of cbp first, so nothing is read for blocks that have DC alone.
          return mb_.cbp & 0x20 && code_.chroma_ac(plane, kGrid.place(i), kGrid.rows, scan, levels);
        });
  }

  Code& code_;
  const MbRecord& mb_;
  FieldReply& reply_;
  const bool field_;
};

}  // namespace h264::avcdecoder
