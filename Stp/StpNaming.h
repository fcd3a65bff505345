#pragma once

// How the system names spanning-tree instances.
//
// MST has one spanning-tree instance, "Mst". It holds the common and internal spanning tree, "Cist"
// with id 0, and the MST instances "Mst1", "Mst2" and so on. A per-VLAN instance is named after its
// VLAN, "Vl10", and so is the only MST instance in it.

#include "Bridging/VlanConfig.h"
#include "Stp/StpTypes.h"

namespace Stp {

STP_API Mox::String8 pvstInstanceName(Mox::Ptr<Bridging::VlanConfig const> const& vlan);
STP_API Mox::String8 instanceIdToMstiName(InstanceId id);
/// The name that the command line shows.
STP_API Mox::String8 instanceIdToCliName(Mox::String8 const& name, InstanceId id);

STP_API bool isMstiInstanceName(Mox::String8 const& name, bool includeCist);
STP_API bool isAnyMstiInstanceName(Mox::String8 const& name);
STP_API bool isStpInstanceName(Mox::String8 const& name);

/// The name of the spanning-tree instance that holds the MST instance.
STP_API Mox::String8 instanceNameToStpiName(Mox::String8 name);
/// The id in an MST instance's name, 0 for "Cist". Any other name without a number, or with 0, is a
/// range error that names it.
STP_API InstanceId mstiNameToInstanceId(Mox::String8 const& name);

/// The name of the state; "unknown" for a number without one.
STP_API Mox::String8 portStateString(PortState state);

}  // namespace Stp
