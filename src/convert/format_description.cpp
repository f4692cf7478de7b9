/*
 * Expands a pixel format code into a description of its planes, components, depths, subsampling
 * and sample ranges, and compares such descriptions. cc_describe_format clears the description and
 * tries the packed, pair and planar tables in turn until one knows the code. The ranges follow
 * last, because they are derived from the depths and the colour model that the tables supply. A
 * component that is absent keeps zero bits and zero subsampling, which the comparisons at the end
 * rely on.
 */
#include "convert/format_description.h"

#include <algorithm>
#include <iterator>

namespace h264 {
namespace {

using namespace format;

constexpr ColourModel Yuv = ColourModel::Yuv, Rgb = ColourModel::Rgb, Xyz = ColourModel::Xyz;

// The bytes and pixels are given as a pair because one pixel need not fill whole bytes: kV210 puts
// 6 pixels in 16 bytes, kY411 puts 2 in 3.
struct PackedFormat {
  u8 format;
  ColourModel model;
  u8 bits, alpha_bits;
  u8 chroma_horizontal;  // divisor
  u8 bytes, pixels;
  u8 pixel_group;
};

// The luma-only rows still have a chroma divisor of 2, so they get chroma components in their
// description and cc_is_422 holds for them.
constexpr PackedFormat kPacked[] = {
    {kVUYA, Yuv, 8, 8, 1, 4, 1, 1},          {kAYUV, Yuv, 8, 8, 1, 4, 1, 1},
    {kY410, Yuv, 10, 2, 1, 4, 1, 1},         {kY416, Yuv, 16, 16, 1, 8, 1, 1},
    {kUYVY, Yuv, 8, 0, 2, 2, 1, 2},          {kYUY2, Yuv, 8, 0, 2, 2, 1, 2},
    {kYVYU, Yuv, 8, 0, 2, 2, 1, 2},          {kVYUY, Yuv, 8, 0, 2, 2, 1, 2},
    {kY210, Yuv, 10, 0, 2, 4, 1, 2},         {kY216, Yuv, 16, 0, 2, 4, 1, 2},
    {kV216, Yuv, 16, 0, 2, 4, 1, 2},         {kV210, Yuv, 10, 0, 2, 16, 6, 6},
    {kY411, Yuv, 8, 0, 4, 3, 2, 8},          {kCLJR, Yuv, 8, 0, 4, 1, 1, 4},
    {kY211, Yuv, 8, 0, 4, 2, 1, 4},          {kY32F, Yuv, 16, 16, 1, 16, 1, 1},
    {kGRAY, Yuv, 8, 0, 2, 1, 1, 1},          {luma_only(9), Yuv, 9, 0, 2, 2, 1, 1},
    {luma_only(10), Yuv, 10, 0, 2, 2, 1, 1}, {luma_only(11), Yuv, 11, 0, 2, 2, 1, 1},
    {luma_only(12), Yuv, 12, 0, 2, 2, 1, 1}, {luma_only(13), Yuv, 13, 0, 2, 2, 1, 1},
    {luma_only(14), Yuv, 14, 0, 2, 2, 1, 1}, {luma_only(15), Yuv, 15, 0, 2, 2, 1, 1},
    {luma_only(16), Yuv, 16, 0, 2, 2, 1, 1}, {kBGRA, Rgb, 8, 8, 1, 4, 1, 1},
    {kARGB, Rgb, 8, 8, 1, 4, 1, 1},          {kRGBA, Rgb, 8, 8, 1, 4, 1, 1},
    {kR555, Rgb, 8, 0, 1, 2, 1, 1},          {kR565, Rgb, 8, 0, 1, 2, 1, 1},
    {kRGB3, Rgb, 8, 0, 1, 3, 1, 1},          {kBGR3, Rgb, 8, 0, 1, 3, 1, 1},
    {kBGR4, Rgb, 8, 0, 1, 4, 1, 1},          {kB32F, Rgb, 8, 8, 1, 16, 1, 1},
    {kAR10, Rgb, 10, 10, 1, 4, 1, 1},        {kAB10, Rgb, 10, 10, 1, 4, 1, 1},
    {kDPX10, Rgb, 10, 10, 1, 4, 1, 1},       {kRgb64, Rgb, 16, 16, 1, 8, 1, 1},
    {kB64a, Rgb, 16, 16, 1, 8, 1, 1},        {kXYZ8, Xyz, 8, 0, 1, 3, 1, 1},
    {kXYZ12, Xyz, 12, 0, 1, 6, 1, 1},
};

struct PairsFormat {
  u8 format, bits, vertical, horizontal;
  bool cr_first;
};

// kP010 and kP210 are entered with 16 bits, unlike k010P and k210P. Their limited luma range is
// therefore 4096 to 60160 instead of 64 to 940.
constexpr PairsFormat kPairs[] = {
    {kNV12, 8, 2, 2, false},  {kNV21, 8, 2, 2, true},   {kNV24, 8, 1, 1, false},
    {k010P, 10, 2, 2, false}, {k210P, 10, 1, 2, false}, {kP010, 16, 2, 2, false},
    {kP016, 16, 2, 2, false}, {kP210, 16, 1, 2, false}, {kP216, 16, 1, 2, false}};

struct PlanarFamily {
  ColourModel model;
  u8 vertical, horizontal;
  ByDepth by_depth;  // 0 where the family lacks the depth
};

constexpr PlanarFamily kPlanar[] = {{Yuv, 1, 1, yuv444},    {Yuv, 1, 2, yuv422},     {Yuv, 2, 2, yuv420},
                                    {Yuv, 2, 4, {{k410P}}}, {Yuv, 1, 4, {{k411P}}},  {Yuv, 1, 4, {{k211P}}},
                                    {Yuv, 4, 4, {{kYUV9}}}, {Rgb, 1, 1, planar_rgb}, {Xyz, 1, 1, planar_xyz}};

// Expects a cleared description: without alpha bits, slot 3 is not written and must already be
// zero.
void set_components(FormatDescription& d, u8 bits, u8 alpha_bits, u8 vertical, u8 horizontal) {
  d.subsampling[0] = {1, 1};
  // These two formats halve the luma horizontally as well, which is what cc_is_211 looks for.
  if (d.format == kY211 || d.format == k211P) d.subsampling[0].horizontal = 2;
  for (int i = 0; i < 3; ++i) {
    d.bits[i] = bits;
    if (i > 0) d.subsampling[i] = {vertical, horizontal};
  }
  d.bits[3] = alpha_bits;
  if (alpha_bits) d.subsampling[3] = {1, 1};
}

// Like the other two describers, this leaves the description untouched when it does not know the
// format, so the next one can be tried.
bool describe_packed(FormatDescription& d) {
  const auto f =
      std::find_if(std::begin(kPacked), std::end(kPacked), [&](auto& row) { return row.format == d.format; });
  if (f == std::end(kPacked)) return false;
  using enum PlaneContent;
  constexpr PlaneContent kComponents[3][3] = {{Y, Cb, Cr}, {R, G, B}, {X, Y, Z}};
  d.model = f->model;
  d.interleaved = true;
  d.content[0] = Packed;
  d.plane_count = 1;
  d.pixel_group = f->pixel_group;
  for (const PlaneContent c : kComponents[static_cast<int>(f->model)])
    d.component_mask[0] |= component_bit(c);
  if (f->alpha_bits) d.component_mask[0] |= component_bit(Alpha);
  // Lets cc_needs_range_remap pass over a difference in depth; a difference in range still counts.
  d.depth_exempt = d.format == kY32F;
  d.group[0] = {f->bytes, f->pixels};
  if (d.format == kV210) d.row_mask[0] = 127;
  set_components(d, f->bits, f->alpha_bits, 1, f->chroma_horizontal);
  return true;
}

bool describe_pairs(FormatDescription& d) {
  const auto f =
      std::find_if(std::begin(kPairs), std::end(kPairs), [&](auto& row) { return row.format == d.format; });
  if (f == std::end(kPairs)) return false;
  const u8 bytes = f->bits > 8 ? 2 : 1;
  d.interleaved = true;
  d.content[0] = PlaneContent::Y;
  d.content[1] = f->cr_first ? PlaneContent::CrCb : PlaneContent::CbCr;
  d.plane_count = 2;
  d.component_mask[1] = component_bit(PlaneContent::Cb) | component_bit(PlaneContent::Cr);
  d.group[0] = {bytes, 1};
  // One group is a whole chroma pair: 2 bytes at 8 bits, 4 bytes at greater depths.
  d.group[1] = {static_cast<u8>(2 * bytes), 1};
  set_components(d, f->bits, 0, f->vertical, f->horizontal);
  return true;
}

// The search of a family ends at its first missing depth, so its depths have to follow on from 8
// without a gap. This also keeps a format of 0 from matching.
bool describe_planar(FormatDescription& d) {
  using enum PlaneContent;
  // Planar Yuv keeps Cr in plane 1 and Cb in plane 2. Both get the same depth and subsampling, so
  // only the content tells them apart.
  constexpr PlaneContent kPlanes[3][3] = {{Y, Cr, Cb}, {R, G, B}, {X, Y, Z}};
  for (const PlanarFamily& family : kPlanar)
    for (u8 bits = 8; bits <= 16 && family.by_depth(bits); ++bits) {
      if (family.by_depth(bits) != d.format) continue;
      d.model = family.model;
      d.plane_count = 3;
      for (int p = 0; p < 3; ++p) {
        d.content[p] = kPlanes[static_cast<int>(family.model)][p];
        d.group[p] = {static_cast<u8>(bits > 8 ? 2 : 1), 1};
      }
      set_components(d, bits, 0, family.vertical, family.horizontal);
      return true;
    }
  return false;
}

struct Factors {
  u8 luma_v, luma_h, chroma_v, chroma_h;
};

// Alpha is not looked at, and neither is the model: RGB without subsampling counts as 4:4:4.
bool has_factors(const FormatDescription& d, Factors f) {
  const auto is = [&](int slot, u8 v, u8 h) {
    return d.subsampling[slot].vertical == v && d.subsampling[slot].horizontal == h;
  };
  return is(0, f.luma_v, f.luma_h) && is(1, f.chroma_v, f.chroma_h) && is(2, f.chroma_v, f.chroma_h);
}

}  // namespace

// Levels are given for 8 bits: 16 becomes 64 at 10 bits and 4 at 6 bits.
u32 cc_scale_level(u32 value, int bits) { return bits < 8 ? value >> (8 - bits) : value << (bits - 8); }

// The margin is the distance from the 8-bit maximum. A margin of 20 gives 235 at 8 bits, 235 << 2
// = 940 at 10 bits and 63 - 5 = 58 at 6 bits.
u32 cc_range_top(u32 margin, int bits) {
  return bits < 8 ? (1u << bits) - 1 - (margin >> (8 - bits)) : (255 - margin) << (bits - 8);
}

int cc_describe_format(FormatDescription& d, PixelFormat format, int range_request, bool full_range) {
  d = {};
  d.format = format;
  if (!describe_packed(d) && !describe_pairs(d) && !describe_planar(d)) return kConvertBadArgument;
  // The range is limited only if range_request is at least 1 and full_range is false. Alpha in
  // slot 3 is full in either case, and with zero bits its range is 0 to 0.
  for (int i = 0; i < 4; ++i) cc_set_component_range(d, range_request < 1 || full_range || i == 3, i);
  return kConverted;
}

// Needs the depth and the model to be set. Limited 10-bit Yuv runs from 64 to 940 in luma and to
// 960 in chroma, while RGB and XYZ use the luma limits for all three colour components.
void cc_set_component_range(FormatDescription& d, bool full_range, int slot) {
  const int bits = d.bits[slot];
  const u32 margin = slot > 0 && d.model == ColourModel::Yuv ? 15 : 20;  // 240 and 235
  d.minimum[slot] = full_range ? 0 : cc_scale_level(16, bits);
  d.maximum[slot] = full_range ? (1u << bits) - 1 : cc_range_top(margin, bits);
}

bool cc_is_444(const FormatDescription& d) { return has_factors(d, {1, 1, 1, 1}); }
bool cc_is_422(const FormatDescription& d) { return has_factors(d, {1, 1, 1, 2}); }
bool cc_is_420(const FormatDescription& d) { return has_factors(d, {1, 1, 2, 2}); }
bool cc_is_411(const FormatDescription& d) { return has_factors(d, {1, 1, 1, 4}); }
bool cc_is_410(const FormatDescription& d) { return has_factors(d, {1, 1, 2, 4}); }
bool cc_is_211(const FormatDescription& d) { return has_factors(d, {1, 2, 1, 4}); }

// An absent alpha has 0 for both factors and so passes as square.
bool cc_has_square_subsampling(const FormatDescription& d) {
  return std::all_of(std::begin(d.subsampling), std::end(d.subsampling),
                     [](const auto& s) { return s.vertical == s.horizontal; });
}

// A zero on either side means that the component is absent there, so gaining or losing alpha is no
// difference.
bool cc_subsampling_differs(const FormatDescription& a, const FormatDescription& b) {
  const auto differ = [](u8 x, u8 y) { return x && y && x != y; };
  for (int i = 0; i < 4; ++i)
    if (differ(a.subsampling[i].vertical, b.subsampling[i].vertical) ||
        differ(a.subsampling[i].horizontal, b.subsampling[i].horizontal))
      return true;
  return false;
}

// Full ranges of 8 and 10 bits count as equal, since both begin at 0 and reach their top. Limited
// ones differ, because their minima are 16 and 64.
bool cc_range_differs(const FormatDescription& a, const FormatDescription& b) {
  const auto is_full = [](const FormatDescription& d, int i) {
    return d.maximum[i] == (1u << d.bits[i]) - 1;
  };
  for (int i = 0; i < 4; ++i)
    if (a.bits[i] && b.bits[i] && (is_full(a, i) != is_full(b, i) || a.minimum[i] != b.minimum[i]))
      return true;
  return false;
}

// The depth test adds the case that cc_range_differs lets through, full ranges of unequal depth
// such as 0 to 255 and 0 to 1023. Components below 8 bits, absent ones included, take no part in
// it.
bool cc_needs_range_remap(const FormatDescription& a, const FormatDescription& b) {
  if (cc_range_differs(a, b)) return true;
  if (a.depth_exempt || b.depth_exempt) return false;
  for (int i = 0; i < 4; ++i)
    if (a.bits[i] >= 8 && b.bits[i] >= 8 && a.bits[i] != b.bits[i]) return true;
  return false;
}

}  // namespace h264
