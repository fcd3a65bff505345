#include "Interface/IntfLoggingMode.h"

#include "Mox/type/internal/Rows.h"

namespace Interface {

static constinit Mox::MoxAttr const rows[] = {
    Mox::enumeratorRow<IntfLoggingMode>("loggingOff", 0),
    Mox::enumeratorRow<IntfLoggingMode>("loggingUseGlobal", 2),
};
constinit Mox::TypeTable const IntfLoggingMode__table = {
    "Interface::IntfLoggingMode",
    Mox::TypeTable::Kind::enumeration,
    sizeof(IntfLoggingMode),
    nullptr,
    rows,
    [] { return Mox::typeObject<Mox::ValueType<IntfLoggingMode>>(IntfLoggingMode__table); }};

}  // namespace Interface
