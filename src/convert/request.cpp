/*
 * Checks two pictures and their options, and turns them into a request that the planner and the
 * slices can use. Preparation resolves colours, describes the formats, folds the source's
 * extensions into its width and then tests the options against the result, so these steps can't
 * change places. Placing the destination needs a prepared request, because it works on the
 * described size. Comparing two requests tells whether they can share a plan.
 */
#include "convert/request.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "convert/border.h"

namespace h264 {
namespace {

// Rows and columns count in ints, with room for the windows of filters.
constexpr u64 kMaxPictureSize = 1 << 30;

// A NaN fails both comparisons, so it is refused like a value out of range.
bool all_within(std::span<const float> values, float low, float high) {
  return std::ranges::all_of(values, [=](float v) { return v >= low && v <= high; });
}

bool has_sound_size(const PictureDescriptor& picture, const FormatDescription& d) {
  if (!picture.width || !picture.height || std::max(picture.width, picture.height) > kMaxPictureSize)
    return false;
  // A horizontal factor of 0 skips the entry before it can divide. A height of 1081 fails where
  // the vertical factor is 2.
  return std::ranges::none_of(d.subsampling, [&](const auto& factor) {
    return factor.horizontal && (picture.width % factor.horizontal || picture.height % factor.vertical);
  });
}

// A stride may be negative, so its magnitude counts; widening it first keeps abs from overflowing.
// The row sizes depend on d.set_size(), which describe() calls before this.
bool has_sound_planes(const PictureDescriptor& picture, const FormatDescription& d) {
  for (int k = 0; k < d.plane_count; ++k)
    if (!picture.plane[k] || static_cast<u64>(std::abs(i64{picture.stride[k]})) < d.row_bytes(k))
      return false;
  return true;
}

// Resolved colours that aren't the caller's always are.
bool has_sound_colours(const PictureDescriptor& picture) {
  const float weights[] = {picture.kr, picture.kb};
  return all_within(picture.chromaticity, 0, 1) && all_within(weights, 0, 1) &&
         all_within(picture.sample_position, -0.5f, 0.5f);
}

bool describe(PictureDescriptor& picture, FormatDescription& d) {
  cc_resolve_colour_description(picture);
  if (cc_describe_format(d, picture.format, 1, picture.flags & kFullRange) != kConverted) return false;
  d.set_size(picture.width, picture.height);
  return has_sound_size(picture, d) && has_sound_planes(picture, d) && has_sound_colours(picture);
}

// The extensions become part of the picture. It can only begin where a packing unit and a chroma sample do.
bool describe_source(PictureDescriptor& source, FormatDescription& d) {
  // The sum is taken in 64 bits so that it can't wrap before the check. A width of 1904 with 8 on
  // both sides becomes 1920, and the strides then have to cover that wider row.
  const u64 width = u64{source.width} + source.extend_left + source.extend_right;
  if (!source.width || width > kMaxPictureSize) return false;
  source.width = static_cast<u32>(width);
  if (!describe(source, d)) return false;
  if (source.extend_left % std::max(d.pixel_group, d.subsampling[1].horizontal)) return false;
  for (int k = 0; k < d.plane_count; ++k) source.plane[k] -= d.bytes_of(k, source.extend_left);
  source.extend_left = source.extend_right = 0;
  return true;
}

// A mask keeps its size, for its width is its bitmap's stride.
bool place_masks(MaskRect* masks, const PictureDescriptor& source) {
  for (MaskRect* mask = masks; mask; mask = mask->next) {
    if (!mask->data || mask->type > MaskType::Replace) return false;
    // This has to precede the clamps, since a mask larger than the source would give them an upper
    // bound below 0. In a source 1920 wide, a mask 64 wide at x 1900 moves to 1856.
    if (mask->width > source.width || mask->height > source.height) return false;
    mask->x = std::clamp(mask->x, 0, static_cast<i32>(source.width - mask->width));
    mask->y = std::clamp(mask->y, 0, static_cast<i32>(source.height - mask->height));
  }
  return true;
}

bool cc_check_parameters(const ConvertRequest& request) {
  const ConvertOptions& options = request.route.options;
  if ((request.source.flags & kProgressive) && !(request.destination.flags & kProgressive)) return false;
  // The planner's scaling_steps() relies on the limit: a larger step_reduction could bring its
  // count below one.
  if (options.luminance_flag == 1 || options.step_reduction > kMaxStepReduction) return false;
  if (options.margins != Margins() && cc_check_geometry(request.route.destination, options.margins))
    return false;
  // Comes last, so masks move only once the other tests have passed.
  return place_masks(options.masks, request.source);
}

bool same_colours(const PictureDescriptor& a, const PictureDescriptor& b) {
  return a.primaries == b.primaries && std::ranges::equal(a.chromaticity, b.chromaticity) &&
         a.transfer == b.transfer && a.matrix == b.matrix && a.kr == b.kr && a.kb == b.kb;
}

bool same_shape(const PictureDescriptor& a, const PictureDescriptor& b) {
  return a.format == b.format && a.width == b.width && a.height == b.height && a.flags == b.flags &&
         same_colours(a, b) && std::ranges::equal(a.sample_position, b.sample_position);
}

}  // namespace

int cc_prepare(ConvertRequest& request, const PictureDescriptor& destination, const PictureDescriptor& source,
               const ConvertOptions& options) {
  // The descriptors are copied, so resolved colours and moved planes stay in the request. The
  // arguments name the destination first, the struct the source.
  request = {source, destination, {}};
  RouteRequest& route = request.route;
  route.options = options;
  if (!describe_source(request.source, route.source) || !describe(request.destination, route.destination) ||
      !cc_check_parameters(request))
    return kConvertBadArgument;
  route.colours_differ = !same_colours(request.source, request.destination);
  return kConverted;
}

void cc_place_destination(ConvertRequest& request) {
  PictureDescriptor& picture = request.destination;
  FormatDescription& d = request.route.destination;
  const ConvertOptions& options = request.route.options;
  // Margins go before the flip, because the flip must start from the last row that is left inside
  // them.
  if (options.margins != Margins()) {
    cc_apply_margins(options.margins, d, picture);
    d.set_size(picture.width, picture.height);
  }
  // Rows are then written from the bottom up: with 1080 rows and a stride of 1920 the pointer
  // moves by 1079 * 1920 = 2071680 bytes and the stride becomes -1920. A second call would turn
  // the picture back, so one request is placed once.
  for (int k = 0; options.flip && k < d.plane_count; ++k) {
    picture.plane[k] += i64{d.rows(k) - 1} * picture.stride[k];
    picture.stride[k] = static_cast<i32>(-i64{picture.stride[k]});
  }
}

bool cc_same_shape(const ConvertRequest& a, const ConvertRequest& b) {
  return same_shape(a.source, b.source) && same_shape(a.destination, b.destination) &&
         a.route.options == b.route.options;
}

}  // namespace h264
