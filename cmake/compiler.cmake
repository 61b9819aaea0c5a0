# The compiler and its flags, which decide the results. All that is set here holds for the targets
# of this project alone, whatever the type of build.

if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "GNU" OR CMAKE_CXX_COMPILER_VERSION VERSION_LESS 12)
  message(FATAL_ERROR "rud_kernels builds with GCC 12 or later alone, not with "
    "${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}: configure an empty folder with CXX=g++.")
endif()
if(NOT "${CMAKE_SYSTEM_NAME} ${CMAKE_SYSTEM_PROCESSOR}" MATCHES "^Linux (x86(_64)?|amd64|i[3-6]86)$")
  message(FATAL_ERROR "rud_kernels builds for Linux on x86 alone, not for "
    "${CMAKE_SYSTEM_NAME} on ${CMAKE_SYSTEM_PROCESSOR}.")
endif()

# ---- Flags from outside ----

# Of -O, -f and -m only those stay that have no bearing on arithmetic. To override the others one by
# one would take a list that is never complete. platform/compiler.cpp refuses what comes another way.
set(harmless m32 m64 "m(no-)?omit-leaf-frame-pointer" "f(no-)?omit-frame-pointer" fPIC "f(no-)?plt"
  "f(no-)?stack-.*" "fcf-protection.*" "f(no-)?sanitize.*" fprofile-arcs ftest-coverage
  "f.*-prefix-map=.*" "f(no-)?diagnostics-.*" "f(function|data)-sections" "f.*unwind-tables"
  "fuse-ld=.*")
list(JOIN harmless "|" harmless)

function(rud_keep_harmless variable)
  # A word ends at a space that is neither quoted nor escaped; -Xlinker takes the next one along.
  string(REGEX MATCHALL [[(-X[a-z]+ +)?("[^"]*"|'[^']*'|\\.|[^ "'\])+]] words "${${variable}}")
  set(kept "")
  foreach(word IN LISTS words)
    if(word MATCHES "^-([Ofm]|DEIGEN_)" AND NOT word MATCHES "^-(${harmless})$")
      set(left_out ${left_out} ${word})
    else()
      string(APPEND kept " ${word}")
    endif()
  endforeach()
  string(STRIP "${kept}" kept)
  set(${variable} "${kept}" PARENT_SCOPE)
  set(left_out ${left_out} PARENT_SCOPE)
endfunction()

set(left_out "")
string(TOUPPER ";${CMAKE_BUILD_TYPE};${CMAKE_CONFIGURATION_TYPES}" types)
string(REGEX REPLACE ";([^;])" ";_\\1" suffixes "${types}")
foreach(suffix IN LISTS suffixes)
  foreach(tool CXX EXE_LINKER SHARED_LINKER)
    rud_keep_harmless(CMAKE_${tool}_FLAGS${suffix})
  endforeach()
  set(CMAKE_INTERPROCEDURAL_OPTIMIZATION${suffix} OFF)
endforeach()
rud_keep_harmless(CMAKE_CXX_COMPILER_ARG1)  # as in CXX="g++ -march=native"
list(REMOVE_ITEM left_out -O3)
list(REMOVE_DUPLICATES left_out)
if(left_out)
  list(JOIN left_out " " left_out)
  message(STATUS "rud_kernels has its own flags, for the same results everywhere; not used: ${left_out}")
endif()

# What an enclosing project has set for all its targets.
set_directory_properties(PROPERTIES COMPILE_OPTIONS "" COMPILE_DEFINITIONS ""
  INCLUDE_DIRECTORIES "" LINK_OPTIONS "" LINK_LIBRARIES "")
set(CMAKE_UNITY_BUILD OFF)

# ---- Our own ----

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
add_compile_options(-O3 -ffp-contract=off -fno-math-errno -fno-strict-aliasing -fvisibility=hidden)
if(CMAKE_SIZEOF_VOID_P EQUAL 4)
  add_compile_options(-msse2 -mfpmath=sse -mstackrealign)
endif()

# SSE2 and no more, also where the compiler's default is a later processor.
set(any_processor -march=x86-64 -mtune=generic)
# GCC 12 forgets to round where its SLP pass puts two conversions to float and back side by side.
set(library_flags ${any_processor} -fno-tree-slp-vectorize -fno-lto -Wall -Wextra -Wno-psabi
  ${RUD_SANITIZERS})

if(RUD_CCACHE)
  find_program(RUD_CCACHE_PROGRAM ccache)
  if(RUD_CCACHE_PROGRAM)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${RUD_CCACHE_PROGRAM})
  endif()
endif()
