#pragma once

// Collections whose members are entries: a key with a value, or with a reference.

#include "Mox/entity/Collection.h"

namespace Mox {

/// What both kinds have in common. An entry holds a `Held`: a `Value`, or a pointer to one.
template <class Key, class Held, class Value>
class EntryCollection : public HashMap<MapEntry<Key, Held>, Key, Value> {
 public:
  using Entry = MapEntry<Key, Held>;
  using Iterator = typename HashMap<Entry, Key, Value>::Iterator;

  /// Makes an entry and tells nobody.
  Ptr<Entry> create(Key const& key, Held const& value) {
    Ptr<Entry> const entry = make<Entry>(key, value);
    this->add(*entry);
    return entry;
  }
  /// Makes an entry or changes it.
  void is(Entity& owner, AttributeId id, Key const& key, Held const& value) {
    Ptr<Entry> const entry((*this)[key]);  // held, so that its key lives while reactors hear it
    if (!entry) return this->notifyNew(owner, id, *create(key, value));
    if (same(entry->value_, value)) return;
    // The former target of a reference ends after the reactors have heard of its successor.
    [[maybe_unused]] Held const former = std::exchange(entry->value_, value);
    entry->moxIsNewIs(false);
    this->notify(owner, id, &entry->key_);
  }
  /// Returns what was removed, or the default value, which for a reference is null.
  Held del(Entity& owner, AttributeId id, Key const& key) {
    return valueIn(static_cast<Entry*>(this->erase(owner, id, &key).get()));
  }
  Held del(Entity& owner, AttributeId id, Iterator const& at) {
    return at && this->has(*at) ? del(owner, id, at->key()) : Held();
  }
  /// What stands under that key, or the default value.
  Held value(Key const& key) const { return valueIn((*this)[key]); }

  void const* keyOf(MapMember const& member) const override { return &entryOf(member).key_; }

 protected:
  static Entry const& entryOf(MapMember const& member) { return static_cast<Entry const&>(member); }

 private:
  static Held valueIn(Entry const* entry) { return entry ? entry->value_ : Held(); }
};

/// Values by key, as the engine sees them.
class MOX_API AnyValueCollection : public Collection {
 public:
  virtual ValueOps const& memberOps() const = 0;
  virtual void const* valueOf(MapMember const& member) const = 0;
  virtual void set(Entity& owner, AttributeId id, void const* key, void const* value) = 0;
};

template <class Key, class Value>
class ValueCollection : public EntryCollection<Key, Value, Value> {
 public:
  ValueOps const& memberOps() const override { return valueOps<Value>; }
  void const* valueOf(MapMember const& member) const override {
    return &this->entryOf(member).value();
  }
  void set(Entity& owner, AttributeId id, void const* key, void const* value) override {
    if (OwnerOperations const* const operations = this->ownerOperations()) {
      operations->is(owner, key, &value);
    } else {
      this->is(owner, id, *static_cast<Key const*>(key), *static_cast<Value const*>(value));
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
class ReferenceCollection : public EntryCollection<Key, Ptr<T>, T> {
  using Base = EntryCollection<Key, Ptr<T>, T>;

 public:
  /// There are no references to nothing: null raises a range error.
  Ptr<typename Base::Entry> create(Key const& key, Ptr<T> const& target) {
    return Base::create(key, ValidPtr<T>(target));
  }
  /// Null removes the key.
  void is(Entity& owner, AttributeId id, Key const& key, Ptr<T> const& target) {
    Ptr<Entity> const held(&owner);  // also while the former target ends
    if (target) return Base::is(owner, id, key, target);
    this->del(owner, id, key);
  }

  TypeTable const& memberTable() const override { return T::moxTable; }
  Entity* targetOf(MapMember const& member) const override {
    return this->entryOf(member).value().get();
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
