#pragma once

#include "Mox/entity/Entity.h"
#include "Mox/log/MsgChannel.h"

namespace Mox::NboAttrLog {

class Demuxer;

/// What an adapter owes its log. An adapter has one only while it owes something.
class MOX_API FlowOut : public PtrInterface {
 public:
  /// False once all of it has been written or given up.
  virtual bool hasDirtyAttributes() const = 0;
};

/// The reactor that writes one entity's changes to one attribute log, and applies what that log
/// brings. A connection makes the adapters of what it publishes and receives; a caller makes more
/// with `Entity::moxNboAttrLogSaIs`.
///
/// A change is written at once where the log has room. Otherwise it is owed: the adapter remembers
/// which attribute or which key changed, never the value, and writes what the entity holds later
/// on. What a follower changes while `hasNotificationActiveIs(false)` has switched its adapter off
/// is not sent later; `outputHold` keeps it.
///
/// `notifierIs` takes it off its log and attaches another entity of its type in place of the old
/// one. Given null or another type, it stays off the log and serves nothing.
class MOX_API StreamAdapter : public Entity::NotifieeConst {
 public:
  using FlowOut = NboAttrLog::FlowOut;
  using AttrTransactionType = NboAttrLog::AttrTransactionType;
  using ChannelEntry = MsgChannel::Constrainer::MoxEntry;

  /// `readOnlyRemote` keeps out a peer that means harm only as a flag of the whole connection. On a
  /// single adapter it lasts as long as the entity's id, which the peer can end.
  enum Flag : std::uint32_t {
    readOnly = 0x4,           // a local change is made and traced, but not sent
    readOnlyRemote = 0x8,     // the peer's changes are refused
    weak = 0x40,              // it does not hold an entity that a caller has attached
    outputHold = 0x100,       // writes nothing; lifting it sends what this end announces whole
    noAnnounce = 0x2000000,   // a member that the peer has is not announced again without need
    alwaysDefer = 0x8000000,  // a change is owed even when there is room
    // The marks of its running state, which only the log sets:
    isActive = 0x10,       // it is applying a record
    unconfirmed = 0x20,    // a member in question: it writes nothing until the peer confirms it
    outputMuted = 0x2000,  // writes nothing, ever: it only applies what the peer announces
  };
  /// What a member's adapter takes over from that of its owner, but for `outputHold`, which this
  /// mask includes.
  static constexpr std::uint32_t inheritedFlagsMask() { return 0xFFFFC3CF; }

  enum class SyncMode : std::uint32_t { none = 0, synchronized = 1, synchronizing = 2 };
  /// The mode with that number; else a range error.
  static SyncMode SyncModeInstance(std::uint32_t number);

  /// No record is read in more than one way.
  struct DeserializationOptions {
    constexpr DeserializationOptions(std::uint32_t = 0) {}
  };

  /// The log's demultiplexer; null while the adapter is on no log.
  virtual Demuxer* streamDemuxer() const = 0;
  /// The log that it writes to; null like the demultiplexer.
  Ptr<Out> nboAttrLogOut() const;
  /// The entity that it serves, or null.
  Ptr<Entity> notifier() const { return moxNotifier(); }
  Entity* moxNotifierEntity() const { return moxNotifier(); }
  /// 0 until the entity has been announced on the log.
  virtual EntityId entityId() const = 0;
  /// An id belongs to one log.
  bool hasUnifiedEntityId() const { return false; }
  /// The entry that it was made with and hands to the adapters of its members, or null.
  virtual Ptr<ChannelEntry> msgChannelEntry() const = 0;

  virtual std::uint32_t flags() const = 0;
  /// Replaces the flags that a caller may give, and leaves the running marks alone.
  virtual void notificationFlagsIs(Mox_BitSet flags) = 0;
  void mox_bitSetIs(Mox_BitSet flags) override { notificationFlagsIs(flags); }
  void flagsIs(std::uint32_t flags) { notificationFlagsIs(flags); }

  virtual SyncMode syncMode() const = 0;
  /// Only stores the mode. One that the peer sends also opens or closes the entity's transactions.
  virtual void syncModeIs(SyncMode mode) = 0;

  /// Whether something has not been written, for lack of room or since a reference waits for its
  /// target.
  bool hasDirtyAttributes() const { return flowOut() != nullptr; }
  /// What that is, or null.
  virtual Ptr<FlowOut const> flowOut() const = 0;

  /// Writes or owes the present state of one attribute, or of the key of a collection, which
  /// answers to its negative number too. What no log carries is passed over.
  virtual void doNotification(AttributeId id, void const* key) = 0;
  /// Reads and checks the payload of a record from `in`, applies nothing, and answers like
  /// `doNotification`. The log's own records are applied as they arrive, so without an input there
  /// is nothing to do; while one is being applied that raises the internal error.
  virtual void handleAttrDeserialization(AttributeId id, DeserializationOptions,
                                         std::uint32_t length, Ptr<In> const& in) = 0;
  /// Leaves its log, the adapters of its members first, and joins another one unless that is null.
  virtual void doRemountSelf(Ptr<Out> const& log) = 0;

  /// Raises the error for a local change of a read-only replica. The attribute may be null.
  [[noreturn]] static void doThrowReadOnly(Ptr<MoxAttr const> const& attribute);

  bool isStreamAdapter() const final { return true; }

 protected:
  StreamAdapter() = default;
};

}  // namespace Mox::NboAttrLog

namespace Mox {
using NboAttrLog::StreamAdapter;
}
