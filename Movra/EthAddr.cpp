#include "Movra/EthAddr.h"

#include <algorithm>

namespace Movra {

constinit Mox::TypeTable const EthAddr::moxTable = {
    "Movra::EthAddr", Mox::TypeTable::Kind::value, sizeof(EthAddr), nullptr, {}, &_fwkType};

Mox::MoxType* EthAddr::_fwkType() { return Mox::typeObject<Mox::ValueType<EthAddr>>(moxTable); }

EthAddr::EthAddr(Mox::NboAttrLog::In* in, Mox::StreamBogon) {
  std::copy_n(in->nextBytes(bytes_.size()), bytes_.size(), bytes_.begin());
}

Mox::String8 valueToStrep(EthAddr const& value) {
  auto const& b = value.bytes();
  return Mox::format("%02x:%02x:%02x:%02x:%02x:%02x", b[0], b[1], b[2], b[3], b[4], b[5]);
}

EthAddr sequenceToValue(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end,
                        EthAddr*) {
  Mox::needString(at, end, " ");
  auto const digit = [&](char c) {
    std::size_t const value = std::string_view("0123456789abcdef").find(static_cast<char>(c | 32));
    bool const isDigit = (c >= '0' && c <= '9') || value > 9;
    if (value > 15 || !isDigit) {
      Mox::throwRangeException(
          Mox::format("no Ethernet address at column %lld of %s", at.index(), at.text()));
    }
    return static_cast<std::uint8_t>(value);
  };
  std::string_view const text = at.rest(end).substr(0, 17);
  EthAddr::Bytes bytes{};
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::string_view const pair = text.size() >= 3 * i + 2 ? text.substr(3 * i, 2) : "??";
    bytes[i] = static_cast<std::uint8_t>(digit(pair[0]) << 4 | digit(pair[1]));
    if (i > 0 && text[3 * i - 1] != ':') digit('?');
  }
  at.indexIs(at.index() + text.size());
  return EthAddr(bytes);
}

std::ostream& operator<<(std::ostream& stream, EthAddr const& value) {
  return stream << valueToStrep(value);
}

Mox::Ptr<Mox::NboAttrLog::Out> const& operator<<(Mox::Ptr<Mox::NboAttrLog::Out> const& out,
                                                 EthAddr const& value) {
  out->putBytes(value.bytes().data(), value.bytes().size());
  return out;
}

}  // namespace Movra
