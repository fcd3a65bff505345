#include "Mox/log/internal/Lifetimes.h"

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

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
  if (binding.debts()) waiters_.recheck();  // it may have owed announcements
  wholeness_.forget(binding);
  // Whoever else holds it may be a reference.
  if (entity.references() > 1u + !binding.isWeakReference() + (entity.parent() != nullptr)) {
    lostTargets_.add(entity);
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
  // What a caller has attached is announced anew: by its owner or, staying on the log, by itself.
  bool const stays = binding.isAttached && binding.isAnnouncer() && !table_.placeOf(*entity);
  unname(binding, stays);
  stays ? binding.oweAll() : binding.release();
  notes_.unblocked();
}

void Lifetimes::forgetMembers(Binding const& binding) {
  for (Ptr<Binding> const& member : table_.members(*binding.entity())) {
    Ptr<Entity> const entity(member->entity());
    forget(*member);
    table_.oweEntry(*entity);  // as an entry it has to be announced by itself
  }
}

void Lifetimes::detach(Binding& binding) {
  if (binding.isDirectory()) throwInternalException("a connection keeps its own directories");
  Ptr<Binding> const held(&binding);
  Ptr<Entity> const entity(binding.entity());
  auto const stays = binding.tenure();
  for (Ptr<Binding> const& member : table_.members(*entity)) {
    if (table_.has(*member)) detach(*member);
  }
  if (!stays()) return;  // a reactor has taken it off, or attached it anew
  bool const isCopy = !binding.isAnnouncer();
  if (binding.entityId()) notes_.detached(binding);
  if (Place const place = binding.isAskedFor ? table_.placeOf(*entity) : Place()) {
    place.owner->paid(*place.attribute, place.key);
  }
  unname(binding, false);
  binding.holdsForCallerIs(!entity->parent());
  notes_.unblocked();
  if (isCopy) wholeness_.left(*entity);
}

void Lifetimes::peerEnded(EntityId id) {
  Ptr<Binding> const binding(table_.binding(id));
  if (!binding) return;  // it has ended at both ends
  Ptr<Entity> const entity(binding->entity());
  bool const isCopy = !binding->isAnnouncer();
  bool const stays = binding->isAttached;
  // The ids of its members have ended there as well. Its next state is to give them new ones.
  if (isCopy && table_.entryOf(*entity)) forgetMembers(*binding);
  unname(*binding, stays);
  stays ? binding->oweAll() : binding->release();
  notes_.unblocked();

  announceAgain(*entity);
  if (isCopy) {
    table_.partMoved(*entity);
    letGo(*entity);
    wholeness_.left(*entity);
  }
  // Its members may have outlived it at the other end, in references.
  if (entity->references() > 1 || entity->isNondestructing()) return;
  for (Ptr<Binding> const& member : table_.members(*entity)) keep(*member);
}

void Lifetimes::announceAgain(Entity& entity) {
  // A member of another owner may be an entry of the directory, too.
  for (Place const& place : {table_.placeOf(entity), table_.entryOf(entity)}) {
    if (place && place.owner->entityId() && place.owner->isAnnouncer()) {
      place.owner->owe(*place.attribute, place.key);
    }
  }
}

void Lifetimes::peerRefused(EntityId id) {
  Ptr<Binding> const binding(table_.binding(id));
  if (!binding || !binding->isAnnouncer()) return;
  Ptr<Entity> const entity(binding->entity());
  bool const hasLeft = binding->ownerId() && !entity->parent();
  forgetMembers(*binding);
  // The binding stays, or the next reference to the entity would announce it again. A member that
  // has left its owner since may be welcome by itself.
  unname(*binding, true);
  binding->isRefused = !hasLeft;
  notes_.unblocked();
}

void Lifetimes::close() {
  waiters_.clear();
  lostTargets_.clear();
  Ptr<Dir> const replicas(table_.replicas());
  std::vector<Ptr<Entity>> loose;  // copies that the next connection will not find
  table_.forEach([&](Binding& binding) {
    Entity& entity = *binding.entity();
    if (binding.isAnnouncer() || table_.placeOf(entity) || table_.isPublished(entity)) return;
    loose.emplace_back(&entity);
  });
  // Each may call reactors, and the rest must be let go whatever one of them does.
  constexpr auto what = "while a connection ends";
  for (Ptr<Binding> const& binding : table_.close()) {
    traceErrors(what, [&] { binding->logHasEnded(); });
  }
  for (Ptr<Entity> const& copy : loose) {
    traceErrors(what, [&] {
      wholeness_.left(*copy);
      letGo(*copy);
    });
  }
  if (replicas) Wholeness::interrupted(*replicas);
}

void Lifetimes::letGo(Entity& copy) {
  auto const follows = [](Binding const& one) { return one.isOnLog() && !one.isAnnouncer(); };
  for (Ptr<Entity> at(&copy); at; at = at->parent()) {
    if (Binding::find(*at, follows)) return;
  }
  if (table_.named(copy) || table_.isPublished(copy)) return;
  Ptr<Entity> const held(&copy);
  forMembers(copy, [this](Entity& member) { letGo(member); });
  if (copy.moxWasShared()) copy.isNondestructingIs(false);
}

}  // namespace Mox::NboAttrLog
