# The kernels of vector mathematics once more for each wider kind of register: the same sources with
# RUD_BYTES set. vecmath/frame/kernel.h chooses among them.

set(RUD_WIDEST 64 CACHE STRING "The widest registers to build kernels for: 16, 32 or 64 bytes")
set(widest ${RUD_WIDEST})
if(CMAKE_SIZEOF_VOID_P EQUAL 4 AND widest EQUAL 64)
  set(widest 32)
endif()

# Not the folders below these: scalar routines are compiled once, and must not take lanes.
file(GLOB wide_sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}
  vecmath/real/*.cpp vecmath/complex/*.cpp)

# These stay at 16 bytes: they move one element at a time.
list(REMOVE_ITEM wide_sources vecmath/real/pack.cpp vecmath/complex/pack.cpp)

# The objects of a width become one, which shows its tables of kernels and nothing else. Otherwise
# the linker could hand its copy of an inline function to code that runs on older processors.
function(rud_add_width bytes)
  set(target rud_lanes${bytes})
  add_library(${target} OBJECT ${wide_sources})
  add_dependencies(${target} rud_tables)
  target_include_directories(${target} PRIVATE ${library_includes})
  target_compile_definitions(${target} PRIVATE RUD_BYTES=${bytes})
  target_compile_options(${target} PRIVATE ${library_flags} -fno-gnu-unique ${ARGN})

  set(object ${PROJECT_BINARY_DIR}/lanes${bytes}.o)
  math(EXPR address_bits "8 * ${CMAKE_SIZEOF_VOID_P}")
  separate_arguments(compiler_words UNIX_COMMAND "${CMAKE_CXX_COMPILER_ARG1}")  # CXX="ccache g++"
  add_custom_command(OUTPUT ${object} DEPENDS ${target} $<TARGET_OBJECTS:${target}>
    COMMAND ${CMAKE_CXX_COMPILER} ${compiler_words} -m${address_bits} -r -nostdlib
      -Wl,--force-group-allocation -o ${object}.open $<TARGET_OBJECTS:${target}>
    COMMAND ${CMAKE_OBJCOPY} --wildcard --keep-global-symbol=rudWide* ${object}.open ${object}
    COMMAND_EXPAND_LISTS VERBATIM)
  target_sources(rud_wide PRIVATE ${object})
endfunction()

if(widest GREATER 16)
  set_property(SOURCE ${wide_sources} APPEND PROPERTY COMPILE_DEFINITIONS RUD_WIDEST=${widest})
  add_library(rud_wide STATIC)
  set_target_properties(rud_wide PROPERTIES LINKER_LANGUAGE CXX)
  target_link_libraries(rud_objects INTERFACE rud_wide)
  rud_add_width(32 -mavx2)
endif()
if(widest GREATER 32)
  # GCC 12 warns about its own header.
  rud_add_width(64 -mavx512dq -mavx512bw -mavx512vl -Wno-uninitialized -Wno-maybe-uninitialized)
endif()
