/*
 * Finds, makes and takes in the entities that a collection owns. A request by key goes to the
 * owner's own operations if there are any, and otherwise straight to findOrCreate, which returns a
 * member with equal constructor arguments or makes one and then notifies. New and existing
 * entities alike pass through adopt, which enters them in the map and sets their parent.
 */
#include "Mox/entity/OwnedCollection.h"

namespace Mox {

namespace {

// Raises unless the member was made with these arguments.
void needSameArguments(TypeTable const& type, Entity& member,
                       std::span<void const* const> arguments) {
  // The span must hold one pointer for each constructor argument, in the order in which
  // forEachArgument visits them.
  auto argument = arguments.begin();
  type.forEachArgument([&](MoxAttr const& attribute) {
    void const* const held = attribute.field(&member);
    void const* const given = *argument++;
    if (attribute.type->equals(held, given)) return;
    throwNameInUseException(
        "Reinstantiating the entity with name " + valueToStrep(member.moxName()) +
        " where constructor parameter attribute _" + attribute.name + " has a different value of " +
        attribute.type->text(given) + " than the current value of " + attribute.type->text(held) +
        " not allowed");
  });
}

}  // namespace

MoxAttr const* EntityCollection::holderOf(Entity const& entity) {
  // Not an override's answer: the row must be one of the parent's.
  MoxAttr const* const row = entity.Entity::parentAttr().get();
  if (!row) return nullptr;
  // A parent and an attribute id do not prove membership: an entity made by SingleChild's loose
  // has both without being in the collection. So the collection itself is asked.
  return static_cast<EntityCollection&>(of(*entity.parent(), *row)).holds(entity) ? row : nullptr;
}

Ptr<Entity> EntityCollection::is(Entity& owner, AttributeId id, Name const& name,
                                 std::span<void const* const> arguments) {
  OwnerOperations const* const operations = ownerOperations();
  if (!operations) return findOrCreate(owner, id, name, arguments);
  // The owner's find-or-create begins with the name only if the collection takes one.
  return ValidPtr<Entity>(takesName() || arguments.empty()
                              ? operations->is(owner, &name, arguments.data())
                              : operations->is(owner, arguments.front(), arguments.data() + 1));
}

Ptr<Entity> EntityCollection::findOrCreate(Entity& owner, AttributeId id, Name const& name,
                                           std::span<void const* const> arguments) {
  // The key points to the caller's name or arguments, or to noKey, so it is still good for the
  // lookup after create.
  void const* const key = keyAmong(name, arguments);
  if (Entity* const member = entityAt(key)) {
    needSameArguments(memberTable(), *member, arguments);
    return member;
  }
  Ptr<Entity> const member = create(owner, id, memberTable(), name, arguments);
  notifyNew(owner, id, *find(key));
  return member;
}

void EntityCollection::put(Entity& owner, AttributeId id, Entity& member) {
  // Reactors run below and may drop the last other reference to the owner.
  Ptr<Entity> const held(&owner);
  doAll([&] { adopt(owner, id, member); },
        [&] {
          // A reactor that has heard of the member's new parent may have taken it out again.
          if (holds(member)) notifyNew(owner, id, *find(keyFor(member)));
        });
}

Ptr<Entity> AnyOwnedCollection::create(Entity& owner, AttributeId id, TypeTable const& type,
                                       Name const& name, std::span<void const* const> arguments) {
  Ptr<Entity> const member =
      type.make(takesName() ? name : nameFor(keyAmong(name, arguments)), arguments.data());
  adopt(owner, id, *member);
  return member;
}

void AnyOwnedCollection::adopt(Entity& owner, AttributeId id, Entity& member) {
  // The order matters: parentIs comes last, so that a reactor that hears of the new parent already
  // finds the member in the map and holderOf can name its row.
  add(member);
  member.parentAttrIdIs(id);
  member.parentIs(&owner);
}

void const* AnyArgumentKeyedCollection::keyAmong(Name const&,
                                                 std::span<void const* const> arguments) const {
  // Counts the arguments whose ids are below the key's, which is its index as long as arguments
  // stand in ascending order of id. With ids 3, 5 and 8 and key 5, the place is 1.
  std::size_t place = 0;
  memberTable().forEachArgument([&](MoxAttr const& attribute) {
    if (attribute.id < keyArgument().id) ++place;
  });
  return arguments[place];
}

Entity* AnyArgumentKeyedCollection::entity(Name const& name) const {
  AnyValue key(keyOps());
  String8::IteratorConst at(name);
  try {
    // The whole name must be the text of a key. For a number key, 12x parses as far as 12, and
    // needEnd then rejects the rest.
    keyOps().parse(key.get(), at, String8::IteratorConst::end(name), keyName());
    needEnd(at);
  } catch (RangeException const&) {
    return nullptr;  // it is the text of no key
  }
  return entityAt(key.get());
}

}  // namespace Mox
