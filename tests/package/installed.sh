#!/bin/bash
# The README's first program against an installed copy, which lies elsewhere than it was meant to.
source "$(dirname "$0")/common.sh"

DESTDIR=$work/staged cmake --install "$BUILD" --prefix /opt/rud
prefix=$work/staged/opt/rud
libdir=$prefix/$LIBDIR
[ -f "$libdir/librud_kernels.so.$VERSION" ] || fail "the library has no version in its name"

awk '/^```/ && inside {exit} inside; /^```c$/ {inside = 1}' "$SOURCE/README.md" >first.c
grep -q main first.c || fail "the README has no program"
check() {
  local output
  output=$("$@")
  [[ $output == *2.718* ]] || fail "$* prints: $output"
}

configure() {  # configure FOLDER VERSION
  cmake -S "$here/user" -B "$1" -DCMAKE_PREFIX_PATH="$prefix" -DPROGRAM="$work/first.c" -DWANTED="$2"
}
configure user "$VERSION"
cmake --build user
check user/first
! configure later $((${VERSION%%.*} + 1)) &>/dev/null || fail "it passes for a later version"

export PKG_CONFIG_LIBDIR=$libdir/pkgconfig PKG_CONFIG_PATH=
pkg-config --exact-version="$VERSION" rud_kernels
# xargs undoes the escapes of spaces.
pkg-config --cflags --libs rud_kernels | xargs "$CC" -Wall -Wextra -Werror first.c -o first
# A program needs no more than the name with the major version.
rm "$libdir/librud_kernels.so"
check env LD_LIBRARY_PATH="$libdir" ./first
