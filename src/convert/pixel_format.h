// The converter's numbers of pixel formats, each named after one of its FOURCCs.
//
// Several FOURCCs share a number when they differ only in the order of planes, which the initialisers of
// picture.h mend, or in their range.
#pragma once

#include "runtime/types.h"

namespace h264 {

using PixelFormat = u32;
inline constexpr PixelFormat kNoFormat = 100;

namespace format {

// Packed YUV.
inline constexpr PixelFormat kVUYA = 0, kAYUV = 1, kY410 = 2, kY416 = 3, kUYVY = 4, kYUY2 = 5, kYVYU = 6,
                             kVYUY = 7, kY210 = 8, kY216 = 9, kV210 = 10, kY411 = 11, kCLJR = 12, kY211 = 13,
                             kY32F = 53, kV216 = 78;
// Luma, and chroma in pairs.
inline constexpr PixelFormat kP210 = 26, kP216 = 27, kNV12 = 29, kNV21 = 30, kNV24 = 31, kP010 = 37,
                             kP016 = 38, k010P = 98, k210P = 99;
// Planar YUV that exists in 8 bits only.
inline constexpr PixelFormat k410P = 39, k411P = 40, k211P = 41, kYUV9 = 42;
// Packed RGB. kRgb64 has no FOURCC.
inline constexpr PixelFormat kBGRA = 43, kARGB = 44, kR555 = 45, kR565 = 46, kRGB3 = 47, kBGR3 = 48,
                             kBGR4 = 49, kB32F = 54, kAR10 = 65, kAB10 = 66, kRGBA = 67, kDPX10 = 70,
                             kRgb64 = 71, kB64a = 72;
// Packed X'Y'Z'.
inline constexpr PixelFormat kXYZ8 = 55, kXYZ12 = 56;

// A family that has every depth from 8 to 16 bits: yuv422(10) is "X210".
struct ByDepth {
  u8 formats[9];
  constexpr PixelFormat operator()(int bits) const { return formats[bits - 8]; }
};
inline constexpr ByDepth yuv444{{14, 15, 16, 17, 18, 82, 74, 87, 19}};
inline constexpr ByDepth yuv422{{20, 21, 22, 23, 24, 83, 77, 88, 25}};
inline constexpr ByDepth yuv420{{28, 32, 33, 34, 35, 84, 76, 89, 36}};
inline constexpr ByDepth luma_only{{79, 92, 81, 93, 94, 95, 96, 97, 80}};
inline constexpr ByDepth planar_rgb{{50, 61, 62, 63, 64, 86, 73, 91, 51}};
inline constexpr ByDepth planar_xyz{{57, 68, 58, 69, 59, 85, 75, 90, 60}};

inline constexpr PixelFormat kI444 = yuv444(8), kI422 = yuv422(8), kI420 = yuv420(8), kGRAY = luma_only(8),
                             kR24P = planar_rgb(8), kPXY8 = planar_xyz(8);

}  // namespace format
}  // namespace h264
