// Which steps lead from one picture to another.
#include "convert/route.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "convert/picture_support.h"
#include "convert/table.h"

namespace h264 {
namespace {

using namespace format;

// One end of a route. The defaults give 64x48 at full range, so a case spells out only what
// differs.
struct Side {
  PixelFormat format;
  bool full_range = true;
  u32 width = 64, height = 48;

  FormatDescription description() const {
    FormatDescription d;
    cc_describe_format(d, format, 1, full_range);
    d.set_size(width, height);
    return d;
  }
};

// The format must be in the table, as the search result is used unchecked. The four bytes of the
// code are its characters in memory order and have no terminator, hence the explicit length.
std::string name_of(PixelFormat format) {
  const auto row = std::ranges::find(FourccLayoutTable, format, &FourccLayout::format);
  return std::string(reinterpret_cast<const char*>(&row->fourcc), 4);
}

// A format pair is its result's first FOURCC. Other steps are their kind, the new size if any, and their
// planes.
std::string route_text(const RoutePlan& plan) {
  // Indexed by the value of StageKind, so the order must follow that enumeration. The empty name
  // stands for a format pair.
  constexpr const char* kNames[] = {"",      "matrix", "bright", "sharp", "mask",  "vup",   "vdown", "hup",
                                    "hdown", "width",  "height", "raise", "remap", "deint", "swap"};
  std::string text, last;
  for (const RouteStep& step : plan) {
    std::string word = kNames[static_cast<int>(step.kind)];
    // Sizes count in pixels of the picture even for subsampled planes: scaling I420 to 128 reads
    // width128 for chroma too.
    if (step.kind == StageKind::ScaleHorizontal) word += std::to_string(step.after.width[step.plane()]);
    if (step.kind == StageKind::ScaleVertical) word += std::to_string(step.after.height[step.plane()]);
    if (word.empty())
      text += " " + name_of(step.after.format);
    else
      text += (word == last ? "" : " " + word + ":") + std::to_string(step.plane());
    last = word;
  }
  return text.empty() ? text : text.substr(1);
}

struct RouteCase {
  Side from, to;
  const char* route;  // or the result
  ConvertOptions options = {};
  bool colours_differ = false;
};

void expect_routes(std::initializer_list<RouteCase> cases) {
  for (const RouteCase& c : cases) {
    RoutePlan plan;
    const int result =
        cc_plan_route({c.from.description(), c.to.description(), c.colours_differ, c.options}, plan);
    // A failed plan is compared by its result code as text, so "3" in a case means that planning
    // returned 3.
    EXPECT_EQ(c.route, result ? std::to_string(result) : route_text(plan))
        << name_of(c.from.format) << " to " << name_of(c.to.format);
  }
}

// Sides at full range unless they say false. The range can change the route: P016 to P010 needs no
// step when both are full, while Y216 to Y210 at limited range is unpacked, remapped and packed
// again.
TEST(Routes, BetweenFormats) {
  expect_routes({
      {{kI420}, {kI420}, ""},
      {{kV210}, {kV210}, ""},
      {{kYUY2}, {kI420}, "YV16 vdown:12"},
      {{kI420}, {kI444}, "vup:12 hup:12"},
      {{kYUV9}, {kI420}, "vup:12 hup:12"},
      {{kI422}, {k211P}, "hdown:012"},
      {{kNV12}, {kI420}, "YV12"},
      {{kNV12}, {kNV21}, "YV12 NV21"},
      {{kYUY2}, {kUYVY}, "UYVY"},
      {{kP016}, {kP010}, ""},
      {{kY216}, {kY210}, ""},
      {{kY216, false}, {kY210, false}, "W216 remap:012 Y210"},
      {{kBGRA}, {yuv420(10)}, "YV24 raise:012 vdown:12 hdown:12"},
      {{kBGRA}, {kI420, false}, "YV24 vdown:12 hdown:12 remap:012"},
      {{kBGRA}, {kAB10}, "R24P raise:012 AB10"},
      {{kAR10}, {kI444}, "R30P W410 remap:012"},
      {{kI420, false}, {kBGRA}, "vup:12 hup:12 remap:012 BGRA"},
      {{yuv444(10)}, {kBGRA}, "R30P remap:012 BGRA"},
      {{kY32F}, {yuv422(10)}, "W410 hdown:12"},
      {{kPXY8}, {yuv420(10)}, "raise:012 W410 vdown:12 hdown:12"},
      {{kPXY8}, {yuv420(10), false}, "YV24 raise:012 vdown:12 hdown:12"},
      {{kPXY8, false}, {planar_rgb(10)}, "R24P raise:012"},
  });
}

// Options force a detour when the format can't take them directly. Changed colours make I420 go up
// to full chroma, through the matrix and back down, while BGRA to AYUV does it within the pair.
// Masks come before brightness, and brightness before sharpness.
TEST(Routes, WithOptions) {
  // Only plans are made here, no samples are touched, so a mask without data will do.
  MaskRect mask;
  constexpr DeinterlaceMethod kBlend = DeinterlaceMethod::Blend;
  expect_routes({
      {{kI420}, {kI420}, "vup:12 hup:12 matrix:0 vdown:12 hdown:12", {}, true},
      {{kBGRA}, {kAYUV}, "AYUV", {}, true},
      {{kPXY8}, {kPXY8}, "", {}, true},
      {{kI422}, {kI422}, "hup:12 hdown:12", {.square_subsampling = true}},
      {{kYUY2}, {kI420}, "YV16 vdown:12 deint:0", {.deinterlace = kBlend}},
      {{kYUY2}, {kYUY2}, "YV16 deint:012 YUY2", {.deinterlace = kBlend}},
      {{kYUY2}, {kUYVY}, "swap:0 UYVY", {.swap_row_pairs = true}},
      {{kNV12}, {kNV12}, "swap:01", {.swap_row_pairs = true}},
      {{kBGRA},
       {kBGRA},
       "YV24 mask:012 bright:0 sharp:0 BGRA",
       {.brightness = 9, .sharpness = 9, .masks = &mask}},
      {{kR24P}, {kR24P}, "3", {.brightness = 9}},
      {{kR24P}, {kI444}, "3", {.masks = &mask}},
  });
}

// A large reduction is split into even steps. From 1000 to 100 with a limit of 5 takes two steps
// of about 3.16 each, by way of 316. With the default limit 64 goes to 16 through 32. The 90 steps
// are 15 halvings in 2 directions for 3 planes.
TEST(Routes, ScaleInSteps) {
  expect_routes({
      {{kI420}, {kI420, true, 128, 96}, "width128:012 height96:012"},
      {{kI420},
       {kI420, true, 16, 12},
       "height24:0 height12:0 height24:1 height12:1 height24:2 height12:2 "
       "width32:0 width16:0 width32:1 width16:1 width32:2 width16:2"},
      {{kI420}, {kI420, true, 16, 12}, "height12:012 width16:012", {.step_reduction = 10}},
      {{kGRAY, true, 1000},
       {kI422, true, 100},
       "YV16 width316:0 width100:0 width316:1 width100:1 width316:2 width100:2",
       {.step_reduction = 5}},
      {{kI420, true, 6}, {kI420, true, 2}, "width2:012"},           // 3 rounds down to 0
      {{kI444, true, 2, 2}, {kYUV9}, "2"},                          // no chroma sample is left
      {{kI444, true, 1 << 16, 1 << 16}, {kI444, true, 2, 2}, "3"},  // 90 steps
  });
}

// Each plane ends as the destination has it.
bool arrives(const RoutePlan& plan, const RouteRequest& request) {
  // An empty plan leaves the source as it is, so the source itself must then match the
  // destination.
  const FormatDescription &last = plan.empty() ? request.source : plan.back().after,
                          &to = request.destination;
  if (last.model != to.model || last.plane_count != to.plane_count) return false;
  // Depths may differ only where one format's samples can pass for the other's unchanged, as with
  // P016 and P010.
  if (last.bits[0] != to.bits[0] && !is_plain_copy(last.format, to.format)) return false;
  for (int k = 0; k < to.plane_count; ++k)
    if (last.rows(k) != to.rows(k) || last.row_bytes(k) != to.row_bytes(k)) return false;
  return last.is_full_range() == to.is_full_range();
}

TEST(Routes, JoinEveryPairOfFormats) {
  const std::vector<PixelFormat> formats = all_formats();
  ASSERT_EQ(99u, formats.size());
  RoutePlan plan;
  // The bits of the variant are independent: 1 makes the source full range, 2 the destination, and
  // 4 narrows the destination to 24 pixels, which adds scaling. The height stays 48.
  for (const PixelFormat from : formats)
    for (const PixelFormat to : formats)
      for (int variant = 0; variant < 8; ++variant) {
        const Side source{from, bool(variant & 1)},
            destination{to, bool(variant & 2), variant & 4 ? 24u : 64u};
        // The plan is reused for every request, so the previous steps have to go first.
        plan.clear();
        const RouteRequest request{source.description(), destination.description(), false, {}};
        ASSERT_TRUE(cc_plan_route(request, plan) == kConverted && arrives(plan, request))
            << from << " to " << to << ", variant " << variant;
      }
}

// These totals have to be adjusted whenever the table gains or loses a pair or a forced float.
// They don't notice one pair exchanged for another.
TEST(ConverterTable, ListsAllPairs) {
  int pairs = 0, in_float = 0;
  for (const PixelFormat from : all_formats())
    for (const PixelFormat to : all_formats()) {
      pairs += has_conversion(from, to);
      in_float += cc_find_entry(from, to, SimdTier::Sse2).force_float;
    }
  EXPECT_EQ(304, pairs);
  EXPECT_EQ(39, in_float);
}

}  // namespace
}  // namespace h264
