#pragma once

#include "Mox/type/Value.h"

namespace Bridging {

using Mox::valueToStrep;
using Mox::operator<<;

/// A VLAN identifier from 1 to 4094. Any number is stored; a receiver of an attribute log refuses
/// the others.
class MOX_API VlanId {
 public:
  using MoxRecord = VlanId;
  using GenericIf_ = Mox::ValueIf<VlanId>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr VlanId() = default;
  constexpr explicit VlanId(std::uint16_t value) : value_(value) {}
  VlanId(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  VlanId(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  constexpr std::uint16_t value() const { return value_; }
  constexpr void valueIs(std::uint16_t value) { value_ = value; }
  constexpr std::uint32_t hash() const { return value_; }

  friend constexpr auto operator<=>(VlanId const&, VlanId const&) = default;

  void moxCheck() const {
    if (!Mox::within(value_, 1, 4094)) {
      Mox::throwRangeException("VlanId::value < 1 or > 4094 not allowed");
    }
  }

 private:
  static Mox::MoxAttr const moxRows[];

  std::uint16_t value_ = 1;
};

/// A VLAN identifier from 1 to 4094, or 0 for none. Any number is stored; a receiver of an
/// attribute log refuses one above 4094.
class MOX_API VlanIdOrNone {
 public:
  using MoxRecord = VlanIdOrNone;
  using GenericIf_ = Mox::ValueIf<VlanIdOrNone>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  constexpr VlanIdOrNone() = default;
  constexpr explicit VlanIdOrNone(std::uint16_t value) : value_(value) {}
  VlanIdOrNone(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  VlanIdOrNone(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  constexpr std::uint16_t value() const { return value_; }
  constexpr void valueIs(std::uint16_t value) { value_ = value; }

  friend constexpr auto operator<=>(VlanIdOrNone const&, VlanIdOrNone const&) = default;

  void moxCheck() const {
    if (value_ > 4094) Mox::throwRangeException("VlanIdOrNone::value > 4094 not allowed");
  }

 private:
  static Mox::MoxAttr const moxRows[];

  std::uint16_t value_ = 0;
};

}  // namespace Bridging
