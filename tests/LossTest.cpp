// The attribute log loses nothing, keeps nobody waiting for ever and does not grow without bound.

#include <sys/socket.h>
#include <unistd.h>

#include "Stp/StpCopy.h"
#include "tests/Heap.h"
#include "tests/Records.h"
#include "tests/Traced.h"

namespace {

using Stp::InstanceId;
using test::operator+;
using test::Bytes;
using test::Connection;
using test::liveHeap;
using test::make;
using test::Ptr;
using Adapter = Mox::NboAttrLog::StreamAdapter;
using Modes = Stp::PortModeConfig;
using Mode = Modes::PortMode;

/// Reads null once its entity has ended.
struct Witness : Mox::Entity::NotifieeConst {
  // A weak reference, so that watching does not keep the entity alive.
  Witness() { isWeakReferenceIs(true); }
};

class Loss : public test::LogTest {
 protected:
  // Each test starts from three roots: port Et1, instance Mst and modes. Mst has the member Mst1,
  // which has a port Et1 of its own, not to be taken for the root.
  Loss() {
    published->entityIs(port);
    published->entityIs(instance);
    published->entityIs(modes);
    instance->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
  }

  void start(Connection::Options options = Connection::Options()) {
    connect(options);
    sync();
  }
  /// Changes the port until that end's log has no room.
  static void fill(Connection& end, Stp::PortConfig& busy) {
    while (end.hasRoom()) busy.mcheckVerInc(1);
  }

  Ptr<Stp::PortConfig> portCopy() const { return replicaOf<Stp::PortConfig>("Et1"); }
  Ptr<Stp::StpiConfig> instanceCopy() const { return replicaOf<Stp::StpiConfig>("Mst"); }
  Ptr<Modes> modesCopy() const { return replicaOf<Modes>("modes"); }

  /// A second replica that reads nothing after its first state.
  struct Bystander {
    // Only the first state is carried to `end`. Later, putsBack() delivers in the other direction
    // alone, so these copies stay as they were and can name members that the publisher has since
    // removed.
    explicit Bystander(Ptr<Mox::Dir> const& published) : above(published, nullptr) {
      sync(above, end);
    }
    /// Lists an instance that it still has, which brings it back at the publisher.
    void putsBack(char const* name) {
      Ptr<Stp::StpiConfig>(copies->entity("Mst"))->mstiConfigNotify(name);
      deliver(end, above);
    }

    Ptr<Mox::Dir> const copies = make<Mox::Dir>("bystander");
    Connection above;
    Connection end{nullptr, copies};
  };

  // One waiting record is enough to fill such a log; further changes stay owed and may merge until
  // it is read.
  Connection::Options const narrow{.room = 1};
  Connection::Options const guarded{.flags = Adapter::readOnlyRemote};
  Ptr<Stp::PortConfig> const port = make<Stp::PortConfig>("Et1");
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Modes> const modes = Stp::portModeConfigFactory("modes");
};

// Data.

TEST_F(Loss, ACopyThatEndsLeavesThePublisherItsMembers) {
  start();
  std::string const before = describe(*published);
  replicas->entityDel("Mst");
  sync();
  EXPECT_EQ(describe(*published), before);
}

TEST_F(Loss, ARootThatIsPutBackKeepsItsMembers) {
  start();
  std::string const before = describe(*published);
  // entityDel() hands the root back, which keeps it alive until it is put in again. The replica
  // may see its copy go, but must not write the loss of the members back.
  published->entityIs(published->entityDel("Mst"));
  sync();
  EXPECT_EQ(describe(*published), before);
  expectInStep();
}

TEST_F(Loss, ACopyThatIsLetGoLeavesThePublisherItsMark) {
  published->entityIs(make<Stp::StpiConfig>("Vl10"));
  auto const marked = Ptr<Stp::StpiConfig>(published->entity("Vl10"))->stpiPortConfigIs("Et1");
  marked->isNondestructingIs(true);
  start(narrow);
  fill(*publisher, *port);  // the copy still has its member when it hears of the root's end
  published->entityIs(make<Stp::StpiConfig>("Vl10"));
  sync();
  EXPECT_TRUE(marked->isNondestructing());
  // A marked entity is kept by its mark, so the mark has to come off before the test ends.
  marked->isNondestructingIs(false);
}

TEST_F(Loss, ATargetThatOutlivesItsOwnerKeepsItsMarkAtTheReplica) {
  auto const marked = instance->mstiConfig("Mst1")->mstiPortConfig("Et1");
  // A second path to the port, from the settings. It keeps the target alive when Mst1, its owner,
  // is removed.
  instance->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(1), marked);
  marked->isNondestructingIs(true);
  start(narrow);
  fill(*publisher, *port);
  instance->mstiConfigDel("Mst1");
  sync();
  EXPECT_TRUE(marked->isNondestructing());
  expectInStep();
  marked->isNondestructingIs(false);
  sync();
}

TEST_F(Loss, AWriterKeepsItsAttributeWhileThePeerWritesAnother) {
  start();
  for (unsigned i = 1; i <= 1000; ++i) {
    portCopy()->mcheckVerInc(1);
    port->rateLimitMaxCountIs(i);
    // Every third round nothing crosses, so two writes of each end pile up. If the publisher
    // brought an older mcheckVer back into the copy, the next increment would start from that and
    // the sum would fall short of 1000.
    if (i % 3 != 0) cross();
  }
  sync();
  EXPECT_EQ(port->mcheckVer(), 1000);
  EXPECT_EQ(portCopy()->rateLimitMaxCount(), 1000u);
  expectInStep();
}

TEST_F(Loss, AWriterKeepsItsKeyWhileThePeerWritesAnother) {
  start();
  for (unsigned i = 0; i < 12; ++i) {
    auto const mode = i % 2 ? Mode::forceForwarding : Mode::normal;
    modesCopy()->portModeIs("theirs", mode);
    modes->portModeIs("ours", mode);
    cross();
    ASSERT_EQ(modesCopy()->portMode("theirs"), mode) << "after write " << i;
  }
  sync();
  expectInStep();
}

TEST_F(Loss, AMemberThatAFullReplicaMakesAgainReplacesTheOldOne) {
  start(narrow);
  fill(*replica, *portCopy());
  // Both steps happen while the log is full, so the publisher learns of them together. It must not
  // take the new member for the old one: the new one is enabled and has no port Et1.
  instanceCopy()->mstiConfigDel("Mst1");
  instanceCopy()->mstiConfigIs("Mst1", InstanceId(1))->enabledIs(true);
  sync();
  ASSERT_TRUE(instance->mstiConfig("Mst1"));
  EXPECT_TRUE(instance->mstiConfig("Mst1")->enabled());
  EXPECT_FALSE(instance->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  expectInStep();
}

TEST_F(Loss, OfTwoMembersMadeAtOnceThePublishersStays) {
  start();
  instanceCopy()->mstiConfigIs("Mst2", InstanceId(3));
  instance->mstiConfigIs("Mst2", InstanceId(2));
  sync();
  EXPECT_EQ(instance->mstiConfig("Mst2")->instanceId().value(), 2);
  expectInStep();
}

TEST_F(Loss, AReplicaMovesTheLastReferenceToATarget) {
  auto const settings = instance->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(InstanceId(1), make<Stp::MstiPortConfig>("alone"));
  auto const target = Mox::watch<Witness>(settings->mstiPortConfig(InstanceId(1)));
  start();
  auto const copy = instanceCopy()->stpiPortConfig("Et1");
  // The removed reference is handed straight to the new key. At the publisher nothing but key 1
  // holds the target, so removing that before key 2 is set would end it.
  copy->mstiPortConfigIs(InstanceId(2), copy->mstiPortConfigDel(InstanceId(1)));
  sync();
  ASSERT_TRUE(settings->mstiPortConfig(InstanceId(2)));
  EXPECT_EQ(settings->mstiPortConfig(InstanceId(2)).get(), target->notifier());
  expectInStep();

  copy->mstiPortConfigDel(InstanceId(2));
  sync();
  EXPECT_FALSE(target->notifier()) << "nobody can name it any more";
}

TEST_F(Loss, ARootOfTwoDirectoriesIsAnnouncedAgain) {
  auto const first = make<Mox::Dir>("first");
  first->entityIs(make<Stp::PortConfig>("Et2"));
  published->entityIs(first->entity("Et2"));
  start();
  replicas->entityDel("Et2");
  sync();
  EXPECT_TRUE(replicas->entity("Et2"));
}

TEST_F(Loss, ALateRemovalSparesTheNextMemberOfThatName) {
  for (bool const replicaReadsFirst : {false, true}) {
    SCOPED_TRACE(replicaReadsFirst);
    instance->mstiConfigIs("Mst1", InstanceId(1));
    start();
    instanceCopy()->mstiConfigDel("Mst1");
    instance->mstiConfigDel("Mst1");
    auto const next = Mox::watch<Witness>(instance->mstiConfigIs("Mst1", InstanceId(1)));
    // One end reads first, depending on the pass. Either the removal meets the publisher's new
    // member, or the replica hears of the new member after it has removed the old one.
    deliver(replicaReadsFirst ? *publisher : *replica, replicaReadsFirst ? *replica : *publisher);
    sync();
    EXPECT_TRUE(instance->mstiConfig("Mst1"));
    EXPECT_EQ(instance->mstiConfig("Mst1").get(), next->notifier());
    expectInStep();
  }
}

TEST_F(Loss, AMemberThatBothEndsRemoveEndsAtBoth) {
  start();
  instanceCopy()->mstiConfigDel("Mst1");
  instance->mstiConfigDel("Mst1");
  auto const next = Mox::watch<Witness>(instance->mstiConfigIs("Mst1", InstanceId(1)));
  cross();
  ASSERT_TRUE(instanceCopy()->mstiConfig("Mst1"));
  auto const copy = Mox::watch<Witness>(instanceCopy()->mstiConfig("Mst1"));
  instance->mstiConfigDel("Mst1");
  sync();
  EXPECT_FALSE(next->notifier());
  EXPECT_FALSE(copy->notifier());
}

// The third end's record changes nothing at the relay. It arrives at each point of the sweep.
TEST_F(Loss, WhatOneLogReceivesConfirmsNothingOnAnother) {
  published->entityDel("Mst");
  bool isInSweep = true;
  // Each pass repeats the whole story with one more round between the reconnection and the third
  // end's record. The loop stops once those rounds have swept "gone" from the replica or left
  // nothing to say.
  for (int records = 0;; ++records) {
    SCOPED_TRACE(records);
    modes->portModeIs("gone", Mode::normal);
    start(narrow);
    auto const third = make<Mox::Dir>("third");
    Connection relay(replicas, nullptr), behind(nullptr, third, narrow);
    sync(relay, behind);
    cut();
    // Removed while the two ends are apart, so only the walk after the reconnection can tell the
    // replica, by not listing the key.
    modes->portModeDel("gone");
    fill(behind, *Ptr<Stp::PortConfig>(third->entity("Et1")));
    // The full log holds both writes back, and the second returns to the value that the relay has.
    // If the record counted as a confirmation by the publisher, the key would escape the sweep.
    for (auto const mode : {Mode::forceForwarding, Mode::normal}) {
      Ptr<Modes>(third->entity("modes"))->portModeIs("gone", mode);
    }
    connect(narrow);
    for (int i = 0; i < records; ++i) isInSweep = cross() && modesCopy()->portMode()["gone"];
    if (!isInSweep) break;
    sync(behind, relay);
    sync();
    ASSERT_EQ(describe(*published), describe(*replicas));
  }
}

TEST_F(Loss, ADirectoryInAPublishedOneIsTraced) {
  test::Traced trace;
  published->entityIs(make<Mox::Dir>("inner"));
  Connection alone(published, nullptr);
  written(alone);
  EXPECT_NE(trace.str().find("inner"), std::string::npos) << trace.str();
  start();
  EXPECT_FALSE(replicas->entity("inner"));
  EXPECT_EQ(replica->counters().refused, 0u);
  published->entityDel("inner");
  expectInStep();

  // One takes the place of a port that lives on, so that only the directory's own record can tell.
  start(narrow);
  fill(*publisher, *port);
  published->entityIs(make<Mox::Dir>("Et1"));
  sync();
  EXPECT_FALSE(replicas->entity("Et1"));
}

// Turns and bounds.

TEST_F(Loss, EndsOfEntitiesGetTheirTurnOnABusyLog) {
  start(narrow);
  auto const copy = Mox::watch<Witness>(instanceCopy()->mstiConfig("Mst1"));
  fill(*publisher, *port);
  instance->mstiConfigDel("Mst1");
  for (unsigned round = 1; round <= 50; ++round) {
    port->mcheckVerInc(1);
    port->rateLimitMaxCountIs(round);
    cross();
  }
  EXPECT_FALSE(instanceCopy()->mstiConfig("Mst1"));
  EXPECT_FALSE(copy->notifier());
}

TEST_F(Loss, AChangeDoesNotWaitForAllOfALargeNewRoot) {
  start(narrow);
  auto const large = make<Stp::StpiConfig>("large");
  for (int i = 0; i < 500; ++i) large->stpiPortConfigIs(Mox::format("Et%d", i));
  published->entityIs(large);
  port->portHelloTimeIs(9);
  // The root with its 500 ports was there first. Fifty reads of a narrow log have to be enough for
  // the change that was made after it.
  for (int i = 0; i < 50; ++i) deliver(*publisher, *replica);
  EXPECT_EQ(portCopy()->portHelloTime(), 9u);
}

TEST_F(Loss, EveryOwedKeyGetsItsTurnAmongBusyOnes) {
  constexpr unsigned keys = 40;
  start(narrow);
  // All 40 keys change before each of the 160 rounds. A log that started from the first dirty key
  // each time would send the same few and not reach the last.
  for (unsigned round = 0; round < 4 * keys; ++round) {
    for (unsigned key = 0; key < keys; ++key) {
      modes->portModeIs(Mox::format("Et%u", key), round % 2 ? Mode::forceForwarding : Mode::normal);
    }
    cross();
  }
  EXPECT_EQ(modesCopy()->portMode().members(), keys);
}

/// Port settings that count how often the engine reaches for their references.
class CountedSettings : public Stp::StpiPortConfig {
 public:
  using StpiPortConfig::StpiPortConfig;

  // Gives this class a type of its own, with the table of its base in which each collection is
  // reached through references(). Both statics are set up at the first call, `rows` before
  // `table`, whose set-up changes the rows.
  Mox::MoxType* fwkType() const override {
    static std::vector<Mox::MoxAttr> rows(moxTable.attributes.begin(), moxTable.attributes.end());
    static Mox::TypeTable const table = [] {
      for (Mox::MoxAttr& row : rows) {
        if (row.isCollection()) row.field = &references;
      }
      Mox::TypeTable copy = moxTable;
      copy.attributes = rows;
      return copy;
    }();
    return Mox::typeObject<Mox::MoxType, CountedSettings>(table);
  }

  // Static, because a row's function gets nothing but the entity. It is not reset by itself; a
  // test sets it to 0 before it counts.
  static inline unsigned looks = 0;

 private:
  // Counts, then asks the base's unchanged table. It answers with mstiPortConfig whichever
  // collection was asked for, which is right only while the type has no other.
  static void* references(void* entity) {
    ++looks;
    return moxTable.find("mstiPortConfig")->field(entity);
  }
};

TEST_F(Loss, AnAnnouncedTargetWakesOnlyTheKeyThatWaitsForIt) {
  constexpr unsigned short targets = 200;
  auto const settings = make<CountedSettings>("settings");
  published->entityIs(settings);
  for (unsigned short i = 0; i < targets; ++i) {
    settings->mstiPortConfigIs(
        InstanceId(i), instance->mstiConfig("Mst1")->mstiPortConfigIs(Mox::format("Et%d", i)));
  }
  // The loop below allows 30 looks per target, 6000 in all. If each of the 200 announcements tried
  // all 200 keys, there would be about 40000.
  CountedSettings::looks = 0;
  connect(narrow);
  while (cross()) ASSERT_LT(CountedSettings::looks, 30u * targets);
  EXPECT_EQ(replicaOf<Stp::StpiPortConfig>("settings")->mstiPortConfig().members(), targets);
}

TEST_F(Loss, ADebtThatIsMadeAgainAndAgainTakesNoMoreMemory) {
  start(narrow);
  auto const copy = portCopy();
  auto const other = instanceCopy()->mstiConfig("Mst1");
  while (replica->hasRoom()) other->enabledIs(!other->enabled());
  // The replica writes 0, the publisher overrules it, and only the publisher's side is delivered.
  // The replica's debt for this one attribute thus arises anew in each round while its log stays
  // full.
  auto const overrule = [&](unsigned rounds) {
    for (unsigned i = 0; i < rounds; ++i) {
      copy->rateLimitMaxCountIs(0);
      port->rateLimitMaxCountIs(port->rateLimitMaxCount() + 1);
      deliver(*publisher, *replica);
    }
  };
  // These rounds may take what the log needs once. After that, 10000 more may cost less than 10000
  // bytes, not even one for each round.
  overrule(100);
  auto const before = liveHeap();
  overrule(10000);
  EXPECT_LT(liveHeap() - before, 10000);
  sync();
  expectInStep();
}

// The publisher has nothing to write but what it has read.
TEST_F(Loss, AFollowerForgetsItsWritesOnceTheyAreRead) {
  start();
  auto const write = [&](int from, int to) {
    for (int i = from; i < to; ++i) {
      modesCopy()->portModeIs(Mox::format("k%d", i), Mode::normal);
      modesCopy()->portModeDel(Mox::format("k%d", i));
      sync();
    }
  };
  write(0, 100);
  auto const before = liveHeap();
  // A thousand new keys may cost less than 20 bytes each. Whatever the replica notes for a key has
  // to go again once its write and its removal have been read.
  write(100, 1100);
  EXPECT_LT(liveHeap() - before, 20'000);
}

// A peer that may not write.

TEST_F(Loss, WhatIsRememberedOfRefusedKeysHasALimit) {
  constexpr int keys = 100;
  std::string const tail(64 * 1024, 'x');
  // Only the replica's side is delivered, so the publisher refuses key after key while its answers
  // stay unread.
  auto const flood = [&] {
    start(guarded);
    for (int i = 0; i < keys; ++i) {
      modesCopy()->portModeIs((std::to_string(i) + tail).c_str(), Mode::normal);
      deliver(*replica, *publisher);
    }
  };
  flood();
  sync();
  EXPECT_EQ(modesCopy()->portMode().members(), 0u);

  flood();
  auto const before = liveHeap();
  publisher.reset();
  // Ending the connection frees what it remembered. That must be under 50 * 65536 = 3276800 bytes,
  // though 100 keys were refused, each with a tail of 65536.
  EXPECT_LT(before - liveHeap(), keys / 2 * std::ssize(tail));
}

// An end that hears of ids without end, and of which the peer reads nothing, answers some of them.
// Once those are out it answers again.
TEST_F(Loss, AnswersToUnknownIdsHaveALimitOnlyWhileThePeerDoesNotRead) {
  instance->stpiPortConfigIs("Et1");
  start();
  auto const settings = id(*instance->stpiPortConfig("Et1"));
  Bytes reference = test::record(settings, 391, test::number(1, 2) + test::number(0, 8));
  // The two low bits of an id are not part of its number. 4'000'003 is number 1'000'000 with both
  // set, and a step of 4 goes to the next number and leaves the bits. The variable runs on across
  // the calls, so no id comes twice.
  std::uint64_t unknown = 4'000'003;
  auto const answers = [&](unsigned asked) {
    for (; asked > 0; --asked, unknown += 4) {
      std::ranges::copy(test::number(unknown, 8), reference.end() - 8);
      replica->receivedIs(reference);
    }
    std::size_t ends = 0;
    for (Bytes bytes = written(*replica); !bytes.empty(); bytes = written(*replica)) {
      for (test::Record const& one : test::recordsOf(bytes)) {
        ends += one.attribute == Mox::NboAttrLog::endId;
      }
    }
    return ends;
  };
  // Ten questions, ten answers. During the 70'000 nothing is taken from the replica, so it stops
  // answering at some point; written() then empties it, and the last ten are answered in full.
  EXPECT_EQ(answers(10), 10u);
  EXPECT_LT(answers(70'000), 70'000u);
  EXPECT_EQ(answers(10), 10u);
}

TEST_F(Loss, APeerThatMayNotWriteMakesNothing) {
  instance->stpiPortConfigIs("Et1");
  start(guarded);
  auto const own = make<Stp::MstiPortConfig>("own");
  instanceCopy()->stpiPortConfig("Et1")->mstiPortConfigIs(InstanceId(1), own);
  deliver(*replica, *publisher);
  // The replica wrote this id, so fromPeer() has to turn it before the publisher's demuxer can
  // look for it. No adapter means that the publisher has made no copy.
  auto const id = own->entityId(replica->out());
  EXPECT_FALSE(publisher->streamDemuxer().adapter(Mox::NboAttrLog::fromPeer(id)));
  sync();
  expectInStep();
}

TEST_F(Loss, WhatAReplicaAnnouncesIsGuardedByItsFlags) {
  auto const settings = instance->stpiPortConfigIs("Et1");
  // Here the flag is the replica's, and guards `own`, which the replica announces. The publisher
  // may change its copy of it, but the write is refused and that copy goes back to false.
  connect(Connection::Options(), guarded);
  sync();
  auto const own = make<Stp::MstiPortConfig>("own");
  instanceCopy()->stpiPortConfig("Et1")->mstiPortConfigIs(InstanceId(1), own);
  sync();
  ASSERT_TRUE(settings->mstiPortConfig(InstanceId(1)));
  settings->mstiPortConfig(InstanceId(1))->enabledIs(true);
  sync();
  EXPECT_FALSE(own->enabled());
  expectInStep();
}

TEST_F(Loss, PumpTellsOfAClosedConnectionWhenThereIsNothingToRead) {
  int sockets[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
  connect();
  EXPECT_TRUE(replica->pump(sockets[0]));
  // Eight zeros in place of the greeting, which has 8 bytes and begins with 'M', close the
  // connection.
  replica->receivedIs(Bytes(8, 0));
  EXPECT_TRUE(replica->isClosed());
  EXPECT_FALSE(replica->pump(sockets[0]));
  for (int const socket : sockets) close(socket);
}

// There is more to send than the socket takes. In the end the peer says something and leaves.
TEST_F(Loss, PumpWaitsForAFullSocketAndNoticesThatThePeerHasLeft) {
  int sockets[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
  for (int i = 0; i < 50; ++i) {
    modes->portModeIs((std::to_string(i) + std::string(20'000, 'x')).c_str(), Mode::normal);
  }
  connect({.room = 2 << 20});
  std::size_t left = 0;
  // Only the publisher pumps, until a call no longer shortens what it has to send. Just over
  // 1'000'000 bytes of keys fit its room of 2 MiB, but must not fit the socket.
  do {
    left = publisher->toSend().size();
    ASSERT_TRUE(publisher->pump(sockets[0]));
  } while (publisher->toSend().size() < left);
  ASSERT_GT(left, 0u);
  for (int i = 0; i < 1000 && !replica->isSynchronized(); ++i) {
    ASSERT_TRUE(replica->pump(sockets[1]));
    ASSERT_TRUE(publisher->pump(sockets[0]));
  }
  expectInStep();

  portCopy()->portHelloTimeIs(5);
  replica->pump(sockets[1]);
  close(sockets[1]);
  // Gives the publisher something to write to a socket whose other end is closed. It still has to
  // read the hello time that was sent before that.
  port->restrictedTcnIs(true);
  while (publisher->pump(sockets[0])) {
  }
  EXPECT_EQ(port->portHelloTime(), 5u);
  close(sockets[0]);
}

TEST_F(Loss, AReplicaForgetsKeysThatCameAndWentUnheard) {
  modes->portModeIs("old", Mode::normal);
  start(narrow);
  fill(*replica, *portCopy());
  modesCopy()->portModeIs("old", Mode::forceForwarding);
  modesCopy()->portModeDel("old");
  for (int i = 0; i < 1000; ++i) {
    modesCopy()->portModeIs(Mox::format("k%d", i), Mode::normal);
    // Only k0 stays. The publisher has not heard of the others, so nothing need be said of them;
    // "old" it knows, and that removal must go out. Fewer than ten records do for all of it.
    if (i > 0) modesCopy()->portModeDel(Mox::format("k%d", i));
  }
  std::uint64_t const before = publisher->counters().received;
  sync();
  EXPECT_LT(publisher->counters().received - before, 10u);
  EXPECT_FALSE(modes->portMode()["old"]);
  expectInStep();
}

TEST_F(Loss, AReplicaHearsThatAWriteWasReadThoughItCameTooLate) {
  start();
  instanceCopy()->mstiConfig("Mst1")->enabledIs(true);
  instance->mstiConfigDel("Mst1");
  // The write and the removal cross: the publisher reads the write when Mst1 is already gone
  // there. Its one answer is a receipt, which tells the replica that the write was read.
  cross();
  auto const said = test::recordsOf(written(*publisher));
  ASSERT_EQ(said.size(), 1u);
  EXPECT_EQ(said[0].attribute, Mox::NboAttrLog::receiptId);
}

TEST_F(Loss, AFullReplicaRemovesAReferenceThatThePublisherCouldNotSendYet) {
  auto const elsewhere = make<Stp::StpiConfig>("elsewhere");
  auto const settings = instance->stpiPortConfigIs("Et1");
  // `elsewhere` is not published, so the publisher cannot name the target on the log and holds the
  // reference back. The replica therefore lacks the key, yet its removal must be sent and not be
  // dropped like that of a key which only the replica knew.
  settings->mstiPortConfigIs(
      InstanceId(1), elsewhere->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1"));
  start(narrow);
  fill(*replica, *portCopy());
  auto const copy = instanceCopy()->stpiPortConfig("Et1");
  copy->mstiPortConfigIs(InstanceId(1), instanceCopy()->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  copy->mstiPortConfigDel(InstanceId(1));
  sync();
  EXPECT_FALSE(settings->mstiPortConfig(InstanceId(1)));
}

// The replica announces the holder. Its reference stays with a copy that is not found again.
TEST_F(Loss, AReferenceToADetachedTargetGoesWhenThatLeavesTheTree) {
  // With little room the ends of target and owner arrive one by one.
  for (auto const& [leavesFirst, options] :
       {std::pair(true, narrow), {false, {}}, {false, narrow}}) {
    SCOPED_TRACE(testing::Message() << leavesFirst << ' ' << options.room);
    instance->stpiPortConfigDel("Et1");
    start(options);
    auto const held = instanceCopy()->mstiConfig("Mst1");
    instanceCopy()->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(1),
                                                              held->mstiPortConfig("Et1"));
    sync();
    // Takes Mst1 off the publisher's log without removing it from the tree; doRemountSelf() below
    // puts it back. In between, the replica removes its copy.
    auto const adapter = instance->mstiConfig("Mst1")->moxNboAttrLogSaDel(publisher->out());
    if (!leavesFirst) {
      sync();
      EXPECT_TRUE(instance->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)));
    }
    instanceCopy()->mstiConfigDel("Mst1");
    sync();
    adapter->doRemountSelf(publisher->out());
    sync();
    expectInStep();
  }
}

// The publisher holds back what the instance writes, and with it the end of the port. It refuses
// the reference meanwhile, and cannot say why.
TEST_F(Loss, AReferenceToWhatHasEndedWaitsUntilTheReplicaHearsOfThat) {
  instance->stpiPortConfigIs("Et1");
  start();
  Adapter* const owner = publisher->streamDemuxer().adapter(*instance->mstiConfig("Mst1"));
  owner->flagsIs(Adapter::outputHold);
  instance->mstiConfig("Mst1")->mstiPortConfigDel("Et1");
  instanceCopy()->stpiPortConfig("Et1")->mstiPortConfigIs(
      InstanceId(1), instanceCopy()->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  sync();
  // Now the end of the port goes out. The replica learns what its reference has missed, and its
  // write has to succeed after all.
  owner->flagsIs(0);
  sync();
  EXPECT_TRUE(instance->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)));
  expectInStep();
}

// The replica holds back that an instance has ended there. The publisher goes on with a member of
// it, and with others that are made with a reference to it.
TEST_F(Loss, WhatComesForAnEntityThatHasEndedIsAnsweredBehindThatEnd) {
  auto const handlers = Stp::stpConfigCopyHandlerDirFactory("handlers");
  published->entityIs(handlers);
  start();
  Adapter* const owner = replica->streamDemuxer().adapter(*instanceCopy());
  owner->flagsIs(Adapter::outputHold);
  instanceCopy()->mstiConfigDel("Mst1");
  auto const ended = instance->mstiConfig("Mst1");
  ended->mstiPortConfigIs("Et2");
  sync();
  auto const handler = handlers->copyHandlerIs();
  handler->postAttributeCopyEnq(ended, nullptr, "", "");
  sync();
  handler->externalDestIs(make<Cli::Session::PostCopyAttribute>("", 0, ended, nullptr, "", ""));
  sync();
  owner->flagsIs(0);
  sync();
  expectInStep();
}

// The replica gives its owed removal up for the publisher's next member, which is gone again.
TEST_F(Loss, AMemberThatAReplicaListsAfterItsRemovalIsBackAtBothEnds) {
  connect({}, narrow);
  sync();
  instanceCopy()->mstiConfigNotify("Mst1");
  // These two variables keep the removed entities alive. If one ended, the log would tell of that,
  // and the removal would be settled in another way.
  auto const copy = instanceCopy()->mstiConfigDel("Mst1");
  auto const original = instance->mstiConfigDel("Mst1");
  instance->mstiConfigIs("Mst1", InstanceId(1));
  instance->mstiConfigDel("Mst1");
  sync();
  expectInStep();
}

// The same, but it is a replica of the replica that brings the member back.
TEST_F(Loss, AMemberThatARelayPutsBackAndRemovesIsBackAtBothEnds) {
  connect({}, narrow);
  sync();
  Bystander bystander(replicas);
  auto const original = instance->mstiConfigDel("Mst1");
  sync();
  bystander.putsBack("Mst1");
  auto const copy = instanceCopy()->mstiConfigDel("Mst1");
  instance->mstiConfigIs("Mst1", InstanceId(1));
  instance->mstiConfigDel("Mst1");
  sync();
  expectInStep();
}

// One replica's write puts a member back, while another one's removal of it is on its way.
TEST_F(Loss, ALateRemovalSparesAMemberThatWasPutBack) {
  start();
  Bystander bystander(published);
  auto const original = instance->mstiConfigDel("Mst1");
  instance->mstiConfigIs("Mst1", InstanceId(1));
  instance->mstiConfigDel("Mst1");
  auto const copy = instanceCopy()->mstiConfigDel("Mst1");
  // The replica's removal is made but still unread. What the bystander puts back is the original
  // itself, the same entity that the removal was meant for, so its identity alone cannot show that
  // the removal is late.
  bystander.putsBack("Mst1");
  ASSERT_EQ(instance->mstiConfig("Mst1"), original);
  sync();
  EXPECT_EQ(instance->mstiConfig("Mst1"), original);
  expectInStep();
}

// The replica was about to say that it takes over the keeping when the member came back.
TEST_F(Loss, AKeptMemberThatCameBackTwiceStillEnds) {
  start();
  Bystander bystander(published);
  auto const original = Mox::watch<Witness>(instance->mstiConfig("Mst1"));
  auto copy = instanceCopy()->mstiConfigDel("Mst1");
  sync();
  for (int i = 0; i < 2; ++i) {
    instance->mstiConfigDel("Mst1");
    bystander.putsBack("Mst1");
  }
  sync();
  // The old copy itself is back, not a new one. exchange() gives up the test's hold in the same
  // step, so that this variable does not keep the copy when the member is removed for good.
  ASSERT_EQ(instanceCopy()->mstiConfig("Mst1"), std::exchange(copy, nullptr));
  instance->mstiConfigDel("Mst1");
  sync();
  EXPECT_FALSE(original->notifier());
}

TEST_F(Loss, AReferenceLeadsToItsOwnersNewCopyWhileTheOldOneKeepsItsMember) {
  auto const other = make<Stp::StpiConfig>("other");
  other->stpiPortConfigIs("Et1")->mstiPortConfigIs(
      InstanceId(1), instance->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  published->entityIs(other);
  start();
  auto const third = make<Mox::Dir>("third");
  Connection relay(replicas, nullptr);
  Connection end(nullptr, third);
  sync(relay, end);
  auto const owner = [&] { return Ptr<Stp::StpiConfig>(third->entity("Mst"))->mstiConfig("Mst1"); };
  auto const old = owner();
  auto const member = old->mstiPortConfig("Et1");
  auto const target = [&] {
    return Ptr<Stp::StpiConfig>(third->entity("other"))
        ->stpiPortConfig("Et1")
        ->mstiPortConfig(InstanceId(1));
  };
  EXPECT_EQ(target(), member);
  replicas->entityDel("Mst");
  // The third directory first loses Mst, then the publisher announces the root to the relay again,
  // then the relay passes its new copy on. `old` is held here, so it lives on with its member, and
  // a reference could wrongly go on leading there.
  sync(relay, end);
  sync();
  sync(relay, end);
  EXPECT_NE(owner(), old);
  EXPECT_EQ(old->mstiPortConfig("Et1"), member);
  EXPECT_NE(target(), member);
  EXPECT_EQ(target(), owner()->mstiPortConfig("Et1"));
}

// More owed removals than a log remembers become a walk. The write comes at each moment of it.
TEST_F(Loss, AWriteOutlivesALaterWalk) {
  start(narrow);
  auto const original = instance->mstiConfig("Mst1");
  bool isWalking = true;
  for (unsigned moment = 0; isWalking && !HasFailure(); ++moment) {
    SCOPED_TRACE(moment);
    fill(*publisher, *port);
    for (int i = 0; i < 1100; ++i) {
      Mox::Name const name = Mox::format("gone%d", i);
      instance->mstiConfigIs(name, InstanceId(2));
      instance->mstiConfigDel(name);
    }
    // Lets the publisher get `moment` reads into the walk. When the last of them moves nothing,
    // the walk is over, and the loop ends after this pass.
    for (unsigned i = 0; i < moment; ++i) isWalking = deliver(*publisher, *replica);
    bool const wanted = !original->enabled();
    instanceCopy()->mstiConfig("Mst1")->enabledIs(wanted);
    sync();
    EXPECT_EQ(original->enabled(), wanted);
    expectInStep();
  }
}

// Too many owed removals become a walk. One that is open has listed the member already.
TEST_F(Loss, ARemovalBehindAnOpenWalkIsNotForgotten) {
  for (int i = 1; i <= 20; ++i) instance->mstiConfigIs(Mox::format("Mst%d", i), InstanceId(1));
  connect(narrow);
  // There is no copy of the root at first, hence the check for null. With six of the 20 members
  // there, the walk has begun and is still open.
  auto const isListed = [&] {
    return instanceCopy() && instanceCopy()->mstiConfig().members() > 5;
  };
  while (!isListed()) ASSERT_TRUE(deliver(*publisher, *replica));
  Mox::Name const listed =
      Stp::StpiConfig::MstiConfigCollection::Iterator(instanceCopy()->mstiConfig())->name();
  auto const held = instance->mstiConfigDel(listed);  // or its end would tell
  for (int i = 0; i < 1100; ++i) {
    Mox::Name const name = Mox::format("gone%d", i);
    instance->mstiConfigIs(name, InstanceId(2));
    instance->mstiConfigDel(name);
  }
  sync();
  EXPECT_FALSE(instanceCopy()->mstiConfig(listed));
  expectInStep();
}

TEST_F(Loss, KeysThatNeverRestDoNotHoldUpTheAttributesBehindThem) {
  auto const config = Stp::configFactory("bridge");
  published->entityIs(config);
  start(narrow);
  config->maxAgeIs(30);  // fills the log
  config->stpiConfigIs("last");
  int rounds = 0;
  for (; !replicaOf<Stp::Config>("bridge")->stpiConfig("last") && rounds < 100; ++rounds) {
    for (char const* const key : {"Et1", "Et2", "Et3"}) {
      // Turns the key over: if it is there it is removed, if not it is made. So the three keys
      // have something new to send in each round.
      if (!config->portConfigDel(key)) config->portConfigIs(key);
    }
    deliver(*publisher, *replica);
  }
  EXPECT_LT(rounds, 100);
}

// A process may keep a member by its mark. That another one takes its place is no reason to end it.
TEST_F(Loss, AMemberThatGivesWayKeepsItsMark) {
  start();
  instance->mstiConfigIs("Mst2", InstanceId(2));
  auto const mine = instanceCopy()->mstiConfigIs("Mst2", InstanceId(3));
  mine->isNondestructingIs(true);
  cross();
  sync();
  EXPECT_EQ(instanceCopy()->mstiConfig("Mst2")->instanceId(), InstanceId(2));
  EXPECT_TRUE(mine->isNondestructing());
  mine->isNondestructingIs(false);
}

// The replica has no such member while the target of its argument is off the log. Then it gets one
// that refers to another copy of the target.
TEST_F(Loss, AMarkedCopyThatIsReplacedOutsideItsCollectionEnds) {
  auto const handlers = make<Stp::MstiConfigCopyHandlerDir>("handlers");
  published->entityIs(handlers);
  auto const handler = handlers->copyHandlerIs();
  auto const target = instance->mstiConfig("Mst1");
  auto const marked = handler->postAttributeCopyIs(1, target, nullptr, "", "");
  marked->isNondestructingIs(true);
  start();
  auto const handlerCopy = replicaOf<Stp::MstiConfigCopyHandlerDir>("handlers")->copyHandler();
  auto const old = Mox::watch<Witness>(handlerCopy->postAttributeCopy(1));
  auto const adapter = target->moxNboAttrLogSaDel(publisher->out());
  // Lists the member again while its target is off the log. The replica cannot be told the
  // argument, so it has to do without the member until the target is back.
  handler->postAttributeCopyNotify(1);
  sync();
  EXPECT_FALSE(handlerCopy->postAttributeCopy(1));
  instanceCopy()->mstiConfigDel("Mst1");
  adapter->doRemountSelf(publisher->out());
  sync();
  EXPECT_TRUE(handlerCopy->postAttributeCopy(1));
  EXPECT_FALSE(old->notifier());
  marked->isNondestructingIs(false);
  sync();
}

TEST_F(Loss, AWriteInQuestionStillCorrectsOneThatIsUnread) {
  start();
  auto const copy = instanceCopy()->mstiConfig("Mst1");
  copy->bridgePriorityIs(Stp::BridgePriority(4096));
  Adapter* const owner = publisher->streamDemuxer().adapter(*instance);
  owner->flagsIs(Adapter::outputHold);
  owner->flagsIs(0);  // walks the members again
  Bytes const walk = written(*publisher);
  Adapter const* const member = replica->streamDemuxer().adapter(*copy);
  // The walk is fed byte by byte, to stop just when the member's write is in question. at() throws
  // if the walk ends before that.
  std::size_t read = 0;
  while (!(member->flags() & Adapter::unconfirmed)) replica->receivedIs({&walk.at(read++), 1});
  // The publisher has not read the first write, 4096. This one has to correct it there, though the
  // rest of the walk still comes in between.
  copy->bridgePriorityIs(Stp::BridgePriority(8192));
  replica->receivedIs(std::span(walk).subspan(read));
  sync();
  expectInStep();
}

// The copy ends when its last write is out, and its reactor ends the connection that writes it.
TEST_F(Loss, NothingIsLeftToSendOfAConnectionThatAReactorHasEnded) {
  struct Closer : Stp::MstiConfig::Notifiee {
    Closer() { isWeakReferenceIs(true); }
    void onZeroReferences() override { *connection = nullptr; }
    std::unique_ptr<Connection>* connection;
  };
  start(narrow);
  auto copy = instanceCopy()->mstiConfigDel("Mst1");
  auto const closer = Mox::watch<Closer>(copy);
  closer->connection = &replica;
  sync();
  fill(*replica, *portCopy());
  // Writes through the test's last reference and lets go of it at the end of the statement. The
  // log is full, so the write is still owed and the copy has to wait for it.
  std::exchange(copy, nullptr)->enabledIs(true);
  // Makes room as if all had been sent. The next toSend() takes up the owed write, the copy ends,
  // and the reactor destroys the connection within that very call, which must then answer with
  // nothing.
  replica->out()->sentIs(replica->out()->bytes().size());
  EXPECT_TRUE(replica->toSend().empty());
  EXPECT_FALSE(replica);
}

TEST_F(Loss, ACopyThatThePublisherKeepsEndsOnlyWhenItsWritesAreOut) {
  start(narrow);
  auto const original = instance->mstiConfig("Mst1");
  auto copy = instanceCopy()->mstiConfigDel("Mst1");
  auto const witness = Mox::watch<Witness>(copy);
  sync();
  fill(*replica, *portCopy());
  std::exchange(copy, nullptr)->enabledIs(true);
  sync();
  EXPECT_TRUE(original->enabled());
  EXPECT_FALSE(witness->notifier());
}

}  // namespace
