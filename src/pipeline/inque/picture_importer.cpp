#include "pipeline/inque/picture_importer.h"

#include <algorithm>
#include <iterator>

namespace h264 {
namespace {

constexpr int kNotDescribed = -5;

// The converter's formats by chroma format and depth, from 8 bits on. Luma only: "GRAY" and its deep
// relatives.
constexpr PixelFormat kQueueFormats[4][3] = {{79, 92, 81}, {28, 32, 33}, {20, 21, 22}, {14, 15, 16}};

// Codes of H.264 and the converter's; the others are 0.
struct CodePair {
  u8 h264, converter;
};
constexpr CodePair kPrimaries[] = {{4, 1}, {5, 2}, {6, 3}, {7, 3}, {9, 5}, {11, 6}, {12, 7}, {22, 8}};
constexpr CodePair kTransfer[] = {{4, 1},  {5, 2},  {7, 3},  {8, 4}, {14, 5},
                                  {15, 5}, {16, 7}, {17, 8}, {18, 9}};
constexpr CodePair kMatrix[] = {{4, 6}, {5, 1}, {6, 1}, {7, 2}, {9, 4}, {10, 5}};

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

void set_flag(PictureDescriptor& picture, u32 flag, bool on) {
  picture.flags = on ? picture.flags | flag : picture.flags & ~flag;
}

}  // namespace

int PictureImporter::Init(const SourceQueueConfig& config, const PrinterTable& printers) {
  config_ = &config;
  if (!context_) context_ = cc_create(printers.get_rc);
  using enum DeinterlaceMethod;
  constexpr DeinterlaceMethod kMethods[4] = {Off, TopField, BottomField, Blend};  // by setting
  options_ = {};
  options_.deinterlace =
      config.deinterlace_mode >= 1 && config.deinterlace_mode <= 3 ? kMethods[config.deinterlace_mode] : Off;
  return context_ ? 0 : 2;
}

int PictureImporter::DescribeHostPicture(PictureDescriptor& host, const FrameDescriptor& frame) const {
  PlaneLayout layout;
  if (describe_frame_planes(frame.fourcc, frame.width, frame.height, frame.stride[0], layout) != 0)
    return kNotDescribed;
  const u32 width = frame.width, height = frame.height;
  int result;
  if (frame.single_buffer) {
    PictureInputOffsets input{width, height, frame.fourcc, layout.plane_count, {}, {}};
    std::copy(std::begin(layout.stride), std::end(layout.stride), input.stride);
    std::copy(std::begin(layout.offset), std::end(layout.offset), input.offset);
    result = cc_init_picture_at(host, frame.plane[0], input);
  } else {
    const PictureInput input{width,
                             height,
                             frame.fourcc,
                             {frame.plane[0], frame.plane[1], frame.plane[2]},
                             {frame.stride[0], frame.stride[1], frame.stride[2]}};
    result = cc_init_picture(host, input);
  }
  return result == kConverted ? 0 : kNotDescribed;
}

void PictureImporter::DescribeQueuePicture(PictureDescriptor& queue, const SourcePicture& picture) const {
  const SourceQueueConfig& c = *config_;
  queue.format = kQueueFormats[std::clamp(c.chroma_format, 0, 3)][std::clamp(c.bit_depth - 8, 0, 2)];
  queue.width = c.luma.width & ~1;
  queue.height = c.luma.height & ~1;
  // The converter's planes are Y, Cr, Cb.
  constexpr int kOrder[3] = {0, 2, 1};
  for (int i = 0; i < 3; ++i) {
    queue.plane[i] = static_cast<u8*>(picture.planes.origin[kOrder[i]]);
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
  host.primaries = queue.primaries;
  host.transfer = queue.transfer;
  host.matrix = queue.matrix;

  const i32 range =
      config_->pixel_range_conversion;  // 1 full to video, 2 video to full, 3 both video, 4 both full
  const bool known = range >= 1 && range <= 4;
  set_flag(host, kFullRange, known ? range == 1 || range == 4 : is_full_range(frame.fourcc));
  set_flag(queue, kFullRange, known && (range == 2 || range == 4));

  const bool progressive = !config_->field_coding;
  set_flag(host, kProgressive, progressive);
  set_flag(queue, kProgressive, progressive || options_.deinterlace != DeinterlaceMethod::Off);
  switch (cc_convert(context_, queue, host, options_)) {
    case kConverted:
      return 0;
    case kConvertNoRoute:
      return kNotDescribed;  // the host learns that its format can't be converted
    default:
      return -1;
  }
}

}  // namespace h264
