# Installs the build into a fresh prefix, then builds and runs the project in this folder against it.
set(work ${BUILD}/package)
file(REMOVE_RECURSE ${work})

function(run)
  execute_process(COMMAND ${ARGN} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${work}/prefix)
run(${CMAKE_COMMAND} -S ${CMAKE_CURRENT_LIST_DIR} -B ${work}/build -G ${GENERATOR}
  -D CMAKE_CXX_COMPILER=${COMPILER}
  -D CMAKE_CXX_FLAGS=${FLAGS}
  -D CMAKE_PREFIX_PATH=${work}/prefix)
run(${CMAKE_COMMAND} --build ${work}/build)
separate_arguments(EMULATOR)
run(${EMULATOR} ${work}/build/package)
run(${EMULATOR} ${work}/build/reflecting)

file(GLOB_RECURSE library ${work}/prefix/libstp.so)
if(NOT library)
  message(FATAL_ERROR "libstp.so is not installed")
endif()
set(ENV{INSTALLED_STP_LIBRARY} ${library})
run(${EMULATOR} ${TESTS} --gtest_filter=Manifest.*)
