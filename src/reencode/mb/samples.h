// The samples of one macroblock while it is rebuilt, and where they lie in a picture.
#pragma once

#include "kernels/intra_pred.h"
#include "kernels/kernel_table.h"
#include "reencode/mb/records.h"
#include "transform/requant.h"

namespace h264 {

// The two reconstructions of a picture.
enum Side { kDec, kRec };

// Rows without gaps: 16 samples of luma, 8 of chroma.
template <class Pel>
struct alignas(32) MbSamples {
  Pel luma[256];
  Pel chroma[2][128];

  static constexpr int stride(int plane) { return plane ? 8 : 16; }
  // Where 8x8 samples start, areas counted in raster order.
  static constexpr int area_offset(int plane, int area) {
    return plane ? 64 * area : 128 * (area >> 1) + 8 * (area & 1);
  }
  // And from there the four 4x4 blocks.
  static constexpr int block_offset(int plane, int block) {
    return 4 * stride(plane) * (block >> 1) + 4 * (block & 1);
  }

  Pel* plane(int p) { return p ? chroma[p - 1] : luma; }
  const Pel* plane(int p) const { return p ? chroma[p - 1] : luma; }
};

// The kernels and the kind of samples of a picture.
template <class Pel>
struct SampleTools {
  SampleTools(SimdTier tier, int bit_depth, int chroma_format_idc)
      : blocks(kernel_table<Pel>(tier, bit_depth)),
        intra(kernel_table_intra<Pel>(tier, bit_depth)),
        transforms(reencode_kernel_set<Pel>(tier, bit_depth)),
        depth(bit_depth),
        chroma_height(chroma_format_idc == 2 ? 16 : 8) {}

  int height(int plane) const { return plane ? chroma_height : 16; }
  Pel middle() const { return static_cast<Pel>(1 << (depth - 1)); }

  const KernelTable<Pel>& blocks;
  const KernelTableIntra<Pel>& intra;
  const ReencodeKernelSet<Pel>& transforms;
  const int depth;
  const int chroma_height;  // of a macroblock
};

// A field macroblock of an MBAFF frame lies in its field, like one of a field picture.
struct MbPlace {
  int column, row;  // macroblocks
  PictureStructure structure;
};

// The lines of a plane that belong to a frame or to one of its fields.
template <class Pel>
struct PlaneLines {
  PlaneLines(const ReencodePlane& plane, PictureStructure structure) {
    const int field = structure != kFrame;
    const int first = structure == kBottomField ? plane.stride : 0;
    origin[kDec] = static_cast<Pel*>(plane.dec) + first;
    origin[kRec] = static_cast<Pel*>(plane.rec) + first;
    stride = plane.stride << field;
    max_y = plane.max_y >> field;
  }
  Pel* at(int side, int x, int y) const { return origin[side] + static_cast<ptrdiff_t>(y) * stride + x; }

  Pel* origin[2];
  int stride, max_y;
};

// The first sample of a macroblock in a plane.
template <class Pel>
Pel* mb_origin(const PlaneLines<Pel>& lines, const SampleTools<Pel>& tools, const MbPlace& place, int plane,
               int side) {
  return lines.at(side, place.column * MbSamples<Pel>::stride(plane), place.row * tools.height(plane));
}

}  // namespace h264
