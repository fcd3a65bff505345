// Two ends that write the same entity. What either has written is there in the end, at both.

#include "tests/Records.h"
#include "tests/Wilful.h"

namespace {

using namespace test;
using Stp::InstanceId;

// The root is published before a test connects, so the first connection already has it to list.
// Tests then write to the root and to its copy, and choose with sync and deliver when the records
// cross. The root is a member of this class, so it exists by the time the constructor's body runs.
class TwoWriters : public LogTest {
 protected:
  TwoWriters() { published->entityIs(root); }

  /// One more replica.
  struct Follower {
    // The two connections face each other: the one above gets just a directory to publish, the
    // other just one to fill.
    explicit Follower(Ptr<Mox::Dir> const& published, Connection::Options options)
        : above(published, nullptr, options), end(nullptr, copies, options) {}
    Ptr<Stp::StpiConfig> root() const { return Ptr<Stp::StpiConfig>(copies->entity("Mst")); }

    // Has to stay ahead of the connection that gets it in the constructor, since members are
    // initialized in the order of their declaration.
    Ptr<Mox::Dir> const copies = make<Mox::Dir>("second");
    Connection above;
    Connection end;
  };

  Ptr<Stp::StpiConfig> const root = make<Stp::StpiConfig>("Mst");
};

TEST_F(TwoWriters, MakeOneMemberAtOnceThoughOneDoesSoInSilence) {
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  // It has the name and argument of the member that the publisher makes below, so the two can
  // become one.
  auto const silent = copy->newMstiConfig("Mst1", InstanceId(1));
  silent->bridgePriorityIs(Stp::BridgePriority(4096));
  silent->newMstiPortConfig("Et1")->enabledNonceIs(9);
  auto const made = root->mstiConfigIs("Mst1", InstanceId(1));
  made->enabledIs(true);
  sync();
  // Tells of the silent member only after the publisher's has arrived. The priority and the port
  // that were set in it must still reach the publisher, and the copy must keep the object that it
  // has.
  copy->mstiConfigNotify("Mst1");
  sync();
  EXPECT_EQ(copy->mstiConfig("Mst1"), silent);
  EXPECT_EQ(made->bridgePriority().value(), 4096);
  ASSERT_TRUE(made->mstiPortConfig("Et1"));
  EXPECT_EQ(made->mstiPortConfig("Et1")->enabledNonce(), 9u);
  expectInStep();
}

// Each end has written nothing, or so much that it cannot announce its member before the others'
// have arrived.
TEST_F(TwoWriters, MakeOneMemberAtOnce) {
  auto const filler = make<Stp::StpiConfig>("filler");
  published->entityIs(filler);
  // Each bit fills one log: 1 the publisher's, 2 the replica's, 4 the second follower's. With 5,
  // the publisher and the second follower have no room, while the replica has.
  for (unsigned full = 0; full < 8; ++full) {
    SCOPED_TRACE(full);
    connect({.room = 1});
    Follower second(published, {.room = 1});
    // The two followers meet only at the publisher. What the second one writes gets there late in
    // one round and to the first replica in the next, so a single round is not enough.
    auto const syncAll = [&] {
      for (int i = 0; i < 3; ++i) {
        sync();
        sync(second.above, second.end);
      }
    };
    syncAll();
    // Turns the setting round, so that there is a change to log whatever earlier passes have left.
    // The port exists when the argument reads it, because the object expression is evaluated
    // before the arguments. The filler is apart from the tested root and only takes up room.
    auto const fill = [&](unsigned bit, Mox::Dir& side, Connection& end) {
      Ptr<Stp::StpiConfig> const its(side.entity("filler"));
      if (full & bit)
        its->stpiPortConfigIs("Et1")->untaggedIs(!its->stpiPortConfig("Et1")->untagged());
      EXPECT_EQ(end.hasRoom(), !(full & bit));
    };
    fill(1, *published, *publisher);
    fill(2, *replicas, *replica);
    fill(4, *second.copies, second.end);

    // In the order publisher, replica, second follower, which the indexes below rely on.
    Ptr<Stp::StpiConfig> const roots[] = {root, replicaOf<Stp::StpiConfig>("Mst"), second.root()};
    std::vector<Ptr<Stp::MstiConfig>> made;
    for (auto const& one : roots) made.push_back(one->mstiConfigIs("Mst1", InstanceId(1)));
    // No setting is written by two ends, so none has to give way, and each end must finish with
    // all of them. Only the member and its port Et1 are made by all three.
    made[0]->enabledIs(true);
    made[1]->bridgePriorityIs(Stp::BridgePriority(4096));
    made[0]->mstiPortConfigIs("Et1")->enabledIs(true);
    made[1]->mstiPortConfigIs("Et1")->intPathCostIs(Stp::PathCost(7));
    made[2]->mstiPortConfigIs("Et1")->enabledNonceIs(9);
    made[1]->mstiPortConfigIs("Et2");
    auto const port = made[2]->mstiPortConfig("Et1");
    // The reference is to this end's own port. At the others it has to lead to theirs.
    roots[2]->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(1), port);
    syncAll();

    for (int i = 0; i < 3; ++i) {
      // This compares pointers: each end keeps the object that it made itself.
      EXPECT_EQ(roots[i]->mstiConfig("Mst1"), made[i]) << i;
      EXPECT_EQ(made[i]->bridgePriority().value(), 4096) << i;
      EXPECT_TRUE(made[i]->enabled()) << i;
      auto const et1 = made[i]->mstiPortConfig("Et1");
      EXPECT_EQ(et1->intPathCost().value(), 7u) << i;
      EXPECT_EQ(et1->enabledNonce(), 9u) << i;
      EXPECT_TRUE(et1->enabled()) << i;
      EXPECT_TRUE(made[i]->mstiPortConfig("Et2")) << i;
      ASSERT_TRUE(roots[i]->stpiPortConfig("Et1")) << i;
      EXPECT_EQ(roots[i]->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)), et1) << i;
    }
    EXPECT_EQ(made[2]->mstiPortConfig("Et1"), port);
    expectInStep();
    // One more write from the second follower shows that the joined members still pass on changes.
    made[2]->enabledIs(false);
    syncAll();
    EXPECT_FALSE(made[0]->enabled());
    // The next pass has to make the member anew at all three ends.
    root->mstiConfigDelAll();
    root->stpiPortConfigDelAll();
    syncAll();
  }
}

// A reactor even tells of an old copy, before the publisher has listed that.
TEST_F(TwoWriters, WhatAReplicaHasFromBeforeACutGivesWay) {
  struct Teller : Stp::StpiConfig::Notifiee {
    // The publisher changes this setting while the ends are apart, so its arrival in the next
    // connection sets off the untimely word about Mst1.
    void onIsNondestructing() override { notifier()->mstiConfigNotify("Mst1"); }
  };
  auto const original = root->mstiConfigIs("Mst1", InstanceId(1));
  original->bridgePriorityIs(Stp::BridgePriority(4096));
  connect();
  sync();
  cut();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  // From here the two sides drift apart: the priority is 32768 here and 4096 in the copy, and Mst2
  // will be enabled only in the copy. After the new connection the publisher's values must hold at
  // both.
  original->bridgePriorityIs(Stp::BridgePriority(32768));
  root->mstiConfigIs("Mst2", InstanceId(2));
  copy->mstiConfigIs("Mst2", InstanceId(2))->enabledIs(true);
  root->isNondestructingIs(true);
  auto const teller = Mox::watch<Teller>(copy);
  connect({.room = 1});
  sync();
  EXPECT_EQ(original->bridgePriority().value(), 32768);
  EXPECT_FALSE(root->mstiConfig("Mst2")->enabled());
  expectInStep();
  root->isNondestructingIs(false);
  sync();
}

TEST_F(TwoWriters, HearWhatAnOverrideMakesOfAWrite) {
  using Config = Stp::Input::Config;
  // The replica's copy is a plain Config, so it can learn what the publisher's overrides made of a
  // write only by being told.
  auto const wilful = make<Wilful>("wilful");
  published->entityIs(wilful);
  wilful->portConfigIs("n2");
  wilful->disabledVlanIs(2, true);
  auto const pair = wilful->backupIntfConfigIs("Et1", "Et3");
  // The order matters. The publisher turns 37 into 30, and then 38 into 30 again. That second time
  // its own value stays the same, yet the copy, which has 38, must get 30 back.
  std::pair<char const*, std::function<void(Config&)>> const writes[] = {
      {"a setting that is limited", [](Config& copy) { copy.maxAgeIs(37); }},
      {"one that is limited to what it was", [](Config& copy) { copy.maxAgeIs(38); }},
      {"one that stays", [](Config& copy) { copy.maxHopsIs(9); }},
      {"a key that stays away", [](Config& copy) { copy.disabledVlanIs(1, true); }},
      {"one with another value", [](Config& copy) { copy.disabledVlanIs(2, false); }},
      {"one that is put elsewhere", [](Config& copy) { copy.disabledVlanIs(3, true); }},
      {"one that is kept", [](Config& copy) { copy.disabledVlanDel(2); }},
      {"a reference that is put elsewhere",
       [](Config& copy) { copy.backupToBackupIntfConfigIs("n1", copy.backupIntfConfig("Et1")); }},
      {"a member that is put elsewhere", [](Config& copy) { copy.portConfigIs("n1"); }},
      {"a member that is kept", [](Config& copy) { copy.portConfigDel("n2"); }},
  };
  for (std::size_t const room : {1, 10000}) {
    connect({.room = room});
    sync();
    auto const copy = replicaOf<Config>("wilful");
    for (auto const& [what, write] : writes) {
      SCOPED_TRACE(what);
      // Keeps the port alive through the write, even when that removes it from the copy.
      auto const held = copy->portConfig("n2");
      write(*copy);
      sync();
      expectInStep();
    }
  }
  EXPECT_EQ(wilful->maxAge(), 30u);
  EXPECT_TRUE(wilful->disabledVlan()[0]);
  EXPECT_EQ(wilful->backupToBackupIntfConfig("n0"), pair);
  EXPECT_TRUE(wilful->portConfig("n0"));
}

// The replica announces its member once more and then removes it, while the publisher replaces it
// by one that is soon gone. The removal gives way to that one, and is applied all the same. If the
// publisher's log is full, what it lists next is the first member.
TEST_F(TwoWriters, ARemovalOutlivesTheMemberThatItGaveWayTo) {
  for (std::size_t const room : {10000, 1}) {
    SCOPED_TRACE(room);
    auto const held = root->mstiConfigIs("Mst1", InstanceId(1));
    connect({.room = room}, {});
    sync();
    auto const copy = replicaOf<Stp::StpiConfig>("Mst");
    auto const heldCopy = copy->mstiConfig("Mst1");
    root->mstiConfigDel("Mst1");
    root->mstiConfigIs("Mst1", InstanceId(2));
    // The bytes are taken in two portions and held back, so that the replica can announce and
    // remove its member before it hears of either.
    Bytes const removal = written(*publisher);
    Bytes const successor = written(*publisher);
    root->mstiConfigDel("Mst1");
    Mox::Name const key = "Mst1";
    // Has the adapter log the member again although nothing about it has changed.
    copy->moxNboAttrLogSa(replica->out())->doNotification(259, &key);
    Bytes const announcement = written(*replica);
    copy->mstiConfigDel(key);
    // The publisher gets the announcement alone. The replica's removal stays behind until the loop
    // below has carried over all that the publisher has to say.
    publisher->receivedIs(announcement);
    replica->receivedIs(removal + successor);
    while (deliver(*publisher, *replica)) {
    }
    sync();
    expectInStep();
  }
}

// The replica removes its member while its log is full. Then the publisher makes a port in that
// member and lists its roots anew, so that the replica may not write to the owner for a while.
TEST_F(TwoWriters, TheEndOfAMemberWaitsForItsRemoval) {
  connect({.room = 1});
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  copy->mstiConfigIs("Mst1", InstanceId(1));
  sync();
  // Takes up the room, so that the removal below has to wait.
  copy->stpiPortConfigIs("Et1");
  EXPECT_FALSE(replica->hasRoom());
  copy->mstiConfigDel("Mst1");
  root->mstiConfig("Mst1")->mstiPortConfigIs("Et1");
  auto const directory = published->moxNboAttrLogSa(publisher->out());
  // Switching this off and on is what makes the directory list its roots again.
  directory->hasNotificationActiveIs(false);
  directory->hasNotificationActiveIs(true);
  auto const adapter = copy->moxNboAttrLogSa(replica->out());
  // Delivers bit by bit, to stop as soon as the copy is marked unconfirmed. The assertion ends the
  // test if the records run out first.
  while (!(adapter->flags() & Mox::StreamAdapter::unconfirmed)) {
    ASSERT_TRUE(deliver(*publisher, *replica));
  }
  // The replica now sends what it can while its copy is still unconfirmed. The removal has to
  // follow later, and the publisher's new port must not save the member.
  while (deliver(*replica, *publisher)) {
  }
  sync();
  expectInStep();
  EXPECT_FALSE(root->mstiConfig("Mst1"));
}

// The replica replaces a member that the publisher is about to list again. Between the two, a
// reactor of the publisher has the log send what is ready.
TEST_F(TwoWriters, NothingIsWrittenInTheMiddleOfARecord) {
  struct Flusher : Stp::StpiConfig::Notifiee {
    void onMstiConfig(Mox::Name) override { flush(); }
    std::function<void()> flush;
  };
  root->mstiConfigIs("Mst1", InstanceId(1));
  connect({.room = 1});
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  copy->stpiPortConfigIs("Et1");  // fills the log
  copy->mstiConfigDel("Mst1");
  // The other argument makes this a different member, not the old one put back.
  auto const next = copy->mstiConfigIs("Mst1", InstanceId(2));
  root->stpiPortConfigIs("Et2");  // the same here
  root->mstiConfigNotify("Mst1");
  Bytes sent;
  auto const reactor = Mox::watch<Flusher>(root);
  reactor->flush = [&] {
    while (!publisher->toSend().empty()) sent = sent + written(*publisher);
  };
  while (deliver(*replica, *publisher)) {
  }
  // Shows that the reactor did run and took bytes while the publisher was reading.
  EXPECT_FALSE(sent.empty());
  replica->receivedIs(sent);
  // From now on sync must carry the bytes, so the reactor may no longer take them. An empty
  // function would throw when called.
  reactor->flush = [] {};
  sync();
  expectInStep();
  EXPECT_EQ(copy->mstiConfig("Mst1"), next);
}

// The target has ended at the publisher, which asks for the reference again. Before it can do that,
// it lists its own state.
TEST_F(TwoWriters, AReferenceToALostTargetOutlivesAWalk) {
  // Watches only after the replica's own write, so a count of 0 means that its reference was not
  // touched by anything that came back.
  struct Losses : Stp::StpiPortConfig::Notifiee {
    void onMstiPortConfig(InstanceId) override { ++count; }
    int count = 0;
  };
  auto const msti = root->mstiConfigIs("Mst1", InstanceId(1));
  auto const settings = root->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(InstanceId(1), msti->mstiPortConfigIs("Et1"));
  msti->mstiPortConfigIs("Et2")->enabledNonceIs(7);
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  auto const target = copy->mstiConfig("Mst1")->mstiPortConfig("Et2");
  // The replica has not heard of this removal when it makes its reference to the port.
  msti->mstiPortConfigDel("Et2");
  copy->stpiPortConfig("Et1")->mstiPortConfigIs(InstanceId(1), target);
  auto const losses = Mox::watch<Losses>(copy->stpiPortConfig("Et1"));
  deliver(*replica, *publisher);
  auto const adapter = settings->moxNboAttrLogSa(publisher->out());
  // Holding the output and releasing it starts the walk through the state of this port.
  adapter->flagsIs(Mox::StreamAdapter::outputHold);
  adapter->flagsIs(0);
  sync();
  expectInStep();
  EXPECT_EQ(losses->count, 0);
  // The port had left its owner here, so its setting must have come along with the reference.
  EXPECT_EQ(settings->mstiPortConfig(InstanceId(1))->enabledNonce(), 7u);
}

/// Takes no pair from anyone.
struct Strict : Stp::Input::Config {
  using Config::Config;
  // The replica's copy is a plain Config and does make the pair, so the refusal comes only after
  // the record has reached the publisher.
  Ptr<Stp::BackupIntfConfig> backupIntfConfigIs(Mox::Name, Mox::String8) override {
    return nullptr;
  }
};

// A reference keeps it.
TEST_F(TwoWriters, ARefusedMemberThatHasLeftItsOwnerArrivesByItself) {
  auto const strict = make<Strict>("strict");
  published->entityIs(strict);
  connect();
  sync();
  auto const copy = replicaOf<Stp::Input::Config>("strict");
  auto const remove = [&] { copy->backupIntfConfigDel("Et1"); };
  std::pair<char const*, std::function<void()>> const cases[] = {
      {"it leaves before the refusal comes", remove},
      {"the publisher's answer takes it away", [] {}},
      {"it leaves between the refusal and that answer",
       [&] {
         auto const owner = strict->moxNboAttrLogSa(publisher->out());
         // While the owner's output is held, the refusal gets through but the answer does not, so
         // the removal falls between the two.
         owner->flagsIs(Mox::StreamAdapter::outputHold);
         deliver(*publisher, *replica);
         remove();
         owner->flagsIs(0);
       }},
  };
  for (auto const& [what, leave] : cases) {
    SCOPED_TRACE(what);
    auto const pair = copy->backupIntfConfigIs("Et1", "Et2");
    pair->preemptionDelayIs(7);
    // This reference is how the pair and its delay of 7 must reach the publisher, whose owner
    // refuses the member.
    copy->backupToBackupIntfConfigIs("Et2", pair);
    deliver(*replica, *publisher);
    leave();
    sync();
    expectInStep();
    EXPECT_FALSE(copy->backupIntfConfig("Et1"));
    ASSERT_TRUE(strict->backupToBackupIntfConfig("Et2"));
    EXPECT_EQ(strict->backupToBackupIntfConfig("Et2")->preemptionDelay(), 7);
    strict->backupToBackupIntfConfigDelAll();
    sync();
  }
}

/// Makes the instance again when it hears that a port of the old one goes.
struct Restorer : Stp::MstiConfig::Notifiee {
  // Both fields have to be set before the old instance goes, since this uses them at once.
  void onMstiPortConfig(Mox::Name) override { root->mstiConfigIs("Mst1", id)->enabledIs(true); }
  Ptr<Stp::StpiConfig> root;
  InstanceId id;
};

TEST_F(TwoWriters, AMemberThatAReactorMakesAgainIsThereAtBoth) {
  for (std::size_t const room : {1, 10000}) {
    for (unsigned const id : {1, 2}) {
      SCOPED_TRACE(testing::Message() << "room " << room << ", argument " << id);
      root->mstiConfigDelAll();
      root->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
      connect({.room = room});
      sync();
      auto const copy = replicaOf<Stp::StpiConfig>("Mst");
      auto restorer = Mox::watch<Restorer>(copy->mstiConfig("Mst1"));
      restorer->root = copy;
      restorer->id = InstanceId(static_cast<std::uint16_t>(id));
      // The reactor must not keep the old instance alive, or its end would not come as it does
      // without a watcher.
      restorer->isWeakReferenceIs(true);
      cut();
      root->mstiConfigDelAll();
      // The replica still has the instance with argument 1, so this one replaces it there, and the
      // loss of its port calls the restorer.
      root->mstiConfigIs("Mst1", InstanceId(2))->bridgePriorityIs(Stp::BridgePriority(4096));
      connect({.room = room});
      sync();
      expectInStep();
      auto const now = root->mstiConfig("Mst1");
      EXPECT_EQ(now->instanceId().value(), id);
      EXPECT_TRUE(now->enabled());
      // With 2, the restorer asks for the very member that the publisher made, which keeps its
      // 4096. With 1, it replaces that by a new one, which has 32768.
      EXPECT_EQ(now->bridgePriority().value(), id == 2 ? 4096 : 32768);
    }
  }
}

// Its receiver has no such owner any more, and the sender does not know that.
TEST_F(TwoWriters, RecoverFromADamagedEnd) {
  connect();
  sync();
  struct {
    Stp::StpiConfig& maker;
    Connection &from, &to;
  } const cases[] = {{*root, *publisher, *replica},
                     {*replicaOf<Stp::StpiConfig>("Mst"), *replica, *publisher}};
  for (auto const& [maker, from, to] : cases) {
    // Each direction gets a name of its own, so the second case does not meet the member of the
    // first.
    auto const owner = maker.mstiConfigIs(&maker == root.get() ? "Mst1" : "Mst2", InstanceId(1));
    sync();
    // This forged record tells the receiver that the owner has ended, under the number that the
    // sender uses for it. The port made next is then written to an owner that the receiver has
    // dropped.
    to.receivedIs(record(owner->entityId(from.out()), Mox::NboAttrLog::endId, {}));
    owner->mstiPortConfigIs("Et1")->enabledIs(true);
    sync();
    expectInStep();
  }
}

}  // namespace
