#include "Movra/EthAddr.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace Movra {

namespace {

constexpr std::size_t textSize = sizeof "00:00:00:00:00:00" - 1;

// The address with which a text begins, in digits of either case.
std::optional<EthAddr> addressIn(std::string_view text) {
  if (text.size() < textSize) return std::nullopt;
  EthAddr::Bytes bytes{};
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    char const* const pair = &text[3 * i];
    if (i > 0 && pair[-1] != ':') return std::nullopt;
    if (std::from_chars(pair, pair + 2, bytes[i], 16).ptr != pair + 2) return std::nullopt;
  }
  return EthAddr(bytes);
}

}  // namespace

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
  std::optional<EthAddr> const address = addressIn(at.rest(end));
  if (!address) {
    Mox::throwRangeException(
        Mox::format("no Ethernet address at column %lld of %s", at.index(), at.text()));
  }
  at.indexIs(at.index() + textSize);
  return *address;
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
