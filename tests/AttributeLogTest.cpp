#include <functional>
#include <sstream>

#include "Mox/Trace.h"
#include "tests/LogFixture.h"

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
Connection::Options const narrow = [] {
  Connection::Options options;
  options.room = 1;
  return options;
}();

struct Teller : Stp::PortConfig::Notifiee {
  void onPortHelloTime() override { action(*this); }
  std::function<void(Teller&)> action;
};

class AttributeLog : public LogTest {
 protected:
  AttributeLog() {
    published->entityIs(port);
    published->entityIs(instance);
    published->entityIs(modes);
  }
  /// The records that a change puts on the log.
  std::vector<Record> after(std::function<void()> const& change) {
    sync();
    change();
    return recordsOf(written(*publisher));
  }

  Ptr<Stp::PortConfig> const port = make<Stp::PortConfig>("Et1");
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::PortModeConfig> const modes = Stp::portModeConfigFactory("modes");
};

TEST_F(AttributeLog, WritesAChangeAsOneShortRecord) {
  connect();
  sync();
  port->portHelloTimeIs(5);
  Bytes const bytes = written(*publisher);
  ASSERT_EQ(bytes.size(), 30u);
  // length, entity id, attribute 390, plain value of 4 bytes, 5
  EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 4), (Bytes{0, 0, 0, 26}));
  EXPECT_EQ(Bytes(bytes.begin() + 12, bytes.end()),
            (Bytes{0, 0, 1, 0x86, 0, 0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0, 5}));
}

TEST_F(AttributeLog, CarriesEveryKindOfAttribute) {
  connect();
  auto const addr = [&] { port->addrIs(Movra::EthAddr({1, 2, 3, 4, 5, 6})); };
  auto const key = [&] { modes->portModeIs("k", PortMode::forceForwarding); };
  auto const removal = [&] { modes->portModeDel("k"); };
  auto const local = [&] {
    port->defaultAdminPointToPointIs(Stp::PortConfig::AdminPointToPointMacType::forceTrue);
  };
  EXPECT_EQ(after(addr).at(0).payload, (Bytes{1, 2, 3, 4, 5, 6}));
  std::vector<Record> const set = after(key);
  EXPECT_EQ(set.at(0).attribute, 258);
  EXPECT_EQ(set.at(0).payload, (Bytes{0, 0, 0, 1, 'k', 0, 0, 0, 1}));
  std::vector<Record> const removed = after(removal);
  EXPECT_EQ(removed.at(0).attribute, -258);
  EXPECT_EQ(removed.at(0).payload, (Bytes{0, 0, 0, 1, 'k'}));
  EXPECT_TRUE(after(local).empty());
}

TEST_F(AttributeLog, OwesChangesWithoutRoomAndWritesTheLatestValueOnce) {
  connect(narrow);
  sync();
  port->portHelloTimeIs(3);  // fills the log
  for (std::uint32_t hello : {4, 5, 6}) port->portHelloTimeIs(hello);
  for (int i = 0; i < 3; ++i)
    modes->portModeIs("k", i % 2 ? PortMode::normal : PortMode::forceForwarding);
  modes->portModeDel("k");

  std::vector<std::pair<Mox::AttributeId, unsigned char>> log;
  for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
    for (Record const& record : recordsOf(bytes)) {
      log.emplace_back(record.attribute, record.payload.back());
    }
  }
  EXPECT_EQ(log, (std::vector<std::pair<Mox::AttributeId, unsigned char>>{
                     {390, 3}, {390, 6}, {-258, 'k'}}));
}

TEST_F(AttributeLog, FramesACollectionOnceHoweverOftenItsWalkStops) {
  for (char const* key : {"a", "b", "c", "d"}) modes->portModeIs(key, PortMode::normal);
  connect(narrow);
  std::vector<int> markers;
  int members = 0;
  for (Bytes bytes = written(*publisher); !bytes.empty(); bytes = written(*publisher)) {
    replica->receivedIs(bytes);
    for (Record const& record : recordsOf(bytes)) {
      bool const isMarker = record.attribute == Mox::NboAttrLog::transactionId;
      if (isMarker && record.entity != 1 && record.payload[3] == 2) {  // of attribute 258
        markers.push_back(record.payload[4]);
      }
      members += record.attribute == 258 && record.payload.size() == 9;  // key and value
    }
  }
  // modes' collection and the instance's first one: each opens once and closes once.
  std::sort(markers.begin(), markers.end());
  EXPECT_EQ(markers, (std::vector<int>{0, 0, 2, 2}));
  EXPECT_EQ(members, 4);
  expectInStep();
}

TEST_F(AttributeLog, LetsAReferenceWaitForItsTarget) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  auto const target = msti->mstiPortConfigIs("Et1");
  auto const settings = instance->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(Stp::InstanceId(1), target);
  connect(narrow);
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  EXPECT_EQ(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)),
            copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));

  // One that no collection holds is announced by itself, and stays in step.
  auto const alone = make<Stp::MstiPortConfig>("alone");
  settings->mstiPortConfigIs(Stp::InstanceId(2), alone);
  sync();
  alone->enabledNonceIs(7);
  sync();
  EXPECT_EQ(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(2))->enabledNonce(), 7u);

  // One that is on no log is as good as none, until it is published.
  auto const hidden = make<Stp::StpiConfig>("hidden");
  auto const later = hidden->mstiConfigIs("Mst2", Stp::InstanceId(2))->mstiPortConfigIs("Et1");
  settings->mstiPortConfigIs(Stp::InstanceId(1), later);
  sync();
  EXPECT_FALSE(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)));
  published->entityIs(hidden);
  sync();
  EXPECT_TRUE(copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1)));
  expectInStep();
}

TEST_F(AttributeLog, KeepsARemovedMemberThatAReferenceHolds) {
  auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
  auto const settings = instance->stpiPortConfigIs("Et1");
  settings->mstiPortConfigIs(Stp::InstanceId(1), msti->mstiPortConfigIs("Et1"));
  connect();
  sync();
  Ptr<Stp::MstiPortConfig> const removed = msti->mstiPortConfigDel("Et1");
  removed->intPathCostIs(Stp::PathCost(77));
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  EXPECT_FALSE(copy->mstiConfig("Mst1")->mstiPortConfig("Et1"));
  auto const target = copy->stpiPortConfig("Et1")->mstiPortConfig(Stp::InstanceId(1));
  ASSERT_TRUE(target);
  EXPECT_EQ(target->intPathCost().value(), 77u);
}

TEST_F(AttributeLog, MakesAMemberAnewForAnotherConstructorArgument) {
  instance->mstiConfigIs("Mst1", Stp::InstanceId(1))->enabledIs(true);
  connect();
  sync();
  cut();
  instance->mstiConfigDel("Mst1");
  instance->mstiConfigIs("Mst1", Stp::InstanceId(4));
  connect();
  sync();
  EXPECT_EQ(replicaOf<Stp::StpiConfig>("Mst")->mstiConfig("Mst1")->instanceId().value(), 4);
  expectInStep();
}

TEST_F(AttributeLog, FindsTheReplicasAgainAfterACut) {
  connect();
  sync();
  Ptr<Stp::PortConfig> const copy = replicaOf<Stp::PortConfig>("Et1");
  cut();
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
  teller->action = [](Teller& self) { self.notifier()->restrictedTcnIs(true); };
  port->portHelloTimeIs(5);
  replica->receivedIs(written(*publisher));
  std::vector<Mox::AttributeId> back;
  Bytes const bytes = written(*replica);
  for (Record const& record : recordsOf(bytes)) back.push_back(record.attribute);
  EXPECT_EQ(back, (std::vector<Mox::AttributeId>{Mox::NboAttrLog::receivedId, 395}));
  publisher->receivedIs(bytes);
  EXPECT_TRUE(port->restrictedTcn());
  expectInStep();
}

TEST_F(AttributeLog, RefusesWhatAReadOnlyEndChanges) {
  Connection::Options options;
  options.flags = Adapter::readOnly;
  connect(options);
  sync();
  std::ostringstream trace;
  Mox::traceStreamIs(&trace);
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(5);
  Mox::traceStreamIs(nullptr);
  EXPECT_TRUE(written(*replica).empty());
  EXPECT_NE(trace.str().find("390"), std::string::npos) << trace.str();

  options.flags = Adapter::readOnlyRemote;
  options.peerName = "cli";
  connect(options);
  sync();
  Mox::traceStreamIs(&trace);
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(6);
  sync();
  Mox::traceStreamIs(nullptr);
  EXPECT_EQ(port->portHelloTime(), 2u);
  EXPECT_NE(trace.str().find("write-update from readonly proxy: published/Et1 peerName: cli"),
            std::string::npos)
      << trace.str();
  expectInStep();  // the replica goes back to what the publisher holds
}

TEST_F(AttributeLog, CountsAndStoresEnumeratorsWithoutAName) {
  connect();
  sync();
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
  EXPECT_EQ(copy->allowedTag().value(), 0);
  EXPECT_EQ(copy->portHelloTime(), 5u);
  EXPECT_EQ(replica->counters().refused, 1u);
}

TEST_F(AttributeLog, SendsTheWholeStateWhenOutputIsReleased) {
  connect();
  sync();
  Adapter* const adapter = publisher->streamDemuxer().adapter(*port);
  adapter->flagsIs(Adapter::outputHold);
  port->portHelloTimeIs(5);
  EXPECT_TRUE(written(*publisher).empty());
  adapter->flagsIs(0);
  sync();
  expectInStep();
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
    if (heard.empty()) replica->receivedIs(second);
    heard.push_back(self.notifier()->portHelloTime());
  };
  replica->receivedIs(first);
  EXPECT_EQ(heard, (std::vector<std::uint32_t>{5, 6}));
}

TEST_F(AttributeLog, SurvivesReactorsThatEndWhatTheyHearOf) {
  std::function<void(Teller&)> const ends[] = {
      [&](Teller&) { replica.reset(); },
      [&](Teller&) { replicas->entityDelAll(); },
      [&](Teller&) { cut(); },
  };
  for (auto const& end : ends) {
    connect();
    sync();
    auto const teller = Mox::watch<Teller>(replicas->entity("Et1"));
    teller->action = end;
    port->portHelloTimeIs(port->portHelloTime() % 10 + 1);
    Bytes const bytes = written(*publisher);
    Connection* const receiver = replica.get();
    receiver->receivedIs(bytes);
  }
  connect();
  sync();
  expectInStep();
}

TEST_F(AttributeLog, RelaysFromProcessToProcess) {
  connect();
  sync();
  auto const third = make<Mox::Dir>("third");
  Connection from(replicas, nullptr);
  Connection to(nullptr, third);
  auto const relay = [&] {
    sync();
    to.receivedIs(written(from));
    from.receivedIs(written(to));
  };
  relay();
  instance->mstiConfigIs("Mst1", Stp::InstanceId(1))->mstiPortConfigIs("Et1");
  port->portHelloTimeIs(7);
  relay();
  EXPECT_EQ(describe(*published), describe(*third));
  published->entityDel("Et1");
  relay();
  EXPECT_FALSE(third->entity("Et1"));
}

}  // namespace
