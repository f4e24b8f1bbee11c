# How everything is compiled: the compiler cache, the linker, warnings and sanitizers.

option(WARNINGS_ARE_ERRORS "Stop at warnings" OFF)
set(SANITIZE "" CACHE STRING "Sanitizers, as the compiler's -fsanitize takes them")
option(FUZZ "Build the fuzz targets (Clang only)" OFF)
set(TESTS "" CACHE STRING "What ctest runs: all (of the packages), threads (those packages), or trials")

# Without these three settings the cache finds nothing across checkouts.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_SLOPPINESS=pch_defines,time_macros
      CCACHE_NOHASHDIR=1 ${CCACHE})
endif()
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# A plain char has a sign here; on ARM it would have none, where no test runs.
if(NOT CMAKE_SYSTEM_PROCESSOR MATCHES "86|AMD64")
  add_compile_options(-fsigned-char)
endif()

# Without this a 32-bit board can't list or stat files whose size or number needs more bits.
if(CMAKE_SIZEOF_VOID_P EQUAL 4)
  add_compile_definitions(_FILE_OFFSET_BITS=64)
endif()

add_compile_options(-Wall -Wextra -Wnon-virtual-dtor -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  add_compile_options(-Wthread-safety)
else()  # GCC 12 warns here without cause; the sanitizers find the real faults
  add_compile_options(-Wno-array-bounds -Wno-maybe-uninitialized -Wno-stringop-overflow
                      -Wno-stringop-overread -Wno-dangling-else)
endif()
if(WARNINGS_ARE_ERRORS)
  add_compile_options(-Werror)
endif()

if(SANITIZE)
  add_compile_options(-fsanitize=${SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${SANITIZE})
endif()

include_directories(${CMAKE_SOURCE_DIR})
