#pragma once

#include "Mox/base/Ptr.h"

namespace Mox {

/// Base of the objects that hear of changes: reactors, and the wrappers of reflection.
class MOX_API PtrInterface::NotifieeConst : public PtrInterface {
 public:
  bool hasNotificationActive() const { return active_; }
  virtual void hasNotificationActiveIs(bool active) { active_ = active; }

  /// Marks the object for deletion; a marked one hears nothing.
  virtual void moxDoZombieReactors(bool marked) { moxMarkedForDeletionIs(marked); }

 protected:
  NotifieeConst() = default;

 private:
  bool active_ = true;
};

}  // namespace Mox
