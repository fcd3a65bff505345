#pragma once

#include <algorithm>
#include <iterator>
#include <span>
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
  Word(EntityId root, Chain<Word>& chain, bool lacks) : id(root), due(chain), hasLacked(lacks) {}
  ~Word();

  EntityId const id;
  Chain<Word>& due;                 // of those that it may be time for
  FirstState* unwritten = nullptr;  // null once nothing of it is owed any more
  unsigned late = 0;                // what has joined that since it was listed
  /// Something of the root was missing at this end when its whole state was owed last, or since.
  bool hasLacked;
};

/// The first state of a root, or of the directory, on its way to the peer; or several, for what
/// belongs to each of them. Whatever is still owed of it holds it, the end of a member whose state
/// was cut short included.
class FirstState final : public PtrInterface {
 public:
  FirstState() = default;
  explicit FirstState(Word& word) : word_(&word) { word.unwritten = this; }
  ~FirstState() override {
    if (!word_) return;
    word_->unwritten = nullptr;
    word_->due.push(*word_);
  }

  /// Its end does not matter to the word any more.
  void forget() { word_ = nullptr; }

  /// What something holds that belongs to both. Either may be null.
  friend Ptr<FirstState> joined(Ptr<FirstState> const& one, Ptr<FirstState> const& other) {
    if (!one || !other || one == other) return one ? one : other;
    // Thousands of roots may refer to one entity.
    if (partsOf(one).size() < partsOf(other).size()) return joined(other, one);
    auto const isMissing = [all = partsOf(one)](Ptr<FirstState> const& part) {
      return part->word_ && std::ranges::find(all, part) == all.end();
    };
    if (std::ranges::none_of(partsOf(other), isMissing)) return one;
    auto const both = make<FirstState>();
    both->several_.reserve(partsOf(one).size() + partsOf(other).size());
    std::ranges::copy_if(partsOf(one), std::back_inserter(both->several_), &FirstState::word_);
    std::ranges::copy_if(partsOf(other), std::back_inserter(both->several_), isMissing);
    return both;
  }

 private:
  static std::span<Ptr<FirstState> const> partsOf(Ptr<FirstState> const& one) {
    return one->several_.empty() ? std::span(&one, 1) : std::span(one->several_);
  }

  std::vector<Ptr<FirstState>> several_;  // each once
  Word* word_ = nullptr;                  // null for several, and once that does not matter
};

inline Word::~Word() {
  if (unwritten) unwritten->forget();
}

}  // namespace Mox::NboAttrLog
