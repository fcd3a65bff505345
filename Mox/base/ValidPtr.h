#pragma once

#include "Mox/base/Exception.h"
#include "Mox/base/Ptr.h"

namespace Mox {

/// A counted pointer that is never null. Making one from null raises a range error.
template <class T>
class ValidPtr {
 public:
  ValidPtr(T* object) : ptr_(object) {
    if (!object) throwRangeException("null ValidPtr");
  }
  template <class U>
  requires std::is_convertible_v<U*, T*> ValidPtr(Ptr<U> const& other) : ValidPtr(other.get()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> ValidPtr(ValidPtr<U> const& other) : ptr_(other.get()) {}
  // It is copied where another pointer would be moved: a move would leave it null.
  ValidPtr(ValidPtr const&) = default;
  ValidPtr& operator=(ValidPtr const&) = default;

  T& operator*() const { return *ptr_; }
  T* operator->() const { return ptr_.get(); }
  T* get() const { return ptr_.get(); }
  template <class U>
  requires std::is_convertible_v<T*, U*>
  operator Ptr<U>() const { return ptr_; }

  friend bool operator==(ValidPtr const&, ValidPtr const&) = default;
  friend bool operator==(ValidPtr const& a, Ptr<T> const& b) { return a.ptr_ == b; }
  friend bool operator==(ValidPtr const& a, T const* b) { return a.get() == b; }

 private:
  Ptr<T> ptr_;
};

}  // namespace Mox
