#pragma once

#include "Mox/log/internal/RecordReader.h"
#include "Mox/log/internal/Sender.h"

namespace Mox::NboAttrLog {

/// Answers the records that callers hand in.
class Answerer {
 public:
  Answerer(RecordReader& reader, Sender& sender) : reader_(reader), sender_(sender) {}

  /// Checks the payload of a record, applies nothing, and tells the peer this end's own state.
  void answer(Binding& binding, AttributeId id, std::uint32_t length, In& in);

 private:
  RecordReader& reader_;
  Sender& sender_;
};

}  // namespace Mox::NboAttrLog
