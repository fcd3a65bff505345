#pragma once

// Collections whose members are entries: a key with a value, or with a reference.

#include "Mox/entity/Collection.h"

namespace Mox {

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

}  // namespace Mox
