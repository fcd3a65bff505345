#pragma once

#include <atomic>
#include <cstdint>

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

/// A number of references that follows `enableThreadSafePointers`.
class RefCount {
 public:
  explicit RefCount(std::uint32_t count) : count_(count) {}

  std::uint32_t value() const { return count_.load(std::memory_order_relaxed); }

  [[gnu::always_inline]] void inc() {
    if (VFPtrInterface::enableThreadSafePointers) [[unlikely]] {
      count_.fetch_add(1, std::memory_order_relaxed);
    } else {
      count_.store(value() + 1, std::memory_order_relaxed);
    }
  }

  /// Returns the references that are left.
  [[gnu::always_inline]] std::uint32_t dec() {
    if (VFPtrInterface::enableThreadSafePointers) [[unlikely]] {
      return count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    }
    std::uint32_t const left = value() - 1;
    count_.store(left, std::memory_order_relaxed);
    return left;
  }

 private:
  std::atomic<std::uint32_t> count_;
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
    if (references_.dec() == 0) [[unlikely]]
      lastReferenceDel();
  }

  /// A non-destructing object outlives its last reference. Clearing the mark of an object that
  /// nobody refers to ends it.
  bool isNondestructing() const { return nondestructing_; }
  virtual void isNondestructingIs(bool nondestructing);

  /// A mark for whoever holds the object. A log clears it on a member that the peer announces.
  bool moxMarkedForDeletion() const { return markedForDeletion_; }
  void moxMarkedForDeletionIs(bool marked) const { markedForDeletion_ = marked; }

  /// Called once the last reference is gone, before the object is destroyed. References taken and
  /// dropped meanwhile do no harm; one that is kept postpones the end until it is dropped.
  virtual void zeroReferencesIs(bool zero);

 protected:
  PtrInterface() = default;
  /// Called when the end has come: lets go of the objects that it holds, while it is still whole.
  /// Here, too, a reference may be kept.
  virtual void moxMembersDel() {}
  ~PtrInterface() override = default;

 private:
  friend class Entity;  // its table has a row for the non-destructing mark

  void lastReferenceDel() const;

  mutable RefCount references_{1};
  mutable bool markedForDeletion_ = false;
  mutable bool told_ = false;  // `zeroReferencesIs` is called once for each end
  bool nondestructing_ = false;
};

/// Base of objects that are not counted, such as layouts over a foreign buffer.
class MOX_API NrcPtrInterface {
 public:
  static TypeTable const moxTable;
  static MoxType* _fwkType();
};

}  // namespace Mox
