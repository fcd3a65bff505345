#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "Mox/base/PtrInterface.h"

namespace Mox {

/// A counted pointer, or null. On a type that is not counted it counts and owns nothing.
template <class T>
class Ptr {
 public:
  Ptr() = default;
  Ptr(std::nullptr_t) {}
  [[gnu::always_inline]] Ptr(T* object) : object_(object) { take(); }
  [[gnu::always_inline]] Ptr(Ptr const& other) : object_(other.object_) { take(); }
  Ptr(Ptr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*>
  [[gnu::always_inline]] Ptr(Ptr<U> const& other) : object_(other.get()) { take(); }
  /// A cast at run time: null when the object is no T.
  template <class U>
  requires(!std::is_convertible_v<U*, T*>) explicit Ptr(Ptr<U> const& other)
      : object_(dynamic_cast<T*>(other.get())) {
    take();
  }
  [[gnu::always_inline]] ~Ptr() { drop(); }

  Ptr& operator=(Ptr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  /// Takes over the one reference of a new object.
  static Ptr adopt(T* object) {
    Ptr ptr;
    ptr.object_ = object;
    return ptr;
  }

  T& operator*() const { return *object_; }
  T* operator->() const { return object_; }
  T* get() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

  friend bool operator==(Ptr const& a, Ptr const& b) { return a.object_ == b.object_; }
  friend bool operator==(Ptr const& a, std::nullptr_t) { return a.object_ == nullptr; }

 private:
  static constexpr bool counted() { return std::is_base_of_v<PtrInterface, T>; }
  [[gnu::always_inline]] void take() const {
    if constexpr (counted()) {
      if (object_) object_->referenceNew();
    }
  }
  [[gnu::always_inline]] void drop() const {
    if constexpr (counted()) {
      if (object_) object_->referenceDel();
    }
  }

  T* object_ = nullptr;
};

/// Makes a counted object and hands out its one reference.
template <class T, class... Args>
Ptr<T> make(Args&&... args) {
  static_assert(std::is_base_of_v<PtrInterface, T>, "nothing would delete what is not counted");
  return Ptr<T>::adopt(new T(std::forward<Args>(args)...));
}

}  // namespace Mox
