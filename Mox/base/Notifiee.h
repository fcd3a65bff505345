#pragma once

#include "Mox/base/Ptr.h"

namespace Mox {

/// Base of the objects that hear of changes: reactors, and the wrappers of reflection.
class MOX_API PtrInterface::NotifieeConst : public PtrInterface {
 public:
  /// A word of flags, as a caller gives it to a stream adapter. It converts from and to its number.
  class Mox_BitSet {
   public:
    constexpr Mox_BitSet(std::uint32_t bits = 0) : bits_(bits) {}
    constexpr operator std::uint32_t() const { return bits_; }

    /// The flags that a caller may give; the others are the framework's.
    static constexpr std::uint32_t notificationBitMask() { return 0xFA8FFFFF; }

   private:
    std::uint32_t bits_;
  };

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
