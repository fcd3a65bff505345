#pragma once

#include "modelc/check/TypeIndex.h"

namespace modelc {

/// Checks the attributes of a type whose base and options are known, and adds them to it.
void checkAttributes(TypeIndex& index, std::vector<syntax::Attribute> const& written, Type& type);

// Its two steps for one attribute. The second waits until the type has all its attributes.

/// What the line says by itself. Only an override has its number then.
Attribute readAttribute(TypeIndex& index, syntax::Attribute const& written, Type const& owner);
/// Checks the other attributes that it names, and gives it its default and its limits.
void linkAttribute(syntax::Attribute const& written, Type const& owner, Attribute& attribute);

}  // namespace modelc
