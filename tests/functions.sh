#!/bin/bash
# functions.sh HEADER COMPILER OUTPUT: a line for each table of kernels that the header declares.
set -euo pipefail
"$2" -E -P -I"$(dirname "$1")/.." -x c "$1" | grep -oE 'rud_qor_kernel_[A-Za-z0-9]+_ttab' |
  sed -E 's/rud_qor_kernel_(.*)_ttab/RUD_EACH_FUNCTION(\1)/' >"$3"
