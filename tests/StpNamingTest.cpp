/*
 * Sorts STP instance names into kinds and converts them to instance ids and back. The first test
 * sends one table of names through the predicates and both name conversions. The second makes
 * names from ids, then parses names, and tells two failures apart: a number out of range and a
 * name that yields no instance.
 */
#include <gtest/gtest.h>

#include "Stp/StpNaming.h"
#include "tests/Outcome.h"

namespace Stp {
namespace {

TEST(StpNaming, TellsTheKindsOfInstancesApart) {
  // Cist counts only when the second argument is true, while a name beginning with Mst counts
  // either way; case matters.
  struct {
    char const* name;
    bool isMsti;
    bool isAnyMsti;
    char const* stpi;
    char const* cli;
  } const cases[] = {
      {"Cist", false, true, "Mst", "MST5"},   {"Mst5", true, true, "Mst", "MST5"},
      {"Mst", true, true, "Mst", "MST5"},     {"MstX", true, true, "Mst", "MST5"},
      {"mst5", false, false, "mst5", "MST5"}, {"Cist2", false, false, "Cist2", "MST5"},
      {"Ms", false, false, "Ms", "MST5"},     {"Vl20", false, false, "Vl20", "Vl20"},
      {"", false, false, "", "MST5"},
  };
  for (auto const& [name, isMsti, isAnyMsti, stpi, cli] : cases) {
    EXPECT_EQ(isMstiInstanceName(name, false), isMsti) << name;
    EXPECT_EQ(isMstiInstanceName(name, true), isAnyMsti) << name;
    EXPECT_EQ(isAnyMstiInstanceName(name), isAnyMsti) << name;
    EXPECT_EQ(isStpInstanceName(name), isAnyMsti) << name;
    EXPECT_EQ(instanceNameToStpiName(name), stpi);
    EXPECT_EQ(instanceIdToCliName(name, InstanceId(5)), cli);
  }
}

TEST(StpNaming, NamesReadBackAsIds) {
  EXPECT_EQ(instanceIdToMstiName(InstanceId(0)), "Mst0");
  EXPECT_EQ(instanceIdToMstiName(InstanceId(4095)), "Mst4095");
  EXPECT_EQ(pvstInstanceName(Mox::make<Bridging::VlanConfig>(std::uint16_t{65535})), "Vl65535");

  std::string const outOfRange =
      "Mox::RangeException: InstanceId::value < InstanceId::minInstanceId or > "
      "InstanceId::maxInternalInstanceId not allowed";
  // Parsing stops after the digits, and a large number must not wrap: 65537 would become 1 in 16
  // bits, 4294967297 in 32 bits.
  struct {
    char const* name;
    std::string answer;
  } const cases[] = {
      {"Cist", "0"},
      {"Mst1", "1"},
      {"Mst4095", "4095"},
      {"Vl100", "100"},
      {"Mst12abc", "12"},
      {"Vl10.5", "10"},
      {"Mst \t+7", "7"},
      {"Mst4096", outOfRange},
      {"Mst65537", outOfRange},
      {"Mst4294967297", outOfRange},
      {"Vl99999999999999999999999", outOfRange},
      {"Mst-1", outOfRange},
  };
  for (auto const& [name, answer] : cases) {
    EXPECT_EQ(outcome([&] { return valueToStrep(mstiNameToInstanceId(name)); }), answer) << name;
  }
  // Zero is refused here, so Mst0 does not read back although instanceIdToMstiName produces it; in
  // these tables only Cist gives 0.
  for (char const* const name :
       {"Mst0", "Mst-0", "Mst", "MstX", "Mst- 5", "Vl", "Po1", "MST5", ""}) {
    EXPECT_EQ(outcome([&] { return valueToStrep(mstiNameToInstanceId(name)); }),
              "Mox::RangeException: " + std::string(name) + " is no name of an MST instance");
  }
}

}  // namespace
}  // namespace Stp
