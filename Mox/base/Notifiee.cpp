#include "Mox/base/Notifiee.h"

namespace Mox {

void PtrInterface::NotifieeConst::hasNotificationActiveIs(bool active) {
  if (active == active_) return;
  active_ = active;
  if (!active) {
    bool const wasRegistered = registered_;
    isRegisteredNotifieeIs(false);
    reRegister_ = wasRegistered;
  } else if (reRegister_) {
    isRegisteredNotifieeIs(true);
  }
}

}  // namespace Mox
