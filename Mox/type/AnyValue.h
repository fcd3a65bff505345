#pragma once

#include <cstddef>

#include "Mox/type/Table.h"

namespace Mox {

/// A value of a type known only at run time.
class AnyValue {
 public:
  static constexpr std::size_t room = 64;

  explicit AnyValue(ValueOps const& ops) : ops_(ops) { ops.construct(storage_); }
  AnyValue(AnyValue const&) = delete;
  AnyValue& operator=(AnyValue const&) = delete;
  ~AnyValue() {
    if (ops_.destroy) ops_.destroy(storage_);
  }

  void* get() { return storage_; }

 private:
  ValueOps const& ops_;
  alignas(std::max_align_t) unsigned char storage_[room];
};

}  // namespace Mox
