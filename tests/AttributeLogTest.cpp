// The attribute log between two sound ends: what is written when, what is owed, and what reactors
// may do meanwhile.

#include <functional>
#include <set>

#include "tests/LogFixture.h"
#include "tests/Traced.h"
#include "tests/models/Measuring.h"

namespace {

using test::Bytes;
using test::Connection;
using test::LogTest;
using test::make;
using test::Ptr;
using test::Record;
using test::recordsOf;

using Adapter = Mox::NboAttrLog::StreamAdapter;
using PortMode = Stp::PortModeConfig::PortMode;

/// A log with so little room that one record fills it.
Connection::Options const narrow = {.room = 1};

/// Runs its action whenever it hears of the hello time.
struct Teller : Stp::PortConfig::Notifiee {
  void onPortHelloTime() override { action(*this); }
  // It must be set before the first hello time arrives, since calling an empty std::function
  // throws std::bad_function_call. The reactor passes itself along so that a lambda can reach the
  // entity through notifier().
  std::function<void(Teller&)> action;
};

class AttributeLog : public LogTest {
 protected:
  // The three roots stand in the directory before a test connects, so they reach the replica as
  // existing state. The members below are initialized before this body runs, which is why it can
  // use them.
  AttributeLog() {
    published->entityIs(port);
    published->entityIs(instance);
    published->entityIs(modes);
  }
  /// The records that a change puts on the log.
  std::vector<Record> after(std::function<void()> const& change) {
    // Whatever earlier steps still owe goes out first; otherwise their records would be counted as
    // this change's.
    sync();
    change();
    // The bytes are taken from the publisher and not handed to the replica, so the replica misses
    // this change. A test that uses this cannot compare the two ends afterwards.
    return recordsOf(written(*publisher));
  }

  // These pointers keep the entities in existence when a test takes them out of the directory, as
  // it does with modes during a cut.
  Ptr<Stp::PortConfig> const port = make<Stp::PortConfig>("Et1");
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::PortModeConfig> const modes = Stp::portModeConfigFactory("modes");
};

TEST_F(AttributeLog, WritesAChangeAsOneShortRecord) {
  connect();
  sync();
  port->portHelloTimeIs(5);
  Bytes const bytes = written(*publisher);
  // 30 bytes are the 4 of the length field and the 26 that it counts; the length does not include
  // itself.
  ASSERT_EQ(bytes.size(), 30u);
  // length, entity id, attribute 390, plain value of 4 bytes, 5
  EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 4), (Bytes{0, 0, 0, 26}));
  // Bytes 4 to 11 are the entity id, which the test leaves open. From byte 12 on there are 18
  // more, and the first four of them, 0x0186, are 1 * 256 + 134 = 390.
  EXPECT_EQ(Bytes(bytes.begin() + 12, bytes.end()),
            (Bytes{0, 0, 1, 0x86, 0, 0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 5}));
}

TEST_F(AttributeLog, CarriesEveryKindOfAttribute) {
  connect();
  auto const addr = [&] { port->addrIs(Movra::EthAddr({1, 2, 3, 4, 5, 6})); };
  auto const key = [&] { modes->portModeIs("k", PortMode::forceForwarding); };
  auto const removal = [&] { modes->portModeDel("k"); };
  // This attribute belongs to one end alone: changing it must put no record on the log.
  auto const local = [&] {
    port->defaultAdminPointToPointIs(Stp::PortConfig::AdminPointToPointMacType::forceTrue);
  };
  EXPECT_EQ(after(addr).at(0).payload, (Bytes{1, 2, 3, 4, 5, 6}));
  std::vector<Record> const set = after(key);
  EXPECT_EQ(set.at(0).attribute, 258);
  // A keyed entry is the key's length in four bytes, the key, then the value in four bytes: 4 + 1
  // + 4 = 9 here.
  EXPECT_EQ(set.at(0).payload, (Bytes{0, 0, 0, 1, 'k', 0, 0, 0, 1}));
  std::vector<Record> const removed = after(removal);
  // A removal carries the negated attribute id and the key without a value.
  EXPECT_EQ(removed.at(0).attribute, -258);
  EXPECT_EQ(removed.at(0).payload, (Bytes{0, 0, 0, 1, 'k'}));
  EXPECT_TRUE(after(local).empty());
}

TEST_F(AttributeLog, AReceivedEntryLosesItsMarkForDeletion) {
  // One entry holds a plain value and the other a reference, since both kinds have a mark to lose.
  auto const settings = instance->stpiPortConfigIs("Et1");
  modes->portModeIs("k", PortMode::normal);
  settings->mstiPortConfigIs(Stp::InstanceId(1), make<Stp::MstiPortConfig>("Et1"));
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1");
  auto const value = replicaOf<Stp::PortModeConfig>("modes")->moxPortMode("k");
  auto const reference = copy->moxMstiPortConfig(Stp::InstanceId(1));
  // The marks are set on the replica's entries alone; the publisher's stay as they were.
  value->moxMarkedForDeletionIs(true);
  reference->moxMarkedForDeletionIs(true);
  // Notifying without a new value makes the publisher send the entry again. Its arrival must clear
  // the mark although the value is the one the replica already has.
  modes->portModeNotify("k");
  settings->mstiPortConfigNotify(Stp::InstanceId(1));
  sync();
  EXPECT_FALSE(value->moxMarkedForDeletion() || reference->moxMarkedForDeletion());
}

TEST_F(AttributeLog, OwesChangesWithoutRoomAndWritesTheLatestValueOnce) {
  connect(narrow);
  sync();
  port->portHelloTimeIs(3);  // fills the log
  // None of these finds room. The log remembers that the attribute is owed, not the values, so 4
  // and 5 are lost and 6 is read when there is room again.
  for (std::uint32_t hello : {4, 5, 6}) port->portHelloTimeIs(hello);
  for (int i = 0; i < 3; ++i) {
    // The entry is set to forceForwarding, normal and forceForwarding again, and then removed, all
    // while the log is full.
    modes->portModeIs("k", i % 2 ? PortMode::normal : PortMode::forceForwarding);
  }
  modes->portModeDel("k");

  std::vector<std::pair<Mox::AttributeId, unsigned char>> log;
  // Taking the bytes makes room for what is owed, so one call is not enough: the loop runs until a
  // call yields nothing.
  for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
    for (Record const& record : recordsOf(bytes)) {
      // The last payload byte tells the records apart: it is the low byte of the hello time, or
      // the final character of a removed key.
      log.emplace_back(record.attribute, record.payload.back());
    }
  }
  // The 3 was on the log before it filled up. Three later hello times shrink to the 6, and three
  // settings of the key with its removal shrink to that removal.
  EXPECT_EQ(log, (std::vector<std::pair<Mox::AttributeId, unsigned char>>{
                     {390, 3}, {390, 6}, {-258, 'k'}}));
}

TEST_F(AttributeLog, FramesACollectionOnceHoweverOftenItsWalkStops) {
  for (char const* key : {"a", "b", "c", "d"}) modes->portModeIs(key, PortMode::normal);
  // With room for one record the walk over the four keys has to stop and resume several times.
  connect(narrow);
  std::vector<int> markers;
  int members = 0;
  for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
    replica->receivedIs(bytes);
    for (Record const& record : recordsOf(bytes)) {
      bool const isMarker = record.attribute == Mox::NboAttrLog::markerId;
      // A marker's payload has the collection's attribute id in bytes 2 and 3, and 258 is 0x0102,
      // so the low byte is 2.
      if (isMarker && record.entity != 1 && record.payload[3] == 2) {  // of attribute 258
        markers.push_back(record.payload[4]);
      }
      // Four bytes of key length, one character and four bytes of value make 9. A key that the
      // resumed walk sent twice would raise the count above 4.
      members += record.attribute == 258 && record.payload.size() == 9;  // key and value
    }
  }
  // modes' collection and the instance's first one: each opens once and closes once.
  std::sort(markers.begin(), markers.end());
  // A 0 opens and a 2 closes. They are sorted because the order in which the two collections take
  // turns does not matter here.
  EXPECT_EQ(markers, (std::vector<int>{0, 0, 2, 2}));
  EXPECT_EQ(members, 4);
  expectInStep();
}

TEST_F(AttributeLog, LetsAReferenceWaitForItsTarget) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  auto const target = msti->mstiPortConfigIs("Et1");
  auto const settings = instance->stpiPortConfigIs("Et1");
  // The reference sits in one branch of the instance and its target in another, so on a narrow log
  // the reference can come up before its target has been announced.
  settings->mstiPortConfigIs(Stp::InstanceId(1), target);
  connect(narrow);
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  // The pointers are compared, not the contents: the replica's reference must lead to the very
  // member that its owner holds, not to a second copy.
  EXPECT_EQ(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)),
            copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));

  // One that no collection holds is announced by itself, and stays in step.
  auto const alone = make<Stp::MstiPortConfig>("alone");
  settings->mstiPortConfigIs(Stp::InstanceId(2), alone);
  sync();
  // The change comes after the announcement, so it arrives only if the entity was put on the log
  // in its own right and not just copied once.
  alone->enabledNonceIs(7);
  sync();
  EXPECT_EQ(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(2))->enabledNonce(), 7u);

  // One that is on no log is as good as none, until it is published.
  auto const hidden = make<Stp::StpiConfig>("hidden");
  auto const later = hidden->mstiConfigIs("Mst2", Stp::InstanceId(2))->mstiPortConfigIs("Et1");
  settings->mstiPortConfigIs(Stp::InstanceId(1), later);
  sync();
  // The publisher's own reference is set, but the replica has nothing it could point to and reads
  // null.
  EXPECT_FALSE(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)));
  // Publishing the owner brings the target onto the log. The reference that was held back has to
  // follow without being set again.
  published->entityIs(hidden);
  sync();
  EXPECT_TRUE(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)));
  expectInStep();
}

// A reference holds up the closing marker of its own collection and of no other, and no longer than
// its target is going to be announced.
TEST_F(AttributeLog, ClosesACollectionWhenItsReferencesAreSettled) {
  auto const settings = instance->stpiPortConfigIs("Et1");
  // Forty members make the walk over collection 259 long enough to be caught in the middle.
  for (unsigned short i = 1; i <= 40; ++i) {
    instance->mstiConfigIs(Mox::format("Mst%d", i), Stp::InstanceId(i));
  }
  Ptr<Stp::MstiConfig> last;
  // The target goes under the member that the iterator yields last, whatever its name, so that the
  // walk announces the target's owner as late as possible.
  for (Stp::StpiConfig::MstiConfigCollection::Iterator at(instance->mstiConfig()); at;
       at.advance()) {
    last = at.ptr();
  }
  settings->mstiPortConfigIs(Stp::InstanceId(1), last->mstiPortConfigIs("Et1"));
  // The first pass lets the target arrive. The second starts over on a new connection and deletes
  // the target's owner while the reference is still waiting.
  for (bool isPublished : {true, false}) {
    connect(narrow);
    std::vector<std::string> markers;
    int sinceOpen = 0;
    for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
      replica->receivedIs(bytes);
      for (Record const& record : recordsOf(bytes)) {
        if (record.attribute != Mox::NboAttrLog::markerId) continue;
        // The id is put together from two bytes: 0x01 and 0x87 give 256 + 135 = 391, the
        // collection of references, and 0x01 and 0x03 give 259, that of the mstiConfig members.
        int const collection = record.payload[2] << 8 | record.payload[3];
        if (collection != 391 && collection != 259) continue;
        markers.push_back((record.payload[4] ? "close " : "open ") + std::to_string(collection));
      }
      // Batches are counted from the one with the first of these markers, and the thirtieth is the
      // moment to step in. With forty members to announce, one record at a time, the walk is not
      // through by then.
      if (markers.empty() || ++sinceOpen != 30) continue;
      // By now the reference waits, and its target's owner is still to come.
      ASSERT_FALSE(publisher->streamDemuxer().adapter(*last));
      if (!isPublished) instance->mstiConfigDel(last->name());
    }
    // While the target is still to come, 391 stays open until 259 has closed. Once the target's
    // owner is deleted there is nothing to wait for, and 391 closes although the walk over 259
    // goes on.
    std::vector<std::string> const withTarget = {"open 391", "open 259", "close 259", "close 391"};
    std::vector<std::string> const withoutTarget = {"open 391", "open 259", "close 391",
                                                    "close 259"};
    EXPECT_EQ(markers, isPublished ? withTarget : withoutTarget);
    expectInStep();
  }
}

TEST_F(AttributeLog, KeepsARemovedMemberThatAReferenceHolds) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  auto const settings = instance->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(Stp::InstanceId(1), msti->mstiPortConfigIs("Et1"));
  connect();
  sync();
  Ptr<Stp::MstiPortConfig> const removed = msti->mstiPortConfigDel("Et1");
  // By now the entity is out of its owner's collection and reachable for the log through the
  // reference alone; the change must still be sent.
  removed->intPathCostIs(Stp::PathCost(77));
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  EXPECT_FALSE(copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  auto const target = copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1));
  ASSERT_TRUE(target);
  EXPECT_EQ(target->intPathCost().value(), 77u);
}

// A replica that only a reference held becomes a root. Its own reactor's error does not hide that.
TEST_F(AttributeLog, TellsOfARootThatWasHereBeforeWhateverItsReactorRaises) {
  struct Fails : Mox::Entity::NotifieeConst {
    void onParent() override { throw std::runtime_error("failed"); }
    // A bare throw passes on the exception being handled, so the reactor's error gets out to the
    // code that delivers the change.
    void onNotificationException(Mox::AttributeId) override { throw; }
  };
  struct Roots : Mox::Dir::Notifiee {
    void onEntity(Mox::Name name) override { heard += name; }
    Mox::String8 heard;
  };
  auto const settings = instance->stpiPortConfigIs("Et1");
  // No directory or collection holds this entity, so its replica exists through the reference
  // only.
  settings->mstiPortConfigIs(Stp::InstanceId(1), make<Stp::MstiPortConfig>("alone"));
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1");
  auto const fails = Mox::watch<Fails>(copy->mstiPortConfig(Stp::InstanceId(1)));
  auto const roots = Mox::watch<Roots>(replicas);
  test::Traced const trace;
  // The entity is on the log already, so this makes a root of a replica that exists. That gives it
  // a parent, at which the failing reactor throws.
  published->entityIs(settings->mstiPortConfig(Stp::InstanceId(1)));
  sync();
  // The names are appended to one string, so this also shows that the root was told of once and
  // not twice.
  EXPECT_EQ(roots->heard, "alone");
  expectInStep();
}

TEST_F(AttributeLog, MakesAMemberAnewForAnotherConstructorArgument) {
  instance->mstiConfigIs("Mst1", Stp::InstanceId(1))->enabledIs(true);
  connect();
  sync();
  // The removal and the new member both happen during the cut. The replica hears of neither and on
  // connecting finds its Mst1 with instance id 1 against the publisher's 4.
  cut();
  instance->mstiConfigDel("Mst1");
  instance->mstiConfigIs("Mst1", Stp::InstanceId(4));
  connect();
  sync();
  // The instance id is given when the member is made, so the old replica cannot be adjusted and
  // has to be replaced. Its enabled setting must not live on in the new one.
  EXPECT_EQ(replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1")->instanceId().value(), 4);
  expectInStep();
}

TEST_F(AttributeLog, FindsTheReplicasAgainAfterACut) {
  connect();
  sync();
  // Holding the pointer keeps the address from being used again, so the comparison below cannot
  // succeed by chance.
  Ptr<Stp::PortConfig> const copy = replicaOf<Stp::PortConfig>("Et1");
  cut();
  // The ends drift apart in three ways: a setting changed at both, one changed at the replica
  // alone, and a root removed. The publisher's state must win each time, though none of this was
  // ever on a log.
  port->portHelloTimeIs(9);
  copy->portHelloTimeIs(4);
  copy->restrictedRoleIs(true);
  published->entityDel("modes");
  connect();
  sync();
  EXPECT_EQ(replicaOf<Stp::PortConfig>("Et1"), copy);
  EXPECT_FALSE(replicas->entity("modes"));
  expectInStep();
}

TEST_F(AttributeLog, SendsWhatAReactorChangesButNoEcho) {
  connect();
  sync();
  auto const teller = Mox::watch<Teller>(replicas->entity("Et1"));
  // The reactor changes another attribute than the one it hears of, which tells a genuine change
  // from an echo.
  teller->action = [](Teller& self) { self.notifier()->restrictedTcnIs(true); };
  port->portHelloTimeIs(5);
  deliver(*publisher, *replica);
  std::vector<Mox::AttributeId> back;
  Bytes const bytes = written(*replica);
  for (Record const& record : recordsOf(bytes)) back.push_back(record.attribute);
  // Back come a receipt and 395, which the reactor changed. A 390 here would be the hello time
  // returned to the end that sent it.
  EXPECT_EQ(back, (std::vector<Mox::AttributeId>{Mox::NboAttrLog::receiptId, 395}));
  // The bytes were already taken from the replica to be examined, so they have to be passed on by
  // hand.
  publisher->receivedIs(bytes);
  EXPECT_TRUE(port->restrictedTcn());
  expectInStep();
}

TEST_F(AttributeLog, RefusesWhatAReadOnlyEndChanges) {
  connect({.flags = Adapter::readOnly});
  sync();
  {
    test::Traced const trace;
    replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(5);
    EXPECT_TRUE(written(*replica).empty());
    EXPECT_EQ(trace.str(),
              "portHelloTime of replicas/Et1 was not written: portHelloTime of a read-only replica "
              "cannot be changed\n");
  }

  // Now the refusal is at the other end: the replica does write its change, and the publisher
  // turns it down and names the peer in its trace.
  connect({.flags = Adapter::readOnlyRemote, .peerName = "cli"});
  sync();
  test::Traced const trace;
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(6);
  sync();
  EXPECT_EQ(port->portHelloTime(), 2u);
  EXPECT_NE(trace.str().find("write-update from readonly proxy: published/Et1 peerName: cli"),
            std::string::npos)
      << trace.str();
  expectInStep();  // the replica goes back to what the publisher holds
}

TEST_F(AttributeLog, CountsAndStoresEnumeratorsWithoutAName) {
  connect();
  sync();
  // The cast gives a value that no enumerator stands for. It is counted but kept as it is, so it
  // does not count as refused.
  port->guardIs(static_cast<Stp::PortConfig::IntfGuardState>(7));
  sync();
  EXPECT_EQ(static_cast<int>(replicaOf<Stp::PortConfig>("Et1")->guard()), 7);
  EXPECT_EQ(replica->counters().unknownEnums, 1u);
  EXPECT_EQ(replica->counters().refused, 0u);
}

TEST_F(AttributeLog, KeepsTheReplicaWhereTheReceiverRefusesAValue) {
  connect();
  sync();
  port->allowedTagIs(Bridging::VlanIdOrNone(4095));
  port->portHelloTimeIs(5);
  sync();
  auto const copy = replicaOf<Stp::PortConfig>("Et1");
  // The replica keeps its 0, and the refused record does not stop the hello time that follows it.
  EXPECT_EQ(copy->allowedTag().value(), 0);
  EXPECT_EQ(copy->portHelloTime(), 5u);
  EXPECT_EQ(replica->counters().refused, 1u);
}

TEST_F(AttributeLog, SendsTheWholeStateWhenOutputIsReleased) {
  connect();
  sync();
  Adapter* const adapter = publisher->streamDemuxer().adapter(*port);
  // Three ways to silence an adapter, each called with false to hold output and true to release
  // it. For the first and the last the argument has to be turned round.
  std::function<void(bool)> const switches[] = {
      [&](bool on) { adapter->flagsIs(on ? 0u : Adapter::outputHold); },
      [&](bool on) { adapter->hasNotificationActiveIs(on); },
      [&](bool on) { adapter->moxDoZombieReactors(!on); },
  };
  for (auto const& turn : switches) {
    turn(false);
    // Each round adds one, so the hello time goes 2, 3, 4, 5 and differs from the replica's every
    // time. Nothing is written while output is held, so the ends can agree again only if the
    // release sends the state.
    port->portHelloTimeIs(port->portHelloTime() + 1);
    EXPECT_TRUE(written(*publisher).empty());
    turn(true);
    sync();
    expectInStep();
  }
}

TEST_F(AttributeLog, KeepsAMemberInQuestionWhenItsFlagsAreRenewed) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  connect(narrow);
  sync();
  Adapter* const owner = publisher->streamDemuxer().adapter(*instance);
  // Holding and releasing output makes the publisher send the state once more, and meanwhile the
  // replica's members are unconfirmed until they come up again.
  owner->flagsIs(Adapter::outputHold);
  owner->flagsIs(0);
  Adapter* const member =
      replica->streamDemuxer().adapter(*replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1"));
  while (!(member->flags() & Adapter::unconfirmed)) {
    Bytes const bytes = written(*publisher);
    // If the log ran dry before the flag appeared, the loop would not end; this stops the test
    // instead.
    ASSERT_FALSE(bytes.empty());
    replica->receivedIs(bytes);
  }
  // The caller's flags are replaced by none, but the unconfirmed flag is the log's own note and
  // must survive.
  member->flagsIs(0);
  EXPECT_TRUE(member->flags() & Adapter::unconfirmed);
}

TEST_F(AttributeLog, LetsNoBusyEntityStarveTheOthers) {
  auto const quiet = make<Stp::PortConfig>("Et2");
  published->entityIs(quiet);
  connect(narrow);
  sync();
  // The value runs 1 to 10 and round again, so each setting differs from the one before and counts
  // as a change.
  auto const fill = [&] {
    while (publisher->hasRoom()) port->portHelloTimeIs(port->portHelloTime() % 10 + 1);
  };
  fill();
  quiet->portHelloTimeIs(9);
  // Every round the busy port takes the room as soon as a delivery frees it. The quiet port's 9
  // must still get its turn within three rounds.
  for (int round = 0; round < 3; ++round) {
    deliver(*publisher, *replica);
    fill();
  }
  EXPECT_EQ(replicaOf<Stp::PortConfig>("Et2")->portHelloTime(), 9u);
}

TEST_F(AttributeLog, KeepsNoReplicasInThePublishedDirectory) {
  EXPECT_THROW(Connection(published, published), Mox::RangeException);
}

TEST_F(AttributeLog, HoldsInputThatArrivesInsideADelivery) {
  connect();
  sync();
  port->portHelloTimeIs(5);
  Bytes const first = written(*publisher);
  port->portHelloTimeIs(6);
  Bytes const second = written(*publisher);
  std::vector<std::uint32_t> heard;
  auto const teller = Mox::watch<Teller>(replicas->entity("Et1"));
  teller->action = [&](Teller& self) {
    // The second batch is handed in while the first is still being applied, and just once, as
    // heard is filled right after.
    if (heard.empty()) replica->receivedIs(second);
    heard.push_back(self.notifier()->portHelloTime());
  };
  replica->receivedIs(first);
  // Had the second batch been applied at once, the hello time would be 6 before the outer call
  // reads it, and heard would be 6, 6.
  EXPECT_EQ(heard, (std::vector<std::uint32_t>{5, 6}));
}

// A log with many entities looks ahead at the records that have arrived: at the last one though it
// may be cut anywhere, and at those about an entity that the one before them announces.
TEST_F(AttributeLog, ReadsAheadNoFurtherThanThereIsSomething) {
  auto const gauges = make<Measuring::Gauges>("gauges");
  for (int i = 0; i < 2100; ++i) gauges->gaugeIs(Mox::format("g%d", i), i);
  published->entityIs(gauges);
  connect();
  sync();
  // What lies behind a record that is not all there yet: lengths of a gigabyte.
  modes->portModeIs(std::string(20'000, '@').c_str(), PortMode::normal);
  // Read as a length, four '@' are 0x40404040, about 1.08 billion. They have passed through the
  // replica's input now, ahead of the shorter batch below.
  sync();
  // The new root's announcement is followed directly by records about it, so looking ahead meets
  // an entity that is not known yet.
  published->entityIs(Stp::configFactory("bridge"));
  modes->portModeIs(std::string(5'000, 'x').c_str(), PortMode::normal);
  Bytes const bytes = written(*publisher);
  // Pieces of 200 bytes end wherever they happen to, in the middle of a length or a key as well.
  // The key of 5,000 characters alone spans about 25 of them.
  for (std::size_t at = 0; at < bytes.size(); at += 200) {
    replica->receivedIs(
        std::span(bytes).subspan(at, std::min<std::size_t>(200, bytes.size() - at)));
  }
  expectInStep();
}

/// Hears every change in a tree of entities, and does something at one of them.
class Assassin : public Mox::Entity::NotifieeConst {
 public:
  struct Plan {
    int changes;  // until then it only listens
    std::function<void()> act;
    std::set<Mox::Entity const*> watched = {};
    std::vector<Ptr<Assassin>> all = {};
  };

  // A weak reference does not keep the entity in existence. A strong one would prevent the very
  // endings that the test is about.
  explicit Assassin(Plan& plan) : plan_(plan) { isWeakReferenceIs(true); }

  static void watchAll(Plan& plan, Mox::Entity& root) {
    test::forTree(root, [&](Mox::Entity& entity) {
      // An entity met before is skipped, so it counts a change once however often the tree is
      // walked. The pointers in the set serve as keys and are not followed.
      if (!plan.watched.insert(&entity).second) return;
      plan.all.push_back(Mox::watch<Assassin>(Ptr<Mox::Entity>(&entity), plan));
    });
  }

 protected:
  void changed(Mox::AttributeId id, void const*) override {
    // With the countdown at 0 the plan is done or not yet set. An entity that has lost its last
    // reference is left alone, since the line below would take a new one.
    if (id == Mox::Entity::zeroReferences || plan_.changes == 0) return;
    Ptr<Mox::Entity> const entity(moxNotifier());
    // The count reaches 0 before the action runs, so the changes that the action itself causes
    // return early above. With 3 changes planned, two are listened to and the third acts.
    if (--plan_.changes == 0) {
      plan_.act();
    } else {
      // The change may have brought new members, which must be watched too if their own changes
      // are to count.
      watchAll(plan_, *entity);
    }
  }

 private:
  // The reactors share one countdown through this reference, so the plan has to outlive them.
  Plan& plan_;
};

// At every single change that either end hears of while two processes meet, a reactor ends
// something.
TEST_F(AttributeLog, SurvivesReactorsThatEndWhatTheyHearOf) {
  auto const build = [&] {
    published->entityDelAll();
    auto const mst = make<Stp::StpiConfig>("Mst");
    auto const settings = mst->stpiPortConfigIs("Et1");
    auto const msti = mst->mstiConfigIs("Mst1", Stp::InstanceId(1));
    settings->mstiPortConfigIs(Stp::InstanceId(1), msti->mstiPortConfigIs("Et1"));
    settings->mstiPortConfigIs(Stp::InstanceId(2), make<Stp::MstiPortConfig>("alone"));
    published->entityIs(mst);
    published->entityIs(Stp::portModeConfigFactory("modes"));
    Ptr<Stp::PortModeConfig>(published->entity("modes"))->portModeIs("k", PortMode::normal);
  };
  auto const change = [](Mox::Dir& side) {
    Ptr<Stp::StpiConfig> const mst(side.entity("Mst"));
    Ptr<Stp::PortModeConfig> const keys(side.entity("modes"));
    // The action may have emptied this side already, and then there is nothing left to change.
    if (!mst || !keys) return;
    keys->portModeDel("k");
    mst->mstiConfigDel("Mst1");
    mst->mstiConfigIs("Mst1", Stp::InstanceId(5))->mstiPortConfigIs("Et2");
    mst->stpiPortConfigIs("Et1")->extPathCostIs(Stp::PathCost(9));
  };
  // Until nobody has anything to say, or nobody is left.
  auto const talk = [&] {
    // The 1 merely lets the loop begin. Either connection may vanish inside a delivery, so each is
    // tested anew before every use.
    for (std::size_t said = 1; said != 0;) {
      Bytes const there = publisher ? written(*publisher) : Bytes();
      if (replica) replica->receivedIs(there);
      Bytes const back = replica ? written(*replica) : Bytes();
      if (publisher) publisher->receivedIs(back);
      said = there.size() + back.size();
    }
  };
  std::pair<char const*, std::function<void()>> const acts[] = {
      {"the replica's connection", [&] { replica.reset(); }},
      {"the publisher's connection", [&] { publisher.reset(); }},
      {"the replicas", [&] { replicas->entityDelAll(); }},
      {"the published entities", [&] { published->entityDelAll(); }},
      {"members of the replica", [&] { change(*replicas); }},
      {"published members", [&] { change(*published); }},
  };
  for (auto const& [what, act] : acts) {
    for (Mox::Dir* const listening : {published.get(), replicas.get()}) {
      for (Mox::Dir* const changing : {published.get(), replicas.get()}) {
        // Starting at 0 lets the first round run. A round that ends with changes left over heard
        // fewer than were planned, so every position has been tried and the loop ends: with 57
        // changes to hear, round 58 is the last.
        Assassin::Plan plan{0, act};
        for (int at = 1; plan.changes == 0 && !HasFailure(); ++at) {
          SCOPED_TRACE(std::string(what) + " at change " + std::to_string(at) + " of " +
                       listening->name().data() + ", while " + changing->name().data() + " change");
          cut();
          replicas->entityDelAll();
          build();
          // The same object is filled again, so that the reactors' references to it remain good.
          plan = {at, act};
          Assassin::watchAll(plan, *listening);
          // Odd rounds use the narrow log and even ones the roomy one, so that the action also
          // falls into stopped walks.
          connect(at % 2 ? narrow : Connection::Options());
          talk();
          change(*changing);
          talk();
          // The reactors go before the repair. What follows checks that the ends find together
          // again, with a new connection if one of them was lost.
          plan.all.clear();
          if (!publisher || !replica) connect();
          sync();
          expectInStep();
        }
      }
    }
  }
}

// A setting that a reactor sets again while it hears of it: its word is the last, at both ends.
TEST_F(AttributeLog, SendsWhatAReactorMakesOfTheSameSetting) {
  connect();
  sync();
  auto const teller = Mox::watch<Teller>(replicas->entity("Et1"));
  teller->action = [](Teller& self) {
    // The inner change is heard too, but 5 is not greater than 5, so the reactor does not call
    // itself without end.
    if (self.notifier()->portHelloTime() > 5) self.notifier()->portHelloTimeIs(5);
  };
  port->portHelloTimeIs(8);
  sync();
  EXPECT_EQ(port->portHelloTime(), 5u);
  expectInStep();
}

TEST_F(AttributeLog, LetsTheAnnouncingEndSettleWhatBothMake) {
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  // Both ends make an Mst1 before they hear from each other, with different instance ids. The
  // publisher's must remain at both; Mst2 exists at the replica alone and has to reach the
  // publisher complete with its member.
  instance->mstiConfigIs("Mst1", Stp::InstanceId(1))->bridgePriorityIs(Stp::BridgePriority(4096));
  copy->mstiConfigIs("Mst1", Stp::InstanceId(2))->mstiPortConfigIs("Et1");
  copy->mstiConfigIs("Mst2", Stp::InstanceId(2))->mstiPortConfigIs("Et1")->enabledIs(true);
  port->portHelloTimeIs(7);
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(8);
  sync();
  expectInStep();
  EXPECT_EQ(instance->mstiConfig("Mst1")->instanceId().value(), 1);
  EXPECT_EQ(instance->mstiConfig("Mst1")->bridgePriority().value(), 4096);
  ASSERT_TRUE(instance->mstiConfig("Mst2"));
  EXPECT_TRUE(instance->mstiConfig("Mst2")->mstiPortConfig("Et1")->enabled());
}

// What cannot be written stays owed and stands in nobody's way.
TEST_F(AttributeLog, GoesOnBehindAKeyTooLongForARecord) {
  // The key by itself is as long as a record may be, so with anything added to it the entry does
  // not fit.
  Mox::String8 const tooLong(std::string(Mox::NboAttrLog::maxRecord, 'x'));
  modes->portModeIs(tooLong, PortMode::normal);
  modes->portModeIs("k", PortMode::normal);
  connect();
  replicas->entityIs(Stp::portModeConfigFactory("modes"));
  // The replica's directory gets a root of this name before the first record arrives, with a key
  // that the publisher does not have.
  replicaOf<Stp::PortModeConfig>("modes")->portModeIs("stale", PortMode::normal);
  test::Traced const trace;
  sync();
  EXPECT_TRUE(trace.str().starts_with("portMode of published/modes was not written: record too "))
      << trace.str();
  auto const copy = replicaOf<Stp::PortModeConfig>("modes");
  EXPECT_TRUE(copy->portMode()["k"]);
  // The stale key goes although one entry could not be sent: the unsent one does not keep the
  // collection from being settled.
  EXPECT_FALSE(copy->portMode()["stale"]);
  EXPECT_TRUE(publisher->streamDemuxer().adapter(*modes)->hasDirtyAttributes());
  // With the key gone there is nothing left to send for it, and the adapter is no longer dirty.
  modes->portModeDel(tooLong);
  sync();
  expectInStep();
  EXPECT_FALSE(publisher->streamDemuxer().adapter(*modes)->hasDirtyAttributes());
}

// Keys that come and go while the peer does not read: what is owed has an end.
TEST_F(AttributeLog, OwesAWholeCollectionRatherThanRemovalsWithoutEnd) {
  connect(narrow);
  sync();
  port->portHelloTimeIs(3);  // fills the log
  for (int i = 0; i < 10000; ++i) {
    Mox::String8 const key = Mox::format("k%d", i);
    modes->portModeIs(key, PortMode::normal);
    // Only k0 stays. The other 9,999 keys are removed again while the log is full.
    if (i > 0) modes->portModeDel(key);
  }
  std::size_t records = 0;
  for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
    records += recordsOf(bytes).size();
    replica->receivedIs(bytes);
  }
  // A record for each removal would make nearly 10,000. The bound shows that the log gives up
  // listing them at some point and sends the collection instead.
  EXPECT_LT(records, 1100u);
  expectInStep();
}

// The mark comes from the publisher, and must not keep a replica that nobody has any more. That the
// publisher has cleared it is not heard: the log is full, or cut.
TEST_F(AttributeLog, LetsReplicasGoThatTheirPublisherMarkedNondestructing) {
  struct End : Mox::Entity::NotifieeConst {
    // Being weak, these reactors can tell whether a replica is gone without keeping it.
    End() { isWeakReferenceIs(true); }
  };
  for (bool const isConnected : {true, false}) {
    auto msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
    msti->mstiPortConfigIs("Et1");
    auto const mark = [&](bool marked) {
      test::forTree(*msti, [&](Mox::Entity& entity) { entity.isNondestructingIs(marked); });
    };
    mark(true);
    connect(narrow);
    sync();
    std::vector<Ptr<End>> ends;
    test::forTree(*replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1"), [&](Mox::Entity& copy) {
      EXPECT_TRUE(copy.isNondestructing());
      ends.push_back(Mox::watch<End>(Ptr<Mox::Entity>(&copy)));
    });
    if (!isConnected) cut();
    // On the connected log this takes the room, so the cleared marks that follow cannot be written
    // before the entities are gone.
    instance->mstiConfigDelAll();  // fills the log
    mark(false);
    // The test's own pointer would keep the publisher's member in existence.
    msti = nullptr;
    if (!isConnected) connect(narrow);
    sync();
    // A null notifier means that the replica has ended, though the last it heard was that it is
    // marked.
    for (Ptr<End> const& end : ends) EXPECT_FALSE(end->notifier()) << isConnected;
  }
}

TEST_F(AttributeLog, ServesSeveralPeersAndBothDirections) {
  Connection::Options const options = {.flags = Adapter::readOnly | Adapter::readOnlyRemote};
  auto const other = make<Mox::Dir>("other");  // what the second peer publishes
  auto const others = make<Mox::Dir>("others");
  auto const secondReplicas = make<Mox::Dir>("second");
  other->entityIs(make<Stp::PortConfig>("Et9"));
  Connection here(published, others, options);
  Connection there(other, secondReplicas, options);
  auto const talk = [&] {
    sync();
    // These two connections are not part of the fixture's sync, and several rounds let answers go
    // back and forth.
    for (int i = 0; i < 4; ++i) {
      deliver(here, there);
      deliver(there, here);
    }
  };
  connect();
  talk();
  // The change enters at the first peer's replica, reaches the published port, and goes on from
  // there to the second peer.
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(6);  // the first peer may
  Ptr<Stp::PortConfig>(other->entity("Et9"))->portHelloTimeIs(7);
  talk();
  EXPECT_EQ(port->portHelloTime(), 6u);
  EXPECT_EQ(describe(*published), describe(*secondReplicas));
  EXPECT_EQ(describe(*other), describe(*others));
  Ptr<Stp::PortConfig>(secondReplicas->entity("Et1"))->portHelloTimeIs(8);  // the second may not
  talk();
  EXPECT_EQ(port->portHelloTime(), 6u);
}

TEST_F(AttributeLog, CarriesAnEntryThatIsAMemberToo) {
  auto const other = make<Stp::StpiConfig>("Vl");
  published->entityIs(other);
  connect();
  sync();
  // The replica has made it.
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  copy->mstiConfigIs("Mst1", Stp::InstanceId(1))->enabledIs(true);
  sync();
  // The publisher's copy of a member that the replica made is now a root too. The replica has to
  // put its existing object into the directory rather than make another.
  published->entityIs(instance->mstiConfig("Mst1"));
  sync();
  EXPECT_EQ(replicas->entity("Mst1"), copy->mstiConfig("Mst1"));
  expectInStep();

  // During a cut, another owner's takes its place.
  cut();
  // The name in the directory is the same as before the cut, but the entity is a different one
  // with another owner, so matching by name alone would leave the wrong root.
  published->entityIs(other->mstiConfigIs("Mst1", Stp::InstanceId(1)));
  connect();
  sync();
  EXPECT_EQ(replicas->entity("Mst1"), replicaOf<Stp::StpiConfig>("Vl")->mstiConfig("Mst1"));
  expectInStep();
}

// A hub has one published directory for all its peers, and puts a replica there, or a part of one.
TEST_F(AttributeLog, GivesNothingBackToItsPublisher) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  for (bool const isPart : {false, true}) {
    auto const all = make<Mox::Dir>("all"), back = make<Mox::Dir>("back"),
               third = make<Mox::Dir>("third");
    Connection toThird(all, nullptr), atThird(nullptr, third);
    for (unsigned priority = 1; priority < 4; ++priority) {
      SCOPED_TRACE(priority);
      // The client and the hub are connected anew each time while the third peer stays. In the
      // second and third rounds the hub's directory already holds the replica when they meet.
      Connection client(published, back), hub(all, replicas);
      auto const settle = [&] {
        // The one byte lets the loop begin. Both ends write before either receives, and it goes on
        // until neither has said anything.
        for (Bytes said(1); !said.empty();) {  // what the two say crosses
          said = written(client);
          Bytes const answered = written(hub);
          client.receivedIs(answered);
          hub.receivedIs(said);
          said.insert(said.end(), answered.begin(), answered.end());
        }
        sync(toThird, atThird);
      };
      settle();
      auto const copy = replicaOf<Stp::StpiConfig>("Mst");
      if (priority == 1) all->entityIs(isPart ? Ptr<Mox::Entity>(copy->mstiConfig("Mst1")) : copy);
      settle();
      msti->bridgePriorityIs(Stp::BridgePriority(static_cast<std::uint16_t>(priority)));
      settle();
      // The hub publishes an entity that it got from this client, and the client must not be
      // offered its own entity as a replica.
      EXPECT_EQ(back->entities().members(), 0u);
      Ptr<Stp::MstiConfig> const seen(
          isPart
              ? third->entity("Mst1")
              : Ptr<Mox::Entity>(Ptr<Stp::StpiConfig>(third->entity("Mst"))->mstiConfig("Mst1")));
      ASSERT_TRUE(seen);
      EXPECT_EQ(seen->bridgePriority(), msti->bridgePriority());
    }
  }
}

// It puts the replica into its published directory first, and takes it out of the other one then.
TEST_F(AttributeLog, GivesBackWhatItsProcessHasTakenOver) {
  auto const all = make<Mox::Dir>("all"), back = make<Mox::Dir>("back");
  Connection peer(published, back), heir(all, replicas);
  sync(peer, heir);
  published->entityDel("Et1");
  // The entity is in the new directory before it leaves the old one, and the peer's removal of Et1
  // is still undelivered at this point.
  all->entityIs(replicas->entity("Et1"));
  replicas->entityDel("Et1");
  sync(peer, heir);
  // The peer no longer publishes Et1, so unlike a replica of its own entity this one is sent to
  // it.
  EXPECT_TRUE(back->entity("Et1"));
}

TEST_F(AttributeLog, RelaysFromProcessToProcess) {
  connect();
  sync();
  auto const third = make<Mox::Dir>("third");
  // The directory that receives replicas on one connection is the published one on the next, which
  // makes the middle process a relay.
  Connection from(replicas, nullptr);
  Connection to(nullptr, third);
  auto const relay = [&] {
    sync();
    deliver(from, to);
    deliver(to, from);
  };
  relay();
  instance->mstiConfigIs("Mst1", Stp::InstanceId(1))->mstiPortConfigIs("Et1");
  port->portHelloTimeIs(7);
  relay();
  EXPECT_EQ(describe(*published), describe(*third));
  published->entityDel("Et1");
  relay();
  // The removal too must pass both connections.
  EXPECT_FALSE(third->entity("Et1"));
}

}  // namespace
