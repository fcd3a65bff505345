#pragma once

#include "Mox/log/internal/Binding.h"

namespace Mox::NboAttrLog {

/// What is being applied, and who wins when both ends write.
///
/// Both ends may change an entity before either has read the other's record. If each just applied
/// what it reads, they would swap their values. So the announcing end settles it: where its peer
/// may not have seen its latest record, it sends its present state again, and the other end gives
/// up what it still owes. To tell those cases, the other end says how many records it had read when
/// it wrote.
class Conflicts {
 public:
  /// While it lives, a received change is being applied, and the binding sends nothing for its
  /// attribute or its key. Whatever else reactors change meanwhile is sent.
  class Applying {
   public:
    Applying(Conflicts& conflicts, Binding const& binding, MoxAttr const& attribute,
             void const* key)
        : innermost_(conflicts.applying_),
          outer_(std::exchange(innermost_, this)),
          binding_(binding),
          attribute_(attribute),
          key_(key) {}
    Applying(Applying const&) = delete;
    Applying& operator=(Applying const&) = delete;
    ~Applying() { innermost_ = outer_; }

    /// This one or one around it, if it applies a change of that attribute or key; else null.
    Applying* find(Binding const& binding, MoxAttr const& attribute, void const* key);

    bool isTold = false;       // the binding has heard of the received change itself
    bool isOverruled = false;  // by a reactor, which has changed the same again

   private:
    Applying*& innermost_;
    Applying* const outer_;
    Binding const& binding_;
    MoxAttr const& attribute_;
    void const* const key_;
  };

  Conflicts(Out const& out, String8 const& peerName) : out_(out), peerName_(peerName) {}

  /// The one that applies a change of that attribute or key, or null.
  Applying* applying(Binding const& binding, MoxAttr const& attribute, void const* key) const {
    return applying_ ? applying_->find(binding, attribute, key) : nullptr;
  }

  /// Makes a received change, unless the peer may not write, and settles what is owed afterwards.
  template <class Change>
  void apply(Binding& binding, MoxAttr const& attribute, void const* key, Change&& change) {
    bool const isCrossed = hasCrossed(binding) || isWalking(binding, attribute);
    Applying applying(*this, binding, attribute, key);
    try {
      if (binding.flags() & Binding::readOnlyRemote) refuseWrite(binding);
      change();
    } catch (...) {
      // The peer has made the change in its copy, which is to go back to what this end holds.
      if (binding.isBound() && binding.isAnnouncer()) binding.owe(attribute, key);
      throw;
    }
    if (!binding.isBound()) return;
    if (isCrossed || applying.isOverruled) {
      binding.owe(attribute, key);
    } else if (binding.flowOut() && !binding.isAnnouncer()) {
      binding.paid(attribute, key);
    }
  }

  /// The records that this end has read, modulo 2^32.
  std::uint32_t received() const { return received_; }
  void receivedInc() { ++received_; }
  /// Whether the peer has been told that number.
  bool isReceivedTold() const { return receivedTold_ == received_; }
  void receivedTold() { receivedTold_ = received_; }
  /// The peer had read so many when it wrote what follows.
  void peerReceivedIs(std::uint32_t records) { peerReceived_ = records; }

 private:
  /// Whether the peer may not have seen the latest record about the entity when it wrote.
  bool hasCrossed(Binding const& binding) const {
    return binding.isAnnouncer() && out_.isAfter(binding.lastSent(), peerReceived_);
  }
  /// Whether this end is sending the collection whole. If the peer sets a key that the walk has
  /// passed, and then reads the opening marker, it drops that key at the closing marker unless it
  /// is sent.
  static bool isWalking(Binding const& binding, MoxAttr const& attribute) {
    CollectionFlow const* const flow =
        binding.flowOut() ? binding.flowOut()->find(attribute.id) : nullptr;
    return flow && flow->walk != CollectionFlow::Walk::none;
  }
  [[noreturn]] void refuseWrite(Binding const& binding) const;

  Out const& out_;
  String8 const& peerName_;
  Applying* applying_ = nullptr;
  std::uint32_t received_ = 0;
  std::uint32_t receivedTold_ = 0;
  std::uint32_t peerReceived_ = 0;
};

}  // namespace Mox::NboAttrLog
