#include <gtest/gtest.h>
#include <link.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "Mox/type/Introspection.h"

namespace {

// Every type of libstp, as its model file declares it; a nested enumeration follows its class.
// Other programs rely on these names, so a new type joins this list, and no other.
char const* const typesByFile[] = {
    // Stp/StpTypes.model
    "Version PortState BridgePriority BridgeSystemId BridgeId PortPriority PortNumber PortId "
    "PathCost InstanceId PacketsPerSecond PriorityVector TimerVal TimesVector MstpConfigDigest",
    // Stp/StpConfig.model
    "MstiPortConfigBase MstiPortConfig MstiConfigBase MstiConfig StpPortMode StpiPortConfigBase "
    "StpiPortConfig PortConfigBase PortConfigBase::AdminPointToPointMacType "
    "PortConfigBase::BpduguardEnabledState PortConfigBase::BpdufilterEnabledState "
    "PortConfigBase::IntfGuardState PortConfigBase::RateLimitState PortConfig StpiConfig "
    "BackupIntfConfig MstConfigSpec ConfigBase Config PortModeConfig PortModeConfig::PortMode "
    "Input::PortConfig Input::MstiPortConfig Input::MstiConfig Input::StpiPortConfig "
    "Input::StpiConfig Input::Config Input::ConfigReq Input::ExternalConfig",
    // Stp/StpStatus.model
    "MstiCounters PortCounters PortCounterDir MstiPortStatus MstiPortStatus::Role "
    "MstiPortStatus::InfoStatus "
    "MstiPortStatus::GuardStatus MstiStatus StpiPortStatus StpiPortStatus::ProtocolMigrationState "
    "StpiStatus BackupIntfStatus BackupIntfStatus::BackupIntfState StandbyStatus VlanMembership "
    "Status Topology::Status",
    // Stp/StpHw.model
    "MstiPortHw MstiHw Hw",
    // Stp/StpProtoStatus.model
    "ProtoStatus ProtoStatus::RunMode",
    // Stp/StpCopy.model
    "MstiConfigCopyHandler MstiConfigCopyHandlerDir StpiConfigCopyHandler StpiConfigCopyHandlerDir "
    "StpConfigCopyHandler StpConfigCopyHandlerDir",
    // Stp/StpBpdu.model
    "CompressedBridgePriority CompressedPortPriority StpBridgeIdPriority StpPortIdAndPriority "
    "StpBpduProtocolId StpBpduVersion StpBpduType CommonBpdu StpBpduFlags StpConfigBpdu "
    "StpTcnBpdu RstpBpduFlags RstpBpduFlags::PortRole RstpBpdu PvstPvidTlv MstpConfigName "
    "MstpBpdu MstiBridgePriority MstiPortPriority MstiConfigMessage",
};

using Names = std::vector<std::string>;

Names namesIn(char const* file) {
  std::istringstream words(file);
  Names names;
  for (std::string name; words >> name;) names.push_back("Stp::" + name);
  return names;
}

/// The bytes of a section of a library of this process's own width.
std::string section(char const* library, char const* name) {
  std::ostringstream whole;
  whole << std::ifstream(library, std::ios::binary).rdbuf();
  std::string const file = whole.str();
  ElfW(Ehdr) header;
  std::memcpy(&header, file.data(), sizeof header);
  std::vector<ElfW(Shdr)> sections(header.e_shnum);
  std::memcpy(sections.data(), file.data() + header.e_shoff, sections.size() * sizeof sections[0]);
  char const* const names = file.data() + sections.at(header.e_shstrndx).sh_offset;
  for (ElfW(Shdr) const& candidate : sections) {
    if (std::strcmp(names + candidate.sh_name, name) == 0) {
      return file.substr(candidate.sh_offset, candidate.sh_size);
    }
  }
  return "";
}

TEST(Manifest, ListsTheTypesOfEachFileLastOneFirst) {
  Names expected;
  for (char const* const file : typesByFile) {
    Names const names = namesIn(file);
    Names nested;  // behind all the others
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
      if (std::count(names.begin(), names.end(), name->substr(0, name->rfind("::"))) != 0) continue;
      expected.push_back(*name);
      std::copy_if(names.begin(), names.end(), std::back_inserter(nested),
                   [&](std::string const& other) { return other.starts_with(*name + "::"); });
    }
    expected.insert(expected.end(), nested.begin(), nested.end());
  }

  std::istringstream manifest(section(STP_LIBRARY, ".mox.type"));
  Names listed;
  for (std::string name; std::getline(manifest, name, '\0');) listed.push_back(name);
  EXPECT_EQ(listed, expected);
}

TEST(Manifest, ItsTypesAreRegisteredOnceInOrderOfDeclaration) {
  Names expected;
  for (char const* const file : typesByFile) {
    for (std::string const& name : namesIn(file)) expected.push_back(name);
  }

  using Service = Mox::IntrospectionReactor;
  Names registered;
  for (Service::Entry const& entry : Service::global()->entries()) {
    if (entry.call != Service::Entry::Call::type) continue;
    std::string const name = entry.owner->name;
    if (name.starts_with("Stp::")) registered.push_back(name);
  }
  expected.insert(expected.begin(), "Stp::StableCounterSyncer");  // of libmox
  EXPECT_EQ(registered, expected);
}

}  // namespace
