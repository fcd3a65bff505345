// The status of the bridge, the forwarding plane and the run mode on an attribute log.

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>

#include "Mox/base/Time.h"
#include "Stp/StpHw.h"
#include "Stp/StpProtoStatus.h"
#include "Stp/StpStatus.h"
#include "tests/LogFixture.h"
#include "tests/Records.h"

namespace {

using Bridging::VlanId;
using Movra::IntfId;
using Mox::GenericIf;
using Mox::String8;
using namespace test;
using Op = GenericIf::AttributeOp;

class BridgeLog : public LogTest {
 protected:
  BridgeLog() { published->entityIs(status); }

  std::uint64_t id(Mox::Entity const& entity) const {
    return publisher->streamDemuxer().adapter(entity)->entityId();
  }
  Ptr<Stp::Status> copy() const { return replicaOf<Stp::Status>("bridge"); }

  Ptr<Stp::Status> const status = Stp::statusFactory("bridge");
};

TEST_F(BridgeLog, RecordsOfAMembershipCarryItsIdAndNoName) {
  connect();
  sync();
  IntfId const port("Po 1");
  auto const member = status->vlanMembershipIs(port);
  Bytes const announcement = written(*publisher);
  EXPECT_EQ(recordsOf(announcement).at(0).attribute, 275);
  EXPECT_EQ(recordsOf(announcement).at(0).payload, text("Po 1") + number(id(*member), 8));
  replica->receivedIs(announcement);
  sync();
  EXPECT_EQ(copy()->vlanMembership(port)->name(), "'Po 1'");

  // Flag 1 and length 0, which `record` writes: a VLAN id is no plain number.
  member->vidsIs(VlanId(30), false);
  member->vidsDel(VlanId(30));
  EXPECT_EQ(written(*publisher), record(id(*member), 259, number(30, 2) + Bytes{0}) +
                                     record(id(*member), -259, number(30, 2)));
  status->vlanMembershipDel(port);
  EXPECT_EQ(written(*publisher), record(id(*status), -275, text("Po 1")));
}

TEST_F(BridgeLog, AMembershipOutsideItsCollectionGoesByItsName) {
  published->entityIs(make<Stp::VlanMembership>("uplink", IntfId("Po 1")));
  connect();
  sync();
  auto const first = replicaOf<Stp::VlanMembership>("uplink");
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(first->intfId(), IntfId("Po 1"));
  connect();
  sync();
  EXPECT_EQ(replicaOf<Stp::VlanMembership>("uplink"), first);
}

TEST_F(BridgeLog, ZerosAndEmptyKeysAreEntriesLikeAnyOther) {
  auto const counters = Stp::portCounterDirFactory("counters");
  published->entityIs(counters);
  published->entityIs(Stp::Topology::statusFactory("topology"));
  connect();
  sync();
  EXPECT_EQ(counters->portCounters(""), Stp::PortCounters());
  counters->portCountersIs("", Stp::PortCounters());
  status->vlanMembershipDesiredIs(IntfId(), false);
  status->vlanMembershipIs(IntfId())->vidsIs(VlanId(), false);
  sync();
  EXPECT_EQ(replicaOf<Stp::PortCounterDir>("counters")->portCounters().members(), 1u);
  EXPECT_EQ(copy()->vlanMembershipDesired().members(), 1u);
  EXPECT_EQ(copy()->vlanMembership(IntfId())->vids().members(), 1u);
  EXPECT_NE(replicaOf<Stp::Topology::Status>("topology"), nullptr);
  expectInStep();
}

TEST_F(BridgeLog, AWalkThatStopsOnVlanOneGoesOnFromThere) {
  auto const member = status->vlanMembershipIs(IntfId("Et1"));
  for (std::uint16_t vlan = 1; vlan <= 8; ++vlan) member->vidsIs(VlanId(vlan), true);
  std::vector<Bytes> expected;
  for (Stp::VlanMembership::VidsCollection::IteratorConst at(member->vids()); at; at.advance()) {
    EXPECT_EQ(at.hasBookmark(), at->key() != VlanId(1));
    expected.push_back(number(at->key().value(), 2) + Bytes{1});
  }
  ASSERT_NE(expected.front(), number(1, 2) + Bytes{1});  // or starting again would look the same

  connect({.room = 1});  // it stops in front of every record
  std::vector<Bytes> sent;
  for (int round = 0; round < 200; ++round) {
    Bytes const bytes = written(*publisher);
    for (Record const& one : recordsOf(bytes)) {
      if (one.attribute == 259) sent.push_back(one.payload);
    }
    replica->receivedIs(bytes);
    deliver(*replica, *publisher);
  }
  EXPECT_EQ(sent, expected);
  expectInStep();
}

TEST_F(BridgeLog, TwoTextsThatAreHalfSentAtOnceArriveWhole) {
  struct Watch : Stp::Status::Notifiee {
    void onMstpConfigName() override { names.push_back(notifier()->mstpConfigName()); }
    void onOverriddenBy() override { overriders.push_back(notifier()->overriddenBy()); }
    std::vector<String8> names, overriders;
  };
  auto const longText = [](char first, std::size_t pieces) {
    std::string text(pieces * Mox::NboAttrLog::maxPiece - 1, ' ');
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(first + i % 7);
    return String8(text);
  };
  struct {
    char const* what;
    std::size_t namePieces;
    bool changesName, changesOverrider;
  } const cases[] = {{"the first is finished first", 4, false, false},
                     {"the second is finished first", 9, false, false},
                     {"the first starts again", 4, true, false},
                     {"the second starts again", 4, false, true}};
  for (auto const& [what, namePieces, changesName, changesOverrider] : cases) {
    SCOPED_TRACE(what);
    status->mstpConfigNameIs("");
    status->overriddenByIs("");
    connect({.room = 100});
    sync();
    auto const watch = Mox::watch<Watch>(copy());
    status->mstpConfigNameIs(longText('a', namePieces));
    status->overriddenByIs(longText('A', 6));
    std::set<Mox::AttributeId> begun;
    for (int round = 0; round < 10 && !(begun.contains(260) && begun.contains(271)); ++round) {
      Bytes const bytes = written(*publisher);
      for (Record const& one : recordsOf(bytes)) begun.insert(one.attribute);
      replica->receivedIs(bytes);
    }
    ASSERT_TRUE(begun.contains(260) && begun.contains(271));
    ASSERT_TRUE(watch->names.empty() && watch->overriders.empty());

    if (changesName) status->mstpConfigNameIs(longText('h', 3));
    if (changesOverrider) status->overriddenByIs(longText('H', 3));
    sync();
    EXPECT_TRUE(watch->names == std::vector{status->mstpConfigName()});
    EXPECT_TRUE(watch->overriders == std::vector{status->overriddenBy()});
    EXPECT_EQ(replica->counters().refused, 0u);
  }
}

TEST_F(BridgeLog, FinishingOrDroppingATextLeavesAnOpenWalkAlone) {
  status->vlanMembershipDesiredIs(IntfId("Et1"), true);
  status->vlanMembershipDesiredIs(IntfId("Et2"), true);
  connect();
  sync();
  std::uint64_t const bridge = id(*status);
  auto const marker = [&](unsigned attribute, unsigned char type) {
    return record(bridge, 137, number(attribute, 4) + Bytes{type} + number(0, 4));
  };
  replica->receivedIs(marker(274, 0) + record(bridge, 260, Bytes{1} + text("reg")) +
                      record(bridge, 271, Bytes{1} + text("dropped")) + marker(271, 1) +
                      record(bridge, 274, text("Et1") + Bytes{1}) +
                      record(bridge, 260, Bytes{2} + text("ion")) + marker(274, 2));
  EXPECT_EQ(replica->counters().refused, 0u);
  EXPECT_EQ(copy()->mstpConfigName(), "region");
  EXPECT_EQ(copy()->overriddenBy(), "");
  EXPECT_TRUE(copy()->vlanMembershipDesired(IntfId("Et1")));
  EXPECT_EQ(copy()->vlanMembershipDesired().members(), 1u);
}

TEST_F(BridgeLog, RefusesBadRecordsAndAppliesTheGoodOneBehindThem) {
  auto const member = status->vlanMembershipIs(IntfId("Et1"));
  auto const syncer = status->stableCounterSyncerIs("Et9");
  connect();
  sync();
  for (VlanId const vlan : {VlanId(0), VlanId(4095)}) {
    member->vidsIs(vlan, true);  // stored and sent all the same
    sync();
    EXPECT_EQ(copy()->vlanMembership(IntfId("Et1"))->vids().members(), 0u);
    member->vidsDel(vlan);
    sync();
  }
  EXPECT_EQ(replica->counters().refused, 4u);

  std::uint64_t const bridge = id(*status);
  Bytes const et9 = text("Et9") + number(4003, 8);
  auto const wrapped = [&](unsigned listEnd, unsigned idAt, Bytes const& payload) {
    return record(bridge, 144,
                  number(listEnd, 2) + number(idAt, 2) + number(275, 4) + number(0, 4) + payload);
  };
  std::vector<std::pair<std::string, Bytes>> cases = {
      {"a wrapper whose list ends beyond it", wrapped(400, 0, et9)},
      {"a wrapper without a list", wrapped(4, 0, et9)},
      {"a wrapper whose list ends too late", wrapped(10, 0, et9)},
      {"a wrapper with the id beyond it", wrapped(8, 60000, et9)},
      {"a wrapper that ends within the id", wrapped(8, 20, et9)},
      {"the id of the owner", record(bridge, 275, text("Et9") + number(bridge, 8), 151)},
      {"the id of a sibling", record(bridge, 275, text("Et9") + number(id(*member), 8), 151)},
      {"the id of another type with that name",
       record(bridge, 275, text("Et9") + number(id(*syncer), 8), 151)},
      {"a removal cut short", record(bridge, -275, number(4, 4) + Bytes{'E', 't', '1'})},
      {"the interface id of a member", record(id(*member), 258, text("Et9"))},
      {"the key of a member", record(id(*member), 0, text("Et9"))},
      {"VLAN 0", record(id(*member), 259, number(0, 2) + Bytes{1})},
      {"the removal of VLAN 4095", record(id(*member), -259, number(4095, 2))},
      {"a computed attribute", record(bridge, 268, {1})},
  };
  for (std::size_t size = 0; size < et9.size(); ++size) {
    cases.emplace_back("an announcement cut to " + std::to_string(size),
                       record(bridge, 275, Bytes(et9.data(), et9.data() + size), 151));
  }
  for (auto const& [what, bytes] : cases) {
    SCOPED_TRACE(what);
    std::uint64_t const refused = replica->counters().refused;
    status->stableCounterInc(1);
    replica->receivedIs(bytes + written(*publisher));
    EXPECT_EQ(replica->counters().refused, refused + 1);
    expectInStep();
  }
  replica->receivedIs(wrapped(8, 19, et9));
  EXPECT_NE(copy()->vlanMembership(IntfId("Et9")), nullptr);
}

TEST_F(BridgeLog, NumbersWithoutANameAreCountedAndStored) {
  auto const port = Stp::mstiPortHwFactory("port");
  auto const protocol = Stp::protoStatusFactory("protocol");
  published->entityIs(port);
  published->entityIs(protocol);
  connect();
  sync();
  status->versionIs(Stp::Version{7});
  port->portStateIs(Stp::PortState{3});
  protocol->runModeIs(Stp::ProtoStatus::RunMode{-1});
  sync();
  EXPECT_EQ(replica->counters().unknownEnums, 3u);
  EXPECT_EQ(replica->counters().refused, 0u);
  expectInStep();
}

TEST_F(BridgeLog, AnotherProcessTellsWhetherARestartIsRecent) {
  std::pair<char const*, double> const restarts[] = {
      {"just now", 0}, {"long ago", 121}, {"never", std::nan("")}};
  int sockets[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
  pid_t const child = fork();
  ASSERT_GE(child, 0);
  if (child == 0) {
    close(sockets[0]);
    Connection connection(nullptr, replicas);
    pollfd readable = {sockets[1], POLLIN, 0};
    while (poll(&readable, 1, 30000) > 0 && connection.pump(sockets[1])) {
    }
    int answers = 0;  // for each restart a digit: 1 it is recent, 2 it is not, 3 it has not arrived
    for (auto const& [name, ago] : restarts) {
      auto const one = replicaOf<Stp::Status>(name);
      answers = answers * 4 + (!one || one->lastRestart() == 0 ? 3
                               : one->recentlyRestarted()      ? 1
                                                               : 2);
    }
    _exit(answers);
  }
  close(sockets[1]);
  for (auto const& [name, ago] : restarts) {
    auto const one = Stp::statusFactory(name);
    one->lastRestartIs(Mox::now() - ago);
    published->entityIs(one);
  }
  Connection connection(published, nullptr);
  for (int round = 0; round < 1000 && !connection.toSend().empty(); ++round)
    connection.pump(sockets[0]);
  shutdown(sockets[0], SHUT_WR);
  int result = 0;
  waitpid(child, &result, 0);
  close(sockets[0]);
  ASSERT_TRUE(WIFEXITED(result));
  EXPECT_EQ(WEXITSTATUS(result), (1 * 4 + 2) * 4 + 2);
}

/// A forwarding plane that notes what it is asked.
class ForwardingPlane : public LogTest {
 protected:
  struct Hw : Stp::Hw {
    using Stp::Hw::Hw;
    Ptr<Stp::MstiHw> mstiHwIs(Mox::Name name) override {
      calls += "is " + name + ", ";
      return Stp::Hw::mstiHwIs(name);
    }
    Ptr<Stp::MstiHw> mstiHwDel(Mox::Name name) override {
      calls += "del " + name + ", ";
      return Stp::Hw::mstiHwDel(name);
    }
    Ptr<Stp::MstiHw> mstiHwDel(MstiHwCollection::Iterator& at) override {
      calls += "del at " + at->name() + ", ";
      return Stp::Hw::mstiHwDel(at);
    }
    void mstiHwNotify(Mox::Name name) override {
      calls += "notify " + name + ", ";
      Stp::Hw::mstiHwNotify(name);
    }
    String8 calls;
  };
  struct Port : Stp::MstiPortHw {
    using Stp::MstiPortHw::MstiPortHw;
    void portStateIs(Stp::PortState state) override {
      calls += stringValue(state) + ", ";
      Stp::MstiPortHw::portStateIs(state);
    }
    void activeIs(bool active) override {
      calls += active ? "on, " : "off, ";
      Stp::MstiPortHw::activeIs(active);
    }
    String8 calls;
  };

  std::string calls() {
    return (std::exchange(hw->calls, "") + std::exchange(port->calls, "")).data();
  }

  Ptr<Hw> const hw = make<Hw>("hw");
  Ptr<Port> const port = make<Port>("port");
};

TEST_F(ForwardingPlane, CallersAndReflectionGoThroughItsOverrides) {
  Stp::Hw& plain = *hw;
  plain.mstiHwIs("Mst1");
  plain.mstiHwDelAll();
  static_cast<Stp::MstiPortHw&>(*port).activeIs(true);
  EXPECT_EQ(calls(), "is Mst1, notify Mst1, del at Mst1, notify Mst1, on, ");

  auto const wrapper = Mox::MoxType::genericIf(hw.get(), false);
  Ptr<GenericIf> const name = Mox::Name::_fwkType()->genericIf("Mst2", false);
  wrapper->attributeOp({258, Op::write}, nullptr, make<GenericIf::List_>(GenericIf::List{name}));
  wrapper->attributeOp({258, Op::del}, name, nullptr);
  Mox::MoxType::genericIf(port.get(), false)
      ->attributeOp({258, Op::write}, nullptr,
                    Stp::_fwkType_PortState()->genericIf("learning", false));
  EXPECT_EQ(calls(), "is Mst2, notify Mst2, del Mst2, notify Mst2, learning, ");
}

TEST_F(ForwardingPlane, RecordsAndSweepsGoThroughItsOverrides) {
  auto const wanted = Stp::hwFactory("hw");
  auto const wantedPort = Stp::mstiPortHwFactory("port");
  published->entityIs(wanted);
  published->entityIs(wantedPort);
  replicas->entityIs(hw);
  replicas->entityIs(port);
  hw->newMstiHw("Stale");
  connect();
  sync();
  EXPECT_EQ(calls(), "del Stale, notify Stale, discarding, off, ");

  wanted->mstiHwIs("Mst1");
  wanted->mstiHwDel("Mst1");
  wantedPort->portStateIs(Stp::PortState::forwarding);
  wantedPort->activeIs(true);
  sync();
  EXPECT_EQ(calls(), "is Mst1, notify Mst1, del Mst1, notify Mst1, forwarding, on, ");
}

}  // namespace
