#include <gtest/gtest.h>
#include <link.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace {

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
  std::istringstream manifest(section(STP_LIBRARY, ".mox.type"));
  for (char const* const name :
       {"MstpConfigDigest", "TimesVector", "TimerVal", "PriorityVector", "PacketsPerSecond",
        "InstanceId", "PathCost", "PortId", "PortNumber", "PortPriority", "BridgeId",
        "BridgeSystemId", "BridgePriority", "PortState", "Version"}) {
    std::string entry;
    std::getline(manifest, entry, '\0');
    EXPECT_EQ(entry, std::string("Stp::") + name);
  }
}

}  // namespace
