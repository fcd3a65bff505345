#pragma once

#include "Mox/log/internal/Members.h"

namespace Mox::NboAttrLog {

/// Applies the markers around a collection that the peer sends whole. The opening one marks every
/// member, a record about a member clears its mark, and the closing one removes those still marked.
class Sweeper {
 public:
  Sweeper(AdapterTable& table, Conflicts& conflicts, Members& members)
      : table_(table), conflicts_(conflicts), members_(members) {}

  void receiveMarker(Binding& binding, MoxAttr const& attribute, AttrTransactionType type);
  /// A replica is about to be sent whole, or has been: one marker for each of its collections.
  void receiveSyncMode(Binding& binding, std::uint32_t mode);

 private:
  void mark(Binding& binding, MoxAttr const& attribute, bool marked);
  void sweep(Binding& binding, MoxAttr const& attribute);

  AdapterTable& table_;
  Conflicts& conflicts_;
  Members& members_;
};

}  // namespace Mox::NboAttrLog
