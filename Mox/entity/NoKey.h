#pragma once

#include "Mox/type/Value.h"

namespace Mox {

/// The key of a collection of at most one member. All are equal, and it takes no bytes on a log.
class MOX_API NoKey {
 public:
  using MoxRecord = void;

  static TypeTable const moxTable;
  static MoxType* _fwkType();

  constexpr NoKey() = default;
  NoKey(NboAttrLog::In*, StreamBogon) {}
  NoKey(String8::IteratorConst& at, String8::IteratorConst const& end) {
    parseRecord(moxTable, this, at, end);
  }

  std::uint32_t hash() const { return 0; }
  friend auto operator<=>(NoKey const&, NoKey const&) = default;
};

inline constexpr NoKey noKey;

}  // namespace Mox
