#include "Mox/log/internal/Conflicts.h"

namespace Mox::NboAttrLog {

Conflicts::Applying* Conflicts::Applying::find(Binding const& binding, MoxAttr const& attribute,
                                               void const* key) {
  for (Applying* applying = this; applying; applying = applying->outer_) {
    if (&applying->binding_ == &binding && &applying->attribute_ == &attribute &&
        (!key || binding.collection(attribute).keyOps().equals(applying->key_, key))) {
      return applying;
    }
  }
  return nullptr;
}

void Conflicts::refuseWrite(Binding const& binding) const {
  throw InternalException("write-update from readonly proxy: " + binding.entity()->fullName() +
                          " peerName: " + peerName_);
}

}  // namespace Mox::NboAttrLog
