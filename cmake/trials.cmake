# Every script in tests/trials is a test of the whole program. It runs on the router of its own home network,
# where `tests/lan run HOST COMMAND...` starts the program ("$1"; the tests' own programs lie beside it) and
# its peers. Bash scripts use tests/trial.sh, Node scripts tests/trial.mjs.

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
