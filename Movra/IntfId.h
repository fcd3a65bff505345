#pragma once

#include "Mox/type/Value.h"

namespace Movra {

/// Identifies an interface by its name, which is also its log form. Its text form is the name, in
/// quotes unless it reads back unchanged without them.
class MOX_API IntfId {
 public:
  using GenericIf_ = Mox::ValueIf<IntfId>;

  static Mox::TypeTable const moxTable;
  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const { return _fwkType(); }

  IntfId() = default;
  explicit IntfId(Mox::String8 name) : name_(std::move(name)) {}
  IntfId(Mox::String8::IteratorConst& at, Mox::String8::IteratorConst const& end) {
    Mox::parseRecord(moxTable, this, at, end);
  }
  IntfId(Mox::NboAttrLog::In* in, Mox::StreamBogon) { Mox::readRecord(moxTable, in, this); }

  Mox::String8 const& name() const { return name_; }
  std::uint32_t hash() const { return name_.hash(); }

  friend auto operator<=>(IntfId const&, IntfId const&) = default;

 private:
  static Mox::MoxAttr const moxRows[];

  Mox::String8 name_;
};

MOX_API Mox::String8 valueToStrep(IntfId const& value);
MOX_API std::ostream& operator<<(std::ostream& stream, IntfId const& value);
MOX_API Mox::Ptr<Mox::NboAttrLog::Out> const& operator<<(Mox::Ptr<Mox::NboAttrLog::Out> const& out,
                                                         IntfId const& value);

}  // namespace Movra
