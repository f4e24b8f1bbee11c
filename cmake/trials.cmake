# Every script in tests/trials is a test of the whole program. It runs at the router of a home network
# of its own, where `tests/lan run HOST COMMAND...` starts the program ("$1"; the tests' own programs
# lie beside it) and its peers. Those in bash stand on tests/trial.sh, those in Node on tests/trial.mjs.

file(GLOB trials CONFIGURE_DEPENDS tests/trials/*)
foreach(trial IN LISTS trials)
  cmake_path(GET trial STEM name)
  if(trial MATCHES "\\.mjs$")
    list(PREPEND trial ${CMAKE_SOURCE_DIR}/tests/peers/node)
  endif()
  add_test(NAME trial.${name}
           COMMAND ${CMAKE_SOURCE_DIR}/tests/lan new ${trial} $<TARGET_FILE:tarnwel-server>
           WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  # They take longest, so they start first.
  set_tests_properties(trial.${name} PROPERTIES TIMEOUT 600 COST 100)
endforeach()
