/*
 * Provides the type table of NoKey and the type object made from it.
 */
#include "Mox/entity/NoKey.h"

namespace Mox {

constinit TypeTable const NoKey::moxTable = {
    "Mox::NoKey", TypeTable::Kind::value, sizeof(NoKey), nullptr, {}, &_fwkType};
MoxType* NoKey::_fwkType() { return typeObject<ValueType<NoKey>>(moxTable); }

}  // namespace Mox
