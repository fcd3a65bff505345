// A replica says when it is whole, and no sooner.

#include "tests/Records.h"

namespace {

using Stp::InstanceId;
using test::Bytes;
using test::Connection;
using test::make;
using test::Ptr;

/// Writes down what the reactors of a directory hear.
struct Diary : Mox::Dir::Notifiee {
  void onEntity(Mox::Name name) override {
    text += (notifier()->entity(name) ? "+" : "-") + std::string(name.data()) + " ";
  }
  void onSynchronized(Mox::Name name) override {
    Ptr<Mox::Dir::Entry> const entry = notifier()->entry(name);
    text += name.data() + std::string(entry && entry->isSynchronized() ? "=whole " : "=part ");
  }
  void onAllSynchronized() override { text += notifier()->isSynchronized() ? "all " : "not all "; }

  std::string take() { return std::exchange(text, {}); }
  std::string text;
};

class Wholeness : public test::LogTest {
 protected:
  Wholeness() {
    auto const port = instance->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
    port->intPathCostIs(Stp::PathCost(77));
    auto const settings = instance->stpiPortConfigIs("Et1");
    settings->mstiPortConfigIs(InstanceId(1), port);
    settings->mstiPortConfigIs(InstanceId(2),
                               other->mstiConfigIs("Mst2", InstanceId(2))->mstiPortConfigIs("Et1"));
    published->entityIs(instance);
    published->entityIs(other);
  }
  static bool isWholeIn(Mox::Dir const& copies, char const* name) {
    Ptr<Mox::Dir::Entry> const entry = copies.entry(name);
    return entry && entry->isSynchronized();
  }
  bool isWhole(char const* name) const { return isWholeIn(*replicas, name); }
  /// Moves a record after the other until the condition holds. False if the talk ends before.
  template <class Condition>
  bool until(Condition&& holds) {
    while (!holds()) {
      if (!deliver(*publisher, *replica) && !deliver(*replica, *publisher)) return false;
    }
    return true;
  }

  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::StpiConfig> const other = make<Stp::StpiConfig>("Vl");
  Ptr<Diary> const diary = Mox::watch<Diary>(replicas);
};

TEST_F(Wholeness, IsHeardOnceAllHasArrived) {
  for (std::size_t const room : {1 << 16, 1}) {
    connect({.room = room});
    EXPECT_TRUE(until([&] { return isWhole("Mst"); }));
    auto const settings = replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1");
    ASSERT_TRUE(settings->mstiPortConfig(InstanceId(1)));
    EXPECT_EQ(settings->mstiPortConfig(InstanceId(1))->intPathCost(), Stp::PathCost(77));
    EXPECT_TRUE(settings->mstiPortConfig(InstanceId(2)));
    EXPECT_TRUE(until([&] { return replica->isSynchronized(); }));
    expectInStep();
    EXPECT_TRUE(isWhole("Vl"));
    EXPECT_FALSE(publisher->isSynchronized());

    // One that comes later is whole some time after it is there.
    published->entityIs(make<Stp::PortConfig>("Et9"));
    EXPECT_TRUE(until([&] { return bool(replicas->entity("Et9")); }));
    EXPECT_EQ(isWhole("Et9"), room != 1);
    sync();
    EXPECT_TRUE(isWhole("Et9"));
    published->entityDel("Et9");
    sync();
    cut();
    replicas->entityDelAll();
  }
}

TEST_F(Wholeness, EndsWithTheConnectionAndComesAgainThoughNothingHasChanged) {
  connect();
  sync();
  EXPECT_EQ(diary->take(), "+Mst +Vl Vl=whole Mst=whole all ");
  cut();
  EXPECT_EQ(diary->take(), "not all Mst=part Vl=part ");
  EXPECT_FALSE(replicas->isSynchronized());
  connect();
  sync();
  EXPECT_EQ(diary->take(), "Vl=whole Mst=whole all ");
}

// The cut comes at each moment of a first state.
TEST_F(Wholeness, DoesNotComeOfTwoHalves) {
  bool isCutShort = true;
  for (unsigned moment = 0; isCutShort; ++moment) {
    SCOPED_TRACE(moment);
    connect({.room = 1});
    for (unsigned i = 0; i < moment; ++i) isCutShort = deliver(*publisher, *replica);
    EXPECT_LE(replica->isSynchronized(), isWhole("Mst") && isWhole("Vl"));
    cut();
    EXPECT_FALSE(isWhole("Mst") || isWhole("Vl") || replicas->isSynchronized());
    connect({.room = 1});
    EXPECT_TRUE(until([&] { return isWhole("Mst"); }));
    EXPECT_TRUE(
        replicaOf<Stp::StpiConfig>("Mst")->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)));
    cut();
    replicas->entityDelAll();
  }
}

TEST_F(Wholeness, WaitsForALongTextAndNotForOneThatChangesAgainAndAgain) {
  auto const config = Stp::configFactory("bridge");
  std::string text(300'000, 'a');
  config->bridgeNameIs(text.c_str());
  published->entityIs(config);
  for (bool const changes : {false, true}) {
    connect({.room = 1});
    EXPECT_TRUE(until([&] {
      if (changes) config->bridgeNameIs((text += 'b').c_str());
      return isWhole("bridge");
    }));
    EXPECT_EQ(replicaOf<Stp::Config>("bridge")->bridgeName() == text.c_str(), !changes);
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
    if (round > 3) msti->mstiPortConfigDel(Mox::format("new%u", round - 3));
    instance->mstiConfigDel(Mox::format("gone%u", round - 1));
    instance->mstiConfigIs(Mox::format("gone%u", round), InstanceId(3));
    return replica->isSynchronized() || round == 10'000;
  }));
  EXPECT_LT(round, 1000u);
}

// What cannot be written now is no part of the first state.
TEST_F(Wholeness, DoesNotWaitForWhatIsHeldDetachedTooLongOrUnpublished) {
  auto const hidden = make<Stp::StpiConfig>("hidden");
  auto const settings = instance->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(InstanceId(3),
                             hidden->mstiConfigIs("Mst3", InstanceId(3))->mstiPortConfigIs("Et1"));
  auto const config = Stp::configFactory("bridge");
  config->bridgeNameIs(std::string(Mox::NboAttrLog::maxText + 1, 'a').c_str());
  config->portConfigIs("Et1");
  published->entityIs(config);
  connect({.room = 1});
  EXPECT_TRUE(until([&] { return bool(replicas->entity("Mst")); }));
  auto const msti = instance->mstiConfig("Mst1");
  if (auto const adapter = msti->moxNboAttrLogSa(publisher->out())) {
    adapter->flagsIs(adapter->flags() | Mox::StreamAdapter::outputHold);
  }
  sync();
  EXPECT_TRUE(replica->isSynchronized());
  for (char const* const name : {"Mst", "Vl", "bridge"}) EXPECT_TRUE(isWhole(name)) << name;

  // A root that is detached is no longer in step, and the others stay whole.
  auto const adapter = other->moxNboAttrLogSaDel(publisher->out());
  sync();
  EXPECT_FALSE(isWhole("Vl"));
  EXPECT_TRUE(isWhole("Mst"));
  adapter->doRemountSelf(publisher->out());
  sync();
  EXPECT_TRUE(isWhole("Vl"));
}

// Another peer may say it while a walk is open, and the sweep calls reactors.
TEST_F(Wholeness, IsNotBelievedOfARootThatAReactorHasDetached) {
  struct Detaches : Stp::StpiConfig::Notifiee {
    explicit Detaches(Ptr<Mox::NboAttrLog::Out> const& from) : log(from) {}
    void onMstiConfig(Mox::Name) override { notifier()->moxNboAttrLogSaDel(log); }
    Ptr<Mox::NboAttrLog::Out> const log;
  };
  connect();
  sync();
  auto const reactor = Mox::watch<Detaches>(replicas->entity("Mst"), replica->out());
  Mox::NboAttrLog::EntityId const root = id(*instance);
  for (int const mode : {2, 1}) replica->receivedIs(test::record(root, 135, test::number(mode, 4)));
  EXPECT_FALSE(isWhole("Mst"));
}

/// Passes the replicas on.
class Relay : public Wholeness {
 protected:
  void connectFollower() {
    above = std::make_unique<Connection>(replicas, nullptr);
    follower = std::make_unique<Connection>(nullptr, copies);
  }
  void settle() {
    for (int i = 0; i < 5; ++i) {
      if (publisher) sync();
      sync(*above, *follower);
    }
  }
  bool isWholeThere(char const* name) const { return isWholeIn(*copies, name); }

  using test::LogTest::sync;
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
  instance->mstiConfigIs("Mst5", InstanceId(5));
  connect();
  settle();
  EXPECT_EQ(there->take(), "Vl=whole Mst=whole all ");
  EXPECT_TRUE(Ptr<Stp::StpiConfig>(copies->entity("Mst"))->mstiConfig("Mst5"));
}

TEST_F(Relay, ThatStartsAnewAndWaitsTakesNothingFromItsFollower) {
  connect();
  sync();
  connectFollower();
  settle();
  Ptr<Stp::StpiConfig> const copy(copies->entity("Mst"));
  struct Losses : Stp::StpiConfig::Notifiee {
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
  above = std::make_unique<Connection>(mixed, nullptr);
  follower = std::make_unique<Connection>(nullptr, copies);
  settle();
  EXPECT_TRUE(follower->isSynchronized());
  cut();
  settle();
  EXPECT_FALSE(follower->isSynchronized() || isWholeThere("Mst"));
  EXPECT_TRUE(isWholeThere("own"));
  connect();
  settle();
  EXPECT_TRUE(follower->isSynchronized() && isWholeThere("Mst"));
}

}  // namespace
