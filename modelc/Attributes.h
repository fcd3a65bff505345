#pragma once

#include "modelc/TypeIndex.h"

namespace modelc {

/// Checks the attributes of a type whose base and options are known, and adds them to it.
void checkAttributes(TypeIndex& index, std::vector<syntax::Attribute> const& written, Type& type);

}  // namespace modelc
