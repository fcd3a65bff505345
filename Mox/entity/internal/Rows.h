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

/// `fwkKey` of a member, which reads its name or one of its constructor arguments.
template <auto Getter>
inline constexpr MoxAttr keyRow = getterRow<Getter>("fwkKey", Entity::fwkKey,
                                                    MoxAttr::Kind::computed);

/// What attribute logs do not carry and reflection only reads.
template <auto Field>
constexpr MoxAttr localRow(char const* name, AttributeId id, bool isVirtual = false) {
  MoxAttr row = memberRow<Field>(name, id, false);
  row.kind = MoxAttr::Kind::local;
  row.isVirtual = isVirtual;
  return row;
}

/// A setting that attribute logs do not know.
template <auto Field, auto Setter>
constexpr MoxAttr unsentRow(char const* name, AttributeId id, bool isVirtual = false) {
  MoxAttr row = settingRow<Field, Setter>(name, id, isVirtual);
  row.kind = MoxAttr::Kind::unsent;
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

/// The row of a collection whose operations derived types may override.
constexpr MoxAttr virtualRow(MoxAttr row) {
  row.isVirtual = true;
  return row;
}

template <class Owner, class Result, class Key, class... Others>
Ptr<Entity> callIs(Result (Owner::*is)(Key, Others...), Entity& owner, void const* key,
                   void const* const* others) {
  auto const call = [&]<std::size_t... i>(std::index_sequence<i...>) {
    return (static_cast<Owner&>(owner).*is)(
        *static_cast<std::decay_t<Key> const*>(key),
        *static_cast<std::decay_t<Others> const*>(others[i])...);
  };
  if constexpr (std::is_void_v<Result>) {
    call(std::index_sequence_for<Others...>());
    return nullptr;
  } else {
    return call(std::index_sequence_for<Others...>());
  }
}

/// `Key` is the key as the operations take it, and `Held` what the deleters return.
template <class Owner, class Members, class Key, class Held, auto Is, Held (Owner::*Del)(Key),
          Held (Owner::*DelAt)(typename Members::Iterator const&), void (Owner::*Notify)(Key)>
constexpr OwnerOperations ownerOperations() {
  using KeyPtr = std::decay_t<Key> const*;
  return {
      .is = [](Entity& owner, void const* key,
               void const* const* others) { return callIs(Is, owner, key, others); },
      .del = [](Entity& owner,
                void const* key) { (static_cast<Owner&>(owner).*Del)(*static_cast<KeyPtr>(key)); },
      .delAt =
          [](Entity& owner, Collection const& members, void const* key) {
            (static_cast<Owner&>(owner).*DelAt)(typename Members::Iterator(
                static_cast<Members const&>(members), *static_cast<KeyPtr>(key)));
          },
      .notify =
          [](Entity& owner, void const* key) {
            (static_cast<Owner&>(owner).*Notify)(*static_cast<KeyPtr>(key));
          }};
}

/// The row of a collection whose key is `NoKey`.
constexpr MoxAttr singleRow(MoxAttr row) {
  row.isSingle = true;
  return row;
}

/// The same for a single reference, which has only its setter.
template <auto Field, auto Setter, AttributeId id>
constexpr OwnerOperations referenceOperations() {
  using Owner = typename MemberOf<decltype(Field)>::Object;
  using Target = decltype((std::declval<Owner>().*Field).value(noKey));
  return {
      .is = [](Entity& owner, void const*, void const* const* others) -> Ptr<Entity> {
        (static_cast<Owner&>(owner).*Setter)(*static_cast<Target const*>(others[0]));
        return nullptr;
      },
      .del = [](Entity& owner, void const*) { (static_cast<Owner&>(owner).*Setter)(nullptr); },
      .delAt = [](Entity& owner, Collection const&,
                  void const*) { (static_cast<Owner&>(owner).*Setter)(nullptr); },
      .notify = [](Entity& owner,
                   void const* key) { (static_cast<Owner&>(owner).*Field).tell(owner, id, key); }};
}

}  // namespace Mox
