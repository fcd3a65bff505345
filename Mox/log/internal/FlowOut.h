#pragma once

#include <memory>
#include <vector>

#include "Mox/entity/Collection.h"

namespace Mox::NboAttrLog {

/// Keys of a collection that changed while the log had no room.
class DirtyKeys : public HashMapGeneric {
 public:
  class Entry : public MapMember {
   public:
    Entry(ValueOps const& type, void const* key) : key_(type) { type.assign(key_.get(), key); }
    void* key() const { return key_.get(); }
    /// The peer has been told that the reference is gone while its target cannot be named.
    bool toldGone = false;

   private:
    mutable AnyValue key_;
  };

  explicit DirtyKeys(ValueOps const& keyType) : keyType_(keyType) {}

  Entry& is(void const* key) {
    if (MapMember* const entry = find(key)) return static_cast<Entry&>(*entry);
    Ptr<Entry> const entry = make<Entry>(keyType_, key);
    insert(*entry);
    return *entry;
  }
  void del(void const* key) {
    if (Ptr<MapMember> const entry = find(key)) remove(*entry);
  }
  void delAll() { dropAll(); }

  ValueOps const& keyOps() const override { return keyType_; }
  void const* keyOf(MapMember const& member) const override {
    return static_cast<Entry const&>(member).key();
  }

 private:
  ValueOps const& keyType_;
};

/// What one collection owes, and the place where its walk goes on.
struct CollectionFlow {
  enum class Walk { none, owed, open, atEnd };

  CollectionFlow(MoxAttr const& of, ValueOps const& keyType) : attribute(of), keys(keyType) {}

  /// All of it is owed, from the opening marker on.
  void start() {
    aborted |= walk == Walk::open || walk == Walk::atEnd;
    walk = Walk::owed;
    keys.delAll();  // the walk tells them all
  }

  MoxAttr const& attribute;
  DirtyKeys keys;
  Walk walk = Walk::none;
  bool aborted = false;  // the peer has an opening marker of a walk that starts again
  std::unique_ptr<DirtyKeys::Entry> resumeAt;  // null: the first member
};

/// What an adapter owes a log. It exists only while something is owed.
struct FlowOut {
  static constexpr AttributeId nothing = 0x7fffffff;

  AttributeId owedFrom = nothing;    // every attribute from this one on
  std::vector<AttributeId> scalars;  // and these
  std::vector<std::unique_ptr<CollectionFlow>> collections;
  bool queued = false;  // the log will let the adapter write

  CollectionFlow* find(AttributeId id) const {
    for (auto const& flow : collections) {
      if (flow->attribute.id == id) return flow.get();
    }
    return nullptr;
  }
  CollectionFlow& is(MoxAttr const& attribute, ValueOps const& keyType) {
    if (CollectionFlow* const flow = find(attribute.id)) return *flow;
    return *collections.emplace_back(std::make_unique<CollectionFlow>(attribute, keyType));
  }
  bool empty() const { return owedFrom == nothing && scalars.empty() && collections.empty(); }
};

}  // namespace Mox::NboAttrLog
