#pragma once

#include <memory>
#include <unordered_set>

#include "Mox/entity/Collection.h"
#include "Mox/wire/LogIn.h"

namespace Mox {
class ReceivedArguments;
}

namespace Mox::NboAttrLog {

class Demuxer;
struct CollectionFlow;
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

  StreamAdapter(Demuxer& log, Entity& entity, EntityId id, std::uint32_t flags);
  ~StreamAdapter() override;

  /// The log's demultiplexer; null once the adapter has left the log.
  Demuxer* streamDemuxer() const { return log_; }
  /// The log that it writes to; null like the demultiplexer.
  Ptr<Out> nboAttrLogOut() const;
  Entity* moxNotifierEntity() const { return moxNotifier(); }
  EntityId entityId() const { return id_; }

  std::uint32_t flags() const { return flags_; }
  void flagsIs(std::uint32_t flags);

  /// Whether something has not been written for lack of room, or since a reference waits for its
  /// target.
  bool hasDirtyAttributes() const { return flowOut_ != nullptr; }
  /// What that is, or null.
  FlowOut const* flowOut() const { return flowOut_.get(); }

  void hasNotificationActiveIs(bool active) override;
  void onNotificationException(AttributeId id) override;

 protected:
  bool isStreamAdapter() const override { return true; }
  void changed(AttributeId id, void const* key) override;
  void notifierGone() override;

 private:
  friend class Demuxer;
  enum class Flow { done, noRoom, waits };
  class Applying;

  // Output.
  bool mayWrite() const;
  MsgHeader header(AttributeId attribute) const { return {id_, attribute}; }
  void writeNow(MoxAttr const& attribute, void const* key);
  void writeScalar(MoxAttr const& attribute);
  /// Writes the present state of one key; false when a reference's target has no id on the log yet.
  bool writeKey(MoxAttr const& attribute, void const* key, bool inWalk);
  void writeMember(MoxAttr const& attribute, Entity& member, bool inWalk);
  void writeRemoval(MoxAttr const& attribute, void const* key);
  void writeMarker(MoxAttr const& attribute, AttrTransactionType type);
  void owe(MoxAttr const& attribute, void const* key);
  void paid(MoxAttr const& attribute, void const* key);
  /// Makes the whole present state owed.
  void oweAll();
  /// Makes the references to those entities owed.
  void oweReferences(std::unordered_set<Entity const*> const& targets);
  Flow handleAttrFlowOut();
  Flow flowCollection(MoxAttr const& attribute, CollectionFlow& flow);
  bool isExpected(MoxAttr const& attribute, void const* key) const;
  template <class Write>
  static bool attempt(Write&& write);

  // Input.
  void handleAttrDeserialization(MsgHeader const& header, In& in);
  MoxAttr const& received(AttributeId id) const;
  AttributeId unwrap(In& in, EntityId& member) const;
  void needWritable() const;
  template <class Change>
  void apply(MoxAttr const& attribute, void const* key, Change&& change);
  void checkReceived(ValueOps const& type, void const* value);
  void receiveScalar(MoxAttr const& attribute, In& in);
  void receiveKey(MoxAttr const& attribute, bool removed, In& in);
  void receiveMember(MoxAttr const& attribute, TypeTable const& type,
                     ReceivedArguments const& arguments, EntityId id);
  Entity* receivedTarget(TypeTable const& type, EntityId id) const;
  void receiveRemoval(MoxAttr const& attribute, void const* key);
  /// The adapters that the entity's members have on this log.
  std::vector<Ptr<StreamAdapter>> members() const;
  void confirmed(bool byPeer);
  void handleAttrTransaction(MoxAttr const& attribute, AttrTransactionType type);
  void syncModeIs(std::uint32_t mode);

  bool isAnnouncer() const;
  bool hasCrossed() const;
  bool isWalking(MoxAttr const& attribute) const;

  Collection& collection(MoxAttr const& attribute) const {
    return Collection::of(*moxNotifier(), attribute);
  }

  Demuxer* log_;
  TypeTable const* table_;
  EntityId id_;
  std::unique_ptr<FlowOut> flowOut_;
  std::unique_ptr<std::vector<AttributeId>> transactions_;  // that the peer has opened
  std::uint32_t flags_;
  std::uint32_t lastSent_ = 0;  // the place of the latest record on the log
};

}  // namespace Mox::NboAttrLog
