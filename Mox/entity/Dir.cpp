#include "Mox/entity/Dir.h"

#include <mutex>

#include "Mox/entity/EntityIf.h"
#include "Mox/entity/internal/Rows.h"

namespace Mox {

namespace {

// Directories belong to the threads that use them, their list to all.
std::mutex& listLock() {
  static auto* const lock = new std::mutex;
  return *lock;
}

// The directories of the process, where the text forms of references start.
std::vector<Dir*>& directories() {
  static auto* const all = new std::vector<Dir*>;
  return *all;
}

std::vector<Ptr<Dir>> directoriesNamed(Name const& name) {
  std::vector<Ptr<Dir>> named;
  std::lock_guard const lock(listLock());
  for (Dir* const dir : directories()) {
    if (dir->moxName() == name) named.emplace_back(dir);
  }
  return named;
}

// The entity at the end of a way whose first step names `at`; null when it leads nowhere.
Ptr<Entity> follow(Ptr<Entity> at, std::span<Name const> path) {
  for (std::size_t i = 1; at && i < path.size(); ++i) {
    if (Ptr<Dir> const dir(at); dir) {
      at = dir->entity(path[i]);
      continue;
    }
    MoxAttr const* const attribute = at->fwkType()->attr(path[i]);
    if (!attribute || attribute->kind != MoxAttr::Kind::owned) return nullptr;
    if (!attribute->isSingle && ++i == path.size()) return nullptr;
    at = static_cast<EntityCollection&>(Collection::of(*at, *attribute)).entity(path[i]);
  }
  return at;
}

// The step that leads from the parent to its member.
String8 stepTo(Entity const& member, Entity& parent) {
  if (Ptr<Dir>(Ptr<Entity>(&parent))) return valueToStrep(member.name());
  TypeTable const& type = parent.fwkType()->table();
  Name name = member.name();
  if (MoxAttr const* const row = type.find(member.parentAttrId());
      row && row->kind == MoxAttr::Kind::owned) {
    auto const& members = static_cast<EntityCollection&>(Collection::of(parent, *row));
    if (members.holds(member) && row->isSingle) return valueToStrep(row->name);
    if (members.holds(member)) name = members.nameFor(members.keyFor(member));
  }
  return valueToStrep(type.nameOf(member.parentAttrId())) + ", " + valueToStrep(name);
}

}  // namespace

constinit MoxAttr const Dir::moxRows[] = {
    ownedRow<&Dir::entity_>("entity", entriesId),
};
constinit TypeTable const Dir::moxTable = {
    "Mox::Dir", TypeTable::Kind::entity, sizeof(Dir), &Entity::moxTable, moxRows, &_fwkType};
MoxType* Dir::_fwkType() { return typeObject<EntityType<Dir>>(moxTable); }

Dir::Dir(Name name) : Entity(std::move(name)) {
  std::lock_guard const lock(listLock());
  directories().push_back(this);
}

Dir::~Dir() {
  std::lock_guard const lock(listLock());
  std::erase(directories(), this);
}

void Dir::entityIs(Ptr<Entity> const& given) {
  ValidPtr<Entity> const entity = given;  // reactors may drop the caller's
  Name const name = entity->moxName();
  if (this->entity(name) == entity) return;
  Ptr<Entity> const held(this);
  entityDel(name);
  entity_.adopt(*this, entriesId, *entity);
  // A reactor that has heard of the entity's new parent may have taken it out again.
  if (Entry* const made = entity_[name]) entity_.notifyNew(*this, entriesId, *made);
}

Ptr<Entity> Dir::entityDel(Name const& name) {
  Ptr<Entity> const entity = this->entity(name);
  entity_.remove(*this, entriesId, &name);
  return entity;
}

void const* Dir::Entities::keyOf(MapMember const& member) const {
  return &static_cast<Entry const&>(member).key();
}

Entity* Dir::Entities::entityOf(MapMember const& member) const {
  return static_cast<Entry const&>(member).value().get();
}

Ptr<Entity> Dir::Entities::create(Entity& owner, AttributeId id, TypeTable const& type,
                                  Name const& name, std::span<void const* const> arguments) {
  if (!type.make) GenericIf::throwTypeException(type.shortName());  // a name does not tell the type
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
  // Another directory may be the one that it calls its parent.
  Entity* const entity = entityOf(member);
  Ptr<Dir> const parent(entity->parent());
  if (parent && &parent->entity_ == this) entity->parentIs(nullptr);
}

void Dir::NotifieeConst::changed(AttributeId id, void const* key) {
  if (id == entriesId) return onEntity(*static_cast<Name const*>(key));
  Entity::NotifieeConst::changed(id, key);
}

String8 valueToStrepOfRawPtr(Entity const* entity) {
  String8 path;
  for (Ptr<Entity const> at(entity); at; at = Ptr<Entity const>(at->parent())) {
    Ptr<Entity> const parent = at->parent();
    String8 const step = parent ? stepTo(*at, *parent) : valueToStrep(at->name());
    path = path.empty() ? step : step + ", " + path;
  }
  return "Entity(" + path + ")";
}

Ptr<Entity> sequenceToValueOfPtr(String8::IteratorConst& at, String8::IteratorConst const& end) {
  needString(at, end, " Entity (");
  std::vector<Name> path;
  while (needString(at, end, " "), at.rest(end).substr(0, 1) != ")") {
    if (!path.empty()) needString(at, end, ", ");
    path.emplace_back(sequenceToValue(at, end, static_cast<String8*>(nullptr)));
  }
  needString(at, end, ")");
  if (path.empty()) return nullptr;

  // Directories may share a name, so the rest of the way decides.
  Ptr<Entity> found;
  for (Ptr<Dir> const& dir : directoriesNamed(path.front())) {
    Ptr<Entity> const entity = follow(dir, path);
    if (!entity) continue;
    if (found && found != entity) throwRangeException("more than one entity fits: " + at.text());
    found = entity;
  }
  if (!found) throwRangeException("no such entity: " + at.text());
  return found;
}

void cannotConvert(String8::IteratorConst const& at, TypeTable const& type) {
  throwRangeException(format("no %s at column %lld of %s", type.name, at.index(), at.text()));
}

}  // namespace Mox
