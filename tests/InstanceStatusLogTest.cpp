// The status of a spanning-tree instance between a publisher and a replica.

#include <cmath>
#include <map>

#include "Mox/entity/EntityIf.h"
#include "Stp/StpStatus.h"
#include "tests/LogFixture.h"

namespace {

using Stp::InstanceId;
using Stp::MstiPortStatus;
using Stp::MstiStatus;
using Stp::StpiStatus;
using test::Connection;
using test::make;
using test::Ptr;
using test::Record;
using test::recordsOf;

/// Notes each root port that it hears of.
struct RootPorts : MstiStatus::Notifiee {
  // Runs inside the setter or log handler that changed the root port, so the port read here is the
  // one just put in place.
  void onRootPort() override {
    Ptr<MstiPortStatus> const port = notifier()->rootPort();
    // A cleared port is noted as the word null, and the blank after each name keeps several notes
    // apart, as in "null Et1 ".
    heard += std::string(port ? port->name().view() : "null") + " ";
  }
  // Reading empties the notes, so two calls in a row never give the same note twice.
  std::string take() { return std::exchange(heard, ""); }
  std::string heard;
};

// Members are initialised in their order of declaration: status first, then msti inside it, then
// port inside that. The constructor body publishes the finished tree before any case connects.
class StatusLog : public test::LogTest {
 protected:
  StatusLog() { published->entityIs(status); }

  // Looks the instance up afresh by name on the replica, so it can be called again after the
  // replica has lost or remade it. "Mst" must have arrived there first.
  Ptr<MstiStatus> copy(Mox::Name const& name = "Mst1") const {
    return replicaOf<StpiStatus>("Mst")->mstiStatus(name);
  }
  /// The records that the publisher writes until the ends agree.
  std::vector<Record> said() {
    test::Bytes all;
    // The bound turns two ends that keep answering one another into a failed test in place of a
    // hang.
    for (int round = 0; round < 10000; ++round) {
      test::Bytes const bytes = carry(*publisher, *replica);
      all.insert(all.end(), bytes.begin(), bytes.end());
      // The replica's answer is delivered first in this condition, so it happens in every round.
      // With the operands swapped, a round in which the publisher wrote something would skip it.
      // The joined bytes are split into records at the end, which also copes with a record spread
      // over rounds.
      if (!deliver(*replica, *publisher) && bytes.empty()) return recordsOf(all);
    }
    ADD_FAILURE() << "the ends never agree";
    return {};
  }
  /// The ids that the publisher writes as the root port of `msti` until the ends agree.
  std::vector<std::uint64_t> rootPortsSaid() {
    // Drives the connection through said(), so calling it also brings the replica up to date. A
    // watcher keeps what it heard meanwhile until its next take().
    std::vector<std::uint64_t> ids;
    for (Record const& record : said()) {
      // The number alone is not enough: 267 is rootPort in an instance, but msgTimes in one of its
      // ports and counters in an StpiPortStatus.
      if (record.entity != id(*msti) || record.attribute != 267) continue;
      EXPECT_EQ(record.payload.size(), 8u);
      // The reference travels as an eight-byte id. A null root port is written as id 0, which is
      // why cases expect Ids{0}.
      ids.push_back(Mox::NboAttrLog::In(record.payload).nextU64());
    }
    return ids;
  }

  Ptr<StpiStatus> const status = make<StpiStatus>("Mst");
  Ptr<MstiStatus> const msti = status->mstiStatusIs("Mst1", InstanceId(1));
  Ptr<MstiPortStatus> const port = msti->mstiPortStatusIs("Et1", 1);
};

/// Each case runs with room, and on a log that one record fills.
class RootPort : public StatusLog, public testing::WithParamInterface<std::size_t> {
 protected:
  // Hides the fixture's connect, so that cases of this suite can't forget the room they are run
  // with.
  void connect() { StatusLog::connect({.room = GetParam()}); }
  /// Connects, brings the replica into step and watches its root port.
  void follow() {
    // The order matters: copy() exists after the sync, and a watcher set up then does not hear the
    // root port that came with the first state.
    connect();
    sync();
    watcher = Mox::watch<RootPorts>(copy());
  }
  /// What the replica's reactor hears until the ends agree.
  std::string heard() {
    sync();
    return watcher->take();
  }
  // Runs after every case of the suite, so each must leave both ends equal and without a refusal,
  // whatever else it checks.
  void TearDown() override {
    expectInStep();
    EXPECT_EQ(replica->counters().refused + publisher->counters().refused, 0u);
  }

  using Ids = std::vector<std::uint64_t>;
  Ptr<RootPorts> watcher;
};
// The room of 1 splits the traffic into many rounds, which brings out states in which a reference
// is sent well before or after its target.
INSTANTIATE_TEST_SUITE_P(Room, RootPort, testing::Values(1 << 16, 1),
                         testing::PrintToStringParamName());

TEST_P(RootPort, AMemberIsSentOnceBehindItsAnnouncement) {
  msti->rootPortIs(port);
  msti->reselectIs(true);
  connect();
  Ids const ids = rootPortsSaid();
  // One id in the whole exchange means that the reference was neither preceded by a null nor
  // repeated.
  EXPECT_EQ(ids, Ids{id(*port)});
  ASSERT_TRUE(copy()->rootPort());
  // Compares the objects and not their names: the replica's root port must be the very member of
  // its collection.
  EXPECT_EQ(copy()->rootPort(), copy()->mstiPortStatus("Et1"));
  EXPECT_FALSE(msti->moxNboAttrLogSa(publisher->out())->hasDirtyAttributes());
}

TEST_P(RootPort, AMemberOfAnotherInstanceIsWaitedFor) {
  // Whichever comes first on the log names a port of one that comes later.
  auto const other = status->mstiStatusIs("Mst2", InstanceId(2));
  // The two instances point at each other's ports, so no order of sending puts both targets ahead
  // of both references.
  msti->rootPortIs(other->mstiPortStatusIs("Et2", 1));
  other->rootPortIs(port);
  follow();
  EXPECT_EQ(copy()->rootPort(), copy("Mst2")->mstiPortStatus("Et2"));
  EXPECT_EQ(copy("Mst2")->rootPort(), copy()->mstiPortStatus("Et1"));

  msti->rootPortIs(status->mstiStatusIs("Mst3", InstanceId(3))->mstiPortStatusIs("Et3", 1));
  // The new instance and its port are made while connected. The watcher hears one change, with no
  // null between Et2 and Et3.
  EXPECT_EQ(heard(), "Et3 ");
  EXPECT_EQ(copy()->rootPort(), copy("Mst3")->mstiPortStatus("Et3"));
}

TEST_P(RootPort, NullIsSentAlsoInTheFirstState) {
  msti->rootPortIs(port);
  follow();
  msti->rootPortIs(nullptr);
  EXPECT_EQ(rootPortsSaid(), Ids{0});
  msti->rootPortIs(port);
  // The null was delivered by rootPortsSaid() above but not yet taken, so both changes are read
  // here together.
  EXPECT_EQ(heard(), "null Et1 ");
  cut();
  // Changed while no connection exists, so no record of the change was sent. The first state of
  // the next connection has to carry the null, or the replica would keep Et1.
  msti->rootPortIs(nullptr);
  connect();
  EXPECT_EQ(heard(), "null ");
}

TEST_P(RootPort, APortWithoutAParentIsAnnouncedByItself) {
  follow();
  // This port belongs to no collection, so the reference is the one way by which the replica can
  // learn of it.
  msti->rootPortIs(make<MstiPortStatus>("alone", 5));
  EXPECT_EQ(heard(), "alone ");
  // Later changes of such a port must reach the replica too, although no parent leads to it.
  msti->rootPort()->fdbFlushInc(3);
  sync();
  EXPECT_FALSE(copy()->rootPort()->parent());
  EXPECT_EQ(copy()->rootPort()->enabledNonce(), 5u);
  EXPECT_EQ(copy()->rootPort()->fdbFlush(), 3u);
}

TEST_P(RootPort, TheOldPortStaysInStepWhenTheMemberIsMadeAgain) {
  msti->rootPortIs(port);
  follow();
  msti->mstiPortStatusDel("Et1");
  // From here two ports are called Et1: the old one, with nonce 1, held by the root port, and the
  // new member, with nonce 2. The count of 3 is given to the old one, so a mix-up by name would
  // show as 3 in the member and 0 in the root port.
  msti->mstiPortStatusIs("Et1", 2);
  sync();
  port->fdbFlushInc(3);
  EXPECT_EQ(heard(), "");
  EXPECT_EQ(copy()->rootPort()->enabledNonce(), 1u);
  EXPECT_EQ(copy()->rootPort()->fdbFlush(), 3u);
  EXPECT_EQ(copy()->mstiPortStatus("Et1")->enabledNonce(), 2u);
  EXPECT_EQ(copy()->mstiPortStatus("Et1")->fdbFlush(), 0u);
}

TEST_P(RootPort, AnUnpublishedTargetIsNullOnceAndFollowsWhenItCan) {
  msti->rootPortIs(port);
  follow();
  // In the first pass the target becomes known because its instance is published. In the second
  // the instance stays unpublished, and the port loses its parent and is announced by itself.
  for (bool const isPublished : {true, false}) {
    auto const aside = make<MstiStatus>(isPublished ? "later" : "never", InstanceId(2));
    msti->rootPortIs(aside->mstiPortStatusIs("Et2", 1));
    EXPECT_EQ(rootPortsSaid(), Ids{0});
    // The two counters lie on either side of rootPort in attribute order, 261 and 269 around 267.
    // Each pass of the writer therefore goes by the waiting reference, and must not send its null
    // again.
    for (int pass = 0; pass < 3; ++pass) {
      msti->tcnCountInc(1);
      msti->mcheckCountIs(msti->tcnCount());
      EXPECT_EQ(rootPortsSaid(), Ids{});
    }
    EXPECT_EQ(copy()->mcheckCount(), msti->mcheckCount());
    if (isPublished) {
      published->entityIs(aside);
    } else {
      aside->mstiPortStatusDel("Et2");
    }
    // The null was delivered by the first rootPortsSaid() of this pass. Et2 follows without
    // another call of rootPortIs.
    EXPECT_EQ(heard(), "null Et2 ");
    expectInStep();
  }
}

TEST_P(RootPort, AnUnpublishedTargetClearsTheOneOfAnEarlierConnection) {
  msti->rootPortIs(port);
  follow();
  cut();
  auto const aside = make<MstiStatus>("aside", InstanceId(2));
  // The replica still holds Et1 from the connection that was cut. A reference that merely waited
  // would leave it there, so the null has to be sent first.
  msti->rootPortIs(aside->mstiPortStatusIs("Et2", 1));
  connect();
  EXPECT_EQ(rootPortsSaid(), Ids{0});
  EXPECT_EQ(heard(), "null ");
  // Without its parent the port no longer depends on the unpublished instance, and the waiting
  // reference can go out.
  aside->mstiPortStatusDelAll();
  EXPECT_EQ(heard(), "Et2 ");
}

TEST_P(RootPort, ATargetThatThePeerHasLostIsSentAgain) {
  auto const other = make<MstiStatus>("other", InstanceId(2));
  auto const target = other->mstiPortStatusIs("Et2", 1);
  published->entityIs(other);
  follow();
  std::uint64_t const lost = id(*target);
  // Removed on the replica's side, while the publisher still has the entity and its old id.
  replicas->entityDel("other");
  msti->rootPortIs(target);  // under an id whose end is on its way
  EXPECT_EQ(heard(), "Et2 ");
  // A new id shows that the target was announced afresh, and not just named again under the id
  // that the replica had dropped.
  EXPECT_NE(id(*target), lost);
  EXPECT_EQ(copy()->rootPort(), replicaOf<MstiStatus>("other")->mstiPortStatus("Et2"));
}

TEST_P(RootPort, AReconnectionWithNothingChangedIsNotHeard) {
  auto const other = status->mstiStatusIs("Mst2", InstanceId(2));
  other->rootPortIs(port);
  // One target is the instance's own port, the other a port of Mst2, which may reach the replica
  // after the reference to it.
  for (auto const& target : {port, other->mstiPortStatusIs("Et2", 1)}) {
    msti->rootPortIs(target);
    follow();
    auto const ofOther = Mox::watch<RootPorts>(copy("Mst2"));
    connect();
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(ofOther->take(), "");
    // Silence proves something just when the watcher is still attached to the live copy, and not
    // to one that the new connection replaced.
    EXPECT_EQ(watcher->notifier(), copy().get());
  }
}

TEST_P(RootPort, AReplicaWritesItToo) {
  follow();
  // The replica makes the port and refers to it in one step, so the publisher has to receive both
  // the member and the reference.
  copy()->rootPortIs(copy()->mstiPortStatusIs("Et2", 1));
  sync();
  ASSERT_TRUE(msti->rootPort());
  EXPECT_EQ(msti->rootPort(), msti->mstiPortStatus("Et2"));
  copy()->rootPortIs(nullptr);
  sync();
  EXPECT_FALSE(msti->rootPort());
}

TEST_F(StatusLog, AWaitingRootPortSurvivesTheNullOfTheFirstState) {
  connect({.room = 1}, {});
  auto const copyIsThere = [&] { return replicaOf<StpiStatus>("Mst") && copy(); };
  // Carries one direction only and stops as soon as the instance appears on the replica. With room
  // for one record, the instance's null root port, number 267, is still to come.
  for (int round = 0; round < 100 && !copyIsThere(); ++round) deliver(*publisher, *replica);
  ASSERT_TRUE(copyIsThere());
  auto const aside = make<MstiStatus>("aside", InstanceId(2));
  auto const target = aside->mstiPortStatusIs("Et2", 1);
  // The publisher can't be told of this port yet. The null that is on its way must not overwrite
  // the replica's own newer setting.
  copy()->rootPortIs(target);
  sync();
  EXPECT_EQ(copy()->rootPort(), target);
  // Frees the port from its unpublished parent, after which the waiting reference reaches the
  // publisher.
  aside->mstiPortStatusDel("Et2");
  sync();
  ASSERT_TRUE(msti->rootPort());
  EXPECT_EQ(msti->rootPort()->name(), "Et2");
}

TEST_F(StatusLog, ARootPortSetsTheModeOfTheChannelEntry) {
  using Entry = Mox::StreamAdapter::ChannelEntry;
  auto const entry = make<Entry>();
  connect({}, {.channelEntry = entry});
  sync();
  // Setting the port and then clearing it must both count as a change. The mode is put back before
  // each, so one can't hide the other.
  for (auto const& target : {port, Ptr<MstiPortStatus>()}) {
    entry->modeIs(Entry::untouched);
    msti->rootPortIs(target);
    sync();
    EXPECT_EQ(entry->mode(), Entry::changed);
  }
}

TEST_F(StatusLog, AHandedInReferenceOrTextSetsTheModeOfTheChannelEntry) {
  using Entry = Mox::StreamAdapter::ChannelEntry;
  auto const entry = make<Entry>();
  connect({.channelEntry = entry}, {});
  sync();
  struct {
    int attribute;
    test::Bytes payload;
    Entry::Mode mode;
  } const cases[] = {
      {267, test::Bytes(8), Entry::changed},
      {263, {3, 0, 0, 0, 1, 'e'}, Entry::changed},
      {262, {1}, Entry::untouched},
      {270, {0, 0, 0, 1, 'e', 0, 0, 0, 7}, Entry::untouched},
  };
  // Hands each payload straight to the instance's handler, with no records around it. The
  // reference (267) and the text (263) set the mode; the flag (262) and the announcement of a
  // member (270) leave it alone.
  for (auto const& [attribute, payload, mode] : cases) {
    entry->modeIs(Entry::untouched);
    Mox::NboAttrLog::In in(payload);
    msti->moxNboAttrLogSa(publisher->out())
        ->handleAttrDeserialization(attribute, {}, static_cast<std::uint32_t>(payload.size()), &in);
    EXPECT_EQ(entry->mode(), mode) << attribute;
  }
}

TEST_F(StatusLog, AnAnnouncementClearsTheMembersMarkForDeletion) {
  connect();
  sync();
  auto const member = copy()->mstiPortStatus("Et1");
  member->moxMarkedForDeletionIs(true);
  // An ordinary attribute change is sent first to show that it leaves the mark. Just the
  // announcements below clear it.
  port->fdbFlushInc(1);
  sync();
  EXPECT_TRUE(member->moxMarkedForDeletion());
  msti->mstiPortStatusNotify("Et1");  // under the id that it has
  sync();
  EXPECT_FALSE(member->moxMarkedForDeletion());
  member->moxMarkedForDeletionIs(true);
  connect();  // under a new one
  sync();
  EXPECT_FALSE(member->moxMarkedForDeletion());
}

TEST_F(StatusLog, TheFirstStateGoesOutInTheOrderOfTheAttributes) {
  auto const stpiPort = status->stpiPortStatusIs("Et1", 5.0);
  // Gives the collection one entry, so that number 259 appears in the order expected below.
  stpiPort->helloWhenRequestIs(InstanceId(1), true);
  auto const from = [](int first, int last) {
    std::string numbers;
    for (int number = first; number <= last; ++number) numbers += std::to_string(number) + " ";
    return numbers;
  };
  for (std::size_t const room : {1 << 16, 1}) {
    connect({.room = room});
    // Records of different entities are mixed on the log. Sorting them by entity id leaves the
    // order within each entity, with markers shown as bars.
    std::map<std::uint64_t, std::string> order;
    for (Record const& record : said()) {
      bool const isMarker = record.attribute == Mox::NboAttrLog::markerId;
      order[record.entity] += isMarker ? "| " : from(record.attribute, record.attribute);
    }
    EXPECT_EQ(order[id(*status)], "6 258 259 260 | 261 | | 262 | 135 ");
    // Number 258 is absent here and in the next two lines: in these types it is the value given at
    // creation. In StpiStatus it is a plain attribute and is listed.
    EXPECT_EQ(order[id(*stpiPort)], "6 | 259 | " + from(260, 280));
    EXPECT_EQ(order[id(*msti)], "6 " + from(259, 269) + "| 270 | 271 ");
    // The gap between 283 and 285 is tcProp, which is not sent.
    EXPECT_EQ(order[id(*port)], "6 " + from(259, 283) + from(285, 298));
  }
}

TEST_F(StatusLog, TcPropReachesReactorsAndNeverTheReplica) {
  struct Counter : MstiPortStatus::Notifiee {
    void onTcProp() override { ++heard; }
    int heard = 0;
  };
  auto const counter = Mox::watch<Counter>(port);
  port->tcPropIs(true);
  connect();
  // No other type here has an attribute 284, so the check needs no entity id.
  for (Record const& record : said()) EXPECT_NE(record.attribute, 284);
  port->tcPropIs(false);
  bool const yes = true;
  // Writes true through reflection, the third change after true and false through the setter.
  // Hence the count of 3 below, and tcProp ends as true on the publisher while the replica keeps
  // its false.
  Mox::MoxType::genericIf(port.get(), false)
      ->attributeOp({284, Mox::GenericIf::AttributeOp::write}, nullptr,
                    Mox::Builtin<bool>::_fwkType()->genericIf(&yes, false));
  EXPECT_TRUE(port->tcProp());
  EXPECT_EQ(counter->heard, 3);
  EXPECT_TRUE(said().empty());
  EXPECT_FALSE(copy()->mstiPortStatus("Et1")->tcProp());
}

TEST_F(StatusLog, CarriesFalseUnderKeyZeroAndALongPortName) {
  connect({.room = 1});
  auto const stpiPort = status->stpiPortStatusIs("Et1", 5.0);
  sync();
  // Zero and false are both default values, so a writer that left defaults out would lose this
  // entry.
  stpiPort->helloWhenRequestIs(InstanceId(0), false);
  // At 100000 characters the name is far larger than the room and than a 16-bit length could tell.
  msti->lastTopologyChangePortIs(std::string(100000, 'e').c_str());
  sync();
  EXPECT_TRUE(
      replicaOf<StpiStatus>("Mst")->stpiPortStatus("Et1")->helloWhenRequest()[InstanceId(0)]);
  EXPECT_EQ(copy()->lastTopologyChangePort(), msti->lastTopologyChangePort());
}

TEST_F(StatusLog, APortWhoseCreationTimeIsNoNumberIsMadeAnewByEachConnection) {
  // NAN does not equal itself, so a new connection can't match this port with the one that the
  // replica has and makes another. The creation time 5.0 of Et2 compares equal, and that port is
  // kept.
  status->stpiPortStatusIs("Et1", NAN)->bpduCountIs(3);
  status->stpiPortStatusIs("Et2", 5.0);
  connect();
  sync();
  auto const stpi = replicaOf<StpiStatus>("Mst");
  auto const first = stpi->stpiPortStatus("Et1"), second = stpi->stpiPortStatus("Et2");
  connect();
  sync();
  EXPECT_NE(stpi->stpiPortStatus("Et1"), first);
  EXPECT_EQ(stpi->stpiPortStatus("Et2"), second);
  expectInStep();
}

}  // namespace
