#include "Mox/log/internal/Members.h"

namespace Mox::NboAttrLog {

namespace {

EntityCollection& membersOf(Binding const& owner, MoxAttr const& attribute) {
  return static_cast<EntityCollection&>(owner.collection(attribute));
}

/// Raises a range error unless the id is one that the peer may give.
void needPeersId(EntityId id) {
  if (isReserved(id) || isOwn(id)) throwRangeException("an announcement without an id");
}

/// Clears the mark that keeps a replica for ever: it came from the peer, which has no more of it.
void letGo(Entity& replica) {
  Ptr<Entity> const held(&replica);
  replica.fwkType()->table().forEach([&](MoxAttr const& attribute) {
    if (attribute.kind != MoxAttr::Kind::owned) return;
    auto const& members = static_cast<EntityCollection&>(Collection::of(replica, attribute));
    for (MapIterator at(members); at; at.advance()) letGo(*members.entityOf(*at.member()));
  });
  replica.isNondestructingIs(false);
}

}  // namespace

void Members::receiveMember(Binding& owner, MoxAttr const& attribute,
                            Announcement const& announced) {
  Name const& name = announced.arguments.name();
  auto const change = [&] {
    EntityCollection& members = membersOf(owner, attribute);
    Ptr<Entity> member(members.entity(name));
    if (Binding* const known = table_.binding(announced.id)) {
      member = idIsKnown(owner, announced, *known, member);
    } else {
      needPeersId(announced.id);
      member = member ? nameIsKnown(owner, attribute, announced, std::move(member))
                      : neitherIsKnown(owner, attribute, announced);
    }
    if (!member) return;
    if (MapMember const* const entry = members.find(&name)) entry->moxMarkedForDeletionIs(false);
    if (Binding* const binding = table_.binding(*member)) binding->confirmed(true);
  };
  try {
    conflicts_.apply(owner, attribute, &name, change);
  } catch (...) {
    if (owner.isBound() && owner.isAnnouncer()) table_.refuse(announced.id);
    throw;
  }
}

Ptr<Entity> Members::idIsKnown(Binding& owner, Announcement const& announced, Binding& known,
                               Ptr<Entity> const& member) {
  if (member && known.entity() == member.get()) return member;
  Ptr<Entity> const other(known.entity());
  if (owner.isAnnouncer() || !announced.arguments.equal(announced.type, *other)) {
    throwRangeException("an announcement under the id of another entity");
  }
  // This end removed the member, and the peer announced it again before it had read that. The
  // entity lives on here outside its collection, so its id cannot serve a new member. The peer
  // hears that the id is gone, and announces what it still has under a new one.
  table_.forget(known);
  if (!isOwn(announced.id)) letGo(*other);
  return nullptr;
}

Ptr<Entity> Members::nameIsKnown(Binding& owner, MoxAttr const& attribute,
                                 Announcement const& announced, Ptr<Entity> member) {
  Name const& name = announced.arguments.name();
  Binding* const binding = table_.binding(*member);
  // Each end made a member of that name before it had read of the other's. If each took the
  // other's they would swap them, so the end that announces the owner keeps its own and sends it
  // again, and the other end gives way.
  if (owner.isAnnouncer() && (!binding || isOwn(binding->entityId()))) {
    table_.refuse(announced.id);
    owner.owe(attribute, &name);
    return nullptr;
  }
  if (binding && isOwn(binding->entityId())) table_.forget(*binding);
  // A member without an id, say from an earlier connection, is found again if it was made alike.
  // Any other goes, and a reactor that hears of that may make another one.
  for (int i = 0; table_.binding(*member) || !announced.arguments.equal(announced.type, *member);
       ++i) {
    if (i == attempts) throwRangeException("a member that will not go");
    {
      Conflicts::Applying removing(conflicts_, owner, attribute, &name);
      EntityCollection& members = membersOf(owner, attribute);
      receiveRemoval(owner, attribute, &name);
      member = members.entity(name);
    }
    if (!owner.isBound()) return nullptr;
    if (!member) return neitherIsKnown(owner, attribute, announced);
  }
  table_.bindingIs(*member, announced.id, owner.memberFlags());
  return member;
}

Ptr<Entity> Members::neitherIsKnown(Binding& owner, MoxAttr const& attribute,
                                    Announcement const& announced) {
  Entity& entity = *owner.entity();
  EntityCollection& members = membersOf(owner, attribute);
  Ptr<Entity> const member =
      members.create(entity, attribute.id, announced.type, announced.arguments.name(),
                     announced.arguments.others());
  // Bound before its owner's reactors hear of it, so that what they change of it is sent.
  table_.bindingIs(*member, announced.id, owner.memberFlags());
  Name const key = member->name();
  members.notify(entity, attribute.id, &key);
  return owner.isBound() ? member : nullptr;
}

void Members::receiveOrphan(Announcement const& announced) {
  needPeersId(announced.id);
  if (table_.binding(announced.id)) throwRangeException("an announcement without an id");
  if (!table_.replicator() && flags_ & Binding::readOnlyRemote) {
    throwRangeException("an announcement to a publisher that takes no changes");
  }
  Ptr<Entity> const entity =
      announced.type.make(announced.arguments.name(), announced.arguments.others().data());
  // Only references will hold it, and they come after this record: so its binding holds it.
  std::uint32_t const inherited = Binding::inheritedFlags & ~Binding::readOnlyRemote;
  table_.bindingIs(*entity, announced.id, flags_ & inherited).isWeakReferenceIs(false);
}

void Members::receiveRemoval(Binding& owner, MoxAttr const& attribute, void const* key) {
  Collection& members = owner.collection(attribute);
  MapMember* const member = members.find(key);
  if (member && attribute.kind == MoxAttr::Kind::owned) {
    Entity& entity = *static_cast<EntityCollection&>(members).entityOf(*member);
    if (Binding* const binding = table_.binding(entity)) {
      // The peer may keep the removed member and set a reference to it afterwards. Had the copy
      // ended here, that record would name nothing; so it is held until the peer tells of its end.
      binding->isWeakReferenceIs(false);
    } else if (!owner.isAnnouncer()) {
      letGo(entity);
    }
  }
  members.remove(*owner.entity(), attribute.id, key);
}

void Members::receiveGone(EntityId id) {
  Binding* const binding = table_.binding(id);
  if (!binding) return;  // it is gone at both ends
  Ptr<Entity> const entity(binding->entity());
  auto const members = table_.members(*binding);
  table_.bindingDel(*binding);
  // The peer's copy ended, and this end may have announced the entity again under the same id
  // before it read that. The peer would keep that second copy for an id that is dead here.
  if (isOwn(id)) table_.goneIs(id);
  bool const isLeft = entity->references() > 1;
  if (isLeft) table_.missedIs(*entity);
  // Its members may outlive it, in references. If it is announced again, so are they.
  for (Ptr<Binding> const& member : members) {
    if (isLeft && isOwn(member->entityId())) {
      table_.forget(*member);
    } else {
      member->isWeakReferenceIs(false);
    }
  }
  Ptr<Entity> const parent = entity->parent();
  Binding* const owner = parent ? table_.binding(*parent) : nullptr;
  if (owner && owner->isAnnouncer()) {
    MoxAttr const* const attribute = parent->fwkType()->table().find(entity->parentAttrId());
    Name const key = entity->name();
    if (attribute) owner->owe(*attribute, &key);
  }
  if (!isOwn(id)) letGo(*entity);
}

// This end announced a member while the peer let go of its owner, so the id names nothing there.
// While the member stays in its collection, that may announce it again. Once it has left, the id is
// given up, so that a reference announces it by itself.
void Members::receiveRefused(EntityId id) {
  Binding* const binding = table_.binding(id);
  if (!binding || !isOwn(id)) return;
  Ptr<Entity> const entity(binding->entity());
  if (entity->parent()) {
    binding->flagIs(Binding::refused, true);
  } else {
    table_.forget(*binding);
  }
}

void Members::close() {
  for (auto const& [id, binding] : table_.close()) {
    // A binding holds its entity only where no collection does.
    Ptr<Entity> const removed(binding->isWeakReference() ? nullptr : binding->entity());
    binding->detach();
    if (removed && !isOwn(id)) letGo(*removed);
  }
}

}  // namespace Mox::NboAttrLog
