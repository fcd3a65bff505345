#pragma once

#include "Mox/type/Value.h"

namespace Interface {

using Mox::sequenceToValue;
using Mox::stringValue;
using Mox::valueToStrep;
using Mox::operator<<;

/// Whether an interface logs its events.
enum class IntfLoggingMode : std::int32_t {
  loggingOff = 0,
  loggingUseGlobal = 2,
};

MOX_API extern Mox::TypeTable const IntfLoggingMode__table;
inline Mox::TypeTable const& moxTable(IntfLoggingMode) { return IntfLoggingMode__table; }

inline Mox::MoxType* _fwkType_IntfLoggingMode() { return IntfLoggingMode__table.type(); }
/// The mode with that number; else a range error.
inline IntfLoggingMode IntfLoggingModeInstance(std::uint32_t number) {
  return static_cast<IntfLoggingMode>(Mox::enumFromNumber(IntfLoggingMode__table, number));
}

}  // namespace Interface
