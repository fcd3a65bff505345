#pragma once

#include <deque>
#include <unordered_map>

#include "Mox/log/internal/Binding.h"

namespace Mox::NboAttrLog {

/// The bindings of one log by id, those that have ended, and whose turn it is to write.
class AdapterTable {
 public:
  using Bindings = std::unordered_map<EntityId, Ptr<Binding>>;
  /// What the peer has not been told yet: that an entity has ended here, or has never been here.
  struct Gone {
    EntityId entity;
    Ending ending;
  };

  AdapterTable(Binding::Log& log, Ptr<Out> const& out);
  ~AdapterTable();

  /// Binds the two directories; either may be null.
  void open(Entity* published, Entity* replicas, std::uint32_t flags);
  /// Ends the log. The directories are detached; the other bindings are the caller's to detach.
  Bindings close();
  bool isClosed() const { return closed_; }

  /// The binding that applies the peer's announcements to the directory of replicas, or null.
  Binding* replicator() const { return replicator_.get(); }
  /// Null for an unknown id, and for that of the directories.
  Binding* binding(EntityId id) const {
    auto const found = bindings_.find(id);
    return found == bindings_.end() ? nullptr : found->second.get();
  }
  Binding* binding(Entity const& entity) const {
    return static_cast<Binding*>(entity.moxNboAttrLogSa(out_));
  }
  /// The bindings that the entity's members have on this log.
  std::vector<Ptr<Binding>> members(Binding const& owner) const;

  EntityId newId() { return ownId(++lastSerial_); }
  /// Binds the entity, and wakes those that wait for it.
  Binding& bindingIs(Entity& entity, EntityId id, std::uint32_t flags);
  /// Takes it off the log without a word to the peer.
  void bindingDel(Binding& binding);

  /// Takes it off the log; the peer is to hear that the entity has ended.
  void end(Binding& binding);
  /// Ends the binding of an entity that lives on, and those that this end announced below it.
  void forget(Binding& binding);
  /// The peer is to hear that there is no entity here for an id that it has announced.
  void refuse(EntityId id);
  /// The peer is to hear that this end has let go of the id.
  void goneIs(EntityId id) { gone_.push_back({id, Ending::ended}); }
  /// The latest end that the peer has not been told of, or null. It stays until `goneDel`.
  Gone const* nextGone() const { return gone_.empty() ? nullptr : &gone_.back(); }
  void goneDel() { gone_.pop_back(); }

  /// The peer has lost an entity that is still here.
  void missedIs(Entity const& entity) { missed_.insert(&entity); }
  /// Makes the references to those entities owed, where this end announces their holders.
  void oweMissed();

  /// Puts a binding that owes something at the end of the queue, unless it stands there.
  void flowOutIs(Binding& binding);
  bool hasTurns() const { return !flowing_.empty(); }
  /// Takes the first from the queue; null if it owes nothing any more.
  Ptr<Binding> takeTurn();
  /// Gives the binding a turn when the target of its reference is announced, or will not be.
  void wait(Binding const& binding, Entity& target);
  /// Whether a collection on this log will announce the entity.
  bool isExpected(Entity const& entity) const;

 private:
  class Waiter;

  void wake(Entity const& target);

  Binding::Log& log_;
  Ptr<Out> const& out_;
  bool closed_ = false;
  Ptr<Binding> publisher_;  // announces the entities of the published directory
  Ptr<Binding> replicator_;
  Bindings bindings_;
  std::uint64_t lastSerial_ = 0;
  std::vector<Gone> gone_;
  std::unordered_set<Entity const*> missed_;
  std::deque<Ptr<Binding>> flowing_;
  std::unordered_map<Entity const*, Ptr<Waiter>> waiters_;  // by the entity they wait for
};

}  // namespace Mox::NboAttrLog
