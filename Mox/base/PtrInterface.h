#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "Mox/base/Export.h"

namespace Mox {

class MoxType;
struct TypeTable;

/// The number of an attribute within its type.
using AttributeId = std::int32_t;

/// Root of the counted objects.
class MOX_API VFPtrInterface {
 public:
  /// Reference counts change atomically only while this is set. Set it before the second thread.
  static bool enableThreadSafePointers;

  virtual ~VFPtrInterface() = default;

 protected:
  VFPtrInterface() = default;
};

/// A number of references that follows `enableThreadSafePointers`. It is held as a plain one, since
/// a compiler combines its changes, but not those of a `std::atomic`.
class RefCount {
 public:
  explicit RefCount(std::uint32_t count) : count_(count) {}

  std::uint32_t value() const { return std::atomic_ref(count_).load(std::memory_order_relaxed); }

  [[gnu::always_inline]] void inc() {
    if (VFPtrInterface::enableThreadSafePointers) [[unlikely]] {
      std::atomic_ref(count_).fetch_add(1, std::memory_order_relaxed);
    } else {
      ++count_;
    }
  }

  /// Returns whether no reference is left.
  [[gnu::always_inline]] bool dec() {
    if (VFPtrInterface::enableThreadSafePointers) [[unlikely]] {
      return std::atomic_ref(count_).fetch_sub(1, std::memory_order_acq_rel) == 1;
    }
    return --count_ == 0;
  }

 private:
  mutable std::uint32_t count_;  // `std::atomic_ref` takes nothing const
};

/// A counted object. A new one has one reference, which `Mox::make` hands to a `Ptr`.
class MOX_API PtrInterface : public VFPtrInterface {
 public:
  class NotifieeConst;

  PtrInterface(PtrInterface const&) = delete;
  PtrInterface& operator=(PtrInterface const&) = delete;

  static TypeTable const moxTable;
  static MoxType* _fwkType();
  virtual MoxType* fwkType() const { return _fwkType(); }

  std::uint32_t references() const { return references_.value(); }
  [[gnu::always_inline]] void referenceNew() const { references_.inc(); }
  [[gnu::always_inline]] void referenceDel() const {
    if (references_.dec()) [[unlikely]]
      lastReferenceDel();
  }

  /// A non-destructing object outlives its last reference. Clearing the mark of an object that
  /// nobody refers to ends it.
  bool isNondestructing() const { return nondestructing_; }
  virtual void isNondestructingIs(bool nondestructing);

  /// A mark for whoever holds the object. A log clears it on a member that the peer announces.
  bool moxMarkedForDeletion() const { return markedForDeletion_; }
  void moxMarkedForDeletionIs(bool marked) const { markedForDeletion_ = marked; }

  /// Whether nobody keeps it any more, and it only lasts until the library's calls of it are over.
  bool moxIsDropped() const { return references() == 0 && !nondestructing_; }

  /// Called once the last reference is gone, before the object is destroyed. References taken and
  /// dropped meanwhile do no harm; one that is kept postpones the end until it is dropped.
  virtual void zeroReferencesIs(bool zero);

 protected:
  class Call;

  PtrInterface() = default;
  /// Called when the end has come: lets go of the objects that it holds, while it is still whole.
  /// Here, too, a reference may be kept.
  virtual void moxMembersDel() {}
  /// Ends the object, which nobody refers to, unless one of those that it calls keeps a reference.
  virtual void moxEnd();
  ~PtrInterface() override = default;

 private:
  friend class Entity;  // its table has a row for the non-destructing mark

  enum class Stage : std::uint8_t {
    lives,
    called,  // by a `Call`, or by its destructors: dropping its last reference does not end it now
    told,    // that its end has come; `zeroReferencesIs` is called once for each
  };

  void lastReferenceDel() const;

  mutable RefCount references_{1};
  mutable bool markedForDeletion_ = false;
  mutable Stage stage_ = Stage::lives;
  bool nondestructing_ = false;
};

/// Keeps an object in being while the library calls it or is about to. This is no reference, so the
/// library sees when the object has been dropped. Calls of one object end in reverse order, and the
/// outermost one ends a dropped object.
class PtrInterface::Call {
 public:
  [[gnu::always_inline]] explicit Call(PtrInterface const& object)
      : object_(object), outer_(std::exchange(object.stage_, Stage::called)) {}
  Call(Call const&) = delete;
  Call& operator=(Call const&) = delete;
  [[gnu::always_inline]] ~Call() {
    object_.stage_ = outer_;
    if (object_.references() == 0) [[unlikely]]
      object_.lastReferenceDel();
  }

 private:
  PtrInterface const& object_;
  Stage const outer_;
};

/// Base of objects that are not counted, such as layouts over a foreign buffer.
class MOX_API NrcPtrInterface {
 public:
  static TypeTable const moxTable;
  static MoxType* _fwkType();
};

}  // namespace Mox
