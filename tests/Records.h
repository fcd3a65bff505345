#pragma once

// Records as a peer would write them that does not use this library.

#include "tests/LogFixture.h"

namespace test {

using Mox::NboAttrLog::fromPeer;
using Mox::NboAttrLog::Out;

/// One record by hand.
inline Bytes record(Mox::NboAttrLog::EntityId entity, Mox::AttributeId attribute,
                    Bytes const& payload, std::uint32_t word = 0) {
  Ptr<Out> const out = make<Out>();
  Mox::NboAttrLog::MsgHeader header{entity, attribute};
  header.role = Mox::NboAttrLog::Role{word};
  Out::Record record(*out, header);
  out->putBytes(payload.data(), payload.size());
  record.end();
  return Bytes(out->bytes().begin(), out->bytes().end());
}

inline Bytes operator+(Bytes a, Bytes const& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

inline Bytes number(std::uint64_t value, int bytes) {
  Bytes result;
  while (bytes-- > 0) result.push_back(static_cast<unsigned char>(value >> (8 * bytes)));
  return result;
}

inline Bytes text(std::string const& value) {
  return number(value.size(), 4) + Bytes(value.begin(), value.end());
}

enum class Marker : unsigned char { open, abort, close };

/// Begins or ends the walk of a collection.
inline Bytes marker(Mox::NboAttrLog::EntityId entity, unsigned attribute, Marker type) {
  return record(entity, 137,
                number(attribute, 4) + Bytes{static_cast<unsigned char>(type)} + number(0, 4));
}

}  // namespace test
