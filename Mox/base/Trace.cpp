#include "Mox/base/Trace.h"

#include <ostream>

namespace Mox {

static std::ostream* traceStream = nullptr;

void traceStreamIs(std::ostream* stream) { traceStream = stream; }

void trace(String8 const& text) {
  if (traceStream) *traceStream << text << std::endl;
}

}  // namespace Mox
