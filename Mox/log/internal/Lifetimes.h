#pragma once

#include "Mox/log/internal/LostTargets.h"
#include "Mox/log/internal/Notes.h"

namespace Mox::NboAttrLog {

/// How long an entity keeps its id on a log, and how long the log keeps the entity.
///
/// An entity that loses its holder by a record of the peer is kept, since the peer may still name
/// it, until the peer says that its own copy has ended. Only one end may wait so for the other, or
/// both would wait for ever. The end that follows the entity waits without a word; the announcing
/// end says that it does, and the other one lets go. From then on each says so when it takes over.
class Lifetimes {
 public:
  Lifetimes(Bindings& table, Waiters& waiters, Wholeness& wholeness, Notes& notes,
            LostTargets& lostTargets)
      : table_(table),
        waiters_(waiters),
        wholeness_(wholeness),
        notes_(notes),
        lostTargets_(lostTargets) {}

  /// Keeps the entity for the peer.
  void keep(Binding& binding);
  void peerKeeps(EntityId id);

  /// The entity ends here.
  void end(Binding& binding);
  /// Gives up the ids of an entity that lives on, and of all that it owns.
  void forget(Binding& binding);
  /// The same, but the peer is about to use the entity's own id for another one.
  void supersede(Binding& binding);
  /// Takes the bindings of an entity's members off the log, then its own. They keep their entities.
  void detach(Binding& binding);
  /// The peer has no entity under that id any more.
  void peerEnded(EntityId id);
  /// After the entity has lost its id: the peer is to get it again, if this end announces its
  /// owner.
  void announceAgain(Entity& entity);
  /// The peer has not taken the announcement of that id, and would not take another one.
  void peerRefused(EntityId id);

  void close();

  /// Clears the non-destructing marks in a copy that has left this log, is not going to be
  /// announced on it, and is no part of a replica on any. They came from the peer, and nobody would
  /// clear them.
  void letGo(Entity& copy);

 private:
  /// Takes the id away without a word. Nothing ends while the caller holds the entity.
  void unname(Binding& binding, bool stays);
  void forgetMembers(Binding const& binding);

  Bindings& table_;
  Waiters& waiters_;
  Wholeness& wholeness_;
  Notes& notes_;
  LostTargets& lostTargets_;
};

}  // namespace Mox::NboAttrLog
