// Refuses flags that would change results and have got past cmake/compiler.cmake.

#if __GCC_IEC_559 < 2 || __GCC_IEC_559_COMPLEX < 2 || defined(__NO_TRAPPING_MATH__)
#error "rud_kernels needs IEEE arithmetic: build it without -ffast-math and its parts"
#endif

#if __FLT_EVAL_METHOD__ != 0 || __LDBL_MANT_DIG__ != 64
#error "rud_kernels needs the usual floating-point types: build it without -mfpmath, -mlong-double"
#endif

#ifdef __SSE3__
#error "rud_kernels chooses its instructions when it runs: build it without -mavx, -mfma and such"
#endif
