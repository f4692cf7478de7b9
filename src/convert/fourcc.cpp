/*
 * Answers which colour formats a FOURCC may name, whether a picture size suits one, and where its
 * planes lie in a single buffer. Everything rests on one constant table: a lookup finds the row,
 * the size check reads its chroma layout and pixel group, and the plane description reads its
 * order and depth. The description runs the size check first, and its divisions of height rely on
 * that. Sizes and offsets are worked out in 64 bits because stride times height can outgrow 32.
 */
#include "convert/fourcc.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "convert/pixel_format.h"

namespace h264 {
namespace {

using namespace format;

// Short names for the model column of the table below.
constexpr ColourModel Yuv = ColourModel::Yuv, Rgb = ColourModel::Rgb, Xyz = ColourModel::Xyz;

// How many luma columns and rows share a chroma sample, by ChromaLayout. The planes of 2:1:1 formats count
// from a luma plane that is itself half as wide.
constexpr struct {
  // Columns, then rows. The entries follow the order of the enumerators, so a new ChromaLayout
  // needs its pair at the same position. Luma has {1, 1} because the height is divided before the
  // plane order is looked at.
  u8 x, y;
} kSubsampling[] = {{1, 1}, {2, 2}, {2, 1}, {1, 1}, {2, 1}, {4, 2}, {4, 1}, {4, 4}};

// Bytes in a row of plane 0 when the host gives no stride. Y41P, Y411 and v210 are packed too, so
// their own rules must be tried before the general packed one.
i32 default_stride(const FourccLayout& f, i32 width) {
  // Widened first: a large width times 128 would overflow 32 bits.
  const i64 w = width;
  // Planar and paired formats keep this: a byte a sample up to 8 bits, two above. Their
  // bits_per_pixel counts all planes together and would give too much for the first.
  i64 stride = w * (f.depth > 8 ? 2 : 1);
  // Y411 packs 8 pixels in 12 bytes, so 16 pixels take 24. v210 packs 48 pixels in 128 bytes and
  // its rows end at multiples of 128: 1280 pixels need 3413 bytes and get 3456. Other packed rows
  // follow from the bits of a pixel, so 5 pixels of BGR3 take 15 bytes. The luma plane of 211P
  // holds one sample for two pixels.
  if (f.fourcc == fourcc("Y41P") || f.fourcc == fourcc("Y411"))
    stride = ((w + 7) & ~7) * 3 / 2;
  else if (f.fourcc == fourcc("v210"))
    stride = (w * 128 / 48 + 127) & ~127;
  else if (f.order == PlaneOrder::Packed)
    stride = w * f.bits_per_pixel / 8;
  else if (f.chroma == ChromaLayout::C211)
    stride = w / 2;
  // A stride too large for the result stops at the greatest i32 rather than wrapping to a negative
  // one, which would read as a bottom-up picture.
  return static_cast<i32>(std::min<i64>(stride, 0x7fffffff));
}

// 16 stays 16 and 17 becomes 32. The mask is 64 bits wide like the value.
i64 round_up16(i64 value) { return (value + 15) & ~i64{15}; }

// The plane count follows the latest call, so planes must be set in rising order.
void set_plane(PlaneLayout& l, int plane, i64 offset, i32 stride, i32 height) {
  l.offset[plane] = offset;
  l.stride[plane] = stride;
  l.plane_height[plane] = height;
  l.plane_count = plane + 1;
}

}  // namespace

// Columns are code, model, depth, chroma layout, bits a pixel, pixel group, plane order and
// converter format. Codes that differ only in plane order share a format: YV12 and I420 are both
// kI420, and the order column alone tells which chroma plane is first. Codes are case-sensitive,
// so ARGB and argb have a row each. The last character of the XYZ, PXY, DPX and PAY codes is the
// depth as a number, not a digit. PAY can be laid out but has no converter format. Keep
// kFourccCount equal to the number of rows, or zeroed rows would fill the rest.
const FourccLayout FourccLayoutTable[kFourccCount] = {
    {fourcc("AYUV"), Yuv, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kAYUV},
    {fourcc("VUYA"), Yuv, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kVUYA},
    {fourcc("YUY2"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kYUY2},
    {fourcc("YUYV"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kYUY2},
    {fourcc("YuYv"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kYUY2},
    {fourcc("UYVY"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kUYVY},
    {fourcc("UyVy"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kUYVY},
    {fourcc("YVYU"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kYVYU},
    {fourcc("VYUY"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::Packed, kVYUY},
    {fourcc("Y41P"), Yuv, 8, ChromaLayout::C411, 12, 8, PlaneOrder::Packed, kY411},
    {fourcc("Y411"), Yuv, 8, ChromaLayout::C411, 12, 8, PlaneOrder::Packed, kY411},
    {fourcc("Y211"), Yuv, 8, ChromaLayout::C211, 8, 4, PlaneOrder::Packed, kY211},
    {fourcc("CLJR"), Yuv, 8, ChromaLayout::C411, 8, 4, PlaneOrder::Packed, kCLJR},
    {fourcc("YVU9"), Yuv, 8, ChromaLayout::C410, 9, 4, PlaneOrder::CrFirst, kYUV9},
    {fourcc("YUV9"), Yuv, 8, ChromaLayout::C410, 9, 4, PlaneOrder::CbFirst, kYUV9},
    {fourcc("YV12"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CrFirst, kI420},
    {fourcc("IYUV"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CbFirst, kI420},
    {fourcc("I420"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CbFirst, kI420},
    {fourcc("YV16"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::CrFirst, kI422},
    {fourcc("I422"), Yuv, 8, ChromaLayout::C422, 16, 2, PlaneOrder::CbFirst, kI422},
    {fourcc("YV24"), Yuv, 8, ChromaLayout::C444, 24, 1, PlaneOrder::CrFirst, kI444},
    {fourcc("NV24"), Yuv, 8, ChromaLayout::C444, 24, 1, PlaneOrder::Pairs, kNV24},
    {fourcc("I444"), Yuv, 8, ChromaLayout::C444, 24, 1, PlaneOrder::CbFirst, kI444},
    {fourcc("B32F"), Yuv, 32, ChromaLayout::C444, 128, 1, PlaneOrder::Packed, kB32F},
    {fourcc("Y32F"), Yuv, 32, ChromaLayout::C444, 128, 1, PlaneOrder::Packed, kY32F},
    {fourcc("NV12"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::Pairs, kNV12},
    {fourcc("NV21"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::Pairs, kNV21},
    {fourcc("IMC1"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CrFirstTall, kI420},
    {fourcc("IMC2"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CrFirstBeside, kI420},
    {fourcc("IMC3"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CbFirstTall, kI420},
    {fourcc("IMC4"), Yuv, 8, ChromaLayout::C420, 12, 2, PlaneOrder::CbFirstBeside, kI420},
    {fourcc("v210"), Yuv, 10, ChromaLayout::C422, 20, 6, PlaneOrder::Packed, kV210},
    {fourcc("v216"), Yuv, 16, ChromaLayout::C422, 32, 2, PlaneOrder::Packed, kV216},
    {fourcc("Y210"), Yuv, 10, ChromaLayout::C422, 32, 2, PlaneOrder::Packed, kY210},
    {fourcc("Y216"), Yuv, 16, ChromaLayout::C422, 32, 2, PlaneOrder::Packed, kY216},
    {fourcc("Y410"), Yuv, 10, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kY410},
    {fourcc("Y416"), Yuv, 16, ChromaLayout::C444, 64, 1, PlaneOrder::Packed, kY416},
    {fourcc("010P"), Yuv, 10, ChromaLayout::C420, 24, 2, PlaneOrder::Pairs, k010P},
    {fourcc("P010"), Yuv, 10, ChromaLayout::C420, 24, 2, PlaneOrder::Pairs, kP010},
    {fourcc("P016"), Yuv, 16, ChromaLayout::C420, 24, 2, PlaneOrder::Pairs, kP016},
    {fourcc("210P"), Yuv, 10, ChromaLayout::C422, 32, 2, PlaneOrder::Pairs, k210P},
    {fourcc("P210"), Yuv, 10, ChromaLayout::C422, 32, 2, PlaneOrder::Pairs, kP210},
    {fourcc("P216"), Yuv, 16, ChromaLayout::C422, 32, 2, PlaneOrder::Pairs, kP216},
    {fourcc("W009"), Yuv, 9, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(9)},
    {fourcc("W010"), Yuv, 10, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(10)},
    {fourcc("W011"), Yuv, 11, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(11)},
    {fourcc("W012"), Yuv, 12, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(12)},
    {fourcc("W013"), Yuv, 13, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(13)},
    {fourcc("W014"), Yuv, 14, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(14)},
    {fourcc("W015"), Yuv, 15, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(15)},
    {fourcc("W016"), Yuv, 16, ChromaLayout::C420, 24, 2, PlaneOrder::CrFirst, yuv420(16)},
    {fourcc("W209"), Yuv, 9, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(9)},
    {fourcc("W210"), Yuv, 10, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(10)},
    {fourcc("W211"), Yuv, 11, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(11)},
    {fourcc("W212"), Yuv, 12, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(12)},
    {fourcc("W213"), Yuv, 13, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(13)},
    {fourcc("W214"), Yuv, 14, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(14)},
    {fourcc("W215"), Yuv, 15, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(15)},
    {fourcc("W216"), Yuv, 16, ChromaLayout::C422, 32, 2, PlaneOrder::CrFirst, yuv422(16)},
    {fourcc("W409"), Yuv, 9, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(9)},
    {fourcc("W410"), Yuv, 10, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(10)},
    {fourcc("W411"), Yuv, 11, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(11)},
    {fourcc("W412"), Yuv, 12, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(12)},
    {fourcc("W413"), Yuv, 13, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(13)},
    {fourcc("W414"), Yuv, 14, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(14)},
    {fourcc("W415"), Yuv, 15, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(15)},
    {fourcc("W416"), Yuv, 16, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, yuv444(16)},
    {fourcc("X009"), Yuv, 9, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(9)},
    {fourcc("X010"), Yuv, 10, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(10)},
    {fourcc("X011"), Yuv, 11, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(11)},
    {fourcc("X012"), Yuv, 12, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(12)},
    {fourcc("X013"), Yuv, 13, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(13)},
    {fourcc("X014"), Yuv, 14, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(14)},
    {fourcc("X015"), Yuv, 15, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(15)},
    {fourcc("X016"), Yuv, 16, ChromaLayout::C420, 24, 2, PlaneOrder::CbFirst, yuv420(16)},
    {fourcc("X209"), Yuv, 9, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(9)},
    {fourcc("X210"), Yuv, 10, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(10)},
    {fourcc("X211"), Yuv, 11, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(11)},
    {fourcc("X212"), Yuv, 12, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(12)},
    {fourcc("X213"), Yuv, 13, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(13)},
    {fourcc("X214"), Yuv, 14, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(14)},
    {fourcc("X215"), Yuv, 15, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(15)},
    {fourcc("X216"), Yuv, 16, ChromaLayout::C422, 32, 2, PlaneOrder::CbFirst, yuv422(16)},
    {fourcc("X409"), Yuv, 9, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(9)},
    {fourcc("X410"), Yuv, 10, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(10)},
    {fourcc("X411"), Yuv, 11, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(11)},
    {fourcc("X412"), Yuv, 12, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(12)},
    {fourcc("X413"), Yuv, 13, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(13)},
    {fourcc("X414"), Yuv, 14, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(14)},
    {fourcc("X415"), Yuv, 15, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(15)},
    {fourcc("X416"), Yuv, 16, ChromaLayout::C444, 48, 1, PlaneOrder::CbFirst, yuv444(16)},
    {fourcc("GRAY"), Yuv, 8, ChromaLayout::Luma, 8, 1, PlaneOrder::Packed, kGRAY},
    {fourcc(" Y09"), Yuv, 9, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(9)},
    {fourcc(" Y10"), Yuv, 10, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(10)},
    {fourcc(" Y11"), Yuv, 11, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(11)},
    {fourcc(" Y12"), Yuv, 12, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(12)},
    {fourcc(" Y13"), Yuv, 13, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(13)},
    {fourcc(" Y14"), Yuv, 14, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(14)},
    {fourcc(" Y15"), Yuv, 15, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(15)},
    {fourcc(" Y16"), Yuv, 16, ChromaLayout::Luma, 16, 1, PlaneOrder::Packed, luma_only(16)},
    {fourcc("410P"), Yuv, 8, ChromaLayout::C410Pair, 10, 4, PlaneOrder::CrFirst, k410P},
    {fourcc("411P"), Yuv, 8, ChromaLayout::C411, 12, 4, PlaneOrder::CrFirst, k411P},
    {fourcc("211P"), Yuv, 8, ChromaLayout::C211, 8, 4, PlaneOrder::CrFirst, k211P},
    {fourcc("PAY\x10"), Yuv, 16, ChromaLayout::C444, 64, 1, PlaneOrder::WithAlpha, kNoFormat},
    {fourcc("ARGB"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kARGB},
    {fourcc("argb"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kARGB},
    {fourcc("BGRA"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kBGRA},
    {fourcc("RGBA"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kRGBA},
    {fourcc("BGR4"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kBGR4},
    {fourcc("BGR3"), Rgb, 8, ChromaLayout::C444, 24, 1, PlaneOrder::Packed, kBGR3},
    {fourcc("R565"), Rgb, 6, ChromaLayout::C444, 16, 1, PlaneOrder::Packed, kR565},
    {fourcc("R555"), Rgb, 5, ChromaLayout::C444, 16, 1, PlaneOrder::Packed, kR555},
    {fourcc("RGB3"), Rgb, 8, ChromaLayout::C444, 24, 1, PlaneOrder::Packed, kRGB3},
    {fourcc("R24C"), Rgb, 8, ChromaLayout::C444, 24, 1, PlaneOrder::Packed, kBGR3},
    {fourcc("R32C"), Rgb, 8, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kBGRA},
    {fourcc("b64a"), Rgb, 16, ChromaLayout::C444, 64, 1, PlaneOrder::Packed, kB64a},
    {fourcc("R24P"), Rgb, 8, ChromaLayout::C444, 24, 1, PlaneOrder::CrFirst, kR24P},
    {fourcc("R27P"), Rgb, 9, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(9)},
    {fourcc("R30P"), Rgb, 10, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(10)},
    {fourcc("R33P"), Rgb, 11, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(11)},
    {fourcc("R36P"), Rgb, 12, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(12)},
    {fourcc("R39P"), Rgb, 13, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(13)},
    {fourcc("R42P"), Rgb, 14, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(14)},
    {fourcc("R45P"), Rgb, 15, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(15)},
    {fourcc("R48P"), Rgb, 16, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_rgb(16)},
    {fourcc("AR10"), Rgb, 10, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kAR10},
    {fourcc("AB10"), Rgb, 10, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kAB10},
    {fourcc("DPX\x0a"), Rgb, 10, ChromaLayout::C444, 32, 1, PlaneOrder::Packed, kDPX10},
    {fourcc("XYZ\x08"), Xyz, 8, ChromaLayout::C444, 24, 1, PlaneOrder::Packed, kXYZ8},
    {fourcc("XYZ\x0c"), Xyz, 12, ChromaLayout::C444, 48, 1, PlaneOrder::Packed, kXYZ12},
    {fourcc("PXY\x08"), Xyz, 8, ChromaLayout::C444, 24, 1, PlaneOrder::CrFirst, kPXY8},
    {fourcc("PXY\x09"), Xyz, 9, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(9)},
    {fourcc("PXY\x0a"), Xyz, 10, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(10)},
    {fourcc("PXY\x0b"), Xyz, 11, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(11)},
    {fourcc("PXY\x0c"), Xyz, 12, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(12)},
    {fourcc("PXY\x0d"), Xyz, 13, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(13)},
    {fourcc("PXY\x0e"), Xyz, 14, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(14)},
    {fourcc("PXY\x0f"), Xyz, 15, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(15)},
    {fourcc("PXY\x10"), Xyz, 16, ChromaLayout::C444, 48, 1, PlaneOrder::CrFirst, planar_xyz(16)},
};

// A linear search for the exact code. The row belongs to the constant table, so the pointer stays
// good for the whole run and nobody frees it.
const FourccLayout* find_fourcc(u32 code) {
  for (const FourccLayout& f : FourccLayoutTable)
    if (f.fourcc == code) return &f;
  return nullptr;
}

// Nonzero means refused: an unknown code, an empty picture, or a size that would split a chroma
// sample or a packing unit.
int check_input_fourcc(u32 width, u32 height, u32 code) {
  const FourccLayout* f = find_fourcc(code);
  if (!f || width == 0 || height == 0) return 1;
  const bool pairs_of_rows = f->chroma == ChromaLayout::C420 || f->chroma == ChromaLayout::C410Pair;
  // Chroma rows must come out whole. YV12 and 410P need an even height and YUV9 a multiple of 4,
  // so 270 rows suit YV12 but not YUV9. Formats with chroma on every row take any height.
  if (height % (pairs_of_rows ? 2 : f->chroma == ChromaLayout::C410 ? 4 : 1) != 0) return 1;
  // The table gives v210 groups of 6 pixels, which would refuse a width of 1280; an even width is
  // enough, as chroma is shared by two columns.
  if (code == fourcc("v210")) return width % 2;  // a last group may be incomplete
  // The group covers both packing units and shared chroma columns: 2 for NV12, 4 for YUV9, 8 for
  // Y411. It must not be 0 in any row, since it divides here.
  return width % f->pixel_group != 0;
}

// Plane 0 starts at offset 0 and the others are placed relative to it. A negative stride is
// accepted and makes their offsets negative, while the size stays positive. After a return of 1
// the layout isn't to be used; it may be empty or hold plane 0 alone.
int describe_frame_planes(u32 code, i32 width, i32 height, i32 stride, PlaneLayout& layout) {
  layout = {};
  // Signs are tested before the values turn unsigned: a width of -2 would become a huge even
  // number and pass the check.
  if (width < 0 || height < 0 || check_input_fourcc(width, height, code) != 0) return 1;
  // Can't be null, as the check has just found the same code.
  const FourccLayout& f = *find_fourcc(code);
  const i32 s = stride ? stride : default_stride(f, width);
  // `luma` keeps the sign of the stride and leads to the next plane; `bytes` is the room that the
  // plane takes. A stride of -64 with 48 rows gives -3072 and 3072.
  const i64 luma = i64{s} * height, bytes = std::abs(luma);
  const auto [sub_x, sub_y] = kSubsampling[static_cast<int>(f.chroma)];
  // Exact for every layout that halves or quarters rows, thanks to the height check.
  const i32 chroma_height = height / sub_y;

  layout.width = width;
  layout.height = height;
  layout.fourcc = code;
  // Plane 0 only so far; the cases below add the other planes or replace the sum.
  layout.size = bytes;
  set_plane(layout, 0, 0, s, height);
  switch (f.order) {
    // Luma-only formats come here too: one plane, and the size is already complete.
    case PlaneOrder::Packed:
      break;
    case PlaneOrder::Pairs: {
      // Each chroma column holds two samples. NV12 therefore has the stride of its luma plane and
      // NV24 twice that, which may exceed 32 bits and is refused then.
      const i64 pairs_stride = i64{s} * 2 / sub_x;
      if (!std::in_range<i32>(pairs_stride)) return 1;
      set_plane(layout, 1, luma, static_cast<i32>(pairs_stride), chroma_height);
      // Two components, each reduced in both directions. NV12 at 1920 by 1080 adds 2073600 * 2 / 4
      // = 1036800 bytes, 3110400 in all.
      layout.size += bytes * 2 / (sub_x * sub_y);
      break;
    }
    case PlaneOrder::CrFirst:
    case PlaneOrder::CbFirst: {
      // Both orders place planes alike: plane 1 is whichever comes first in the buffer, and the
      // caller learns from the table whether that is Cr. YV12 with stride 640 and 480 rows has a
      // chroma stride of 320, planes at 307200 and 384000, and a size of 460800.
      const i32 chroma_stride = s / sub_x;
      set_plane(layout, 1, luma, chroma_stride, chroma_height);
      set_plane(layout, 2, luma + i64{chroma_stride} * chroma_height, chroma_stride, chroma_height);
      layout.size += bytes * 2 / (sub_x * sub_y);
      break;
    }
    case PlaneOrder::CrFirstTall:
    case PlaneOrder::CbFirstTall: {
      // Plane starts are counted in rows of the luma stride. With 1080 rows the first chroma plane
      // starts at row 1088, and its 540 rows end at 1628, so the second starts at row 1632.
      const i64 first = round_up16(height), second = round_up16(first + chroma_height);
      set_plane(layout, 1, s * first, s, chroma_height);
      set_plane(layout, 2, s * second, s, chroma_height);
      // Computed anew instead of added up, because the rows skipped for alignment belong to the
      // buffer: 1632 + 540 = 2172 rows in the same example.
      layout.size = std::abs(i64{s}) * (second + chroma_height);
      break;
    }
    case PlaneOrder::CrFirstBeside:
    case PlaneOrder::CbFirstBeside:
      // Each buffer row below the luma plane holds a row of both chroma planes, the second one
      // half a stride further on. With stride 640 and 480 rows they start at 307200 and 307520,
      // and both step by 640.
      set_plane(layout, 1, luma, s, chroma_height);
      set_plane(layout, 2, luma + s / 2, s, chroma_height);
      // Both planes share these rows, so half the luma rows at full stride cover them together.
      layout.size += bytes / 2;
      break;
    case PlaneOrder::WithAlpha:
      // No plane is subsampled, so each lies one whole luma plane after the one before: offsets 0,
      // 1, 2 and 3 times `luma`.
      for (int i = 1; i < 4; ++i) set_plane(layout, i, i * luma, s, height);
      layout.size = 4 * bytes;
      break;
  }
  return 0;
}

}  // namespace h264
