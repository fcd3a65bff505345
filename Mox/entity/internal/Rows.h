#pragma once

// The rows of entity types, beside those of values.

#include "Mox/entity/Collection.h"
#include "Mox/type/internal/Rows.h"

namespace Mox {

/// A setting of an entity. Its setter is called as everyone calls it, so that checks and overrides
/// hold.
template <auto Field, auto Setter>
constexpr MoxAttr settingRow(char const* name, AttributeId id, bool isVirtual = false) {
  MoxAttr row = memberRow<Field, Setter>(name, id, false);
  row.isVirtual = isVirtual;
  return row;
}

/// A value that the constructor fixes.
template <auto Field>
constexpr MoxAttr argumentRow(char const* name, AttributeId id) {
  using Object = typename MemberOf<decltype(Field)>::Object;
  using Value = std::remove_const_t<typename MemberOf<decltype(Field)>::Value>;
  return {.name = name,
          .id = id,
          .kind = MoxAttr::Kind::member,
          .argument = true,
          .type = &valueOps<Value>,
          .keyType = nullptr,
          .field = [](void* object) -> void* {
            return const_cast<Value*>(&(static_cast<Object*>(object)->*Field));
          },
          .get = nullptr,
          .set = nullptr};
}

/// What attribute logs do not carry and reflection only reads.
template <auto Field>
constexpr MoxAttr localRow(char const* name, AttributeId id, bool isVirtual = false) {
  MoxAttr row = memberRow<Field>(name, id, false);
  row.kind = MoxAttr::Kind::local;
  row.isVirtual = isVirtual;
  return row;
}

template <auto Field>
constexpr MoxAttr collectionRow(char const* name, AttributeId id, MoxAttr::Kind kind) {
  using Object = typename MemberOf<decltype(Field)>::Object;
  return {.name = name,
          .id = id,
          .kind = kind,
          .argument = false,
          .type = nullptr,
          .keyType = nullptr,
          .field = [](void* object) -> void* {
            return static_cast<Collection*>(&(static_cast<Object*>(object)->*Field));
          },
          .get = nullptr,
          .set = nullptr};
}
template <auto Field>
constexpr MoxAttr valuesRow(char const* name, AttributeId id) {
  return collectionRow<Field>(name, id, MoxAttr::Kind::values);
}
template <auto Field>
constexpr MoxAttr referencesRow(char const* name, AttributeId id) {
  return collectionRow<Field>(name, id, MoxAttr::Kind::references);
}
template <auto Field>
constexpr MoxAttr ownedRow(char const* name, AttributeId id) {
  return collectionRow<Field>(name, id, MoxAttr::Kind::owned);
}

}  // namespace Mox
