// Host pictures into the planes of a 1920x1080 stream, in 1 and in 8 slices. `copies` is the time over that
// of copying the stream's picture row by row on one thread, the best of each in one run.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <random>
#include <vector>

#include "pipeline/inque/picture_importer.h"
#include "runtime/thread_pool.h"

namespace h264 {
namespace {

constexpr int kWidth = 1920, kHeight = 1080, kStride = kWidth + 128;  // samples

struct Case {
  u32 fourcc;
  int scale;  // of the host's picture
  int chroma_format, bit_depth;
};

double seconds_of(auto&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

SourceQueueConfig make_config(const Case& c, int slices) {
  SourceQueueConfig config;
  config.luma.width = kWidth;
  config.luma.height = kHeight;
  config.luma.stride = kStride;
  config.chroma.stride = kStride / 2;
  config.chroma_format = c.chroma_format;
  config.bit_depth = c.bit_depth;
  config.num_threads = slices;
  return config;
}

// Sets `frame` to a picture of noise in the buffer that is returned.
std::vector<u8> make_host_picture(const Case& c, FrameDescriptor& frame) {
  PlaneLayout layout;
  describe_frame_planes(c.fourcc, kWidth * c.scale, kHeight * c.scale, 0, layout);
  std::vector<u8> bytes(layout.size);
  std::ranges::generate(bytes, std::minstd_rand());
  frame.fourcc = c.fourcc;
  frame.width = layout.width;
  frame.height = layout.height;
  frame.single_buffer = true;
  frame.plane[0] = bytes.data();
  frame.stride[0] = layout.stride[0];
  return bytes;
}

void Import(benchmark::State& state, Case c) {
  const int slices = static_cast<int>(state.range(0));
  const SourceQueueConfig config = make_config(c, slices);
  SharedThreadPool pool(CExtAllacator(), slices, slices);
  PictureImporter importer;
  importer.Init(config, &pool, host_printers(nullptr, CExtAllacator()));
  FrameDescriptor frame;
  const std::vector<u8> host = make_host_picture(c, frame);

  // Counted in rows of luma, both chroma planes have as many in 4:2:2 and half as many in 4:2:0.
  const size_t sample = config.deep() ? 2 : 1, stride = kStride * sample;
  const size_t chroma_rows = kHeight * c.chroma_format / 2, rows = kHeight + chroma_rows;
  std::vector<u8> planes(stride * rows), other(stride * rows);
  SourcePicture picture;
  for (int k = 0; k < 3; ++k)
    picture.planes.origin[k] = &planes[k ? stride * (kHeight + (k - 1) * chroma_rows / 2) : 0];

  const auto import = [&] {
    if (importer.Import(picture, frame) != 0) state.SkipWithError("the picture was refused");
  };
  const auto copy = [&] {
    for (size_t y = 0; y < rows; ++y) std::memcpy(&planes[y * stride], &other[y * stride], kWidth * sample);
    benchmark::ClobberMemory();
  };
  double best_import = 1, best_copy = 1;
  for (int i = 0; i < 100; ++i) best_copy = std::min(best_copy, seconds_of(copy));
  for (auto _ : state) best_import = std::min(best_import, seconds_of(import));
  state.counters["best_ms"] = 1000 * best_import;
  state.counters["copies"] = best_import / best_copy;
}

void in_slices(benchmark::internal::Benchmark* b) {
  b->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(Import, I420, Case{fourcc("I420"), 1, 1, 8})->Apply(in_slices);
BENCHMARK_CAPTURE(Import, NV12, Case{fourcc("NV12"), 1, 1, 8})->Apply(in_slices);
BENCHMARK_CAPTURE(Import, YUY2, Case{fourcc("YUY2"), 1, 1, 8})->Apply(in_slices);
BENCHMARK_CAPTURE(Import, v210_as_422_10, Case{fourcc("v210"), 1, 2, 10})->Apply(in_slices);
BENCHMARK_CAPTURE(Import, BGRA, Case{fourcc("BGRA"), 1, 1, 8})->Apply(in_slices);
BENCHMARK_CAPTURE(Import, I420_2160p, Case{fourcc("I420"), 2, 1, 8})->Apply(in_slices);

}  // namespace
}  // namespace h264
