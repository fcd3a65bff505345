#pragma once

#include <deque>
#include <unordered_set>

#include "Mox/log/internal/Announcer.h"

namespace Mox::NboAttrLog {

/// What the peer is still to hear about ids: that they have ended, and who keeps their entities.
/// It hears that in the order in which it happened, so of an owner before its members.
class Notes {
 public:
  Notes(Bindings const& table, RecordWriter& writer, Announcer& announcer)
      : table_(table), writer_(writer), announcer_(announcer) {}

  /// The binding is about to lose its id.
  void ended(Binding const& binding);
  /// The same for an entity that may be announced again before the note has had its turn.
  void detached(Binding const& binding);
  /// This end has no entity under an id that the peer has written. If that is because another one
  /// has ended, the peer hears of that `reason` first, or it would only write the id anew.
  void unknown(EntityId id, Ending why = Ending::ended, EntityId reason = 0) {
    if (Note* const note = add(id, why)) note->ownerId = reason;
  }
  /// A local change of the key comes after the announcement with that id, which is passed over. The
  /// peer is to hear of the change first, or it would announce its member once more.
  void overruled(EntityId id, Binding const& owner, MoxAttr const& attribute, void const* key);
  /// The peer offers a member of which this end has an equal one, still to be announced. It is to
  /// hear first that its id is refused, or it would take this end's for a later one.
  void madeAtOnce(Entity const& own, EntityId id);
  /// This end keeps the entity until the peer's copy ends.
  void kept(Binding& binding);
  /// An owner whose removals were held up may write again, or has left the log.
  void unblocked();

  bool empty() const { return notes_.empty(); }
  /// Whether the peer makes entities and has them end, time and again, and does not read that they
  /// have. A whole tree may end at once, and once more before a slow peer reads.
  bool areTooMany() const { return ofPeer_ > 65536 + 4 * table_.largestSize(); }
  /// Writes them as long as there is room.
  void write();

 private:
  enum class Kind : std::uint8_t { ended, unknown, refused, kept };
  struct Note {
    EntityId id;
    Kind kind;
    EntityId ownerId = 0;
    Entity const* former = nullptr;  // whose announcement it precedes; it may have ended since
    // Where the entity was a member, if its removal was still owed when it ended.
    MoxAttr const* attribute = nullptr;
    std::unique_ptr<Key> key = nullptr;
    // The one that the entity's end cut short. Before the peer hears of that, it has half of it.
    Ptr<FirstState> firstState = nullptr;
  };

  /// Null if there need not be one.
  Note* add(EntityId id, Ending why);
  Binding* owner(EntityId id) const {
    return id == directoryId ? table_.publisher() : table_.binding(id);
  }
  /// Writes the removal that is to come before the note; false if that is not possible now.
  bool writeRemoval(Note const& note);
  /// Writes what stands under the key, if that is possible now.
  bool writesKey(Binding& owner, MoxAttr const& attribute, void const* key);
  void write(Note const& note);

  Bindings const& table_;
  RecordWriter& writer_;
  Announcer& announcer_;
  std::deque<Note> notes_;
  std::vector<Note> blocked_;  // by an owner that may not write
  std::unordered_set<EntityId> blockedIds_;
  std::size_t unknown_ = 0;  // notes about ids without an entity
  std::size_t ofPeer_ = 0;   // the others about ids that the peer has given
};

}  // namespace Mox::NboAttrLog
