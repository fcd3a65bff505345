/*
 * Tells whether the last restart was under two minutes ago.
 */
#include "Mox/base/Time.h"
#include "Stp/StpStatus.h"

namespace Stp {

bool Status::recentlyRestarted() const {
  constexpr double recent = 120;  // seconds
  return lastRestart() + recent > Mox::now();
}

}  // namespace Stp
