// What is published of types and attributes. All of it is worked out from the tables when it is
// asked for, so it is the same whether or not the introspection service was told.

#include <algorithm>

#include "Mox/type/Value.h"

namespace Mox {

namespace {

using Kind = MoxAttr::Kind;
using Mark = MoxAttr::Mark;

// The two lists run in parallel: names[i] and types[i] tell of the same argument, so whatever adds
// to one must add to the other.
struct Arguments {
  std::vector<Name> names;
  std::vector<Name> types;
};

// Of the built-in types, only the texts are named with their namespace.
Name typeTextOf(ValueOps const& type) {
  return type.isText ? format("Mox::%s", type.table().name) : String8(type.table().name);
}

// The name comes first, if the caller wants it and the table is not nameless, then the table's
// arguments in the order in which forEachArgument visits them. An attribute's own typeText wins.
// Only without one is its type looked at, which must then be set.
Arguments constructorArguments(TypeTable const& table, bool withName) {
  Arguments arguments;
  if (withName && !table.isNameless) arguments = {{"name"}, {typeTextOf(valueOps<Name>)}};
  table.forEachArgument([&](MoxAttr const& attribute) {
    arguments.names.push_back(attribute.name);
    arguments.types.push_back(attribute.typeText ? attribute.typeText
                                                 : typeTextOf(*attribute.type));
  });
  return arguments;
}

// Entities take a name in front of their arguments, other types do not.
Arguments constructorArguments(MoxType const& type) {
  return constructorArguments(type.table(), type.isEntity());
}

// An attribute without an action gives two empty lists.
Arguments parameters(MoxAttr const& attribute) {
  Arguments arguments;
  if (Action const* const action = attribute.action) {
    arguments.names.assign(action->parameterNames.begin(), action->parameterNames.end());
    for (ValueOps const* const type : action->parameterTypes) {
      arguments.types.push_back(typeTextOf(*type));
    }
  }
  return arguments;
}

// Creation arguments, key name and introspection flags all ask this one test, so they agree on
// which attributes create members under a key.
bool ownsByKey(MoxAttr const& attribute) {
  return attribute.kind == Kind::owned && attribute.isKeyed();
}

// Where the key is another argument, the caller gives no name: the collection makes it from the
// key.
Arguments creationArguments(MoxAttr const& attribute) {
  if (!ownsByKey(attribute)) return {};
  // If the members take id and size, a collection whose keyArgument is id lists id, size. One
  // without a keyArgument lists name, id, size, unless the member type is nameless.
  return constructorArguments(attribute.memberTable(), !attribute.keyArgument);
}

}  // namespace

// Clients of the service compare the words as they stand; nothing here acts on their bits.
MoxAttr::AttrFlags MoxAttr::flags(TypeTable const& owner) const {
  // Marks are tested before the kind, since a marked row has a kind as well and would otherwise
  // get the words of that kind.
  if (mark == Mark::nondestructing) return {0x00002043, 0x01000000};
  if (mark == Mark::logInterface) return {0x00022001, 0x00000400};
  if (mark == Mark::key) return {0x00200001, 0x00000400};
  std::uint32_t const virtualBit = isVirtual ? 0x2000 : 0;
  switch (kind) {
    case Kind::member:
      // The order of these tests counts: a read-only argument of an entity is caught by the
      // second, so it gets neither the entity's words nor the virtual bit.
      if (owner.kind == TypeTable::Kind::layout) return {0x00220103, 0x00000400};
      if (argument && isReadOnly()) return {0x00220109, 0x40000400};
      if (owner.kind == TypeTable::Kind::entity) return {0x00220143 | virtualBit, 0x01000400};
      return {argument ? 0x0022010Fu : 0x00220107u, 0x00000400};
    case Kind::view:
    case Kind::ctorValue:
      return {0x00220007, 0x00000400};
    case Kind::computed:
      return {isReadOnly() ? 0x00020001u : 0x00020003u, 0x00000400};
    case Kind::hash:
      return {0x00220001, 0x40000400};
    case Kind::indexed:
      return {0x01820003, 0x00000400};
    case Kind::constant:
      return {0x00220001, 0x40000410};
    case Kind::enumerator:
      return {0x00020001, 0x40200400};
    case Kind::action:
      return {0x00020001 | virtualBit, 0x00000400};
    case Kind::local:
      return {0x00220141 | virtualBit, 0x01000400};
    case Kind::unsent:
      return {0x00220143 | virtualBit, 0x00000400};
    case Kind::values:
      return {0x01A20143 | virtualBit, 0x01000400};
    case Kind::references:
      return {(isSingle ? 0x08220143 : 0x09A20143) | virtualBit, 0x01000400};
    case Kind::owned:
      // For a virtual collection the first word is 0x09A20143 | 0x2000 = 0x09A22143, for a virtual
      // single one 0x08222143.
      return {(isSingle ? 0x08220143 : 0x09A20143) | virtualBit, 0x11000400};
    case Kind::root:
      break;
  }
  return {};
}

// The first match decides. Keyed ownership has to be tested before collections in general, or its
// 0x22 would shrink to 2. Being read-only makes no difference: a read-only member answers 2 as
// well.
MoxAttr::MoxAttrIntrospectionFlags MoxAttr::introspectionFlags() const {
  if (kind == Kind::action || mark == Mark::logInterface) return 8;
  if (mark != Mark::none) return 0;
  if (ownsByKey(*this)) return 0x22;
  bool const isSetting = kind == Kind::member || kind == Kind::local || kind == Kind::unsent;
  return isSetting || isCollection() ? 2 : 0;
}

MoxType* MoxAttr::valueType() const {
  if (kind == Kind::root) return whole->type();
  if (isCollection()) return memberTable().type();
  ValueOps const* const value = action ? action->resultType : type;
  // An action without a result type ends here too and is described by the type object of void*,
  // not by null.
  return value ? value->table().type() : Builtin<void*>::_fwkType();
}

MoxType* MoxAttr::keyType() const { return keyOps && !isSingle ? keyOps->table().type() : nullptr; }

std::vector<Name> MoxAttr::parameterNameQ() const { return parameters(*this).names; }
std::vector<Name> MoxAttr::parameterTypeQ() const { return parameters(*this).types; }

// The key is either the member's constructor argument that keyArgument points to, looked up in the
// member's table, or else the member's name. For anything but a keyed owner the answer is empty.
Name MoxAttr::keyAttrName() const {
  if (!ownsByKey(*this)) return {};
  return keyArgument ? memberTable().nameOf(keyArgument) : "name";
}

MoxAttr const* MoxAttr::keyAttr(TypeTable const& owner) const {
  return owner.find(keyAttrName().view());
}

std::vector<Name> MoxAttr::creationArgNameQ() const { return creationArguments(*this).names; }
std::vector<Name> MoxAttr::creationArgTypeQ() const { return creationArguments(*this).types; }

std::vector<Name> MoxType::constructorArgNameQ() const { return constructorArguments(*this).names; }
std::vector<Name> MoxType::constructorArgTypeQ() const { return constructorArguments(*this).types; }

// Marked rows are published by the types derived from the one that holds them. With C derived from
// B and B from A, C lists the logInterface rows of B and A, the nondestructing rows of B alone,
// then its own unmarked rows and last its key.
std::vector<MoxAttr const*> MoxType::ownAttributes() const {
  std::vector<MoxAttr const*> own;
  for (TypeTable const* level = table_.base; level; level = level->base) {
    for (MoxAttr const& row : level->attributes) {
      if (row.mark == Mark::logInterface ||
          (row.mark == Mark::nondestructing && level == table_.base)) {
        own.push_back(&row);
      }
    }
  }
  for (MoxAttr const& row : table_.attributes) {
    if (row.mark == Mark::none) own.push_back(&row);
  }
  if (table_.key) own.push_back(table_.key);
  return own;
}

// Starts from the parent's queue and lets each own attribute replace an inherited one of the same
// name, which also moves it to the end: a, b from the parent and a, c here give b, a, c. This also
// keeps a logInterface row single, although every level below its holder lists it again.
std::vector<MoxAttr const*> MoxType::attributeQ() const {
  std::vector<MoxAttr const*> queue;
  if (MoxType const* const parent = base()) queue = parent->attributeQ();
  for (MoxAttr const* const own : ownAttributes()) {
    // Names are compared as text. The old row has to go before the new one is added, or the new
    // one would be erased with it.
    std::erase_if(queue,
                  [&](MoxAttr const* row) { return std::string_view(row->name) == own->name; });
    queue.push_back(own);
  }
  return queue;
}

}  // namespace Mox
