#include "modelc/Model.h"

namespace modelc {

std::string Use::parameter() const {
  bool const small = type->sized && type->size <= 4 && type->kind != Type::Kind::text;
  return small || type->kind == Type::Kind::real ? cpp : cpp + " const&";
}

Attribute const* Type::find(std::string const& attribute) const {
  for (Attribute const& own : attributes) {
    if (own.name == attribute) return &own;
  }
  return base ? base->find(attribute) : nullptr;
}

Attribute const* Type::onlyMember() const {
  if (kind != Kind::value || defaultOnly) return nullptr;
  if (base) return base->onlyMember();
  Attribute const* only = nullptr;
  for (Attribute const& attribute : attributes) {
    if (attribute.kind != Attribute::Kind::member) continue;
    if (only) return nullptr;
    only = &attribute;
  }
  return only;
}

}  // namespace modelc
