#pragma once

#include "Mox/log/internal/Bindings.h"
#include "Mox/log/internal/Conflicts.h"

namespace Mox::NboAttrLog {

/// Writes the records of this end, whether there is room or not. It notes those that tell the
/// announcer of a change, and changes nothing else. What is too long for a record raises
/// AttrLogRecordException.
class RecordWriter {
 public:
  RecordWriter(Ptr<Out> const& out, Bindings const& table, Conflicts& conflicts)
      : out_(out), table_(table), conflicts_(conflicts) {}

  bool hasRoom() const { return out_->hasSufficientBuffer(); }
  /// The place on the log of the last record.
  std::uint64_t place() const { return out_->records(); }

  /// A setting that is no text.
  void writeSetting(Binding const& binding, MoxAttr const& attribute);
  /// The piece of a text that begins at `from`. Returns where the next one begins.
  std::size_t writePiece(Binding const& binding, MoxAttr const& attribute, String8 const& text,
                         std::size_t from);
  /// An entry of a collection of values.
  void writeValue(Binding const& binding, MoxAttr const& attribute, MapMember const& entry);
  void writeReference(Binding const& binding, MoxAttr const& attribute, void const* key,
                      EntityId target);
  /// Announces a member under that id. The targets of its constructor arguments have theirs.
  void writeMember(Binding const& owner, MoxAttr const& attribute, void const* key, Entity& member,
                   EntityId id, Listing listing);
  /// The same with the types, for an entry of the directory or an entity that no collection holds.
  void writeTyped(Entity& entity, EntityId id, Role role, Listing listing);
  /// That there is nothing under the key.
  void writeRemoval(Binding const& binding, MoxAttr const& attribute, void const* key);
  void writeMarker(Binding const& binding, MoxAttr const& attribute, AttrTransactionType type);
  void writeSyncMode(Binding const& binding, Binding::SyncMode mode);
  /// Asks the peer to write the key again: its record named an entity that is lost here.
  void writeRepeat(Binding const& binding, MoxAttr const& attribute, void const* key,
                   EntityId lostId);
  /// A record about an id, without a payload.
  void writeNote(EntityId id, AttributeId what, Ending ending = Ending::ended);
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
  void writeArguments(Entity& entity, EntityCollection const* members);
  void writeReceivedNow();

  Ptr<Out> const& out_;
  Bindings const& table_;
  Conflicts& conflicts_;
  std::uint64_t receivedTold_ = 0;
};

}  // namespace Mox::NboAttrLog
