#include "Mox/log/internal/Sender.h"

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

using State = SettingDebt::State;

namespace {

// A member that came before the opening marker would be in question behind it, and the walk would
// send its whole state once more.
bool awaitsWalk(Binding const& binding, MoxAttr const& attribute) {
  Debts const* const debts = binding.debts();
  if (!debts || attribute.kind != MoxAttr::Kind::owned) return false;
  CollectionDebt const* const debt = debts->collection(attribute);
  return attribute.id >= debts->allFrom || (debt && debt->walk == CollectionDebt::Walk::owed);
}

}  // namespace

void Sender::changed(Binding& binding, AttributeId id, void const* key) {
  Conflicts::Applying* const applying = conflicts_.applying(binding, id, key);
  if (applying && applying->tell()) return;
  MoxAttr const* const attribute = binding.table().find(id);
  if (attribute && attribute->isSent()) return send(binding, *attribute, key);
  if (id == Entity::parentId) parentChanged(binding);
}

void Sender::tell(Binding& binding, AttributeId id, void const* key) {
  MoxAttr const* const attribute = binding.table().find(attributeOf(id));
  if (!attribute || !attribute->isSent() || (id < 0 && !attribute->isKeyed())) return;
  if (!attribute->isCollection()) {
    send(binding, *attribute, nullptr);
  } else if (attribute->isSingle) {
    send(binding, *attribute, AnyValue(binding.collection(*attribute).keyOps()).get());
  } else if (key) {
    send(binding, *attribute, key);
  }
}

void Sender::send(Binding& binding, MoxAttr const& attribute, void const* key) {
  // Without an id it owes everything or, since the peer has refused it, nothing. The directory of
  // replicas writes nothing either, but what has left it may be published now.
  if (!binding.entityId() || binding.has(Binding::outputMuted)) {
    return table_.replicaMoved(binding, key);
  }
  if (binding.isDirectory() && !key) return;
  if (binding.has(Binding::readOnly)) Binding::doThrowReadOnly(&attribute);
  bool const isNow = binding.mayWrite() && writer_.hasRoom() &&
                     !binding.has(Binding::alwaysDefer) &&
                     !conflicts_.applying(binding, attribute.id, key);
  if (isNow) wholeness_.write();  // or the change would reach a root that still passes for whole
  if (key) return sendKey(binding, attribute, key, isNow && !awaitsWalk(binding, attribute));
  // A text that was given up is owed again once it changes.
  if (!isNow || binding.debts()) binding.owe(attribute, nullptr);
  if (!isNow) return;
  writeSetting(binding, attribute);
  if (binding.debts()) binding.review();
}

// Here and below: inlined, the rarer paths would make every change of a setting pay for their
// frames.
[[gnu::noinline]] void Sender::sendKey(Binding& binding, MoxAttr const& attribute, void const* key,
                                       bool isNow) {
  if (binding.isDirectory() && !binding.collection(attribute).find(key)) {
    // It may keep another directory as its parent, and so tell nobody.
    wholeness_.unlisted(*static_cast<Name const*>(key));
    waiters_.recheck();
  }
  bool const isOwned = attribute.kind == MoxAttr::Kind::owned;
  Entity* const member = isOwned ? binding.members(attribute).entityAt(key) : nullptr;
  Binding* const own = member ? table_.binding(*member) : nullptr;
  if (own && own->entityId()) {
    // What the peer wrote about it before it left must not hit it now.
    own->isPutBack |= binding.collection(attribute).find(key)->moxIsNew();
    if (binding.has(Binding::noAnnounce) && own->isListedUnder(binding)) {
      return table_.renewFlags(*own, binding);
    }
  } else if (member && !own && !member->moxHadId() && !binding.isAnnouncer()) {
    table_.addMade(binding, *member);
  }
  binding.confirm(attribute, key);
  isNow ? writeKey(binding, attribute, key) : oweKey(binding, attribute, key);
}

// Keys that come and go while the peer does not read must not pile up. The announcing end replaces
// them by a walk. The other end cannot, so it forgets those of which the peer has never heard.
void Sender::oweKey(Binding& binding, MoxAttr const& attribute, void const* key) {
  if (binding.isAnnouncer()) return binding.owe(attribute, key);
  CollectionDebt& debt =
      binding.ensureDebts().ensureCollection(attribute, binding.collection(attribute));
  MapMember const* const member = debt.members.find(key);
  KeyDebt const* const earlier = debt.keys[key];
  // Under a key that is new here, the announcer may have a reference that it cannot send yet.
  bool const mayForget = attribute.kind != MoxAttr::Kind::references || debt.owesManyRemovals();
  bool const isUnheard = earlier && earlier->atPeer == KeyDebt::AtPeer::unheard;
  if (isUnheard && !member && mayForget) return binding.paid(attribute, key);
  KeyDebt& owed = debt.owe(key);
  if (!earlier && member && member->moxIsNew() && !conflicts_.isUnread(binding, attribute, key) &&
      !conflicts_.applying(binding, attribute.id, key)) {
    owed.atPeer = KeyDebt::AtPeer::unheard;
  }
}

void Sender::writeKey(Binding& binding, MoxAttr const& attribute, void const* key) {
  try {
    if (!announcer_.writeKey(binding, attribute, key)) return binding.paid(attribute, key);
  } catch (AttrLogRecordException const&) {  // its turn will tell
  }
  binding.owe(attribute, key);
}

void Sender::writeSetting(Binding& binding, MoxAttr const& attribute) {
  try {
    if (attribute.type->isText) return writeText(binding, attribute);
    writer_.writeSetting(binding, attribute);
    if (binding.debts()) binding.debts()->settingDel(attribute);
  } catch (AttrLogRecordException const& error) {
    binding.traceUnwritten(attribute.id, error.text());
    binding.ensureDebts().ensureSetting(attribute) = {&attribute, State::tooLong};
  }
}

[[gnu::noinline]] void Sender::writeText(Binding& binding, MoxAttr const& attribute) {
  String8 const& text = *static_cast<String8 const*>(attribute.field(binding.entity()));
  std::size_t sent = 0;
  unsigned restarts = 0;
  Ptr<FirstState> firstState = binding.debts() ? binding.debts()->firstState : nullptr;
  if (SettingDebt const* const debt =
          binding.debts() ? binding.debts()->setting(attribute) : nullptr) {
    bool const isGivenUp = debt->state == State::givenUp;
    sent = debt->sent;
    restarts = debt->restarts;
    if (sent && (isGivenUp || debt->text != text)) {
      writer_.writeMarker(binding, attribute, AttrTransactionType::abort);
      sent = 0;
      ++restarts;
    }
    // One that never rests must not put the word off for ever.
    if (sent || restarts <= 100) firstState = joined(firstState, debt->firstState);
    binding.debts()->settingDel(attribute);
    if (isGivenUp) return;
  }
  if (text.length() > maxText) throw AttrLogRecordException("text too long for an attribute log");
  do {
    sent = writer_.writePiece(binding, attribute, text, sent);
  } while (sent < text.length() && writer_.hasRoom());
  if (sent < text.length()) {
    binding.ensureDebts().ensureSetting(attribute) = {&attribute, State::owed, text,
                                                      sent,       restarts,    firstState};
  }
}

void Sender::announce(Binding& binding) {
  binding.oweAll();
  if (Place const place = table_.placeOf(*binding.entity())) {
    binding.isAskedFor = !place.owner->willWrite(*place.attribute, place.key);
    if (!place.owner->has(Binding::readOnly)) send(*place.owner, *place.attribute, place.key);
  } else if (writer_.hasRoom()) {
    writeOrphan(binding);
  }
}

void Sender::writeOrphan(Binding& binding) {
  Entity& entity = *binding.entity();
  if (binding.has(Binding::outputHold) || table_.placeOf(entity)) return;
  try {
    if (!binding.table().make) throw AttrLogRecordException("a log cannot make one");
    if (Entity const* const awaited = announcer_.nameArguments(binding, entity)) {
      throw AttrLogRecordException(awaited->fullName() + " is not on this log");
    }
    announcer_.writeOrphan(entity, binding.flags(), binding.msgChannelEntry());
  } catch (AttrLogRecordException const& error) {
    trace(format("%s stays unpublished: %s", entity.fullName(), error.text()));
    binding.idIs(0);
    binding.isRefused = true;
    waiters_.recheck();
  }
}

[[gnu::noinline]] void Sender::parentChanged(Binding& binding) {
  if (binding.isDirectory()) return;
  binding.isAskedFor = binding.isMade = false;
  Entity& entity = *binding.entity();
  table_.partMoved(entity);
  // It is as whole as what it belongs to now, and so are its members.
  entity.moxHasPublishedPart() ? Wholeness::tellOtherLogs(entity) : wholeness_.changed(binding);
  if (entity.parent()) return binding.holdsForCallerIs(false);
  binding.isRefused = false;       // as a member; it may be welcome by itself
  binding.isUnconfirmedIs(false);  // no owner is going to confirm it
  binding.review();                // or to announce it
}

}  // namespace Mox::NboAttrLog
