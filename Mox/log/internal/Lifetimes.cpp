#include "Mox/log/internal/Lifetimes.h"

#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/internal/Wholeness.h"

namespace Mox::NboAttrLog {

namespace {

/// Whether the attribute holds references, or members with references among their arguments.
bool mayRefer(Binding const& holder, MoxAttr const& attribute) {
  if (attribute.kind != MoxAttr::Kind::owned) return attribute.kind == MoxAttr::Kind::references;
  bool refers = false;
  holder.members(attribute).memberTable().forEach(
      [&](MoxAttr const& row) { refers |= row.argument && row.type->target; });
  return refers;
}

template <class Visit>
void forTargets(MoxAttr const& attribute, Collection const& all, MapMember const& member,
                Visit&& visit) {
  if (attribute.kind == MoxAttr::Kind::owned) {
    forArgumentTargets(*static_cast<EntityCollection const&>(all).entityOf(member), visit);
  } else {
    visit(*static_cast<AnyReferenceCollection const&>(all).targetOf(member));
  }
}

}  // namespace

void Lifetimes::keep(Binding& binding) {
  if (binding.holdsForPeer() || binding.holdsForCaller() || !binding.entityId()) return;
  binding.holdsForPeerIs(true);
  if (binding.isAnnouncer() || binding.peerHolds) notes_.kept(binding);
}

void Lifetimes::peerKeeps(EntityId id) {
  Ptr<Binding> const binding(table_.binding(id));
  if (!binding) return;
  binding->peerHolds = true;
  if (binding->debts() && binding->debts()->hasWork()) binding->debts()->held = binding->entity();
  binding->holdsForPeerIs(false);
}

void Lifetimes::unname(Binding& binding, bool stays) {
  Ptr<Binding> const held(&binding);
  Entity& entity = *binding.entity();
  if (binding.debts()) waiters_.doubt();  // it may have owed announcements
  // Whoever else holds it may be a reference.
  if (entity.references() > 1u + !binding.isWeakReference() + (entity.parent() != nullptr)) {
    missed_.insert(&entity);
  }
  stays ? table_.unname(binding) : table_.remove(binding);
  binding.holdsForPeerIs(false);
  waiters_.wake(entity);
}

void Lifetimes::end(Binding& binding) {
  Ptr<Binding> const held(&binding);
  if (binding.entityId()) notes_.ended(binding);
  unname(binding, false);
  binding.release();
  notes_.unblocked();
}

void Lifetimes::forget(Binding& binding) {
  if (!binding.entityId()) return;
  notes_.ended(binding);
  supersede(binding);
}

void Lifetimes::supersede(Binding& binding) {
  Ptr<Binding> const held(&binding);
  Ptr<Entity> const entity(binding.entity());
  forgetMembers(binding);
  unname(binding, false);
  binding.release();
  notes_.unblocked();
}

void Lifetimes::forgetMembers(Binding const& binding) {
  for (Ptr<Binding> const& member : table_.members(binding)) forget(*member);
}

void Lifetimes::detach(Binding& binding) {
  if (binding.isDirectory()) throwInternalException("a connection keeps its own directories");
  Ptr<Binding> const held(&binding);
  Ptr<Entity> const entity(binding.entity());
  for (Ptr<Binding> const& member : table_.members(binding)) detach(*member);
  bool const isCopy = !binding.isAnnouncer();
  if (binding.entityId()) notes_.detached(binding);
  if (Place const place = binding.isAskedFor ? table_.placeOf(*entity) : Place()) {
    place.owner->paid(*place.attribute, place.key);
  }
  unname(binding, false);
  binding.holdsForCallerIs(!entity->parent());
  notes_.unblocked();
  if (isCopy) Wholeness::received(*entity, false);
}

void Lifetimes::peerEnded(EntityId id) {
  Ptr<Binding> const binding(table_.binding(id));
  if (!binding) return;  // it has ended at both ends
  Ptr<Entity> const entity(binding->entity());
  std::vector<Ptr<Binding>> const members = table_.members(*binding);
  bool const isCopy = !binding->isAnnouncer();
  bool const stays = binding->isAttached;
  unname(*binding, stays);
  stays ? binding->oweAll() : binding->release();
  notes_.unblocked();

  // What this end announces the peer is to get again.
  Place const place = table_.placeOf(*entity);
  if (place && place.owner->entityId() && place.owner->isAnnouncer()) {
    place.owner->owe(*place.attribute, place.key);
  }
  if (isCopy) {
    letGo(*entity);
    Wholeness::received(*entity, false);
  }
  // Its members may have outlived it at the other end, in references.
  if (entity->references() > 1 || entity->isNondestructing()) return;
  for (Ptr<Binding> const& member : members) keep(*member);
}

void Lifetimes::peerRefused(EntityId id) {
  Ptr<Binding> const binding(table_.binding(id));
  if (!binding || !binding->isAnnouncer()) return;
  Ptr<Entity> const entity(binding->entity());
  bool const hasLeft = binding->ownerId && !entity->parent();
  forgetMembers(*binding);
  // The binding stays, or the next reference to the entity would announce it again. A member that
  // has left its owner since may be welcome by itself.
  unname(*binding, true);
  binding->isRefused = !hasLeft;
  notes_.unblocked();
}

void Lifetimes::oweReferences() {
  auto const missed = std::exchange(missed_, {});
  table_.forEachAnnounced([&](Binding& holder) {
    anySent(holder.table(), [&](MoxAttr const& attribute) {
      if (!mayRefer(holder, attribute)) return false;
      Collection const& all = holder.collection(attribute);
      for (MapIterator at(all); at; at.advance()) {
        bool isMissed = false;
        forTargets(attribute, all, *at.member(),
                   [&](Entity const& target) { isMissed |= missed.contains(&target); });
        if (!isMissed) continue;
        CollectionDebt& debt = holder.debtsIs().collectionIs(attribute, all);
        void const* const key = all.keyOf(*at.member());
        if (debt.keys[key]) continue;
        // Until the target has a new id, the peer keeps what it has: nothing, or a detached copy.
        KeyDebt& owed = debt.owe(key);
        owed.atPeer = KeyDebt::AtPeer::detached;
      }
      return false;
    });
  });
}

void Lifetimes::close() {
  waiters_.clear();
  missed_.clear();
  Ptr<Dir> const replicas(table_.replicas());
  std::vector<Ptr<Entity>> loose;  // copies that the next connection will not find
  table_.forEach([&](Binding& binding) {
    Entity& entity = *binding.entity();
    if (binding.isAnnouncer() || table_.placeOf(entity) || table_.isPublished(entity)) return;
    loose.emplace_back(&entity);
  });
  for (Ptr<Binding> const& binding : table_.close()) binding->logHasEnded();
  for (Ptr<Entity> const& copy : loose) letGo(*copy);
  if (replicas) Wholeness::interrupted(*replicas);
}

bool Lifetimes::isAbandoned(Entity& copy) const {
  auto const follows = [](Binding const& one) { return one.isOnLog() && !one.isAnnouncer(); };
  for (Ptr<Entity> at(&copy); at; at = at->parent()) {
    if (Binding::find(*at, follows)) return false;
  }
  return !table_.named(copy) && !table_.isPublished(copy);
}

void Lifetimes::letGo(Entity& copy) {
  if (!isAbandoned(copy)) return;
  Ptr<Entity> const held(&copy);
  forMembers(copy, [this](Entity& member) { letGo(member); });
  copy.isNondestructingIs(false);
}

}  // namespace Mox::NboAttrLog
