#include "Mox/entity/Entity.h"

#include <optional>
#include <vector>

#include "Mox/entity/EntityType.h"
#include "Mox/entity/internal/Rows.h"

namespace Mox {

/// Tells members whether their parent is still there.
struct Entity::WeakLink {
  RefCount references{1};
  Entity* entity;

  static void drop(WeakLink* link) {
    if (link && link->references.dec()) delete link;
  }
};

constinit MoxAttr const Entity::moxRows[] = {
    markRow(MoxAttr::Mark::nondestructing,
            memberRow<&PtrInterface::nondestructing_, &PtrInterface::isNondestructingIs>(
                "isNondestructing", isNondestructingId, false)),
    getterRow<&Entity::name>("name", 130, MoxAttr::Kind::computed),
    markRow(MoxAttr::Mark::logInterface,
            getterRow<&Entity::moxHasAttrLogInterface>("moxHasAttrLogInterface", 154,
                                                       MoxAttr::Kind::computed)),
};
constinit TypeTable const Entity::moxTable = {"Mox::Entity",  TypeTable::Kind::entity,
                                              sizeof(Entity), &PtrInterface::moxTable,
                                              moxRows,        &_fwkType};
MoxType* Entity::_fwkType() { return typeObject<EntityType<Entity>>(moxTable); }

Entity::~Entity() {
  leave();
  WeakLink::drop(parent_);
}

void Entity::endAdapters() {
  while (firstReactor_ && firstReactor_->isStreamAdapter()) firstReactor_->notifierEnds();
}

void Entity::leave() {
  endAdapters();  // those that a reactor has attached meanwhile
  while (NotifieeConst* const reactor = firstReactor_) {
    // Only weak reactors are left: a strong one would keep the entity alive.
    reactor->unlink();
    reactor->notifier_ = nullptr;
    reactor->notifierGone();
  }
  if (self_) self_->entity = nullptr;
  WeakLink::drop(std::exchange(self_, nullptr));
}

String8 Entity::fullName() const {
  Ptr<Entity> const holder = parent();
  return holder ? holder->fullName() + "/" + name() : String8(name());
}

Ptr<Entity> Entity::parent() const { return parent_ ? parent_->entity : nullptr; }

void Entity::parentIs(Ptr<Entity> const& parent) {
  if (parent == Entity::parent()) return;
  Ptr<Entity> const held(this);
  WeakLink* link = nullptr;
  if (parent) {
    if (!parent->self_) parent->self_ = new WeakLink{.entity = parent.get()};
    link = parent->self_;
    link->references.inc();
  }
  WeakLink::drop(std::exchange(parent_, link));
  handleParent(parent);
  moxChanged(parentId);
}

Ptr<MoxAttr const> Entity::parentAttr() const {
  Ptr<Entity> const holder = parent();
  MoxAttr const* const row = holder ? holder->fwkType()->table().find(parentAttrId()) : nullptr;
  return row && row->kind == MoxAttr::Kind::owned ? row : nullptr;
}

String8 Entity::attributeString(AttributeId id) const { return fwkType()->table().nameOf(id); }

void Entity::isNondestructingIs(bool nondestructing) {
  if (nondestructing == isNondestructing()) return;
  Ptr<Entity> const held(this);
  PtrInterface::isNondestructingIs(nondestructing);
  moxChanged(isNondestructingId);
}

void Entity::zeroReferencesIs(bool) { moxChanged(zeroReferences); }

// What nothing else holds ends inside the end of this one. Somebody may have made a long chain,
// which would need as much stack, so the innermost ones wait until the outermost is done.
void Entity::moxEnd() {
  struct Ends;
  static constinit thread_local Ends* outermost = nullptr;
  struct Ends {
    ~Ends() { outermost = nullptr; }  // also if a reactor lets an error through
    int depth = 0;
    std::vector<Ptr<Entity>> waiting;
  };
  constexpr int deepest = 100;
  if (Ends* const ends = outermost) {
    if (ends->depth == deepest) return void(ends->waiting.emplace_back(this));
    ++ends->depth;
    PtrInterface::moxEnd();
    --ends->depth;
    return;
  }
  Ends ends;
  outermost = &ends;
  PtrInterface::moxEnd();
  while (!ends.waiting.empty()) {
    Ptr<Entity> const next = std::move(ends.waiting.back());
    ends.waiting.pop_back();
  }
}

void Entity::moxMembersDel() {
  endAdapters();  // first: that the members go with their owner is no change to be sent
  auto const isKept = [this] { return references() > 1 || isNondestructing(); };
  auto const eachCollection = [&](bool areOwned, auto&& visit) {
    // The most derived type's first, as destructors go.
    for (TypeTable const* level = &fwkType()->table(); level; level = level->base) {
      for (MoxAttr const& attribute : level->attributes) {
        bool const isOwned = attribute.kind == MoxAttr::Kind::owned;
        if (!attribute.isCollection() || isOwned != areOwned || isKept()) continue;
        visit(Collection::of(*this, attribute), attribute.id);
      }
    }
  };
  eachCollection(true, [this](Collection& members, AttributeId id) { members.end(*this, id); });
  // What reactors have put back goes as well, into whichever collection.
  eachCollection(true, [](Collection& members, AttributeId) { members.clear(); });
  if (isKept()) return;
  leave();  // nobody is to reach it while what it refers to ends, or while it is taken apart
  eachCollection(false, [](Collection& members, AttributeId) { members.clear(); });
}

// Those that hear of a change are the reactors that are registered when it is made. Each stays in
// being until its turn is over, and one that has been dropped by then is passed over.
void Entity::deliver(AttributeId id, void const* key) {
  Ptr<Entity> const held(this);
  NotifieeConst& first = *firstReactor_;
  auto const tellFirst = [&] {
    if (!first.hears(id)) return;
    Call const call(first);
    tell(first, id, key);
  };
  if (&first == lastReactor_) return tellFirst();
  if (first.next_ != lastReactor_) return deliverToMany(id, key);
  NotifieeConst& second = *lastReactor_;
  bool const secondHears = second.hears(id);
  Call const call(second);
  tellFirst();
  if (secondHears && second.notifier_ == this) tell(second, id, key);
}

[[gnu::noinline]] void Entity::deliverToMany(AttributeId id, void const* key) {
  struct Turn {
    NotifieeConst* reactor;
    std::optional<Call> call;
  };
  // Reactors of one entity are few: its logs and its watchers. They need no allocation.
  Turn few[16];
  std::vector<Turn> many(reactors_ > std::size(few) ? reactors_ : 0);
  Turn* const first = many.empty() ? few : many.data();
  Turn* end = first;
  for (NotifieeConst* reactor = firstReactor_; reactor; reactor = reactor->next_) {
    if (!reactor->hears(id)) continue;
    end->call.emplace(*reactor);
    end++->reactor = reactor;
  }
  for (Turn* next = first; next != end; ++next) {
    if (next->reactor->notifier_ == this) tell(*next->reactor, id, key);
    next->call.reset();
  }
}

[[gnu::always_inline]] inline void Entity::tell(NotifieeConst& reactor, AttributeId id,
                                                void const* key) {
  if (reactor.moxIsDropped()) return;
  try {
    reactor.changed(id, key);
  } catch (...) {
    reactor.onNotificationException(id);
  }
}

}  // namespace Mox
