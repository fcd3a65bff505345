#pragma once

#include "Mox/log/internal/Conflicts.h"
#include "Mox/log/internal/Waiters.h"

namespace Mox::NboAttrLog {

/// Writes the present state of one attribute, key or entity as a record, whether there is room or
/// not. What is too long for a record raises AttrLogRecordException.
class RecordWriter {
 public:
  RecordWriter(Ptr<Out> const& out, AdapterTable& table, Waiters& waiters, Conflicts& conflicts)
      : out_(out), table_(table), waiters_(waiters), conflicts_(conflicts) {}

  bool hasRoom() const { return out_->hasSufficientBuffer(); }

  /// A setting that is no text.
  void writeSetting(Binding const& binding, MoxAttr const& attribute);
  /// The piece of a text that begins at `from`. Returns where the next one begins.
  std::size_t writePiece(Binding const& binding, MoxAttr const& attribute, String8 const& text,
                         std::size_t from);
  /// Returns null, or the entity that must have an id first. What a first state announces becomes
  /// part of it.
  Entity* writeKey(Binding& binding, MoxAttr const& attribute, void const* key);
  /// That there is nothing under the key.
  void writeRemoval(Binding const& binding, MoxAttr const& attribute, void const* key);
  void writeMarker(Binding const& binding, MoxAttr const& attribute, AttrTransactionType type);
  void writeSyncMode(Binding const& binding, Binding::SyncMode mode);
  /// Asks the peer to write the key again: its record named an entity that is lost here.
  void writeRepeat(Binding const& binding, MoxAttr const& attribute, void const* key,
                   EntityId lostId);
  /// Sees to it that the entities which an entity's constructor arguments point to have ids. Those
  /// without an owner are announced, with the flags and the channel entry of `holder`. Returns
  /// null, or the entity that must have an id first.
  Entity* nameArguments(Binding const& holder, Entity& entity, Ptr<FirstState> const& of = nullptr);
  /// Announces an entity by itself, once its arguments are named. It gets an id, and owes its whole
  /// state.
  Binding& writeOrphan(Entity& entity, std::uint32_t flags, Ptr<Binding::ChannelEntry> channel,
                       Ptr<FirstState> const& of = nullptr);
  /// A record about an id, without a payload.
  void writeNote(EntityId id, AttributeId what, Ending ending = Ending::ended);
  /// The end of an entity's id is still owed, or that of the peer's for an equal one. Should the
  /// entity be announced before that is paid, the end comes first, or the peer would take it for
  /// another one and replace its copy.
  void formerIdIs(Entity const* entity, EntityId id, Ending ending = Ending::ended) {
    formerIds_[entity] = {id, ending};
  }
  void formerIdDel(Entity const* entity, EntityId id);
  /// How many records this end has read, unless the peer knows.
  void writeReceived() {
    if (receivedTold_ != conflicts_.received()) writeReceivedNow();
  }

 private:
  template <class Write>
  void writeRecord(MsgHeader const& header, Write&& write);
  /// A record of the state of an attribute or key, with the payload that `write` gives it.
  template <class Write>
  void writeState(Binding const& binding, MoxAttr const& attribute, void const* key,
                  MsgHeader const& header, Write&& write);
  /// The same as `nameArguments`, for one target.
  Entity* nameTarget(Binding const& holder, Entity& target, Ptr<FirstState> const& of);
  void writeArguments(Entity& entity, EntityCollection const* members);
  Entity* writeReference(Binding& binding, MoxAttr const& attribute, void const* key,
                         Entity& target, Ptr<FirstState> const& of);
  Entity* writeMember(Binding& owner, MoxAttr const& attribute, void const* key, Entity& member,
                      Ptr<FirstState> const& of);
  void rootListed(Binding& root, Listing listing, Ptr<FirstState> const& of);
  void writeSections(Entity& entity, EntityId id, Role role, Listing listing);
  Binding& bindNew(Entity& entity, EntityId id, std::uint32_t flags,
                   Ptr<Binding::ChannelEntry> channel, Ptr<FirstState> const& of);
  void writeFormerEnd(Entity const& entity);
  void writeReceivedNow();

  Ptr<Out> const& out_;
  AdapterTable& table_;
  Waiters& waiters_;
  Conflicts& conflicts_;
  std::unordered_map<Entity const*, std::pair<EntityId, Ending>> formerIds_;
  std::uint64_t receivedTold_ = 0;
};

}  // namespace Mox::NboAttrLog
