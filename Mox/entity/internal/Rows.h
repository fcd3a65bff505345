#pragma once

// The rows of entity types, beside those of values.

#include "Mox/entity/EntryCollection.h"
#include "Mox/entity/OwnedCollection.h"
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
          .keyOps = nullptr,
          .field = [](void* object) -> void* {
            return const_cast<Value*>(&(static_cast<Object*>(object)->*Field));
          },
          .get = nullptr,
          .set = nullptr};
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
  MoxAttr row{};
  row.name = name;
  row.id = id;
  row.kind = kind;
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

/// The row of a collection or an action whose operations derived types may override.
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

/// Of a single child that is made without arguments.
template <class Owner, class Result>
Ptr<Entity> callIs(Result (Owner::*is)(), Entity& owner, void const*, void const* const*) {
  return (static_cast<Owner&>(owner).*is)();
}

/// `Key` is the key as the operations take it, and `Held` what the deleters return.
template <class Owner, class Members, class Key, class Held, auto Is, Held (Owner::*Del)(Key),
          Held (Owner::*DelAt)(typename Members::Iterator&), void (Owner::*Notify)(Key)>
constexpr OwnerOperations ownerOperations() {
  using KeyPtr = std::decay_t<Key> const*;
  return {
      .is = [](Entity& owner, void const* key,
               void const* const* others) { return callIs(Is, owner, key, others); },
      .del = [](Entity& owner,
                void const* key) { (static_cast<Owner&>(owner).*Del)(*static_cast<KeyPtr>(key)); },
      .delAt =
          [](Entity& owner, Collection const& members, void const* key) {
            typename Members::Iterator at(static_cast<Members const&>(members),
                                          *static_cast<KeyPtr>(key));
            (static_cast<Owner&>(owner).*DelAt)(at);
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

/// And for a single child, which has its find-or-create and its deleter.
template <auto Field, auto Is, auto Del, AttributeId id>
constexpr OwnerOperations childOperations() {
  using Owner = typename MemberOf<decltype(Field)>::Object;
  return {
      .is = [](Entity& owner, void const* first,
               void const* const* others) { return callIs(Is, owner, first, others); },
      .del = [](Entity& owner, void const*) { (static_cast<Owner&>(owner).*Del)(); },
      .delAt = [](Entity& owner, Collection const&,
                  void const*) { (static_cast<Owner&>(owner).*Del)(); },
      .notify = [](Entity& owner,
                   void const* key) { (static_cast<Owner&>(owner).*Field).tell(owner, id, key); }};
}

template <auto Operation, class = decltype(Operation)>
struct ActionOf;
template <auto Operation, class Owner, class Result, class... Parameters>
struct ActionOf<Operation, Result (Owner::*)(Parameters...)> {
  static constexpr std::array<ValueOps const*, sizeof...(Parameters)> parameterTypes = {
      &valueOps<std::decay_t<Parameters>>...};

  static constexpr ValueOps const* resultType() {
    if constexpr (std::is_void_v<Result>) {
      return nullptr;
    } else {
      return &valueOps<Result>;
    }
  }
  static void call(Entity& entity, void const* const* arguments, [[maybe_unused]] void* result) {
    auto const run = [&]<std::size_t... i>(std::index_sequence<i...>) {
      return (static_cast<Owner&>(entity).*
              Operation)(*static_cast<std::decay_t<Parameters> const*>(arguments[i])...);
    };
    if constexpr (std::is_void_v<Result>) {
      run(std::index_sequence_for<Parameters...>());
    } else {
      *static_cast<Result*>(result) = run(std::index_sequence_for<Parameters...>());
    }
  }
};

template <auto Operation>
constexpr Action action(std::span<char const* const> parameterNames) {
  using Of = ActionOf<Operation>;
  return {parameterNames, Of::parameterTypes, Of::resultType(), &Of::call};
}

constexpr MoxAttr actionRow(char const* name, AttributeId id, Action const& action) {
  MoxAttr row{};
  row.name = name;
  row.id = id;
  row.kind = MoxAttr::Kind::action;
  row.action = &action;
  return row;
}

/// The row of an action that overrides an inherited one.
constexpr MoxAttr overrideRow(MoxAttr row) {
  row.isVirtual = row.isOverride = true;
  return row;
}

}  // namespace Mox
