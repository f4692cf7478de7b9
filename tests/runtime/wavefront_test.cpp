#include "runtime/wavefront.h"

#include <gtest/gtest.h>

#include <vector>

namespace h264 {
namespace {

const CExtAllacator heap;

// Every position takes its value from the four neighbours that a macroblock may use. The cells are plain
// integers: a row that runs ahead is also a data race, which the thread sanitizer sees.
struct Picture {
  int width, first, count;
  std::vector<int> cells;

  Picture(int w, int f, int n) : width(w), first(f), count(n), cells(f + n, 0) {}

  void visit(int address) {
    const int x = address % width;
    const auto value = [&](int neighbour) { return neighbour >= first ? cells[neighbour] : 1; };
    int sum = x;
    if (x > 0) sum += value(address - 1);
    if (address >= width) {
      sum += 3 * value(address - width);
      if (x > 0) sum += 5 * value(address - width - 1);
      if (x + 1 < width) sum += 7 * value(address - width + 1);
    }
    cells[address] = sum % 1000003;
  }

  void run(Wavefront& wavefront, SharedThreadPool* pool, int participants) {
    std::vector<int> rows_of(participants, 0);
    wavefront.start(first, count, width);
    wavefront.run(pool, participants, [&](const Wavefront::Row& row) {
      ++rows_of[row.participant];
      const int base = (first / width + row.index) * width;
      for (int x = row.first; x < row.end; ++x) {
        wavefront.wait_for_row_above(row.index, x);
        visit(base + x);
        wavefront.publish_row_progress(row.index, x);
      }
    });
    int total = 0;
    for (int rows : rows_of) total += rows;
    EXPECT_EQ(total, wavefront.rows());
  }

  static std::vector<int> expected(int w, int f, int n) {
    Picture picture(w, f, n);
    for (int address = f; address < f + n; ++address) picture.visit(address);
    return picture.cells;
  }
};

struct Shape {
  int width, first, count;
};
constexpr Shape kShapes[] = {{1, 0, 9},   {2, 0, 20},  {40, 0, 40 * 23}, {40, 57, 300},
                             {40, 39, 2}, {40, 45, 3}, {7, 6, 50},       {300, 0, 900}};

TEST(Wavefronts, KeepTheOrderOnAnyNumberOfThreads) {
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(64, heap));
  for (int threads = 1; threads <= 16; threads = threads < 4 ? threads + 1 : threads * 2) {
    SharedThreadPool pool(heap, threads == 1 ? -2 : threads - 1, 1);
    for (const Shape& s : kShapes) {
      const std::vector<int> expected = Picture::expected(s.width, s.first, s.count);
      for (int repeat = 0; repeat < 20; ++repeat) {
        Picture picture(s.width, s.first, s.count);
        picture.run(wavefront, &pool, threads);
        ASSERT_EQ(picture.cells, expected) << threads << " threads, width " << s.width;
      }
    }
  }
  Picture alone(40, 57, 300);
  alone.run(wavefront, nullptr, 4);
  EXPECT_EQ(alone.cells, Picture::expected(40, 57, 300));
}

// A single worker whose ring is full: helpers run inline, and those that never start are not waited for.
TEST(Wavefronts, EndWhileThePoolIsStuck) {
  SharedThreadPool pool(heap, 1, 1);
  Event entered(Event::ManualReset), open(Event::ManualReset);
  std::pair<Event*, Event*> gate{&entered, &open};
  pool.Submit({[](void* argument) {
                 auto& [in, out] = *static_cast<std::pair<Event*, Event*>*>(argument);
                 in->set();
                 out->wait();
                 return 0;
               },
               &gate});
  entered.wait();
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(64, heap));
  const std::vector<int> expected = Picture::expected(40, 57, 300);
  for (int queued : {0, 511, 1}) {
    for (int i = 0; i < queued; ++i) pool.Submit({[](void*) { return 0; }});
    Picture picture(40, 57, 300);
    picture.run(wavefront, &pool, 4);
    EXPECT_EQ(picture.cells, expected);
  }
  open.set();
}

// Slices of several pictures at once, each a pool task that drives a wavefront on the same pool.
TEST(Wavefronts, RunInsidePoolTasks) {
  for (int workers : {1, 3, 8}) {
    SharedThreadPool pool(heap, workers, 1);
    struct Slice {
      SharedThreadPool* pool;
      Wavefront wavefront;
      Picture picture{40, 57, 300};
    };
    std::vector<std::unique_ptr<Slice>> slices;
    ForkJoin group(pool, 12, heap);
    for (int i = 0; i < 12; ++i) {
      slices.push_back(std::make_unique<Slice>());
      slices[i]->pool = &pool;
      ASSERT_TRUE(slices[i]->wavefront.init(16, heap));
    }
    const auto code = [](void* argument) {
      Slice& slice = *static_cast<Slice*>(argument);
      for (int i = 0; i < 20; ++i) slice.picture.run(slice.wavefront, slice.pool, 4);
      return 0;
    };
    for (auto& slice : slices) ASSERT_TRUE(group.Fork(code, slice.get()));
    group.Join();
    const std::vector<int> expected = Picture::expected(40, 57, 300);
    for (auto& slice : slices) EXPECT_EQ(slice->picture.cells, expected);
  }
}

}  // namespace
}  // namespace h264
