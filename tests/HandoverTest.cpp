// Roots and parts that go from one process to another: whoever owns something keeps it, and whoever
// is to get it does.

#include "tests/LogFixture.h"
#include "tests/models/Cabling.h"

namespace {

using Stp::InstanceId;
using test::Connection;
using test::make;
using test::Ptr;
using Adapter = Mox::NboAttrLog::StreamAdapter;

/// A publisher that also follows, and an heir that also publishes.
class Handover : public test::LogTest {
 protected:
  Handover() { begin(); }
  void begin() {
    cut();
    for (auto const& each : {published, replicas, own, kept, back}) each->entityDelAll();
    instance->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
    published->entityIs(instance);
  }
  void meet(std::uint32_t flags = 0, std::size_t room = 1 << 16) {
    cut();
    publisher = std::make_unique<Connection>(published, back,
                                             Connection::Options{.flags = flags, .room = room});
    replica = std::make_unique<Connection>(own, replicas);
  }
  /// Plays a take-over behind each of the first records of a new connection.
  template <class Prepare, class TakeOver>
  void atEachMoment(Prepare&& prepare, TakeOver&& takeOver) {
    for (int moment = 0; moment < 20; ++moment) {
      SCOPED_TRACE(moment);
      begin();
      prepare();
      meet(0, 1);
      replica->toSend();
      for (int i = 0; i < moment; ++i) deliver(*publisher, *replica);
      takeOver();
    }
  }
  Ptr<Stp::StpiConfig> copy() const { return replicaOf<Stp::StpiConfig>("Mst"); }

  Ptr<Mox::Dir> const back = make<Mox::Dir>("back");  // of the publisher, with what it gets back
  Ptr<Mox::Dir> const own = make<Mox::Dir>("own");    // what the heir publishes
  Ptr<Mox::Dir> const kept = make<Mox::Dir>("kept");  // what a process has for itself
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
};

// The heir publishes it while it is still a replica, or part of one, so it has to wait.
TEST_F(Handover, GivesBackWhatIsTheHeirsOwnNow) {
  struct {
    char const* how;
    char const* name;
    std::function<void()> before, then;
  } const ways[] = {
      {"the publisher removes the root", "Mst", [&] { own->entityIs(copy()); },
       [&] { published->entityDel("Mst"); }},
      {"the heir removes the root", "Mst", [&] { own->entityIs(copy()); },
       [&] { replicas->entityDel("Mst"); }},
      {"the heir removes the root, which has another parent", "Mst",
       [&] {
         kept->entityIs(replicas->entityDel("Mst"));
         sync();
         published->entityIs(published->entityDel("Mst"));
         sync();
         own->entityIs(kept->entity("Mst"));
       },
       [&] { replicas->entityDel("Mst"); }},
      {"the publisher removes a part", "Mst1", [&] { own->entityIs(copy()->mstiConfig("Mst1")); },
       [&] { instance->mstiConfigDel("Mst1"); }},
      {"the heir removes a part", "Mst1", [&] { own->entityIs(copy()->mstiConfig("Mst1")); },
       [&] { copy()->mstiConfigDel("Mst1"); }},
      {"the heir removes what the part belongs to", "Et1",
       [&] { own->entityIs(copy()->mstiConfig("Mst1")->mstiPortConfig("Et1")); },
       [&] { copy()->mstiConfigDel("Mst1"); }},
      {"a member that was made during a cut gives way, with the part", "Et2",
       [&] {
         cut();
         own->entityIs(copy()->mstiConfigIs("Mst2", InstanceId(2))->mstiPortConfigIs("Et2"));
       },
       [&] {
         meet();
         carry(*replica, *publisher);  // it has listed what it publishes before it hears of that
       }},
  };
  for (std::uint32_t const flags : {0u, std::uint32_t(Adapter::readOnlyRemote)}) {
    for (auto const& way : ways) {
      SCOPED_TRACE(testing::Message() << way.how << ", flags " << flags);
      begin();
      meet(flags);
      sync();
      way.before();
      if (publisher) sync();
      EXPECT_FALSE(back->entity(way.name));
      way.then();
      sync();
      EXPECT_TRUE(back->entity(way.name));
    }
  }
}

// A hub passes on what a process has published for a while, and follows one round later.
TEST_F(Handover, LeavesAProcessWhatItOnlyNoLongerPublishes) {
  auto const bridge = Stp::configFactory("bridge");
  kept->entityIs(make<Stp::StpiConfig>("Vl"));
  for (Ptr<Mox::Entity> const& entity : {kept->entity("Vl"), {bridge->stpiConfigIs("Vl")}}) {
    published->entityDelAll();
    published->entityIs(entity);
    meet();
    sync();
    own->entityIs(replicas->entity(entity->moxName()));
    sync();
    published->entityDelAll();
    carry(*publisher, *replica);
    carry(*replica, *publisher);
    own->entityDelAll();
    sync();
  }
  EXPECT_TRUE(kept->entity("Vl"));
  EXPECT_TRUE(bridge->stpiConfig("Vl"));
}

// One of them has been an entry as well, so the next connection announces it by itself.
TEST_F(Handover, LeavesAnHeirItsMembers) {
  published->entityIs(instance->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  meet();
  sync();
  cut();
  Ptr<Stp::StpiConfig> const mine(replicas->entityDel("Mst"));
  kept->entityIs(mine);
  meet();
  sync();
  EXPECT_TRUE(mine->mstiConfig("Mst1")->mstiPortConfig("Et1"));
}

// It loses its id with the root that the heir gives back.
TEST_F(Handover, GoesOnPublishingAMemberOfARootThatComesBack) {
  for (std::uint32_t const flags : {0u, std::uint32_t(Adapter::readOnlyRemote)}) {
    SCOPED_TRACE(flags);
    begin();
    auto const member = instance->mstiConfig("Mst1");
    published->entityIs(member);
    meet(flags);
    sync();
    own->entityIs(copy());
    published->entityDel("Mst");
    sync();
    ASSERT_TRUE(back->entity("Mst"));
    EXPECT_TRUE(Ptr<Stp::StpiConfig>(back->entity("Mst"))->mstiConfig("Mst1"));
    member->enabledIs(!member->enabled());
    sync();
    ASSERT_TRUE(replicas->entity("Mst1"));
    EXPECT_EQ(replicaOf<Stp::MstiConfig>("Mst1")->enabled(), member->enabled());
  }
}

// When the switch comes back, the port that the lead was made with has lost its id. The heir still
// names that.
TEST_F(Handover, GoesOnPublishingAMemberThatWasMadeWithAnother) {
  auto root = Cabling::switchFactory("switch");
  auto const lead = root->portIs("port")->leadIs("lead", root->portIs("other"));
  published->entityIs(root);
  published->entityIs(lead);
  meet(Adapter::readOnlyRemote);
  sync();
  auto const mine = replicaOf<Cabling::Switch>("switch");
  published->entityDel("switch");
  root = nullptr;
  sync();
  own->entityIs(mine);
  sync();
  lead->speedIs(7);
  sync();
  ASSERT_TRUE(replicas->entity("lead"));
  EXPECT_EQ(replicaOf<Cabling::Lead>("lead")->speed(), 7u);
}

// It still publishes the member, or only holds it, under an id that the heir lists. One that takes
// no changes keeps its own, and gets another one. What its process has attached stays on the log.
TEST_F(Handover, GetsARootThatItHasDroppedWithAllItsMembers) {
  for (unsigned run = 0; run < 6; ++run) {
    std::uint32_t const flags = run % 2 * Adapter::readOnlyRemote;
    bool const isPublished = run / 2 == 1, isAttached = run / 2 == 2;
    SCOPED_TRACE(testing::Message() << isPublished << isAttached << ", flags " << flags);
    begin();
    auto root = make<Stp::StpiConfig>("Vl");
    auto const member = root->mstiConfigIs("Vl7", InstanceId(7));
    published->entityIs(root);
    if (isPublished) published->entityIs(member);
    meet(flags);
    sync();
    if (isAttached) {
      member->moxNboAttrLogSaDel(publisher->out())->doRemountSelf(publisher->out());
      sync();
    }
    auto const mine = replicaOf<Stp::StpiConfig>("Vl");
    published->entityDel("Vl");
    root = nullptr;
    sync();
    own->entityIs(mine);
    sync();
    ASSERT_TRUE(back->entity("Vl"));
    auto const copy = Ptr<Stp::StpiConfig>(back->entity("Vl"))->mstiConfig("Vl7");
    EXPECT_TRUE(copy);
    EXPECT_EQ(copy == member, !isPublished && !flags);
    EXPECT_EQ(replicas->entity("Vl7") != nullptr, isPublished);
    EXPECT_TRUE(!isAttached || id(*member));
  }
}

// The heir has had the root since the cut, and takes over a part that the publisher publishes too.
TEST_F(Handover, HearsWhatTheHeirWritesToAPart) {
  Ptr<Stp::StpiConfig> mine;
  atEachMoment(
      [&] {
        published->entityIs(instance->mstiConfig("Mst1"));
        meet();
        sync();
        mine = replicaOf<Stp::StpiConfig>("Mst");
        own->entityIs(replicas->entityDel("Mst"));
      },
      [&] {
        auto const part = mine->mstiConfig("Mst1");
        replicas->entityDel("Mst1");
        own->entityIs(part);
        sync();
        part->enabledIs(!part->enabled());
        sync();
        ASSERT_TRUE(back->entity("Mst1"));
        EXPECT_EQ(Ptr<Stp::MstiConfig>(back->entity("Mst1"))->enabled(), part->enabled());
      });
}

// What the peer publishes no more goes from the replicas, though the heir publishes it.
TEST_F(Handover, TakesAPartFromTheReplicasThatThePublisherHasGivenUp) {
  atEachMoment(
      [&] {
        published->entityIs(instance->mstiConfig("Mst1"));
        meet();
        sync();
        own->entityIs(replicas->entityDel("Mst"));
        cut();
        published->entityDelAll();
      },
      [&] {
        sync();
        EXPECT_FALSE(replicas->entity("Mst1"));
        EXPECT_TRUE(Ptr<Stp::StpiConfig>(own->entity("Mst"))->mstiConfig("Mst1"));
      });
}

// It has published the part before, which waits for as long as the root is a replica.
TEST_F(Handover, GivesBackAPartWithTheRootBehindACut) {
  atEachMoment(
      [&] {
        meet();
        sync();
        own->entityIs(copy()->mstiConfig("Mst1"));
        sync();
      },
      [&] {
        own->entityIs(replicas->entityDel("Mst"));
        sync();
        EXPECT_TRUE(back->entity("Mst1"));
      });
}

// It stands among the replicas as well, and the peer publishes one of its name.
TEST_F(Handover, LeavesAProcessAPartOfWhatItIsAboutToPublish) {
  auto const part = instance->mstiConfig("Mst1");
  back->entityIs(part);
  own->entityIs(make<Stp::MstiConfig>("Mst1", InstanceId(1)));
  meet(Adapter::readOnlyRemote);
  carry(*replica, *publisher);
  sync();
  EXPECT_TRUE(part->mstiPortConfig("Et1"));
  EXPECT_EQ(instance->mstiConfig("Mst1"), part);
}

// The heir gives the root back, and hears that its part is no longer whole.
TEST_F(Handover, MayEndInsideAReactor) {
  struct Ends : Mox::Dir::Notifiee {
    void onSynchronized(Mox::Name name) override {
      auto const entry = notifier()->entry(name);
      if (connection && entry && !entry->isSynchronized()) *connection = nullptr;
    }
    std::unique_ptr<Connection>* connection = nullptr;
  };
  auto const reactor = Mox::watch<Ends>(replicas);
  for (int moment = 0; moment < 60; ++moment) {
    reactor->connection = nullptr;
    begin();
    published->entityIs(instance->mstiConfig("Mst1"));
    meet(0, 1);
    sync();
    own->entityIs(replicas->entityDel("Mst"));
    for (int i = 0; i < moment; ++i) cross();
    own->entityDelAll();
    reactor->connection = &replica;
    while (replica && cross()) {
    }
  }
}

// Were the heir to offer it meanwhile, each end would give its own a new id, again and again.
TEST_F(Handover, GivesNoPartBackWhileItsRootIsInStepWithThePublishers) {
  for (bool const isKept : {false, true}) {  // the root by the heir, and the part by the publisher
    SCOPED_TRACE(isKept);
    begin();
    auto root = make<Stp::StpiConfig>("Vl");
    root->mstiConfigIs("Vl7", InstanceId(7));
    published->entityIs(root);
    meet();
    sync();
    auto const mine = replicaOf<Stp::StpiConfig>("Vl");
    own->entityIs(mine->mstiConfig("Vl7"));
    if (isKept) kept->entityIs(mine);
    sync();
    published->entityDel("Vl");
    sync();
    EXPECT_FALSE(back->entity("Vl7"));
    auto const part = isKept ? root->mstiConfig("Vl7") : nullptr;
    root = nullptr;
    sync();
    EXPECT_TRUE(back->entity("Vl7"));
  }
}

// The heir owns the root since the cut. One of its members is a root that the publisher still has,
// below the old one or alone.
TEST_F(Handover, LeavesEachEndAMemberThatIsARootOfTheOther) {
  for (bool const isAlone : {false, true}) {
    SCOPED_TRACE(isAlone);
    begin();
    published->entityIs(instance->mstiConfig("Mst1"));
    meet();
    sync();
    own->entityIs(copy());
    sync();
    cut();
    published->entityDel("Mst");
    if (isAlone) instance->mstiConfigDel("Mst1");
    meet();
    sync();
    auto const mine = Ptr<Stp::StpiConfig>(own->entity("Mst"))->mstiConfig("Mst1");
    EXPECT_TRUE(mine && replicas->entity("Mst1"));
    EXPECT_NE(replicas->entity("Mst1"), mine);
    ASSERT_TRUE(back->entity("Mst"));
    EXPECT_TRUE(Ptr<Stp::StpiConfig>(back->entity("Mst"))->mstiConfig("Mst1"));
  }
}

// The former publisher lets go of the root, and is heard in two parts, cut at each byte.
TEST_F(Handover, CallsARootWholeOnlyWithItsMembers) {
  struct Ports : Mox::Dir::Notifiee {
    void onSynchronized(Mox::Name name) override {
      auto const entry = notifier()->entry(name);
      if (!entry || !entry->isSynchronized() || ports) return;
      ports = Ptr<Stp::Config>(entry->entity())->portConfig().members();
    }
    std::optional<unsigned> ports;
  };
  for (std::size_t size = 0, all = 1; size <= all; ++size) {
    SCOPED_TRACE(size);
    begin();
    published->entityIs(Stp::configFactory("bridge"));
    Ptr<Stp::Config>(published->entity("bridge"))->portConfigIs("Et1");
    meet();
    sync();
    auto const heard = Mox::watch<Ports>(back);
    own->entityIs(replicas->entityDel("bridge"));
    published->entityDel("bridge");
    auto const bytes = publisher->toSend();
    all = bytes.size();
    replica->receivedIs(bytes.first(size));
    publisher->sentIs(size);
    carry(*replica, *publisher);
    sync();
    EXPECT_EQ(heard->ports, 1u);
  }
}

}  // namespace
