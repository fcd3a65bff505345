#pragma once

#include "modelc/read/Syntax.h"

namespace modelc {

bool isWordChar(char c);
/// Whether C++ could take the word for a name.
bool isName(std::string const& word);

enum class Naming { ofTypes, ofOthers };

/// Raises unless a model may declare that name, for a type or a namespace or for anything else.
void checkName(Place const& place, std::string const& name, Naming naming);

}  // namespace modelc
