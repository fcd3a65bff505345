#pragma once

#include "Mox/base/PtrInterface.h"

namespace Mox::MsgChannel {
namespace Constrainer {

/// What the adapters of one tree on a message channel share. It tells its owner what kind of record
/// they have applied last. A reference, a text or a sync mode that a caller hands in counts too.
class MOX_API MoxEntry : public PtrInterface {
 public:
  enum Mode : unsigned {
    untouched = 0,
    changed = 1,      // a member, a reference or a long text
    syncModeSet = 3,  // a sync mode
  };

  Mode mode() const { return mode_; }
  virtual void modeIs(Mode mode) { mode_ = mode; }

 private:
  Mode mode_ = untouched;
};

}  // namespace Constrainer

using Mode = Constrainer::MoxEntry::Mode;

}  // namespace Mox::MsgChannel
