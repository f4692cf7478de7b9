#include "runtime/wavefront.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <numeric>
#include <vector>

#include "runtime/linger.h"
#include "runtime/side_by_side.h"

// In place of the C library's, as faketime has it.
static bool g_clock_stands = false;
extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept {
  if (!g_clock_stands) return static_cast<int>(syscall(SYS_clock_gettime, clock, now));
  *now = {1000000, 0};
  return 0;
}

namespace h264 {
namespace {

const CExtAllacator heap;

TEST(Linger, EndsWhileTheClockStands) {
  g_clock_stands = true;
  int looks = 0;
  EXPECT_FALSE(linger_until(std::chrono::microseconds(100), [&] { return ++looks == 1000000; }));
  g_clock_stands = false;
}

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

  void run(Wavefront& wavefront, SharedThreadPool* pool, int participants, int grain = 2) {
    // As the encoder keeps its contexts: a row's place is used again, and its pieces must come in order.
    struct OpenRow {
      int row = -1, next = 0;
    };
    std::vector<OpenRow> open(Wavefront::open_rows(participants));
    wavefront.run({first, count, width, grain}, pool, participants, [&](const Wavefront::Piece& piece) {
      OpenRow& state = open[piece.row % open.size()];
      if (piece.opens_row) state = {piece.row, piece.row ? 0 : first % width};
      EXPECT_EQ(state.row, piece.row);
      EXPECT_EQ(state.next, piece.first);
      state.next = piece.end;
      for (int x = piece.first; x < piece.end; ++x) visit((first / width + piece.row) * width + x);
    });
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
        picture.run(wavefront, &pool, threads, 1 + repeat % 9);
        ASSERT_EQ(picture.cells, expected) << threads << " threads, width " << s.width;
      }
    }
  }
  Picture alone(40, 57, 300);
  alone.run(wavefront, nullptr, 4);
  EXPECT_EQ(alone.cells, Picture::expected(40, 57, 300));
}

// One macroblock lasts until the rows below have gone as far as they can, more of them than there are
// threads.
TEST(Wavefronts, GoOnBelowASlowMacroblock) {
  SharedThreadPool pool(heap, 1, 1);
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(8, heap));
  Event reached(Event::ManualReset);
  wavefront.run({.count = 8 * 40, .width = 40}, &pool, 2, [&](const Wavefront::Piece& piece) {
    if (piece.row == 5) reached.set();
    if (piece.row == 0 && piece.first == 30) {
      EXPECT_TRUE(reached.wait(20000));
    }
  });
}

// A slice that ends early in its last row could be done there while the rows above still wait for a thread.
TEST(Wavefronts, FinishTheirRowsInOrder) {
  SharedThreadPool pool(heap, 1, 1);
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(3, heap));
  Event last_done(Event::ManualReset);
  wavefront.run({.count = 2 * 40 + 3, .width = 40}, &pool, 2, [&](const Wavefront::Piece& piece) {
    if (piece.row == 2 && piece.end == 3) last_done.set();
    if (piece.row == 0 && piece.first == 30) {
      EXPECT_FALSE(last_done.wait(100));
    }
  });
}

// Position 1 of the top row lasts until the row below has done its position 0.
TEST(Wavefronts, WithoutReachGoOnRightBelow) {
  SharedThreadPool pool(heap, 1, 1);
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(2, heap));
  Event reached(Event::ManualReset);
  std::vector<int> cells(2 * 9);
  wavefront.run({.count = 2 * 9, .width = 9, .reach = 0}, &pool, 2, [&](const Wavefront::Piece& piece) {
    if (piece.row == 1) reached.set();
    if (piece.row == 0 && piece.first == 1) {
      EXPECT_TRUE(reached.wait(20000));
    }
    cells[9 * piece.row + piece.first] = 1 + (piece.row ? cells[piece.first] : 0);
  });
  EXPECT_EQ(std::count(cells.begin(), cells.end(), 2), 9);
}

// The follower is stuck in the first row until the run has finished all: it holds nobody up, and leaves the
// rest to its owner. Then one that keeps up, with plain integers for the thread sanitizer.
TEST(RowFollowers, TakeFinishedRowsInOrderAndNeverHoldTheRunUp) {
  constexpr int kWidth = 20, kRows = 30;
  SharedThreadPool pool(heap, 3, 1);
  Wavefront wavefront;
  ASSERT_TRUE(wavefront.init(kRows, heap));
  RowFollower follower;
  for (const bool stuck : {true, false}) {
    std::vector<int> done(kRows), followed;
    const auto step = [&](int row) {
      EXPECT_EQ(done[row], kWidth);
      followed.push_back(row);
      EXPECT_TRUE(!stuck || linger_until(std::chrono::seconds(20), [&] { return wavefront.is_finished(); }));
    };
    Event begun(Event::ManualReset);
    follower.reset();
    wavefront.run(
        {.count = kWidth * kRows, .width = kWidth}, &pool, 4,
        [&](const Wavefront::Piece& piece) {
          if (piece.row == kRows - 1) begun.wait();
          ++done[piece.row];
        },
        [&] {
          follower.catch_up(wavefront, [&](int row) {
            begun.set();
            step(row);
          });
        });
    std::vector<int> expected(stuck ? 1 : follower.next_row());
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(followed, expected);
  }
}

TEST(SideBySide, RunsEveryJobOnce) {
  for (int workers : {-2, 1, 7}) {
    SharedThreadPool pool(heap, workers, 1);
    for (int count : {0, 1, 5, 300}) {
      std::vector<int> runs(count);
      run_side_by_side(count, &pool, 4, [&](int job) { ++runs[job]; });
      EXPECT_EQ(runs, std::vector<int>(count, 1));
    }
  }
}

// A single worker whose ring is full: helpers run inline, and those that never start are not waited for.
TEST(Wavefronts, EndWhileThePoolIsStuck) {
  Event entered(Event::ManualReset), open(Event::ManualReset);
  std::pair<Event*, Event*> gate{&entered, &open};
  SharedThreadPool pool(heap, 1, 1);  // its worker ends before the gate goes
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
