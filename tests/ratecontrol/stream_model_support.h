// A whole session without an encoder: frames are numbers, and a picture's size follows from its complexity
// and its quantiser. The controllers are called as the encoding loop calls them.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "ratecontrol/annex_c_checker.h"
#include "ratecontrol/rate_control.h"
#include "settings/derive.h"

namespace h264 {

struct ModelFrame {
  char type = 'P';       // I (a new group), P, B, or R for a reference B
  double detail = 1500;  // intra complexity of a macroblock
  double motion = 0.3;   // inter complexity over intra complexity
  FrameKind kind = FrameKind::Normal;
  int duration = 2;                                   // ticks
  enum { kOwn, kPrecoded, kCompressed } road = kOwn;  // others come coded, with `detail` bits a macroblock
  bool repeats = false;                               // the frame before
};

struct ModelCase {
  int width = 1280, height = 720;
  int fps = 25;
  int in_flight = 2;
  double noise = 0.15;     // of picture sizes, as a share
  double bits_factor = 1;  // all pictures larger or smaller
  std::function<void(EncSettings&)> tune;
  std::function<void(EncSettings&)> change;  // halfway, at the next group
  bool changes_often = false;                // at each group
};

struct ModelPicture {
  int type = 0, qp = 0;
  i64 bits = 0, slice_bits = 0, pad_bits = 0;
  int codings = 0;
  bool emergency = false;
};

struct ModelResult {
  std::vector<ModelPicture> pictures;  // in coding order, without those coded elsewhere
  std::vector<annex_c::AccessUnit> units;
  double bit_rate = 0;  // measured
  double filler = 0;    // its share of the stream
  int most_codings = 0;
  double codings = 0;  // mean
  std::string log;     // for failures

  std::string buffer_faults() const { return annex_c::faults(units); }
};

// Groups of `gop` frames with `b` B frames between references, a pyramid when there are three or more.
std::vector<ModelFrame> make_frames(int count, int gop, int b);

ModelResult run_model(const ModelCase& c, const std::vector<ModelFrame>& frames, SettingsLinks links = {});

}  // namespace h264
