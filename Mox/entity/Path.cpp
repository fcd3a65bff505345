// The text form of a reference to an entity: the path to it. Entity.h declares these functions.

#include "Mox/entity/internal/Directories.h"

namespace Mox {

namespace {

// The entity at the end of a path whose first step names `at`; null when it leads nowhere.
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
  if (Ptr<Dir>(Ptr<Entity>(&parent))) return valueToStrep(member.moxName());
  TypeTable const& type = parent.fwkType()->table();
  Name name = member.moxName();
  if (MoxAttr const* const row = EntityCollection::holderOf(member)) {
    if (row->isSingle) return valueToStrep(row->name);
    auto const& members = static_cast<EntityCollection&>(Collection::of(parent, *row));
    name = members.nameFor(members.keyFor(member));
  }
  return valueToStrep(type.nameOf(member.parentAttrId())) + ", " + valueToStrep(name);
}

// "Entity('replicas', 'bridge')".
std::vector<Name> parsePath(String8::IteratorConst& at, String8::IteratorConst const& end) {
  needString(at, end, " Entity (");
  std::vector<Name> path;
  while (needString(at, end, " "), at.rest(end).substr(0, 1) != ")") {
    if (!path.empty()) needString(at, end, ", ");
    path.emplace_back(sequenceToValue(at, end, static_cast<String8*>(nullptr)));
  }
  needString(at, end, ")");
  return path;
}

}  // namespace

String8 valueToStrepOfRawPtr(Entity const* entity) {
  String8 path;
  for (Ptr<Entity const> at(entity); at; at = Ptr<Entity const>(at->parent())) {
    Ptr<Entity> const parent = at->parent();
    String8 const step = parent ? stepTo(*at, *parent) : valueToStrep(at->moxName());
    path = path.empty() ? step : step + ", " + path;
  }
  return "Entity(" + path + ")";
}

Ptr<Entity> sequenceToValueOfPtr(String8::IteratorConst& at, String8::IteratorConst const& end) {
  std::vector<Name> const path = parsePath(at, end);
  if (path.empty()) return nullptr;

  // Directories may share a name, so the rest of the path decides.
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
