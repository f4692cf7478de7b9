// A host that draws small pictures and an encoder that notes what the input queue gives it.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "pipeline/inque/src_queue.h"
#include "pipeline/pipeline_support.h"
#include "runtime/thread_pool.h"

namespace h264 {

inline constexpr int kClipWidth = 64, kClipHeight = 64;

// A value between 0 and 255 for a sample of a frame.
using Scene = std::function<int(int frame, int x, int y)>;
Scene moving_texture(int seed = 0);

struct InputRun {
  TestCoding coding{kClipWidth, kClipHeight};
  PrinterTable printers = host_printers(nullptr, CExtAllacator());
  src_queue_c queue{CExtAllacator()};
  Scene scene = moving_texture();
  int threads = 1;
  std::string order;    // "I0 P3 B1 ...": I an IDR picture, K another key frame, R a reference B frame
  std::string details;  // all that coding learns of each frame

  InputRun();
  void Init(int pictures_in_flight = 1);
  // The picture of the clip with this number.
  int Put(int frame, const std::function<void(FrameDescriptor&)>& edit = nullptr);
  // Starts the encoder: it keeps `in_flight` frames before it gives the oldest back, and works on each.
  void StartEncoder(int in_flight = 1, std::function<void(SourceFrameData&)> work = nullptr);
  void StopEncoder();
  // Puts the frames in, drains the queue and stops.
  void Run(int frames, int in_flight = 1);

 private:
  void Encode(int in_flight, const std::function<void(SourceFrameData&)>& work);
  void Note(const SourceFrameData& frame, const std::vector<LookaheadEntry>& following);

  std::vector<u8> picture_;
  std::unique_ptr<SharedThreadPool> pool_;
  std::thread encoder_;
  std::atomic<bool> stop_{false};
};

}  // namespace h264
