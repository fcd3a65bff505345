// The status of a spanning-tree instance within one process.

#include <gtest/gtest.h>

#include <cmath>

#include "Mox/entity/Dir.h"
#include "Mox/entity/EntityIf.h"
#include "Stp/StpStatus.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"
#include "tests/ValueForms.h"

namespace {

using Mox::GenericIf;
using Mox::make;
using Mox::MoxAttr;
using Mox::MoxType;
using Mox::Ptr;
using Stp::MstiPortStatus;
using Stp::MstiStatus;
using Stp::StpiPortStatus;
using test::expectForms;
using test::Reports;
using Op = GenericIf::AttributeOp;

using Row = std::tuple<int, std::string, std::string, std::string>;  // number, name, type, default

// Describes one attribute as the tables below write it. A plain attribute gives the text of the
// value in this very entity, so the entity must be new for that to be the default.
Row rowOf(Mox::Entity& entity, MoxAttr const& row) {
  if (!row.isCollection()) {
    return {row.id, row.name, row.type->table().name, row.type->text(row.field(&entity)).data()};
  }
  auto& members = Mox::Collection::of(entity, row);
  std::string type;
  // The kind decides which static_cast is valid, so it has to be looked at before the members are.
  if (row.kind == MoxAttr::Kind::values) {
    type = static_cast<Mox::AnyValueCollection&>(members).memberOps().table().name;
  } else if (row.kind == MoxAttr::Kind::owned) {
    type = std::string("owned ") + static_cast<Mox::EntityCollection&>(members).memberTable().name;
  } else {
    type = std::string("reference to ") +
           static_cast<Mox::AnyReferenceCollection&>(members).memberTable().name;
  }
  // A single reference has no key: rootPort reads "reference to Stp::MstiPortStatus", while
  // mstiPortStatus reads "owned Stp::MstiPortStatus by Name".
  if (!row.isSingle) type += std::string(" by ") + members.keyOps().table().name;
  return {row.id, row.name, type, members.members() ? "filled" : "empty"};
}

void expectRows(Mox::Entity& entity, std::vector<Row> const& expected) {
  auto const rows = entity.fwkType()->table().attributes;
  // Fatal on purpose: the loop below indexes both lists with one counter and would run past the
  // end of the shorter one.
  ASSERT_EQ(rows.size(), expected.size()) << entity.fwkType()->table().name;
  for (std::size_t i = 0; i < rows.size(); ++i) EXPECT_EQ(rowOf(entity, rows[i]), expected[i]);
}

TEST(StpStatus, HasItsAttributesAndTheirDefaults) {
  // The texts are built from the inside out, since a priority vector holds three bridge ids and a
  // times vector four timers. Path costs start at 1, not 0.
  std::string const bridgeId =
      "Value('Stp::BridgeId', ** {'priority': 0, 'systemId': 0, 'address': 00:00:00:00:00:00})";
  std::string const portId = "Value('Stp::PortId', ** {'portPriority': 0, 'portNumber': 0})";
  std::string const priorityVector =
      "Value('Stp::PriorityVector', ** {'cistRootBridgeId': " + bridgeId +
      ", 'extRootPathCost': 1, 'regionalRootBridgeId': " + bridgeId +
      ", 'intRootPathCost': 1, 'bridgeId': " + bridgeId + ", 'portId': " + portId + "})";
  std::string const timer = "Value('Stp::TimerVal', ** {'seconds': 0, 'fraction': 0})";
  std::string const timesVector = "Value('Stp::TimesVector', ** {'messageAge': " + timer +
                                  ", 'maxAge': " + timer + ", 'fwdDelay': " + timer +
                                  ", 'helloTime': " + timer + ", 'remainingHops': 0})";
  // Taken from the code under test, so these two say nothing about the form of the text.
  // CountersReadBackFromTheirTextsAndBytes spells that out.
  std::string const mstiCounters = Stp::valueToStrep(Stp::MstiCounters()).data();
  std::string const portCounters = Stp::valueToStrep(Stp::PortCounters()).data();

  // The 7 handed to make comes back as attribute 258. In this type and the next two, that row
  // shows the argument of the constructor and not a fixed default.
  expectRows(*make<Stp::MstiPortStatus>("new", std::uint32_t{7}),
             {{258, "enabledNonce", "U32", "7"},
              {259, "state", "Stp::PortState", "'discarding'"},
              {260, "transitionsToForwardingCount", "U32", "0"},
              {261, "fdbFlush", "U32", "0"},
              {262, "portId", "Stp::PortId", portId},
              {263, "operIntPathCost", "Stp::PathCost", "1"},
              {264, "portPriority", "Stp::PriorityVector", priorityVector},
              {265, "portTimes", "Stp::TimesVector", timesVector},
              {266, "msgPriority", "Stp::PriorityVector", priorityVector},
              {267, "msgTimes", "Stp::TimesVector", timesVector},
              {268, "designatedPriority", "Stp::PriorityVector", priorityVector},
              {269, "designatedTimes", "Stp::TimesVector", timesVector},
              {270, "role", "Stp::MstiPortStatus::Role", "'disabled'"},
              {271, "selectedRole", "Stp::MstiPortStatus::Role", "'disabled'"},
              {272, "sync", "Bool", "false"},
              {273, "synced", "Bool", "false"},
              {274, "proposing", "Bool", "false"},
              {275, "proposed", "Bool", "false"},
              {276, "agree", "Bool", "false"},
              {277, "agreed", "Bool", "false"},
              {278, "disputed", "Bool", "false"},
              {279, "learn", "Bool", "false"},
              {280, "forward", "Bool", "false"},
              {281, "reRoot", "Bool", "false"},
              {282, "reRooted", "Bool", "false"},
              {283, "rcvdTc", "Bool", "false"},
              {284, "tcProp", "Bool", "false"},
              {285, "sendMaster", "Bool", "false"},
              {286, "mastered", "Bool", "false"},
              {287, "infoInternal", "Bool", "false"},
              {288, "infoIs", "Stp::MstiPortStatus::InfoStatus", "'infoAged'"},
              {289, "updtInfo", "Bool", "false"},
              {290, "selected", "Bool", "false"},
              {291, "mstPvstTcAck", "Bool", "false"},
              {292, "inconsistentUpdated", "Bool", "false"},
              {293, "guardStatus", "Stp::MstiPortStatus::GuardStatus", "'guardDisabled'"},
              {294, "oldGuardStatus", "Stp::MstiPortStatus::GuardStatus", "'guardDisabled'"},
              {295, "bridgeAssuranceStatus", "Bool", "false"},
              {296, "rootGuardInconsistent", "Bool", "false"},
              {297, "loopGuardInconsistent", "Bool", "false"},
              {298, "bridgeAssureInconsistent", "Bool", "false"}});
  expectRows(*make<Stp::MstiStatus>("new", Stp::InstanceId(7)),
             {{258, "instanceId", "Stp::InstanceId", "7"},
              {259, "bridgeId", "Stp::BridgeId", bridgeId},
              {260, "lastTopologyChange", "Double", "0"},
              {261, "tcnCount", "U32", "0"},
              {262, "topologyChangeInProgress", "Bool", "false"},
              {263, "lastTopologyChangePort", "String", "''"},
              {264, "designatedRoot", "Stp::BridgeId", bridgeId},
              {265, "rootPathCost", "Stp::PathCost", "1"},
              {266, "rootTimes", "Stp::TimesVector", timesVector},
              {267, "rootPort", "reference to Stp::MstiPortStatus", "empty"},
              {268, "counters", "Stp::MstiCounters", mstiCounters},
              {269, "mcheckCount", "U32", "0"},
              {270, "mstiPortStatus", "owned Stp::MstiPortStatus by Name", "empty"},
              {271, "reselect", "Bool", "false"}});
  // Two flags start as true, operPointToPointMac and rateLimitEnabled, unlike the other Bool
  // attributes of this type.
  expectRows(*make<Stp::StpiPortStatus>("new", 7.0),
             {{258, "creationTime", "Double", "7"},
              {259, "helloWhenRequest", "Bool by Stp::InstanceId", "empty"},
              {260, "operEdgePort", "Bool", "false"},
              {261, "autoEdgePort", "Bool", "false"},
              {262, "operPointToPointMac", "Bool", "true"},
              {263, "operExtPathCost", "Stp::PathCost", "1"},
              {264, "mstpRegionBorder", "Bool", "false"},
              {265, "mstpRegionPvstBorder", "Bool", "false"},
              {266, "mstPvstBorderIncon", "Bool", "false"},
              {267, "counters", "Stp::PortCounters", portCounters},
              {268, "protocolMigrationState", "Stp::StpiPortStatus::ProtocolMigrationState",
               "'checkingRstp'"},
              {269, "rcvdRstp", "Bool", "false"},
              {270, "rcvdStp", "Bool", "false"},
              {271, "rcvdInternal", "Bool", "false"},
              {272, "sendRstp", "Bool", "false"},
              {273, "mcheckVer", "U16", "0"},
              {274, "rcvdTcn", "Bool", "false"},
              {275, "rcvdTcAck", "Bool", "false"},
              {276, "tcAck", "Bool", "false"},
              {277, "bpduCount", "U32", "0"},
              {278, "rateLimitInterval", "Double", "0"},
              {279, "rateLimitMaxCount", "U32", "0"},
              {280, "rateLimitEnabled", "Bool", "true"}});
  // Takes nothing but a name, so 258 is an ordinary attribute here.
  expectRows(*make<Stp::StpiStatus>("new"),
             {{258, "cistRoot", "Stp::BridgeId", bridgeId},
              {259, "cistPathCost", "Stp::PathCost", "1"},
              {260, "bridgeTimes", "Stp::TimesVector", timesVector},
              {261, "stpiPortStatus", "owned Stp::StpiPortStatus by Name", "empty"},
              {262, "mstiStatus", "owned Stp::MstiStatus by Name", "empty"}});
}

// Enumerators are rows of their type's table, with the value as the row's id. Inserting one in the
// middle would renumber those behind it and fail here.
TEST(StpStatus, NumbersItsEnumerators) {
  std::pair<MoxType*, char const*> const cases[] = {
      {MstiPortStatus::_fwkType_Role(),
       "0 disabled 1 root 2 alternate 3 designated 4 backup 5 master "},
      {MstiPortStatus::_fwkType_InfoStatus(),
       "0 infoDisabled 1 infoAged 2 infoReceived 3 infoMine "},
      {MstiPortStatus::_fwkType_GuardStatus(),
       "0 guardDisabled 1 loopGuardEnabled 2 rootGuardEnabled "},
      {StpiPortStatus::_fwkType_ProtocolMigrationState(),
       "0 checkingRstp 1 sensing 2 selectingStp "},
  };
  for (auto const& [type, expected] : cases) {
    std::string found;
    // Joins the rows in table order, so the comparison covers names, values and order at once, and
    // a mismatch prints the whole list.
    for (MoxAttr const& row : type->table().attributes) {
      found += std::to_string(row.id) + " " + row.name + " ";
    }
    EXPECT_EQ(found, expected);
  }
}

TEST(StpStatus, CountersReadBackFromTheirTextsAndBytes) {
  // Every field gets a different value, so two fields swapped in the text or the bytes would be
  // noticed.
  Stp::MstiCounters ports;
  ports.blockedPortCountIs(1);
  ports.listenPortCountIs(2);
  ports.learningPortCountIs(3);
  ports.forwardingPortCountIs(4);
  EXPECT_NE(ports, Stp::MstiCounters());
  // Each of these counters takes two bytes, high byte first.
  expectForms(ports,
              "Value('Stp::MstiCounters', ** {'blockedPortCount': 1, 'listenPortCount': 2, "
              "'learningPortCount': 3, 'forwardingPortCount': 4})",
              {0, 1, 0, 2, 0, 3, 0, 4});
  Stp::PortCounters bpdus;
  bpdus.bpduTxIs(1);
  bpdus.bpduRxIs(2);
  bpdus.bpduTaggedErrorIs(3);
  bpdus.bpduOtherErrorIs(4);
  bpdus.timestampIs(1.5);
  EXPECT_NE(bpdus, Stp::PortCounters());
  // Here the counters take four bytes each, and the timestamp follows as an eight-byte double.
  expectForms(bpdus,
              "Value('Stp::PortCounters', ** {'bpduTx': 1, 'bpduRx': 2, 'bpduTaggedError': 3, "
              "'bpduOtherError': 4, 'timestamp': 1.5})",
              {0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0x3f, 0xf8, 0, 0, 0, 0, 0, 0});

  // The counter has 16 bits, and 65537 is 65536 + 1, so it wraps to 1 and is not refused. Fields
  // that the text leaves out keep their default of 0.
  EXPECT_EQ(Stp::valueToStrep(Mox::strepToValue<Stp::MstiCounters>(
                "Value('Stp::MstiCounters', ** {'listenPortCount': 65537})")),
            "Value('Stp::MstiCounters', ** {'blockedPortCount': 0, 'listenPortCount': 1, "
            "'learningPortCount': 0, 'forwardingPortCount': 0})");
  EXPECT_EQ(Stp::valueToStrep(Stp::PortCounters()),
            "Value('Stp::PortCounters', ** {'bpduTx': 0, 'bpduRx': 0, 'bpduTaggedError': 0, "
            "'bpduOtherError': 0, 'timestamp': 0})");
}

TEST(StpStatus, ATimestampIsReadAndComparedAsADouble) {
  // Names the timestamp alone, so the other fields stay at their defaults and can't affect the
  // comparisons.
  auto const counters = [](char const* timestamp) {
    return Mox::strepToValue<Stp::PortCounters>(
        Mox::format("Value('Stp::PortCounters', ** {'timestamp': %s})", timestamp));
  };
  // Minus zero and zero differ in their bits but are equal as doubles, so a bytewise comparison
  // would fail here.
  EXPECT_EQ(counters("-0.0"), Stp::PortCounters());
  // The same text read twice gives unequal values, because NaN differs from itself.
  EXPECT_NE(counters("nan"), counters("nan"));
  // The message must begin with the field's name. What follows it is left open.
  EXPECT_TRUE(outcome([&] {
                return Stp::valueToStrep(counters("soon"));
              }).starts_with("Mox::RangeException: timestamp: "));
}

class InstanceStatus : public testing::Test {
 protected:
  // All wrappers report to the same client, so reports->take() shows the changes of several
  // entities in the order in which they were reported. The caller has to keep the wrapper while it
  // expects reports.
  Ptr<Mox::GenericIfEntity> wrap(Ptr<Mox::Entity> const& entity) {
    Ptr<Mox::GenericIfEntity> const wrapper(MoxType::genericIf(entity, false));
    wrapper->clientIs(reports);
    return wrapper;
  }

  Ptr<Stp::StpiStatus> const status = make<Stp::StpiStatus>("Mst");
  Ptr<MstiStatus> const msti = status->mstiStatusIs("Mst1", Stp::InstanceId(1));
  Ptr<MstiPortStatus> const port = msti->mstiPortStatusIs("Et1", 7);
  Ptr<Reports> const reports = make<Reports>();
};

// The largest 32-bit value plus 2 wraps to 1. The three increments return the new value, not the
// one before: 0 plus 3 gives 3.
TEST_F(InstanceStatus, CountsWithWrapAround) {
  msti->tcnCountIs(4294967295);
  EXPECT_EQ(msti->tcnCountInc(2), 1u);
  EXPECT_EQ(port->fdbFlushInc(3), 3u);
  EXPECT_EQ(port->transitionsToForwardingCountInc(4), 4u);
}

TEST_F(InstanceStatus, ANumberThatIsNoneEqualsNothing) {
  auto const wrapper = wrap(msti);
  // Written twice with the same value and reported twice: the new NaN does not equal the stored
  // one, so the second write counts as a change.
  msti->lastTopologyChangeIs(NAN);
  msti->lastTopologyChangeIs(NAN);
  EXPECT_EQ(reports->take(), "260, 260, ");
  status->stpiPortStatusIs("Et1", NAN);
  // The arguments are the same as in the call above, but the creation times do not compare equal,
  // so the name is taken by what looks like a different port.
  EXPECT_THROW(status->stpiPortStatusIs("Et1", NAN), Mox::NameInUseException);
}

TEST_F(InstanceStatus, ReportsRootPortAndTcPropLikeSettings) {
  auto const ofInstance = wrap(msti);
  auto const ofPort = wrap(port);
  msti->rootPortIs(port);
  port->tcPropIs(true);
  EXPECT_EQ(reports->take(), "267, 284, ");

  // While held back, changes are gathered and not reported. Releasing a wrapper after a single
  // change reports just that attribute.
  for (auto const& wrapper : {ofInstance, ofPort}) wrapper->isHeldBackIs(true);
  msti->rootPortIs(nullptr);
  port->tcPropIs(false);
  EXPECT_EQ(reports->take(), "");
  for (auto const& wrapper : {ofInstance, ofPort}) wrapper->isHeldBackIs(false);
  EXPECT_EQ(reports->take(), "267, 284, ");

  // After changes of several attributes, all are reported.
  for (auto const& wrapper : {ofInstance, ofPort}) wrapper->isHeldBackIs(true);
  msti->rootPortIs(port);
  msti->reselectIs(true);
  port->tcPropIs(true);
  port->syncIs(true);
  // Released and read one at a time, because the port also has attributes 266 to 268 and its full
  // report would satisfy the check meant for the instance.
  ofInstance->isHeldBackIs(false);
  // Of these three just 267 was changed. Its neighbours show that the whole entity is reported
  // once more than one attribute has changed.
  EXPECT_NE(reports->take().find("266, 267, 268, "), std::string::npos);
  ofPort->isHeldBackIs(false);
  EXPECT_NE(reports->take().find("283, 284, 285, "), std::string::npos);
}

TEST_F(InstanceStatus, PublishesRootPortAndTcPropUnderFlagsOfTheirOwn) {
  MoxAttr const& rootPort = *MstiStatus::moxTable.find("rootPort");
  MoxAttr const& tcProp = *MstiPortStatus::moxTable.find("tcProp");
  // Compared as whole words, so a flag gained or lost by either attribute shows up here, even if
  // no other case depends on it.
  EXPECT_EQ(rootPort.flags(MstiStatus::moxTable), (MoxAttr::AttrFlags{0x8220143, 0x1000400}));
  EXPECT_EQ(tcProp.flags(MstiPortStatus::moxTable), (MoxAttr::AttrFlags{0x220143, 0x400}));
  EXPECT_EQ(rootPort.introspectionFlags(), 2u);
  EXPECT_EQ(tcProp.introspectionFlags(), 2u);
}

TEST_F(InstanceStatus, ReflectionTakesNoRootPortOfAnotherType) {
  msti->rootPortIs(port);
  auto const wrapper = wrap(msti);
  // The wrapper stands for an MstiStatus, while attribute 267 refers to an MstiPortStatus. The
  // write must throw before it touches the reference, as the next check shows.
  EXPECT_THROW(wrapper->attributeOp({267, Op::write}, nullptr, wrapper), Mox::TypeException);
  EXPECT_EQ(msti->rootPort(), port);

  auto const dir = make<Mox::Dir>("status");
  dir->entityIs(status);
  // Kept in a variable because the iterators run over this text and need it to stay alive.
  Mox::String8 const way = wrap(port)->strRep();
  Mox::String8::IteratorConst at(way);
  // The port's text leads back to the same object and not to a copy.
  EXPECT_EQ(Mox::sequenceToValue<MstiPortStatus>(at, Mox::String8::IteratorConst::end(way)), port);
  // The text names an existing entity, but an instance and not a port, so finding it is not
  // enough.
  EXPECT_THROW(MstiPortStatus::_fwkType()->genericIf(wrapper->strRep(), false),
               Mox::RangeException);
}

/// Acts when the port that it watches ends.
struct Mourner : MstiPortStatus::Notifiee {
  // The watch must not hold the port. With a strong reference the count would stay above zero, and
  // the action would not run.
  explicit Mourner(std::function<void()> action) : act(std::move(action)) {
    isWeakReferenceIs(true);
  }
  void onZeroReferences() override { act(); }
  std::function<void()> act;
};

TEST_F(InstanceStatus, ARootPortOutlivesItsMembershipAndEndsBehindItsSuccessor) {
  // Covers both ways to let go of the old port: replacing it with another and clearing the
  // reference.
  for (Ptr<MstiPortStatus> const& successor : {port, Ptr<MstiPortStatus>()}) {
    // Et2 is held by two owners from here, the collection and the root port. The test gives up one
    // after the other.
    msti->rootPortIs(msti->mstiPortStatusIs("Et2", 1));
    int ends = 0;
    auto const mourner = Mox::watch<Mourner>(msti->rootPort(), [&] {
      // Runs while the old port ends. The reference must already show the successor, so that code
      // reacting to the end does not meet the dying port through rootPort().
      EXPECT_EQ(msti->rootPort(), successor);
      ++ends;
    });
    // Takes away the membership alone. The port loses its parent but lives on through the root
    // port, so the mourner stays silent.
    msti->mstiPortStatusDel("Et2");
    ASSERT_TRUE(msti->rootPort());
    EXPECT_FALSE(msti->rootPort()->parent());
    EXPECT_EQ(ends, 0);
    msti->rootPortIs(successor);
    // The end comes within the call of rootPortIs, not at some later time.
    EXPECT_EQ(ends, 1);
  }
}

// The reactor drops the last outside reference to the instance in the middle of rootPortIs. The
// method has to hold its own entity until it has released the old port, or it would go on working
// in a destroyed object.
TEST_F(InstanceStatus, RootPortIsHoldsItsEntityToTheEnd) {
  struct Dropper : MstiStatus::Notifiee {
    // A strong watch would keep the instance alive and hide what is tested here.
    Dropper() { isWeakReferenceIs(true); }
    void onRootPort() override { last = nullptr; }
    Ptr<MstiStatus> last;
  };
  for (Ptr<MstiPortStatus> const& successor : {port, Ptr<MstiPortStatus>()}) {
    auto instance = make<MstiStatus>("alone", Stp::InstanceId(2));
    instance->rootPortIs(make<MstiPortStatus>("Et2", 1));
    auto const dropper = Mox::watch<Dropper>(instance);
    // Starts as false, so the check below also fails if the old port does not end during the call.
    bool wasThere = false;
    // Records whether the instance still exists when its old root port ends, which is after the
    // reactor has let go of it.
    auto const mourner =
        Mox::watch<Mourner>(instance->rootPort(), [&] { wasThere = dropper->notifier(); });
    // Moved and not copied: dropper->last must be the sole outside owner, or clearing it in
    // onRootPort would end nothing.
    dropper->last = std::move(instance);
    dropper->last->rootPortIs(successor);
    EXPECT_TRUE(wasThere);
    // The hold lasts no longer than the call: once rootPortIs has returned, the instance is gone
    // and the weak watcher sees null.
    EXPECT_FALSE(dropper->notifier());
  }
}

}  // namespace
