#pragma once

#include <functional>
#include <memory_resource>
#include <unordered_map>

#include "Mox/log/internal/Binding.h"

namespace Mox::NboAttrLog {

/// What is being applied, and who wins when both ends write.
///
/// The announcing end applies every write in the order in which it reads them, so its order is the
/// one that counts. The other end passes over a record about an attribute or key for which a write
/// of its own is still on its way: the announcer is going to apply that write afterwards. To tell
/// which writes are on their way, each end says how many records it has read before it writes more.
class Conflicts {
 public:
  /// While it lives, a received change is being applied, and the binding sends nothing for its
  /// attribute or its key. Whatever else reactors change meanwhile is sent.
  class Applying {
   public:
    Applying(Conflicts& of, Binding const& binding, MoxAttr const& attribute, void const* key,
             std::function<void()> const* onTold = nullptr)
        : of_(of), binding_(binding), attribute_(attribute), key_(key), onTold_(onTold) {
      of.applying_ = this;
    }
    Applying(Applying const&) = delete;
    Applying& operator=(Applying const&) = delete;
    ~Applying() { of_.applying_ = nullptr; }

    /// The binding hears of a change of the attribute or key. True for the first one, which is the
    /// received change itself; a later one is a reactor's.
    bool tell() {
      if (std::exchange(isTold_, true)) return false;
      if (onTold_) (*onTold_)();
      return true;
    }

   private:
    friend class Conflicts;

    bool hasKey(void const* key) const;

    Conflicts& of_;
    Binding const& binding_;
    MoxAttr const& attribute_;
    void const* const key_;
    std::function<void()> const* const onTold_;
    bool isTold_ = false;
  };

  /// The one that applies a change of that attribute or key, or null.
  Applying* applying(Binding const& binding, AttributeId id, void const* key) const {
    // One record is applied at a time, and it changes one attribute or key at a time.
    Applying* const one = applying_;
    if (!one || &one->binding_ != &binding || one->attribute_.id != id) return nullptr;
    return !key || one->hasKey(key) ? one : nullptr;
  }

  /// The records that this end has read, the one being applied included.
  std::uint64_t received() const { return received_; }
  void receivedInc() { ++received_; }
  /// The records that the peer had read when it wrote the one being applied.
  void peerReceivedIs(std::uint64_t count);

  /// Notes a record of an end that does not announce the entity, by its place on the log.
  void wrote(Binding const& binding, MoxAttr const& attribute, void const* key,
             std::uint64_t place);
  /// Whether the peer leaves more of them unread than the buffers on the way can hold, that of this
  /// end with its `room` included. For a peer that never says what it has read, all of them would
  /// be remembered.
  bool areTooMany(std::size_t room) const {
    return unread_ > 1'000'000 + room / (lengthSize + MsgHeader::size);
  }
  /// Whether there is such a record that the peer had not read.
  bool isUnread(Binding const& binding, MoxAttr const& attribute, void const* key) const {
    return lastWrite_ > peerReceived_ && findUnread(binding, attribute, key);
  }
  /// Whether this end's write, owed or written, comes after the record being applied.
  bool prevails(Binding const& binding, MoxAttr const& attribute, void const* key) const {
    return !binding.isAnnouncer() && ((binding.debts() && binding.willWrite(attribute, key)) ||
                                      isUnread(binding, attribute, key));
  }
  /// The announcer had put a member there that this end had not seen, and is going to pass over
  /// such a record. If that member is gone by then, it applies the record after all.
  void giveWay(Binding const& binding, MoxAttr const& attribute, void const* key);
  /// Whether there is such a record, though it gives way.
  bool mayStillApply(Binding const& binding, MoxAttr const& attribute, void const* key) const {
    Write const* const write = find(binding, attribute, key);
    return write && write->givesWay && write->place > peerReceived_;
  }
  /// Whether the peer knew of this member of the owner when it wrote the record being applied.
  bool hasSeen(Binding const& owner, Binding const* member) const {
    return member && member->isListedUnder(owner) && member->listedAt <= peerReceived_;
  }

 private:
  struct Write {
    EntityId entity = 0;
    MoxAttr const* attribute = nullptr;  // its row: under another type the number means another one
    std::optional<Key> key;
    std::uint64_t place = 0;
    bool givesWay = false;
  };

  /// Forgets the writes that the peer has read.
  void tidy();
  Write* find(Binding const& binding, MoxAttr const& attribute, void const* key) const;
  bool findUnread(Binding const& binding, MoxAttr const& attribute, void const* key) const;

  Applying* applying_ = nullptr;
  std::uint64_t received_ = 0;
  std::uint64_t peerReceived_ = 0;
  std::uint64_t lastWrite_ = 0;
  std::pmr::unsynchronized_pool_resource pool_;  // so that a write allocates nothing
  mutable std::pmr::unordered_multimap<std::size_t, Write> writes_{&pool_};  // by hash
  std::size_t unread_ = 0;  // of the writes, when those that had been read were last looked for
};

}  // namespace Mox::NboAttrLog
