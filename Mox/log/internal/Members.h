#pragma once

#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/internal/AdapterTable.h"
#include "Mox/log/internal/Conflicts.h"

namespace Mox::NboAttrLog {

/// Makes, finds again and ends the entities that the peer announces.
class Members {
 public:
  /// What the peer says of an entity.
  struct Announcement {
    TypeTable const& type;
    ReceivedArguments const& arguments;
    EntityId id;
  };

  /// `flags` are those of the connection.
  Members(AdapterTable& table, Conflicts& conflicts, std::uint32_t flags)
      : table_(table), conflicts_(conflicts), flags_(flags) {}

  /// The peer has that member in an owned collection, or in its directory.
  void receiveMember(Binding& owner, MoxAttr const& attribute, Announcement const& announced);
  /// The peer announces an entity that no collection holds.
  void receiveOrphan(Announcement const& announced);
  /// Removes a key of any collection, as a part of a change that is being applied.
  void receiveRemoval(Binding& owner, MoxAttr const& attribute, void const* key);
  /// The peer's entity has ended. What this end still has of it, the peer is to get again.
  void receiveGone(EntityId id);
  /// The peer has not taken a member that this end announced.
  void receiveRefused(EntityId id);
  /// Ends the log, and lets go of the replicas that only it has held.
  void close();

 private:
  // The three cases of `receiveMember`. Each returns the member that the peer has confirmed by it,
  // or null. `member` is the one that has the announced name here.
  Ptr<Entity> idIsKnown(Binding& owner, Announcement const& announced, Binding& known,
                        Ptr<Entity> const& member);
  Ptr<Entity> nameIsKnown(Binding& owner, MoxAttr const& attribute, Announcement const& announced,
                          Ptr<Entity> member);
  Ptr<Entity> neitherIsKnown(Binding& owner, MoxAttr const& attribute,
                             Announcement const& announced);

  AdapterTable& table_;
  Conflicts& conflicts_;
  std::uint32_t const flags_;
};

}  // namespace Mox::NboAttrLog
