#include "Mox/base/Ptr.h"

namespace Mox {

bool VFPtrInterface::enableThreadSafePointers = false;

void PtrInterface::isNondestructingIs(bool nondestructing) {
  Ptr<PtrInterface> const held(this);  // clearing the mark may leave nothing that keeps it alive
  nondestructing_ = nondestructing;
}

void PtrInterface::zeroReferencesIs(bool) {}

void PtrInterface::lastReferenceDel() const {
  if (!nondestructing_ && stage_ != Stage::called) const_cast<PtrInterface*>(this)->moxEnd();
}

void PtrInterface::moxEnd() {
  // The count is pinned at 1: a callee that takes and drops a pointer must not end it a second
  // time.
  references_.inc();
  if (std::exchange(stage_, Stage::told) != Stage::told) zeroReferencesIs(true);
  if (references_.value() == 1 && !nondestructing_) moxMembersDel();
  if (!references_.dec()) return;  // a callee has kept a reference
  if (nondestructing_) {           // or has set the mark
    stage_ = Stage::lives;
    return;
  }
  stage_ = Stage::called;  // the same for the destructors; nobody keeps it now
  delete this;
}

}  // namespace Mox
