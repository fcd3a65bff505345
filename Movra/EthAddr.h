#pragma once

#include <array>

#include "Mox/type/Value.h"

namespace Movra {

/// A 48-bit Ethernet address: six bytes in transmission order, in memory and in attribute logs.
/// Its text form is six lower-case pairs joined by colons.
class MOX_API EthAddr {
 public:
  using Bytes = std::array<std::uint8_t, 6>;
  using GenericIf_ = Mox::ValueIf<EthAddr>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr EthAddr() = default;
  constexpr explicit EthAddr(Bytes const& bytes) : bytes_(bytes) {}
  EthAddr(Mox::NboAttrLog::In* in, Mox::StreamBogon);

  constexpr Bytes const& bytes() const { return bytes_; }

  friend auto operator<=>(EthAddr const&, EthAddr const&) = default;

 private:
  Bytes bytes_{};
};

MOX_API Mox::String8 valueToStrep(EthAddr const& value);
MOX_API EthAddr sequenceToValue(Mox::String8::IteratorConst& at,
                                Mox::String8::IteratorConst const& end, EthAddr*);
MOX_API std::ostream& operator<<(std::ostream& stream, EthAddr const& value);
MOX_API Mox::Ptr<Mox::NboAttrLog::Out> const& operator<<(Mox::Ptr<Mox::NboAttrLog::Out> const& out,
                                                         EthAddr const& value);

}  // namespace Movra
