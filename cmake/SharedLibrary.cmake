# shared_library(<target> <folder>...)
#
# Builds one shared library from all sources in the given top-level folders and installs it with
# their headers, but for those in an internal/ folder, as part of the Stp package.
function(shared_library target)
  list(TRANSFORM ARGN PREPEND ${PROJECT_SOURCE_DIR}/ OUTPUT_VARIABLE folders)
  list(TRANSFORM folders APPEND /*.cpp OUTPUT_VARIABLE sources)
  list(TRANSFORM folders APPEND /*.h OUTPUT_VARIABLE headers)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${sources})
  file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${headers})
  list(FILTER headers EXCLUDE REGEX "/internal/[^/]*$")

  add_library(${target} SHARED ${sources})
  add_library(Stp::${target} ALIAS ${target})
  target_sources(${target} PUBLIC
    FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR} FILES ${headers}
    FILE_SET generated TYPE HEADERS BASE_DIRS ${PROJECT_BINARY_DIR}/generated)
  target_compile_features(${target} PUBLIC cxx_std_20)

  # A change passes through many small functions of the library, none of which a program replaces.
  target_compile_options(${target} PRIVATE -fno-semantic-interposition)
  target_link_options(${target} PRIVATE -Wl,-Bsymbolic-functions)

  # Objects and type records of a library stay referenced by others, so it is never unloaded.
  set(exports ${PROJECT_SOURCE_DIR}/cmake/exports.map)
  target_link_options(${target} PRIVATE -Wl,-z,nodelete -Wl,--version-script=${exports})
  if(NOT CMAKE_CXX_FLAGS MATCHES "-fsanitize")
    target_link_options(${target} PRIVATE -Wl,-z,defs)
  endif()
  set_target_properties(${target} PROPERTIES
    VERSION ${PROJECT_VERSION}
    SOVERSION ${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR}
    INSTALL_RPATH $ORIGIN
    LINK_DEPENDS ${exports})

  # CMake 3.25 exports the headers' folder as one below the prefix, even if it is absolute.
  set(include ${CMAKE_INSTALL_INCLUDEDIR})
  if(IS_ABSOLUTE "${include}")
    file(RELATIVE_PATH include "${CMAKE_INSTALL_PREFIX}/" ${include})  # the prefix may be empty
  endif()
  install(TARGETS ${target} EXPORT Stp
    LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
    FILE_SET HEADERS DESTINATION ${include}
    FILE_SET generated DESTINATION ${include})
endfunction()
