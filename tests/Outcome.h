#pragma once

#include <cxxabi.h>

#include <cstdlib>
#include <string>
#include <typeinfo>

#include "Mox/base/Exception.h"

/// The text that an action answers, or the error that it raises: "Mox::RangeException: PortState".
/// So one table of cases holds both.
template <class Action>
std::string outcome(Action&& action) {
  try {
    return std::string(Mox::String8(action()).view());
  } catch (Mox::Exception const& error) {
    char* const name = abi::__cxa_demangle(typeid(error).name(), nullptr, nullptr, nullptr);
    std::string const text = std::string(name) + ": " + error.what();
    std::free(name);
    return text;
  }
}
