// The records of what the agent publishes, byte for byte, and what callers may ask of its adapters.

#include "Stp/StpProtoStatus.h"
#include "Stp/StpStatus.h"
#include "tests/Outcome.h"
#include "tests/Records.h"

namespace {

using Bridging::VlanId;
using Movra::IntfId;
using Mox::NboAttrLog::In;
using Stp::InstanceId;
using namespace test;

// 1.5 as a big-endian IEEE 754 double: sign 0, exponent 0x3ff for a factor of 1, and the top
// fraction bit for the half.
Bytes const oneAndAHalf = number(0x3ff8000000000000, 8);

class StatusRecords : public LogTest {
 protected:
  // The members below are initialized before this body runs, so the whole tree stands when it is
  // published. The sync takes the first state out of the way, and `said` then returns what a test
  // itself has caused.
  StatusRecords() {
    published->entityIs(status);
    connect();
    sync();
  }

  Ptr<Mox::StreamAdapter> adapter(Mox::Entity const& entity) const {
    return entity.moxNboAttrLogSa(publisher->out());
  }
  Ptr<Stp::Status> copy() const { return replicaOf<Stp::Status>("bridge"); }
  /// What the publisher has written, after the replica has read it.
  Bytes said() {
    Bytes const bytes = carry(*publisher, *replica);
    sync();
    return bytes;
  }
  /// A record of a bool or a plain number, whose header tells its length.
  Bytes plain(Mox::Entity const& entity, unsigned attribute, Bytes const& payload) const {
    // The length leaves out its own four bytes: 8 for the entity, 4 for the attribute, 1, 4 for
    // the payload's length and 5 make 22. A payload of 4 bytes thus announces 26 and takes 30.
    return number(22 + payload.size(), 4) + number(id(entity), 8) + number(attribute, 4) +
           Bytes{0} + number(payload.size(), 4) + number(0, 5) + payload;
  }
  // The attribute is signed because a removal is written under the negated number, such as -259
  // for 259.
  Bytes typed(Mox::Entity const& entity, int attribute, Bytes const& payload) const {
    return record(id(entity), attribute, payload);
  }

  // Each of these is made by the one before it, so their order of declaration is also the order in
  // which they must be built.
  Ptr<Stp::Status> const status = Stp::statusFactory("bridge");
  Ptr<Stp::StpiStatus> const stpi = status->stpiStatusIs("Mst");
  Ptr<Stp::StpiPortStatus> const stpiPort = stpi->stpiPortStatusIs("Et1", 0);
  Ptr<Stp::MstiStatus> const msti = stpi->mstiStatusIs("Mst1", InstanceId(1));
  Ptr<Stp::MstiPortStatus> const mstiPort = msti->mstiPortStatusIs("Et1", 0);
};

TEST_F(StatusRecords, OnlyPlainNumbersTellTheirLength) {
  auto const counters = Stp::portCounterDirFactory("counters");
  auto const protocol = Stp::protoStatusFactory("protocol");
  published->entityIs(counters);
  published->entityIs(protocol);
  // The announcements of the two new directories go out here, or they would stand before the
  // records expected below.
  sync();
  Stp::PortCounters bpdus;
  bpdus.timestampIs(1.5);
  Stp::MstiCounters ports;
  ports.forwardingPortCountIs(4);

  mstiPort->fdbFlushIs(7);
  mstiPort->syncIs(true);
  stpiPort->mcheckVerIs(2);
  EXPECT_EQ(said(), plain(*mstiPort, 261, number(7, 4)) + plain(*mstiPort, 272, {1}) +
                        plain(*stpiPort, 273, number(2, 2)));

  mstiPort->roleIs(Stp::MstiPortStatus::Role::backup);
  protocol->runModeIs(Stp::ProtoStatus::RunMode::runModePvst);
  stpi->cistPathCostIs(Stp::PathCost(9));
  status->lastRestartIs(1.5);
  msti->countersIs(ports);
  msti->rootPortIs(mstiPort);
  // Enumerations and the wrapped path cost take four bytes, a time is a double, and a pointer to
  // an entity travels as that entity's 8-byte id.
  EXPECT_EQ(said(), typed(*mstiPort, 270, number(4, 4)) + typed(*protocol, 258, number(2, 4)) +
                        typed(*stpi, 259, number(9, 4)) + typed(*status, 264, oneAndAHalf) +
                        typed(*msti, 268, number(4, 8)) +
                        typed(*msti, 267, number(id(*mstiPort), 8)));

  stpiPort->helloWhenRequestIs(InstanceId(7), true);
  stpiPort->helloWhenRequestDel(InstanceId(7));
  status->vlanMembershipDesiredIs(IntfId("Po 1"), false);
  counters->portCountersIs("Et1", bpdus);
  counters->portCountersDel("Et1");
  // An entry is written as its key and then its value, a removal as its key alone. Setting and
  // removing the same key before the log is read still yields both records. The 16 zero bytes are
  // the counters left unset before the timestamp.
  EXPECT_EQ(said(), typed(*stpiPort, 259, number(7, 2) + Bytes{1}) +
                        typed(*stpiPort, -259, number(7, 2)) +
                        typed(*status, 274, text("Po 1") + Bytes{0}) +
                        typed(*counters, 258, text("Et1") + Bytes(16) + oneAndAHalf) +
                        typed(*counters, -258, text("Et1")));
}

TEST_F(StatusRecords, AnAnnouncementCarriesWhatTheMemberIsMadeFrom) {
  auto const madeFrom = [](Mox::MoxType const* type, Bytes const& arguments) {
    In in(arguments);
    return type->newEntity(&in, 0, 0, nullptr);
  };
  auto const expectAnnounced = [&](Ptr<Mox::Entity> const& member, int attribute,
                                   Bytes const& arguments) {
    SCOPED_TRACE(member->fullName());
    // Records of the member's own state may follow, so only the first one is the announcement. It
    // is addressed to the parent, and the member's new id ends its payload.
    Record const first = recordsOf(said()).at(0);
    EXPECT_EQ(first.entity, id(*member->parent()));
    EXPECT_EQ(first.attribute, attribute);
    EXPECT_EQ(first.word, 151u);
    EXPECT_EQ(first.payload, arguments + number(id(*member), 8));
    // The type object makes its like from the same bytes.
    Ptr<Mox::Entity> const made = madeFrom(member->fwkType(), arguments);
    auto const everywhere = [](Mox::Entity const&) { return true; };
    EXPECT_EQ(test::describe(*made, everywhere), test::describe(*member, everywhere));
  };
  expectAnnounced(stpi->stpiPortStatusIs("Et2", 1.5), 261, text("Et2") + oneAndAHalf);
  expectAnnounced(stpi->mstiStatusIs("Top", InstanceId(4095)), 262, text("Top") + number(4095, 2));
  // UINT32_MAX fills its four bytes with 255, which shows that the full range passes. The instance
  // id above takes two bytes, and 4095 is the highest that is accepted: 4096 throws below.
  expectAnnounced(msti->mstiPortStatusIs("Et2", UINT32_MAX), 270, text("Et2") + Bytes(4, 255));
  expectAnnounced(status->stableCounterSyncerIs("syncer"), 266, text("syncer"));
  expectAnnounced(status->backupIntfStatusIs("Et1", "Et2"), 269, text("Et1") + text("Et2"));

  EXPECT_THROW(madeFrom(msti->fwkType(), text("Top") + number(4096, 2)), Mox::RangeException);
  // Without its collection, a membership needs a name as well.
  Ptr<Stp::VlanMembership> const membership(
      madeFrom(Stp::VlanMembership::_fwkType(), text("uplink") + text("Po 1")));
  EXPECT_EQ(membership->name(), "uplink");
  EXPECT_EQ(membership->intfId(), IntfId("Po 1"));
}

TEST_F(StatusRecords, RecordsOfAMembershipCarryItsIdAndNoName) {
  IntfId const port("Po 1");
  auto const member = status->vlanMembershipIs(port);
  // `written` takes the bytes without passing them on, so they are handed to the replica by hand
  // after the check.
  Bytes const announcement = written(*publisher);
  EXPECT_EQ(recordsOf(announcement).at(0).attribute, 275);
  EXPECT_EQ(recordsOf(announcement).at(0).payload, text("Po 1") + number(id(*member), 8));
  replica->receivedIs(announcement);
  sync();
  // The announcement held just the id and the entity number, so the replica has derived this
  // quoted name from the id.
  EXPECT_EQ(copy()->vlanMembership(port)->name(), "'Po 1'");

  // Flag 1 and length 0, which `record` writes: a VLAN id is no plain number.
  member->vidsIs(VlanId(30), false);
  member->vidsDel(VlanId(30));
  EXPECT_EQ(written(*publisher), record(id(*member), 259, number(30, 2) + Bytes{0}) +
                                     record(id(*member), -259, number(30, 2)));
  status->vlanMembershipDel(port);
  EXPECT_EQ(written(*publisher), record(id(*status), -275, text("Po 1")));
}

TEST_F(StatusRecords, AHandedInRecordIsAnsweredWithThePresentState) {
  msti->rootPortIs(mstiPort);
  auto const membership = status->vlanMembershipIs(IntfId("Et1"));
  membership->vidsIs(VlanId(30), true);
  sync();
  std::string const before = describe(*published);
  // Gives a record's payload straight to the publisher's adapter and returns what the publisher
  // writes in answer. The published state must win each time.
  auto const handIn = [&](Mox::Entity const& entity, int attribute, Bytes const& payload) {
    In in(payload);
    adapter(entity)->handleAttrDeserialization(attribute, {},
                                               static_cast<std::uint32_t>(payload.size()), &in);
    return said();
  };
  // A null pointer is proposed for the root port, and the answer repeats the id of the present
  // one.
  EXPECT_EQ(handIn(*msti, 267, number(0, 8)), typed(*msti, 267, number(id(*mstiPort), 8)));
  EXPECT_EQ(handIn(*status, 260, Bytes{3} + text("other")),
            typed(*status, 260, Bytes{3} + text("")));
  // No membership "Po 1" exists here, so its announcement is answered with a removal. The next
  // case is the reverse: removing the existing "Et1" brings its announcement again.
  EXPECT_EQ(handIn(*status, 275, text("Po 1") + number(4003, 8)),
            typed(*status, -275, text("Po 1")));
  EXPECT_EQ(recordsOf(handIn(*status, -275, text("Et1"))).at(0).payload,
            text("Et1") + number(id(*membership), 8));
  EXPECT_EQ(handIn(*membership, -259, number(30, 2)),
            typed(*membership, 259, number(30, 2) + Bytes{1}));
  EXPECT_THROW(handIn(*membership, 259, number(0, 2) + Bytes{1}), Mox::RangeException);
  // The id belongs to a known entity of another type than a root port, so it is found and then
  // refused. "taken" would be returned only if nothing were thrown.
  Bytes const noPort = number(fromPeer(id(*stpi)), 8);
  EXPECT_EQ(outcome([&] { return handIn(*msti, 267, noPort), "taken"; }),
            "Mox::AttrLogEntityException: Entity is the wrong type");

  // What no log carries has no answer.
  adapter(*mstiPort)->doNotification(284, nullptr);
  adapter(*status)->doNotification(268, nullptr);
  EXPECT_EQ(said(), Bytes());
  EXPECT_EQ(describe(*published), before);
}

TEST_F(StatusRecords, AMembershipIsAttachedUnderItsId) {
  IntfId const port("Po 1");  // its name is another text
  auto const member = status->newVlanMembership(port);
  member->vidsIs(VlanId(30), true);
  // The new membership is not yet in its collection, so its change reaches no log. Attaching it
  // below sends the VLAN along with its first state.
  EXPECT_EQ(said(), Bytes());
  status->fwkType()->childAttrLogIs(status->fwkType()->attr("vlanMembership"), member,
                                    publisher->out());
  sync();
  auto const first = copy()->vlanMembership(port);
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(first->vids(VlanId(30)));

  // Without an adapter the removal of VLAN 30 goes unheard and the replica keeps it. The new
  // adapter then brings the present state, which must correct the same replica entity and not
  // replace it.
  member->moxNboAttrLogSaDel(publisher->out());
  member->vidsDel(VlanId(30));
  sync();
  EXPECT_TRUE(first->vids(VlanId(30)));
  member->moxNboAttrLogSaIs(0, 1, publisher->out(), nullptr);
  sync();
  EXPECT_EQ(copy()->vlanMembership(port), first);
  expectInStep();
}

TEST_F(StatusRecords, AMembershipThatCameBeforeItsOwnerJoinsIt) {
  auto const other = Stp::statusFactory("other");
  IntfId const port("Po 1");
  auto const member = other->vlanMembershipIs(port);
  // The member gets an adapter while its owner is still unpublished. When the owner follows, the
  // member must keep its id, and the replica must refuse no record.
  member->moxNboAttrLogSaIs(0, 1, publisher->out(), nullptr);
  sync();
  std::uint64_t const alone = id(*member);
  published->entityIs(other);
  member->vidsIs(VlanId(30), true);
  sync();
  EXPECT_EQ(id(*member), alone);
  EXPECT_EQ(replica->counters().refused, 0u);
  expectInStep();
}

TEST_F(StatusRecords, ASyncModeSweepsEveryCollectionOfTheBridgeStatus) {
  for (char const* const name : {"kept", "stale"}) {
    status->stableCounterSyncerIs(name);
    status->backupIntfStatusIs(name, "Et2");
    status->vlanMembershipDesiredIs(IntfId(name), false);
    status->vlanMembershipIs(IntfId(name));
  }
  sync();
  Mox::Name const name("kept");
  IntfId const port("kept");
  // The key is passed as an untyped pointer, so its type must be that of the collection: a name
  // for 266 and 269, an interface id for 274 and 275.
  for (int const attribute : {266, 269}) adapter(*status)->doNotification(attribute, &name);
  for (int const attribute : {274, 275}) adapter(*status)->doNotification(attribute, &port);
  // The records of "kept" are enclosed by two records of attribute 135. Entries that are not named
  // between them are dropped by the replica, which the removals below repeat on the publisher's
  // side for comparison.
  replica->receivedIs(typed(*status, 135, number(2, 4)) + written(*publisher) +
                      typed(*status, 135, number(1, 4)));
  status->stpiStatusDelAll();
  status->stableCounterSyncerDel("stale");
  status->backupIntfStatusDel("stale");
  status->vlanMembershipDesiredDel(IntfId("stale"));
  status->vlanMembershipDel(IntfId("stale"));
  expectInStep();  // before the replica has read any of these removals
}

}  // namespace
