/*
 * Takes members into and out of an entity's collection, and has the owner's reactors told by key.
 * Removal by key goes through the owner's virtual deleter if there is one, else straight to
 * erase(), which unlinks the member, runs left() and then notifies. Passes that call reactors work
 * on a snapshot; clear() walks the live map and is silent.
 */
#include "Mox/entity/Collection.h"

namespace Mox {

void throwNameInUseException(String8 const& text) { throw NameInUseException(text); }

void Collection::add(MapMember& member) {
  void const* const key = keyOf(member);
  if (find(key)) throwNameInUseException(keyOps().text(key) + " is in use");
  insert(member);
}

// The mark is reset in a destructor, so it also goes if notify() throws; the counted pointer keeps
// a member that a reactor removes meanwhile.
void Collection::notifyNew(Entity& owner, AttributeId id, MapMember& member) const {
  struct New {
    ~New() { member->moxIsNewIs(false); }
    Ptr<MapMember> const member;
  } const held{&member};
  member.moxIsNewIs(true);
  notify(owner, id, keyOf(member));
}

// left() still reads the member, as Dir does to reset its parent, so it must outlive its removal
// from the map.
void Collection::takeOut(MapMember& member) {
  HashMapGeneric::remove(member);
  left(member);
}

Ptr<MapMember> Collection::erase(Entity& owner, AttributeId id, void const* key) {
  Ptr<MapMember> const member(find(key));
  if (!member) return nullptr;
  Ptr<Entity> const held(&owner);
  doAll([&] { takeOut(*member); }, [&] { notify(owner, id, keyOf(*member)); });
  return member;
}

Ptr<MapMember> Collection::remove(Entity& owner, AttributeId id, void const* key) {
  OwnerOperations const* const operations = ownerOperations();
  if (!operations) return erase(owner, id, key);
  Ptr<Entity> const held(&owner);
  Ptr<MapMember> const member(find(key));
  operations->del(owner, key);
  // An override may have kept the member, so it is returned only if it has really left.
  return member && !has(*member) ? member : nullptr;
}

std::vector<Ptr<MapMember>> Collection::snapshot() const {
  std::vector<Ptr<MapMember>> all;
  all.reserve(members());
  for (MapIterator at(*this); at; at.advance()) all.emplace_back(at.member());
  return all;
}

template <class Remove>
void Collection::removeEach(Entity& owner, Remove const& remove) {
  Ptr<Entity> const held(&owner);
  // The members are listed first: what reactors put in meanwhile stays.
  for (Ptr<MapMember>& member : snapshot()) {
    // A reactor told of an earlier removal may already have taken this one out.
    if (has(*member)) remove(*member);
    member = nullptr;  // each ends before the next one leaves
  }
}

void Collection::delAll(Entity& owner, AttributeId id) {
  OwnerOperations const* const operations = ownerOperations();
  if (!operations) return end(owner, id);  // with nothing to override, the two are the same
  removeEach(owner, [&](MapMember& member) { operations->delAt(owner, *this, keyOf(member)); });
}

void Collection::end(Entity& owner, AttributeId id) {
  removeEach(owner, [&](MapMember& member) {
    doAll([&] { takeOut(member); }, [&] { tell(owner, id, keyOf(member)); });
  });
}

void Collection::clear() {
  for (MapIterator at(*this); at; at.advance()) takeOut(*at.member());
}

}  // namespace Mox
