#pragma once

#include "Mox/base/Export.h"

namespace Mox {

/// Seconds on the monotonic clock that all processes of a machine share, so one of them can compare
/// it with a time that another has written.
MOX_API double now();

}  // namespace Mox
