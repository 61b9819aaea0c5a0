#!/bin/bash
# exports.sh LIBRARY INCLUDE COMPILER: the library exports just the names that its headers declare.
set -euo pipefail
names='_*(rud_qor_kernel|rud_df_kernel|qor|nep|RegBrngs|dll_cpu)[A-Za-z0-9_]*'
declared=$(cat "$2"/rud/*.h | "$3" -E -P -I "$2" -x c - | grep -oE "\b$names" | sort -u)
exported=$(nm -D --defined-only "$1" | awk '{print $3}' | sort -u)
if ! diff <(echo "$declared") <(echo "$exported"); then
  echo "< declared but not exported, > exported but not declared"
  exit 1
fi
echo "$(echo "$exported" | wc -l) names"
