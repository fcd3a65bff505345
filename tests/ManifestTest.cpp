/*
 * Reads the .mox.type section from the library's ELF file on disk and compares its bytes with a
 * sequence assembled from the expected names, then checks the size, type, flags and alignment that
 * go with it. A section that isn't found comes back with no bytes and a zeroed header, so the
 * checks of type and flags fail.
 */
#include <gtest/gtest.h>
#include <link.h>

#include <algorithm>
#include <cstring>

#include "tests/registry/Expected.h"

namespace {

struct Section {
  ElfW(Shdr) header;
  std::string bytes;
};

/// A section of a library of this process's own width.
Section section(char const* library, char const* name) {
  std::ostringstream whole;
  whole << std::ifstream(library, std::ios::binary).rdbuf();
  std::string const file = whole.str();
  ElfW(Ehdr) header;
  if (file.size() < sizeof header) return {};
  std::memcpy(&header, file.data(), sizeof header);
  std::vector<ElfW(Shdr)> sections(header.e_shnum);
  std::memcpy(sections.data(), file.data() + header.e_shoff, sections.size() * sizeof sections[0]);
  char const* const names = file.data() + sections.at(header.e_shstrndx).sh_offset;
  for (ElfW(Shdr) const& candidate : sections) {
    if (std::strcmp(names + candidate.sh_name, name) == 0) {
      return {candidate, file.substr(candidate.sh_offset, candidate.sh_size)};
    }
  }
  return {};
}

TEST(Manifest, ListsTheTypesWithLongNamesAligned) {
  std::string bytes;
  // With its terminating zero such a name fills 32 bytes or more.
  auto const isLong = [](std::string const& name) { return name.size() >= 31; };
  // Pads with zeros to the next multiple of 32: 33 bytes grow to 64, 32 stay 32.
  auto const align = [&] { bytes.resize((bytes.size() + 31) / 32 * 32); };
  for (expected::Lines& block : expected::nameNodes()) {
    std::ranges::reverse(block);
    // One long name anywhere in a block moves the start of the whole block to a boundary.
    if (std::ranges::any_of(block, isLong)) align();
    for (std::string const& name : block) {
      if (isLong(name)) align();
      bytes += name + '\0';
    }
  }

  // The test of the package names the installed one.
  char const* const installed = std::getenv("INSTALLED_STP_LIBRARY");
  Section const found = section(installed ? installed : STP_LIBRARY, ".mox.type");
  EXPECT_EQ(found.bytes, bytes);
  EXPECT_EQ(found.bytes.size(), expected::manifestSize());
  EXPECT_EQ(found.header.sh_type, unsigned{SHT_PROGBITS});
  EXPECT_EQ(found.header.sh_flags, unsigned{SHF_ALLOC | SHF_WRITE});
  EXPECT_EQ(found.header.sh_addralign, 32u);
  EXPECT_EQ(found.header.sh_addr % 32, 0u);
  EXPECT_EQ(found.header.sh_offset % 32, 0u);
}

}  // namespace
