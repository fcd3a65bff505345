#pragma once

// The constructor arguments of an entity on an attribute log.

#include <functional>
#include <list>

#include "Mox/entity/OwnedCollection.h"

namespace Mox {

/// Visits the entities that the constructor arguments of an entity point to.
template <class Visit>
void forArgumentTargets(Entity& entity, Visit&& visit) {
  entity.fwkType()->table().forEachArgument([&](MoxAttr const& attribute) {
    if (!attribute.type->target) return;
    if (Entity* const target = attribute.type->target(attribute.field(&entity))) visit(*target);
  });
}

/// Writes the constructor arguments of an entity: the name if it has one, then the others in order,
/// a reference as `idOf(target)` or 0. A member that its collection announces goes without the name
/// if `members` takes none.
template <class IdOf>
void writeConstructorArguments(Ptr<NboAttrLog::Out> const& out, Entity& entity,
                               EntityCollection const* members, IdOf const& idOf) {
  TypeTable const& table = entity.fwkType()->table();
  if (members ? members->takesName() : !table.isNameless) out << entity.moxName();
  table.forEachArgument([&](MoxAttr const& attribute) {
    void const* const value = attribute.field(&entity);
    if (!attribute.type->target) return attribute.type->write(out, value);
    Entity const* const target = attribute.type->target(value);
    out->put(target ? idOf(*target) : NboAttrLog::EntityId());
  });
}

/// Refuses a received key that is not equal to itself, as one with a NaN: it would never be found
/// again, and a walk that stops there would not end.
inline void needKey(Collection const& members, void const* key) {
  if (!members.keyOps().equals(key, key)) throwRangeException("a key that equals no other");
}

/// The same arguments, received. Each is checked against the limit of its type.
class ReceivedArguments {
 public:
  /// Finds the entity of that type that has an id, or null.
  using Targets = std::function<Entity*(NboAttrLog::EntityId, TypeTable const&)>;

  /// Of an entity that is announced by itself or in a directory.
  ReceivedArguments(TypeTable const& table, NboAttrLog::In* in, Targets const& targets = {})
      : ReceivedArguments(table, !table.isNameless, in, targets) {}
  /// Of a member that its collection announces.
  ReceivedArguments(EntityCollection const& members, NboAttrLog::In* in, Targets const& targets)
      : ReceivedArguments(members.memberTable(), members.takesName(), in, targets) {
    key_ = members.keyAmong(name_, others_);
    needKey(members, key_);
  }
  ReceivedArguments(ReceivedArguments const&) = delete;
  ReceivedArguments& operator=(ReceivedArguments const&) = delete;

  Name const& name() const { return name_; }
  /// The key of the member that they make.
  void const* key() const { return key_; }
  std::span<void const* const> others() const { return others_; }

  /// The id of a reference whose target was not found, or 0.
  NboAttrLog::EntityId unknownId() const { return unknownId_; }

  /// Whether the entity is of exactly that type and was made with the same ones, bit for bit.
  bool equal(TypeTable const& type, Entity& entity) const;
  /// The same, whatever its references point to.
  bool equalButForReferences(TypeTable const& type, Entity& entity) const;
  /// Whether find-or-create would find the entity by them. It finds none by a NaN.
  bool find(TypeTable const& type, Entity& entity) const;

 private:
  using Match = bool (*)(ValueOps const& type, void const* held, void const* received);

  ReceivedArguments(TypeTable const& table, bool hasName, NboAttrLog::In* in,
                    Targets const& targets);
  /// Whether the entity has that type and this name, and each of its other arguments matches.
  bool all(Match matches, TypeTable const& type, Entity& entity) const;

  bool const hasName_;
  Name const name_;
  void const* key_ = &name_;
  NboAttrLog::EntityId unknownId_ = 0;
  std::list<AnyValue> values_;  // an empty one allocates nothing
  std::vector<void const*> others_;
};

}  // namespace Mox
