#pragma once

#include "Mox/entity/Entity.h"
#include "Mox/wire/LogOut.h"

namespace Mox::NboAttrLog {

class Demuxer;
struct FlowOut;

/// The reactor that writes one entity's changes to one attribute log, and applies what that log
/// brings.
///
/// A change is written at once where the log has room. Otherwise it is owed: the adapter remembers
/// which attribute or which key changed, never the value, and writes what the entity holds later
/// on.
class MOX_API StreamAdapter : public Entity::NotifieeConst {
 public:
  using FlowOut = NboAttrLog::FlowOut;

  enum Flag : std::uint32_t {
    refused = 0x1,         // the peer had no owner for the member when it was announced
    readOnly = 0x4,        // local changes are refused
    readOnlyRemote = 0x8,  // the peer's changes are refused
    unconfirmed = 0x20,    // a member in question: it writes nothing until the peer confirms it
    outputHold = 0x100,    // writes nothing; lifting it sends what this end announces whole
    outputMuted = 0x2000,  // writes nothing, ever: it only applies what the peer announces
  };
  /// What a member's adapter takes over from that of its owner.
  static constexpr std::uint32_t inheritedFlags = readOnly | readOnlyRemote | outputHold;

  /// The log's demultiplexer; null once the adapter has left the log.
  virtual Demuxer* streamDemuxer() const = 0;
  /// The log that it writes to; null like the demultiplexer.
  virtual Ptr<Out> nboAttrLogOut() const = 0;
  Entity* moxNotifierEntity() const { return moxNotifier(); }
  virtual EntityId entityId() const = 0;

  virtual std::uint32_t flags() const = 0;
  /// Leaves alone the flags that the log itself keeps: refused, unconfirmed and outputMuted.
  virtual void flagsIs(std::uint32_t flags) = 0;

  /// Whether something has not been written for lack of room, or since a reference waits for its
  /// target.
  bool hasDirtyAttributes() const { return flowOut() != nullptr; }
  /// What that is, or null.
  virtual FlowOut const* flowOut() const = 0;

 protected:
  StreamAdapter() = default;

  bool isStreamAdapter() const override { return true; }
};

}  // namespace Mox::NboAttrLog
