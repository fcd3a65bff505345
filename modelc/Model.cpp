/*
 * Derives from the checked model what the writers need to know of a type: how it is passed and
 * returned, its place in memory and its members. The functions on Type climb to the base by
 * recursion and change nothing.
 */
#include "modelc/Model.h"

#include <algorithm>
#include <cctype>

namespace modelc {

Use Use::pointer(bool toConst) const {
  return {type, "Mox::Ptr<" + cpp + (toConst ? " const>" : ">"), true, toConst};
}

// A type whose size is only a lower bound cannot be decided here, so Mox::Passed gets the choice.
std::string Use::parameter() const {
  if (isPointer || type->size > 4) return cpp + " const&";
  return type->sized ? cpp : "Mox::Passed<" + cpp + ">";
}

std::string Use::result() const {
  // Has to come first, as parameter would make a real of 8 bytes a reference.
  if (type->kind == Type::Kind::real) return cpp;
  return type->kind == Type::Kind::text || !type->sized ? cpp + " const&" : parameter();
}

std::string Attribute::capitalName() const {
  return static_cast<char>(std::toupper(static_cast<unsigned char>(name[0]))) + name.substr(1);
}

Attribute const* Type::find(std::string const& attribute) const {
  for (Attribute const& own : attributes) {
    if (own.name == attribute) return &own;
  }
  return base ? base->find(attribute) : nullptr;
}

// Follows the usual C++ rules: members of 1, 4 and 1 bytes end at 1, 8 and 9, and the last align
// rounds up to 12.
Extent Type::extent() const {
  if (isPointer) return {8, 8};
  if (byHand() && !builtIn()) return {size, 1};
  if (kind != Kind::value) return {size, size};
  Extent all = base ? base->extent() : Extent();
  auto const align = [&](int to) { all.size = (all.size + to - 1) / to * to; };
  for (Attribute const& attribute : attributes) {
    if (!attribute.isStored()) continue;
    Extent const part = attribute.type->extent();
    align(part.alignment);
    all.size += part.size * attribute.count;
    all.alignment = std::max(all.alignment, part.alignment);
  }
  align(all.alignment);
  return all;
}

Attribute const* Type::onlyMember() const {
  if (kind != Kind::value || defaultOnly) return nullptr;
  if (base) return base->onlyMember();
  Attribute const* only = nullptr;
  for (Attribute const& attribute : attributes) {
    // A series does not count, and a second member means there is no single one.
    if (attribute.kind != Attribute::Kind::member) continue;
    if (only) return nullptr;
    only = &attribute;
  }
  return only;
}

}  // namespace modelc
