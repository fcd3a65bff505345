#pragma once

#include "Mox/log/internal/RecordWriter.h"

namespace Mox::NboAttrLog {

/// Decides when something is written: at once, or later from what is owed.
class Sender {
 public:
  Sender(Ptr<Out> const& out, AdapterTable& table, Conflicts& conflicts)
      : out_(*out), table_(table), conflicts_(conflicts), writer_(out, table, conflicts) {}

  /// Writes a change of the entity or makes it owed, unless it is the one that is being applied.
  void changed(Binding& binding, AttributeId id, void const* key);
  /// Lets the bindings write what they owe, as long as there is room.
  void handleFlowOut();

 private:
  enum class Flow { done, noRoom, waits };

  bool mayWrite(Binding const& binding) const;
  void writeNow(Binding& binding, MoxAttr const& attribute, void const* key);
  Flow flowEntity(Binding& binding);
  Flow flowCollection(Binding& binding, CollectionFlow& flow);
  /// Goes on with sending a collection whole, up to its last member. False: there is no room.
  bool walk(Binding& binding, CollectionFlow& flow);
  /// Whether the key can be written later on: it refers to an entity that will be announced.
  bool isExpected(Binding const& binding, MoxAttr const& attribute, void const* key) const;

  Out const& out_;
  AdapterTable& table_;
  Conflicts const& conflicts_;
  RecordWriter writer_;
};

}  // namespace Mox::NboAttrLog
