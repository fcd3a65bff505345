#include "Movra/IntfId.h"

#include "Mox/type/internal/Rows.h"

namespace Movra {

constinit Mox::MoxAttr const IntfId::moxRows[] = {
    Mox::memberRow<&IntfId::name_>("name", 2, true),
};
constinit Mox::TypeTable const IntfId::moxTable = {
    "Movra::IntfId", Mox::TypeTable::Kind::value, sizeof(IntfId), nullptr, moxRows, &_fwkType};
Mox::MoxType* IntfId::_fwkType() { return Mox::typeObject<Mox::ValueType<IntfId>>(moxTable); }

Mox::String8 valueToStrep(IntfId const& value) {
  return Mox::isBareText(value.name()) ? value.name() : Mox::valueToStrep(value.name());
}

std::ostream& operator<<(std::ostream& stream, IntfId const& value) {
  return stream << valueToStrep(value);
}

Mox::Ptr<Mox::NboAttrLog::Out> const& operator<<(Mox::Ptr<Mox::NboAttrLog::Out> const& out,
                                                 IntfId const& value) {
  return out << value.name();
}

}  // namespace Movra
