#include "Mox/type/Introspection.h"

#include <cstdio>

namespace Mox {

IntrospectionReactor* IntrospectionReactor::global() {
  static auto* const service = new IntrospectionReactor;
  return service;
}

void IntrospectionReactor::handleNameSpace(char const* name) {
  entries_.push_back({Entry::Call::nameSpace, name, nullptr, nullptr, {}});
}

void IntrospectionReactor::handleType(TypeTable const& type) {
  entries_.push_back({Entry::Call::type, nullptr, &type, nullptr, {}});
}

void IntrospectionReactor::defNoninstantiatingAttr(TypeTable const& owner,
                                                   MoxAttr const& attribute) {
  entries_.push_back({Entry::Call::attribute, nullptr, &owner, &attribute, attribute.flags(owner)});
}

void IntrospectionReactor::handleAttr(TypeTable const& owner, MoxAttr const& attribute) {
  entries_.push_back(
      {Entry::Call::inheritedAttribute, nullptr, &owner, &attribute, attribute.flags(owner)});
}

void IntrospectionReactor::handleScopeExit() {
  entries_.push_back({Entry::Call::scopeExit, nullptr, nullptr, nullptr, {}});
}

namespace {

bool isNestedIn(TypeTable const& type, TypeTable const& scope) {
  std::string_view const name = type.name;
  std::string_view const prefix = scope.name;
  return name.size() > prefix.size() + 2 && name.substr(0, prefix.size()) == prefix &&
         name.substr(prefix.size(), 2) == "::";
}

// Publishes the type at `place` with the types nested in it; returns the place behind them.
std::size_t publish(IntrospectionReactor& service, ModelFile const& file, std::size_t place) {
  TypeTable const& type = *file.types[place++];
  service.handleType(type);
  if (type.base) {
    type.base->forEach([&](MoxAttr const& inherited) { service.handleAttr(type, inherited); });
  }
  while (place < file.types.size() && isNestedIn(*file.types[place], type)) {
    place = publish(service, file, place);
  }
  for (MoxAttr const& attribute : type.attributes) service.defNoninstantiatingAttr(type, attribute);
  if (type.key) service.defNoninstantiatingAttr(type, *type.key);
  service.handleScopeExit();
  return place;
}

void registerModel(ModelFile const& file) {
  IntrospectionReactor& service = *IntrospectionReactor::global();
  if (service.isActive()) {
    service.handleNameSpace(file.nameSpace);
    for (std::size_t place = 0; place < file.types.size();) place = publish(service, file, place);
    service.handleScopeExit();
  }
  for (TypeTable const* type : file.types) MoxType::typeNodeIs(type->type(), type->name);
}

}  // namespace

void registerModels(std::span<ModelFile const* const> files) noexcept {
  for (ModelFile const* file : files) {
    try {
      registerModel(*file);
    } catch (std::exception const& error) {
      std::fprintf(stderr, "%s: types are not registered: %s\n", file->nameSpace, error.what());
    }
  }
}

// Bits of the flag words. Clients of the service read them as they stand.
namespace {

MoxAttr::AttrFlags entityFlags(MoxAttr const& attribute) {
  using Kind = MoxAttr::Kind;
  std::uint32_t const overridden = attribute.isVirtual ? 0x2000 : 0;
  switch (attribute.kind) {
    case Kind::member:
      if (attribute.argument) return {0x00220109, 0x40000400};
      return {0x00220143 | overridden, 0x01000400};
    case Kind::local:
      return {0x00220141 | overridden, 0x01000400};
    case Kind::unsent:
      return {0x00220143 | overridden, 0x00000400};
    case Kind::values:
      return {0x01A20143 | overridden, 0x01000400};
    case Kind::references:
      return {(attribute.isSingle ? 0x08220143 : 0x09A20143) | overridden, 0x01000400};
    case Kind::owned:
      return {(attribute.isSingle ? 0x08220143 : 0x09A20143) | overridden, 0x11000400};
    case Kind::action:
      return {0x00020001 | overridden, 0x00000400};
    case Kind::constant:
      return {0x00220001, 0x40000410};
    default:
      return {0x00020001, 0x00000400};
  }
}

}  // namespace

MoxAttr::AttrFlags MoxAttr::flags(TypeTable const& owner) const {
  bool const readOnly = isReadOnly();
  if (owner.kind == TypeTable::Kind::entity && id == 0) return {0x00200001, 0x00000400};  // fwkKey
  if (owner.kind == TypeTable::Kind::entity) return entityFlags(*this);
  switch (kind) {
    case Kind::member:
      if (owner.kind == TypeTable::Kind::layout) return {0x00220103, 0x00000400};
      if (!argument) return {0x00220107, 0x00000400};
      if (readOnly) return {0x00220109, 0x40000400};
      return {0x0022010F, 0x00000400};
    case Kind::view:
    case Kind::ctorValue:
      return {0x00220007, 0x00000400};
    case Kind::computed:
      return {readOnly ? 0x00020001u : 0x00020003u, 0x00000400};
    case Kind::hash:
      return {0x00220001, 0x40000400};
    case Kind::indexed:
      return {0x01820003, 0x00000400};
    case Kind::constant:
      return {0x00220001, 0x40000410};
    case Kind::enumerator:
      return {0x00020001, 0x40200400};
    default:
      return {};
  }
}

MoxAttr::MoxAttrIntrospectionFlags MoxAttr::introspectionFlags() const {
  if (kind == Kind::action) return 8;
  return kind == Kind::member || kind >= Kind::local ? 2 : 0;
}

}  // namespace Mox
