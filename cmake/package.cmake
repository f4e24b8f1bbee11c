# package([DEPENDS folder...] [LIBRARIES target...] [TEST_DEPENDS folder...] [THREADS])
#
# Declares the folder as a package: a library out of its sources, a test program out of its *_test.cc, and one
# fuzz target for each *_fuzz.cc. The library has the folder's name, with dots: matter/tlv is matter.tlv, its
# tests matter.tlv_test, its reader_fuzz.cc matter.tlv.reader_fuzz. DEPENDS names the packages that it uses,
# LIBRARIES the libraries from outside. THREADS says that several threads use the package: then its tests also
# run with the thread sanitizer.
#
# program(NAME ...) takes the same for a folder with a main.cc, which becomes build/PRESET/NAME.
#
# The target "tests" builds what the preset's ctest runs; see TESTS in compile.cmake.

add_custom_target(tests)

function(package)
  cmake_parse_arguments(P "THREADS;PROGRAM" "" "DEPENDS;LIBRARIES;TEST_DEPENDS" ${ARGN})
  package_sources(name sources tests fuzzers)
  if(P_PROGRAM)
    list(FILTER sources EXCLUDE REGEX "/main\\.cc$")
  endif()
  if(sources)
    add_library(${name} STATIC ${sources})
    set(kind PUBLIC)
    if(FUZZ)
      target_compile_options(${name} PRIVATE -fsanitize=fuzzer-no-link)
    endif()
  else()
    add_library(${name} INTERFACE)
    set(kind INTERFACE)
  endif()
  string(REPLACE "/" "." depends "${P_DEPENDS}")
  target_link_libraries(${name} ${kind} ${depends} ${P_LIBRARIES})
  package_tests(${name} "${tests}" "${P_TEST_DEPENDS}" "${P_THREADS}")
  if(FUZZ)
    package_fuzzers(${name} "${fuzzers}" "${P_TEST_DEPENDS}")
  endif()
endfunction()

function(program program_name)
  package(PROGRAM ${ARGN})
  package_sources(name sources tests fuzzers)
  add_executable(${program_name} main.cc)
  set_target_properties(${program_name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
  target_link_libraries(${program_name} PRIVATE ${name})
  if(TESTS STREQUAL "trials")
    add_dependencies(tests ${program_name})
  endif()
endfunction()

function(package_sources name sources tests fuzzers)
  cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR}
             OUTPUT_VARIABLE folder)
  string(REPLACE "/" "." own "${folder}")
  file(GLOB all CONFIGURE_DEPENDS *.cc)
  set(own_tests ${all})
  set(own_fuzzers ${all})
  list(FILTER all EXCLUDE REGEX "_(test|fuzz)\\.cc$")
  list(FILTER own_tests INCLUDE REGEX "_test\\.cc$")
  list(FILTER own_fuzzers INCLUDE REGEX "_fuzz\\.cc$")
  set(${name} ${own} PARENT_SCOPE)
  set(${sources} ${all} PARENT_SCOPE)
  set(${tests} ${own_tests} PARENT_SCOPE)
  set(${fuzzers} ${own_fuzzers} PARENT_SCOPE)
endfunction()

function(package_tests name tests depends threads)
  if(NOT tests)
    return()
  endif()
  string(REPLACE "/" "." depends "${depends}")
  add_executable(${name}_test ${tests})
  target_link_libraries(${name}_test PRIVATE ${name} ${depends} tests.kit tests.kit.main)
  if(TESTS STREQUAL "all")
    package_test(${name} ${name}_test)
  elseif(TESTS STREQUAL "threads" AND threads)
    package_test(race.${name} ${name}_test)
  endif()
endfunction()

function(package_fuzzers name fuzzers depends)
  string(REPLACE "/" "." depends "${depends}")
  foreach(source IN LISTS fuzzers)
    cmake_path(GET source STEM fuzzer)
    set(target ${name}.${fuzzer})
    add_executable(${target} ${source})
    target_link_libraries(${target} PRIVATE ${name} ${depends} tests.kit)
    target_compile_options(${target} PRIVATE -fsanitize=fuzzer)  # for the templates that it uses
    target_link_options(${target} PRIVATE -fsanitize=fuzzer)
    add_test(NAME ${target} COMMAND ${CMAKE_SOURCE_DIR}/tests/fuzz $<TARGET_FILE:${target}>)
    add_dependencies(tests ${target})
  endforeach()
endfunction()

function(package_test test target)
  add_test(NAME ${test} COMMAND ${target} --gtest_brief=1)
  set_tests_properties(${test} PROPERTIES TIMEOUT 300)
  add_dependencies(tests ${target})
endfunction()
