// A replica says when it is whole, and no sooner.

#include <sys/socket.h>
#include <unistd.h>

#include "Stp/StpCopy.h"
#include "tests/Records.h"
#include "tests/models/Cabling.h"

namespace {

using Stp::InstanceId;
using test::Bytes;
using test::Connection;
using test::make;
using test::Ptr;

/// Writes down what the reactors of a directory hear.
struct Diary : Mox::Dir::Notifiee {
  // The sign comes from what the directory holds at the time of the call, not from the kind of
  // event. A name that is found gives "+Mst ", and one that is gone gives "-Mst ".
  void onEntity(Mox::Name name) override {
    text += (notifier()->entity(name) ? "+" : "-") + std::string(name.data()) + " ";
  }
  // A name without an entry is written as "=part" too, so "=whole" means that the entry is there
  // and is synchronized at this very moment.
  void onSynchronized(Mox::Name name) override {
    Ptr<Mox::Dir::Entry> const entry = notifier()->entry(name);
    text += name.data() + std::string(entry && entry->isSynchronized() ? "=whole " : "=part ");
  }
  void onAllSynchronized() override { text += notifier()->isSynchronized() ? "all " : "not all "; }

  // The exchange leaves the text empty, so each call returns only what has been heard since the
  // one before. Some tests call it just to forget what came earlier.
  std::string take() { return std::exchange(text, {}); }
  std::string text;
};

/// Looks at each root when it is called whole.
struct Judge : Mox::Dir::Notifiee {
  // The verdict runs inside the notification, so it sees the replicas just as they are when the
  // root is called whole. Whoever watches with a Judge must set the verdict before a root can
  // become whole, since calling an empty std::function throws.
  void onSynchronized(Mox::Name name) override {
    Ptr<Mox::Dir::Entry> const entry = notifier()->entry(name);
    if (entry && entry->isSynchronized() && !isAbsent) verdict(name);
  }

  std::function<void(Mox::Name)> verdict;
  // While this is set, roots may become whole without being judged. A test sets it for a record
  // that may have been written before the latest change, and so may speak truly of an older state.
  bool isAbsent = false;
};

// Publishes two roots, "Mst" and "Vl", where the first refers to a port of its own and to a port
// inside the second. A test drives both ends by hand, so it can stop, change or cut the talk
// between two records.
class Wholeness : public test::LogTest {
 protected:
  Wholeness() {
    // The cost of 77 serves as a mark. A test that finds it in the copy knows that the contents of
    // the port have arrived, and not merely its name or a reference to it.
    auto const port = instance->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
    port->intPathCostIs(Stp::PathCost(77));
    auto const settings = instance->stpiPortConfigIs("Et1");
    settings->mstiPortConfigIs(InstanceId(1), port);
    settings->mstiPortConfigIs(InstanceId(2),
                               other->mstiConfigIs("Mst2", InstanceId(2))->mstiPortConfigIs("Et1"));
    // Both roots enter the directory when their references are complete, so a test that connects
    // afterwards gets all of this as first state and not as later changes.
    published->entityIs(instance);
    published->entityIs(other);
  }
  // It takes the directory as an argument because Relay asks the same of the copies of its
  // follower. A root that is missing counts as not whole.
  static bool isWholeIn(Mox::Dir const& copies, char const* name) {
    Ptr<Mox::Dir::Entry> const entry = copies.entry(name);
    return entry && entry->isSynchronized();
  }
  bool isWhole(char const* name) const { return isWholeIn(*replicas, name); }
  /// Hands so many of the publisher's bytes to the replica, and all that it answers.
  void take(std::size_t most) {
    auto const bytes = publisher->toSend();
    // The limit counts bytes, so a portion may end in the middle of a record, unlike with
    // deliver(). If fewer bytes are waiting, all of them go: with most = 30 and 12 waiting, 12 are
    // handed over.
    std::size_t const size = std::min(bytes.size(), most);
    replica->receivedIs(bytes.first(size));
    publisher->sentIs(size);
    deliver(*replica, *publisher);
  }
  /// Moves a record after the other until the condition holds. False if the talk ends before.
  template <class Condition>
  bool until(Condition&& holds) {
    // The condition is asked before each move, the first one included. Tests rely on this and make
    // their changes inside the condition, which gives one round of changes for each record moved.
    while (!holds()) {
      // The publisher goes first. An answer of the replica moves only when the publisher has
      // nothing to deliver, and the talk has ended when neither side has anything.
      if (!deliver(*publisher, *replica) && !deliver(*replica, *publisher)) return false;
    }
    return true;
  }

  /// So many lanes have arrived, and their speed of 7.
  static void expectLanes(Cabling::Port const& port, unsigned count) {
    // The count alone would also be met by lanes that have come without their contents. The speed
    // of each shows that those have arrived as well.
    EXPECT_EQ(port.lane().members(), count);
    using Lanes = std::remove_cvref_t<decltype(port.lane())>;
    for (Lanes::IteratorConst at(port.lane()); at; at.advance()) EXPECT_EQ(at->speed(), 7u);
  }

  // The fixture keeps its own references to both roots. They outlive their removal from the
  // directory, and a test can put the very same entity back.
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::StpiConfig> const other = make<Stp::StpiConfig>("Vl");
  Ptr<Diary> const diary = Mox::watch<Diary>(replicas);
};

TEST_F(Wholeness, IsHeardOnceAllHasArrived) {
  // With much room a lot can be written in one go, and with room 1 the state goes out bit by bit.
  // The same promises must hold for both.
  for (std::size_t const room : {1 << 16, 1}) {
    connect({.room = room});
    EXPECT_TRUE(until([&] { return isWhole("Mst"); }));
    auto const settings = replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1");
    ASSERT_TRUE(settings->mstiPortConfig(InstanceId(1)));
    EXPECT_EQ(settings->mstiPortConfig(InstanceId(1))->intPathCost(), Stp::PathCost(77));
    // This port belongs to "Vl", which need not be whole yet. The reference must lead somewhere
    // all the same before "Mst" may be called whole.
    EXPECT_TRUE(settings->mstiPortConfig(InstanceId(2)));
    EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
    expectInStep();
    EXPECT_TRUE(isWhole("Vl"));
    // Being synchronized is said of the end that receives. The publisher gets no first state from
    // its peer here, so it does not claim to have one.
    EXPECT_FALSE(publisher->isSynchronized());

    // One that comes later is whole some time after it is there.
    published->entityIs(make<Stp::PortConfig>("Et9"));
    EXPECT_TRUE(until([&] { return bool(replicas->entity("Et9")); }));
    // The loop above stops at the first record after which "Et9" is there. With much room it is
    // whole by then, while with room 1 the word that it is whole is still to come.
    EXPECT_EQ(isWhole("Et9"), room != 1);
    sync();
    EXPECT_TRUE(isWhole("Et9"));
    published->entityDel("Et9");
    sync();
    cut();
    // A cut leaves the replicas standing, so they are removed by hand. Otherwise the second pass
    // would begin with the copies of the first one.
    replicas->entityDelAll();
  }
}

TEST_F(Wholeness, EndsWithTheConnectionAndComesAgainThoughNothingHasChanged) {
  connect();
  sync();
  EXPECT_EQ(diary->take(), "+Mst +Vl Vl=whole Mst=whole all ");
  cut();
  // The directory speaks first and its roots follow. No "-" appears, because the copies stay where
  // they are and merely cease to be whole.
  EXPECT_EQ(diary->take(), "not all Mst=part Vl=part ");
  EXPECT_FALSE(replicas->isSynchronized());
  connect();
  sync();
  // No "+" appears this time, since both roots are still there from the first connection. Being
  // whole belongs to the connection, so it is said anew even though the contents are the same.
  EXPECT_EQ(diary->take(), "Vl=whole Mst=whole all ");
}

TEST_F(Wholeness, IsHeardAgainOfARootThatEitherEndTakesOutAndPutsBack) {
  connect();
  sync();
  diary->take();
  published->entityDel("Mst");
  sync();
  published->entityIs(instance);
  sync();
  // Neither "all" nor "not all" is heard. A root that goes and comes back does not unsettle what
  // has been said of the directory as a whole.
  EXPECT_EQ(diary->take(), "-Mst +Mst Mst=whole ");
  // The replica's end takes the root out and puts it straight back, and nothing is delivered in
  // between. That it is whole must therefore be known locally, without another word from the
  // publisher.
  replicas->entityIs(replicas->entityDel("Mst"));
  EXPECT_EQ(diary->take(), "-Mst +Mst Mst=whole ");
}

// The cut comes at each moment of a first state.
TEST_F(Wholeness, DoesNotComeOfTwoHalves) {
  bool isCutShort = true;
  // Each pass delivers one record more than the last, until a delivery finds nothing left to move.
  // That pass still runs to its end, so the complete first state is tested too.
  for (unsigned moment = 0; isCutShort; ++moment) {
    SCOPED_TRACE(moment);
    connect({.room = 1});
    for (unsigned i = 0; i < moment; ++i) isCutShort = deliver(*publisher, *replica);
    // For two bools, "less or equal" reads as "implies". If the replica says that all is whole,
    // both roots must be, while both may be whole before it says so.
    EXPECT_LE(replica->isSynchronized(), isWhole("Mst") && isWhole("Vl"));
    cut();
    EXPECT_FALSE(isWhole("Mst") || isWhole("Vl") || replicas->isSynchronized());
    // The new connection finds the half that the first one left behind. What was there already
    // must not count towards the new first state, so the reference is checked as soon as "Mst" is
    // called whole.
    connect({.room = 1});
    EXPECT_TRUE(until([&] { return isWhole("Mst"); }));
    EXPECT_TRUE(
        replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)));
    cut();
    replicas->entityDelAll();
  }
}

// It is that of a root, or of an orphan to which the root refers. It changes always, or once while
// it is on its way.
TEST_F(Wholeness, WaitsForALongTextAndNotForOneThatChangesAgainAndAgain) {
  constexpr int always = -1;
  published->entityDelAll();
  for (bool const isOrphans : {false, true}) {
    // The moments are -1, 2, 5, 8, 11, 14 and 17. The first of them stands for a text that changes
    // at each turn, and the others for a single change after so many records.
    for (int moment = always; moment < 18; moment += 3) {
      SCOPED_TRACE(testing::Message() << isOrphans << ", moment " << moment);
      auto const port = Cabling::portFactory("port");
      port->peerIs(Cabling::portFactory("orphan"));
      published->entityIs(port);
      // The long text sits either on the root itself or on the orphan behind it. The root that is
      // waited for is "port" in both cases.
      auto const holder = isOrphans ? port->peer() : port;
      std::string text(300'000, 'a');
      holder->labelIs(text.c_str());
      connect({.room = 1});
      int turn = 0;
      EXPECT_TRUE(until([&] {
        // For moment 5 the sixth call makes the change, after five records have moved. With
        // "always" the left side of the condition already holds, so the turns are not counted and
        // the text grows by one letter at each call.
        if (moment == always || turn++ == moment) holder->labelIs((text += 'b').c_str());
        return isWhole("port");
      }));
      auto const copy = replicaOf<Cabling::Port>("port");
      // A text that changed once must have arrived in its last form. One that changes at each turn
      // was changed again just before the last look at the root, with no delivery in between, so
      // the copy has to be behind.
      EXPECT_EQ((isOrphans ? copy->peer() : copy)->label() == text.c_str(), moment != always);
      if (isOrphans && moment == always) {  // it rests now
        auto const next = Cabling::portFactory("next");
        // A second root now refers to the same orphan, whose text has stopped changing. This root
        // has to wait for the latest text, which then also shows through the copy of the first
        // root.
        next->peerIs(holder);
        published->entityIs(next);
        EXPECT_TRUE(until([&] { return isWhole("next"); }));
        EXPECT_EQ(copy->peer()->label(), text.c_str());
      }
      cut();
      published->entityDelAll();
      replicas->entityDelAll();
    }
  }
}

TEST_F(Wholeness, ComesThoughThePublisherNeverStopsChanging) {
  connect({.room = 1});
  unsigned round = 0;
  EXPECT_TRUE(until([&] {
    ++round;
    auto const msti = instance->mstiConfigIs("Mst1", InstanceId(1));
    msti->enabledIs(round % 2);
    msti->mstiPortConfigIs("Et1")->enabledNonceIs(round);
    msti->mstiPortConfigIs(Mox::format("new%u", round));
    // A port lives for three rounds: in round 5, "new2" goes while "new3", "new4" and "new5" stay.
    // There is always something new to tell, yet the amount of state does not grow.
    if (round > 3) msti->mstiPortConfigDel(Mox::format("new%u", round - 3));
    // The instance of the round before goes and a new one comes. In round 1 this names "gone0",
    // which does not exist, so removing an unknown name has to be harmless here.
    instance->mstiConfigDel(Mox::format("gone%u", round - 1));
    instance->mstiConfigIs(Mox::format("gone%u", round), InstanceId(3));
    // The bound on the rounds ends the loop if the replica does not get there. The check below
    // then reports it, where the loop would otherwise go on for as long as there are changes.
    return replica->isSynchronized() || round == 10'000;
  }));
  EXPECT_LT(round, 1000u);
}

// Each time that the reader has taken a few bytes, an instance with its ports is made anew.
TEST_F(Wholeness, ComesThoughInstancesAreReplacedInTurn) {
  // The instances below "replaced" are made anew in turn, and the "resting" ones behind them are
  // built once. In the last case "Mst0" is replaced after each portion, while "Mst1" to "Mst10"
  // stay as they are.
  struct {
    std::size_t room, taken;
    unsigned replaced, resting, ports;
    std::uint64_t most;  // records
  } const cases[] = {
      {1, 60, 2, 0, 0, 2000}, {500, 60, 8, 0, 0, 2000}, {1 << 16, 4096, 1, 10, 64, 40000}};
  for (auto const& each : cases) {
    SCOPED_TRACE(each.room);
    auto const build = [&](unsigned i) {
      // Removing it first makes the next line create another entity under the same name. Without
      // this the old one would merely be looked up and changed.
      instance->mstiConfigDel(Mox::format("Mst%d", i));
      auto const msti = instance->mstiConfigIs(Mox::format("Mst%d", i), InstanceId(1));
      for (unsigned port = 0; port < each.ports; ++port) {
        msti->mstiPortConfigIs(Mox::format("Et%d", port))->enabledIs(true);
      }
    };
    for (unsigned i = 0; i < each.replaced + each.resting; ++i) build(i);
    connect({.room = each.room});
    for (unsigned turn = 0; !replica->isSynchronized(); ++turn) {
      take(each.taken);
      // With two to replace, turn 5 builds instance 1 and turn 6 builds instance 0. One of them is
      // therefore replaced while the first state is still being read.
      build(turn % each.replaced);
      // The loop has no other end than the replica being synchronized, so this limit turns a first
      // state that keeps starting over into a failure.
      ASSERT_LT(replica->counters().received, each.most);
    }
    cut();
    replicas->entityDelAll();
  }
}

// They are removed at each moment of a first state, with more or less of it on its way.
TEST_F(Wholeness, DoesNotComeWithHalfOfWhatHasBeenRemoved) {
  published->entityDelAll();
  auto const root = make<Stp::StpiConfig>("Mst");
  published->entityIs(root);
  auto const msti = root->mstiConfigIs("Mst1", InstanceId(1));
  for (std::size_t const room : {1, 1000}) {
    bool isCutShort = true;
    for (unsigned moment = 0; isCutShort; ++moment) {
      SCOPED_TRACE(testing::Message() << room << " bytes of room, moment " << moment);
      // The pass before has removed these ports, so "Et2" to "Et9" are made again and each pass
      // starts with the same contents.
      for (int port = 2; port < 10; ++port) {
        msti->mstiPortConfigIs(Mox::format("Et%d", port))->intPathCostIs(Stp::PathCost(77));
      }
      connect({.room = room});
      for (unsigned i = 0; i < moment; ++i) take(30);
      // It is taken before the removal. Once the root is whole by this moment, the sweep has
      // covered the whole first state and ends after this pass.
      isCutShort = !isWhole("Mst");
      // The root is called whole in the middle of these removals, so the copy may still have some
      // of the ports. The check below asks only that each one it has is complete.
      for (int port = 9; port > 1; --port) msti->mstiPortConfigDel(Mox::format("Et%d", port));
      while (!isWhole("Mst")) take(30);
      auto const copy = replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1");
      using Ports = std::remove_cvref_t<decltype(copy->mstiPortConfig())>;
      for (Ports::IteratorConst at(copy->mstiPortConfig()); at; at.advance()) {
        EXPECT_EQ(at->intPathCost(), Stp::PathCost(77)) << at->name();
      }
      cut();
      replicas->entityDelAll();
    }
  }
}

// The root that named it first goes, while its text is on its way.
TEST_F(Wholeness, OfAllThatIsPublishedWaitsForAnOrphanOfARootThatHasGone) {
  auto const orphan = Stp::configFactory("alone");
  orphan->bridgeNameIs(std::string(300'000, 'a').c_str());
  auto const roots = {"first", "second"};
  // Either root may be the one that named the orphan first, so the test removes each of them in
  // turn and leaves the other as the only way to it.
  for (char const* const leaves : roots) {
    for (char const* const name : roots) {
      auto const root = Stp::stpConfigCopyHandlerDirFactory(name);
      root->copyHandlerIs()->externalDestIs(orphan);
      published->entityIs(root);
    }
    connect({.room = 1});
    // It looks through both roots, as one of them goes during the test. The result is null until a
    // root, its handler and the reference have all arrived.
    auto const copy = [&]() -> Ptr<Stp::Config> {
      for (char const* const name : roots) {
        auto const root = replicaOf<Stp::StpConfigCopyHandlerDir>(name);
        auto const handler = root ? root->copyHandler() : nullptr;
        if (handler && handler->externalDest()) return Ptr<Stp::Config>(handler->externalDest());
      }
      return nullptr;
    };
    // The reference has arrived but the long text has not yet, so the root that is removed next
    // leaves while the orphan is only half told.
    EXPECT_TRUE(until([&] { return copy() != nullptr; }));
    published->entityDel(leaves);
    EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
    ASSERT_TRUE(copy());
    EXPECT_EQ(copy()->bridgeName(), orphan->bridgeName());
    cut();
    replicas->entityDelAll();
  }
}

// It comes behind the listing, and leaves when half of it has arrived. Another root refers to it.
TEST_F(Wholeness, OfAllThatIsPublishedWaitsForARootThatHasLeft) {
  auto const stays = Cabling::portFactory("stays"), leaves = Cabling::portFactory("leaves");
  for (int i = 0; i < 100; ++i) leaves->laneIs(Mox::format("%d", i))->speedIs(7);
  published->entityIs(stays);
  connect({.room = 1});
  EXPECT_TRUE(until([&] { return replicas->entity("stays") != nullptr; }));
  published->entityIs(leaves);
  // This reference keeps "leaves" reachable after it has left the directory. From then on it is an
  // orphan, which has to be completed before all can be called whole.
  stays->peerIs(leaves);
  // It follows the copy of "stays" without asking whether that is there, so it may be called only
  // after the wait above.
  auto const copy = [&] { return replicaOf<Cabling::Port>("stays")->peer(); };
  // One lane is enough to know that the first state of "leaves" has begun. With room 1 the rest of
  // its 100 lanes are still to come.
  EXPECT_TRUE(until([&] { return copy() && copy()->lane().members(); }));
  published->entityDel("leaves");
  EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
  expectLanes(*copy(), 100);
}

// The first orphan has been listed when it comes to refer to the second one.
TEST_F(Wholeness, OfAllThatIsPublishedWaitsForAnOrphanOfAnOrphan) {
  auto const first = make<Stp::StpiPortConfig>("first");
  auto const second = make<Stp::MstiPortConfig>("second");
  second->intPathCostIs(Stp::PathCost(77));
  // This member serves as a signal. When the copy has it, the contents of the first orphan have
  // been listed, and what is added later comes as a change behind them.
  first->mstiPortConfigIs(InstanceId(1), make<Stp::MstiPortConfig>("known"));
  auto const root = Stp::stpConfigCopyHandlerDirFactory("handlers");
  root->copyHandlerIs()->externalDestIs(first);
  published->entityIs(root);
  connect({.room = 1});
  // Each link may still be missing: the root, its handler, the orphan or its member. Any gap gives
  // null, so a wait can ask for this from the first record on.
  auto const target = [&](int number) -> Ptr<Stp::MstiPortConfig> {
    auto const copy = replicaOf<Stp::StpConfigCopyHandlerDir>("handlers");
    auto const handler = copy ? copy->copyHandler() : nullptr;
    Ptr<Stp::StpiPortConfig> const holder(handler ? handler->externalDest() : nullptr);
    return holder ? holder->mstiPortConfig(InstanceId(number)) : nullptr;
  };
  EXPECT_TRUE(until([&] { return target(1) != nullptr; }));
  first->mstiPortConfigIs(InstanceId(2), second);
  EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
  ASSERT_TRUE(target(2));
  // The second orphan is reached through the first one only. Its cost shows that the replica
  // waited for the contents and not just for the reference.
  EXPECT_EQ(target(2)->intPathCost(), Stp::PathCost(77));
}

TEST_F(Wholeness, EndsWhenPumpFindsThatThePeerHasLeft) {
  int sockets[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
  connect();
  // Both ends are pumped in turn by this one thread, so neither call may wait for the other side.
  // Five rounds are enough for this small first state, as the diary shows below.
  for (int i = 0; i < 5; ++i) {
    EXPECT_TRUE(publisher->pump(sockets[0]));
    EXPECT_TRUE(replica->pump(sockets[1]));
  }
  EXPECT_EQ(diary->take(), "+Mst +Vl Vl=whole Mst=whole all ");
  close(sockets[0]);
  // The replica learns of the end only by pumping. The call goes on returning true until it finds
  // that the other socket is closed, and the roots lose their state then.
  while (replica->pump(sockets[1])) {
  }
  EXPECT_EQ(diary->take(), "not all Mst=part Vl=part ");
  EXPECT_FALSE(replica->isSynchronized());
  EXPECT_TRUE(replica->isClosed());
  close(sockets[1]);
}

// What cannot be written now is no part of the first state.
TEST_F(Wholeness, DoesNotWaitForWhatIsHeldDetachedTooLongOrUnpublished) {
  auto const hidden = make<Stp::StpiConfig>("hidden");
  auto const settings = instance->stpiPortConfigIs("Et1");
  // The settings are published, but the instance that owns this port is not, so there is nothing
  // that could announce the port to the peer.
  settings->mstiPortConfigIs(InstanceId(3),
                             hidden->mstiConfigIs("Mst3", InstanceId(3))->mstiPortConfigIs("Et1"));
  auto const config = Stp::configFactory("bridge");
  // This is one character more than a text may have, so it cannot be sent. Its bridge must become
  // whole without it.
  config->bridgeNameIs(std::string(Mox::NboAttrLog::maxText + 1, 'a').c_str());
  config->portConfigIs("Et1");
  published->entityIs(config);
  connect({.room = 1});
  // The fixture's reference leads to a port of this one.
  auto const held = instance->mstiConfig("Mst1")->moxNboAttrLogSaIs(Mox::StreamAdapter::outputHold,
                                                                    0, publisher->out(), nullptr);
  sync();
  EXPECT_TRUE(replica->isSynchronized());
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  // The instance itself has come as a member of "Mst", but its own contents are held back.
  // Although they are missing, the replica has been called synchronized above.
  EXPECT_FALSE(copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  held->flagsIs(0);
  sync();
  // Once the hold is lifted, the member arrives and the waiting reference finds it. Both paths
  // have to lead to one and the same copy.
  EXPECT_EQ(copy->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)),
            copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  for (char const* const name : {"Mst", "Vl", "bridge"}) EXPECT_TRUE(isWhole(name)) << name;

  // A root that is detached is no longer in step, and the others stay whole.
  auto const adapter = other->moxNboAttrLogSaDel(publisher->out());
  sync();
  EXPECT_FALSE(isWhole("Vl"));
  EXPECT_TRUE(isWhole("Mst"));
  // The adapter that was handed back on removal is mounted again, and the root becomes whole anew
  // on the same connection.
  adapter->doRemountSelf(publisher->out());
  sync();
  EXPECT_TRUE(isWhole("Vl"));
}

// Its owner was going to, but is held, and ends at the follower first.
TEST_F(Wholeness, DoesNotWaitForAMemberThatNobodyIsGoingToAnnounce) {
  connect();
  sync();
  // The owner is held before the member is made, so it cannot announce the member. The member then
  // gets an adapter of its own that may write.
  publisher->streamDemuxer().adapter(*instance)->flagsIs(Mox::StreamAdapter::outputHold);
  auto const member = instance->mstiConfigIs("Mst9", InstanceId(9));
  member->moxNboAttrLogSaIs(0, 0, publisher->out(), nullptr);
  published->entityDel("Mst");
  // The follower drops its copy of the owner as well, so the announcement that was owed has no
  // place left to arrive at.
  replicas->entityDel("Mst");
  sync();
  auto const next = make<Stp::StpiConfig>("next");
  // The new root refers to a port of that unannounced member. It must become whole even though the
  // reference cannot be resolved by anything that is still to come.
  next->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(9), member->mstiPortConfigIs("Et1"));
  published->entityIs(next);
  sync();
  EXPECT_TRUE(isWhole("next"));
}

// The follower has refused it, so it is owed for good.
TEST_F(Wholeness, DoesNotWaitForARefusedMemberThatIsHeldOrOffForAMoment) {
  struct Picky : Stp::Input::Config {
    using Config::Config;
    // Returning null is how the copy turns a member down. All other names go on to the base class
    // and are made as usual.
    Ptr<Stp::Input::PortConfig> portConfigIs(Mox::Name name) override {
      return name == "refused" ? nullptr : Config::portConfigIs(name);
    }
  };
  auto const bridge = Stp::Input::configFactory("bridge");
  auto const refused = bridge->portConfigIs("refused");
  for (int i = 0; i < 100; ++i) bridge->portConfigIs(Mox::format("Et%d", i));
  published->entityIs(bridge);
  // The replica has this entity under the same name before the connection starts, so the state of
  // the bridge is received by a copy that refuses one port.
  replicas->entityIs(make<Picky>("bridge"));
  connect({.room = 1});
  auto const adapter = [&] { return refused->moxNboAttrLogSa(publisher->out()); };
  while (!adapter() || !adapter()->entityId()) take(100);
  while (adapter()->entityId()) take(100);
  // By now the member has been given an id and has lost it again, which is how the refusal shows
  // at the publisher. Holding and switching it off for a moment must not make the root wait for it
  // anew.
  adapter()->flagsIs(Mox::StreamAdapter::outputHold);
  adapter()->flagsIs(0);
  adapter()->hasNotificationActiveIs(false);
  adapter()->hasNotificationActiveIs(true);
  // The hundred other ports are still on their way, so the root may not be called whole merely
  // because the refused one is out of the count.
  EXPECT_FALSE(isWhole("bridge"));
  sync();
  EXPECT_TRUE(isWhole("bridge") && replica->isSynchronized());
}

// Each of the two must wait for what the member still lacks.
TEST_F(Wholeness, OfAMemberThatIsARootToo) {
  auto msti = instance->mstiConfig("Mst1");
  for (int i = 0; i < 50; ++i) msti->mstiPortConfigIs(Mox::format("Et%d", i))->enabledNonceIs(9);
  published->entityIs(msti);
  for (std::size_t const room : {1 << 16, 1}) {
    // The same connection is stopped at two different points: when the owner is called whole, and
    // when its member is called whole as a root. The member has to be complete at either.
    for (char const* const name : {"Mst", "Mst1"}) {
      SCOPED_TRACE(name);
      replicas->entityDelAll();
      connect({.room = room});
      EXPECT_TRUE(until([&] { return isWhole(name); }));
      auto const copy = replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1");
      // The member and the root are one entity for the publisher, and they must be one for the
      // replica as well, not two copies of equal contents.
      EXPECT_EQ(replicas->entity("Mst1"), copy);
      // The ports are "Et0" to "Et49". The "Et1" of the fixture is one of them, so there are 50
      // and not 51.
      EXPECT_EQ(copy->mstiPortConfig().members(), 50u);
      for (int i = 0; i < 50; ++i) {
        EXPECT_EQ(copy->mstiPortConfig(Mox::format("Et%d", i))->enabledNonce(), 9u);
      }
      sync();
      EXPECT_TRUE(replica->isSynchronized());
      cut();
    }
  }

  // It goes in the middle of its first state.
  connect({.room = 1});
  take(200);
  published->entityDel("Mst1");
  instance->mstiConfigDel("Mst1");
  // The test gives up its own reference too, so that it does not keep the instance alive after
  // both removals.
  msti = nullptr;
  sync();
  EXPECT_TRUE(replica->isSynchronized());
  expectInStep();
}

// Each is part of the other's first state: the port has named the switch, which then comes as a
// root of its own and lists the port.
TEST_F(Wholeness, ComesThoughAMemberRefersToItsOwner) {
  auto const owner = Cabling::switchFactory("switch");
  auto const port = owner->portIs("port");
  port->ownerIs(owner);
  for (int i = 0; i < 100; ++i) owner->laneIs(Mox::format("%d", i));
  published->entityIs(port);
  connect({.room = 1});
  // The publisher has come to the switch through the reference of the port alone. Only after that
  // is the switch published, so it becomes a root while it is already being told of.
  EXPECT_TRUE(until([&] { return owner->moxNboAttrLogSa(publisher->out()) != nullptr; }));
  published->entityIs(owner);
  EXPECT_TRUE(until([&] { return replicas->entity("switch") != nullptr; }));
  // The port changes again while each of the two is waiting for the other's first state. That must
  // not leave both waiting for good.
  port->laneIs("late");
  EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
  port->ownerIs(nullptr);  // or the two would live for ever, at either end
  sync();
}

// The switch that holds the port is published when half of that has come, and lists it anew.
TEST_F(Wholeness, WaitsForAnOrphanThoughItsRootBeginsAnew) {
  constexpr unsigned lanes = 1000;
  auto const owner = Cabling::switchFactory("switch");
  auto const port = owner->portIs("port");
  port->peerIs(Cabling::portFactory("peer"));
  for (unsigned i = 0; i < lanes; ++i) port->peer()->laneIs(Mox::format("%u", i))->speedIs(7);
  published->entityIs(port);
  connect({.room = 300});
  auto const copy = [&] { return replicaOf<Cabling::Port>("port"); };
  // At least one lane of the peer is there, while with 300 bytes of room most of the 1000 are
  // still to come. Publishing the owner now lists the port a second time.
  EXPECT_TRUE(until([&] { return copy() && copy()->peer() && copy()->peer()->lane().members(); }));
  published->entityIs(owner);
  EXPECT_TRUE(until([&] { return isWhole("port"); }));
  ASSERT_TRUE(copy()->peer());
  // The new listing of the port does not excuse it from what its orphan still owed under the old
  // one.
  EXPECT_EQ(copy()->peer()->lane().members(), lanes);
}

// What is on its way belongs to each of the roots that it is a part of. It is changed at each
// moment.
TEST_F(Wholeness, WaitsForWhatBelongsToOtherRootsAsWell) {
  using Adapter = Mox::StreamAdapter;
  // These are declared outside the loops because the changes below capture them by reference. Each
  // pass assigns new entities, and the same functions then act on those.
  Ptr<Cabling::Switch> owner;
  Ptr<Cabling::Port> port, peer;
  // It is null as long as the publisher has not come to the port. The changes that work on the
  // adapter then do nothing, which happens at the earliest moments.
  auto const adapter = [&] { return port->moxNboAttrLogSa(publisher->out()); };
  auto const addLane = [&] { port->laneIs("late")->speedIs(7); };
  std::pair<char const*, std::function<void()>> const changes[] = {
      {"it becomes a root", [&] { published->entityIs(port); }},
      {"it becomes a root and gets a member",
       [&] {
         published->entityIs(port);
         addLane();
       }},
      {"it becomes a root and leaves its owner, and another root refers to it",
       [&] {
         published->entityIs(port);
         owner->portDel("port");
         peer->peerIs(port);
       }},
      {"it is held for a moment",
       [&] {
         if (!adapter()) return;
         // Nothing is delivered between the two lines, so the peer cannot notice the hold. It must
         // not shorten what the roots wait for.
         adapter()->flagsIs(Adapter::outputHold);
         adapter()->flagsIs(0);
       }},
      {"it gets a member while its adapter is off",
       [&] {
         if (!adapter()) return;
         // The lane is added while the adapter hears no changes. It has to be found when the
         // adapter is switched on again, before a root with this port may be called whole.
         adapter()->hasNotificationActiveIs(false);
         addLane();
         adapter()->hasNotificationActiveIs(true);
       }},
  };
  auto const judge = Mox::watch<Judge>(replicas);
  judge->verdict = [&](Mox::Name name) {
    // The peer is not judged, as it refers to the port only in one of the changes.
    if (name == "peer") return;
    Ptr<Cabling::Switch> const root(replicas->entity(name));
    // For "switch" the port is looked up as its member. For "port" the cast to a switch gives
    // null, and the root itself is taken.
    Ptr<Cabling::Port> const copy = root ? root->port("port") : replicaOf<Cabling::Port>("port");
    // The copy may be missing only if the switch is judged and its original no longer has the
    // port. Otherwise the two ends would disagree about who owns it.
    ASSERT_EQ(copy == nullptr, !owner->port("port") && name == "switch");
    if (!copy) return;
    EXPECT_EQ(copy->label(), port->label());
    expectLanes(*copy, port->lane().members());
  };
  for (unsigned run = 0; run < 2 * std::size(changes); ++run) {
    // Each change takes two runs, one without and one with the port published beforehand. Run 7 is
    // change 3, the short hold, with the port being a root already.
    auto const& [what, change] = changes[run / 2];
    bool const isRootAlready = run % 2;
    bool isCutShort = true;
    for (unsigned moment = 0; isCutShort; ++moment) {
      SCOPED_TRACE(testing::Message() << what << ", " << isRootAlready << ", moment " << moment);
      published->entityDelAll();
      replicas->entityDelAll();
      // The change of the last pass may have moved, published or extended the port, so each moment
      // starts with new entities and an empty replica.
      owner = Cabling::switchFactory("switch");
      peer = Cabling::portFactory("peer");
      port = owner->portIs("port");
      port->labelIs(std::string(70'000, 'a').c_str());
      for (int i = 0; i < 3; ++i) port->laneIs(Mox::format("%d", i))->speedIs(7);
      published->entityIs(owner);
      published->entityIs(peer);
      if (isRootAlready) published->entityIs(port);
      connect({.room = 1});
      for (unsigned i = 0; i < moment; ++i) isCutShort = deliver(*publisher, *replica);
      change();
      // The record that is next may have been written before the change. If it calls a root whole,
      // that is true of the older state, and comparing it with the changed port would be wrong.
      judge->isAbsent = true;
      deliver(*publisher, *replica);  // a word may have been on its way already
      judge->isAbsent = false;
      sync();
      EXPECT_TRUE(replica->isSynchronized());
    }
  }
}

// Two roots refer to one orphan, and the second one comes while that is on its way.
TEST_F(Wholeness, WaitsForAnOrphanThatAnotherRootHasNamed) {
  for (bool const isLate : {false, true}) {  // the first root has been whole before it did
    bool isCutShort = true;
    for (unsigned moment = 0; isCutShort; ++moment) {
      SCOPED_TRACE(testing::Message() << isLate << ", moment " << moment);
      published->entityDelAll();
      replicas->entityDelAll();
      auto const orphan = Cabling::portFactory("orphan");
      orphan->labelIs(std::string(100'000, 'a').c_str());
      for (int i = 0; i < 3; ++i) orphan->laneIs(Mox::format("%d", i))->speedIs(7);
      auto const first = Cabling::portFactory("first"), second = Cabling::portFactory("second");
      second->peerIs(orphan);
      published->entityIs(first);
      connect({.room = 1});
      // In the late case the first root is complete before it refers to the orphan, so the orphan
      // comes as a later change and not as part of a first state.
      if (isLate) sync();
      first->peerIs(orphan);
      for (unsigned i = 0; i < moment; ++i) isCutShort = deliver(*publisher, *replica);
      published->entityIs(second);
      // The second root finds the orphan half told on behalf of the first one. It still has to
      // wait for all of it, label and lanes alike.
      EXPECT_TRUE(until([&] { return isWhole("second"); }));
      auto const copy = replicaOf<Cabling::Port>("second")->peer();
      ASSERT_TRUE(copy);
      EXPECT_EQ(copy->label(), orphan->label());
      expectLanes(*copy, 3);
    }
  }

  // Nobody waits for one that may not write.
  auto const held = Cabling::portFactory("held");
  held->moxNboAttrLogSaIs(Mox::StreamAdapter::outputHold, 0, publisher->out(), nullptr);
  // The first of these two brings the held orphan in, and the second one finds it already named.
  // Neither may wait for it.
  for (char const* const name : {"third", "fourth"}) {
    auto const root = Cabling::portFactory(name);
    root->peerIs(held);
    published->entityIs(root);
    sync();
    EXPECT_TRUE(isWhole(name)) << name;
  }
}

// Each counts twice towards the first 100 changes behind the listing.
TEST_F(Wholeness, WaitsForFiftyOrphansThatARootComesToReferTo) {
  auto const references = [&] {
    auto const copy = replicaOf<Stp::StpiConfig>("Mst");
    return copy ? copy->stpiPortConfig("Et1") : nullptr;
  };
  for (int i = 2; i < 100; ++i) instance->mstiConfigIs(Mox::format("Mst%d", i), InstanceId(1));
  connect({.room = 1});
  // The settings have arrived, so the 50 references that follow reach the replica as changes to
  // something it has already been told.
  EXPECT_TRUE(until([&] { return references() && references()->mstiPortConfig(InstanceId(1)); }));
  for (std::uint16_t id = 10; id < 60; ++id) {
    auto const orphan = make<Stp::MstiPortConfig>("orphan");
    orphan->intPathCostIs(Stp::PathCost(77));
    instance->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(id), orphan);
  }
  EXPECT_TRUE(until([&] { return isWhole("Mst"); }));
  // Each id from 10 to 59 must lead to an orphan with its cost. An orphan without the cost would
  // mean that the root was called whole ahead of it.
  for (std::uint16_t id = 10; id < 60; ++id) {
    auto const copy = references()->mstiPortConfig(InstanceId(id));
    EXPECT_TRUE(copy && copy->intPathCost() == Stp::PathCost(77)) << id;
  }
}

// It has arrived long ago, and has changed since, or never rests. What it refers to is not
// published.
TEST_F(Wholeness, WaitsForWhatAnOrphanOwesWhenAnotherRootComesToReferToIt) {
  auto const hidden = Cabling::switchFactory("hidden");
  auto const kept = make<Mox::Dir>("kept");  // it is not published either
  for (int moment = -1; moment < 20; ++moment) {
    SCOPED_TRACE(moment);
    bool const rests = moment >= 0;
    published->entityDelAll();
    replicas->entityDelAll();
    auto const orphan = Cabling::portFactory("orphan");
    auto const first = Cabling::portFactory("first"), second = Cabling::portFactory("second");
    first->peerIs(orphan);
    second->peerIs(orphan);
    // The orphan refers to something that is not published, so it has a reference which stays
    // open. That must not be confused with the changes it still owes.
    orphan->peerIs(hidden->portIs("port"));
    published->entityIs(first);
    connect({.room = 1});
    sync();
    // In the odd moments the orphan also stands in another directory. This includes -1, since -1 %
    // 2 is -1 and counts as true.
    if (moment % 2) kept->entityIs(orphan);
    first->labelIs("it fills the log");
    orphan->labelIs("old");
    for (int i = 0; i < 5; ++i) orphan->laneIs(Mox::format("%d", i));
    for (int i = 0; i < moment; ++i) deliver(*publisher, *replica);
    first->labelIs("once more");
    orphan->labelIs("new");
    published->entityIs(second);
    int turn = 0;
    // An orphan that rests is left alone here, and the turns stay at 0. Otherwise each call
    // changes its label and tells of a lane again, for at most 1000 turns.
    EXPECT_TRUE(until([&] {
      if (!rests) {
        orphan->labelIs(Mox::format("%d", ++turn));
        orphan->laneNotify("0");
      }
      return isWhole("second") || turn == 1000;
    }));
    EXPECT_TRUE(isWhole("second"));
    auto const copy = replicaOf<Cabling::Port>("second")->peer();
    // The last label must have arrived if the orphan rests. If it does not, the root may be called
    // whole with an older label, but the five lanes must be there in both cases.
    EXPECT_EQ(copy->label() == "new", rests);
    EXPECT_EQ(copy->lane().members(), 5u);
  }
}

// Were they to come behind it, each would have to wait until it has been through all its lanes.
TEST_F(Wholeness, ComesSoonForManyRootsThoughTheirOrphanNeverRests) {
  constexpr int lanes = 300, roots = 200;
  auto const orphan = Cabling::portFactory("orphan");
  for (int i = 0; i < lanes; ++i) orphan->laneIs(Mox::format("%d", i));
  auto const publish = [&](int i) {
    auto const root = Cabling::portFactory(Mox::format("root%d", i));
    root->peerIs(orphan);
    published->entityIs(root);
  };
  // The first root and the orphan are settled before the others come, so these refer to an orphan
  // that the peer knows already.
  publish(0);
  connect({.room = 1});
  sync();
  auto const last = Mox::format("root%d", roots);
  int turn = 0;
  for (; !isWhole(last.data()) && turn < 100'000; ++turn) {
    if (turn < roots) publish(turn + 1);
    // Two lanes are told of in each turn: 0 and 1 in turn 0, 298 and 299 in turn 149, and then 0
    // and 1 again. A round through all 300 takes 150 turns.
    for (int i = 0; i < 2; ++i) orphan->laneNotify(Mox::format("%d", (2 * turn + i) % lanes));
    take(1 << 16);
  }
  // If the 200 roots had to wait for one round each, one after the other, that would take 200
  // times 150, or 30,000 turns. The limit therefore tells the two ways apart.
  EXPECT_LT(turn, 6000);
}

// Each small one is there before the next one comes, and would take the large one's turn.
TEST_F(Wholeness, ComesOfALargeRootThoughSmallOnesKeepComing) {
  connect({.room = 1000});
  sync();
  auto const large = make<Stp::StpiConfig>("large");
  for (int i = 0; i < 500; ++i) large->stpiPortConfigIs(Mox::format("Et%d", i));
  published->entityIs(large);
  int turn = 0;
  for (; !isWhole("large") && turn < 3000; ++turn) {
    // A small root comes every six turns, in which the reader takes up to 1200 bytes. The large
    // one must get its share of that and not wait until the small ones stop.
    if (turn % 6 == 0) {
      auto const small = make<Stp::StpiConfig>(Mox::format("small%d", turn));
      for (int i = 0; i < 12; ++i) small->stpiPortConfigIs(Mox::format("Et%d", i));
      published->entityIs(small);
    }
    take(200);
  }
  EXPECT_LT(turn, 1000);
}

TEST_F(Wholeness, ComesThoughAMemberIsToldOfAgainAndAgain) {
  auto const msti = instance->mstiConfig("Mst1");
  for (int i = 0; i < 100; ++i) msti->mstiPortConfigIs(Mox::format("Et%d", i));
  connect({.room = 1});
  EXPECT_TRUE(until([&] {
    // The member is told of again before each record although nothing about it has changed. Such a
    // repetition must not put off the end of the first state.
    instance->mstiConfigNotify("Mst1");
    return replica->isSynchronized();
  }));
  EXPECT_LT(replica->counters().received, 2000u);
}

// Each of them waits for itself alone, however they hang together.
TEST_F(Wholeness, TakesNoLongerForAChainOfRoots) {
  connect();
  sync();
  Ptr<Cabling::Lane> former;
  for (int i = 0; i < 100; ++i) {
    auto const owner = Cabling::switchFactory(Mox::format("switch%d", i));
    auto const port = owner->portIs(Mox::format("port%d", i));
    // The lane of one switch ends at the next switch, so each link of the chain leads on to a root
    // that comes later. If being whole were passed along, the first would wait for the last.
    if (former) former->endIs(owner);
    published->entityIs(owner);
    published->entityIs(port);
    former = port->laneIs(Mox::format("lane%d", i));
    published->entityIs(former);
  }
  sync();
  EXPECT_TRUE(replica->isSynchronized());
}

// It has been one before the cut, and a part of another one ever since.
TEST_F(Wholeness, OfARootThatIsPublishedAgainBehindACut) {
  auto const owner = Cabling::switchFactory("switch");
  auto const port = owner->portIs("port");
  published->entityIs(owner);
  published->entityIs(port);
  connect();
  sync();
  // The port stays a member of the switch, so the copy remains and only its standing as a root
  // ends. It then gets 100 lanes that are sent through the next connection.
  published->entityDel("port");
  sync();
  for (int i = 0; i < 100; ++i) port->laneIs(Mox::format("%d", i))->speedIs(7);
  connect({.room = 1});
  // The publisher has reached the port as a member and its lanes are on their way. Publishing it
  // now has to start a root that waits for them, whatever was said of it before the cut.
  EXPECT_TRUE(until([&] { return port->moxNboAttrLogSa(publisher->out()) != nullptr; }));
  published->entityIs(port);
  EXPECT_TRUE(until([&] { return isWhole("port"); }));
  expectLanes(*replicaOf<Cabling::Port>("port"), 100);
}

TEST_F(Wholeness, ComesThoughARootMovesAgainAndAgain) {
  auto const active = make<Mox::Dir>("active"), standby = make<Mox::Dir>("standby");
  for (int i = 0; i < 100; ++i) other->mstiConfigIs(Mox::format("Vl%d", i), InstanceId(2));
  published->entityDel("Vl");
  for (auto const& each : {active, published}) each->entityIs(other);
  connect({.room = 1});
  EXPECT_TRUE(until([&] {
    if (replica->counters().received % 100 == 0) {
      // The pair is put in order by where the root is now, so each move takes it out of one
      // directory and puts it into the other. It stays in the published directory all the while.
      auto const& [from, to] =
          active->entity("Vl") ? std::tie(active, standby) : std::tie(standby, active);
      to->entityIs(from->entityDel("Vl"));
    }
    // The limit on the records ends the loop if the moves hold up the first state, and the check
    // below then fails.
    return replica->isSynchronized() || replica->counters().received > 5000;
  }));
  EXPECT_LT(replica->counters().received, 5000u);
}

// It stands among the replicas too, so the peer does not get it.
TEST_F(Wholeness, DoesNotWaitForAnEntryThatIsAReplica) {
  published->entityDelAll();
  auto const back = make<Mox::Dir>("back");
  for (char const* const name : {"a", "b"}) published->entityIs(Cabling::portFactory(name));
  auto const a = Ptr<Cabling::Port>(published->entity("a"));
  auto const b = Ptr<Cabling::Port>(published->entity("b"));
  // The first pass lets "a" refer to "b" and the second one the other way round, so the entry that
  // is also a replica comes once behind and once ahead of the root that refers to it.
  for (auto const& [port, peer] : {std::pair(a, b), {b, a}}) {  // either is written first
    port->peerIs(peer);
    back->entityIs(peer);
    // This publisher also receives, and "back" is the directory of what it has received. An entity
    // in both directories counts as the peer's own, so it is not sent back.
    publisher = std::make_unique<Connection>(published, back, Connection::Options{.room = 1});
    replica = std::make_unique<Connection>(nullptr, replicas);
    sync();
    EXPECT_TRUE(isWhole(port->name().data()));
    port->peerIs(nullptr);
    back->entityDelAll();
    cut();
  }
}

// The peer may write: it moves a root that the publisher has taken out into another one.
TEST_F(Wholeness, DoesNotComeOfARootThatThePeerHasMoved) {
  using test::operator+;
  auto const bridge = Stp::configFactory("bridge");
  published->entityIs(bridge);
  connect({.room = 1});
  while (!instance->moxNboAttrLogSa(publisher->out())) take(1000);
  // The records below are written as if by the peer, so the ids have to be given as that side
  // would name them.
  auto const bridgeId = test::fromPeer(id(*bridge)), movedId = test::fromPeer(id(*instance));
  published->entityDel("Mst");
  publisher->receivedIs(
      test::record(bridgeId, 390, test::text("Mst") + test::number(movedId, 8), 151) +
      test::record(movedId, 5, {}));
  // The root itself has become a member of the bridge, not a copy of it. Its first state was under
  // way as a root and has to end without harm to the connection.
  EXPECT_EQ(bridge->stpiConfig("Mst"), instance);
  while (!written(*publisher).empty()) {
  }
  EXPECT_FALSE(publisher->isClosed());
}

TEST_F(Wholeness, EndsForEachRootThoughAReactorFails) {
  struct Fails : Diary {
    void onSynchronized(Mox::Name name) override {
      // The name is written down before the exception, so the diary shows that the reactor was
      // called even when it fails.
      Diary::onSynchronized(name);
      if (!notifier()->isSynchronized()) throw Mox::Exception("no memory");
    }
    // Throwing again here lets the failure out of the notification, so that the second root is
    // reached only if the directory carries on despite it.
    void onNotificationException(Mox::AttributeId) override { throw; }
  };
  connect();
  sync();
  auto const fails = Mox::watch<Fails>(replicas);
  cut();
  EXPECT_EQ(fails->take(), "not all Mst=part Vl=part ");
}

// Another peer may say it while a walk is open, and the sweep calls reactors.
TEST_F(Wholeness, IsNotBelievedOfARootThatAReactorHasDetached) {
  struct Detaches : Stp::StpiConfig::Notifiee {
    explicit Detaches(Ptr<Mox::NboAttrLog::Out> const& from) : log(from) {}
    // The root is detached from the replica's log from within a reaction, while the replica is
    // still busy with that root.
    void onMstiConfig(Mox::Name) override { notifier()->moxNboAttrLogSaDel(log); }
    Ptr<Mox::NboAttrLog::Out> const log;
  };
  connect();
  sync();
  auto const reactor = Mox::watch<Detaches>(replicas->entity("Mst"), replica->out());
  Mox::NboAttrLog::EntityId const root = id(*instance);
  // The two records are made by hand, one after the other for the same root. By the end of them
  // the reactor may have detached it, so the last word must not mark it as whole.
  for (int const mode : {2, 1}) replica->receivedIs(test::record(root, 135, test::number(mode, 4)));
  EXPECT_FALSE(isWhole("Mst"));
}

/// Passes the replicas on.
class Relay : public Wholeness {
 protected:
  void connectFollower(Connection::Options options = Connection::Options()) {
    connectFollower(replicas, options);
  }
  void connectFollower(Ptr<Mox::Dir> const& shown,
                       Connection::Options options = Connection::Options()) {
    // Both old ends go before a new one is made. Assigning make_unique directly would build the
    // new connection first, and the two would exist side by side for a while.
    above = nullptr;
    follower = nullptr;
    // One end only publishes and the other only receives. State runs from the publisher through
    // the replicas to the copies, and wholeness must not get ahead of it on the way.
    above = std::make_unique<Connection>(shown, nullptr, options);
    follower = std::make_unique<Connection>(nullptr, copies);
  }
  void settle() {
    // One exchange may cause another one further down, so both links are settled several times.
    // After a cut there may be no publisher, and then only the lower link is served.
    for (int i = 0; i < 5; ++i) {
      if (publisher) sync();
      sync(*above, *follower);
    }
  }
  /// The follower gets that part of the replicas, and nothing else.
  void passOnOnly(Ptr<Mox::Entity> const& part) {
    auto const shown = make<Mox::Dir>("parts");
    shown->entityIs(part);
    connectFollower(shown);
    sync(*above, *follower);
  }
  bool isWholeThere(char const* name) const { return isWholeIn(*copies, name); }

  using test::LogTest::sync;
  // The copies are declared before the connections, so they are destroyed after them and a
  // follower does not outlive the directory it fills.
  Ptr<Mox::Dir> const copies = make<Mox::Dir>("copies");
  Ptr<Diary> const there = Mox::watch<Diary>(copies);
  std::unique_ptr<Connection> above;
  std::unique_ptr<Connection> follower;
};

TEST_F(Relay, SaysOnlyWhatItKnows) {
  connectFollower();
  connect({.room = 1});
  while (deliver(*publisher, *replica)) {
    sync(*above, *follower);
    // The follower may lag behind the relay but must not run ahead of it. It is checked after each
    // record, when the relay has passed on all that it has.
    EXPECT_LE(follower->isSynchronized(), replica->isSynchronized());
    for (char const* const name : {"Mst", "Vl"}) {
      EXPECT_LE(isWholeThere(name), isWhole(name));
    }
  }
  settle();
  EXPECT_TRUE(follower->isSynchronized() && isWholeThere("Mst") && isWholeThere("Vl"));

  there->take();
  cut();
  settle();
  EXPECT_EQ(there->take(), "not all Mst=part Vl=part ");
  // The change is made while the relay is cut off. The follower may call the root whole again only
  // when this instance has come through as well.
  instance->mstiConfigIs("Mst5", InstanceId(5));
  connect();
  settle();
  EXPECT_EQ(there->take(), "Vl=whole Mst=whole all ");
  EXPECT_TRUE(Ptr<Stp::StpiConfig>(copies->entity("Mst"))->mstiConfig("Mst5"));
}

// Its follower stops reading at each moment, so what the orphan gets there has merely changed.
TEST_F(Relay, CallsARootWholeOnlyWithAllOfAnOrphan) {
  connect();
  sync();
  bool isCutShort = true;
  for (unsigned moment = 0; isCutShort; ++moment) {
    SCOPED_TRACE(moment);
    auto const port = Cabling::portFactory("port");
    port->peerIs(Cabling::portFactory("orphan"));
    port->peer()->labelIs("new");
    published->entityIs(port);
    connectFollower({.room = 1});
    connect({.room = 1});
    for (unsigned i = 0; i < moment; ++i) {
      isCutShort = deliver(*publisher, *replica);
      sync(*above, *follower);
    }
    // This change belongs to the relay's own copy of "Vl" and stays undelivered for now. The
    // orphan's remaining state then reaches the relay while its follower is not reading.
    replicaOf<Stp::StpiConfig>("Vl")->stpiPortConfigIs("it fills the log");
    sync();
    while (!isWholeThere("port")) ASSERT_TRUE(deliver(*above, *follower));
    // The label is checked at the first moment at which the root is called whole. A relay that
    // took the missing label for a later change would fail here.
    EXPECT_EQ(Ptr<Cabling::Port>(copies->entity("port"))->peer()->label(), "new");
    replicaOf<Stp::StpiConfig>("Vl")->stpiPortConfigDelAll();
    published->entityDel("port");
    settle();
  }
}

// It says nothing of its own to the relay's follower, which knows each root by the replica alone.
TEST_F(Relay, KnowsOfARootThatIsTakenOutAndPutBackWhetherItIsWhole) {
  bool isCutShort = true;
  for (unsigned moment = 0; isCutShort; ++moment) {
    SCOPED_TRACE(moment);
    connectFollower();
    connect({.room = 1});
    // Each record is passed on at once and both roots are compared after it, so a wrong claim
    // shows even if the next record would take it back.
    auto const move = [&](unsigned records) {
      for (unsigned i = 0; i < records; ++i) {
        deliver(*publisher, *replica);
        sync(*above, *follower);
        for (char const* const name : {"Mst", "Vl"}) EXPECT_LE(isWholeThere(name), isWhole(name));
      }
    };
    move(moment);
    isCutShort = !replica->isSynchronized();
    published->entityDel("Mst");
    while (replicas->entity("Mst")) move(1);
    // The root comes back after 0 to 4 further records, as with moment 7, where it is 2. The
    // removal and the return therefore meet in different states of the talk.
    move(moment % 5);
    published->entityIs(instance);
    move(100);
    settle();
    EXPECT_TRUE(isWholeThere("Mst") && follower->isSynchronized());
    // The lower connection ends before the replicas are emptied, so the removals are not passed on
    // and the copies are cleared on their own.
    above = nullptr;
    follower = nullptr;
    cut();
    replicas->entityDelAll();
    copies->entityDelAll();
  }
}

TEST_F(Relay, PassesOnThatItWasCutOffForAWhile) {
  connectFollower({.room = 1});
  connect();
  settle();
  there->take();
  // Its log to the follower is full all the time.
  replicaOf<Stp::StpiConfig>("Vl")->stpiPortConfigIs("Et1");
  EXPECT_FALSE(above->hasRoom());
  connect();
  sync();
  EXPECT_TRUE(replica->isSynchronized());
  // The relay has lost and regained its state, but nothing has been delivered to its follower
  // meanwhile.
  EXPECT_EQ(there->take(), "");
  settle();
  // The relay is whole again when this is read, and the follower must still hear of the
  // interruption. If only the latest state were sent, it would go unnoticed.
  EXPECT_EQ(there->take(), "not all Mst=part Vl=part Mst=whole Vl=whole all ");
}

// More removals than a log remembers become a walk, and the cut comes in the middle of it.
TEST_F(Relay, ThatIsCutOffDuringAWalkSaysSoAndTakesNothingFromItsFollower) {
  constexpr auto normal = Stp::PortModeConfig::PortMode::normal;
  constexpr unsigned ports = 30;
  auto const modes = make<Stp::PortModeConfig>("modes");
  for (unsigned i = 0; i < ports; ++i) modes->portModeIs(Mox::format("Et%u", i), normal);
  published->entityIs(modes);
  connectFollower({.room = 1});
  connect();
  settle();
  auto const relayed = replicaOf<Stp::PortModeConfig>("modes");
  for (int i = 0; i < 1100; ++i) {
    Mox::Name const name = Mox::format("gone%d", i);
    // Each port is added and removed again, so the 1100 changes leave the 30 ports as they were.
    // All that the follower has to learn is that nothing is missing.
    relayed->portModeIs(name, normal);
    relayed->portModeDel(name);
  }
  constexpr Mox::AttributeId marker = 137;
  // One record at a time is passed on until the marker goes by. The cut then falls behind the
  // start of the walk and ahead of its end.
  while (test::recordsOf(carry(*above, *follower)).at(0).attribute != marker) {
  }
  cut();
  EXPECT_TRUE(isWholeThere("modes"));
  Ptr<Stp::PortModeConfig> const copy(copies->entity("modes"));
  while (deliver(*above, *follower)) ASSERT_GE(copy->portMode().members(), ports);
  // A walk that was broken off must not be taken as complete. The follower would otherwise drop
  // the ports that had not yet been named in it.
  EXPECT_EQ(copy->portMode().members(), ports);
  EXPECT_FALSE(isWholeThere("modes"));
}

// It was cut off when one of them had arrived and half of the other, or both.
TEST_F(Relay, ThatTakesOverMovesTheRootsToADirectoryOfItsOwn) {
  for (bool const areBothWhole : {false, true}) {
    SCOPED_TRACE(areBothWhole);
    connect({.room = 1});
    // "Vl" becomes whole before "Mst". Waiting for "Vl" leaves the other one half told, and
    // waiting for "Mst" means that both have arrived.
    EXPECT_TRUE(until([&] { return isWhole(areBothWhole ? "Mst" : "Vl"); }));
    cut();
    connectFollower();
    settle();
    EXPECT_FALSE(follower->isSynchronized() || isWholeThere("Mst") || isWholeThere("Vl"));
    auto const own = make<Mox::Dir>("own");
    // The roots leave the directory of replicas and become the relay's own. From here on, what
    // counts is whether each of them was complete when the connection was cut.
    for (char const* const name : {"Mst", "Vl"}) own->entityIs(replicas->entityDel(name));
    connectFollower(own);
    settle();
    EXPECT_TRUE(isWholeThere("Vl"));
    EXPECT_EQ(isWholeThere("Mst"), areBothWhole);
    EXPECT_EQ(follower->isSynchronized(), areBothWhole);
  }
}

TEST_F(Relay, ThatStartsAnewAndWaitsTakesNothingFromItsFollower) {
  connect();
  sync();
  connectFollower();
  settle();
  Ptr<Stp::StpiConfig> const copy(copies->entity("Mst"));
  struct Losses : Stp::StpiConfig::Notifiee {
    // It counts each call about an instance, whether one comes or goes. The value 0 shows that the
    // follower's copy was left alone while the relay filled itself again.
    void onMstiConfig(Mox::Name) override { ++count; }
    int count = 0;
  };
  auto const losses = Mox::watch<Losses>(copy);

  above = nullptr;
  follower = nullptr;
  cut();
  replicas->entityDelAll();  // it has forgotten everything
  there->take();
  connect({.room = 1});
  // The follower is connected only once the relay has everything again. Until then the relay has
  // less than its follower and must not pass that on as removals.
  EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
  connectFollower();
  settle();
  EXPECT_EQ(there->take(), "Vl=whole Mst=whole all ");
  EXPECT_EQ(losses->count, 0);
  EXPECT_EQ(copies->entity("Mst"), copy);
}

// A process that publishes replicas beside its own entities has a directory for both.
TEST_F(Relay, MayPublishReplicasInADirectoryOfItsOwn) {
  connect();
  sync();
  auto const mixed = make<Mox::Dir>("mixed");
  mixed->entityIs(replicas->entity("Mst"));
  mixed->entityIs(make<Stp::PortConfig>("own"));
  connectFollower(mixed);
  settle();
  EXPECT_TRUE(follower->isSynchronized());
  cut();
  settle();
  EXPECT_FALSE(follower->isSynchronized() || isWholeThere("Mst"));
  // The entity that belongs to the relay itself does not depend on the publisher, so it stays
  // whole while the replica beside it does not.
  EXPECT_TRUE(isWholeThere("own"));
  connect();
  settle();
  EXPECT_TRUE(follower->isSynchronized() && isWholeThere("Mst"));

  // It takes over, and its follower stays connected.
  cut();
  settle();
  EXPECT_FALSE(isWholeThere("Mst"));
  // The root still stands in the mixed directory and is now the relay's own. It becomes whole
  // again without a connection to the publisher, as it was complete before the cut.
  replicas->entityDel("Mst");
  settle();
  EXPECT_TRUE(follower->isSynchronized() && isWholeThere("Mst"));
}

TEST_F(Relay, MayPublishAPartOfAReplicaThatIsStillToCome) {
  connect({.room = 1});
  EXPECT_TRUE(until([&] {
    auto const copy = replicaOf<Stp::StpiConfig>("Mst");
    return copy && copy->mstiConfig("Mst1");
  }));
  passOnOnly(replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1"));
  // The follower has no other root and may have received all that the relay can give. It must
  // still wait, because the relay's own copy is not complete.
  EXPECT_FALSE(isWhole("Mst") || isWholeThere("Mst1") || follower->isSynchronized());
  settle();
  EXPECT_TRUE(isWhole("Mst") && isWholeThere("Mst1") && follower->isSynchronized());
  cut();
  settle();
  EXPECT_FALSE(isWholeThere("Mst1"));
}

// Its own connection ends when one of them has become a member of the other.
TEST_F(Relay, CallsARootThatHasBecomeAPartAsWholeAsItsOwner) {
  published->entityDelAll();
  published->entityIs(instance->mstiConfig("Mst1"));
  connect();
  sync();
  passOnOnly(replicas->entity("Mst1"));
  published->entityIs(instance);
  settle();
  published->entityDel("Mst1");
  settle();
  // It has ceased to be a root for the relay but is a member of "Mst" there. Its wholeness now
  // comes from that owner and ends with it at the cut.
  EXPECT_TRUE(isWholeThere("Mst1"));
  cut();
  settle();
  EXPECT_FALSE(isWholeThere("Mst1") || follower->isSynchronized());
}

// After a cut its publisher holds it back, so as a root it would never be whole.
TEST_F(Relay, CallsAPartThatIsNoRootAnyMoreAsWholeAsItsOwner) {
  auto const part = instance->mstiConfig("Mst1");
  published->entityIs(part);
  connect();
  sync();
  passOnOnly(replicas->entity("Mst1"));
  connect();
  // The hold is set before anything of the new connection is delivered, so the part does not
  // complete its first state there.
  part->moxNboAttrLogSaIs(Mox::StreamAdapter::outputHold, 0, publisher->out(), nullptr);
  settle();
  EXPECT_TRUE(isWhole("Mst"));
  // As long as the part is a root, its own state counts, although its owner is whole. The word of
  // the owner counts only after the removal below, and ceases to when it is published again.
  EXPECT_FALSE(isWhole("Mst1") || isWholeThere("Mst1"));
  published->entityDel("Mst1");
  settle();
  EXPECT_TRUE(isWholeThere("Mst1") && follower->isSynchronized());
  published->entityIs(part);
  settle();
  EXPECT_FALSE(isWhole("Mst1") || isWholeThere("Mst1"));
}

// Its follower lacks only a text when the relay is cut off. By the time that the relay has the root
// again, much has changed.
TEST_F(Relay, SendsARootAnewThatItHasLackedMeanwhile) {
  auto const port = Cabling::portFactory("port");
  port->labelIs(std::string(2'000'000, 'a').c_str());
  port->laneIs("first")->speedIs(7);
  published->entityIs(port);
  connect();
  sync();
  connectFollower({.room = 1});
  auto const copy = [&] { return Ptr<Cabling::Port>(copies->entity("port")); };
  while (!copy() || !copy()->lane("first")) deliver(*above, *follower);
  cut();
  // With "first" there are now 301 lanes. The relay gets the new ones in its own first state,
  // while its follower still waits for the text of the old one.
  for (int i = 0; i < 300; ++i) port->laneIs(Mox::format("%d", i))->speedIs(7);
  connect();
  sync();
  while (!isWholeThere("port")) ASSERT_TRUE(deliver(*above, *follower));
  expectLanes(*copy(), 301);
}

// One follower has the root, and another one that part.
TEST_F(Relay, ThatTakesOverTellsWhoeverHasAPart) {
  connect();
  sync();
  auto const roots = make<Mox::Dir>("roots"), shown = make<Mox::Dir>("parts");
  roots->entityIs(replicas->entity("Mst"));
  shown->entityIs(replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1"));
  connectFollower(shown);
  // This second pair passes on the whole root, while the fixture's follower has only the part.
  // Taking over the root must reach the one that was never told of it.
  Connection second(roots, nullptr), last(nullptr, make<Mox::Dir>("last"));
  sync(second, last);
  settle();
  cut();
  settle();
  EXPECT_FALSE(isWholeThere("Mst1"));
  replicas->entityDel("Mst");
  settle();
  EXPECT_TRUE(isWholeThere("Mst1") && follower->isSynchronized());
}

TEST_F(Relay, KeepsAPartThatIsRemovedDuringACutForItsOwn) {
  connect();
  sync();
  passOnOnly(replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1"));
  cut();
  // The relay learns of the removal only after the new connection. The directory of parts still
  // holds the instance, which then has no owner among the replicas and is the relay's own.
  instance->mstiConfigDel("Mst1");
  connect({.room = 1});
  while (deliver(*publisher, *replica)) sync(*above, *follower);
  EXPECT_TRUE(isWholeThere("Mst1") && follower->isSynchronized());
}

// A client comes back while the relay's follower has half of three other roots. One of them has
// left since, and one is held.
TEST_F(Relay, SaysThatAllIsWholeOnlyWhenEachRootIs) {
  auto const mixed = make<Mox::Dir>("mixed");
  connect();
  sync();
  mixed->entityIs(replicas->entity("Mst"));
  connectFollower(mixed, {.room = 2000});
  settle();
  // It returns as soon as the follower has the name, when most of the 500 ports are still to come.
  // Each of the three roots is therefore interrupted in its first state.
  auto const begin = [&](char const* name) {
    auto const root = Stp::configFactory(name);
    for (int i = 0; i < 500; ++i) root->portConfigIs(Mox::format("Et%d", i));
    mixed->entityIs(root);
    while (!copies->entity(name)) deliver(*above, *follower);
    return root;
  };
  begin("held")->moxNboAttrLogSaIs(Mox::StreamAdapter::outputHold, 0, above->out(), nullptr);
  auto const gone = begin("gone");
  mixed->entityDel("gone");
  begin("large");
  there->take();
  connect();
  settle();
  // Only "large" is waited for. The held root is not called whole, and yet neither it nor the one
  // that has left keeps "all" from being said.
  EXPECT_EQ(there->take(), "not all Mst=part Mst=whole large=whole all ");
}

TEST_F(Relay, PutsARootBackAsAPartIfItWasCutOffMeanwhile) {
  connect();
  connectFollower();
  settle();
  auto const root = replicas->entityDel("Mst");
  sync(*above, *follower);
  there->take();
  cut();
  replicas->entityIs(root);
  sync(*above, *follower);
  // The root returns as a bare "+Mst". It was whole when it was taken out, but the connection has
  // ended since, so that may not be remembered.
  EXPECT_EQ(there->take(), "not all Vl=part +Mst ");
}

TEST_F(Relay, SaysThatItWasCutOffBeforeItPassesOnWhatHasChanged) {
  struct Changes : Stp::StpiConfig::Notifiee {
    explicit Changes(Ptr<Diary> const& in) : diary(in) {}
    // It writes into the follower's diary, so that changes of contents and words about wholeness
    // stand in one text in the order in which they came.
    void onMstiConfig(Mox::Name name) override { diary->text += name.data() + std::string(" "); }
    Ptr<Diary> const diary;
  };
  connect();
  connectFollower();
  settle();
  auto const changes = Mox::watch<Changes>(copies->entity("Mst"), there);
  there->take();
  cut();
  instance->mstiConfigIs("Mst5", InstanceId(5));
  connect();
  settle();
  // "Mst5" must stand behind both "=part" notes. Otherwise the follower would see contents change
  // in a root that it still takes for whole.
  EXPECT_EQ(there->take(), "not all Mst=part Vl=part Mst5 Vl=whole Mst=whole all ");
}

}  // namespace
