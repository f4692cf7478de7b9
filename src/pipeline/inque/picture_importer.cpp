/*
 * Converts a host frame into the planes of a queue picture. Import describes the host's memory and
 * the queue's, sets the range and progressive flags on both, and has the converter write straight
 * into the queue's planes; deep results are then clamped in place. Init must come first, since it
 * stores the configuration and creates the converter's context. The configuration is read again
 * for each picture, so changed range, deinterlacing or colour fields apply from the next Import.
 */
#include "pipeline/inque/picture_importer.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "convert/format_description.h"

namespace h264 {
namespace {

constexpr int kNotConverted = -1;

constexpr format::ByDepth kQueueFormats[4] = {format::luma_only, format::yuv420, format::yuv422,
                                              format::yuv444};

// Codes of H.264 and the converter's; the others are 0.
struct CodePair {
  u8 h264, converter;
};
constexpr CodePair kPrimaries[] = {{4, 1}, {5, 2}, {6, 3}, {7, 3}, {9, 5}, {11, 6}, {12, 7}, {22, 8}};
constexpr CodePair kTransfer[] = {{4, 1},  {5, 2},  {7, 3},  {8, 4}, {14, 5},
                                  {15, 5}, {16, 7}, {17, 8}, {18, 9}};
constexpr CodePair kMatrix[] = {{4, 6}, {5, 1}, {6, 1}, {7, 2}, {9, 4}, {10, 5}};

// A code that the table lacks gives 0. That includes 2, which fill_conversion stores for
// unspecified colours.
template <size_t N>
u32 converter_code(const CodePair (&table)[N], i32 code) {
  for (const CodePair& pair : table)
    if (pair.h264 == code) return pair.converter;
  return 0;
}

bool is_full_range(u32 code) {
  constexpr u32 kCodes[] = {fourcc("BGRA"), fourcc("ARGB"), fourcc("BGR3"), fourcc("BGR4"), fourcc("R555"),
                            fourcc("R565"), fourcc("B32F"), fourcc("YuYv"), fourcc("UyVy")};
  return std::find(std::begin(kCodes), std::end(kCodes), code) != std::end(kCodes);
}

DeinterlaceMethod deinterlace_method(i32 setting) {
  using enum DeinterlaceMethod;
  constexpr DeinterlaceMethod kMethods[4] = {Off, TopField, BottomField, Blend};
  return setting >= 1 && setting <= 3 ? kMethods[setting] : Off;
}

// The converter copies deep samples as they come. One above the depth's maximum would reach tables and
// predictions that have no room for it.
void limit_samples(const PictureDescriptor& picture) {
  FormatDescription d;
  cc_describe_format(d, picture.format, 0, true);
  d.set_size(picture.width, picture.height);
  const u16 maximum = static_cast<u16>(d.maximum[0]);
  for (int k = 0; k < d.plane_count; ++k)
    for (int y = 0; y < d.rows(k); ++y) {
      const std::span row(reinterpret_cast<u16*>(picture.plane[k] + i64{y} * picture.stride[k]),
                          d.columns(k));
      // The OR of a row is never below its largest sample, so one comparison can pass the whole
      // row. With a maximum of 1023, samples 600 and 500 give 1020 and the row stays as it is; a
      // sample of 1024 sets a higher bit and the row is clamped.
      u16 all_bits = 0;
      for (const u16 sample : row) all_bits |= sample;
      if (all_bits <= maximum) continue;
      for (u16& sample : row) sample = std::min(sample, maximum);
    }
}

}  // namespace

int PictureImporter::Init(const SourceQueueConfig& config, SharedThreadPool* pool,
                          const PrinterTable& printers) {
  config_ = &config;
  // A repeated Init keeps the context that the first one made.
  if (!context_) context_ = cc_create(printers.get_rc);
  options_.slice_count = config.num_threads;
  options_.pool = pool;
  return context_ ? 0 : 2;
}

int PictureImporter::DescribeHostPicture(PictureDescriptor& host, const FrameDescriptor& frame) const {
  PlaneLayout layout;
  // Called for both kinds of frame, so that a format it can't describe is refused early; the
  // layout itself serves only frames whose planes lie in one buffer.
  if (describe_frame_planes(frame.fourcc, frame.width, frame.height, frame.stride[0], layout) != 0)
    return kFrameNotDescribed;
  const PictureInput input{static_cast<u32>(frame.width),
                           static_cast<u32>(frame.height),
                           frame.fourcc,
                           {frame.plane[0], frame.plane[1], frame.plane[2]},
                           {frame.stride[0], frame.stride[1], frame.stride[2]}};
  const int result =
      frame.single_buffer ? cc_init_picture_at(host, frame.plane[0], layout) : cc_init_picture(host, input);
  return result == kConverted ? 0 : kFrameNotDescribed;
}

void PictureImporter::DescribeQueuePicture(PictureDescriptor& queue, const SourcePicture& picture) const {
  const SourceQueueConfig& c = *config_;
  queue.format = kQueueFormats[std::clamp(c.chroma_format, 0, 3)](c.bit_depth);
  // Odd sizes lose their last column or line: 1081 lines become 1080.
  queue.width = c.luma.width & ~1;
  queue.height = c.luma.height & ~1;
  // The converter's planes are Y, Cr, Cb.
  constexpr int kOrder[3] = {0, 2, 1};
  for (int i = 0; i < 3; ++i) {
    queue.plane[i] = static_cast<u8*>(picture.planes.origin[kOrder[i]]);
    // The geometry counts samples and the descriptor bytes, so strides double for deep pictures.
    queue.stride[i] = (i == 0 ? c.luma.stride : c.chroma.stride) << (c.deep() ? 1 : 0);
  }
  queue.primaries = converter_code(kPrimaries, c.colour_table_index[0]);
  queue.transfer = converter_code(kTransfer, c.colour_table_index[1]);
  queue.matrix = converter_code(kMatrix, c.colour_table_index[2]);
  std::fill(std::begin(queue.sample_position), std::end(queue.sample_position), 0.5f);
}

int PictureImporter::Import(SourcePicture& picture, const FrameDescriptor& frame) {
  PictureDescriptor host, queue;
  if (const int result = DescribeHostPicture(host, frame)) return result;
  DescribeQueuePicture(queue, picture);
  // The two sides can differ in range, but not in these three codes.
  host.primaries = queue.primaries;
  host.transfer = queue.transfer;
  host.matrix = queue.matrix;

  const i32 range =
      config_->pixel_range_conversion;  // 1 full to video, 2 video to full, 3 both video, 4 both full
  // With a setting outside 1 to 4 the queue gets video range and the host's range follows its
  // fourcc, so BGRA goes from full to video.
  const bool known = range >= 1 && range <= 4;
  host.set_flag(kFullRange, known ? range == 1 || range == 4 : is_full_range(frame.fourcc));
  queue.set_flag(kFullRange, known && (range == 2 || range == 4));

  options_.deinterlace = deinterlace_method(config_->deinterlace_mode);
  const bool progressive = !config_->field_coding;
  host.set_flag(kProgressive, progressive);
  // With field coding the host picture counts as interlaced, and the queue's does too unless a
  // deinterlacing method is on.
  queue.set_flag(kProgressive, progressive || options_.deinterlace != DeinterlaceMethod::Off);
  if (cc_convert(context_, queue, host, options_) != kConverted) return kNotConverted;
  const bool has_spare_bits = host.format != format::kV210 && host.format != format::kY210;
  // Has to follow the conversion, because it clamps the queue's samples and leaves the host's
  // memory alone. It reads 16-bit samples, hence the test for deep().
  if (config_->deep() && has_spare_bits) limit_samples(queue);
  return 0;
}

}  // namespace h264
