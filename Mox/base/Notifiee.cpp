#include "Mox/base/Notifiee.h"

namespace Mox {

void PtrInterface::NotifieeConst::hasNotificationActiveIs(bool active) {
  if (active == active_) return;
  active_ = active;
  if (!active) {
    reRegister_ = registered_;
    isRegisteredNotifieeIs(false);
  } else if (reRegister_) {
    isRegisteredNotifieeIs(true);
  }
}

}  // namespace Mox
