#pragma once

#include <cstring>
#include <span>
#include <utility>

#include "Mox/base/String8.h"
#include "Mox/wire/LogFormat.h"

namespace Mox::NboAttrLog {

/// Reads one record of an attribute log, or a part of it. Reading past its end is a range error.
class MOX_API In {
 public:
  In() = default;
  explicit In(std::span<unsigned char const> record)
      : at_(record.data()), end_(record.data() + record.size()) {}

  std::size_t unread() const { return static_cast<std::size_t>(end_ - at_); }

  bool nextbool() { return next<std::uint8_t>() != 0; }
  std::uint8_t nextU8() { return next<std::uint8_t>(); }
  std::uint16_t nextU16() { return next<std::uint16_t>(); }
  std::uint32_t nextU32() { return next<std::uint32_t>(); }
  std::uint64_t nextU64() { return next<std::uint64_t>(); }
  double nextSeconds() { return std::bit_cast<double>(nextU64()); }
  String8 nextString();
  /// The id as this end writes it, which differs from the peer's form in `ownBit`.
  EntityId nextEntityId() { return fromPeer(nextU64()); }
  MsgHeader nextHeader() {
    In in({nextBytes(MsgHeader::size), MsgHeader::size});  // so that one test serves all its fields
    return {in.nextEntityId(), static_cast<AttributeId>(in.nextU32()), in.nextU8(),
            in.nextU32(),      static_cast<Role>(in.nextU32()),        in.nextU8()};
  }
  /// Skips bytes and returns them.
  unsigned char const* nextBytes(std::size_t size) {
    if (unread() < size) premature();
    return std::exchange(at_, at_ + size);
  }

 private:
  template <class T>
  T next() {
    T value;
    std::memcpy(&value, nextBytes(sizeof value), sizeof value);
    return networkOrder(value);
  }
  [[noreturn]] static void premature();

  unsigned char const* at_ = nullptr;
  unsigned char const* end_ = nullptr;
};

}  // namespace Mox::NboAttrLog

namespace Mox {

/// Selects the constructors that read a value from an attribute log.
struct StreamBogon {
  StreamBogon(int) {}
};

struct ByteConnection {
  using In = NboAttrLog::In;
};

}  // namespace Mox
