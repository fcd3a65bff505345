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
#include "tests/Records.h"

namespace {

using Bridging::VlanId;
using Movra::IntfId;
using namespace test;

// Publishes one bridge status for the tests below. The status is declared after the constructor,
// but its initializer has run by the time the constructor's body publishes it. copy() looks the
// replica up anew on each call.
class BridgeLog : public LogTest {
 protected:
  BridgeLog() { published->entityIs(status); }

  Ptr<Stp::Status> copy() const { return replicaOf<Stp::Status>("bridge"); }

  Ptr<Stp::Status> const status = Stp::statusFactory("bridge");
};

TEST_F(BridgeLog, TheFirstStateListsTheAttributesInOrderWithoutTheComputedOne) {
  connect();
  std::string sent;  // a marker as its attribute in brackets
  for (Record const& one : recordsOf(written(*publisher))) {
    if (one.entity != id(*status)) continue;
    // Attribute 137 marks where a collection begins and ends. The fifth byte tells which, zero for
    // the beginning, and the first four bytes then name the collection. The collections are still
    // empty, so an opening and its closing stand side by side, as in [259]. The computed attribute
    // 268 is missing.
    if (one.attribute != 137) {
      sent += std::to_string(one.attribute) + " ";
    } else if (one.payload.at(4) == 0) {
      sent += "[" + std::to_string(Mox::NboAttrLog::In(one.payload).nextU32());
    } else {
      sent += "] ";
    }
  }
  EXPECT_EQ(sent,
            "6 258 [259] 260 261 262 263 264 265 [266] 267 [269] 270 271 272 273 [274] [275] 276 "
            "277 278 135 ");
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
  // A key without an entry reads as the default value, so comparing values would not tell a stored
  // zero from nothing. The checks below therefore count members.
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
  // The number of rounds is fixed, so a walk that kept starting again would leave repeated
  // payloads in sent.
  for (int round = 0; round < 200; ++round) {
    for (Record const& one : recordsOf(carry(*publisher, *replica))) {
      if (one.attribute == 259) sent.push_back(one.payload);
    }
    deliver(*replica, *publisher);
  }
  EXPECT_EQ(sent, expected);
  expectInStep();
}

TEST_F(BridgeLog, RefusesBadRecordsAndAppliesTheGoodOneBehindThem) {
  auto const member = status->vlanMembershipIs(IntfId("Et1"));
  auto const syncer = status->stableCounterSyncerIs("Et9");
  connect();
  sync();
  // The replica refuses both the setting and the removal, so two VLANs give 2 * 2 = 4 refusals.
  // Taking the entry out again brings both sides back into step for the cases below.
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
  // The offsets count from the start of the payload. Two offsets of two bytes, the attribute and
  // four zero bytes make 12, and the text Et9 takes 7 with its length in front, so the id lies
  // from 19 to 27. The list starts at 4 and ends at 8 behind its one attribute. With the id at 20
  // it would need 28 bytes, one more than there are.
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
  // The whole announcement has 7 + 8 = 15 bytes, so the prefixes of 0 to 14 bytes add 15 cases.
  for (std::size_t size = 0; size < et9.size(); ++size) {
    cases.emplace_back("an announcement cut to " + std::to_string(size),
                       record(bridge, 275, Bytes(et9.data(), et9.data() + size), 151));
  }
  for (auto const& [what, bytes] : cases) {
    SCOPED_TRACE(what);
    std::uint64_t const refused = replica->counters().refused;
    // The increment puts a good record behind the bad one in the same delivery. Exactly one more
    // refusal, with both sides in step, shows that reading went on at the right place.
    status->stableCounterInc(1);
    replica->receivedIs(bytes + written(*publisher));
    EXPECT_EQ(replica->counters().refused, refused + 1);
    expectInStep();
  }
  // With both offsets right the same wrapper is accepted. This comes last because the replica now
  // has a member that the published status lacks.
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
  // The first sync is done by now, so the three unknown numbers counted below are these three
  // changes.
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
    // The loop ends when the parent shuts down its side, or after 30 seconds of silence.
    while (poll(&readable, 1, 30000) > 0 && connection.pump(sockets[1])) {
    }
    int answers = 0;  // for each restart a digit: 1 it is recent, 2 it is not, 3 it has not arrived
    for (auto const& [name, ago] : restarts) {
      auto const one = replicaOf<Stp::Status>(name);
      // A status that is there but whose lastRestart is still 0 counts as not arrived; NaN differs
      // from 0 and gets a real answer. Three digits to the base 4 stay below 64, which fits into
      // the eight bits of an exit status.
      answers = answers * 4 + (!one || one->lastRestart() == 0 ? 3
                               : one->recentlyRestarted()      ? 1
                                                               : 2);
    }
    // _exit leaves at once, so the child runs neither the remaining tests nor the exit handlers it
    // inherited.
    _exit(answers);
  }
  close(sockets[1]);
  for (auto const& [name, ago] : restarts) {
    auto const one = Stp::statusFactory(name);
    // The moment is sent and not the verdict, which the child works out against its own reading of
    // the clock.
    one->lastRestartIs(Mox::now() - ago);
    published->entityIs(one);
  }
  Connection connection(published, nullptr);
  for (int round = 0; round < 1000 && !connection.toSend().empty(); ++round) {
    connection.pump(sockets[0]);
  }
  // Without this the child would wait for more until its poll times out.
  shutdown(sockets[0], SHUT_WR);
  int result = 0;
  waitpid(child, &result, 0);
  close(sockets[0]);
  ASSERT_TRUE(WIFEXITED(result));
  EXPECT_EQ(WEXITSTATUS(result), (1 * 4 + 2) * 4 + 2);
}

}  // namespace
