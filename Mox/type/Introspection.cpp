/*
 * Appends one entry per call to a single list, so scopes and attribute contexts show only through
 * the order of entries. Attributes share one helper, which works out flags and types at the time
 * of the call.
 */
#include "Mox/type/Introspection.h"

#include <algorithm>

namespace Mox {

IntrospectionReactor* IntrospectionReactor::global() {
  // Made on first use and never deleted, so it can still be used while the process shuts down.
  static auto* const service = new IntrospectionReactor;
  return service;
}

void IntrospectionReactor::handleNameSpace(char const* name) {
  entries_.push_back({.call = Entry::Call::nameSpace, .nameSpace = name});
}

void IntrospectionReactor::handleType(TypeTable const& type) {
  entries_.push_back({.call = Entry::Call::type, .owner = &type, .type = type.type()});
}

void IntrospectionReactor::defNoninstantiatingAttr(TypeTable const& owner,
                                                   MoxAttr const& attribute) {
  add(Entry::Call::attribute, owner, attribute);
}

void IntrospectionReactor::handleAttr(TypeTable const& owner, MoxAttr const& attribute) {
  // Compared by address: a base's descriptor is shared, not copied, so it is not found among the
  // owner's rows and counts as inherited.
  bool const isOwn =
      std::ranges::any_of(owner.attributes, [&](MoxAttr const& row) { return &row == &attribute; });
  add(isOwn ? Entry::Call::announcedAttribute : Entry::Call::inheritedAttribute, owner, attribute);
}

void IntrospectionReactor::handleAttrContextExit() {
  entries_.push_back({.call = Entry::Call::attrContextExit});
}

void IntrospectionReactor::handleScopeExit() {
  entries_.push_back({.call = Entry::Call::scopeExit});
}

void IntrospectionReactor::add(Entry::Call call, TypeTable const& owner, MoxAttr const& attribute) {
  entries_.push_back({.call = call,
                      .owner = &owner,
                      .attribute = &attribute,
                      .flags = attribute.flags(owner),
                      .type = attribute.valueType(),
                      .keyType = attribute.keyType()});
}

}  // namespace Mox
