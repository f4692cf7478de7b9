// The referee: an independent decoder says what a stream shows, and any difference from the encoder's own
// reconstruction is a bug.
//
//   EXPECT_EQ(referee::check(stream, reconstruction), "");
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace referee {

using Bytes = std::vector<uint8_t>;

// Frames in display order, cropped as the stream says; the fields of an interlaced frame are woven together.
// Each frame is its planes Y, Cb, Cr without padding; samples above 8 bits take two bytes, low one first.
struct Video {
  std::string error;  // empty, or what kept the decoder from showing the whole stream without a complaint
  int width = 0;
  int height = 0;
  int depth = 8;
  int chroma_rows = 0;  // height / 2 for 4:2:0, height for 4:2:2
  int frames = 0;
  Bytes samples;

  size_t frame_size() const {
    return size_t{depth > 8 ? 2u : 1u} * (width * height + 2 * ((width + 1) / 2) * chroma_rows);
  }
};

Video decode(const Bytes& stream);
// Without the decoder's vector code, which gets some legal weights wrong, above all with deep samples.
Video decode_plainly(const Bytes& stream);
Video decode_file(const std::string& path);

// Empty when the frames are the same, else frame, plane and macroblock of the first difference.
std::string difference(const Video& decoded, const Bytes& reconstruction);

// Decodes and compares: empty, or what is wrong.
std::string check(const Bytes& stream, const Bytes& reconstruction);

// Adds a plane to a reconstruction. The stride counts samples.
template <class Pel>
void append_plane(Bytes& video, const Pel* plane, ptrdiff_t stride, int width, int height) {
  for (int y = 0; y < height; ++y, plane += stride) {
    const auto* row = reinterpret_cast<const uint8_t*>(plane);
    video.insert(video.end(), row, row + width * sizeof(Pel));
  }
}

// Raw pictures as the decoder unpacks them into its pixel format `planar`; empty when it fails. `input` tells
// it what they are: "-f rawvideo -pixel_format yuyv422 -video_size 48x4".
Bytes unpack(const Bytes& pictures, const std::string& input, const std::string& planar);

// What the stream says about itself, by the names that ffprobe gives: "profile" ("High"), "level" ("40"),
// "width", "height", "pix_fmt", "field_order" ("progressive", "tt", "bb"), ... Empty when it can't be read.
std::map<std::string, std::string> probe(const Bytes& stream);

// Which field of each frame is shown first, in display order: "tbtb...".
std::string first_fields(const Bytes& stream);

}  // namespace referee
