#pragma once

#include "Mox/base/Ptr.h"
#include "Mox/base/String8.h"

namespace Mox {

class ActivityConfig;

/// Base of the objects that hear of changes: reactors, and the wrappers of reflection.
class MOX_API PtrInterface::NotifieeConst : public PtrInterface {
 public:
  /// A word of flags, as a caller gives it to a stream adapter. It converts from and to its number.
  class Mox_BitSet {
   public:
    constexpr Mox_BitSet(std::uint32_t bits = 0) : bits_(bits) {}
    constexpr operator std::uint32_t() const { return bits_; }

    /// The flags that a caller may give; the others are the framework's. A stream adapter ignores
    /// 0x10, 0x20 and 0x2000 as well, the marks of its running state.
    static constexpr std::uint32_t notificationBitMask() { return 0xFA8FFFFF; }

   private:
    std::uint32_t bits_;
  };

  /// Watches that object from now on, or nothing. A wrapper of a value watches nothing, ever.
  virtual void notifierIs(Ptr<PtrInterface const> const&) {}
  /// The name of what it watches; empty for nothing.
  virtual String8 name() const { return {}; }

  /// A reactor hears of changes while it is registered, and also of the one that is being told when
  /// it is unregistered.
  bool isRegisteredNotifiee() const { return registered_; }
  virtual void isRegisteredNotifieeIs(bool registered) const {
    bool const waits = !active_ && moxMarkedForDeletion();
    if (waits) reRegister_ = registered;
    registered_ = registered && !waits;
  }

  /// Switching off unregisters the object; switching on registers it if it was registered before.
  bool hasNotificationActive() const { return active_; }
  virtual void hasNotificationActiveIs(bool active);
  /// Marks the object for deletion; a marked one hears nothing, unless somebody switches it on. If
  /// it is registered or unregistered meanwhile, that counts from the moment at which it loses the
  /// mark.
  virtual void moxDoZombieReactors(bool marked) {
    moxMarkedForDeletionIs(marked);
    if (marked && registered_) isRegisteredNotifieeIs(true);  // it may have been off already
  }

  /// The object that it acts for: itself, unless it listens on behalf of another one.
  virtual Ptr<NotifieeConst> moxReactor() const { return moxRawReactor(); }
  virtual NotifieeConst* moxRawReactor() const { return const_cast<NotifieeConst*>(this); }
  /// True of the attribute log's adapters and of nothing else.
  virtual bool isStreamAdapter() const { return false; }
  /// Replaces the flags that a caller may give. Only a stream adapter has any.
  virtual void mox_bitSetIs(Mox_BitSet) {}

  /// Tells a wrapper that an attribute has changed as a whole. A reactor has a handler for each
  /// attribute instead.
  virtual void onAttribute(AttributeId) {}
  /// Reports the changes that it has held back. The library has no activities to configure.
  virtual void handleNotification(ActivityConfig* = nullptr) {}
  /// A handler has raised an exception, for the attribute with that number. What this raises in
  /// turn reaches the caller of the setter; at the end of an entity there is none to catch it.
  virtual void onNotificationException(AttributeId) { onNotificationException(); }
  /// The same for whoever does not need the number.
  virtual void onNotificationException() {}
  virtual void onZeroReferences() {}

 protected:
  NotifieeConst() = default;

 private:
  bool active_ : 1 = true;
  mutable bool registered_ : 1 = false;
  mutable bool reRegister_ : 1 = false;  // when it is switched on again
};

}  // namespace Mox
