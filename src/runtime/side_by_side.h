// Jobs that don't depend on each other, shared between the caller and a pool's free workers.
//
//   run_side_by_side(rows, pool, threads, [&](int row) { ... });
//
// The caller takes jobs too, so a pool that is busy with other work holds nothing up.
#pragma once

#include "runtime/thread_pool.h"

namespace h264 {

void run_side_by_side(int count, SharedThreadPool* pool, int participants,
                      void (*job)(const void* context, int index), const void* context);

// Calls body(0) to body(count - 1) and returns when all have ended. `participants` is the largest number of
// threads, the caller included; `pool` may be null. The body must not throw, and must not wait for other
// tasks.
template <class Body>
void run_side_by_side(int count, SharedThreadPool* pool, int participants, const Body& body) {
  run_side_by_side(
      count, pool, participants,
      [](const void* context, int index) { (*static_cast<const Body*>(context))(index); }, &body);
}

}  // namespace h264
