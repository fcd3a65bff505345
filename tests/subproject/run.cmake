# Configures the project in this folder, which asks for 32 bits in one way or the other, and reads
# how its source and ours would be compiled. Nothing is built or linked, so 32-bit libraries may be
# missing.
function(check)
  set(work ${BUILD}/subproject)
  file(REMOVE_RECURSE ${work})
  execute_process(COMMAND ${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -B ${work} -G ${GENERATOR}
    -D CMAKE_CXX_COMPILER=${COMPILER} -D CMAKE_EXPORT_COMPILE_COMMANDS=ON
    -D CMAKE_TRY_COMPILE_TARGET_TYPE=STATIC_LIBRARY ${ARGN}
    COMMAND_ERROR_IS_FATAL ANY)
  foreach(target agent mox stp)
    file(STRINGS ${work}/compile_commands.json commands REGEX "\"command\".*/${target}\\.dir/")
    if(NOT commands)
      message(SEND_ERROR "${ARGN}: nothing is compiled for ${target}")
    endif()
    list(FILTER commands EXCLUDE REGEX " -m32 .*-msse2 -mfpmath=sse ")
    if(commands)
      message(SEND_ERROR "${ARGN}: ${target} would keep doubles in wide registers: ${commands}")
    endif()
  endforeach()
endfunction()

check(-DCMAKE_CXX_FLAGS=-m32 -DBUILD_TESTING=ON)
check(-DOPTIONS=-m32 -DCMAKE_INSTALL_PREFIX=)  # an empty prefix fills a root file system
