#pragma once

#include <sstream>

#include "Mox/base/Trace.h"

namespace test {

/// Collects what the library traces while it lives.
struct Traced : std::ostringstream {
  Traced() { Mox::traceStreamIs(this); }
  ~Traced() override { Mox::traceStreamIs(nullptr); }
};

}  // namespace test
