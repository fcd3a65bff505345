/*
 * Remembers the records this end has written that the peer may not have read yet, so that a change
 * arriving meanwhile can be held against them. `wrote` keeps the latest place on the log for each
 * entity, attribute and key, and `peerReceivedIs` moves the mark that places are compared with.
 * Entries already read may linger until `tidy`, so being found is not enough to be unread.
 */
#include "Mox/log/internal/Conflicts.h"

namespace Mox::NboAttrLog {

namespace {

std::size_t hashOf(Binding const& binding, MoxAttr const& attribute, void const* key) {
  auto const entity = static_cast<std::size_t>(binding.entityId());
  std::size_t const ofKey = key ? binding.collection(attribute).keyOps().hash(key) : 0;
  return (entity * 1021 + static_cast<std::size_t>(attribute.id)) * 65599 + ofKey;
}

}  // namespace

bool Conflicts::Applying::hasKey(void const* key) const {
  return binding_.collection(attribute_).keyOps().equals(key_, key);
}

void Conflicts::peerReceivedIs(std::uint64_t count) {
  peerReceived_ = count;
  if (count >= lastWrite_) tidy();
}

void Conflicts::tidy() {
  std::erase_if(writes_, [&](auto const& write) { return write.second.place <= peerReceived_; });
  unread_ = writes_.size();
}

void Conflicts::wrote(Binding const& binding, MoxAttr const& attribute, void const* key,
                      std::uint64_t place) {
  Write* write = find(binding, attribute, key);
  if (!write) {
    // Sweeping only when the map has doubled keeps the average cost of a write low: if 500 entries
    // are left after one sweep, the next comes at 1000.
    if (writes_.size() >= 2 * unread_) tidy();
    write = &writes_
                 .emplace(std::piecewise_construct, std::tuple(hashOf(binding, attribute, key)),
                          std::tuple())
                 ->second;
    write->entity = binding.entityId();
    write->attribute = &attribute;
    if (key) write->key.emplace(binding.collection(attribute).keyOps(), key);
  }
  // A newer write takes over the entry: the peer has to reach the later place, and an earlier
  // giving way no longer holds.
  lastWrite_ = write->place = place;
  write->givesWay = false;
}

void Conflicts::giveWay(Binding const& binding, MoxAttr const& attribute, void const* key) {
  if (Write* const write = find(binding, attribute, key)) write->givesWay = true;
}

Conflicts::Write* Conflicts::find(Binding const& binding, MoxAttr const& attribute,
                                  void const* key) const {
  // Different keys may share a hash, so the entity, the attribute's row and the key are compared
  // as well.
  for (auto [at, end] = writes_.equal_range(hashOf(binding, attribute, key)); at != end; ++at) {
    Write& write = at->second;
    if (write.entity == binding.entityId() && write.attribute == &attribute &&
        (!key || binding.collection(attribute).keyOps().equals(write.key->get(), key))) {
      return &write;
    }
  }
  return nullptr;
}

bool Conflicts::findUnread(Binding const& binding, MoxAttr const& attribute,
                           void const* key) const {
  Write const* const write = find(binding, attribute, key);
  return write && !write->givesWay && write->place > peerReceived_;
}

}  // namespace Mox::NboAttrLog
