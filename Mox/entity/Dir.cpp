#include "Mox/entity/Dir.h"

#include <algorithm>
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

}  // namespace

constinit MoxAttr const Dir::moxRows[] = {
    ownedRow<&Dir::entity_>("entity", entityId),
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
  if (this->entity(entity->name()) == entity) return;
  Ptr<Entity> const held(this);
  entityDel(entity->name());
  entity_.put(*this, entity);
  moxChanged(entityId, &entity->name());
}

Ptr<Entity> Dir::entityDel(Name const& name) {
  Ptr<Entity> const entity = this->entity(name);
  entity_.remove(*this, entityId, &name);
  return entity;
}

void const* Dir::Entities::keyOf(MapMember const& member) const {
  return &static_cast<MapEntry<Name, Ptr<Entity>> const&>(member).key();
}

Entity* Dir::Entities::entityOf(MapMember const& member) const {
  return static_cast<MapEntry<Name, Ptr<Entity>> const&>(member).value().get();
}

Ptr<Entity> Dir::Entities::create(Entity& owner, AttributeId, TypeTable const& type,
                                  Name const& name, std::span<void const* const> arguments) {
  if (!type.make) GenericIf::throwTypeException(type.shortName());  // a name does not tell the type
  Ptr<Entity> const entity = type.make(name, arguments.data());
  put(owner, entity);
  return entity;
}

void Dir::Entities::put(Entity& dir, Ptr<Entity> const& entity) {
  add(*make<MapEntry<Name, Ptr<Entity>>>(entity->name(), entity));
  if (!entity->parent()) {
    entity->parentAttrIdIs(entityId);
    entity->parentIs(&dir);
  }
}

void Dir::Entities::left(MapMember& member) {
  // Another directory may be the one that it calls its parent.
  Entity* const entity = entityOf(member);
  Ptr<Dir> const parent(entity->parent());
  if (parent && &parent->entity_ == this) entity->parentIs(nullptr);
}

void Dir::NotifieeConst::changed(AttributeId id, void const* key) {
  if (id == entityId) return onEntity(*static_cast<Name const*>(key));
  Entity::NotifieeConst::changed(id, key);
}

String8 valueToStrepOfRawPtr(Entity const* entity) {
  String8 path;
  for (Ptr<Entity const> at(entity); at; at = Ptr<Entity const>(at->parent())) {
    Ptr<Entity const> const parent(at->parent());
    String8 step = valueToStrep(at->name());
    if (parent && !Ptr<Dir const>(parent)) {
      step = valueToStrep(parent->attributeString(at->parentAttrId())) + ", " + step;
    }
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

  Ptr<Entity> found;
  {
    std::lock_guard const lock(listLock());
    auto const dir = std::find_if(directories().begin(), directories().end(),
                                  [&](Dir const* one) { return one->name() == path.front(); });
    if (dir != directories().end()) found = *dir;
  }
  for (std::size_t i = 1; found && i < path.size(); ++i) {
    if (Ptr<Dir> const inner(found); inner) {
      found = inner->entity(path[i]);
      continue;
    }
    MoxAttr const* const attribute = found->fwkType()->attr(path[i]);
    bool const leads = attribute && attribute->kind == MoxAttr::Kind::owned && ++i < path.size();
    found = leads
                ? static_cast<EntityCollection&>(Collection::of(*found, *attribute)).entity(path[i])
                : nullptr;
  }
  if (!found) throwRangeException("no such entity: " + at.text());
  return found;
}

void cannotConvert(String8::IteratorConst const& at, TypeTable const& type) {
  throwRangeException(format("no %s at column %lld of %s", type.name, at.index(), at.text()));
}

}  // namespace Mox
