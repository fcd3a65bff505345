#pragma once

#include "Mox/log/internal/AdapterTable.h"
#include "Mox/log/internal/Conflicts.h"

namespace Mox::NboAttrLog {

/// Writes the present state of one attribute, key or entity as a record. It does not ask for room.
/// A record that is too long raises AttrLogRecordException, and nothing of it stays.
class RecordWriter {
 public:
  RecordWriter(Ptr<Out> const& out, AdapterTable& table, Conflicts& conflicts)
      : out_(out), table_(table), conflicts_(conflicts) {}

  void writeScalar(Binding& binding, MoxAttr const& attribute);
  /// Writes what stands under the key, or its removal; false when a reference's target has no id on
  /// the log yet. A member that is new to the log then owes its whole state, and so does, in a
  /// walk, any that this end announces.
  bool writeKey(Binding& binding, MoxAttr const& attribute, void const* key, bool inWalk);
  void writeRemoval(Binding& binding, MoxAttr const& attribute, void const* key);
  void writeMarker(Binding& binding, MoxAttr const& attribute, AttrTransactionType type);
  void writeGone(AdapterTable::Gone const& gone);

 private:
  /// Before a change of what the peer announces, tells it how many records this end has read.
  void beforeChange(Binding const& binding);
  void end(Out::Record& record, Binding& binding);
  void writeMember(Binding& owner, MoxAttr const& attribute, Entity& member, bool inWalk);
  void writeAnnouncement(Binding const& binding, Role role);
  /// The id under which the peer knows the target of a reference. 0: none yet; the holder is woken.
  EntityId idFor(Entity& target, Binding const& holder);

  Ptr<Out> const& out_;
  AdapterTable& table_;
  Conflicts& conflicts_;
};

}  // namespace Mox::NboAttrLog
