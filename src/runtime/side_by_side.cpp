#include "runtime/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <climits>

namespace h264 {
namespace {

struct Jobs {
  void (*function)(const void* context, int index);
  const void* context;
  int count;
  std::atomic<int> next{0};
  Semaphore helper_ended{0, INT_MAX};

  void work() {
    for (int index = next++; index < count; index = next++) function(context, index);
  }
};

int help(void* argument) {
  Jobs& jobs = *static_cast<Jobs*>(argument);
  jobs.work();
  jobs.helper_ended.release();
  return 0;
}

}  // namespace

void run_side_by_side(int count, SharedThreadPool* pool, int participants,
                      void (*job)(const void* context, int index), const void* context) {
  Jobs jobs{job, context, count};
  const int helpers = pool ? std::min(participants, count) - 1 : 0;
  for (int i = 0; i < helpers; ++i) pool->Submit({help, &jobs});
  jobs.work();
  // Every job has been claimed. Helpers that no worker has taken yet have nothing left to do.
  for (int i = helpers > 0 ? pool->Withdraw(&jobs) : 0; i < helpers; ++i) jobs.helper_ended.wait();
}

}  // namespace h264
