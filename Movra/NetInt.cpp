#include "Movra/NetInt.h"

#include "Movra/EthAddr.h"
#include "Movra/IntfId.h"
#include "Mox/type/Introspection.h"
#include "Mox/type/internal/Rows.h"

namespace Movra {

using Mox::MoxAttr;
using Mox::TypeTable;

constinit MoxAttr const NetU8::moxRows[] = {
    Mox::memberRow<&NetU8::value_, &NetU8::valueIs>("value", 2, true),
};
constinit TypeTable const NetU8::moxTable = {
    "Movra::NetU8", TypeTable::Kind::value, sizeof(NetU8), nullptr, moxRows, &_fwkType};
Mox::MoxType* NetU8::_fwkType() { return Mox::typeObject<Mox::ValueType<NetU8>>(moxTable); }

constinit MoxAttr const NetU16::moxRows[] = {
    Mox::ctorValueRow<&NetU16::ctorValue, &NetU16::valueIs>("ctorValue", 2),
    Mox::getterRow<&NetU16::value, &NetU16::valueIs>("value", 3, MoxAttr::Kind::view),
    Mox::memberRow<&NetU16::v0_>("v0", 4, false),
    Mox::memberRow<&NetU16::v1_>("v1", 5, false),
};
constinit TypeTable const NetU16::moxTable = {
    "Movra::NetU16", TypeTable::Kind::value, sizeof(NetU16), nullptr, moxRows, &_fwkType};
Mox::MoxType* NetU16::_fwkType() { return Mox::typeObject<Mox::ValueType<NetU16>>(moxTable); }

constinit MoxAttr const NetU32::moxRows[] = {
    Mox::seriesRow<&NetU32::v_, 0>("v0", 2),
    Mox::seriesRow<&NetU32::v_, 1>("v1", 3),
    Mox::seriesRow<&NetU32::v_, 2>("v2", 4),
    Mox::seriesRow<&NetU32::v_, 3>("v3", 5),
    Mox::getterRow<&NetU32::value, &NetU32::valueIs>("value", 6, MoxAttr::Kind::view),
};
constinit TypeTable const NetU32::moxTable = {
    "Movra::NetU32", TypeTable::Kind::value, sizeof(NetU32), nullptr, moxRows, &_fwkType};
Mox::MoxType* NetU32::_fwkType() { return Mox::typeObject<Mox::ValueType<NetU32>>(moxTable); }

namespace {

constinit TypeTable const* const types[] = {&EthAddr::moxTable, &NetU8::moxTable, &NetU16::moxTable,
                                            &NetU32::moxTable, &IntfId::moxTable};
constinit Mox::ModelFile const model = {"NetInt", "Movra", types};
constinit Mox::ModelFile const* const files[] = {&model};

// Layouts derive from these types, so they are published before any library with layouts.
bool const registered = (Mox::registerModels(files), true);

}  // namespace

}  // namespace Movra
