#pragma once

#include <cstdint>

namespace Mox::NboAttrLog {

/// What a connection has seen, for its owner to look at.
struct Counters {
  std::uint64_t received = 0;  // records
  /// Records that changed nothing, and did not just come too late; also a change that was made, if
  /// a reactor here let its error through.
  std::uint64_t refused = 0;
  std::uint64_t unknownEnums = 0;  // numbers without a name, stored as received
};

}  // namespace Mox::NboAttrLog
