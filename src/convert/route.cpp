#include "convert/route.h"

#include <cmath>

#include "convert/table.h"

namespace h264 {
namespace {

constexpr int kComponents = 3;  // no intermediate picture has alpha
constexpr PlaneList kAllPlanes{3, {0, 1, 2}};

enum class Direction { Vertical, Horizontal };

// The sampling factor and the size of a slot, to read or to change.
auto& factor(auto& description, int slot, Direction direction) {
  auto& subsampling = description.subsampling[slot];
  return direction == Direction::Vertical ? subsampling.vertical : subsampling.horizontal;
}

auto& size(auto& description, int slot, Direction direction) {
  return direction == Direction::Vertical ? description.height[slot] : description.width[slot];
}

// The planar format with this subsampling, in `model` if it isn't subsampled; kNoFormat when there is none.
PixelFormat planar_format(const FormatDescription& d, ColourModel model, int bits) {
  using namespace format;
  if (cc_is_444(d))
    return (model == ColourModel::Yuv ? yuv444 : model == ColourModel::Rgb ? planar_rgb : planar_xyz)(bits);
  if (cc_is_422(d)) return yuv422(bits);
  if (cc_is_420(d)) return yuv420(bits);
  if (bits > 8) return kNoFormat;
  return cc_is_411(d) ? k411P : cc_is_410(d) ? k410P : cc_is_211(d) ? k211P : kNoFormat;
}

// Between the steps of its planes a picture has no format.
PixelFormat cc_format_for_description(const FormatDescription& d) {
  return d.bits[1] == d.bits[0] && d.bits[2] == d.bits[0] ? planar_format(d, d.model, d.bits[0]) : kNoFormat;
}

// The planes of `d` that the kernel between it and `other` touches. That of chroma pairs leaves luma alone.
PlaneList cc_map_step_planes(const FormatDescription& d, const FormatDescription& other) {
  constexpr int kCr = 1, kCb = 2;
  if (d.plane_count == 1) return {1, {0}};
  if (d.plane_count == 2) return {1, {1}};
  if (other.plane_count != 2) return kAllPlanes;
  return other.content[1] == PlaneContent::CbCr ? PlaneList{2, {kCb, kCr}} : PlaneList{2, {kCr, kCb}};
}

// What has to happen between two pictures.
struct RouteNeeds {
  bool matrix, remap, resample;
  bool unpack, pack;
  bool direct;  // one kernel leads from an interleaved format to another
};

RouteNeeds find_needs(const RouteRequest& request) {
  const FormatDescription &from = request.source, &to = request.destination;
  const ConvertOptions& o = request.options;
  const bool colours = request.colours_differ && !(from.model == ColourModel::Xyz && to.model == from.model);
  const bool needs_444 = colours || o.brightness || o.sharpness;
  const bool scale = from.width[0] != to.width[0] || from.height[0] != to.height[0];

  RouteNeeds needs;
  needs.matrix = colours && from.model == to.model;  // a change of model converts the colours too
  needs.remap = cc_needs_range_remap(from, to);
  needs.resample = cc_subsampling_differs(from, to) || (needs_444 && !cc_is_444(from)) ||
                   (o.square_subsampling && !cc_has_square_subsampling(from));
  const bool works_on_planes = needs.matrix || needs.resample || scale || o.brightness || o.sharpness ||
                               o.masks || o.square_subsampling || o.deinterlace != DeinterlaceMethod::Off;
  // A pair's kernel can change depth and colours if nothing else is asked for, but never the range.
  const bool too_much = cc_range_differs(from, to) || (o.swap_row_pairs && (needs.remap || colours));
  const bool stays_interleaved = from.interleaved && to.interleaved && !works_on_planes && !too_much &&
                                 (from.format == to.format || has_conversion(from.format, to.format));
  needs.unpack = from.interleaved && !stays_interleaved;
  needs.pack = to.interleaved && !stays_interleaved;
  needs.direct = stays_interleaved && from.format != to.format && !is_plain_copy(from.format, to.format);
  if (stays_interleaved) needs.remap = false;
  return needs;
}

// Each function adds the steps of one need, if any; run() has their order.
class RoutePlanner {
 public:
  RoutePlanner(const RouteRequest& request, RoutePlan& plan)
      : from_(request.source),
        to_(request.destination),
        options_(request.options),
        needs_(find_needs(request)),
        plan_(plan),
        current_(from_) {}

  int run() {
    if (needs_.unpack) unpack();
    if (options_.masks) add_yuv_steps(StageKind::Mask, kComponents);
    const bool raises = to_.bits[0] > from_.bits[0];
    if (needs_.remap && raises) {
      if (leaves_xyz_first()) convert_to_planar(to_.model);
      remap(StageKind::RaiseDepth);
    }
    if (needs_.resample) upsample();
    if (needs_.matrix) add(StageKind::ColourMatrix, current_, kAllPlanes, kAllPlanes);
    if (options_.brightness) add_yuv_steps(StageKind::Brightness, 1);
    if (options_.sharpness) add_yuv_steps(StageKind::Sharpness, 1);
    if (current_.model != to_.model && !(to_.interleaved && has_conversion(current_.format, to_.format)))
      convert_to_planar(to_.model);
    if (needs_.resample) downsample();
    if (options_.swap_row_pairs)
      for (int p = 0; p < current_.plane_count; ++p) add_on_plane(StageKind::SwapRowPairs, p, current_);
    if (options_.deinterlace != DeinterlaceMethod::Off) deinterlace();
    scale();
    if (needs_.remap && !raises) remap(StageKind::RemapRange);
    if (needs_.pack || needs_.direct) add_format_pair(to_);
    return result_;
  }

 private:
  void fail(ConvertResult result) {
    if (result_ == kConverted) result_ = result;
  }

  void add(StageKind kind, const FormatDescription& after, PlaneList inputs, PlaneList outputs) {
    if (plan_.size() == kMaxRouteSteps) fail(kConvertNoRoute);
    for (const int p : outputs)
      if (!after.columns(p) || !after.rows(p)) fail(kConvertBadArgument);
    if (result_ == kConverted) plan_.push_back({kind, current_, after, inputs, outputs});
    current_ = after;
  }

  void add_on_plane(StageKind kind, int plane, const FormatDescription& after) {
    add(kind, after, {1, {plane}}, {1, {plane}});
  }

  void add_yuv_steps(StageKind kind, int planes) {
    if (current_.model != ColourModel::Yuv) return fail(kConvertNoRoute);
    for (int p = 0; p < planes; ++p) add_on_plane(kind, p, current_);
  }

  void add_format_pair(const FormatDescription& after) {
    if (!has_conversion(current_.format, after.format)) return fail(kConvertNoRoute);
    add(StageKind::FormatPair, after, cc_map_step_planes(current_, after),
        cc_map_step_planes(after, current_));
  }

  // In the wanted model when one kernel leads there, else in the picture's own.
  PixelFormat cc_pick_planar_intermediate(ColourModel wanted) const {
    const int bits = (current_.depth_exempt ? to_ : current_).bits[0];
    const PixelFormat format = planar_format(current_, wanted, bits);
    return has_conversion(current_.format, format) ? format : planar_format(current_, current_.model, bits);
  }

  void convert_to_planar(ColourModel wanted) {
    FormatDescription after;
    if (cc_describe_format(after, cc_pick_planar_intermediate(wanted), 1, current_.is_full_range()))
      return fail(kConvertNoRoute);
    after.set_size(current_.width[0], current_.height[0]);
    add_format_pair(after);
  }

  // X'Y'Z' has no video range: limited to it, its codes would mean other colours.
  bool leaves_xyz_first() const {
    return current_.model == ColourModel::Xyz && to_.model != ColourModel::Xyz &&
           !(from_.is_full_range() && to_.is_full_range());
  }

  void unpack() {
    const bool needs_luma = options_.brightness || options_.sharpness || options_.masks;
    convert_to_planar(needs_luma ? ColourModel::Yuv : to_.model);
  }

  // To the destination's depth and range.
  void remap(StageKind kind) {
    for (int slot = 0; slot < kComponents; ++slot) {
      FormatDescription after = current_;
      after.bits[slot] = to_.bits[slot];
      after.group[slot].bytes = to_.bits[slot] > 8 ? 2 : 1;
      cc_set_component_range(after, to_.is_full_range(), slot);
      after.format = cc_format_for_description(after);
      add_on_plane(kind, slot, after);
    }
  }

  void resample(StageKind kind, int slot, Direction direction, u8 target) {
    FormatDescription after = current_;
    factor(after, slot, direction) = target;
    after.format = cc_format_for_description(after);
    add_on_plane(kind, slot, after);
    if (direction == Direction::Vertical) filtered_vertically_[slot] = true;
  }

  void upsample() {
    const bool to_444 =
        needs_.matrix || (options_.square_subsampling && !cc_has_square_subsampling(current_));
    for (const Direction d : {Direction::Vertical, Direction::Horizontal})
      for (int slot = 0; slot < kComponents; ++slot) {
        const u8 target = to_444 ? 1 : factor(to_, slot, d);
        if (target >= factor(current_, slot, d)) continue;
        resample(d == Direction::Vertical ? StageKind::UpsampleVertical : StageKind::UpsampleHorizontal, slot,
                 d, target);
      }
  }

  void downsample() {
    for (const Direction d : {Direction::Vertical, Direction::Horizontal})
      for (int slot = 0; slot < kComponents; ++slot) {
        const u8 target = factor(to_, slot, d);
        if (target <= factor(current_, slot, d)) continue;
        resample(d == Direction::Vertical ? StageKind::DownsampleVertical : StageKind::DownsampleHorizontal,
                 slot, d, target);
      }
  }

  // A vertical resampling step does it on its way.
  void deinterlace() {
    for (int p = 0; p < kComponents; ++p)
      if (!filtered_vertically_[p]) add_on_plane(StageKind::Deinterlace, p, current_);
  }

  // The horizontal filter is the dearer one: it gets the fewer rows.
  void scale() {
    const bool vertical_first = to_.height[0] < from_.height[0];
    if (vertical_first) scale(Direction::Vertical);
    scale(Direction::Horizontal);
    if (!vertical_first) scale(Direction::Vertical);
  }

  // Eight taps can't span a strong reduction, so it goes in steps of one ratio.
  void scale(Direction d) {
    const u32 from = size(from_, 0, d), to = size(to_, 0, d);
    if (from == to) return;
    const int steps = scaling_steps(from, to);
    const double ratio = std::pow(static_cast<double>(to) / from, 1.0 / steps);
    for (int p = 0; p < kComponents; ++p) {
      for (int i = 1; i < steps; ++i)
        if (const u32 between = static_cast<u32>(from * std::pow(ratio, i) + 0.5) & ~3u)
          scale_plane(p, d, between);
      scale_plane(p, d, to);
    }
  }

  int scaling_steps(u32 from, u32 to) const {
    int halvings = 1;
    while (u64{to} << halvings < from) ++halvings;
    const int reduction = static_cast<int>(options_.step_reduction), most = kMaxStepReduction;
    return halvings - (reduction * (halvings - 1) + most / 2) / most;
  }

  void scale_plane(int plane, Direction d, u32 to) {
    FormatDescription after = current_;
    size(after, plane, d) = to;
    add_on_plane(d == Direction::Vertical ? StageKind::ScaleVertical : StageKind::ScaleHorizontal, plane,
                 after);
  }

  const FormatDescription &from_, &to_;
  const ConvertOptions& options_;
  const RouteNeeds needs_;
  RoutePlan& plan_;
  FormatDescription current_;  // the picture after the steps so far
  bool filtered_vertically_[kComponents] = {};
  ConvertResult result_ = kConverted;  // the first failure; no step is added after it
};

}  // namespace

int cc_plan_route(const RouteRequest& request, RoutePlan& plan) { return RoutePlanner(request, plan).run(); }

}  // namespace h264
