# For the scripts beside this one; tests/CMakeLists.txt gives their environment. Each works in an
# empty folder with a space in its name.
set -euo pipefail
unset CFLAGS CXXFLAGS LDFLAGS
here=$SOURCE/tests/package
work=$(mktemp -d -t "rud package.XXXXXX")
trap 'rm -rf "$work"' EXIT
cd "$work"

fail() {
  echo "FAILED: $*"
  exit 1
}
