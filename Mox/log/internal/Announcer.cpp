/*
 * Writes what a key of a collection holds at this moment, and sees to it that an entity has an id
 * on the log before a record refers to it. The write functions that return an entity share one
 * convention: null means that the matter is settled, and an entity means that its announcement
 * must come first and the record was not written, so the caller has to try again later. A new
 * entity gets its record first and is then bound by bindNew, which owes its contents and wakes
 * those that waited for it.
 */
#include "Mox/log/internal/Announcer.h"

#include "Mox/base/Trace.h"
#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

// Looks the key up now instead of being told what changed. A key that was set and removed again
// before its turn therefore yields just a removal.
Entity* Announcer::writeKey(Binding& binding, MoxAttr const& attribute, void const* key,
                            Ptr<FirstState> const& of) {
  Collection const& members = binding.collection(attribute);
  MapMember const* const member = members.find(key);
  if (!member) {
    writer_.writeRemoval(binding, attribute, key);
    return nullptr;
  }
  if (attribute.kind == Kind::owned) {
    Entity& entity = *static_cast<EntityCollection const&>(members).entityOf(*member);
    return writeMember(binding, attribute, key, entity, of);
  }
  if (attribute.kind == Kind::references) {
    Entity& target = *static_cast<AnyReferenceCollection const&>(members).targetOf(*member);
    return writeReference(binding, attribute, key, target, of);
  }
  writer_.writeValue(binding, attribute, *member);
  return nullptr;
}

bool Announcer::isNamed(Entity const& target) const {
  Binding const* const named = table_.named(target);
  return named && !named->isDirectory();
}

// Tells whether an entity must be announced by whoever refers to it. One that a caller attached
// counts while it has no id and was not refused, even if it has a parent. One without a binding
// counts only if it has no parent, since an owner may still announce it. A place in a directory,
// or a type that cannot be made, rules it out.
bool Announcer::isOrphan(Entity& entity) const {
  Binding const* const own = table_.binding(entity);
  bool const isAlone = own ? !own->entityId() && !own->isRefused : !entity.parent();
  return isAlone && !table_.placeOf(entity) && entity.fwkType()->table().make;
}

Entity* Announcer::nameTarget(Binding const& holder, Entity& target, Ptr<FirstState> const& of) {
  Binding const* const named = table_.named(target);
  if (named && !named->isDirectory()) {
    // No root announces an orphan, so what is owed of it belongs to those that refer to it.
    bool const hasOwner = named->ownerId() && target.parent();
    if (!hasOwner && named->isAnnouncer() && named->debts() && named->mayWrite()) {
      named->debts()->joinFirstStates(of ? of : wholeness_.late(holder));
    }
    return nullptr;
  }
  // Its arguments come first, and theirs before them. A peer may have made a long chain.
  std::vector<Entity*> waiting;
  // Goes down the chain with a list of its own, since recursion would let the peer decide the
  // depth of the stack. If A needs B and B needs C, the list grows to A, B; then C is written, B
  // is taken back and written, and A comes last. Each step back scans the arguments again, because
  // an entity may need several.
  for (Entity* at = &target;;) {
    // This one has to be announced elsewhere, so the search stops. Orphans written up to here keep
    // their ids, and the next attempt finds them named.
    if (!isOrphan(*at)) return at;
    Entity* argument = nullptr;
    forArgumentTargets(*at, [&](Entity& one) {
      if (!isNamed(one)) argument = &one;
    });
    if (argument) {
      waiting.push_back(std::exchange(at, argument));
      continue;
    }
    writeOrphan(*at, table_.ownFlags(holder), holder.msgChannelEntry(),
                of ? of : wholeness_.late(holder));
    if (waiting.empty()) return nullptr;
    at = waiting.back();
    waiting.pop_back();
  }
}

// After the first target that must be awaited the others are left alone; the next attempt gets to
// them.
Entity* Announcer::nameArguments(Binding const& holder, Entity& entity, Ptr<FirstState> const& of) {
  Entity* awaited = nullptr;
  forArgumentTargets(entity, [&](Entity& target) {
    if (!awaited) awaited = nameTarget(holder, target, of);
  });
  return awaited;
}

Entity* Announcer::writeReference(Binding& binding, MoxAttr const& attribute, void const* key,
                                  Entity& target, Ptr<FirstState> const& of) {
  if (Entity* const awaited = nameTarget(binding, target, of)) return awaited;
  // The target has a binding by now: it was there before, or nameTarget has just written and bound
  // it.
  writer_.writeReference(binding, attribute, key, table_.named(target)->entityId());
  return nullptr;
}

Entity* Announcer::writeMember(Binding& owner, MoxAttr const& attribute, void const* key,
                               Entity& member, Ptr<FirstState> const& of) {
  if (owner.isDirectory()) Bindings::markOwners(member);
  // The peer would get a copy of what it publishes itself.
  bool const isReplica = owner.isDirectory() && table_.isReplica(member);
  if (isReplica || !member.fwkType()->table().make) {
    if (!isReplica) {
      trace(format("%s stays unpublished: a log cannot make a %s", member.fullName(),
                   member.fwkType()->table().name));
    }
    waiters_.recheck();                           // nothing is to wait for its announcement
    writer_.writeRemoval(owner, attribute, key);  // it may have taken the place of another one
    return nullptr;
  }
  Binding* named = table_.named(member);
  // Must come before the member's record, which may refer to these arguments. Returning here
  // leaves the member unannounced and its former id untouched.
  if (Entity* const awaited = nameArguments(owner, member, of)) return awaited;
  if (!named) writeFormerEnd(member);
  EntityId const id = named ? named->entityId() : table_.nextId();
  Listing const listing = !named                        ? Listing::first
                          : named->isListedUnder(owner) ? Listing::again
                                                        : Listing::moved;
  writer_.writeMember(owner, attribute, key, member, id, listing);
  // What is new behind the listing may still count towards the owner's first state.
  bool const isLate = !of && !owner.isDirectory() && listing != Listing::again;
  Ptr<FirstState> const first = isLate ? wholeness_.late(owner) : of;
  if (!named) {
    // The peer may find a copy of an earlier one by its name, with all that it held.
    named = &bindNew(member, id, table_.ownFlags(owner), owner.msgChannelEntry(), first);
    // It may have been a replica until now, and its parts with it.
    if (member.moxHasPublishedPart()) {
      forMembers(member, [this](Entity& part) {
        if (!table_.named(part)) table_.partMoved(part);
      });
    }
  } else {
    table_.renewFlags(*named, owner);
    // The peer knows this entity already, but its whole state is owed again so that it counts
    // towards the first state.
    if (first && named->isAnnouncer() && !owner.isDirectory()) named->oweAll(first);
  }
  // A repeated listing leaves the owner and the recorded place as they were.
  if (listing != Listing::again) {
    named->ownerIs(owner);
    named->listedAt = writer_.place();
    named->isPutBack = false;
  }
  if (owner.isDirectory() && named->isAnnouncer()) wholeness_.listed(*named, listing, of);
  return nullptr;
}

Binding& Announcer::writeOrphan(Entity& entity, std::uint32_t flags,
                                Ptr<Binding::ChannelEntry> channel, Ptr<FirstState> const& of) {
  EntityId const id = table_.nextId();
  writer_.writeTyped(entity, id, Role::plain, Listing::first);
  return bindNew(entity, id, flags, std::move(channel), of);
}

// Call it after the entity's record has been written: the waiters woken at the end may write
// references to the id. The order inside matters too, as oweAll creates the debts that are then
// queued, among the urgent ones if they belong to a first state.
Binding& Announcer::bindNew(Entity& entity, EntityId id, std::uint32_t flags,
                            Ptr<Binding::ChannelEntry> channel, Ptr<FirstState> const& of) {
  Binding& binding = table_.bind(entity, id, flags, std::move(channel));
  binding.oweAll(of);
  Debts& debts = *binding.debts();
  (debts.firstState ? debts.ledger.urgent : debts.ledger.announced).pushFront(debts);
  waiters_.wake(entity);
  return binding;
}

void Announcer::formerIdDel(Entity const* entity, EntityId id) {
  auto const found = formerIds_.find(entity);
  // The id is compared because the entity may have a newer former id by now. If 9 has replaced 7,
  // a late call for 7 must leave the entry alone.
  if (found != formerIds_.end() && found->second.first == id) formerIds_.erase(found);
}

void Announcer::writeFormerEnd(Entity const& entity) {
  if (formerIds_.empty()) return;
  // Extracting takes the entry out as it is found, so the end of a former id is written once. The
  // entity serves only as a key.
  auto const former = formerIds_.extract(&entity);
  if (former) writer_.writeNote(former.mapped().first, endId, former.mapped().second);
}

}  // namespace Mox::NboAttrLog
