#!/bin/bash
# exports.sh LIBRARY INCLUDE COMPILER: the library exports just the names that its headers declare,
# and imports no elementary function.
set -euo pipefail
names='_*(rud_qor_kernel|rud_df_kernel|qor|nep|RegBrngs|dll_cpu)[A-Za-z0-9_]*'
declared=$(cat "$2"/rud/*.h | "$3" -E -P -I "$2" -x c - | grep -oE "\b$names" | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{print $3}' | sort -u)
if ! diff <(echo "$declared") <(echo "$exported"); then
  echo "< declared but not exported, > exported but not declared"
  exit 1
fi

# The last bits of these depend on the processor.
inexact='(exp|log|pow|a?sin|a?cos|a?tan|cbrt|hypot|erfc?|[lt]gamma)(2|10|m1|1p|h|cos)?[fl]?'
if nm -D --undefined-only "$1" | grep -E " $inexact(@|$)"; then
  echo "taken from the C library"
  exit 1
fi
echo "$(echo "$exported" | wc -l) names"
