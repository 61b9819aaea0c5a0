/* The threads of OpenMP, lent to the library. Copy this file as it is, compile with -fopenmp, and
 * pass &kOpenMpThreads wherever a function takes services. It is both C and C++. */
#ifndef OPENMP_THREADS_H
#define OPENMP_THREADS_H

#include <omp.h>
#include <rud/threads.h>

static int32_t ompThreadCount(void) { return omp_get_max_threads(); }

/* A team of its own for each run: the numbers of its threads are then below its size, also in a run
 * inside a body, which OpenMP gives a team of one unless nesting is on. The end of the loop waits
 * for all bodies and makes what they wrote visible. */
static void ompRun(int32_t count, int32_t threads, void* context, ThreadBody body) {
  if (threads < 1) threads = ompThreadCount();
  if (threads > count) threads = count; /* as runGrouped has to promise */
  if (count < 1) return;
#pragma omp parallel for num_threads(threads) schedule(dynamic)
  for (int32_t i = 0; i < count; ++i) body(i, omp_get_thread_num(), 0, context);
}

static void ompRunBlocks(int32_t count, void* context, BlockBody body) {
#pragma omp parallel for schedule(dynamic) if (count > 1)
  for (int32_t i = 0; i < count; ++i) body(i, i, count, context);
}

static void ompRunExclusive(int32_t index, int32_t worker, int32_t reserved, void* context,
                            ThreadBody body) {
#pragma omp critical(rudExclusive)
  body(index, worker, reserved, context);
}

static const ThreadServices kOpenMpThreads = {ompRun, ompRun, ompRunBlocks, ompRunExclusive,
                                              ompThreadCount};

#endif
