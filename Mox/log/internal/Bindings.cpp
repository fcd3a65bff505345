#include "Mox/log/internal/Bindings.h"

namespace Mox::NboAttrLog {

namespace {

Place placeIn(Binding* owner, AttributeId id, Entity& entity) {
  MoxAttr const* const attribute = owner ? owner->table().find(id) : nullptr;
  if (!attribute || attribute->kind != MoxAttr::Kind::owned) return {};
  EntityCollection const& members = owner->members(*attribute);
  return members.holds(entity) ? Place{owner, attribute, members.keyFor(entity)} : Place();
}

}  // namespace

void Bindings::open(Dir* published, Dir* replicas) {
  auto const bindDirectory = [&](Dir& directory, std::uint32_t flags) {
    auto const made = make<Binding>(directory, flags & ~Binding::weak, channel_);
    made->logIs(&log_);
    made->idIs(directoryId);
    made->holdsForCallerIs(true);
    return made;
  };
  if (replicas) {
    replicator_ = bindDirectory(*replicas, replicaFlags());
    replicator_->mute();
  }
  if (published) {
    publisher_ = bindDirectory(*published, flags_ & ~Binding::readOnly);
  }
}

// From the id to the reactor, each step waits for memory. Taking all ids through one step before
// the next lets them wait at the same time.
void Bindings::prefetch(std::span<EntityId const> ids) const {
  auto const forBindings = [&](auto&& visit) {
    for (EntityId const id : ids) {
      if (Binding const* const binding = byId_[isOwn(id)].slot(id).get()) visit(*binding);
    }
  };
  auto const fetch = [](void const* object, int lines) {
    for (int line = 0; line < lines; ++line) {
      __builtin_prefetch(static_cast<char const*>(object) + 64 * line, 1);
    }
    // GCC takes a function that only prefetches for one without effect, and drops its calls.
    asm volatile("");
  };
  for (EntityId const id : ids) fetch(&byId_[isOwn(id)].slot(id), 1);
  forBindings([&](Binding const& binding) { fetch(&binding, 3); });
  forBindings([&](Binding const& binding) { fetch(binding.entity(), 3); });
  forBindings([&](Binding const& binding) { fetch(binding.entity()->moxLastReactor(), 1); });
}

std::vector<Ptr<Binding>> Bindings::members(Entity& owner) const {
  std::vector<Ptr<Binding>> found;
  forMembers(owner, [&](Entity& member) {
    Binding* const one = binding(member);
    if (one && !one->isDirectory()) found.emplace_back(one);
  });
  return found;
}

Place Bindings::placeOf(Entity& entity) const {
  Ptr<Entity> const parent = entity.parent();
  Place place = placeIn(parent ? binding(*parent) : nullptr, entity.parentAttrId(), entity);
  // An entity that stands in several directories calls only one of them its parent.
  if (!place) place = entryOf(entity);
  if (!place) place = placeIn(replicator(), Dir::entriesId, entity);
  return place;
}

Place Bindings::entryOf(Entity& entity) const {
  return placeIn(publisher(), Dir::entriesId, entity);
}

bool Bindings::isReplica(Entity& entity) const {
  Ptr<Entity> const owner = entity.parent();
  Binding const* const known = owner ? named(*owner) : nullptr;
  return (known && !known->isAnnouncer()) || isBelow(replicator(), entity);
}

bool Bindings::isBelow(Binding* directory, Entity& entity) {
  for (Ptr<Entity> at(&entity); at && directory; at = at->parent()) {
    if (placeIn(directory, Dir::entriesId, *at)) return true;
  }
  return false;
}

// Inlined into its caller, it would make every change of a setting pay for its frame.
[[gnu::noinline]] void Bindings::replicaMoved(Binding const& owner, void const* key) const {
  if (!key || &owner != replicator() || !publisher()) return;
  MoxAttr const& entries = *Dir::moxTable.find(Dir::entriesId);
  bool const hasLeft = !owner.collection(entries).find(key);
  if (hasLeft && publisher()->collection(entries).find(key)) publisher()->owe(entries, key);
}

void Bindings::oweEntry(Entity& entity) const {
  if (Place const entry = entryOf(entity)) entry.owner->owe(*entry.attribute, entry.key);
}

void Bindings::partMoved(Entity& part) const {
  if (!publisher() || !replicator()) return;
  oweEntry(part);
  if (part.moxHasPublishedPart()) forMembers(part, [this](Entity& one) { partMoved(one); });
}

void Bindings::markOwners(Entity const& entry) {
  for (Ptr<Entity> at = entry.parent(); at && !Ptr<Dir>(at); at = at->parent()) {
    at->moxHasPublishedPartIs(true);
  }
}

std::uint32_t Bindings::ownFlags(Binding const& holder) const {
  if (holder.isAnnouncer()) return holder.memberFlags();
  // A replica's rights are those of a reader; they would let the peer write what is this end's.
  return (holder.memberFlags() & ~Binding::readOnly) | (flags_ & Binding::readOnlyRemote);
}

void Bindings::renewFlags(Binding& member, Binding const& owner) const {
  // The root of a replica has flags of its own. And with those of an owner that this end announces,
  // a member that the peer has made could refuse what the peer settles.
  if (!member.isAnnouncer() && (owner.isDirectory() || owner.isAnnouncer())) return;
  std::uint32_t const flags = member.isAnnouncer() ? ownFlags(owner) : owner.memberFlags();
  member.notificationFlagsIs(flags | (member.flags() & Binding::outputHold));
}

void Bindings::peerGave(EntityId id, std::uint64_t records) {
  // A sound end needs a record for each. A jump ahead must not pass for all the ids below.
  if (!isOwn(id) && id / firstGivenId <= records) lastPeerId_ = std::max(lastPeerId_, id);
}

void Bindings::add(Binding& binding) {
  binding.logIs(&log_);
  unnamed_[&binding] = &binding;
}

void Bindings::addMade(Binding const& owner, Entity& member) {
  auto const made = make<Binding>(member, ownFlags(owner), owner.msgChannelEntry());
  add(*made);
  made->isMade = true;
}

Binding& Bindings::bind(Entity& entity, EntityId id, std::uint32_t flags,
                        Ptr<Binding::ChannelEntry> channel) {
  Ptr<Binding> bound(binding(entity));
  if (bound) {
    if (!bound->isAttached) bound->notificationFlagsIs(flags);
    erase(*bound);
  } else {
    bound = make<Binding>(entity, flags, std::move(channel));
    bound->logIs(&log_);
  }
  bound->idIs(id);
  if (id == nextId()) ++lastSerial_;
  byId_[isOwn(id)].insert(*bound);
  largestSize_ = std::max(largestSize_, size());
  return *bound;
}

void Bindings::unname(Binding& binding) {
  Ptr<Binding> const held(&binding);
  erase(binding);
  binding.idIs(0);
  unnamed_[&binding] = held;
}

void Bindings::remove(Binding& binding) {
  erase(binding);
  binding.logIs(nullptr);
}

void Bindings::erase(Binding& binding) {
  if (EntityId const id = binding.entityId()) return byId_[isOwn(id)].erase(binding);
  unnamed_.erase(&binding);
}

std::vector<Ptr<Binding>> Bindings::close() {
  std::vector<Ptr<Binding>> all;
  forEach([&](Binding& binding) { all.emplace_back(&binding); });
  for (Ptr<Binding>* const directory : {&publisher_, &replicator_}) {
    if (*directory) all.push_back(std::exchange(*directory, nullptr));
  }
  for (IdMap& ids : byId_) ids = {};
  unnamed_.clear();
  for (Ptr<Binding> const& binding : all) binding->logIs(nullptr);
  return all;
}

}  // namespace Mox::NboAttrLog
