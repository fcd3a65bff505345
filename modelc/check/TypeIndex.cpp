#include "modelc/check/TypeIndex.h"

namespace modelc {

namespace {

using Kind = Type::Kind;

// "Stp::Input" of "Stp::Input::Config"; empty for a name without a scope.
std::string scopeOf(std::string const& name) {
  std::size_t const sign = name.rfind("::");
  return name.substr(0, sign == std::string::npos ? 0 : sign);
}

// What a name may stand for within a type, from the inside out.
std::vector<std::string> meanings(std::string const& name, Type const& user) {
  std::vector<std::string> result;
  for (Type const* level = &user; level; level = level->base.type) {
    result.push_back(level->fullName() + "::" + name);
  }
  for (std::string scope = user.nameSpace; !scope.empty(); scope = scopeOf(scope)) {
    result.push_back(scope + "::" + name);
  }
  result.push_back(name);
  return result;
}

// In full, since a class may well have a member or a base with the name of the type. What is taken
// on trust stays as it is written.
Use use(Type const& type) {
  std::string const scope = type.kind == Kind::unknown ? "" : "::";
  return {&type, type.builtIn() ? type.cpp : scope + type.fullName()};
}

void addAttribute(Type& owner, Attribute::Kind kind, char const* name, Type const* type = nullptr) {
  Attribute& attribute = owner.attributes.emplace_back();
  attribute.kind = kind;
  attribute.name = name;
  if (type) attribute.type = {type, type->cpp};
}

}  // namespace

TypeIndex::TypeIndex(std::deque<Type>& storage) : storage_(storage) {
  addByHand(Kind::boolean, "Bool", 1).cpp = "bool";
  addByHand(Kind::number, "U8", 1).cpp = "std::uint8_t";
  addByHand(Kind::number, "U16", 2).cpp = "std::uint16_t";
  addByHand(Kind::number, "U32", 4).cpp = "std::uint32_t";
  addByHand(Kind::real, "Double", 8).cpp = "double";
  addByHand(Kind::real, "Seconds", 8).cpp = "double";
  addByHand(Kind::text, "String", 4).cpp = "Mox::String8";
  addByHand(Kind::text, "Name", 4).cpp = "Mox::Name";

  // What is told here of a type written by hand is checked; any other one is taken on trust.
  for (std::string const number : {"U8", "U16", "U32"}) {
    Type const* const held = byFullName_.at(number);
    Type& net = addByHand(Kind::value, "Movra::Net" + number, held->size);
    addAttribute(net, Attribute::Kind::member, "value", held);
  }
  addByHand(Kind::value, "Movra::EthAddr", 6);
  Type& intfId = addByHand(Kind::value, "Movra::IntfId", 4);
  intfId.isPointer = true;
  addAttribute(intfId, Attribute::Kind::hash, "hash", byFullName_.at("U32"));

  // Its names are listed so that no model takes one of them.
  Type& entity = addByHand(Kind::entity, "Mox::Entity", 0);
  entity.firstId = 130;
  for (char const* const name :
       {"name", "fullName", "parent", "parentAttr", "parentAttrId", "fwkKey", "isNondestructing",
        "zeroReferences", "moxHasAttrLogInterface", "reactors", "attributeString", "referenceNew",
        "referenceDel", "notificationException", "moxSet", "moxTable", "moxRows"}) {
    addAttribute(entity, Attribute::Kind::computed, name);
  }
}

Type& TypeIndex::add(Type type) {
  Type& added = storage_.emplace_back(std::move(type));
  byFullName_[added.fullName()] = &added;
  return added;
}

Type& TypeIndex::addByHand(Kind kind, std::string const& fullName, int size) {
  Type type;
  type.kind = kind;
  type.nameSpace = scopeOf(fullName);
  type.name = fullName.substr(fullName.rfind(':') + 1);
  type.size = size;
  type.isPointer = kind == Kind::text;
  type.sized = kind != Kind::unknown;
  return add(std::move(type));
}

Type& TypeIndex::declare(Place const& place, Type type) {
  std::vector<std::string> names = {type.name};
  if (type.kind == Kind::enumeration) names.push_back(type.name + "Instance");  // its function
  for (std::string const& name : names) {
    std::string const fullName = scopeOf(type.fullName()) + "::" + name;
    bool const isBuiltIn = byFullName_.contains(name);
    if (isBuiltIn || byFullName_.contains(fullName) || !scopes_.insert(fullName).second ||
        (type.outer && type.outer->name == name)) {
      nameIsTaken(place, name);
    }
  }
  for (std::string scope = type.nameSpace; !scope.empty(); scope = scopeOf(scope)) {
    if (byFullName_.contains(scope)) nameIsTaken(place, scope);
    scopes_.insert(scope);
  }
  Type& added = add(std::move(type));
  undefined_.insert(&added);
  return added;
}

Type const* TypeIndex::lookUp(std::string const& name, Type const& user) const {
  for (std::string const& meaning : meanings(name, user)) {
    if (auto const found = byFullName_.find(meaning); found != byFullName_.end()) {
      return found->second;
    }
  }
  return nullptr;
}

// Where model files declare types in a scope, an unknown name in it is taken for a misspelling.
bool TypeIndex::mayBeByHand(std::string const& name, Type const& user) const {
  std::string const scope = scopeOf(name);
  for (std::string const& meaning : meanings(scope, user)) {
    if (scopes_.contains(meaning)) return false;
  }
  return !scope.empty();
}

Use TypeIndex::resolve(Place const& place, std::string const& name, Type const& user) {
  Type const* type = lookUp(name, user);
  if (!type && !mayBeByHand(name, user)) expected(place, "a type", name);
  if (!type) type = &addByHand(Kind::unknown, name, 1);
  if (undefined_.contains(type)) expected(place, "a type declared further up", type->fullName());
  return use(*type);
}

Use TypeIndex::resolveTarget(Place const& place, std::string const& name, Type const& user) {
  Type const* const type = lookUp(name, user);
  bool const isNear = type && type->kind == Kind::entity && type->header == user.header;
  return isNear ? use(*type) : resolve(place, name, user);
}

}  // namespace modelc
