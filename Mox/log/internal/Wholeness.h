#pragma once

#include <map>

#include "Mox/log/internal/RecordWriter.h"

namespace Mox::NboAttrLog {

/// Which roots are whole. A process that acts on half a configuration may build a loop. So the
/// announcing end says when the first state of a root has been written, and then the same of the
/// directory. It says so only of what stands in its directory and is whole at its own end: of what
/// it has made itself, and of replicas whose publisher has said so.
class Wholeness {
 public:
  Wholeness(Bindings& table, RecordWriter& writer) : table_(table), writer_(writer) {}

  // At the announcing end.

  /// The connection begins: the peer is to hear when it has all.
  void begin();
  /// A root has been announced, as part of the directory's first state or behind it.
  void listed(Binding& root, Listing listing, Ptr<FirstState> const& of);
  /// The root of that name has left the directory.
  void unlisted(Name const& name) { halfRoots_.erase(name); }
  /// The first state of the root that the binding belongs to, for something that has changed behind
  /// the listing. Were the word to come before that is written, the peer might still have a member
  /// that is gone, or half of a target. What belongs to no root, or to one that the peer knows to
  /// be whole, counts towards the directory. It is null if that is whole as well, for what has
  /// no id, and where too much has changed: a publisher that never rests must not put the word off
  /// for ever.
  Ptr<FirstState> late(Binding const& holder);
  /// The whole state of a root, or of the directory, is owed from the start. Returns null if the
  /// peer knows that it is whole.
  Ptr<FirstState> firstState(Binding const& root);
  /// The root, or the directory, has become whole here or no longer is.
  void changed(Binding& root);
  /// Nothing waits for what the binding owes, since it may not write.
  void blocked(Binding& binding);
  /// A walk of one of the binding's collections has ended.
  void walkEnded(Binding const& binding);
  /// The binding is about to lose its id.
  void forget(Binding const& binding);
  /// Tells the peer what it is to hear now. Were that to wait for a turn, busy entities could put
  /// it off.
  void write() {
    if (!due_.empty()) writeDue();
  }

  // At the end that follows.

  /// The publisher announces a root, and is going to send its first state.
  void comes(Entity& replica) { arrivalIs(replica, Arrival::part); }
  /// The publisher has said whether a root, or all that it publishes, is whole.
  void received(Binding const& root, bool isWhole);
  /// No publisher tells of the replica's changes any more.
  void left(Entity& replica);
  /// The logs that pass a replica on, or a part of it, are to find out whether that is whole. They
  /// hear of it before the directory's reactors, which may have them write.
  static void tellOtherLogs(Entity& replica);
  /// A connection begins or ends, so the replicas in its directory may lack changes.
  static void interrupted(Dir& replicas);

 private:
  Ptr<FirstState> lateOf(Binding const& root);
  /// Null unless the peer is still to hear of it.
  Word* word(Binding const& root) {
    auto const found = words_.find(root.entityId());
    return found == words_.end() ? nullptr : &found->second;
  }
  Word& ensureWord(Binding const& root);
  /// The directory does not wait for the root any more.
  void release(Binding const& root);
  void writeDue();
  void writeDue(Word& word, Binding& root);
  void arrivalIs(Entity& replica, Arrival arrival);

  Bindings& table_;
  RecordWriter& writer_;
  Chain<Word> due_;
  std::unordered_map<EntityId, Word> words_;
  /// The directory's first state, by the names of the roots that are not whole yet.
  std::map<Name, Ptr<FirstState>> halfRoots_;
};

}  // namespace Mox::NboAttrLog
