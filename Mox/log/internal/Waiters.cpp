#include "Mox/log/internal/Waiters.h"

namespace Mox::NboAttrLog {

using AtPeer = KeyDebt::AtPeer;

/// Watches an entity without an id. Once it has left its collection, no owner will announce it or
/// what it holds.
class Waiters::Waiter : public Entity::NotifieeConst {
 public:
  Waiter(Waiters& of, Entity& awaited) : of_(of), awaited_(&awaited) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<PtrInterface const>(&awaited));
  }

  Chain<KeyDebt> debts;
  bool holdsAwaited = false;  // keys wait for something below it

 private:
  void onParent() override { moved(); }
  void notifierGone() override { moved(); }
  void moved() {
    if (std::exchange(holdsAwaited, false)) of_.isRecheckDue_ = of_.hasOwnerMoved_ = true;
    // A key that has to wait on tells the peer again. A follower may have passed over the answer to
    // the first time, which was a refusal, while the target had an owner.
    while (KeyDebt* const debt = debts.front()) {
      debt->atPeer = KeyDebt::AtPeer::former;
      debt->wake();
    }
    of_.wake(*awaited_);
  }

  Waiters& of_;
  Entity* const awaited_;
};

Waiters::Waiters(Bindings const& table) : table_(table) {}
Waiters::~Waiters() = default;

void Waiters::wait(KeyDebt& debt, Entity& awaited) {
  auto const waiterFor = [this](Entity& entity) -> Waiter& {
    Ptr<Waiter>& waiter = waiters_[&entity];
    if (!waiter) waiter = make<Waiter>(*this, entity);
    return *waiter;
  };
  debt.setAside();
  waiterFor(awaited).debts.push(debt);
  debt.isExpected = isExpected(awaited);
  if (debt.atPeer == AtPeer::detached && !mayReturn(awaited)) debt.atPeer = AtPeer::former;
  bool const isDetached = debt.atPeer == AtPeer::detached;
  if (!debt.isExpected && !isDetached) return;
  for (Ptr<Entity> at = awaited.parent(); at; at = at->parent()) {
    // The owners of a detached target lose their ids after it.
    if (table_.named(*at) && !isDetached) break;
    waiterFor(*at).holdsAwaited = true;
  }
}

bool Waiters::isExpected(Entity& entity) const {
  for (Ptr<Entity> at(&entity); at && at->fwkType()->table().make; at = at->parent()) {
    Binding const* const own = table_.binding(*at);
    if (own && own->entityId()) return false;
    Place const place = table_.placeOf(*at);
    Binding const* const announcer = place ? place.owner : own;
    if (announcer && announcer->has(Binding::outputHold)) return false;
    if (place && place.owner->entityId()) {
      return place.owner->willWrite(*place.attribute, place.key);
    }
    if (own && !place) return own->debts() && own->debts()->isLinked();  // it announces itself
  }
  return false;
}

bool Waiters::mayReturn(Entity& entity) const {
  for (Ptr<Entity> at(&entity); at; at = at->parent()) {
    Place const place = table_.placeOf(*at);
    if (place && place.owner->isDirectory()) return true;
  }
  return false;
}

void Waiters::wakeKeys(Entity const& entity) {
  auto const found = waiters_.find(&entity);
  if (found == waiters_.end()) return;
  Ptr<Waiter> const waiter = found->second;
  while (KeyDebt* const debt = waiter->debts.front()) debt->wake();
  if (waiter->holdsAwaited && !table_.named(entity)) return;  // it may still leave its collection
  waiters_.erase(found);
  waiter->notifierIs(nullptr);
}

void Waiters::wakeExpecting() {
  isRecheckDue_ = false;
  bool const hasOwnerMoved = std::exchange(hasOwnerMoved_, false);
  for (auto const& [entity, waiter] : waiters_) {
    Chain<KeyDebt> all;
    all.append(waiter->debts);
    while (KeyDebt* const debt = all.front()) {
      bool const looksAgain =
          debt->isExpected || (debt->atPeer == AtPeer::detached && hasOwnerMoved);
      looksAgain ? debt->wake() : waiter->debts.push(*debt);
    }
  }
}

void Waiters::clear() {
  // A delivery that is under way may hold one of them.
  for (auto const& [entity, waiter] : std::exchange(waiters_, {})) waiter->notifierIs(nullptr);
}

}  // namespace Mox::NboAttrLog
