#pragma once

#include <iosfwd>

#include "Mox/base/String8.h"

namespace Mox {

/// Where the library reports what it could not do; nowhere unless a stream is set.
MOX_API void traceStreamIs(std::ostream* stream);
MOX_API void trace(String8 const& text);

}  // namespace Mox
