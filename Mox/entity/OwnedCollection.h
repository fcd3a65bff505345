#pragma once

// Collections whose members are entities that go with their owner.

#include "Mox/entity/Collection.h"

namespace Mox {

/// Members that are entities and go with their owner, as the engine sees them. Their key is their
/// name or another argument of their constructor; only the collection knows which.
class MOX_API EntityCollection : public Collection {
 public:
  /// The collection that holds the entity, as a row of its parent's table; or null.
  static MoxAttr const* holderOf(Entity const& entity);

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
  /// The same, and tells of it.
  void put(Entity& owner, AttributeId id, Entity& member);

  /// Whether callers and logs give a new member its name. If not, the collection names it.
  virtual bool takesName() const { return true; }
  /// The name of the constructor argument that is the key.
  virtual char const* keyName() const { return "name"; }
  /// The key under which an entity of the members' type stands here, or would.
  virtual void const* keyFor(Entity const& member) const { return &member.moxName(); }
  /// The key of the member that this name and these arguments make; it points to one of them.
  virtual void const* keyAmong(Name const& name, std::span<void const* const>) const {
    return &name;
  }
  /// A key as a name. The path in the text of a reference has it, and a member gets it where the
  /// collection takes no name.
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

/// An owned collection of at most one member, whose key is `NoKey`.
class MOX_API AnySingleChild : public AnyOwnedCollection {
 public:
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
    if (!at || !this->has(*at)) return nullptr;
    return del(owner, id, *static_cast<Key const*>(this->keyOf(*at)));
  }

  /// The member with that key, or null.
  Ptr<T> value(Key const& key) const { return (*this)[key]; }

  TypeTable const& memberTable() const override { return T::moxTable; }

 protected:
  /// Constructor arguments as the engine takes them.
  template <class... Args>
  static std::array<void const*, sizeof...(Args)> untyped(Args const&... args) {
    return {&args...};
  }

  template <class... Args>
  Ptr<T> createMember(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return cast(Base::create(owner, id, T::moxTable, name, untyped(args...)));
  }
  template <class... Args>
  Ptr<T> memberIs(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return cast(this->findOrCreate(owner, id, name, untyped(args...)));
  }

 private:
  static Ptr<T> cast(Ptr<Entity> const& entity) { return static_cast<T*>(entity.get()); }
};

/// Members by name.
template <class T>
class OwnedCollection : public OwnedCollectionOf<T, Name, AnyOwnedCollection> {
 public:
  template <class... Args>
  Ptr<T> newMember(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    return this->createMember(owner, id, name, args...);
  }
  template <class... Args>
  Ptr<T> is(Entity& owner, AttributeId id, Name const& name, Args const&... args) {
    if constexpr (sizeof...(args) == 0) {  // there is nothing to compare
      if (T* const member = (*this)[name]) return member;
    }
    return this->memberIs(owner, id, name, args...);
  }
};

/// Members by their constructor argument with the number `keyId`. They are made without a name.
template <class T, class Key, AttributeId keyId>
class ArgumentKeyedCollection : public OwnedCollectionOf<T, Key, AnyArgumentKeyedCollection> {
 public:
  template <class... Args>
  Ptr<T> newMember(Entity& owner, AttributeId id, Args const&... args) {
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
    Ptr<Entity> const made = T::moxTable.make(name, this->untyped(args...).data());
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
