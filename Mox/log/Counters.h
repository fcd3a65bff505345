#pragma once

#include <cstdint>

namespace Mox::NboAttrLog {

/// What a connection has seen, for its owner to look at.
struct Counters {
  std::uint64_t received = 0;      // records
  std::uint64_t refused = 0;       // records that changed nothing, and did not just come too late
  std::uint64_t unknownEnums = 0;  // numbers without a name, stored as received
};

}  // namespace Mox::NboAttrLog
