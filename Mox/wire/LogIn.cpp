#include "Mox/wire/LogIn.h"

#include "Mox/base/Exception.h"

namespace Mox::NboAttrLog {

String8 In::nextString() {
  std::uint32_t const length = nextU32();
  return std::string_view(reinterpret_cast<char const*>(nextBytes(length)), length);
}

void In::premature() { throwRangeException("premature end of record"); }

}  // namespace Mox::NboAttrLog
