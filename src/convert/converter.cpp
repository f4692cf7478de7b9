#include "convert/converter.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "convert/format_description.h"
#include "h264outvideo/h264outvideo.h"

namespace h264 {
namespace {

struct Side {
  const PictureDescriptor& picture;
  FormatDescription format;

  // Columns and rows of plane k.
  u32 columns(int k) const { return picture.width / format.subsampling[k].horizontal; }
  u32 rows(int k) const { return picture.height / format.subsampling[k].vertical; }
};

bool in_range(const float* values, int count, float low, float high) {
  return std::all_of(values, values + count, [=](float v) { return v >= low && v <= high; });
}

// Every plane is there, its rows fit into its stride, and the size divides by the subsampling.
bool is_sound(const Side& side) {
  const PictureDescriptor& p = side.picture;
  const FormatDescription& f = side.format;
  if (!p.width || !p.height) return false;
  for (int k = 0; k < f.plane_count; ++k) {
    if (!p.plane[k] || !p.stride[k]) return false;
    const u64 pixels = (f.plane_count == 1 ? p.width : side.columns(k)) + f.group[k].pixels - 1;
    if (std::abs(i64{p.stride[k]}) < static_cast<i64>(pixels / f.group[k].pixels * f.group[k].bytes))
      return false;
  }
  for (const auto& s : f.subsampling)
    if ((s.horizontal && p.width % s.horizontal) || (s.vertical && p.height % s.vertical)) return false;
  if (p.primaries == 4 && !in_range(p.chromaticity, 8, 0, 1)) return false;
  if (p.matrix == 3 && !(in_range(&p.kr, 1, 0, 1) && in_range(&p.kb, 1, 0, 1))) return false;
  return in_range(p.sample_position, 8, -0.5f, 0.5f);
}

// Samples above the depth's maximum would reach tables and predictions that have no room for them.
void copy_row(u8* to, const u8* from, u32 samples, int bits) {
  if (bits == 8) {
    std::memcpy(to, from, samples);
    return;
  }
  const u16 maximum = static_cast<u16>((1u << bits) - 1);
  for (u32 x = 0; x < samples; ++x) {
    u16 sample;
    std::memcpy(&sample, from + 2 * size_t{x}, 2);
    sample = std::min(sample, maximum);
    std::memcpy(to + 2 * size_t{x}, &sample, 2);
  }
}

void copy_plane(const Side& to, const Side& from, int k) {
  for (u32 y = 0; y < to.rows(k); ++y)
    copy_row(to.picture.plane[k] + i64{y} * to.picture.stride[k],
             from.picture.plane[k] + i64{y} * from.picture.stride[k], to.columns(k), to.format.bits[k]);
}

// Between two planes of 8-bit chroma samples and one that has them in pairs.
template <bool kSplit>
void copy_pairs(const Side& planes, const Side& pairs) {
  const bool cr_first = pairs.format.content[1] == PlaneContent::CrCb;
  const int first = cr_first ? 1 : 2, second = cr_first ? 2 : 1;
  const u32 rows = planes.rows(1), columns = planes.columns(1);
  for (u32 y = 0; y < rows; ++y) {
    u8* a = planes.picture.plane[first] + i64{y} * planes.picture.stride[first];
    u8* b = planes.picture.plane[second] + i64{y} * planes.picture.stride[second];
    u8* pair = pairs.picture.plane[1] + i64{y} * pairs.picture.stride[1];
    for (u32 x = 0; x < columns; ++x) {
      if constexpr (kSplit) {
        a[x] = pair[2 * x];
        b[x] = pair[2 * x + 1];
      } else {
        pair[2 * x] = a[x];
        pair[2 * x + 1] = b[x];
      }
    }
  }
}

int copy_picture(const Side& to, const Side& from) {
  const FormatDescription &t = to.format, &f = from.format;
  const bool luma_only =
      t.plane_count == 1 && t.pixel_group == 1 && t.model == ColourModel::Yuv && t.bits[3] == 0;
  const bool same = to.picture.width == from.picture.width && to.picture.height == from.picture.height &&
                    t.model == f.model && t.bits[0] == f.bits[0] && !cc_needs_range_remap(t, f);
  if (!same || f.plane_count == 1) return kConvertNoRoute;
  if (luma_only) {
    copy_plane(to, from, 0);
    return kConverted;
  }
  if (t.plane_count == 1 || cc_subsampling_differs(t, f)) return kConvertNoRoute;
  if (!t.interleaved && !f.interleaved) {
    for (int k = 0; k < t.plane_count; ++k) copy_plane(to, from, k);
    return kConverted;
  }
  // One of the two has its chroma samples in pairs.
  if (t.interleaved == f.interleaved || t.bits[0] > 8) return kConvertNoRoute;
  copy_plane(to, from, 0);
  t.interleaved ? copy_pairs<false>(from, to) : copy_pairs<true>(to, from);
  return kConverted;
}

int convert(PictureDescriptor& destination, PictureDescriptor& source, const ConvertOptions& options) {
  cc_resolve_colour_description(source);
  cc_resolve_colour_description(destination);
  Side from{source, {}}, to{destination, {}};
  if (cc_describe_format(from.format, source.format, 1, source.flags & kFullRange) != kConverted ||
      cc_describe_format(to.format, destination.format, 2, destination.flags & kFullRange) != kConverted)
    return kConvertBadArgument;
  const bool from_progressive = source.flags & kProgressive,
             to_progressive = destination.flags & kProgressive;
  if (from_progressive && !to_progressive) return kConvertBadArgument;
  if (!is_sound(from) || !is_sound(to)) return kConvertBadArgument;
  if (options.deinterlace != DeinterlaceMethod::Off && !from_progressive && to_progressive)
    return kConvertNoRoute;
  return copy_picture(to, from);
}

}  // namespace

ConverterContext* cc_create(HostResourceCallback get_rc) {
  const CExtAllacator allocator = host_allocator(get_rc);
  void* block = aligned_alloc64(sizeof(ConverterContext), allocator.alloc);
  return block ? new (block) ConverterContext{allocator} : nullptr;
}

void cc_destroy(ConverterContext* context) {
  if (context) aligned_free64(context, context->allocator.free);
}

int cc_convert(ConverterContext* context, PictureDescriptor& destination, PictureDescriptor& source,
               const ConvertOptions& options) {
  if (!context) return kConvertBadArgument;
  return context->last_error = convert(destination, source, options);
}

int preview_convert(const PreviewRequest& request, PreviewFrame& frame) {
  if (!request.converter) return 1;
  const bool deep = !request.picture8;
  const u8* picture = deep ? reinterpret_cast<const u8*>(request.picture16) : request.picture8;
  const int chroma = std::clamp(request.chroma_format, 1, 3) - 1;
  constexpr u32 kCodes[3][3] = {{fourcc("I420"), fourcc("I422"), fourcc("I444")},
                                {fourcc("X009"), fourcc("X209"), fourcc("X409")},
                                {fourcc("X010"), fourcc("X210"), fourcc("X410")}};
  const u32 code = kCodes[deep ? std::clamp(request.bit_depth - 8, 1, 2) : 0][chroma];
  PlaneLayout layout;
  if (describe_frame_planes(code, request.width, request.height, 0, layout) != 0) return 1;

  PictureInputOffsets input{
      static_cast<u32>(request.width), static_cast<u32>(request.height), code, 3, {}, {}};
  std::copy(std::begin(layout.stride), std::end(layout.stride), input.stride);
  std::copy(std::begin(layout.offset), std::end(layout.offset), input.offset);
  PictureDescriptor from, to;
  if (cc_init_picture_at(from, const_cast<u8*>(picture), input) != kConverted) return 1;
  const PictureInput target{frame.width,
                            frame.height,
                            frame.fourcc,
                            {frame.plane[0], frame.plane[1], frame.plane[2]},
                            {frame.stride[0], frame.stride[1], frame.stride[2]}};
  if (cc_init_picture(to, target) != kConverted) return 1;

  const u32 f = frame.fourcc;
  const bool follows_request =
      find_fourcc(f)->model == ColourModel::Rgb || f == fourcc("YuYv") || f == fourcc("UyVy");
  const u32 progressive = request.progressive ? u32{kProgressive} : 0u;
  from.flags = progressive | (to.flags & kFullRange);  // as the frame's format has it
  to.flags = progressive | (!follows_request || request.full_range ? u32{kFullRange} : 0u);
  return cc_convert(static_cast<ConverterContext*>(request.converter), to, from, {});
}

}  // namespace h264
