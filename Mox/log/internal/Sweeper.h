#pragma once

#include "Mox/log/internal/Remover.h"

namespace Mox::NboAttrLog {

/// Applies the markers around the announcer's walk of a collection: what was here at the opening
/// one and is not listed goes at the closing one.
class Sweeper {
 public:
  Sweeper(Bindings& table, Conflicts& conflicts, Remover& remover)
      : table_(table), conflicts_(conflicts), remover_(remover) {}

  void marker(Binding& binding, MoxAttr const& attribute, AttrTransactionType type);

 private:
  void open(Binding& binding, MoxAttr const& attribute);
  void close(Binding& binding, MoxAttr const& attribute, bool sweeps);
  /// Whether the peer has written enough for this end to go through so many keys again.
  bool isWorth(std::uint64_t keys);
  /// The binding of an owned collection's member, or null.
  Binding* named(Binding const& owner, MoxAttr const& attribute, MapMember const& member) const;

  Bindings& table_;
  Conflicts& conflicts_;
  Remover& remover_;
  std::uint64_t openedAt_ = 0;  // the last opening marker's place on the log
  std::uint64_t unpaid_ = 0;    // keys gone through for which there were no records by then
  std::uint64_t largest_ = 0;   // of the collections, by its keys
};

}  // namespace Mox::NboAttrLog
