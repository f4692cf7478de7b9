// The configuration module of the encoder: composes the block that describes the settings in the stream. The
// library finds it in its own folder.
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include "h264outvideo/h264outvideo.h"

namespace {

constexpr uint32_t kParameterSetId = 0x2010;
constexpr int kBlockSize = 4096;

// The identifier of the text behind it, for those who look for it in user data.
constexpr uint8_t kUuid[16] = {0x6b, 0x1f, 0x0e, 0x52, 0x4c, 0x0d, 0x4b, 0x3a,
                               0x9d, 0x27, 0x5e, 0xc1, 0x70, 0x88, 0x32, 0xa4};

int describe_settings(const OutVideoSettings* s, uint8_t* block, int32_t* size) {
  if (!s || !block || !size) return 1;
  std::memcpy(block, kUuid, sizeof kUuid);
  char* text = reinterpret_cast<char*>(block) + sizeof kUuid;
  char rate[32] = {};  // not by printf: the host's locale may have a decimal comma
  std::to_chars(rate, rate + sizeof rate - 1, double(s->frame_rate), std::chars_format::general, 6);
  const int length =
      std::snprintf(text, kBlockSize - sizeof kUuid,
                    "profile=%d level=%d size=%dx%d rate=%s interlace=%d idr=%d reorder=%d refs=%d range=%d "
                    "mode=%d bitrate=%d "
                    "max=%d buffer=%d qp=%d,%d,%d entropy=%d",
                    s->profile_id, s->level_id, s->def_horizontal_size, s->def_vertical_size, rate,
                    s->interlace_mode, s->idr_interval, s->reordering_delay, s->num_reference_frames,
                    s->search_range, s->bit_rate_mode, s->bit_rate, s->max_bit_rate, s->bit_rate_buffer_size,
                    s->quant_pI, s->quant_pP, s->quant_pB, s->entropy_coding_mode);
  *size = static_cast<int32_t>(sizeof kUuid) + length;
  return 0;
}

}  // namespace

extern "C" __attribute__((visibility("default"))) void* AVCConfigGetAPIExt(uint32_t id) {
  return id == kParameterSetId ? reinterpret_cast<void*>(&describe_settings) : nullptr;
}
