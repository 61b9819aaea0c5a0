#!/bin/bash
# ./dev bench '^d' | bench/chart.sh > docs/speed.svg: some double functions, drawn by gnuplot.
set -euo pipefail
functions='Exp|Ln|Pow|Cbrt|Sin|Tan|Asin|Atan2|Tanh|Asinh|Erf|LGamma'
rows=$(sed -n '/^Their time over ours/,$p' |
  awk -v name="^d($functions)/ours$" '$1 ~ name { print substr($1, 2, length($1) - 6), $2, $2 * $4, $2 * $3 }')
gnuplot <<END
\$rows << ROWS
$rows
ROWS
set terminal svg size 760,300 font "sans-serif,13" background "white"
set style data histogram
set style histogram clustered gap 1
set style fill solid noborder
set border 3
set tics nomirror scale 0
set grid ytics linetype 1 linecolor "#e0e0e0"
set key above left horizontal reverse Left
set ylabel "nanoseconds an element"
set xrange [-0.6:*]
set yrange [0:*]
plot \$rows using 2:xtic(1) title "this library" linecolor "#1f6fb2", \\
  "" using 3 title "SLEEF, 1 ulp" linecolor "#e69f00", \\
  "" using 4 title "a loop over std::" linecolor "#a0a0a0"
END
