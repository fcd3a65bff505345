#pragma once

#include "Mox/base/Ptr.h"
#include "Mox/log/internal/Chain.h"
#include "Mox/wire/LogFormat.h"

namespace Mox::NboAttrLog {

class FirstState;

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
  FirstState(Word& word, Ptr<FirstState> directory) : within(std::move(directory)), word_(&word) {
    word.unwritten = this;
  }
  ~FirstState() override {
    if (!word_) return;
    word_->unwritten = nullptr;
    word_->due.push(*word_);
  }

  /// Its end does not matter to the word any more.
  void forget() { word_ = nullptr; }

  /// The directory's, which waits for what its roots have named, though a root may go meanwhile.
  Ptr<FirstState> within;

 private:
  Word* word_;
};

inline Word::~Word() {
  if (unwritten) unwritten->forget();
}

}  // namespace Mox::NboAttrLog
