// What ends a connection to a bad peer does not harm one that is only busy.

#include "tests/Records.h"
#include "tests/Traced.h"

// With sanitizers each of them takes minutes.
#ifndef __SANITIZE_ADDRESS__

namespace {

using namespace test;
using Modes = Stp::PortModeConfig;

class Bounds : public LogTest {
 protected:
  Bounds() { published->entityIs(instance); }

  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::MstiConfig> const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
};

TEST_F(Bounds, AFollowerThatFlushesAndLeavesLosesNoWriteToABusyPublisher) {
  auto const modes = Stp::portModeConfigFactory("modes");
  published->entityIs(modes);
  connect();
  sync();
  constexpr int keys = 100'000;
  for (int i = 0; i < keys; ++i) {
    replicaOf<Modes>("modes")->portModeIs(Mox::format("k%d", i), Modes::PortMode::normal);
  }
  Bytes sent;
  while (!replica->toSend().empty()) sent = std::move(sent) + written(*replica);
  replica.reset();
  publisher->receivedIs(sent);
  EXPECT_EQ(modes->portMode().members(), keys);
}

// A follower remembers each of its writes until it hears that the publisher has read it.
TEST_F(Bounds, APublisherThatSaysNothingOfAMillionWritesLosesTheConnection) {
  for (int i = 0; i < 17; ++i) published->entityIs(Stp::configFactory(Mox::format("bridge%d", i)));
  connect();
  sync();
  Traced const traced;
  unsigned writes = 0;
  for (; !replica->isClosed() && writes < 17 << 16; ++writes) {
    auto const config = replicaOf<Stp::Config>(Mox::format("bridge%d", writes >> 16).data());
    config->disabledVlanIs(static_cast<std::uint16_t>(writes), true);
    if (!replica->hasRoom()) written(*replica);
  }
  EXPECT_GT(writes, 1'000'000u);
  EXPECT_TRUE(replica->isClosed());
  EXPECT_NE(traced.str().find("has read"), std::string::npos) << traced.str();
}

TEST_F(Bounds, APublisherMakesAndRemovesAsManyPortsAsItsRoomTakes) {
  connect({.room = 8 << 20});
  sync();
  for (int i = 0; i < 70'000; ++i) {
    msti->mstiPortConfigIs("Et1");
    msti->mstiPortConfigDel("Et1");
  }
  replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1")->enabledIs(true);
  deliver(*replica, *publisher);
  EXPECT_FALSE(publisher->isClosed());
  sync();
  expectInStep();
}

// It makes a port, keeps it, removes it and has it end, and reads nothing of what it is told.
TEST_F(Bounds, APeerThatKeepsMembersWithoutEndLosesTheConnection) {
  connect();
  sync();
  std::uint64_t const mst = id(*instance);
  std::uint64_t port = 4003;
  for (; !replica->isClosed() && port < 400'000; port += 4) {
    replica->receivedIs(record(mst, 258, text("Et9") + number(port, 8), 151) +
                        record(port, 139, {}) + record(mst, -258, text("Et9")) +
                        record(port, 5, {}));
  }
  EXPECT_TRUE(replica->isClosed());
}

TEST_F(Bounds, ALargeTreeMayEndAtOnce) {
  for (int i = 0; i < 70'000; ++i) msti->mstiPortConfigIs(Mox::format("Et%d", i));
  connect();
  sync();
  replicaOf<Stp::StpiConfig>("Mst")->mstiConfigDel("Mst1");
  instance->stpiPortConfigIs("Et1");
  deliver(*publisher, *replica);
  EXPECT_FALSE(replica->isClosed());
}

// The replica goes through all keys at each opening marker, but removes them at the closing one.
TEST_F(Bounds, APublisherMayComeBackWithItsCollectionsEmpty) {
  for (int i = 0; i < 36; ++i) {
    Mox::Name const name = Mox::format("modes%d", i);
    published->entityIs(Stp::portModeConfigFactory(name));
    auto const copy = Stp::portModeConfigFactory(name);
    replicas->entityIs(copy);
    for (int key = 0; key < 40'000; ++key) {
      copy->portModeIs(Mox::format("%d", key), Modes::PortMode::normal);
    }
  }
  connect();
  sync();
  ASSERT_FALSE(replica->isClosed());
  expectInStep();
}

}  // namespace

#endif
