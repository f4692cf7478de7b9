/*
 * Builds up from semaphores and events through the task ring to the pool and nested fork and join.
 * Where the order matters, a worker is parked on an event, so that the state of the ring is known
 * before the next step. A task carries its function and argument, and may add an event and a tag;
 * withdrawing goes by the argument. Whatever a task points to has to outlive the pool or the group
 * that runs it.
 */
#include "runtime/thread_pool.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <vector>

namespace h264 {
namespace {

const CExtAllacator heap;

TEST(Semaphores, SaturateAndTimeOut) {
  Semaphore semaphore(0, 1);
  EXPECT_FALSE(semaphore.wait(0));
  EXPECT_FALSE(semaphore.wait(5));
  EXPECT_TRUE(semaphore.release());
  // At the maximum of 1 a release is refused and leaves the count alone, so one wait succeeds and
  // the next fails.
  EXPECT_FALSE(semaphore.release());
  EXPECT_TRUE(semaphore.wait(-5));
  EXPECT_FALSE(semaphore.wait(0));
}

TEST(Events, LetOneOrAllThrough) {
  Event one(Event::AutoReset), all(Event::ManualReset);
  one.set();
  all.set();
  EXPECT_TRUE(one.wait(0));
  EXPECT_FALSE(one.wait(1));
  EXPECT_TRUE(all.wait());
  EXPECT_TRUE(all.wait(0));
  all.reset();
  EXPECT_FALSE(all.wait(0));
}

TEST(TaskQueues, PreferTheTagAndKeepTheOrder) {
  std::array<int, 6> items{};
  TaskQueue queue(4, true, heap);
  PoolTask task;
  // Once round the ring, so that the tasks lie across its end.
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(queue.Push({}));
    ASSERT_TRUE(queue.Pop(task, 0));
  }
  const uintptr_t tags[] = {1, 2, 7, 3};
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(queue.Push({nullptr, &items[i], nullptr, tags[i]}));
  EXPECT_FALSE(queue.Push({}));

  // Gives the index of the item popped, or -1 from an empty queue.
  const auto pop = [&](uintptr_t tag) {
    return queue.Pop(task, tag) ? static_cast<int*>(task.argument) - items.data() : -1;
  };
  // Tag 7 finds item 2 in the middle. The second time nothing matches and the oldest, item 0,
  // comes out. That leaves 1 and 3; with 1 pushed again, withdrawing it from both ends leaves only
  // 3.
  EXPECT_EQ(pop(7), 2);
  EXPECT_EQ(pop(7), 0);
  ASSERT_TRUE(queue.Push({nullptr, &items[1], nullptr, 9}));
  EXPECT_EQ(queue.Withdraw(&items[1]), 2);  // at the head and at the tail
  EXPECT_EQ(pop(0), 3);
  EXPECT_EQ(pop(0), -1);
}

int count_up(void* counter) { return ++*static_cast<std::atomic<int>*>(counter); }

TEST(ThreadPool, WithoutWorkersTasksRunInline) {
  // A count of -2 asks for no workers at all, so Submit has run the task and set its event before
  // it returns.
  SharedThreadPool pool(heap, -2, 4);
  EXPECT_EQ(pool.GetThreadCount(), 0);
  std::atomic<int> runs{0};
  Event done(Event::ManualReset);
  pool.Submit({count_up, &runs, &done, 0, true});
  EXPECT_EQ(runs, 1);
  EXPECT_TRUE(done.wait(0));
  EXPECT_FALSE(pool.RunOne());
}

// A worker that stands still until it is let go.
struct Gate {
  Event entered{Event::AutoReset}, open{Event::ManualReset};
  static int hold(void* argument) {
    Gate& gate = *static_cast<Gate*>(argument);
    gate.entered.set();
    gate.open.wait();
    return 1;
  }
};

TEST(ThreadPool, FullRingRunsInlineAndDestructionDropsTheRest) {
  std::atomic<int> runs{0};
  Gate gate;
  Event kept(Event::ManualReset);
  std::thread opener;
  {
    SharedThreadPool pool(heap, 1, 1);
    pool.Submit({Gate::hold, &gate, &kept, 0, true});
    // The worker must have taken the gate task out of the ring; otherwise that would fill one of
    // the 512 places and the last of the loop would run inline.
    gate.entered.wait();
    for (int i = 0; i < 512; ++i) pool.Submit({count_up, &runs});
    EXPECT_EQ(runs, 0);
    // The ring is full now, so this one runs on the submitting thread.
    pool.Submit({count_up, &runs});
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(pool.Withdraw(&runs), 512);
    pool.Submit({count_up, &runs});
    // The pool's destructor waits for the parked worker, so another thread has to open the gate
    // meanwhile. The delay lets the destructor begin first; a worker freed earlier could still
    // take the last task and make runs 2.
    opener = std::thread([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      gate.open.set();
    });
  }
  opener.join();
  EXPECT_EQ(runs, 1);          // the last task was still waiting when the pool went
  EXPECT_FALSE(kept.wait(0));  // asked to stay unset by the task's result
}

TEST(ThreadPool, GrowsAndShrinksWhileTasksArrive) {
  SharedThreadPool pool(heap, 0, 3, true, "resized");
  EXPECT_EQ(pool.GetThreadCount(), 3);
  std::atomic<int> runs{0};
  std::thread submitter([&] {
    for (int round = 0; round < 300; ++round) {
      // Leaving the round joins the group, so its 20 tasks are done before the next begins.
      ForkJoin group(pool, 20, heap);
      for (int i = 0; i < 20; ++i) ASSERT_TRUE(group.Fork(count_up, &runs, i % 3));
    }
  });
  // Goes through -2, 1, 2, 3, 4, 5. A plain 0 would choose the default count, as it does in the
  // constructor above.
  for (int i = 0; i < 60; ++i) pool.SetThreadCount(i % 6 ? i % 6 : -2);
  submitter.join();
  EXPECT_EQ(runs, 300 * 20);
  pool.SetThreadCount(-1);
  EXPECT_EQ(pool.GetThreadCount(), 3);
  EXPECT_EQ(pool.TakeStatus(), 0);
}

struct Node {
  SharedThreadPool* pool;
  std::atomic<int>* leaves;
  int depth;
};

// Every task of the tree forks three more and joins them on whatever thread it runs on.
int fork_tree(void* argument) {
  const Node& node = *static_cast<Node*>(argument);
  if (node.depth == 0) return count_up(node.leaves);
  // All three tasks read this one node on the stack, so Join must come before the return.
  Node child{node.pool, node.leaves, node.depth - 1};
  ForkJoin group(*node.pool, 3, heap);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(group.Fork(fork_tree, &child));
  // The group was made for three tasks and refuses a fourth.
  EXPECT_FALSE(group.Fork(fork_tree, &child));
  // A waiting thread has to run other tasks, or a single worker would block in the first nested
  // join.
  group.Join();
  return 0;
}

TEST(ForkJoins, NestOnAnyNumberOfWorkers) {
  for (int workers : {-2, 1, 2, 7, 16}) {
    SharedThreadPool pool(heap, workers, 1);
    std::atomic<int> leaves{0};
    // Six levels of three forks each make 3^6 = 729 leaves.
    Node root{&pool, &leaves, 6};
    fork_tree(&root);
    EXPECT_EQ(leaves, 729) << workers;
  }
}

}  // namespace
}  // namespace h264
