#pragma once

// The rows of entity types, beside those of values.

#include "Mox/entity/EntryCollection.h"
#include "Mox/entity/OwnedCollection.h"
#include "Mox/entity/internal/Calls.h"
#include "Mox/type/internal/Rows.h"

namespace Mox {

/// A pointer to an entity, as an argument of a constructor or of an action.
template <class T>
inline constexpr ValueOps valueOps<Ptr<T>> = {
    .table = []() -> TypeTable const& { return T::moxTable; },
    .wireSize = 0,
    .isText = false,
    .construct = [](void* storage) { new (storage) Ptr<T>(); },
    .destroy = [](void* value) { static_cast<Ptr<T>*>(value)->~Ptr(); },
    .assign =
        [](void* value, void const* other) {
          *static_cast<Ptr<T>*>(value) = *static_cast<Ptr<T> const*>(other);
        },
    .equals =
        [](void const* a, void const* b) {
          return *static_cast<Ptr<T> const*>(a) == *static_cast<Ptr<T> const*>(b);
        },
    .less = nullptr,
    .hash = nullptr,
    .isDefault = [](void const* value) { return !*static_cast<Ptr<T> const*>(value); },
    .check = nullptr,
    .text =
        [](void const* value) {
          return valueToStrepOfRawPtr(static_cast<Ptr<T> const*>(value)->get());
        },
    .parse = nullptr,
    .write = nullptr,
    .read = nullptr,
    .target = [](void const* value) -> Entity* {
      return const_cast<std::remove_const_t<T>*>(static_cast<Ptr<T> const*>(value)->get());
    },
    .targetIs = [](void* value,
                   Entity* target) { *static_cast<Ptr<T>*>(value) = static_cast<T*>(target); },
};

/// A setting of an entity. Its setter is called as everyone calls it, so that checks and overrides
/// hold.
template <auto Field, auto Setter>
constexpr MoxAttr settingRow(char const* name, AttributeId id) {
  return memberRow<Field, Setter>(name, id, false);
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
          .field = [](void* object) -> void* {
            return const_cast<Value*>(&(static_cast<Object*>(object)->*Field));
          }};
}

constexpr MoxAttr markRow(MoxAttr::Mark mark, MoxAttr row) {
  row.mark = mark;
  return row;
}

/// `fwkKey` of a member, which reads its name or one of its constructor arguments.
template <auto Getter>
inline constexpr MoxAttr keyRow = markRow(MoxAttr::Mark::key,
                                          getterRow<Getter>("fwkKey", Entity::fwkKey,
                                                            MoxAttr::Kind::computed));

/// What attribute logs do not carry and reflection only reads.
template <auto Field>
constexpr MoxAttr localRow(char const* name, AttributeId id) {
  MoxAttr row = memberRow<Field>(name, id, false);
  row.kind = MoxAttr::Kind::local;
  return row;
}

/// A setting that attribute logs do not know.
template <auto Field, auto Setter>
constexpr MoxAttr unsentRow(char const* name, AttributeId id) {
  MoxAttr row = settingRow<Field, Setter>(name, id);
  row.kind = MoxAttr::Kind::unsent;
  return row;
}

/// The row of a setting whose changes reflection keeps to itself.
constexpr MoxAttr unreportedRow(MoxAttr row) {
  row.isReported = false;
  return row;
}

/// Tells a row what its collection holds, and by which key.
template <class Member, class Key, class Value, class Base>
constexpr void describeMembers(MoxAttr& row, HashMap<Member, Key, Value, Base> const*) {
  row.keyOps = &valueOps<Key>;
  row.memberTable = &tableOf<Value>;
}
template <class T, class Key, AttributeId keyId>
constexpr void describeMembers(MoxAttr& row, ArgumentKeyedCollection<T, Key, keyId> const*) {
  row.keyOps = &valueOps<Key>;
  row.memberTable = &tableOf<T>;
  row.keyArgument = keyId;
}

template <auto Field>
constexpr MoxAttr collectionRow(char const* name, AttributeId id, MoxAttr::Kind kind) {
  using Object = typename MemberOf<decltype(Field)>::Object;
  using Members = typename MemberOf<decltype(Field)>::Value;
  MoxAttr row = {.name = name, .id = id, .kind = kind};
  row.field = [](void* object) -> void* {
    return static_cast<Collection*>(&(static_cast<Object*>(object)->*Field));
  };
  describeMembers(row, static_cast<Members const*>(nullptr));
  return row;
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

/// The row of an attribute or an action whose operations derived types may override.
constexpr MoxAttr virtualRow(MoxAttr row) {
  row.isVirtual = true;
  return row;
}

/// The row of a collection whose key is `NoKey`.
constexpr MoxAttr singleRow(MoxAttr row) {
  row.isSingle = true;
  return row;
}

constexpr MoxAttr actionRow(char const* name, AttributeId id, Action const& action) {
  return {.name = name, .id = id, .kind = MoxAttr::Kind::action, .action = &action};
}

/// The row of an action that overrides an inherited one.
constexpr MoxAttr overrideRow(MoxAttr row) {
  row.isVirtual = row.isOverride = true;
  return row;
}

}  // namespace Mox
