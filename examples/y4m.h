// Clips of uncompressed pictures in the Y4M format.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "h264outvideo/h264outvideo.h"

constexpr int kMaxSize = 16384;

struct Ratio {
  int64_t over = 0, under = 0;

  bool known() const { return over > 0 && under > 0; }
  double value() const { return double(over) / under; }
};

// In lowest terms. Where one would be above `most`, the last good approximation.
Ratio shorten(Ratio ratio, int64_t most);

struct Sampling {
  const char* name;  // in a Y4M header
  int across, down;  // pixels that share their chroma; 0 without chroma
  const char* code;  // FOURCC at 8 bits
  const char* deep;  // its first half above; the depth is the second
};
constexpr Sampling k420 = {"420", 2, 2, "I420", "X0"}, k422 = {"422", 2, 1, "I422", "X2"};

// Pictures whose planes follow each other without gaps: Y, Cb, Cr.
struct Planar {
  int width = 0, height = 0;
  Sampling sampling = k420;
  int depth = 8;

  int planes() const { return sampling.across ? 3 : 1; }
  bool wide_chroma() const { return sampling.down == 1; }
  int32_t stride(int plane) const { return width / (plane ? sampling.across : 1) * (depth > 8 ? 2 : 1); }
  size_t offset(int plane) const {
    size_t bytes = 0;
    for (int i = 0; i < plane; ++i) bytes += size_t(stride(i)) * (height / (i ? sampling.down : 1));
    return bytes;
  }
  size_t frame_bytes() const { return offset(planes()); }
  uint32_t format() const;  // its FOURCC
};

struct Clip : Planar {
  std::FILE* file = nullptr;
  Ratio rate;    // frames a second
  Ratio aspect;  // of a pixel, as wide as high
  bool interlaced = false;
  bool top_field_first = true;
  bool full_range = false;
  std::string fault;  // why the clip ended too early

  void open(const std::string& name);
  bool read(std::vector<uint8_t>& samples);  // false at the end
  std::optional<uint64_t> frames_left() const;
  InputVideoFrame describe(uint8_t* samples) const;
};
