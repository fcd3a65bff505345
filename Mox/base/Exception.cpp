#include "Mox/base/Exception.h"

namespace Mox {

String8 currentErrorText() {
  try {
    if (std::current_exception()) throw;
  } catch (std::exception const& error) {
    return error.what();
  } catch (...) {
  }
  return "an unknown error";
}

void throwRangeException(String8 const& text) { throw RangeException(text); }
void throwInternalException(String8 const& text) { throw InternalException(text); }

}  // namespace Mox
