#pragma once

#include <algorithm>
#include <vector>

#include "Mox/base/Ptr.h"
#include "Mox/log/internal/Chain.h"
#include "Mox/wire/LogFormat.h"

namespace Mox::NboAttrLog {

class FirstState;

// How the log finds out that a root has been written, among all that it owes: whatever is owed of
// its first state holds one `FirstState`, and the last to let go ends that. So the signal is the
// destructor of `FirstState`. It puts the root's `Word` into the chain of those that may be due.
//
// A word is made when its root is listed, and goes when it has been written. In between it is
//   unwritten: members, texts and targets join the first state as they are announced, and so does
//     what changes behind the listing, the first 100 times;
//   due: nothing is owed of it any more. `Wholeness::writeDue` writes the word, unless that has to
//     wait for the end of a walk or, at a relay, for the replica to be whole.

/// What the peer is to hear of a root, or of the directory: that it is whole.
struct Word : Link {
  Word(EntityId id, Chain<Word>& chain) : of(id), due(chain) {}
  ~Word();

  EntityId const of;
  Chain<Word>& due;                 // of those that it may be time for
  FirstState* unwritten = nullptr;  // null once nothing of it is owed any more
  unsigned late = 0;                // what has joined that since it was listed
};

/// The first state of a root, or of the directory, on its way to the peer. Whatever is still owed
/// of it holds it, the end of a member whose state was cut short included.
class FirstState final : public PtrInterface {
 public:
  explicit FirstState(Word& word) : word_(&word) { word.unwritten = this; }
  ~FirstState() override {
    if (!word_) return;
    word_->unwritten = nullptr;
    word_->due.push(*word_);
  }

  /// Its end does not matter to the word any more.
  void forget() { word_ = nullptr; }

  /// Has another one wait for this one: the directory's for what its roots have named, though a
  /// root may go meanwhile, and a root's for that of its member which is a root as well. Returns
  /// the one to hold for both, which is the other one if this one waits for that already.
  Ptr<FirstState> joins(Ptr<FirstState> const& other) {
    if (!other || other.get() == this || !other->word_) return this;
    if (other->isAwaitedBy(*this)) return other;
    std::erase_if(within_, [&](auto const& one) { return one == other || !one->word_; });
    within_.push_back(other);
    return this;
  }

 private:
  bool isAwaitedBy(FirstState const& one) const {
    return std::ranges::any_of(within_, [&](Ptr<FirstState> const& next) {
      return next.get() == &one || next->isAwaitedBy(one);
    });
  }

  std::vector<Ptr<FirstState>> within_;
  Word* word_;
};

inline Word::~Word() {
  if (unwritten) unwritten->forget();
}

}  // namespace Mox::NboAttrLog
