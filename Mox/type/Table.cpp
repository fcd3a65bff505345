/*
 * Looks up names and attributes in the type tables and compares values with their help. Each
 * attribute search starts at the type's own table and climbs `base`, so a derived row hides an
 * inherited one with the same id or name. A table's `key` counts as one more row after its own.
 */
#include "Mox/type/Table.h"

#include <algorithm>

namespace Mox {

std::string_view TypeTable::shortName() const {
  std::string_view const whole = name;
  std::size_t const scope = whole.rfind("::");
  return scope == std::string_view::npos ? whole : whole.substr(scope + 2);
}

// Cuts at the first `::`, where `shortName` cuts at the last: `Stp::RstpBpduFlags::PortRole` gives
// `RstpBpduFlags::PortRole` here and `PortRole` there.
std::string_view TypeTable::scopeName() const {
  std::string_view const whole = name;
  std::size_t const scope = whole.find("::");
  return scope == std::string_view::npos ? whole : whole.substr(scope + 2);
}

bool TypeTable::isA(TypeTable const& other) const {
  for (TypeTable const* table = this; table; table = table->base) {
    if (table == &other) return true;
  }
  return false;
}

bool isAlike(ValueOps const& type, void const* a, void const* b) {
  if (type.equals && type.equals(a, b)) return true;
  // If either value equals itself, the difference is real. With {NaN, 1} and {NaN, 2} neither
  // does, so the members decide: the NaNs are alike, 1 and 2 are not.
  if (type.equals && (type.equals(a, a) || type.equals(b, b))) return false;
  bool alike = true;  // a NaN has no members
  type.table().forEach([&](MoxAttr const& member) {
    if (member.kind != MoxAttr::Kind::member) return;
    alike &= isAlike(*member.type, member.field(const_cast<void*>(a)),
                     member.field(const_cast<void*>(b)));
  });
  return alike;
}

MoxAttr const* TypeTable::find(AttributeId id, TypeTable const** level) const {
  for (TypeTable const* table = this; table; table = table->base) {
    auto const row = std::ranges::find(table->attributes, id, &MoxAttr::id);
    MoxAttr const* const found = row != table->attributes.end() ? &*row : table->key;
    // `found` may be the key's row, whose id has not been compared yet. `level` is written only on
    // a match.
    if (!found || found->id != id) continue;
    if (level) *level = table;
    return found;
  }
  return nullptr;
}

MoxAttr const* TypeTable::find(std::string_view wanted) const {
  for (TypeTable const* table = this; table; table = table->base) {
    for (MoxAttr const& attribute : table->attributes) {
      if (attribute.name == wanted) return &attribute;
    }
    if (table->key && table->key->name == wanted) return table->key;
  }
  return nullptr;
}

char const* TypeTable::nameOf(AttributeId id) const {
  MoxAttr const* const attribute = find(id);
  return attribute ? attribute->name : "unknown";
}

}  // namespace Mox
