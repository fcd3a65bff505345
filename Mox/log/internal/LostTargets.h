#pragma once

#include <unordered_set>

#include "Mox/log/internal/Bindings.h"

namespace Mox::NboAttrLog {

/// Entities that have lost their ids while references here may still hold them. Where the peer took
/// a copy away, it took the references to it as well, and is to get them again.
class LostTargets {
 public:
  explicit LostTargets(Bindings const& table) : table_(table) {}

  void add(Entity const& target) { lost_.insert(&target); }
  /// Makes the references to them owed, where this end announces their holders.
  void oweReferences();
  bool empty() const { return lost_.empty(); }
  void clear() { lost_.clear(); }

 private:
  Bindings const& table_;
  std::unordered_set<Entity const*> lost_;
};

}  // namespace Mox::NboAttrLog
