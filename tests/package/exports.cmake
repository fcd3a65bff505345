# Every C++ symbol that the libraries export must belong to one of our namespaces.
set(ours "^_Z(GV|T[ISTV]|T[hv][n0-9_]+)?Z?N[KRO]*(3Mox|5Movra|8Bridging|9Interface|3Cli|3Stp)")

foreach(library IN LISTS LIBRARIES)
  execute_process(COMMAND ${NM} -D --defined-only --format=just-symbols ${library}
    OUTPUT_VARIABLE symbols COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX MATCHALL "_Z[^\n]+" symbols "${symbols}")
  if(NOT symbols)
    message(SEND_ERROR "${library} exports nothing")
  endif()
  list(FILTER symbols EXCLUDE REGEX "${ours}")
  if(symbols)
    list(JOIN symbols "\n  " symbols)
    message(SEND_ERROR "${library} exports foreign symbols:\n  ${symbols}")
  endif()
endforeach()
