#pragma once

// Keyed collections. Members are visited in an order that their keys alone fix: by the bit-reversed
// hash of the key, then by the key. A map of any size has the same order, so a walk that stops can
// go on at a key, in this process or after the map has changed.

#include "Mox/type/Type.h"

namespace Mox {

/// What has come of the root of a replica, or of a directory of replicas.
enum class Arrival : std::uint8_t {
  own,    // it is no replica
  part,   // its publisher has not said that it is whole
  left,   // it was whole when its publisher left, and may lack changes by now
  whole,  // all that its publisher had, and changes follow
};

/// What a map holds: an entity, or an entry with a key and a value. But for `moxIsNew`, the marks
/// are those of the attribute logs.
class MOX_API MapMember : public PtrInterface {
 public:
  /// True while reactors are being told that it has come into its collection; false when they are
  /// told that its value has changed.
  bool moxIsNew() const { return isNew_; }
  void moxIsNewIs(bool isNew) { isNew_ = isNew; }
  /// Of an entity: an attribute log has taken an id away from it, or it belonged to a copy before
  /// the log found that. What it holds may be older than what others have.
  bool moxHadId() const { return hadId_; }
  void moxHadIdIs(bool hadId) { hadId_ = hadId; }
  /// The same, and the peer could write to it. So its non-destructing mark may come from there.
  bool moxWasShared() const { return wasShared_; }
  void moxWasSharedIs(bool wasShared) { wasShared_ = wasShared; }
  /// Of an entity, in a directory or out of it.
  Arrival moxArrival() const { return arrival_; }
  void moxArrivalIs(Arrival arrival) { arrival_ = arrival; }
  /// Of an entity: something below it is published by itself, and is as whole as this one.
  bool moxHasPublishedPart() const { return hasPublishedPart_; }
  void moxHasPublishedPartIs(bool hasPart) { hasPublishedPart_ = hasPart; }

 private:
  friend class HashMapGeneric;
  bool isNew_ : 1 = false;
  bool hadId_ : 1 = false;
  Arrival arrival_ : 2 = Arrival::own;
  bool wasShared_ : 1 = false;
  bool hasPublishedPart_ : 1 = false;
  MapMember* fwkHmNext_ = nullptr;
};

/// The map below every collection. It has one counted reference to each member.
class MOX_API HashMapGeneric {
 public:
  HashMapGeneric() = default;
  HashMapGeneric(HashMapGeneric const&) = delete;
  HashMapGeneric& operator=(HashMapGeneric const&) = delete;

  std::uint32_t members() const { return members_; }
  /// Moves with every insertion and removal.
  std::uint32_t version() const { return version_; }

  virtual ValueOps const& keyOps() const = 0;
  virtual void const* keyOf(MapMember const& member) const = 0;

  /// Whether one key comes before another one in the order of the members.
  bool isBefore(void const* key, void const* other) const;

  /// The member with that key, or null.
  MapMember* find(void const* key) const;
  /// Whether that member is here, and not another one that has its key.
  bool has(MapMember const& member) const { return find(keyOf(member)) == &member; }
  MapMember* first() const { return nextFrom(0); }
  /// The member that follows `member`'s place, whether it is still here or not.
  MapMember* after(MapMember const& member) const { return place(keyOf(member), true); }
  /// The member with that key, or the next one in order.
  MapMember* from(void const* key) const { return place(key, false); }
  /// The next member, for a caller that knows that the map has not changed.
  MapMember* next(MapMember const& member) const {
    return member.fwkHmNext_ ? member.fwkHmNext_ : nextFrom(bucketOf(order(keyOf(member))) + 1);
  }

 protected:
  virtual ~HashMapGeneric();

  /// Takes a reference to a member whose key is not in the map.
  void insert(MapMember& member);
  /// Drops the reference; the caller holds one of its own.
  void remove(MapMember& member);

 private:
  /// Members stand in the order of these numbers, whose top bits are their bucket.
  std::uint32_t order(void const* key) const;
  std::uint32_t bucketOf(std::uint32_t order) const { return log2_ ? order >> (32 - log2_) : 0; }
  MapMember** buckets() const { return log2_ ? many_ : const_cast<MapMember**>(&one_); }
  /// The first member of that bucket or of a later one.
  MapMember* nextFrom(std::uint32_t bucket) const;
  /// The first member behind that key or, unless `after`, with it.
  MapMember* place(void const* key, bool after) const;
  /// Whether a member of that order and key stands before `member`.
  bool precedes(std::uint32_t order, void const* key, MapMember const& member) const;
  void grow();

  union {
    MapMember* one_ = nullptr;  // the only bucket of a small map
    MapMember** many_;
  };
  std::uint32_t members_ = 0;
  std::uint32_t version_ = 0;
  std::uint8_t log2_ = 0;  // of the number of buckets
};

/// Stands on a member of a map, or on nothing at the end. It survives every change of the map, but
/// does not hold the map: it must not be advanced once the owner of the collection has ended.
class MOX_API MapIterator {
 public:
  MapIterator() = default;
  explicit MapIterator(HashMapGeneric const& map) : MapIterator(map, map.first()) {}
  MapIterator(HashMapGeneric const& map, MapMember* member)
      : map_(&map), member_(member), version_(map.version()) {}

  MapMember* member() const { return member_.get(); }
  explicit operator bool() const { return member_ != nullptr; }
  /// Whether it stands on a member whose key is not the default value.
  bool hasBookmark() const { return member_ && !map_->keyOps().isDefault(map_->keyOf(*member_)); }
  void advance() {
    if (!member_) return;
    // The version is noted first: the end of the member that is let go may change the map again.
    bool const isChanged = std::exchange(version_, map_->version()) != map_->version();
    member_ = isChanged ? map_->after(*member_) : map_->next(*member_);
  }

 private:
  HashMapGeneric const* map_ = nullptr;
  Ptr<MapMember> member_;
  std::uint32_t version_ = 0;
};

/// 32 bits in reverse order.
constexpr std::uint32_t bitReverse(std::uint32_t bits) {
  bits = (bits & 0x55555555) << 1 | (bits >> 1 & 0x55555555);
  bits = (bits & 0x33333333) << 2 | (bits >> 2 & 0x33333333);
  bits = (bits & 0x0f0f0f0f) << 4 | (bits >> 4 & 0x0f0f0f0f);
  return __builtin_bswap32(bits);
}

}  // namespace Mox
