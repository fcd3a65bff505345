// What the model compiler makes of the models in tests/models/.

#include <gtest/gtest.h>

#include "Stp/StpBpdu.h"
#include "tests/LogFixture.h"
#include "tests/Outcome.h"
#include "tests/models/Cousins.h"
#include "tests/models/Keyed.h"
#include "tests/models/Passing.h"
#include "tests/models/Twins.h"

namespace test {
namespace {

// An override compiles only with the exact signature.
struct Overrides : Passing::Taker {
  // These have no bodies: the struct is never constructed, so the declarations alone make the
  // check. Here double, Counts and EthAddr come by const reference, String8 and PortId by value.
  void timeIs(double const&) override;
  void textIs(Mox::String8) override;
  void smallIs(Stp::PortId) override;
  void largeIs(Passing::Counts const&) override;
  void addressIs(Movra::EthAddr const&) override;
  void vlanIs(Bridging::VlanIdOrNone) override;
  void loggingIs(Interface::IntfLoggingMode) override;
};
static_assert(std::is_same_v<decltype(&Passing::Taker::flagIs),
                             void (Passing::Taker::*)(Mox::String8, bool)>);
// The function that makes an owned member takes the name before the constructor argument and
// returns the member.
static_assert(
    std::is_same_v<decltype(&Cousins::Owner::onLibraryIs),
                   Ptr<Bases::OnLibrary> (Cousins::Owner::*)(Mox::Name, Stp::InstanceId)>);
static_assert(std::is_same_v<decltype(Passing::takerFactory), Ptr<Passing::Taker>(Mox::Name)>);

// The C++ compiler's rule for types written by hand agrees with the model compiler's.
static_assert(std::is_same_v<void(Mox::Passed<double>, Mox::Passed<Mox::Name>,
                                  Mox::Passed<Stp::PortId>, Mox::Passed<Movra::EthAddr>),
                             void(double const&, Mox::Name, Stp::PortId, Movra::EthAddr const&)>);

// A value has to be kept to be set: what a getter has just returned is a copy.
template <class Value, class... Arguments>
using SetterOfKept = void (Value::*)(Arguments...) &;
using Stp::MstpConfigDigest, Stp::StpBpduFlags, Movra::NetU16;
// The & at the end of the alias is part of the type compared. A setter without it would also
// accept a temporary, and would fail here.
static_assert(
    std::is_same_v<decltype(&Stp::PathCost::valueIs), SetterOfKept<Stp::PathCost, std::uint32_t>>);
static_assert(std::is_same_v<decltype(&StpBpduFlags::tcIs), SetterOfKept<StpBpduFlags, bool>>);
static_assert(std::is_same_v<decltype(&MstpConfigDigest::configDigest0Is),
                             SetterOfKept<MstpConfigDigest, std::uint8_t>>);
static_assert(std::is_same_v<decltype(&MstpConfigDigest::rawByteIs),
                             SetterOfKept<MstpConfigDigest, std::uint8_t, std::uint8_t>>);
static_assert(std::is_same_v<decltype(&NetU16::valueIs), SetterOfKept<NetU16, std::uint16_t>>);

// The expected ids lie whole multiples of 128 apart, one step for each class level. In
// Cousins::Derived, first is 258, mode 386 and own 514.
TEST(GeneratedCode, NumbersAttributesByTheirClassLevel) {
  std::pair<char const*, int> const cases[] = {
      {"Bases::Spelled", 258},       {"Bases::OnLibrary", 514}, {"Bases::OnValue", 386},
      {"Bases::OnHandWritten", 130}, {"Bases::OnLayout", 386},  {"Cousins::Derived", 514},
  };
  for (auto const& [name, id] : cases) {
    Mox::MoxType const* const type = Mox::MoxType::typeNode(name);
    // Ends the test when a name is unknown, because the next line follows the pointer.
    ASSERT_NE(type, nullptr) << name;
    EXPECT_EQ(type->attr("own")->id, id) << name;
  }
  EXPECT_EQ(Cousins::Derived::AttrId::first, 258);
  EXPECT_EQ(Cousins::Derived::AttrId::mode, 386);
}

TEST(GeneratedCode, KeepsEveryLimit) {
  auto const limited = make<Cousins::Limited>("limited");
  // The increment by 2 reaches 3, which is the highest allowed. One more would make 4, is refused,
  // and must leave 3 in place.
  EXPECT_EQ(limited->lapsInc(2), 3);
  EXPECT_EQ(outcome([&] { return Mox::valueToStrep(limited->lapsInc(1)); }),
            "Mox::RangeException: Limited::laps < 1 or > Limited::most not allowed");
  EXPECT_EQ(limited->laps(), 3);
  // A NaN compares as neither below nor above a limit, so a check that just asks whether the value
  // lies outside would let it in.
  EXPECT_THROW(limited->shareIs(std::numeric_limits<double>::quiet_NaN()), Mox::RangeException);
  limited->costIs(Stp::PathCost(10));
  EXPECT_THROW(limited->costIs(Stp::PathCost(11)), Mox::RangeException);
  EXPECT_EQ(limited->state(), Stp::PortState::forwarding);

  EXPECT_THROW(Cousins::Window(0, 6), Mox::RangeException);
  EXPECT_THROW(Cousins::Window(5, 10), Mox::RangeException);
  Cousins::Window window;
  // The refused call must leave no trace: after lowIs(5) the window equals (5, 9), so its upper
  // end is still 9.
  EXPECT_THROW(window.highIs(5), Mox::RangeException);
  window.lowIs(5);
  EXPECT_EQ(window, Cousins::Window(5, 9));

  // A value read from text is held to the limit as well: 9 passes, and 10 is refused in the name
  // of Level, though a MarkedLevel was asked for.
  EXPECT_TRUE(Mox::strepToValue<Cousins::MarkedLevel>("9").isOdd());
  EXPECT_EQ(outcome([] { return valueToStrep(Mox::strepToValue<Cousins::MarkedLevel>("10")); }),
            "Mox::RangeException: Level::value > 9 not allowed");
}

TEST(KeyedMembers, TheKeyNeedNotBeTheOnlyArgument) {
  auto const shelf = Keyed::shelfFactory("shelf");
  // The slot is keyed by the second argument, 7, which also gives its name. Asking again with
  // equal arguments returns the same slot; key 7 with another first argument is refused.
  auto const slot = shelf->slotIs("top", 7);
  EXPECT_EQ(slot->name(), "7");
  EXPECT_EQ(shelf->slot(7), slot);
  EXPECT_EQ(shelf->slotIs("top", 7), slot);
  EXPECT_THROW(shelf->slotIs("bottom", 7), Mox::NameInUseException);
}

using GeneratedLog = LogTest;

TEST_F(GeneratedLog, CarriesTheArgumentsAndSettingsOfBasesFromElsewhere) {
  auto const owner = make<Cousins::Owner>("owner");
  // Everything is set before connect(), so it has to arrive with the first contents and not as
  // later changes.
  owner->derivedIs("a", Bases::Derived::Mode::on)->ownIs(7);
  auto const member = owner->onLibraryIs("b", Stp::InstanceId(12));
  member->enabledIs(true);
  member->ownIs(8);
  published->entityIs(owner);
  connect();
  sync();
  expectInStep();
  EXPECT_EQ(replicaOf<Cousins::Owner>("owner")->derived("a")->mode(), Bases::Derived::Mode::on);
  EXPECT_EQ(replicaOf<Cousins::Owner>("owner")->onLibrary("b")->instanceId(), Stp::InstanceId(12));
}

TEST_F(GeneratedLog, TellsTwinsOfTwoNamespacesApart) {
  // Both types are called just "Port", so the lookup has to go by the qualified name.
  EXPECT_EQ(Mox::MoxType::typeNode("Twins::Inner::Port"), Twins::Inner::Port::_fwkType());
  EXPECT_EQ(Mox::MoxType::typeNode("Twins::Port"), Twins::Port::_fwkType());
  EXPECT_EQ(Twins::Inner::Port::_fwkType()->name(), "Port");

  auto const inner = Twins::Inner::bridgeFactory("inner");
  auto const outer = Twins::bridgeFactory("outer");
  EXPECT_EQ(Twins::Inner::valueToStrep(inner->innerIs("a")->side()), "'right'");
  EXPECT_EQ(inner->outerIs("a")->side(), Twins::Side::outer);
  EXPECT_EQ(outer->outerIs("a")->side(), Twins::Side::outer);
  outer->innerIs("a")->sideIs(Twins::Inner::Side::left);
  published->entityIs(inner);
  published->entityIs(outer);
  connect();
  sync();
  expectInStep();
  // Each replica must be of the Bridge from its own namespace; the short name alone could not tell
  // the two apart.
  EXPECT_EQ(replicas->entity("inner")->fwkType(), Twins::Inner::Bridge::_fwkType());
  EXPECT_EQ(replicas->entity("outer")->fwkType(), Twins::Bridge::_fwkType());
}

}  // namespace
}  // namespace test
