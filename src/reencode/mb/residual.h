// The levels of one macroblock, the input's or new ones: how they are laid out, which blocks have any, and
// whether a stream may hold them.
//
// Planes are 0 luma, 1 Cb, 2 Cr. A slot is the place of 16 levels in MbLevels, an area that of 64: 8x8
// samples.
#pragma once

#include "reencode/mb/qp_tables.h"
#include "reencode/mb/records.h"
#include "transform/dc_transforms.h"

namespace h264 {

struct LevelFormat {
  const QpFactors* factors;  // by QP
  bool transform_8x8, intra16x16;
  int chroma_blocks;  // of a plane: 4, or 8 in 4:2:2
  int depth;
  bool short_levels;  // CAVLC below the High profile: no level above kMaxShortLevel

  int blocks(int plane) const { return plane ? chroma_blocks : 16; }
  bool large_blocks(int plane) const { return plane == 0 && transform_8x8; }
  const i32* factors_of(int plane, int qp) const {
    return large_blocks(plane) ? factors[qp].block8x8 : factors[qp].block4x4[plane];
  }
  DcKind dc_kind(int plane) const {
    if (plane == 0) return intra16x16 ? DcKind::Luma : DcKind::None;
    return chroma_blocks == 4 ? DcKind::Chroma420 : DcKind::Chroma422;
  }
  i32 dc_factor(int plane, int qp) const {
    return dc_kind(plane) == DcKind::Chroma422 ? factors[qp].dc422[plane] : factors[qp].block4x4[plane][0];
  }
  // What an error in a plane counts: chroma as much as if it had the samples of luma.
  int error_weight(int plane) const { return 16 / blocks(plane); }
};

struct Residual {
  const MbLevels* levels = nullptr;
  int qp = 0;
  u32 coded[3] = {};  // by plane, a bit for each slot that holds a value; the others needn't be read
  u32 ac[3] = {};     // and for each that holds one behind its first

  // Of a 4x4 block, or of a large one that starts in this slot.
  bool has_block(int plane, int slot, bool large) const { return coded[plane] >> slot & (large ? 0xf : 1); }
  bool empty() const { return !(coded[0] | coded[1] | coded[2]); }
};

Residual input_residual(const ReencodeMbRecord& mb, const LevelFormat& format);
Residual residual_of(const MbLevels& levels, int qp, const LevelFormat& format);

// The raster index of the block in a slot.
int block_in_slot(int plane, int slot);

// From a value for each block of a plane, in raster order, to the frequencies, scaled so that inverse_dc
// brings the values back.
void forward_dc(DcKind kind, i32* dc);
void inverse_dc(DcKind kind, i32* dc);

// The DC levels as the stream has them, in raster order of their frequencies.
void pack_dc(const MbLevels& levels, int plane, const LevelFormat& format, i32 dc[16]);
// The way back, which overwrites `dc`. False when a value doesn't fit.
[[nodiscard]] bool unpack_dc(i32 dc[16], int plane, const LevelFormat& format, MbLevels& levels);

// The DC coefficient that a decoder makes of a block's first value, where DC levels are coded apart.
i32 scale_dc(i16 value, int plane, int qp, const LevelFormat& format);

// Whether a decoder's numbers stay within their range (clause 8.5.12), and whether the entropy code has
// words.
bool decoder_takes(const Residual& residual, const LevelFormat& format);
bool writer_takes(const Residual& residual, const LevelFormat& format);

}  // namespace h264
