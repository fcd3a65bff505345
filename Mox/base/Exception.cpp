#include "Mox/base/Exception.h"

namespace Mox {

void throwRangeException(String8 const& text) { throw RangeException(text); }
void throwInternalException(String8 const& text) { throw InternalException(text); }

}  // namespace Mox
