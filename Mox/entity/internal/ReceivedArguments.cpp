/*
 * Reads an entity's constructor arguments from an attribute log and compares them with those of an
 * existing entity. Reading and comparing both follow the order of the type table, which pairs the
 * values by position. The comparisons share one walk and differ only in the match they pass to it.
 */
#include "Mox/entity/internal/ReceivedArguments.h"

#include <cstring>

namespace Mox {

namespace {

// Unlike ==, it takes a NaN for itself and tells 0 from -0.
bool isIdentical(ValueOps const& type, void const* held, void const* received) {
  return &type.table() == &tableOf<double>() ? std::memcmp(held, received, sizeof(double)) == 0
                                             : type.equals(held, received);
}

bool isIdenticalOrReference(ValueOps const& type, void const* held, void const* received) {
  return type.target || isIdentical(type, held, received);
}

// A NaN fails the second test and 0 against -0 fails the first, so neither counts as found.
bool isIdenticalAndEqual(ValueOps const& type, void const* held, void const* received) {
  return isIdentical(type, held, received) && type.equals(held, received);
}

}  // namespace

ReceivedArguments::ReceivedArguments(TypeTable const& table, bool hasName, NboAttrLog::In* in,
                                     Targets const& targets)
    : hasName_(hasName), name_(hasName ? in->nextString() : String8()) {
  table.forEachArgument([&](MoxAttr const& attribute) {
    ValueOps const& type = *attribute.type;
    // List elements never move, so the pointers in `others_` stay valid as more are added.
    void* const value = values_.emplace_back(type).get();
    others_.push_back(value);
    if (!type.target) {
      type.read(value, in);
      if (type.check) type.check(value);
    } else if (NboAttrLog::EntityId const id = in->nextEntityId()) {
      Entity* const target = targets ? targets(id, type.table()) : nullptr;
      type.targetIs(value, target);
      // Of several unknown ids the last one stays; id 0 does not get here and leaves the reference
      // null.
      if (!target) unknownId_ = id;
    }
  });
}

bool ReceivedArguments::equal(TypeTable const& type, Entity& entity) const {
  return all(isIdentical, type, entity);
}

bool ReceivedArguments::equalButForReferences(TypeTable const& type, Entity& entity) const {
  return all(isIdenticalOrReference, type, entity);
}

bool ReceivedArguments::find(TypeTable const& type, Entity& entity) const {
  return all(isIdenticalAndEqual, type, entity);
}

bool ReceivedArguments::all(Match matches, TypeTable const& type, Entity& entity) const {
  bool result = &entity.fwkType()->table() == &type && (!hasName_ || entity.moxName() == name_);
  auto received = others_.begin();
  type.forEachArgument([&](MoxAttr const& attribute) {
    // Once `result` is false the match is skipped, so the fields of an entity of another type are
    // not read.
    result = result && matches(*attribute.type, attribute.field(&entity), *received++);
  });
  return result;
}

}  // namespace Mox
