#!/bin/bash
# Inside another project no flag passes from one to the other. Nothing is compiled: the commands tell.
source "$(dirname "$0")/common.sh"

CXX="$CXX -mavx2" CXXFLAGS="-march=native -ffast-math -mfma -mfpmath=387 -fstack-protector-strong" \
  LDFLAGS=-Ofast cmake -S "$here/parent" -B . -G Ninja -DSOURCE="$SOURCE" \
  -DCMAKE_BUILD_TYPE=Debug -DCMAKE_CXX_FLAGS_DEBUG="-g -O0" -DRUD_TESTS=ON -DRUD_BENCHMARKS=ON

# The wider kernels have -mavx2 of their own.
ninja -t commands rud_kernels | sed '/rud_lanes32/s/-mavx2//' >library.txt
grep -m1 -E -e ' -(march=native|mavx2|mfma|mfpmath|O0|Ofast|flto|DEIGEN_DONT|std=gnu\+\+11)' \
  -e ' -f(fast|associative|unsafe)-math' library.txt && fail "a flag has reached the library"
grep -q -e '-fstack-protector-strong -g .*exp.cpp' library.txt || fail "harmless flags are lost"

ninja -t commands caller | grep -e '-c .*caller.cpp' >caller.txt
grep -q -e '-mavx2 .*-ffast-math .*-O0 .*-fassociative-math' caller.txt || fail "the caller lost flags"
grep -E -e ' -(O3|ffp-contract|fvisibility|fPIC|std=gnu\+\+20)|ccache' caller.txt &&
  fail "a flag has reached the caller"
grep -qF "$SOURCE/include" caller.txt || fail "the caller doesn't get the headers"
