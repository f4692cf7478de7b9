#include "runtime/thread_pool.h"

#include <immintrin.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <thread>
#include <utility>

#include "runtime/linger.h"

namespace h264 {

namespace {

constexpr int kQueueCapacity = 512;
constexpr std::chrono::microseconds kLinger{100};

// The pool that the calling thread works for, and the tag of the task it took last.
thread_local const SharedThreadPool* t_pool = nullptr;
thread_local uintptr_t t_last_tag = 0;

void run_and_signal(const PoolTask& task) {
  task.function(task.argument);
  if (task.done) task.done->set();
}

}  // namespace

TaskQueue::TaskQueue(int capacity, bool prefer_tag, CExtAllacator allocator)
    : ring_(capacity + 1, allocator), prefer_tag_(prefer_tag) {}

bool TaskQueue::Push(const PoolTask& task) {
  if (next(tail_) == head_) return false;
  ring_[tail_] = task;
  tail_ = next(tail_);
  return true;
}

bool TaskQueue::Pop(PoolTask& task, uintptr_t tag) {
  if (head_ == tail_) return false;
  int index = head_;
  if (prefer_tag_ && tag) {
    while (index != tail_ && ring_[index].tag != tag) index = next(index);
    if (index == tail_) index = head_;
  }
  task = ring_[index];
  RemoveAt(index);
  return true;
}

int TaskQueue::Withdraw(const void* argument) {
  int withdrawn = 0;
  for (int index = head_; index != tail_;) {
    if (ring_[index].argument == argument) {
      // The head moves on, every other place is filled by the task behind it.
      const bool at_head = index == head_;
      RemoveAt(index);
      if (at_head) index = head_;
      ++withdrawn;
    } else {
      index = next(index);
    }
  }
  return withdrawn;
}

void TaskQueue::RemoveAt(int index) {
  if (index == head_) {
    head_ = next(head_);
    return;
  }
  for (int following = next(index); following != tail_; index = following, following = next(following)) {
    ring_[index] = ring_[following];
  }
  tail_ = index;
}

struct SharedThreadPool::Worker {
  std::thread thread;
  // From the moment a submitter chooses this worker until it finds the ring empty.
  std::atomic<bool> busy{true};
  bool stop = false;

  // Whoever clears `asleep` owes one wake.set(), and the worker is there until it has come. So it can wait
  // until the pool's lock is free: the system may stop the one who wakes in favour of the woken.
  bool asleep = false;
  Event wake{Event::AutoReset};

  // The next task often comes at once.
  void await_task(std::unique_lock<std::mutex>& lock) {
    busy = false;
    lock.unlock();
    linger_until(kLinger, [this] { return busy.load(); });
    relock(lock);
    if (busy || stop) return;
    asleep = true;
    lock.unlock();
    wake.wait();
    relock(lock);
  }

  static void relock(std::unique_lock<std::mutex>& lock) {
    // The submitter is about to unlock.
    for (int tries = 0; tries < 100; ++tries, _mm_pause())
      if (lock.try_lock()) return;
    lock.lock();
  }
};

SharedThreadPool::SharedThreadPool(CExtAllacator allocator, int thread_count, int default_thread_count,
                                   bool prefer_tag, const char* thread_name)
    : allocator_(allocator),
      default_thread_count_(default_thread_count),
      thread_name_(thread_name),
      queue_(kQueueCapacity, prefer_tag, allocator),
      workers_(allocator) {
  try {
    SetThreadCount(thread_count);
  } catch (...) {
    stop_workers(0);
    throw;
  }
}

SharedThreadPool::~SharedThreadPool() { stop_workers(0); }

// All processors are one group here: there is no placing of workers that could fail.
int SharedThreadPool::TakeStatus() { return 0; }

void SharedThreadPool::Submit(const PoolTask& task) {
  std::unique_lock lock(mutex_);
  const bool queued = !workers_.empty() && queue_.Push(task);
  Worker* sleeper = queued ? choose_idle_worker() : nullptr;
  lock.unlock();
  if (sleeper) sleeper->wake.set();
  if (!queued) run_and_signal(task);
}

SharedThreadPool::Worker* SharedThreadPool::choose_idle_worker() {
  for (const bool asleep : {false, true})
    for (const auto& worker : workers_) {
      if (worker->busy || worker->stop || worker->asleep != asleep) continue;
      worker->busy = true;
      return std::exchange(worker->asleep, false) ? worker.get() : nullptr;
    }
  return nullptr;
}

void SharedThreadPool::SetThreadCount(int count) {
  if (count == -1 || count == 0) count = default_thread_count_;
  const size_t wanted = std::max(count, 0);
  stop_workers(wanted);
  while (workers_.size() < wanted) add_worker();
  // Without workers nobody else would run what still waits.
  std::unique_lock lock(mutex_);
  for (PoolTask task; wanted == 0 && queue_.Pop(task, 0); lock.lock()) {
    lock.unlock();
    run_and_signal(task);
  }
}

void SharedThreadPool::add_worker() {
  auto worker = make_host<Worker>(allocator_);
  Worker& added = *worker;
  std::lock_guard lock(mutex_);
  workers_.push_back(std::move(worker));
  try {
    added.thread = std::thread([this, &added] { run_worker(added); });
  } catch (const std::exception&) {  // no thread, or no memory for its state
    workers_.pop_back();
    throw std::bad_alloc();
  }
  if (thread_name_) pthread_setname_np(added.thread.native_handle(), thread_name_);
}

void SharedThreadPool::stop_workers(size_t keep) {
  {
    std::lock_guard lock(mutex_);
    for (size_t i = keep; i < workers_.size(); ++i) {
      workers_[i]->stop = true;
      if (std::exchange(workers_[i]->asleep, false)) workers_[i]->wake.set();
    }
    // A worker that was just chosen for a task may end without it: somebody else has to look.
    if (Worker* sleeper = choose_idle_worker()) sleeper->wake.set();
  }
  while (workers_.size() > keep) {
    workers_.back()->thread.join();
    std::lock_guard lock(mutex_);
    workers_.pop_back();
  }
}

int SharedThreadPool::GetThreadCount() const {
  std::lock_guard lock(mutex_);
  return static_cast<int>(workers_.size());
}

void SharedThreadPool::run_worker(Worker& worker) {
  t_pool = this;
  std::unique_lock lock(mutex_);
  while (!worker.stop) {
    PoolTask task;
    if (!queue_.Pop(task, t_last_tag)) {
      worker.await_task(lock);
      continue;
    }
    lock.unlock();
    t_last_tag = task.tag;
    const int result = task.function(task.argument);
    if (task.done && !(task.keep_event && result)) task.done->set();
    lock.lock();
  }
}

bool SharedThreadPool::RunOne(uintptr_t tag) {
  if (t_pool != this) return false;
  PoolTask task;
  {
    std::lock_guard lock(mutex_);
    if (!queue_.Pop(task, tag ? tag : t_last_tag)) return false;
  }
  run_and_signal(task);
  return true;
}

int SharedThreadPool::Withdraw(const void* argument) {
  std::lock_guard lock(mutex_);
  return queue_.Withdraw(argument);
}

ForkJoin::ForkJoin(SharedThreadPool& pool, int capacity, CExtAllacator allocator)
    : pool_(pool), allocator_(allocator), capacity_(capacity), events_(allocator) {}

bool ForkJoin::Fork(TaskFunction function, void* argument, uintptr_t tag) {
  if (count_ == capacity_) return false;
  try {
    if (count_ == events_.size()) events_.push_back(make_host<Event>(allocator_, Event::ManualReset));
  } catch (const std::bad_alloc&) {
    return false;
  }
  Event& done = *events_[count_++];
  done.reset();
  pool_.Submit({function, argument, &done, tag});
  return true;
}

void ForkJoin::Join() {
  for (size_t i = 0; i < count_; ++i) {
    while (!events_[i]->wait(0) && pool_.RunOne()) {
    }
    events_[i]->wait();
  }
  count_ = 0;
}

}  // namespace h264
