// A coding context of a small picture, derived from settings as a session derives it.
#pragma once

#include "settings/coding_context.h"
#include "settings/derive.h"

namespace h264 {

struct TestCoding {
  EncSettings settings{};
  PictureFormat format;
  StreamParams params;
  CodingContext context;

  TestCoding(int width, int height);
  TestCoding(const TestCoding&) = delete;
  void derive();  // after a change of settings or format
};

}  // namespace h264
