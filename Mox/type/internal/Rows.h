#pragma once

// The builders of table rows. Each deduces types and accessors from the members it is given.

#include "Mox/type/Value.h"

namespace Mox {

template <class Member>
struct MemberOf;
template <class C, class V>
struct MemberOf<V C::*> {
  using Object = C;
  using Value = V;
};
template <class C, class V>
struct MemberOf<V (C::*)() const> {
  using Object = C;
  using Value = std::remove_cvref_t<V>;
};

/// The thunk through which the engine calls a setter, virtual or not; null for none.
template <class Object, class Value, auto Setter>
constexpr auto setterThunk() {
  void (*set)(void*, void const*, void const*) = nullptr;
  if constexpr (!std::is_null_pointer_v<decltype(Setter)>) {
    set = [](void* object, void const*, void const* value) {
      (static_cast<Object*>(object)->*Setter)(*static_cast<Value const*>(value));
    };
  }
  return set;
}

template <auto Field, auto Setter = nullptr>
constexpr MoxAttr memberRow(char const* name, AttributeId id, bool argument) {
  using Object = typename MemberOf<decltype(Field)>::Object;
  using Value = typename MemberOf<decltype(Field)>::Value;
  return {.name = name,
          .id = id,
          .kind = MoxAttr::Kind::member,
          .argument = argument,
          .type = &valueOps<Value>,
          .field = [](void* object) -> void* { return &(static_cast<Object*>(object)->*Field); },
          .set = setterThunk<Object, Value, Setter>()};
}

/// A member that is one of a series `name0`, `name1`, ... kept in an array.
template <auto Series, std::size_t place>
constexpr MoxAttr seriesRow(char const* name, AttributeId id) {
  using Object = typename MemberOf<decltype(Series)>::Object;
  using Value = typename MemberOf<decltype(Series)>::Value::value_type;
  return {.name = name,
          .id = id,
          .kind = MoxAttr::Kind::member,
          .type = &valueOps<Value>,
          .field = [](void* object) -> void* {
            return &(static_cast<Object*>(object)->*Series)[place];
          },
          .set =
              [](void* object, void const*, void const* value) {
                (static_cast<Object*>(object)->*Series)[place] = *static_cast<Value const*>(value);
              }};
}

/// What a getter answers and nothing stores under that name: a view, a computed attribute, a hash.
template <auto Getter, auto Setter = nullptr>
constexpr MoxAttr getterRow(char const* name, AttributeId id, MoxAttr::Kind kind) {
  using Object = typename MemberOf<decltype(Getter)>::Object;
  using Value = typename MemberOf<decltype(Getter)>::Value;
  return {.name = name,
          .id = id,
          .kind = kind,
          .type = &valueOps<Value>,
          .get =
              [](void const* object, void const*, void* value) {
                *static_cast<Value*>(value) = (static_cast<Object const*>(object)->*Getter)();
              },
          .set = setterThunk<Object, Value, Setter>()};
}

/// The constructor's number, where the value is stored in another shape. It is never written alone.
template <auto Getter, auto Setter>
constexpr MoxAttr ctorValueRow(char const* name, AttributeId id) {
  MoxAttr row = getterRow<Getter, Setter>(name, id, MoxAttr::Kind::ctorValue);
  row.argument = true;
  return row;
}

/// One of several values, chosen by a key.
template <class Object, class Key, class Value, auto Getter, auto Setter>
constexpr MoxAttr indexedRow(char const* name, AttributeId id) {
  return {.name = name,
          .id = id,
          .kind = MoxAttr::Kind::indexed,
          .type = &valueOps<Value>,
          .keyOps = &valueOps<Key>,
          .get =
              [](void const* object, void const* key, void* value) {
                *static_cast<Value*>(value) =
                    (static_cast<Object const*>(object)->*Getter)(*static_cast<Key const*>(key));
              },
          .set =
              [](void* object, void const* key, void const* value) {
                (static_cast<Object*>(object)->*Setter)(*static_cast<Key const*>(key),
                                                        *static_cast<Value const*>(value));
              }};
}

template <auto* Constant>
constexpr MoxAttr constantRow(char const* name, AttributeId id) {
  using Value = std::remove_cvref_t<decltype(*Constant)>;
  return {.name = name,
          .id = id,
          .kind = MoxAttr::Kind::constant,
          .type = &valueOps<Value>,
          .field = [](void*) -> void* { return const_cast<Value*>(Constant); }};
}

/// The row of a double that counts seconds.
constexpr MoxAttr secondsRow(MoxAttr row) {
  row.typeText = "Mox::Seconds";
  return row;
}

template <class E>
constexpr MoxAttr enumeratorRow(char const* name, AttributeId number) {
  return {.name = name, .id = number, .kind = MoxAttr::Kind::enumerator, .type = &valueOps<E>};
}

}  // namespace Mox
