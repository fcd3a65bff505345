# model_library(<target> <file>.model ...)
#
# Compiles the model files, given in start-up order, and adds the result to the library <target>.
# "Stp/StpTypes.model" becomes "Stp/StpTypes.h" for everyone who links the library. Call it once for
# a library, in the folder that creates the target and after its target_link_libraries(): its models
# may name the types of the libraries that it links.
function(model_library target)
  set(generated ${PROJECT_BINARY_DIR}/generated)
  set(models)
  set(headers)
  set(sources)
  foreach(model IN LISTS ARGN)
    cmake_path(ABSOLUTE_PATH model NORMALIZE)
    cmake_path(RELATIVE_PATH model BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
    list(APPEND models ${model})
    cmake_path(REMOVE_EXTENSION model LAST_ONLY)
    list(APPEND headers ${generated}/${model}.h)
    list(APPEND sources ${generated}/${model}.cpp)
  endforeach()
  list(APPEND sources ${generated}/${target}Models.cpp)  # registers them all

  # MODEL_FILES of a library are its own and all that it can name, in start-up order.
  set(used)
  get_property(libraries TARGET ${target} PROPERTY LINK_LIBRARIES)
  foreach(library IN LISTS libraries)
    if(TARGET ${library})
      get_property(files TARGET ${library} PROPERTY MODEL_FILES)
      list(APPEND used ${files})
    endif()
  endforeach()
  list(REMOVE_DUPLICATES used)
  set(inputs ${used} ${models})
  set_property(TARGET ${target} PROPERTY MODEL_FILES ${inputs})

  list(TRANSFORM inputs PREPEND ${PROJECT_SOURCE_DIR}/)
  add_custom_command(
    OUTPUT ${headers} ${sources}
    COMMAND modelc ${generated} . ${target} ${models} --uses ${used}
    DEPENDS modelc ${inputs}
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    COMMENT "Compiling the models of ${target}"
    VERBATIM)
  target_sources(${target}
    PRIVATE ${sources}
    PUBLIC FILE_SET generated TYPE HEADERS BASE_DIRS ${generated} FILES ${headers})
endfunction()
