# embed(FUNCTION [NAME=]PATH...), after package()
#
# Builds files into the package. FUNCTION is defined here and declared by the package itself:
#
#   embed(tarnwel::ui::StaticFiles app.css LICENSE=${CMAKE_SOURCE_DIR}/node_modules/a/LICENSE)
#   std::span<const EmbeddedFile> StaticFiles();  // base/embedded.h; sorted by name
#
# A relative PATH starts at the package's folder, and NAME is the path's last part unless it is given.
# The assembler reads the files (.incbin): that takes no time, and no tool has to run on the host.

function(embed function)
  package_sources(package sources tests fuzzers)
  string(MAKE_C_IDENTIFIER "${function}" prefix)
  set(entries "")
  foreach(entry IN LISTS ARGN)
    if(NOT entry MATCHES "^[^/=][^=]*=")
      cmake_path(GET entry FILENAME name)
      set(entry "${name}=${entry}")
    endif()
    string(REGEX REPLACE "^([^=]*)=(.*)" "\\1 =\\2" entry "${entry}")  # "a" sorts before "a.b"
    list(APPEND entries "${entry}")
  endforeach()
  list(SORT entries)

  set(paths "")
  set(data "")
  set(rows "")
  foreach(entry IN LISTS entries)
    string(REGEX MATCH "^([^=]*) =(.*)" entry "${entry}")
    set(name "${CMAKE_MATCH_1}")
    set(path "${CMAKE_MATCH_2}")
    cmake_path(ABSOLUTE_PATH path NORMALIZE)
    list(LENGTH paths number)
    list(APPEND paths "${path}")
    set(begin ${prefix}_${number})
    string(APPEND data
           "asm(R\"(.pushsection .rodata\n${begin}: .incbin \"${path}\"\n${begin}_end: .popsection)\");\n"
           "extern \"C\" [[gnu::visibility(\"hidden\")]] const char ${begin}[], ${begin}_end[];\n")
    string(APPEND rows "        {\"${name}\", {${begin}, ${begin}_end}},\n")
  endforeach()

  string(REGEX MATCH "^(.*)::(.*)$" function "${function}")
  set(namespace ${CMAKE_MATCH_1})
  set(function ${CMAKE_MATCH_2})
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${prefix}.cc)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include <span>

#include "base/embedded.h"

@data@
namespace @namespace@ {

std::span<const tarnwel::EmbeddedFile> @function@() {
    static const tarnwel::EmbeddedFile files[] = {
@rows@    };
    return files;
}

}
]])
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${paths}")

  add_library(${package}.${function} STATIC ${source})
  # The compiler cache doesn't see what the assembler reads.
  set_target_properties(${package}.${function} PROPERTIES CXX_COMPILER_LAUNCHER "")
  target_link_libraries(${package} INTERFACE ${package}.${function})
endfunction()
