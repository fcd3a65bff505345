#include "Mox/entity/Dir.h"

#include <mutex>

#include "Mox/entity/EntityType.h"
#include "Mox/entity/internal/Directories.h"
#include "Mox/entity/internal/Rows.h"

namespace Mox {

namespace {

struct Made {
  Dir* directory;
  std::uint64_t by;  // the thread's number
};

// A directory is used by one thread, but every thread that makes or ends one changes their list.
std::mutex& listLock() {
  static auto* const lock = new std::mutex;
  return *lock;
}

std::vector<Made>& directories() {
  static auto* const all = new std::vector<Made>;
  return *all;
}

/// The number of the calling thread, which has to hold the lock. The system gives the id of a
/// thread that has ended to another one.
std::uint64_t threadNumber() {
  static std::uint64_t threads = 0;
  static thread_local std::uint64_t const number = ++threads;
  return number;
}

/// Visits those of the calling thread. That of another one may change, or end, at any moment.
template <class Visit>
void forDirectories(Visit&& visit) {
  std::lock_guard const lock(listLock());
  for (auto const& [directory, thread] : directories()) {
    if (!VFPtrInterface::enableThreadSafePointers || thread == threadNumber()) visit(*directory);
  }
}

/// Whether a directory of replicas holds the entity, which may have another parent, or none.
bool isReplica(Entity const& entity) {
  Ptr<Dir> const parent(entity.parent());
  if (parent && parent->moxArrival() != Arrival::own) return true;  // there may be many to search
  bool isHeld = false;
  forDirectories([&](Dir const& one) {
    isHeld |= one.moxArrival() != Arrival::own && one.entities().holds(entity);
  });
  return isHeld;
}

}  // namespace

std::vector<Ptr<Dir>> directoriesNamed(Name const& name) {
  std::vector<Ptr<Dir>> named;
  forDirectories([&](Dir& one) {
    if (one.moxName() == name) named.emplace_back(&one);
  });
  return named;
}

constinit MoxAttr const Dir::moxRows[] = {
    ownedRow<&Dir::entity_>("entity", entriesId),
};
constinit TypeTable const Dir::moxTable = {
    "Mox::Dir", TypeTable::Kind::entity, sizeof(Dir), &Entity::moxTable, moxRows, &_fwkType};
MoxType* Dir::_fwkType() { return typeObject<EntityType<Dir>>(moxTable); }
// Like those of the models, it joins its base while the library loads: later, threads may read
// that.
[[maybe_unused]] static MoxType* const loaded = Dir::_fwkType();

Dir::Dir(Name name) : Entity(std::move(name)) {
  std::lock_guard const lock(listLock());
  directories().push_back({this, threadNumber()});
}

Dir::~Dir() {
  std::lock_guard const lock(listLock());
  std::erase_if(directories(), [this](Made const& made) { return made.directory == this; });
}

void Dir::entityIs(Ptr<Entity> const& given) {
  ValidPtr<Entity> const entity = given;  // reactors may drop the caller's
  Name const name = entity->moxName();
  if (this->entity(name) == entity) return;
  Ptr<Entity> const held(this);
  doAll([&] { entityDel(name); }, [&] { entity_.put(*this, entriesId, *entity); },
        [&] { enteredNotify(*entity); });
}

void Dir::enteredNotify(Entity const& replica) {
  bool const isWhole = replica.moxArrival() == Arrival::whole;
  if (isWhole && entity_.holds(replica)) synchronizedNotify(replica.moxName());
}

Ptr<Entity> Dir::entityDel(Name const& name) {
  Ptr<Entity> const entity = this->entity(name);
  entity_.remove(*this, entriesId, &name);
  return entity;
}

bool Dir::isWhole(Entity const& entity) {
  Arrival const arrival = entity.moxArrival();
  Ptr<Entity> const parent = entity.parent();
  if (parent && !Ptr<Dir>(parent)) {
    // A member that is no replica by itself, or no longer, may have an old mark. That matters only
    // where it says something else than the owner.
    bool const ofOwner = isWhole(*parent);
    bool const differs = arrival != Arrival::own && (arrival == Arrival::whole) != ofOwner;
    return differs && isReplica(entity) ? !ofOwner : ofOwner;
  }
  return arrival != Arrival::part && (arrival != Arrival::left || !isReplica(entity));
}

void const* Dir::Entities::keyOf(MapMember const& member) const {
  return &static_cast<Entry const&>(member).key();
}

Entity* Dir::Entities::entityOf(MapMember const& member) const {
  return static_cast<Entry const&>(member).value().get();
}

Ptr<Entity> Dir::Entities::create(Entity& owner, AttributeId id, TypeTable const& type,
                                  Name const& name, std::span<void const* const> arguments) {
  // Whoever asks for a new member without telling its type asks for an Entity, which has no maker.
  if (!type.make) GenericIf::throwTypeException(type.shortName());
  Ptr<Entity> const entity = type.make(name, arguments.data());
  adopt(owner, id, *entity);
  return entity;
}

void Dir::Entities::adopt(Entity& owner, AttributeId id, Entity& member) {
  add(*make<Entry>(member));
  if (!member.parent()) {
    member.parentAttrIdIs(id);
    member.parentIs(&owner);
  }
}

void Dir::Entities::left(MapMember& member) {
  // An entity may be in several directories, and only one of them is its parent.
  Entity* const entity = entityOf(member);
  Ptr<Dir> const parent(entity->parent());
  if (parent && &parent->entity_ == this) entity->parentIs(nullptr);
}

void Dir::NotifieeConst::changed(AttributeId id, void const* key) {
  if (id == entriesId) return onEntity(*static_cast<Name const*>(key));
  if (id == synchronizedId) {
    return key ? onSynchronized(*static_cast<Name const*>(key)) : onAllSynchronized();
  }
  Entity::NotifieeConst::changed(id, key);
}

}  // namespace Mox
