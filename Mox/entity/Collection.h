#pragma once

#include <vector>

#include "Mox/entity/Entity.h"
#include "Mox/entity/NoKey.h"
#include "Mox/type/Value.h"

namespace Mox {

class MOX_API NameInUseException : public Exception {
  using Exception::Exception;
};
[[noreturn]] MOX_API void throwNameInUseException(String8 const& text);

class Collection;

/// The ways into an owner's virtual operations on one collection.
struct OwnerOperations {
  /// The setter or find-or-create, with its first argument and the others. Returns the member of an
  /// owned collection.
  Ptr<Entity> (*is)(Entity& owner, void const* first, void const* const* others);
  void (*del)(Entity& owner, void const* key);
  /// The deleter at an iterator, which stands on the member with that key.
  void (*delAt)(Entity& owner, Collection const& members, void const* key);
  void (*notify)(Entity& owner, void const* key);
};

/// An attribute with members, found by key. Each change is told to the owner's reactors once it is
/// made, with the key. The operations take the owner and the number of the attribute.
///
/// There are two ways in. The owner's own operations, such as `portDel`, call the typed functions
/// of the derived classes. The engine calls the functions that take `void const*`; where the
/// owner's operations are virtual these call them, so that an override sees every change.
class MOX_API Collection : public HashMapGeneric {
 public:
  /// The collection of an entity that a collection's row stands for.
  static Collection& of(Entity& owner, MoxAttr const& attribute) {
    return *static_cast<Collection*>(attribute.field(&owner));
  }

  /// The members that are there now, for a pass that calls reactors. Held, they keep their keys
  /// whatever is removed meanwhile.
  std::vector<Ptr<MapMember>> snapshot() const;

  /// Removes the member with that key; returns it, or null.
  Ptr<MapMember> remove(Entity& owner, AttributeId id, void const* key);
  /// Removes the members that are there now, one after the other.
  void delAll(Entity& owner, AttributeId id);
  /// Removes the members and tells nobody.
  void clear();
  /// Removes the members of an owner that ends: the reactors hear each, no override is called.
  void end(Entity& owner, AttributeId id);
  /// Tells of a change under that key.
  void notify(Entity& owner, AttributeId id, void const* key) const {
    OwnerOperations const* const operations = ownerOperations();
    operations ? operations->notify(owner, key) : tell(owner, id, key);
  }
  /// The body of the owner's notifier.
  void tell(Entity& owner, AttributeId id, void const* key) const { owner.moxChanged(id, key); }
  /// Tells of a member that has just been put in.
  void notifyNew(Entity& owner, AttributeId id, MapMember& member) const;

 protected:
  /// Puts a new member in. A key that is taken raises the name-in-use error.
  void add(MapMember& member);
  /// A member has left the map, before the reactors hear of it.
  virtual void left(MapMember&) {}
  /// The body of the owner's deleters.
  Ptr<MapMember> erase(Entity& owner, AttributeId id, void const* key);
  /// Null unless the owner's operations can be overridden.
  virtual OwnerOperations const* ownerOperations() const { return nullptr; }

 private:
  void takeOut(MapMember& member);
  template <class Remove>
  void removeEach(Entity& owner, Remove const& remove);
};

/// A collection whose owner has virtual operations on it.
template <class Plain, OwnerOperations const& operations>
class Overridable final : public Plain {
  OwnerOperations const* ownerOperations() const override { return &operations; }
};

/// An entry of a collection of values or of references.
template <class Key, class Value>
class MapEntry : public MapMember {
 public:
  MapEntry(Key key, Value value) : key_(std::move(key)), value_(std::move(value)) {}

  Key const& key() const { return key_; }
  Value const& value() const { return value_; }

 private:
  template <class, class, class>
  friend class EntryCollection;

  Key const key_;
  Value value_;
};

class AnyArgumentKeyedCollection;
class AnyOwnedCollection;
class AnyReferenceCollection;
class AnyValueCollection;

/// The base of a `HashMap` whose user names none. It follows from the members: they are the
/// entities themselves, entries that point to entities, or entries that hold values.
template <class Member, class Key, class Value>
using CollectionFor = std::conditional_t<
    std::is_same_v<Member, Value>,
    std::conditional_t<std::is_same_v<Key, Name>, AnyOwnedCollection, AnyArgumentKeyedCollection>,
    std::conditional_t<std::is_same_v<Member, MapEntry<Key, Ptr<Value>>>, AnyReferenceCollection,
                       AnyValueCollection>>;

/// Reads a collection by key and in order. `Value` is the type of its values or of its entities.
template <class Member, class Key, class Value, class Base = CollectionFor<Member, Key, Value>>
class HashMap : public Base {
 public:
  class IteratorConst : public MapIterator {
   public:
    IteratorConst() = default;
    /// On the first member.
    explicit IteratorConst(HashMap const& map) : MapIterator(map) {}
    /// On the member with that key, or on the next one in order.
    IteratorConst(HashMap const& map, Key const& key) : MapIterator(map, map.from(&key)) {}
    /// The same; at the end without a map.
    explicit IteratorConst(HashMap const* map)
        : MapIterator(map ? MapIterator(*map) : MapIterator()) {}
    IteratorConst(HashMap const* map, Key const& key)
        : MapIterator(map ? MapIterator(*map, map->from(&key)) : MapIterator()) {}

    Member* ptr() const { return static_cast<Member*>(this->member()); }
    Member& operator*() const { return *ptr(); }
    Member* operator->() const { return ptr(); }
  };
  /// What the owner's deleter takes.
  class Iterator : public IteratorConst {
   public:
    using IteratorConst::IteratorConst;
  };
  class TIterator : public Iterator {
   public:
    using Iterator::Iterator;
  };

  /// The member with that key, or null.
  Member* operator[](Key const& key) const { return static_cast<Member*>(this->find(&key)); }

  ValueOps const& keyOps() const override {
    static_assert((std::is_unsigned_v<Key> || requires(Key const& key) { key.hash(); }) &&
                      requires(Key const& key) { key < key; },
                  "a key needs a hash and an order");
    return valueOps<Key>;
  }
};

}  // namespace Mox
