#include "Bridging/VlanId.h"

#include "Mox/type/internal/Rows.h"

namespace Bridging {

constinit Mox::MoxAttr const VlanId::moxRows[] = {
    Mox::memberRow<&VlanId::value_, &VlanId::valueIs>("value", 2, true),
};
constinit Mox::TypeTable const VlanId::moxTable = {
    "Bridging::VlanId", Mox::TypeTable::Kind::value, sizeof(VlanId), nullptr, moxRows, &_fwkType};
Mox::MoxType* VlanId::_fwkType() { return Mox::typeObject<Mox::ValueType<VlanId>>(moxTable); }

constinit Mox::MoxAttr const VlanIdOrNone::moxRows[] = {
    Mox::memberRow<&VlanIdOrNone::value_, &VlanIdOrNone::valueIs>("value", 2, true),
};
constinit Mox::TypeTable const VlanIdOrNone::moxTable = {"Bridging::VlanIdOrNone",
                                                         Mox::TypeTable::Kind::value,
                                                         sizeof(VlanIdOrNone),
                                                         nullptr,
                                                         moxRows,
                                                         &_fwkType};
Mox::MoxType* VlanIdOrNone::_fwkType() {
  return Mox::typeObject<Mox::ValueType<VlanIdOrNone>>(moxTable);
}

}  // namespace Bridging
