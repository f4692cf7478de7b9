// Worker threads that take tasks from one bounded ring, and groups of tasks that are waited for together.
//
// A task must never wait for work that nobody has started: it may be running on the only worker.
#pragma once

#include <mutex>

#include "runtime/host.h"
#include "runtime/semaphore.h"

namespace h264 {

using TaskFunction = int (*)(void* argument);

// Copied into the ring: the submitter's record may be a temporary.
struct PoolTask {
  TaskFunction function = nullptr;
  void* argument = nullptr;
  Event* done = nullptr;    // set when the task has run
  uintptr_t tag = 0;        // a worker prefers tasks with the tag of its last one; 0: none
  bool keep_event = false;  // a worker leaves `done` unset when the function returns non-zero
};

class IThreadPool {
 public:
  virtual ~IThreadPool() = default;
  virtual int TakeStatus() = 0;  // non-zero: the pool works, but not as it was asked to
  virtual void Submit(const PoolTask& task) = 0;
  virtual void SetThreadCount(int count) = 0;
  virtual int GetThreadCount() const = 0;
};

// The ring of waiting tasks. Not locked: the pool's lock guards it.
class TaskQueue {
 public:
  TaskQueue(int capacity, bool prefer_tag, CExtAllacator allocator);

  bool Push(const PoolTask& task);          // false: full
  bool Pop(PoolTask& task, uintptr_t tag);  // the oldest with that tag, else the oldest; false: empty
  int Withdraw(const void* argument);       // drops the tasks with that argument, returns their number

 private:
  void RemoveAt(int index);
  int next(int index) const { return index + 1 == static_cast<int>(ring_.size()) ? 0 : index + 1; }

  HostVector<PoolTask> ring_;  // one slot more than the capacity: head == tail means empty
  int head_ = 0;
  int tail_ = 0;
  const bool prefer_tag_;
};

// Thread counts: -1 and 0 stand for the default count, -2 for no worker at all. SetThreadCount and the
// destructor are for the owner alone, one call at a time, and never for a worker.
class SharedThreadPool : public IThreadPool {
 public:
  // Throws std::bad_alloc when memory or threads run out.
  SharedThreadPool(CExtAllacator allocator, int thread_count, int default_thread_count,
                   bool prefer_tag = true, const char* thread_name = nullptr);
  // Workers finish the task in hand; waiting tasks are dropped and their events stay unset.
  ~SharedThreadPool() override;

  int TakeStatus() override;
  // Never fails: without workers, or with a full ring, the task runs before Submit returns.
  void Submit(const PoolTask& task) override;
  void SetThreadCount(int count) override;
  int GetThreadCount() const override;

  // Runs one waiting task when the caller is one of this pool's workers. False: it isn't, or none waits.
  bool RunOne(uintptr_t tag = 0);

  // Takes back the waiting tasks with this argument; those already started go on. Returns their number.
  int Withdraw(const void* argument);

 private:
  struct Worker;
  void run_worker(Worker& worker);
  Worker* choose_idle_worker();  // with the lock held; returns it if it has to be woken
  void add_worker();
  void stop_workers(size_t keep);

  const CExtAllacator allocator_;
  const int default_thread_count_;
  const char* const thread_name_;
  mutable std::mutex mutex_;  // guards the ring and the workers' states
  TaskQueue queue_;
  HostVector<HostPtr<Worker>> workers_;  // idle ones are chosen in this order, those still awake first
};

// Several tasks started one by one and waited for together. For one thread at a time.
class ForkJoin {
 public:
  ForkJoin(SharedThreadPool& pool, int capacity, CExtAllacator allocator);
  ForkJoin(const ForkJoin&) = delete;
  ForkJoin& operator=(const ForkJoin&) = delete;
  ~ForkJoin() { Join(); }

  // False when `capacity` tasks are out or memory has run out: the caller then does the work itself.
  bool Fork(TaskFunction function, void* argument, uintptr_t tag = 0);
  void Join();  // a worker of the pool runs waiting tasks meanwhile

 private:
  SharedThreadPool& pool_;
  const CExtAllacator allocator_;
  const size_t capacity_;
  HostVector<HostPtr<Event>> events_;  // one for each task
  size_t count_ = 0;
};

}  // namespace h264
