#pragma once

#include "Mox/entity/Dir.h"

namespace Mox {

/// The directories of the process that have this name. The path to an entity starts at one.
std::vector<Ptr<Dir>> directoriesNamed(Name const& name);

}  // namespace Mox
