#pragma once

// The tables that describe types. Each model type has one constant table with a row for each
// attribute; text, log, reflection and registration are driven by it.

#include <span>
#include <vector>

#include "Mox/base/Text.h"
#include "Mox/wire/LogIn.h"
#include "Mox/wire/LogOut.h"

namespace Mox {

class Entity;

/// Equality as attributes need it, also of a type that offers none.
template <class T>
constexpr bool same(T const& a, T const& b) {
  if constexpr (requires { a == b; }) {
    return a == b;
  } else {
    return a.value() == b.value();
  }
}

/// What the engine does with values of a type that it does not know. `valueOps<T>` makes them.
struct ValueOps {
  TypeTable const& (*table)();
  std::uint8_t wireSize;  // of bool and the unsigned numbers; 0 for every other type
  bool isText;
  void (*construct)(void* storage);
  void (*destroy)(void* value);  // null: there is nothing to do
  void (*assign)(void* value, void const* other);
  bool (*equals)(void const* value, void const* other);  // null: the type has no `==`
  bool (*less)(void const* value, void const* other);    // null: the type has no order
  std::uint32_t (*hash)(void const* value);  // of a key; null: the type keys no collection
  bool (*isDefault)(void const* value);
  void (*check)(void const* value);  // raises the type's range error; null: the type has no limit
  String8 (*text)(void const* value);
  void (*parse)(void* value, String8::IteratorConst& at, String8::IteratorConst const& end,
                String8 const& name);
  void (*write)(Ptr<NboAttrLog::Out> const& out, void const* value);
  void (*read)(void* value, NboAttrLog::In* in);

  // Only of a pointer to an entity, whose type `table` is. It has no `write` and no `read`: a log
  // carries the id that the entity has there.
  Entity* (*target)(void const* value) = nullptr;
  void (*targetIs)(void* value, Entity* target) = nullptr;
};

/// An operation of an entity that reflection can call. No log carries it.
struct Action {
  std::span<char const* const> parameterNames;
  std::span<ValueOps const* const> parameterTypes;
  ValueOps const* resultType;  // null: it has no result
  void (*call)(Entity& entity, void const* const* arguments, void* result);
};

/// One row of a type's table: an attribute, a named constant or an enumerator.
struct MOX_API MoxAttr {
  /// The two words of flags under which an attribute is published.
  struct AttrFlags {
    std::uint32_t word0;
    std::uint32_t word1;
    friend bool operator==(AttrFlags const&, AttrFlags const&) = default;
  };
  using MoxAttrIntrospectionFlags = std::uint32_t;

  enum class Kind : std::uint8_t {
    member,      // a stored value
    view,        // stored bits under another name or type
    ctorValue,   // the constructor's number, of a value that is stored in another shape
    computed,    // worked out by a body written by hand
    hash,        // the number by which collections hash the value
    indexed,     // one of several values, chosen by a key
    constant,    // a fixed value
    enumerator,  // a named number: the attribute's own
    root,        // in no table: it stands for a whole type
    // Of entities only:
    action,  // an operation
    local,   // a member that attribute logs and reflection's writes leave alone
    unsent,  // a member that reflection writes and attribute logs do not know
    // The collections come last:
    values,      // a collection of values
    references,  // a collection of entities that belong elsewhere
    owned,       // a collection of entities that go with their owner
  };

  /// Marks the three rows of the framework that an entity type publishes as if it declared them.
  enum class Mark : std::uint8_t {
    none,
    nondestructing,  // `isNondestructing`: published by the types derived directly from `Entity`
    logInterface,    // `moxHasAttrLogInterface`: by all types derived from `Entity`
    key,             // `fwkKey`: by the members of owned collections
  };

  char const* name;
  AttributeId id;
  Kind kind;
  bool argument = false;                   // of the constructor
  ValueOps const* type = nullptr;          // null for a collection, an action or a root
  ValueOps const* keyOps = nullptr;        // null: it takes no key
  void* (*field)(void* object) = nullptr;  // null: nothing is stored
  void (*get)(void const* object, void const* key, void* value) = nullptr;  // null: read the field
  void (*set)(void* object, void const* key, void const* value) = nullptr;  // null: read only

  bool isVirtual = false;   // derived types may override the setter
  bool isSingle = false;    // a collection of at most one, which callers see without a key
  bool isOverride = false;  // an action that takes the number and the place of an inherited one
  bool isReported = true;   // reflection tells its clients of changes
  Action const* action = nullptr;
  TypeTable const* whole = nullptr;  // the type that a root stands for

  Mark mark = Mark::none;
  AttributeId keyArgument = 0;  // the members' attribute that is their key; 0: their name
  TypeTable const& (*memberTable)() = nullptr;  // of a collection: its values or its entities
  char const* typeText = nullptr;  // of a type that has more than one name: "Mox::Seconds"

  /// Of a root, its type's attribute of that name, inherited ones included; else null.
  Ptr<MoxAttr const> attr(Name name) const;

  bool isCollection() const { return kind >= Kind::values; }
  /// Whether callers see it as a collection, whose members they name by key.
  bool isKeyed() const { return isCollection() && !isSingle; }
  /// Whether attribute logs carry it as an attribute of its own.
  bool isSent() const { return isCollection() || (kind == Kind::member && !argument); }
  bool isReadOnly() const { return !set || kind == Kind::ctorValue; }

  // What is published of it. `owner` is the type that has it, or one that inherits it.
  AttrFlags flags(TypeTable const& owner) const;
  MoxAttrIntrospectionFlags introspectionFlags() const;
  MoxAttrIntrospectionFlags attrKind() const { return introspectionFlags(); }
  /// The type of its value, its members or its result; `Builtin<void*>` stands for no result.
  MoxType* valueType() const;
  /// The type of its key, or null.
  MoxType* keyType() const;
  /// The names and the types of an action's parameters.
  std::vector<Name> parameterNameQ() const;
  std::vector<Name> parameterTypeQ() const;

  // Of an owned collection with keys; of all other attributes these are empty, null or 0.
  /// The members' attribute that is their key.
  Name keyAttrName() const;
  /// The owner's attribute that has the name `keyAttrName()`, or null.
  MoxAttr const* keyAttr(TypeTable const& owner) const;
  /// The names and the types of what a caller gives to make a member.
  std::vector<Name> creationArgNameQ() const;
  std::vector<Name> creationArgTypeQ() const;
  /// Reserved: no collection sets it.
  unsigned collectionFlag() const { return 0; }
};

/// Everything the engine knows of a type.
struct MOX_API TypeTable {
  enum class Kind : std::uint8_t { value, enumeration, layout, object, entity };

  char const* name;  // qualified: "Stp::BridgeId"
  Kind kind;
  unsigned size;
  TypeTable const* base;
  std::span<MoxAttr const> attributes;  // the type's own, in the order of their numbers
  MoxType* (*type)();
  /// Makes an entity from its name and the other arguments of its constructor.
  Ptr<Entity> (*make)(Name const& name, void const* const* arguments) = nullptr;
  bool isRoot = false;      // an entity that is made by name, not by a collection
  bool isNameless = false;  // its name is always empty: `make` ignores the one it is given
  /// `fwkKey`, of an entity that owned collections hold by key. It counts as its last attribute.
  MoxAttr const* key = nullptr;
  bool isCheckedOnReceipt = false;  // a value whose limits only the receiver of a log keeps to

  std::string_view shortName() const;
  /// The name within its library: "RstpBpduFlags::PortRole".
  std::string_view scopeName() const;
  bool isA(TypeTable const& other) const;

  /// An attribute of the type or of one of its bases, or null. `level` gets the type that has it.
  MoxAttr const* find(AttributeId id, TypeTable const** level) const;
  [[gnu::always_inline]] MoxAttr const* find(AttributeId id) const {
    // Numbers follow the order of declaration, so a row is found by its place. Only the framework's
    // own tables and some enumerations have gaps.
    for (TypeTable const* table = this; table; table = table->base) {
      std::span<MoxAttr const> const rows = table->attributes;
      if (rows.empty()) continue;
      auto const place = static_cast<std::uint32_t>(id) - static_cast<std::uint32_t>(rows[0].id);
      if (place < rows.size() && rows[place].id == id) return &rows[place];
    }
    return find(id, nullptr);
  }
  MoxAttr const* find(std::string_view name) const;
  /// The name of such an attribute, or "unknown".
  char const* nameOf(AttributeId id) const;

  /// Calls `visit(attribute)` for the attributes of the bases, then for the type's own.
  template <class Visit>
  void forEach(Visit&& visit) const {
    if (base) base->forEach(visit);
    for (MoxAttr const& attribute : attributes) visit(attribute);
    if (key) visit(*key);
  }
  /// The same for the arguments of the constructor. An entity's name is none of them.
  template <class Visit>
  void forEachArgument(Visit&& visit) const {
    forEach([&](MoxAttr const& attribute) {
      if (attribute.argument) visit(attribute);
    });
  }
};

/// Equality under which a NaN is like another one, also of a type that has no comparison.
MOX_API bool isAlike(ValueOps const& type, void const* a, void const* b);

}  // namespace Mox
