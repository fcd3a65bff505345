// The types that are shared with other parts of the system.

#include <gtest/gtest.h>

#include "Bridging/VlanId.h"
#include "Movra/IntfId.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"

namespace {

using Bridging::VlanId;
using Movra::IntfId;

// Each text must also read back to the name it came from. A space, a colon, a leading quote or an
// empty name brings quotes; a quote or backslash further in, as in it's\, does not.
TEST(IntfId, PrintsInQuotesOnlyWhatWouldNotReadBackWithout) {
  for (auto const& [name, text] : {std::pair{"Et1", "Et1"},
                                   {"Ethernet3/1.100", "Ethernet3/1.100"},
                                   {"it's\\", "it's\\"},
                                   {"", "''"},
                                   {"Po 1", "'Po 1'"},
                                   {"Et1:2", "'Et1:2'"},
                                   {"'Et1'", R"('\'Et1\'')"}}) {
    EXPECT_EQ(valueToStrep(IntfId(name)), text);
    EXPECT_EQ(Mox::strepToValue<IntfId>(text), IntfId(name));
  }
  // Quotes that printing would not add are still accepted, which is why the name 'Et1' must itself
  // be quoted and escaped above.
  EXPECT_EQ(Mox::strepToValue<IntfId>("'Et1'"), IntfId("Et1"));
  EXPECT_EQ(IntfId(), IntfId(""));
  EXPECT_LT(IntfId("Et1"), IntfId("Et2"));
  EXPECT_EQ(Mox::MoxType::typeNode("Movra::IntfId"), IntfId::_fwkType());
}

TEST(VlanId, StartsAtOneAndStoresAnyNumber) {
  EXPECT_EQ(valueToStrep(VlanId()), "1");
  EXPECT_EQ(Mox::strepToValue<VlanId>("4095"), VlanId(4095));
  for (auto const& [number, isTaken] :
       {std::pair{0, false}, {1, true}, {4094, true}, {4095, false}}) {
    // Construction takes 0 and 4095 too; only moxCheck() below refuses them.
    VlanId const vlan(static_cast<std::uint16_t>(number));
    auto const listed =
        VlanId::GenericIf_::genericIfListConstructor(test::list({test::wrap(vlan.value())}));
    EXPECT_EQ(listed->strRep(), valueToStrep(vlan));
    // The comma discards the result of moxCheck(), so "taken" is answered only if nothing was
    // raised.
    EXPECT_EQ(outcome([&] { return vlan.moxCheck(), "taken"; }),
              isTaken ? "taken" : "Mox::RangeException: VlanId::value < 1 or > 4094 not allowed");
  }
}

}  // namespace
