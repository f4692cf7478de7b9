// A small encoder round the macroblock analysis: short streams whose pictures an independent decoder must
// reconstruct to the sample. Deblocking is off.
#pragma once

#include <string>
#include <vector>

#include "analysis/analysis.h"

namespace h264 {

struct StreamCase {
  const char* name = "";
  const char* types = "IPP";  // I, P, R (B kept for reference) and B, in coding order
  int mb_width = 5, mb_height = 4;
  bool fields = false, mbaff = false;
  bool cabac = true;
  int profile = 100;
  int chroma_format = 1;
  int slices = 1;
  int qp = 28;
  int qp_spread = 0;  // macroblocks differ by up to this much
  bool weights = false;
  bool scaling_lists = false;  // the default ones of the standard
  bool noise = false;          // sources without any structure
  bool emergency = false;      // P and B pictures are skipped as a whole
  int refresh = 0;             // percentage of macroblocks that must be intra
  bool used_records = false;   // macroblock records hold what another picture left there
  u32 needs = 0;               // MbFlags that the stream must hold
  void (*tune)(EncSettings&) = nullptr;
};

struct StreamResult {
  std::string error;  // empty when the decoder shows what the encoder reconstructed
  double psnr = 0;    // luma, of the whole stream
  size_t bytes = 0;
  u32 kinds = 0;  // MbFlags that occurred
};

template <class Pel>
StreamResult code_and_check(const StreamCase& c, u32 seed);

}  // namespace h264
