/*
 * Keeps account of what a binding has still to write: settings, single keys and walks of whole
 * collections. An owed key passes through `owe` and `wake`, which line it up in its collection and
 * ask the ledger for a turn. `hasWork` tells whether such a turn could write anything, and
 * `willWrite` whether the state of a key is still to come. First states hang on passes, settings,
 * walks and keys, and are joined, gathered and dropped through one visitor.
 */
#include "Mox/log/internal/Debts.h"

#include <algorithm>

#include "Mox/log/internal/Binding.h"

namespace Mox::NboAttrLog {

// Gives back its share of both counters. `keys` is the last field of `CollectionDebt` and so ends
// first, while the counter and the lines used here still exist.
KeyDebt::~KeyDebt() {
  of_.unlisted -= isUnlisted_;
  of_.debts.ledger.answerBytes -= weight_;
}

void KeyDebt::wake() {
  isExpected = false;
  // A key already in line keeps its place, even in this pass; any other goes to the next one.
  if (!std::exchange(isInLine_, true)) of_.nextPass.push(*this);
  of_.debts.queue();
}

void KeyDebt::setAside() {
  unlink();
  isInLine_ = isExpected = false;
  if (atPeer == AtPeer::unheard) atPeer = AtPeer::former;
}

void KeyDebt::isUnlistedIs(bool isUnlisted) {
  // The difference is 1, 0 or -1, so setting the same value twice counts once; adding -1 to the
  // unsigned counter wraps to one less.
  of_.unlisted += isUnlisted - std::exchange(isUnlisted_, isUnlisted);
}

void KeyDebt::weigh(std::size_t bytes) {
  weight_ += bytes;
  of_.debts.ledger.answerBytes += bytes;
}

KeyDebt& CollectionDebt::owe(void const* key) {
  KeyDebt* const known = keys[key];
  KeyDebt& debt = known ? *known : keys.add(key, *this);
  if (debt.atPeer != KeyDebt::AtPeer::unheard) debt.atPeer = KeyDebt::AtPeer::former;
  debt.lostId = 0;
  debt.wake();
  return debt;
}

void CollectionDebt::restartWalk() {
  isAborted |= walk == Walk::open || walk == Walk::closing;
  walk = Walk::owed;
  walksAgain = false;
  firstState = joined(firstState, debts.firstState);
}

void CollectionDebt::oweWalk() {
  // Were the open one broken off each time, a busy collection would never be listed to its end.
  if (walk == Walk::none) walk = Walk::owed;
  // Only an open or closing walk needs another behind it; one that is merely owed has yet to list
  // anything.
  walksAgain = walk != Walk::owed;
}

void CollectionDebt::limitRemovals() {
  if (!owesManyRemovals()) return;
  // With 10 members this starts at 1011 owed keys. Debts of keys that still have a member stay;
  // the walk stands in for the rest, since the peer sweeps what is not listed.
  for (MapIterator at(keys); at; at.advance()) {
    void const* const key = keys.keyOf(*at.member());
    if (!members.find(key)) keys.del(key);
  }
  oweWalk();
}

bool CollectionDebt::willWrite(void const* key) const {
  if (KeyDebt const* const debt = keys[key]; debt && debt->isOnItsWay()) return !debt->lostId;
  if (walk == Walk::owed || walksAgain) return true;
  // An open walk has still to list the keys from `resumeAt` on: if that is 40 in ascending order,
  // 39 has been passed and 40 is to come.
  return walk == Walk::open && !(resumeAt && members.isBefore(key, resumeAt->get()));
}

bool CollectionDebt::hasWork() const {
  if (!thisPass.empty() || !nextPass.empty()) return true;
  return walk == Walk::closing ? unlisted == 0 : walk != Walk::none;
}

bool Debts::hasWork() const {
  auto const isWritable = [](auto const& one) { return one.state != SettingDebt::State::tooLong; };
  return allFrom != nothing || std::ranges::any_of(settings, isWritable) ||
         std::ranges::any_of(collections, &CollectionDebt::hasWork);
}

SettingDebt* Debts::setting(MoxAttr const& attribute) {
  auto const found = std::ranges::find(settings, &attribute, &SettingDebt::attribute);
  return found == settings.end() ? nullptr : &*found;
}

CollectionDebt* Debts::collection(MoxAttr const& attribute) const {
  for (auto const& debt : collections) {
    if (&debt->attribute == &attribute) return debt.get();
  }
  return nullptr;
}

SettingDebt& Debts::ensureSetting(MoxAttr const& attribute) {
  SettingDebt* const debt = setting(attribute);
  return debt ? *debt : settings.emplace_back(SettingDebt{&attribute});
}

CollectionDebt& Debts::ensureCollection(MoxAttr const& attribute, Collection const& members) {
  if (CollectionDebt* const debt = collection(attribute)) return *debt;
  // Key debts refer to their collection's debt, so it must not move when the vector grows.
  return *collections.emplace_back(std::make_unique<CollectionDebt>(*this, attribute, members));
}

void Debts::settingDel(MoxAttr const& attribute) {
  std::erase_if(settings, [&](SettingDebt const& debt) { return debt.attribute == &attribute; });
}

void Debts::giveUp(MoxAttr const& attribute) {
  SettingDebt* const debt = setting(attribute);
  if (!debt || !debt->sent) return settingDel(attribute);
  debt->state = SettingDebt::State::givenUp;
}

void Debts::clear() {
  firstState = nextFirstState = nullptr;
  unlink();
  letEntityGo();
  allFrom = nothing;
  settings.clear();
  collections.clear();
}

template <class Visit>
void Debts::forFirstStates(Visit&& visit) {
  // The next pass ends behind all that is owed now, but for a walk that stands still. A text that
  // is half sent takes over what the pass belongs to.
  visit(firstState, hasWork());
  visit(nextFirstState, hasWork());
  for (SettingDebt& debt : settings) visit(debt.firstState, false);
  for (auto const& debt : collections) {
    visit(debt->firstState, debt->walk != CollectionDebt::Walk::none);
    for (MapIterator at(debt->keys); at; at.advance()) {
      visit(static_cast<KeyDebt&>(*at.member()).firstState, false);
    }
  }
}

Ptr<FirstState> Debts::firstStates() {
  Ptr<FirstState> all;
  forFirstStates([&](Ptr<FirstState> const& one, bool) { all = joined(all, one); });
  return all;
}

void Debts::joinFirstStates(Ptr<FirstState> const& other) {
  forFirstStates([&](Ptr<FirstState>& one, bool joins) {
    // A debt that has a first state already must hold up the new one too; one without is left to
    // the end of the pass, unless it joins.
    if (one || joins) one = joined(one, other);
  });
}

void Debts::leaveFirstStates() {
  forFirstStates([](Ptr<FirstState>& one, bool) { one = nullptr; });
}

// States held only by single keys or by the next pass are not looked at, so they do not make the
// binding urgent.
bool Debts::isOfFirstState() const {
  auto const isThere = [](Ptr<FirstState> const& one) { return one != nullptr; };
  return firstState || std::ranges::any_of(settings, isThere, &SettingDebt::firstState) ||
         std::ranges::any_of(collections, isThere, &CollectionDebt::firstState);
}

}  // namespace Mox::NboAttrLog
