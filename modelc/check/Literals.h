#pragma once

// Defaults, constants and limits: whether a word is a value of a type.

#include "modelc/Model.h"

namespace modelc {

/// The value of that type which the word stands for; raises if there is none.
Literal literal(Place const& place, std::string const& word, Use const& type);

/// The type of the one number that a type is or holds, or null.
Type const* numberIn(Type const& type);
/// That number in the type's default value, if the compiler can tell.
std::optional<double> defaultNumber(Type const& type);

/// Raises if the number is known to lie beyond the limits. One that is not written is a default.
void needWithin(Place const& place, std::optional<double> number, Limits const& limits,
                bool isWritten = true);

}  // namespace modelc
