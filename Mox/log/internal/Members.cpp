#include "Mox/log/internal/Members.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

void Members::receive(Binding& owner, MoxAttr const& attribute, Announcement const& member) {
  void const* const key = member.key();
  EntityCollection const& members = owner.members(attribute);
  Ptr<Binding> const known(table_.binding(member.id));
  bool const isHere = known && known->entity() == members.entityAt(key);
  if (isReserved(member.id) || (!known && isOwn(member.id) && member.listing == Listing::first)) {
    throwRangeException("an announcement without an id");
  }
  bool const differs = known && !member.fits(*known->entity());
  // A target of its arguments has lost its id, so the two ends have different entities for it.
  bool const isStale =
      differs && member.arguments.equalButForReferences(member.type, *known->entity());
  if (differs && !isStale && (!isHere || isOwn(member.id))) {
    throwRangeException("an announcement under the id of another entity");
  }

  // The order counts. A member that the peer could not know stays, whatever else is wrong with the
  // peer's. One that cannot be made is not made, whoever prevails. Only what is left may lose
  // against a write of this end, and only what still stands then is found by its id, by its name,
  // or made.
  if (!isHere && hasUnseen(owner, attribute, key)) {
    oweUnseen(owner, attribute, key);
    Entity& own = *members.entityAt(key);
    return member.fits(own) ? notes_.madeAtOnce(own, member.id) : notes_.unknown(member.id);
  }
  if (isStale || member.arguments.unknownId()) {
    if (isStale) forgetStale(*known);
    return targetIsLost(owner, attribute, member);
  }
  if (conflicts_.prevails(owner, attribute, key)) {
    owner.passedOver(attribute, key);
    // This end had seen the member when it wrote the key, so the announcer takes that write.
    if (member.listing == Listing::again) {
      return isHere ? known->isUnconfirmedIs(false) : notes_.unknown(member.id);
    }
    if (!isHere && !giveWay(owner, attribute, member)) return;
  }
  Entity* const present = members.entityAt(key);
  // Nobody has told of it yet, or it would be on the log.
  bool const isSilent = present && !table_.binding(*present) && !present->moxHadId();
  if (isSilent && !owner.isDirectory()) table_.addMade(owner, *present);
  owner.overwritten(attribute, key);

  // This end has taken it out of the key, and the announcer had not read that.
  bool const hasLeft = !isHere && member.listing == Listing::again &&
                       conflicts_.mayStillApply(owner, attribute, key);
  if (known && !hasLeft && table_.binding(member.id) == known.get()) {
    idIsKnown(owner, attribute, member, *known);
  } else if (known || member.listing != Listing::first) {
    idIsLost(owner, attribute, member);
  } else if (present && !table_.named(*present) && !isOwnPart(owner, *present) &&
             member.finds(*present)) {
    nameIsKnown(owner, *present, member);
  } else {
    neitherIsKnown(owner, attribute, member);
  }
}

// An entry of the directory of replicas may be a member of what this end announces, or has for
// itself. The peer has its own elsewhere, so each end would give the other's a new id, without end.
bool Members::isOwnPart(Binding const& owner, Entity& present) const {
  Ptr<Entity> const parent = owner.isDirectory() ? present.parent() : nullptr;
  if (!parent || Ptr<Dir>(parent)) return false;
  Binding const* const known = table_.binding(*parent);
  return known ? known->isAnnouncer() : !table_.isReplica(*parent);
}

bool Members::hasUnseen(Binding const& owner, MoxAttr const& attribute, void const* key) const {
  if (!owner.isAnnouncer() || attribute.kind != Kind::owned) return false;
  Entity const* const present = owner.members(attribute).entityAt(key);
  return present && !conflicts_.hasSeen(owner, table_.named(*present));
}

void Members::oweUnseen(Binding& owner, MoxAttr const& attribute, void const* key) {
  Binding const* const named = table_.named(*owner.members(attribute).entityAt(key));
  // One that has been announced is on its way.
  if (!named || !named->isListedUnder(owner)) owner.owe(attribute, key);
}

// The announcer passes over what this end wrote, unless its own member is gone again by then. It
// would then have a member that is no longer here; hearing that the id has ended, it announces that
// member anew.
bool Members::giveWay(Binding& owner, MoxAttr const& attribute, Announcement const& member) {
  void const* const key = member.key();
  Entity* const present = owner.members(attribute).entityAt(key);
  Binding* const own = present ? table_.binding(*present) : nullptr;
  bool const isEqual = own && member.listing == Listing::first && member.fits(*present);
  bool const isMadeAtOnce = isEqual && own->isMade && !conflicts_.hasSeen(owner, own);
  // One that a caller has detached and attached again is no rival either: the peer announces its
  // copy.
  bool const isSame = isMadeAtOnce || (isEqual && own->isAttached);
  bool const isWritten = conflicts_.isUnread(owner, attribute, key);
  conflicts_.giveWay(owner, attribute, key);
  owner.paid(attribute, key);
  if (isWritten && own && own->entityId()) {
    lifetimes_.forget(*own);
    if (isMadeAtOnce) table_.addMade(owner, *present);
  } else if (isWritten) {
    forgetRemoved(owner, attribute, key);
  }
  return isSame || vacate(owner, attribute, member, Remover::Marks::stay);
}

bool Members::vacate(Binding& owner, MoxAttr const& attribute, Announcement const& member,
                     Remover::Marks marks) {
  constexpr int attempts = 3;
  void const* const key = member.key();
  EntityCollection const& members = owner.members(attribute);
  auto const stays = owner.tenure();
  for (int i = 0; members.entityAt(key); ++i) {
    if (i == attempts || !remover_.remove(owner, attribute, key, marks)) {
      throwRangeException("a member that will not go");
    }
    if (!stays()) return false;
    Entity* const next = members.entityAt(key);
    if (!next || !owner.willWrite(attribute, key)) continue;
    if (member.listing == Listing::first && !table_.binding(member.id) && member.finds(*next)) {
      if (!table_.binding(*next)) table_.addMade(owner, *next);
      owner.overwritten(attribute, key);
      nameIsKnown(owner, *next, member);
    } else {
      notes_.overruled(member.id, owner, attribute, key);
    }
    return false;
  }
  return true;
}

// The members that this end offered have left the key. If somebody still holds one, its id would
// not end by itself, and the announcer could bring it back by listing it.
void Members::forgetRemoved(Binding& owner, MoxAttr const& attribute, void const* key) {
  EntityCollection const& members = owner.members(attribute);
  std::vector<Ptr<Binding>> offered;
  table_.forEachAnnounced([&](Binding& one) {
    if (one.ownerId() == owner.entityId() && !conflicts_.hasSeen(owner, &one) &&
        one.entity()->parentAttrId() == attribute.id && one.table().isA(members.memberTable()) &&
        members.keyOps().equals(members.keyFor(*one.entity()), key)) {
      offered.emplace_back(&one);
    }
  });
  for (Ptr<Binding> const& one : offered) lifetimes_.forget(*one);
}

// One that is free is put back, or was announced by itself before its owner came onto the log. What
// takes no changes is free only if this end has put it into an owner of the peer.
bool Members::isFree(Binding const& owner, Binding const& known) const {
  Entity& entity = *known.entity();
  Ptr<Entity> const parent = entity.parent();
  if (!isOwn(known.entityId())) return !parent || owner.isDirectory() || Ptr<Dir>(parent);
  bool const isGuarded =
      known.has(Binding::readOnlyRemote) && (isReserved(known.ownerId()) || isOwn(known.ownerId()));
  return !parent && !isGuarded && !owner.isDirectory() && !table_.entryOf(entity);
}

// What becomes of the entity depends on who gave the id, and on where the entity stands here:
//
//                       the peer gave the id          this end gave it
//   under this owner    it stays                      it stays
//   nowhere             it is put in                  it is put in, but into no directory
//   in a directory      it is put in as well          the id ends
//   at another owner    it is put into a directory    the id ends
//                       as well, else the id ends
//
// Whoever announces the entity's owner gives it a new id then.
void Members::idIsKnown(Binding& owner, MoxAttr const& attribute, Announcement const& member,
                        Binding& known) {
  EntityCollection& members = owner.members(attribute);
  Ptr<Entity> const entity(known.entity());
  if (!member.fits(*entity)) {
    lifetimes_.supersede(known);
    return neitherIsKnown(owner, attribute, member);
  }
  bool const isHere = members.holds(*entity);
  if (!isHere && isFree(owner, known) && !vacate(owner, attribute, member)) return;
  if (!isHere && (table_.binding(member.id) != &known || !isFree(owner, known))) {
    // It stays where it is, so each end has to announce its own anew.
    lifetimes_.forget(known);
    lifetimes_.announceAgain(*entity);
    idIsLost(owner, attribute, member);
    if (!isOwn(member.id)) lifetimes_.letGo(*entity);
    return;
  }
  if (!known.isListedUnder(owner)) known.listedAt = 0;
  known.isPutBack = false;
  bool const isNewRoot = owner.isDirectory() && !isOwn(member.id) && !known.isRoot();
  known.ownerIs(owner);
  known.isUnconfirmedIs(false);
  table_.renewFlags(known, owner);
  entity->moxMarkedForDeletionIs(false);
  if (isNewRoot) wholeness_.comes(*entity);
  if (isHere) return;
  known.holdsForPeerIs(false);
  // The follower may have given it up since, for a member that has been here meanwhile.
  if (owner.isAnnouncer()) owner.owe(attribute, member.key());
  Conflicts::Applying const applying(conflicts_, owner, attribute, member.key());
  auto const stays = owner.tenure();
  doAll([&] { members.put(*owner.entity(), attribute.id, *entity); },
        [&] {
          if (!stays() || !owner.isDirectory()) return;
          Wholeness::tellOtherLogs(*entity);  // it may have kept its owner
          table_.replicas()->enteredNotify(*entity);
        });
}

// The entity has ended here, and the peer has not heard that yet. It is going to announce its own
// under a new id: by itself if it announces the owner, else when it is asked.
void Members::idIsLost(Binding& owner, MoxAttr const& attribute, Announcement const& member) {
  notes_.unknown(member.id);
  if (owner.isAnnouncer()) return owner.oweAnswer(attribute, member.key(), member.bytes, member.id);
  // Another member that the peer had under the key is gone there, and no removal will say so. It
  // may have lost its id with that. One that this process has detached has none either, but stays:
  // no write of this end has given way to it.
  Entity const* const present = owner.members(attribute).entityAt(member.key());
  if (!present) return;
  bool const hasEnded =
      present->moxHadId() && conflicts_.mayStillApply(owner, attribute, member.key());
  if (hasEnded || table_.named(*present)) remover_.remove(owner, attribute, member.key());
}

// The peer's next announcement brings a new copy. If this one is out of its collection, nobody else
// would clear its non-destructing mark.
void Members::forgetStale(Binding& known) {
  Ptr<Entity> const entity(known.entity());
  bool const isCopy = !known.isAnnouncer();
  lifetimes_.forget(known);
  lifetimes_.announceAgain(*entity);
  if (isCopy && !entity->parent()) lifetimes_.letGo(*entity);
}

// The member cannot be made before the peer has announced the target anew. As with a reference, an
// announcing peer then sends the member again by itself, and until then there is none here.
void Members::targetIsLost(Binding& owner, MoxAttr const& attribute, Announcement const& member) {
  if (!owner.isOnLog()) return;
  EntityId const target = member.arguments.unknownId();
  notes_.unknown(target);
  notes_.unknown(member.id, Ending::ended, target);
  if (owner.isAnnouncer()) {
    owner.oweAnswer(attribute, member.key(), member.bytes, target ? target : member.id);
  } else if (conflicts_.prevails(owner, attribute, member.key())) {
    owner.passedOver(attribute, member.key());
  } else {
    owner.overwritten(attribute, member.key());
    remover_.remove(owner, attribute, member.key());
  }
}

void Members::nameIsKnown(Binding& owner, Entity& entity, Announcement const& member) {
  bool const isOld = entity.moxHadId() || owner.isDirectory();
  Binding& bound = table_.bind(entity, member.id, owner.memberFlags(), owner.msgChannelEntry());
  bound.ownerIs(owner);
  entity.moxMarkedForDeletionIs(false);
  Ptr<Entity> const held(&entity);
  Ptr<Binding> const alsoHeld(&bound);
  auto const stays = bound.tenure();
  if (owner.isDirectory()) wholeness_.comes(entity);
  if (!stays()) return;  // a reactor has taken it off
  waiters_.wake(entity);
  if (bound.isMade) {
    oweWhatIsSet(bound);
  } else if (isOld) {  // its members are as old, told of or not
    forMembers(entity, [](Entity& former) { former.moxHadIdIs(true); });
  }
  bound.isMade = false;
}

// The peer is sending the whole state of its own. What has its first value here is not owed: the
// peer may have set it.
void Members::oweWhatIsSet(Binding& made) {
  Entity& entity = *made.entity();
  std::vector<void const*> arguments;
  made.table().forEachArgument(
      [&](MoxAttr const& row) { arguments.push_back(row.field(&entity)); });
  Ptr<Entity> const untouched = made.table().make(entity.moxName(), arguments.data());
  anySent(made.table(), [&](MoxAttr const& attribute) {
    if (!attribute.isCollection()) {
      void const* const unset = attribute.field(untouched.get());
      if (!isAlike(*attribute.type, attribute.field(&entity), unset)) made.owe(attribute, nullptr);
      return false;
    }
    Collection const& all = made.collection(attribute);
    for (MapIterator at(all); at; at.advance()) {
      if (attribute.kind == Kind::owned) {
        table_.addMade(made, *made.members(attribute).entityOf(*at.member()));
      }
      made.owe(attribute, all.keyOf(*at.member()));
    }
    return false;
  });
}

void Members::neitherIsKnown(Binding& owner, MoxAttr const& attribute, Announcement const& member) {
  if (!vacate(owner, attribute, member)) return;
  Entity& holder = *owner.entity();
  EntityCollection& members = owner.members(attribute);
  // Adapters hear first. So it is bound before the owner's other reactors hear of it, and what they
  // change of it is sent.
  auto const stays = owner.tenure();
  bool isBound = false;
  auto const bind = [&] {
    Entity* const made = members.entityAt(member.key());
    if (isBound || !stays() || !made || table_.named(*made) || !member.fits(*made)) return;
    nameIsKnown(owner, *made, member);
    isBound = true;
  };
  std::function<void()> const onTold = std::ref(bind);
  Conflicts::Applying const applying(conflicts_, owner, attribute, member.key(), &onTold);
  ReceivedArguments const& given = member.arguments;
  if (owner.isDirectory()) {
    members.create(holder, attribute.id, member.type, given.name(), given.others());
    members.notifyNew(holder, attribute.id, *members.find(member.key()));
  } else {
    try {
      members.is(holder, attribute.id, given.name(), given.others());
    } catch (RangeException const&) {
      // It was made, and a reactor has removed it. That is a change of this end, not a refusal.
      if (!isBound || members.find(member.key())) throw;
    }
  }
  bind();
  if (!isBound && stays()) throwRangeException("an announced member was not made");
}

void Members::receiveOrphan(Announcement const& orphan) {
  if (isReserved(orphan.id) || isOwn(orphan.id) || table_.binding(orphan.id)) {
    throwRangeException("an announcement without an id");
  }
  if (!table_.takesChanges()) {
    throwRangeException("an announcement to a publisher that takes no changes");
  }
  if (EntityId const target = orphan.arguments.unknownId()) {
    notes_.unknown(target);
    return notes_.unknown(orphan.id, Ending::ended, target);
  }
  Ptr<Entity> const entity =
      orphan.type.make(orphan.arguments.name(), orphan.arguments.others().data());
  lifetimes_.keep(table_.bind(*entity, orphan.id, table_.replicaFlags(), table_.channel()));
}

}  // namespace Mox::NboAttrLog
