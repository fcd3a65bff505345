#pragma once

// The thunks through which the engine, which has no types, calls the operations of an entity: the
// virtual ones of its collections, and its actions.

#include "Mox/entity/Collection.h"
#include "Mox/type/internal/Rows.h"

namespace Mox {

/// Calls the setter or the find-or-create of a collection; returns the member of an owned one.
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

/// Of a collection with keys. `Key` is the key as the operations take it, and `Held` what the
/// deleters return.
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

/// What the row of an action points to.
template <auto Operation>
constexpr Action action(std::span<char const* const> parameterNames) {
  using Of = ActionOf<Operation>;
  return {parameterNames, Of::parameterTypes, Of::resultType(), &Of::call};
}

}  // namespace Mox
