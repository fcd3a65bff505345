/*
 * Makes the names of spanning-tree instances and reads them back, telling MST instances from
 * per-VLAN ones by prefix. The tests of names are shared, so a changed prefix has to fit both
 * directions.
 */
#include "Stp/StpNaming.h"

#include <algorithm>

namespace Stp {

namespace {

constexpr char const* cistName = "Cist";
constexpr char const* mstName = "Mst";
constexpr char const* vlanPrefix = "Vl";

}  // namespace

Mox::String8 pvstInstanceName(Mox::Ptr<Bridging::VlanConfig const> const& vlan) {
  return Mox::format("%s%d", vlanPrefix, vlan->vlanId());
}

Mox::String8 instanceIdToMstiName(InstanceId id) { return Mox::format("Mst%d", id.value()); }

Mox::String8 instanceIdToCliName(Mox::String8 const& name, InstanceId id) {
  // A per-VLAN name is shown as it is; with id 3 any other name becomes "MST3".
  return name.view().starts_with(vlanPrefix) ? name : Mox::format("MST%d", id.value());
}

bool isMstiInstanceName(Mox::String8 const& name, bool includeCist) {
  // Only the prefix is compared, so plain "Mst" passes too.
  return name.view().starts_with(mstName) || (includeCist && name == cistName);
}

bool isAnyMstiInstanceName(Mox::String8 const& name) { return isMstiInstanceName(name, true); }
bool isStpInstanceName(Mox::String8 const& name) { return isMstiInstanceName(name, true); }

Mox::String8 instanceNameToStpiName(Mox::String8 name) {
  // "Mst3" and "Cist" both give "Mst", while "Vl10" stays.
  return isAnyMstiInstanceName(name) ? mstName : name;
}

InstanceId mstiNameToInstanceId(Mox::String8 const& name) {
  if (name == cistName) return InstanceId(0);
  std::string_view const prefix = isStpInstanceName(name) ? mstName : vlanPrefix;
  std::string_view text = name.view().starts_with(prefix) ? name.view().substr(prefix.size()) : "";
  // If only blanks are left, the search gives npos, and the minimum then removes them all.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\r"), text.size()));
  bool const negative = !text.empty() && text.front() == '-';
  if (!text.empty() && (negative || text.front() == '+')) text.remove_prefix(1);

  constexpr std::uint32_t tooLarge = InstanceId::maxInternalInstanceId + 1;
  std::uint32_t number = 0;
  for (char c : text) {
    if (c < '0' || c > '9') break;
    // Stopping at `tooLarge` in each step keeps a long row of digits from overflowing.
    number = std::min(number * 10 + static_cast<std::uint32_t>(c - '0'), tooLarge);
  }
  if (number == 0) {
    Mox::throwRangeException(Mox::format("%s is no name of an MST instance", name));
  }
  // "Vl10" gives 10, while "Mst-3" gives `tooLarge`.
  return InstanceId(static_cast<std::uint16_t>(negative ? tooLarge : number));
}

Mox::String8 portStateString(PortState state) {
  bool const named = moxTable(state).find(static_cast<Mox::AttributeId>(state)) != nullptr;
  return named ? stringValue(state) : "unknown";
}

}  // namespace Stp
