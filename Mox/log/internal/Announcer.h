#pragma once

#include "Mox/log/internal/Waiters.h"
#include "Mox/log/internal/Wholeness.h"

namespace Mox::NboAttrLog {

/// Gives entities their ids on the log, when the first record is written that names them. Each gets
/// a binding, which owes its whole state.
class Announcer {
 public:
  Announcer(Bindings& table, Waiters& waiters, RecordWriter& writer, Wholeness& wholeness)
      : table_(table), waiters_(waiters), writer_(writer), wholeness_(wholeness) {}

  /// Writes what a key of a collection holds, or that it holds nothing. Returns null, or the entity
  /// that must have an id first. What a first state announces becomes part of it.
  Entity* writeKey(Binding& binding, MoxAttr const& attribute, void const* key,
                   Ptr<FirstState> const& of = nullptr);
  /// Sees to it that the entities which an entity's constructor arguments point to have ids. Those
  /// without an owner are announced, with the flags and the channel entry of `holder`. Returns
  /// null, or the entity that must have an id first.
  Entity* nameArguments(Binding const& holder, Entity& entity, Ptr<FirstState> const& of = nullptr);
  /// Announces an entity by itself, once its arguments are named.
  Binding& writeOrphan(Entity& entity, std::uint32_t flags, Ptr<Binding::ChannelEntry> channel,
                       Ptr<FirstState> const& of = nullptr);

  /// The end of an entity's id is still owed, or that of the peer's for an equal one. Should the
  /// entity be announced before that is paid, the end comes first, or the peer would take it for
  /// another one and replace its copy.
  void formerIdIs(Entity const* entity, EntityId id, Ending ending = Ending::ended) {
    formerIds_[entity] = {id, ending};
  }
  void formerIdDel(Entity const* entity, EntityId id);

 private:
  /// Whether a record can name the entity.
  bool isNamed(Entity const& target) const;
  /// Whether an entity without an id is announced by itself.
  bool isOrphan(Entity& entity) const;
  /// The same as `nameArguments`, for one target.
  Entity* nameTarget(Binding const& holder, Entity& target, Ptr<FirstState> const& of);
  Entity* writeReference(Binding& binding, MoxAttr const& attribute, void const* key,
                         Entity& target, Ptr<FirstState> const& of);
  Entity* writeMember(Binding& owner, MoxAttr const& attribute, void const* key, Entity& member,
                      Ptr<FirstState> const& of);
  Binding& bindNew(Entity& entity, EntityId id, std::uint32_t flags,
                   Ptr<Binding::ChannelEntry> channel, Ptr<FirstState> const& of);
  void writeFormerEnd(Entity const& entity);

  Bindings& table_;
  Waiters& waiters_;
  RecordWriter& writer_;
  Wholeness& wholeness_;
  std::unordered_map<Entity const*, std::pair<EntityId, Ending>> formerIds_;
};

}  // namespace Mox::NboAttrLog
