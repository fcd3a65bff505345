#pragma once

// Integers as they lie in a frame: their bytes in network order, and nothing else, so that they
// need no alignment. Constructors, `value` and `valueIs` take and give numbers in host order.

#include <array>

#include "Mox/type/Value.h"

namespace Movra {

using Mox::valueToStrep;
using Mox::operator<<;

class MOX_API NetU8 {
 public:
  using MoxRecord = NetU8;
  using GenericIf_ = Mox::ValueIf<NetU8>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr NetU8() = default;
  constexpr explicit NetU8(std::uint8_t value) : value_(value) {}
  NetU8(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  NetU8(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  constexpr std::uint8_t value() const { return value_; }
  constexpr void valueIs(std::uint8_t value) & { value_ = value; }

  friend auto operator<=>(NetU8 const&, NetU8 const&) = default;

 private:
  static Mox::MoxAttr const moxRows[];

  std::uint8_t value_ = 0;
};

class MOX_API NetU16 {
 public:
  using MoxRecord = NetU16;
  using GenericIf_ = Mox::ValueIf<NetU16>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr NetU16() = default;
  constexpr explicit NetU16(std::uint16_t ctorValue) { valueIs(ctorValue); }
  NetU16(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  NetU16(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  /// The first and the second byte.
  constexpr std::uint8_t v0() const { return v0_; }
  constexpr std::uint8_t v1() const { return v1_; }
  /// The value, under the name of the constructor's argument.
  constexpr std::uint16_t ctorValue() const { return value(); }
  constexpr std::uint16_t value() const { return static_cast<std::uint16_t>(v0_ << 8 | v1_); }
  constexpr void valueIs(std::uint16_t value) & {
    v0_ = static_cast<std::uint8_t>(value >> 8);
    v1_ = static_cast<std::uint8_t>(value);
  }

  friend auto operator<=>(NetU16 const&, NetU16 const&) = default;

 private:
  static Mox::MoxAttr const moxRows[];

  std::uint8_t v0_ = 0;
  std::uint8_t v1_ = 0;
};

class MOX_API NetU32 {
 public:
  using MoxRecord = NetU32;
  using GenericIf_ = Mox::ValueIf<NetU32>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr NetU32() = default;
  constexpr explicit NetU32(std::uint32_t value) { valueIs(value); }
  NetU32(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  NetU32(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  constexpr std::uint32_t value() const {
    return std::uint32_t{v_[0]} << 24 | std::uint32_t{v_[1]} << 16 | std::uint32_t{v_[2]} << 8 |
           v_[3];
  }
  constexpr void valueIs(std::uint32_t value) & {
    for (unsigned i = 0; i < 4; ++i) v_[i] = static_cast<std::uint8_t>(value >> (24 - 8 * i));
  }

  friend auto operator<=>(NetU32 const&, NetU32 const&) = default;

 private:
  static Mox::MoxAttr const moxRows[];

  std::array<std::uint8_t, 4> v_{};
};

}  // namespace Movra
