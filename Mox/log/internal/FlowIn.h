#pragma once

#include <map>
#include <string>

#include "Mox/log/internal/Keys.h"

namespace Mox::NboAttrLog {

/// The keys of a collection that were there at the peer's opening marker and have been neither
/// confirmed nor changed since.
struct Transaction : PtrInterface {
  explicit Transaction(ValueOps const& keyType) : inQuestion(keyType) {}

  KeyMap<KeyEntry> inQuestion;
};

/// What the peer has begun to send about one entity, by attribute. A binding has one only while
/// there is something.
struct FlowIn {
  bool empty() const { return transactions.empty() && texts.empty(); }

  std::map<AttributeId, Ptr<Transaction>> transactions;
  std::map<AttributeId, std::string> texts;  // the pieces so far
};

}  // namespace Mox::NboAttrLog
