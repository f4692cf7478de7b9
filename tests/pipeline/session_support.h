// A whole coding session without input queue, rate control and output: frames from a list, coded with a
// constant quantiser through the queue, the picture buffer and the slice jobs, into a stream that an
// independent decoder can check.
#pragma once

#include <string>
#include <vector>

#include "runtime/types.h"
#include "settings/enc_settings.h"

namespace h264 {

struct SessionCase {
  const char* name = "";
  const char* types =
      "IPPP";  // I (an IDR picture), K (another key frame), P, R (a reference B) and B, in coding order
  void (*tune)(EncSettings&) = nullptr;
  int width = 96, height = 96;
  int qp = 30;
  int threads = 1;
  bool fade = false;     // pictures grow darker and ask for weights
  bool vary_qp = false;  // from macroblock to macroblock
};

struct SessionResult {
  std::vector<u8> stream;
  std::vector<u8> reconstruction;  // in display order, cropped
  std::string error;
  int weighted_pictures = 0;
};

SessionResult run_session(const SessionCase& c);

}  // namespace h264
