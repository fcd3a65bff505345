// How a reactor joins and leaves the list of the entity that it watches.

#include <algorithm>

#include "Mox/entity/Entity.h"

namespace Mox {

Entity::NotifieeConst::~NotifieeConst() {
  if (!notifier_) return;
  Entity* const entity = notifier_;
  unlink();
  notifier_ = nullptr;
  if (!weak_) entity->referenceDel();
}

void Entity::NotifieeConst::notifierIs(Ptr<PtrInterface const> const& notifier) {
  Ptr<Entity const> const given(notifier);
  TypeTable const& watched = moxWatchedType();
  TypeTable const* topmost = &watched;
  while (topmost != &Entity::moxTable && topmost->base != &Entity::moxTable) {
    topmost = topmost->base;
  }
  TypeTable const* const type = given ? &given->fwkType()->table() : nullptr;
  Entity* const entity = type && type->isA(*topmost) ? const_cast<Entity*>(given.get()) : nullptr;
  if (entity == notifier_) return;
  unlink();
  Entity* const old = std::exchange(notifier_, entity);
  isRelative_ = entity && !type->isA(watched);
  if (entity && !weak_) entity->referenceNew();
  link();
  if (old && !weak_) old->referenceDel();
}

void Entity::NotifieeConst::isRegisteredNotifieeIs(bool registered) const {
  bool const waits = moxMarkedForDeletion() && !hasNotificationActive();
  if (registered == isRegisteredNotifiee() && !waits) return;
  auto* const self = const_cast<NotifieeConst*>(this);
  self->unlink();
  PtrInterface::NotifieeConst::isRegisteredNotifieeIs(registered);
  self->link();
}

void Entity::NotifieeConst::isWeakReferenceIs(bool weak) {
  if (weak == weak_) return;
  Ptr<Entity> const held(notifier_);
  if (!isRegisteredNotifiee()) unlink();  // a registered one keeps its place
  weak_ = weak;
  if (!isRegisteredNotifiee()) link();
  if (!notifier_) return;
  if (weak) {
    notifier_->referenceDel();
  } else {
    notifier_->referenceNew();
  }
}

void Entity::NotifieeConst::moxDoZombieReactors(bool marked) {
  if (marked == moxMarkedForDeletion()) return;
  hasNotificationActiveIs(!marked);
  PtrInterface::NotifieeConst::moxDoZombieReactors(marked);
}

void Entity::NotifieeConst::changed(AttributeId id, void const*) {
  switch (id) {
    case zeroReferences:
      return onZeroReferences();
    case isNondestructingId:
      return onIsNondestructing();
    case parentId:
      return onParent();
    default:
      return;
  }
}

// Numbers grow from level to level, and siblings use the same ones for different attributes. So the
// reactor hears nothing from the entity's first level on that its own type lacks.
std::uint16_t Entity::NotifieeConst::firstUnheard() const {
  if (!isRegisteredNotifiee()) return 0;
  std::uint16_t first = UINT16_MAX;
  if (!isRelative_) return first;
  for (TypeTable const* level = &notifier_->fwkType()->table(); !moxWatchedType().isA(*level);
       level = level->base) {
    auto const own = std::ranges::find(level->attributes, false, &MoxAttr::isOverride);
    if (own != level->attributes.end()) first = static_cast<std::uint16_t>(own->id);
  }
  return first;
}

// A reactor is in its entity's list while it is registered. A weak one always is, so that the
// entity can tell it that it is gone, and so is a stream adapter, so that its log finds it.
bool Entity::NotifieeConst::belongsInList() const {
  return notifier_ && (isRegisteredNotifiee() || weak_ || isStreamAdapter());
}

// The list holds the stream adapters, then the reactors that act for one, then the rest.
void Entity::NotifieeConst::link() {
  if (!belongsInList()) return;
  Entity& entity = *notifier_;
  if (isStreamAdapter()) {
    next_ = entity.firstReactor_;
  } else if (auto const principal = moxReactor(); principal && principal->isStreamAdapter()) {
    next_ = entity.firstReactor_;
    while (next_ && next_->isStreamAdapter()) next_ = next_->next_;
  }
  previous_ = std::exchange(next_ ? next_->previous_ : entity.lastReactor_, this);
  (previous_ ? previous_->next_ : entity.firstReactor_) = this;
  hearsBelow_ = firstUnheard();
  if (isRegisteredNotifiee()) ++entity.reactors_;
}

void Entity::NotifieeConst::unlink() {
  if (!belongsInList()) return;
  Entity& entity = *notifier_;
  (previous_ ? previous_->next_ : entity.firstReactor_) = next_;
  (next_ ? next_->previous_ : entity.lastReactor_) = previous_;
  previous_ = next_ = nullptr;
  if (isRegisteredNotifiee()) --entity.reactors_;
}

}  // namespace Mox
