/* The caller's threads. The library starts none of its own: a computation that can be shared out
 * asks this record how many threads it may use and hands it the pieces of work. With a null
 * address in its place the calling thread does all the work.
 *
 * What the functions have to do:
 * - return only after every body has returned; what the bodies wrote is then visible to the caller;
 * - call each body exactly once for each index, in any order and on any threads;
 * - allow a body to call them again (nested runs). */
#ifndef RUD_THREADS_H
#define RUD_THREADS_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* worker is below the thread count of the run, and no two bodies that run at once share it. */
typedef void (*ThreadBody)(int32_t index, int32_t worker, int32_t reserved, void* context);

/* The block's index comes twice: some bodies read the first argument, some the second. */
typedef void (*BlockBody)(int32_t block, int32_t sameBlock, int32_t blockCount, void* context);

typedef struct ThreadServices {
  /* body(index, worker, 0, context) for every index below count, on up to threads threads.
   * With threads = 0 the runner chooses how many. */
  void (*run)(int32_t count, int32_t threads, void* context, ThreadBody body);
  /* The same, and every worker number is also below count. */
  void (*runGrouped)(int32_t count, int32_t threads, void* context, ThreadBody body);
  /* body(block, block, blockCount, context) for every block below blockCount. */
  void (*runBlocks)(int32_t blockCount, void* context, BlockBody body);
  /* Called from inside a body of runGrouped: body(index, worker, reserved, context) once, on this
   * thread, never at the same time as another body handed to this function in the same run. */
  void (*runExclusive)(int32_t index, int32_t worker, int32_t reserved, void* context,
                       ThreadBody body);
  /* How many threads a computation may use, at least 1. */
  int32_t (*threadCount)(void);
} ThreadServices;

#ifdef __cplusplus
}
#endif

#endif
