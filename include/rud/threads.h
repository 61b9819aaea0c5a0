/* Multithreading. The library starts no threads of its own. To run a computation in parallel, pass
 * it a ThreadServices record whose functions run parallel loops on your threads; pass null, and the
 * calling thread does all the work. examples/openmp_threads.h has a record for OpenMP.
 *
 * The library gives your function the body of a loop. run, runGrouped and runBlocks must:
 * - call the body exactly once for each index, in any order and on any threads;
 * - return only when all those calls have returned and their writes are visible to the caller;
 * - allow a body to call them again (nested loops). */
#ifndef RUD_THREADS_H
#define RUD_THREADS_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* worker identifies the thread, from 0 to the loop's number of threads - 1. Two calls of a loop
 * that run at the same time must get different values. */
typedef void (*ThreadBody)(int32_t index, int32_t worker, int32_t reserved, void* context);

/* Pass the index of the block as both block and sameBlock: a body may read either. */
typedef void (*BlockBody)(int32_t block, int32_t sameBlock, int32_t blockCount, void* context);

typedef struct ThreadServices {
  /* Calls body(index, worker, 0, context) for each index from 0 to count - 1, on at most threads
   * threads. If threads is 0, you choose how many. */
  void (*run)(int32_t count, int32_t threads, void* context, ThreadBody body);
  /* Like run, but worker must also be less than count. */
  void (*runGrouped)(int32_t count, int32_t threads, void* context, ThreadBody body);
  /* Calls body(block, block, blockCount, context) for each block from 0 to blockCount - 1. */
  void (*runBlocks)(int32_t blockCount, void* context, BlockBody body);
  /* A critical section, entered from a body of runGrouped. Calls body(index, worker, reserved,
   * context) once, on the current thread. Within one loop no two such calls may overlap. */
  void (*runExclusive)(int32_t index, int32_t worker, int32_t reserved, void* context,
                       ThreadBody body);
  /* Returns how many threads a computation may use, at least 1. */
  int32_t (*threadCount)(void);
} ThreadServices;

#ifdef __cplusplus
}
#endif

#endif
