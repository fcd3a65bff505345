#pragma once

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
  /// `others` are the arguments behind the first. Returns the member of an owned collection.
  Ptr<Entity> (*is)(Entity& owner, void const* first, void const* const* others);
  void (*del)(Entity& owner, void const* key);
  /// The deleter at an iterator, which stands on the member with that key.
  void (*delAt)(Entity& owner, Collection const& members, void const* key);
  void (*notify)(Entity& owner, void const* key);
};

/// An attribute with members, found by key. Each change is told to the owner's reactors once it is
/// made, with the key. The operations take the owner and the number of the attribute.
///
/// Those that take keys and values without their types are the engine's: they go through the
/// owner's virtual operations if it has any, so that nobody passes an override by. The typed ones
/// are the bodies of the owner's operations.
class MOX_API Collection : public HashMapGeneric {
 public:
  /// The collection of an entity that a collection's row stands for.
  static Collection& of(Entity& owner, MoxAttr const& attribute) {
    return *static_cast<Collection*>(attribute.field(&owner));
  }

  /// Removes the member with that key; returns it, or null.
  Ptr<MapMember> remove(Entity& owner, AttributeId id, void const* key);
  /// Removes the members that are there now, one after the other.
  void delAll(Entity& owner, AttributeId id);
  /// Removes the members and tells nobody.
  void clear();
  /// Removes the members of an owner that ends: the reactors hear each, no override is called.
  void end(Entity& owner, AttributeId id);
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
  template <class, class>
  friend class ValueCollection;
  template <class, class>
  friend class ReferenceCollection;

  Key const key_;
  Value value_;
};

class AnyArgumentKeyedCollection;
class AnyOwnedCollection;
class AnyReferenceCollection;
class AnyValueCollection;

/// The kind of a collection shows in its members: the entities themselves, entries that point to
/// entities, or entries that hold values.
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

/// Values by key, as the engine sees them.
class MOX_API AnyValueCollection : public Collection {
 public:
  virtual ValueOps const& memberOps() const = 0;
  virtual void const* valueOf(MapMember const& member) const = 0;
  virtual void set(Entity& owner, AttributeId id, void const* key, void const* value) = 0;
};

template <class Key, class Value>
class ValueCollection : public HashMap<MapEntry<Key, Value>, Key, Value> {
 public:
  using Entry = MapEntry<Key, Value>;
  using Iterator = typename HashMap<Entry, Key, Value>::Iterator;

  /// Makes an entry and tells nobody.
  Ptr<Entry> create(Key const& key, Value const& value) {
    Ptr<Entry> const entry = make<Entry>(key, value);
    this->add(*entry);
    return entry;
  }
  void is(Entity& owner, AttributeId id, Key const& key, Value const& value) {
    Ptr<Entry> const entry((*this)[key]);  // held, so that its key lives while reactors hear it
    if (!entry) return this->notifyNew(owner, id, *create(key, value));
    if (same(entry->value_, value)) return;
    entry->value_ = value;
    entry->moxIsNewIs(false);
    this->notify(owner, id, &entry->key_);
  }
  /// Returns the value that was removed, or the type's default value.
  Value del(Entity& owner, AttributeId id, Key const& key) {
    Ptr<MapMember> const removed = this->erase(owner, id, &key);
    return removed ? static_cast<Entry&>(*removed).value_ : Value();
  }
  Value del(Entity& owner, AttributeId id, Iterator const& at) {
    return at ? del(owner, id, at->key()) : Value();
  }
  Value value(Key const& key) const {
    Entry const* const entry = (*this)[key];
    return entry ? entry->value_ : Value();
  }

  void const* keyOf(MapMember const& member) const override {
    return &static_cast<Entry const&>(member).key_;
  }
  ValueOps const& memberOps() const override { return valueOps<Value>; }
  void const* valueOf(MapMember const& member) const override {
    return &static_cast<Entry const&>(member).value_;
  }
  void set(Entity& owner, AttributeId id, void const* key, void const* value) override {
    if (OwnerOperations const* const operations = this->ownerOperations()) {
      operations->is(owner, key, &value);
    } else {
      is(owner, id, *static_cast<Key const*>(key), *static_cast<Value const*>(value));
    }
  }
};

/// Entities by key that belong elsewhere, as the engine sees them.
class MOX_API AnyReferenceCollection : public Collection {
 public:
  virtual TypeTable const& memberTable() const = 0;
  virtual Entity* targetOf(MapMember const& member) const = 0;
  /// The target is null or of the members' type.
  virtual void set(Entity& owner, AttributeId id, void const* key, Ptr<Entity> const& target) = 0;
};

template <class Key, class T>
class ReferenceCollection : public HashMap<MapEntry<Key, Ptr<T>>, Key, T> {
 public:
  using Entry = MapEntry<Key, Ptr<T>>;
  using Iterator = typename HashMap<Entry, Key, T>::Iterator;

  /// Makes an entry and tells nobody. There are no references to nothing.
  Ptr<Entry> create(Key const& key, Ptr<T> const& target) {
    Ptr<Entry> const entry = make<Entry>(key, ValidPtr<T>(target));
    this->add(*entry);
    return entry;
  }
  /// Null removes the key.
  void is(Entity& owner, AttributeId id, Key const& key, Ptr<T> const& target) {
    Ptr<Entity> const held(&owner);  // also while the former target ends
    if (!target) {
      del(owner, id, key);
      return;
    }
    Ptr<Entry> const entry((*this)[key]);
    if (!entry) return this->notifyNew(owner, id, *create(key, target));
    if (entry->value_ == target) return;
    // It ends after the reactors have heard of its successor.
    Ptr<T> const old = std::exchange(entry->value_, target);
    entry->moxIsNewIs(false);
    this->notify(owner, id, &entry->key_);
  }
  Ptr<T> del(Entity& owner, AttributeId id, Key const& key) {
    Ptr<MapMember> const removed = this->erase(owner, id, &key);
    return removed ? static_cast<Entry&>(*removed).value_ : nullptr;
  }
  Ptr<T> del(Entity& owner, AttributeId id, Iterator const& at) {
    return at ? del(owner, id, at->key()) : nullptr;
  }
  Ptr<T> value(Key const& key) const {
    Entry const* const entry = (*this)[key];
    return entry ? entry->value_ : nullptr;
  }

  void const* keyOf(MapMember const& member) const override {
    return &static_cast<Entry const&>(member).key_;
  }
  TypeTable const& memberTable() const override { return T::moxTable; }
  Entity* targetOf(MapMember const& member) const override {
    return static_cast<Entry const&>(member).value_.get();
  }
  void set(Entity& owner, AttributeId id, void const* key, Ptr<Entity> const& target) override {
    Ptr<T> const typed(static_cast<T*>(target.get()));
    if (OwnerOperations const* const operations = this->ownerOperations()) {
      void const* const others[] = {&typed};
      operations->is(owner, key, others);
    } else {
      is(owner, id, *static_cast<Key const*>(key), typed);
    }
  }
};

/// A counted pointer to an entity that belongs elsewhere, or null.
template <class T>
using SingleReference = ReferenceCollection<NoKey, T>;

/// Members that are entities and go with their owner, as the engine sees them. Their key is their
/// name or another argument of their constructor; only the collection knows which.
class MOX_API EntityCollection : public Collection {
 public:
  /// What every member is.
  virtual TypeTable const& memberTable() const = 0;
  virtual Entity* entityOf(MapMember const& member) const = 0;
  /// Makes a member and tells nobody. `arguments` are those of its constructor behind the name.
  /// Here and below, `name` counts only if the collection takes one.
  virtual Ptr<Entity> create(Entity& owner, AttributeId id, TypeTable const& type, Name const& name,
                             std::span<void const* const> arguments) = 0;

  /// Finds the member or makes it. One with other constructor arguments raises the name-in-use
  /// error. An override that gives none raises a range error.
  Ptr<Entity> is(Entity& owner, AttributeId id, Name const& name,
                 std::span<void const* const> arguments);
  /// Puts in an entity of the members' type that exists already, and tells nobody.
  virtual void adopt(Entity& owner, AttributeId id, Entity& member) = 0;

  /// Whether callers and logs give a new member its name. If not, the collection names it.
  virtual bool takesName() const { return true; }
  /// The constructor argument that is the key.
  virtual char const* keyName() const { return "name"; }
  /// The key under which an entity of the members' type stands here, or would.
  virtual void const* keyFor(Entity const& member) const { return &member.moxName(); }
  /// The key of the member that these arguments make: one of them.
  virtual void const* keyAmong(Name const& name, std::span<void const* const>) const {
    return &name;
  }
  /// The name that stands for a key: that of a member made here, and its step in a reference's
  /// text.
  virtual Name nameFor(void const* key) const { return *static_cast<Name const*>(key); }
  /// The member under the key that the name stands for, or null.
  virtual Entity* entity(Name const& name) const { return entityAt(&name); }

  Entity* entityAt(void const* key) const {
    MapMember const* const member = find(key);
    return member ? entityOf(*member) : nullptr;
  }
  bool holds(Entity const& entity) const {
    return entity.fwkType()->table().isA(memberTable()) && entityAt(keyFor(entity)) == &entity;
  }

 protected:
  /// The body of the owner's find-or-create.
  Ptr<Entity> findOrCreate(Entity& owner, AttributeId id, Name const& name,
                           std::span<void const* const> arguments);
};

/// Members of one type, which the owner alone holds.
class MOX_API AnyOwnedCollection : public EntityCollection {
 public:
  Entity* entityOf(MapMember const& member) const override {
    return const_cast<Entity*>(static_cast<Entity const*>(&member));
  }
  Ptr<Entity> create(Entity& owner, AttributeId id, TypeTable const& type, Name const& name,
                     std::span<void const* const> arguments) override;
  void adopt(Entity& owner, AttributeId id, Entity& member) override;
  void const* keyOf(MapMember const& member) const override {
    return &static_cast<Entity const&>(member).moxName();
  }

 protected:
  void left(MapMember& member) override { static_cast<Entity&>(member).parentIs(nullptr); }
};

/// The same, keyed by an argument of the members' constructor. A member is named with the text form
/// of its key.
class MOX_API AnyArgumentKeyedCollection : public AnyOwnedCollection {
 public:
  bool takesName() const override { return false; }
  char const* keyName() const override { return keyArgument().name; }
  void const* keyFor(Entity const& member) const override {
    return keyArgument().field(const_cast<Entity*>(&member));
  }
  void const* keyAmong(Name const&, std::span<void const* const> arguments) const override;
  Name nameFor(void const* key) const override { return keyOps().text(key); }
  Entity* entity(Name const& name) const override;
  void const* keyOf(MapMember const& member) const override {
    return keyFor(static_cast<Entity const&>(member));
  }

 protected:
  virtual MoxAttr const& keyArgument() const = 0;
};

/// The same with at most one member, whose key is `NoKey`.
class MOX_API AnySingleChild : public AnyOwnedCollection {
 public:
  Ptr<Entity> create(Entity& owner, AttributeId id, TypeTable const& type, Name const& name,
                     std::span<void const* const> arguments) override;
  bool takesName() const override { return !memberTable().isNameless; }
  void const* keyFor(Entity const&) const override { return &noKey; }
  void const* keyAmong(Name const&, std::span<void const* const>) const override { return &noKey; }
  Name nameFor(void const*) const override { return {}; }
  Entity* entity(Name const&) const override { return entityAt(&noKey); }
  void const* keyOf(MapMember const&) const override { return &noKey; }
};

/// What the owned collections of all kinds of key have in common.
template <class T, class Key, class Base>
class OwnedCollectionOf : public HashMap<T, Key, T, Base> {
 public:
  using Iterator = typename HashMap<T, Key, T, Base>::Iterator;

  Ptr<T> del(Entity& owner, AttributeId id, Key const& key) {
    return static_cast<T*>(this->erase(owner, id, &key).get());
  }
  Ptr<T> del(Entity& owner, AttributeId id, Iterator const& at) {
    return at ? del(owner, id, *static_cast<Key const*>(this->keyOf(*at))) : nullptr;
  }

  /// The member with that key, or null.
  Ptr<T> value(Key const& key) const { return (*this)[key]; }

  TypeTable const& memberTable() const override { return T::moxTable; }

 protected:
  template <class... Args>
  struct Arguments {
    explicit Arguments(Args const&... args) : all{&args...} {}
    operator std::span<void const* const>() const { return {all, sizeof...(Args)}; }
    void const* all[sizeof...(Args) + 1];
  };

  template <class... Args>
  Ptr<T> createMember(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return cast(Base::create(owner, id, T::moxTable, name, Arguments<Args...>(args...)));
  }
  template <class... Args>
  Ptr<T> memberIs(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return cast(this->findOrCreate(owner, id, name, Arguments<Args...>(args...)));
  }

 private:
  static Ptr<T> cast(Ptr<Entity> const& entity) { return static_cast<T*>(entity.get()); }
};

/// Members by name.
template <class T>
class OwnedCollection : public OwnedCollectionOf<T, Name, AnyOwnedCollection> {
 public:
  template <class... Args>
  Ptr<T> create(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return this->createMember(owner, id, name, args...);
  }
  template <class... Args>
  Ptr<T> is(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    if (T* const member = (*this)[name]; member && sizeof...(args) == 0) return member;
    return this->memberIs(owner, id, name, args...);
  }
};

/// Members by their constructor argument with the number `keyId`. They are made without a name.
template <class T, class Key, AttributeId keyId>
class ArgumentKeyedCollection : public OwnedCollectionOf<T, Key, AnyArgumentKeyedCollection> {
 public:
  template <class... Args>
  Ptr<T> create(Entity& owner, AttributeId id, Args const&... args) {
    return this->createMember(owner, id, Name(), args...);
  }
  template <class... Args>
  Ptr<T> is(Entity& owner, AttributeId id, Args const&... args) {
    return this->memberIs(owner, id, Name(), args...);
  }

 protected:
  MoxAttr const& keyArgument() const override { return keyArgument_; }

 private:
  MoxAttr const& keyArgument_ = *T::moxTable.find(keyId);
};

/// One entity that goes with its owner, or none. The name of a child that is there does not matter.
template <class T>
class SingleChild : public OwnedCollectionOf<T, NoKey, AnySingleChild> {
 public:
  /// Makes an entity that has the owner as its parent, and is not its child.
  template <class... Args>
  Ptr<T> loose(Entity& owner, AttributeId id, Name const& name, Args const&... args) const {
    void const* const arguments[] = {&args..., nullptr};
    Ptr<Entity> const made = T::moxTable.make(name, arguments);
    made->parentAttrIdIs(id);
    made->parentIs(&owner);
    return static_cast<T*>(made.get());
  }
  template <class... Args>
  Ptr<T> is(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return this->memberIs(owner, id, name, args...);
  }
};

}  // namespace Mox
