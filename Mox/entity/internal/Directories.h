#pragma once

#include "Mox/entity/Dir.h"

namespace Mox {

/// The directories of that name: those that the calling thread has made or, where the process has
/// not prepared for a second thread, all. The path to an entity starts at one.
std::vector<Ptr<Dir>> directoriesNamed(Name const& name);

}  // namespace Mox
