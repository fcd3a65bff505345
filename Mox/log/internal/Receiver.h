#pragma once

#include "Mox/log/Counters.h"
#include "Mox/log/internal/Sweeper.h"
#include "Mox/wire/LogIn.h"

namespace Mox::NboAttrLog {

/// Applies one record.
class Receiver {
 public:
  Receiver(AdapterTable& table, Conflicts& conflicts, Members& members, Counters& counters)
      : table_(table),
        conflicts_(conflicts),
        members_(members),
        counters_(counters),
        sweeper_(table, conflicts, members) {}

  /// Takes a record without its length, at least a header. One that is refused is counted.
  void receive(std::span<unsigned char const> record);

 private:
  void dispatch(MsgHeader const& header, In& in);
  void receiveAnnouncement(Role role, In& in);
  void receiveAttribute(Binding& binding, AttributeId id, In& in);
  void receiveScalar(Binding& binding, MoxAttr const& attribute, In& in);
  void receiveKey(Binding& binding, MoxAttr const& attribute, bool removed, In& in);
  /// The entity that a reference of `holder` names, or null.
  Entity* target(Binding const& holder, TypeTable const& type, EntityId id) const;
  /// Raises a range error for a value beyond its type's limit; counts a number without a name.
  void check(ValueOps const& type, void const* value);

  AdapterTable& table_;
  Conflicts& conflicts_;
  Members& members_;
  Counters& counters_;
  Sweeper sweeper_;
};

}  // namespace Mox::NboAttrLog
