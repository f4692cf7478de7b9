/*
 * Converts one picture of the encoder into a preview frame of the host. Both sides are first
 * described as pictures, then the range and field flags are set, and the converter runs with
 * default options. The flags have to come after the descriptions, which reset them.
 */
#include "convert/preview.h"

#include <algorithm>

#include "convert/converter.h"
#include "h264outvideo/h264outvideo.h"

namespace h264 {
namespace {

// The request's planes follow each other without gaps: Y, Cb, Cr.
bool describe_encoder_picture(PictureDescriptor& picture, const PreviewRequest& request) {
  const bool deep = !request.picture8;
  const u8* base = deep ? reinterpret_cast<const u8*>(request.picture16) : request.picture8;
  constexpr u32 kCodes[3][3] = {{fourcc("I420"), fourcc("I422"), fourcc("I444")},
                                {fourcc("X009"), fourcc("X209"), fourcc("X409")},
                                {fourcc("X010"), fourcc("X210"), fourcc("X410")}};
  // The row follows the depth and the column the chroma format: 10 bits with chroma format 1 gives
  // X010. A 16-bit picture never uses the first row, even at a depth of 8.
  const u32 code =
      kCodes[deep ? std::clamp(request.bit_depth - 8, 1, 2) : 0][std::clamp(request.chroma_format, 1, 3) - 1];
  PlaneLayout layout;
  return describe_frame_planes(code, request.width, request.height, 0, layout) == 0 &&
         cc_init_picture_at(picture, const_cast<u8*>(base), layout) == kConverted;
}

// Other frames than these get the stream's codes as they are.
bool follows_stream_range(u32 code) {
  // The code must be a known one, as the lookup is not checked; preview_convert asks only after
  // cc_init_picture has accepted it.
  return find_fourcc(code)->model == ColourModel::Rgb || code == fourcc("YuYv") || code == fourcc("UyVy");
}

}  // namespace

int preview_convert(const PreviewRequest& request, PreviewFrame& frame) {
  const PictureInput target{frame.width,
                            frame.height,
                            frame.fourcc,
                            {frame.plane[0], frame.plane[1], frame.plane[2]},
                            {frame.stride[0], frame.stride[1], frame.stride[2]}};
  PictureDescriptor from, to;
  if (!request.converter || !describe_encoder_picture(from, request) ||
      cc_init_picture(to, target) != kConverted)
    return 1;
  // An I420 frame is described as full range, so calling the source full range too makes both
  // sides agree, whatever the stream says.
  from.set_flag(kFullRange, request.full_range || !follows_stream_range(frame.fourcc));
  from.set_flag(kProgressive, request.progressive);
  to.set_flag(kProgressive, request.progressive);
  return cc_convert(static_cast<ConverterContext*>(request.converter), to, from, {});
}

}  // namespace h264
