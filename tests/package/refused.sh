#!/bin/bash
# What can't give the library is refused in so many words.
source "$(dirname "$0")/common.sh"

refused() {  # refused WORDS COMMAND...
  ! "${@:2}" &>said.txt || fail "accepted: ${*:2}"
  grep -q "$1" said.txt || fail "${*:2} says: $(cat said.txt)"
}

CXXFLAGS="-U__GNUC__ -D__GNUC__=11" refused "GCC 12 or later" cmake -S "$SOURCE" -B old
refused "on x86 alone" cmake -S "$SOURCE" -B arm -DCMAKE_SYSTEM_NAME=Linux \
  -DCMAKE_SYSTEM_PROCESSOR=aarch64

for flag in -ffast-math -ffinite-math-only -fno-signed-zeros -fno-trapping-math -fcx-limited-range \
  -fsingle-precision-constant -mfpmath=387 -mlong-double-64 -mfma; do
  refused "build it without" "$CXX" -fsyntax-only $flag "$SOURCE/platform/compiler.cpp"
done
