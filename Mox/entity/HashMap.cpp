/*
 * Keeps members in chained buckets, each chain sorted by bit-reversed hash and then by key. The
 * top log2_ bits of that number pick the bucket, so going through the buckets in turn yields one
 * overall order, which doubling the table leaves as it is. Insertions and removals move version_,
 * which tells an iterator whether it may follow the links or must find its place again by key.
 */
#include "Mox/entity/HashMap.h"

#include <cassert>

namespace Mox {

HashMapGeneric::~HashMapGeneric() {
  // A member's end may look at the map, so the map lets go of all before it drops the first.
  MapMember* all = nullptr;
  MapMember** end = &all;
  for (std::uint32_t bucket = 0; bucket < 1u << log2_; ++bucket) {
    *end = buckets()[bucket];
    while (*end) end = &(*end)->fwkHmNext_;
  }
  if (log2_) delete[] many_;
  one_ = nullptr;
  log2_ = 0;
  version_ += std::exchange(members_, 0);
  while (MapMember* const member = all) {
    all = std::exchange(member->fwkHmNext_, nullptr);
    member->referenceDel();
  }
}

std::uint32_t HashMapGeneric::order(void const* key) const {
  // Hash 1 becomes 0x80000000 and hash 2 becomes 0x40000000, so hash 2 comes first. With two
  // buckets they fall into buckets 1 and 0.
  return bitReverse(keyOps().hash(key));
}

bool HashMapGeneric::precedes(std::uint32_t wanted, void const* key,
                              MapMember const& member) const {
  void const* const other = keyOf(member);
  std::uint32_t const held = order(other);
  return wanted != held ? wanted < held : keyOps().less(key, other);
}

bool HashMapGeneric::isBefore(void const* key, void const* other) const {
  return order(key) != order(other) ? order(key) < order(other) : keyOps().less(key, other);
}

MapMember* HashMapGeneric::nextFrom(std::uint32_t bucket) const {
  for (std::uint32_t const end = 1u << log2_; bucket < end; ++bucket) {
    if (MapMember* const head = buckets()[bucket]) return head;
  }
  return nullptr;
}

MapMember* HashMapGeneric::find(void const* key) const {
  if (members_ == 0) return nullptr;
  ValueOps const& ops = keyOps();
  MapMember* member = buckets()[bucketOf(order(key))];
  while (member && !ops.equals(key, keyOf(*member))) member = member->fwkHmNext_;
  return member;
}

MapMember* HashMapGeneric::place(void const* key, bool after) const {
  std::uint32_t const wanted = order(key);
  std::uint32_t const bucket = bucketOf(wanted);
  for (MapMember* member = buckets()[bucket]; member; member = member->fwkHmNext_) {
    if (precedes(wanted, key, *member)) return member;
    // Without this return the walk goes on to the first member behind the key, which also works
    // when the key has left the map.
    if (!after && keyOps().equals(key, keyOf(*member))) return member;
  }
  return nextFrom(bucket + 1);
}

void HashMapGeneric::insert(MapMember& member) {
  assert(member.fwkHmNext_ == nullptr);
  // Growing comes before the bucket is computed, because it changes log2_ and replaces the array
  // that link points into. The second member already takes the map from one bucket to two.
  if (members_ >= 1u << log2_) grow();
  void const* const key = keyOf(member);
  std::uint32_t const wanted = order(key);
  MapMember** link = &buckets()[bucketOf(wanted)];
  while (*link && !precedes(wanted, key, **link)) link = &(*link)->fwkHmNext_;
  member.fwkHmNext_ = *link;
  *link = &member;
  member.referenceNew();
  ++members_;
  ++version_;
}

void HashMapGeneric::remove(MapMember& member) {
  // The member must be in this map with the key it was inserted under, as the search ends only on
  // finding it.
  MapMember** link = &buckets()[bucketOf(order(keyOf(member)))];
  while (*link != &member) link = &(*link)->fwkHmNext_;
  *link = std::exchange(member.fwkHmNext_, nullptr);
  --members_;
  ++version_;
  member.referenceDel();
}

void HashMapGeneric::grow() {
  std::uint32_t const count = 1u << log2_;
  auto* const more = new MapMember*[2 * count]();
  for (std::uint32_t bucket = 0; bucket < count; ++bucket) {
    // Chains are in order, so each falls into two that are in order as well.
    MapMember** tails[2] = {&more[2 * bucket], &more[2 * bucket + 1]};
    for (MapMember* member = buckets()[bucket]; member;) {
      MapMember* const next = std::exchange(member->fwkHmNext_, nullptr);
      // Picks the bit just below the old bucket number. From two buckets, order 0xC0000000 in
      // bucket 1 has bit 30 set and goes to bucket 3.
      MapMember**& tail = tails[order(keyOf(*member)) >> (31 - log2_) & 1];
      *tail = member;
      tail = &member->fwkHmNext_;
      member = next;
    }
  }
  if (log2_) delete[] many_;
  many_ = more;
  ++log2_;
}

}  // namespace Mox
