#include "Mox/base/Ptr.h"

namespace Mox {

bool VFPtrInterface::enableThreadSafePointers = false;

void PtrInterface::isNondestructingIs(bool nondestructing) {
  Ptr<PtrInterface> const held(this);  // clearing the mark may leave nothing that keeps it alive
  nondestructing_ = nondestructing;
}

void PtrInterface::zeroReferencesIs(bool) {}

void PtrInterface::lastReferenceDel() const {
  if (nondestructing_) return;
  auto* const self = const_cast<PtrInterface*>(this);
  references_.inc();  // so that whoever is called may take and drop references
  if (!std::exchange(told_, true)) self->zeroReferencesIs(true);
  if (references_.value() == 1 && !nondestructing_) self->moxMembersDel();
  if (references_.dec() != 0) return;
  if (nondestructing_) {
    told_ = false;
    return;
  }
  references_.inc();  // so may a destructor
  delete self;
}

}  // namespace Mox
