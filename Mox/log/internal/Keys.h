#pragma once

#include "Mox/entity/HashMap.h"
#include "Mox/type/AnyValue.h"

namespace Mox::NboAttrLog {

/// A copy of the key of a collection.
class Key {
 public:
  Key(ValueOps const& type, void const* key) : value_(type) { type.assign(value_.get(), key); }

  void const* get() const { return value_.get(); }

 private:
  mutable AnyValue value_;
};

/// A member of a `KeyMap`.
class KeyEntry : public MapMember {
 public:
  KeyEntry(ValueOps const& type, void const* key) : key_(type, key) {}

  void const* key() const { return key_.get(); }

 private:
  Key const key_;
};

/// What a log remembers about some keys of one collection.
template <class Entry>
class KeyMap final : public HashMapGeneric {
 public:
  explicit KeyMap(ValueOps const& keyType) : keyType_(keyType) {}

  Entry* operator[](void const* key) const { return static_cast<Entry*>(find(key)); }
  /// Makes the entry for a key that has none.
  template <class... Args>
  Entry& add(void const* key, Args&&... args) {
    Ptr<Entry> const entry = make<Entry>(keyType_, key, std::forward<Args>(args)...);
    insert(*entry);
    return *entry;
  }
  void del(void const* key) {
    if (Ptr<MapMember> const entry = find(key)) remove(*entry);
  }

  ValueOps const& keyOps() const override { return keyType_; }
  void const* keyOf(MapMember const& member) const override {
    return static_cast<Entry const&>(member).key();
  }

 private:
  ValueOps const& keyType_;
};

}  // namespace Mox::NboAttrLog
