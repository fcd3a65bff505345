#include "Mox/log/internal/Payer.h"

namespace Mox::NboAttrLog {

using Walk = CollectionDebt::Walk;

namespace {

/// False if the record is too long for the log. It would be so at every further try.
template <class Write>
bool fits(Binding const& binding, MoxAttr const& attribute, Write&& write) {
  try {
    write();
    return true;
  } catch (AttrLogRecordException const& error) {
    binding.traceUnwritten(attribute.id, error.text());
    return false;
  }
}

}  // namespace

void Payer::pay() {
  while (writer_.hasRoom()) {
    waiters_.recheckIfDue();
    wholeness_.write();
    Debts* const next = nextDebts();
    if (!notes_.empty() && (notesAreNext_ || !next)) {
      notesAreNext_ = false;
      notes_.write();
    } else if (next) {
      notesAreNext_ = true;
      ++turns_;
      turn(*next);
    } else {
      return;
    }
  }
}

Debts* Payer::nextDebts() const {
  // However many new entities there are, the others get some of the turns, and now and then so does
  // the oldest of the new ones.
  unsigned const place = turns_ % 64;
  Debts* const shared = place % 16 == 1 ? ledger_.turns.front()
                        : place == 0    ? ledger_.urgent.back()
                        : place == 32   ? ledger_.announced.back()
                                        : nullptr;
  for (Debts* const next : {shared, ledger_.urgent.front(), ledger_.announced.front()}) {
    if (next) return next;
  }
  return ledger_.turns.front();
}

void Payer::turn(Debts& debts) {
  Binding& binding = debts.binding;
  if (!binding.mayWrite()) {
    debts.unlink();
    // One that may not write asks again when it may.
    return binding.entityId() ? wholeness_.blocked(binding) : sender_.writeOrphan(binding);
  }
  bool const isNew = &debts == ledger_.urgent.front() || &debts == ledger_.announced.front();
  if (!isNew) debts.unlink();
  bool const isComplete = pass(binding, debts);
  // A new one that the room has stopped goes on where it stands, behind what it has announced.
  if (isComplete || writer_.hasRoom()) debts.unlink();
  if (isComplete) {
    debts.allFrom = Debts::nothing;
    debts.resumeAt = 0;
    debts.firstState = std::exchange(debts.nextFirstState, nullptr);
  }
  binding.review();
}

bool Payer::pass(Binding& binding, Debts& debts) {
  return !anySent(binding.table(), [&](MoxAttr const& attribute) {
    if (attribute.id < debts.resumeAt) return false;
    bool const isWhole = attribute.id >= debts.allFrom;
    if (attribute.isCollection()) {
      if (isWhole) {
        debts.ensureCollection(attribute, binding.collection(attribute)).restartWalk();
        debts.allFrom = attribute.id + 1;
      }
      debts.resumeAt = attribute.id;
      CollectionDebt* const debt = debts.collection(attribute);
      if (debt && !payCollection(binding, *debt)) return true;
    } else if (!binding.isDirectory()) {
      SettingDebt* const debt = debts.setting(attribute);
      if (!isWhole && (!debt || debt->state == SettingDebt::State::tooLong)) return false;
      if (!writer_.hasRoom()) return true;
      if (isWhole) debts.allFrom = attribute.id + 1;
      if (isWhole && debt) debt->state = SettingDebt::State::owed;
      // What is left of a text waits for the next pass, or one that keeps changing would hold up
      // all behind it.
      sender_.writeSetting(binding, attribute);
    }
    debts.resumeAt = attribute.id + 1;
    return false;
  });
}

bool Payer::payCollection(Binding& binding, CollectionDebt& debt) {
  if (debt.walk == Walk::owed || debt.walk == Walk::open) {
    if (!walk(binding, debt)) return writer_.hasRoom();
    debt.isInPass = false;
  }
  // Those that came later would keep a pass from ending.
  if (!std::exchange(debt.isInPass, true)) debt.thisPass.append(debt.nextPass);
  while (Ptr<KeyDebt> const next = debt.thisPass.front()) {
    if (!writer_.hasRoom()) return false;
    if (!next->lostId) {
      payKey(binding, debt, next->key(), false);
      continue;
    }
    fits(binding, debt.attribute,
         [&] { writer_.writeRepeat(binding, debt.attribute, next->key(), next->lostId); });
    debt.keys.del(next->key());
  }
  // Were the marker to wait for room, busy keys would take that room at each turn.
  if (debt.walk == Walk::closing && debt.unlisted == 0) {
    writeMarker(binding, debt, AttrTransactionType::end);
    debt.walk = std::exchange(debt.walksAgain, false) ? Walk::owed : Walk::none;
    debt.firstState = nullptr;
    wholeness_.walkEnded(binding);
  }
  debt.isInPass = false;
  return true;
}

bool Payer::walk(Binding& binding, CollectionDebt& debt) {
  Collection const& members = debt.members;
  if (debt.walk == Walk::owed) {
    if (!writer_.hasRoom()) return false;
    if (std::exchange(debt.isAborted, false)) {
      writeMarker(binding, debt, AttrTransactionType::abort);
    }
    writeMarker(binding, debt, AttrTransactionType::begin);
    debt.resumeAt.reset();
    debt.walk = Walk::open;
  }
  MapIterator at(members, debt.resumeAt ? members.from(debt.resumeAt->get()) : members.first());
  // Where one target is still to be announced, the next ones mostly are. Letting their owners have
  // a turn first is much cheaper than waiting for each.
  for (std::uint32_t const unlisted = debt.unlisted; at; at.advance()) {
    void const* const key = members.keyOf(*at.member());
    if (!writer_.hasRoom() || debt.unlisted > unlisted) {
      debt.resumeAt.emplace(members.keyOps(), key);
      return false;
    }
    KeyDebt const* const owed = debt.keys[key];
    if (!owed || !owed->lostId) payKey(binding, debt, key, true);
  }
  if (debt.attribute.isSingle && members.members() == 0) {
    // No marker tells that there is none.
    AnyValue key(members.keyOps());
    if (!debt.keys[key.get()]) debt.owe(key.get());
  }
  debt.resumeAt.reset();
  debt.walk = Walk::closing;
  return true;
}

void Payer::payKey(Binding& binding, CollectionDebt& debt, void const* key, bool inWalk) {
  MoxAttr const& attribute = debt.attribute;
  KeyDebt* const earlier = debt.keys[key];
  // What has come behind the listing does not put the first state off.
  bool const isOfFirst = inWalk || (earlier && earlier->isUnlisted());
  Ptr<FirstState> const firstState =
      isOfFirst ? joined(debt.firstState, earlier ? earlier->firstState : nullptr) : nullptr;
  Entity* awaited = nullptr;
  bool const fitted = fits(binding, attribute, [&] {
    awaited = announcer_.writeKey(binding, attribute, key, firstState);
  });
  if (fitted ? !awaited : !debt.members.find(key)) return debt.keys.del(key);

  KeyDebt& owed = earlier ? *earlier : debt.keys.add(key, debt);
  if (awaited) {
    waiters_.wait(owed, *awaited);
  } else {
    owed.setAside();
  }
  // Others may have counted on this member.
  if (attribute.kind == MoxAttr::Kind::owned && !(awaited && owed.isExpected)) waiters_.recheck();
  owed.isUnlistedIs(owed.isExpected && (inWalk || owed.isUnlisted()));
  if (owed.isExpected) return;
  owed.firstState = nullptr;
  // The peer cannot have what the key holds now, and must not go on showing what it held before.
  // The closing marker sees to that, unless the key was owed: the peer may have written it, then.
  bool const isSwept = inWalk && !attribute.isSingle && !earlier;
  // A single one has no marker, and its first state must not count on what the peer had before.
  bool const countsOnNothing = inWalk && attribute.isSingle;
  if (!countsOnNothing && owed.hasToldPeer()) return;
  owed.atPeer = KeyDebt::AtPeer::none;
  if (!isSwept) fits(binding, attribute, [&] { writer_.writeRemoval(binding, attribute, key); });
}

void Payer::writeMarker(Binding const& binding, CollectionDebt const& debt,
                        AttrTransactionType type) {
  if (!debt.attribute.isSingle) writer_.writeMarker(binding, debt.attribute, type);
}

}  // namespace Mox::NboAttrLog
