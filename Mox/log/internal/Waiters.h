#pragma once

#include <unordered_map>

#include "Mox/log/internal/Bindings.h"

namespace Mox::NboAttrLog {

/// Who waits for whom: the keys that cannot be written before an entity has an id on the log.
class Waiters {
 public:
  explicit Waiters(Bindings const& table);
  ~Waiters();

  /// Sets a key aside until the entity is announced, leaves its collection or ends, and notes in it
  /// whether the entity is expected to be announced.
  void wait(KeyDebt& debt, Entity& awaited);
  /// The entity has got an id, or has lost one.
  void wake(Entity const& entity) {
    if (!waiters_.empty()) wakeKeys(entity);
  }
  /// Something that was going to be announced may not be after all: the keys that expect an entity
  /// are to look again.
  void recheck() { isRecheckDue_ = !waiters_.empty(); }
  void recheckIfDue() {
    if (isRecheckDue_) wakeExpecting();
  }
  void clear();

 private:
  class Waiter;

  bool isExpected(Entity& entity) const;
  /// Whether it is in the tree of one of the log's directories, where it can be found again.
  bool mayReturn(Entity& entity) const;
  void wakeKeys(Entity const& entity);
  void wakeExpecting();

  Bindings const& table_;
  std::unordered_map<Entity const*, Ptr<Waiter>> waiters_;
  bool isRecheckDue_ = false;
  bool hasOwnerMoved_ = false;  // of an awaited entity, since they looked last
};

}  // namespace Mox::NboAttrLog
