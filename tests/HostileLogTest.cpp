// What a broken or hostile peer may send: nothing crashes, nothing grows without bound, and what is
// good is still applied.

#include <deque>

#include "Stp/StpCopy.h"
#include "Stp/StpStatus.h"
#include "tests/Records.h"
#include "tests/Traced.h"
#include "tests/models/Measuring.h"

namespace {

using namespace test;
using PostCopy = Cli::Session::PostCopyAttribute;

// The fixture publishes one small tree of settings and status, and the tests then speak for a peer
// by handing hand-made records to receivedIs. Most of them compare what the receiving end holds
// before and after, so build must leave the same starting state whenever it is called.
class HostileLog : public LogTest {
 protected:
  // The tree has to stand before a test connects, because the tests look up ids of these entities
  // right after their first sync.
  HostileLog() { build(); }

  /// Publishes the same entities anew.
  void build() { build(*published); }
  // Also points the four members at what it makes, so after building two directories they refer to
  // the one that was built last.
  void build(Mox::Dir& side) {
    port = make<Stp::PortConfig>("Et1");
    instance = make<Stp::StpiConfig>("Mst");
    modes = Stp::portModeConfigFactory("modes");
    side.entityIs(port);
    side.entityIs(instance);
    side.entityIs(modes);
    auto const handlers = Stp::stpConfigCopyHandlerDirFactory("handlers");
    side.entityIs(handlers);
    handlers->copyHandlerIs()->initialize();
    modes->portModeIs("k", Stp::PortModeConfig::PortMode::normal);
    auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
    // The same port entity is reached in two ways: as a member of Mst1 and as a reference under
    // instance 1 in the settings of Et1. Tests use this to tell members, which are announced with
    // an id, from references, which name an id that is already known.
    instance->stpiPortConfigIs("Et1")->mstiPortConfigIs(Stp::InstanceId(1),
                                                        msti->mstiPortConfigIs("Et1"));

    status = make<Stp::StpiStatus>("status");
    side.entityIs(status);
    status->stpiPortStatusIs("Et1", 5.0)->helloWhenRequestIs(Stp::InstanceId(0), false);
    // The root port is a reference to a member of the same instance, so both ends have a link that
    // a bad record could break.
    auto const mstiStatus = status->mstiStatusIs("Mst1", Stp::InstanceId(1));
    mstiStatus->rootPortIs(mstiStatus->mstiPortStatusIs("Et1", 1));
  }

  /// Something of everything.
  static void change(Mox::Dir& side) {
    // Looks the entities up by name rather than through the fixture's members, because the side
    // may be the replicas, which the members do not point to.
    Ptr<Stp::PortModeConfig> const keys(side.entity("modes"));
    Ptr<Stp::StpiConfig> const mst(side.entity("Mst"));
    Ptr<Stp::PortConfig>(side.entity("Et1"))
        ->guardIs(Stp::PortConfig::IntfGuardState::rootguardEnabled);
    keys->portModeIs("j", Stp::PortModeConfig::PortMode::normal);
    keys->portModeDel("k");
    // Asks with Is and not with a plain lookup. DoesNoHarm runs this on the replicas and then on
    // the published side, where the removal of Mst1 by the first run may have arrived already; the
    // member is then made anew.
    auto const msti = mst->mstiConfigIs("Mst1", Stp::InstanceId(1));
    msti->mstiPortConfigDel("Et1");
    msti->mstiPortConfigIs("Et2")->enabledIs(true);
    // This entity is a member of nothing and is reached through the reference alone, which brings
    // an orphan into the recorded talk.
    mst->stpiPortConfigIs("Et2")->mstiPortConfigIs(Stp::InstanceId(2),
                                                   make<Stp::MstiPortConfig>("alone"));
    mst->mstiConfigDel("Mst1");
    mst->mstiConfigIs("Mst2", Stp::InstanceId(2))->mstiPortConfigIs("Et1");

    auto const handler = Ptr<Stp::StpConfigCopyHandlerDir>(side.entity("handlers"))->copyHandler();
    handler->filteredAttributeDel();
    handler->filteredAttributeIs()->attributeNameIs("maxAge", false);
    handler->sessionStatusIs(Cli::Session::statusFactory("status"));
    handler->handlerTableIs(Cli::Session::entityCopyCustomHandlerTableFactory("table"));
    handler->copiedIs("copied");
    // One post copy is a constructor argument of the other, so the receiver must have the inner
    // one before it can make the outer one.
    handler->externalDestIs(
        make<PostCopy>("", 0, make<PostCopy>("", 1, mst, keys, "", ""), handler->copied(), "", ""));
    // The entry must be queued first, as the number stored here is one more than the index it was
    // given. An entry at index 0 gives 1.
    handler->postAttributeCopyMetadataIs(Cli::Session::PostAttributeCopyMetadata(
        handler->postAttributeCopyEnq(keys, nullptr, "path", "portMode")->index() + 1));

    auto const mstiStatus = Ptr<Stp::StpiStatus>(side.entity("status"))->mstiStatus("Mst1");
    mstiStatus->mstiPortStatusDel("Et1");
    // Null first and then an orphan, so that the talk has a reference being cleared as well as one
    // to an entity without a parent.
    mstiStatus->rootPortIs(nullptr);
    mstiStatus->rootPortIs(make<Stp::MstiPortStatus>("alone", 2));
    mstiStatus->lastTopologyChangePortIs(side.name());
  }

  // These keep their entities alive after a removal from the directory. A test that wants an
  // entity to end, and not just to leave its place, must clear the member too.
  Ptr<Stp::PortConfig> port;
  Ptr<Stp::StpiConfig> instance;
  Ptr<Stp::PortModeConfig> modes;
  Ptr<Stp::StpiStatus> status;
};

// Eight bytes, which an end expects before the first record. DoesNoHarm relies on that size when
// it cuts the greeting off a recorded stream.
Bytes const greeting =
    number(Mox::NboAttrLog::magic, 4) + number(Mox::NboAttrLog::formatVersion, 4);

/// A part of an announcement with its type.
Bytes section(int kind, Bytes const& content) {
  // One byte of kind, four bytes of length and then the content. The length does not count the
  // five bytes in front, so a section holding 10 bytes takes 15.
  return number(static_cast<unsigned>(kind), 1) + number(content.size(), 4) + content;
}

// Each bad record travels in one buffer with a good one behind it. The good one is applied only if
// the receiver refuses the bad one and still finds where it ends.
TEST_F(HostileLog, RefusesBadRecordsAndAppliesTheGoodOneBehindThem) {
  connect();
  sync();
  std::uint64_t const portId = id(*port);
  std::uint64_t const mstId = id(*instance);
  std::uint64_t const modesId = id(*modes);
  std::uint64_t const settingsId = id(*instance->stpiPortConfig("Et1"));
  // The two lowest bits set are how the ids look that the replica's peer gives; 4002 | 3 is 4003.
  // The case with 4001 differs in just these bits and stands for an id of the receiver's own.
  std::uint64_t const newId = 4002 | 3;
  Bytes const stpi = section(1, text("Stp::StpiConfig"));
  struct {
    char const* what;
    Bytes bytes;
  } const cases[] = {
      {"an unknown entity", record(999999 | 3, 390, number(5, 4))},
      {"an unknown attribute", record(portId, 999, number(5, 4))},
      {"an attribute number without a negative", record(portId, INT32_MIN, {})},
      {"a constant", record(portId, 391, number(5, 4))},
      {"a value cut short", record(portId, 390, number(5, 3))},
      {"a value beyond the setter's limit", record(portId, 390, number(11, 4))},
      {"a value beyond the receiver's limit", record(portId, 386, number(4096, 2))},
      {"a constructor argument", record(id(*instance->mstiConfig("Mst1")), 258, number(2, 2))},
      {"a key longer than the record", record(modesId, 258, number(0xffffffff, 4) + Bytes{'k'})},
      {"an instance id out of range",
       record(mstId, 259, text("Mst9") + number(4096, 2) + number(newId, 8), 151)},
      {"a member without an id", record(mstId, 258, text("Et9") + number(0, 8), 151)},
      {"a member under the receiver's own id",
       record(mstId, 258, text("Et9") + number(4001, 8), 151)},
      {"a member under another one's id", record(mstId, 258, text("Et9") + number(portId, 8), 151)},
      {"a member of a setting", record(mstId, 6, text("Et9") + number(newId, 8), 151)},
      {"a member of a collection of values",
       record(modesId, 258, text("Et9") + number(newId, 8), 151)},
      {"a member of a collection of references",
       record(settingsId, 391, number(3, 2) + number(newId, 8), 151)},
      {"a reference to another type", record(settingsId, 391, number(3, 2) + number(portId, 8))},
      {"a reference under a key out of range",
       record(settingsId, 391, number(4096, 2) + number(portId, 8))},
      {"a marker of an unknown type", marker(modesId, 258, Marker{9})},
      {"a marker without a collection", marker(portId, 390, Marker::open)},
      {"an unknown sync mode", record(portId, 135, number(77, 4))},
      {"a wrapped record that ends too early", record(mstId, 144, number(400, 2) + number(0, 2))},
      {"a wrapped record with an id beyond it",
       record(mstId, 144,
              number(8, 2) + number(60000, 2) + number(258, 4) + number(0, 4) + text("Et9") +
                  number(newId, 8))},
      {"a wrapped record with the id in front of its key",
       record(mstId, 144,
              number(16, 2) + number(8, 2) + number(258, 4) + number(newId, 8) + number(0, 4) +
                  text("Et9"))},
      {"a setting of the directory", record(1, 6, {1})},
      {"an announcement without sections", record(1, 136, {}, 151)},
      {"an announcement of an unknown type",
       record(
           1, 136,
           section(1, text("Stp::Nothing")) + section(3, text("x")) + section(4, number(newId, 8)),
           151)},
      {"an announcement of a value type",
       record(
           1, 136,
           section(1, text("Stp::BridgeId")) + section(3, text("x")) + section(4, number(newId, 8)),
           151)},
      {"an announcement with a section beyond it",
       record(1, 136, stpi + number(3, 1) + number(0xfffffff0, 4), 151)},
      {"an announcement without an id", record(1, 136, stpi + section(3, text("x")), 151)},
  };
  // Taken once for all cases, so a trace left by any of them shows in the comparison at the end.
  std::string const before = describe(*replicas);
  std::uint32_t hello = port->portHelloTime();
  for (auto const& [what, bytes] : cases) {
    SCOPED_TRACE(what);
    std::uint64_t const refused = replica->counters().refused;
    // Runs through 1 to 10 and begins again: 2 becomes 3 and 10 becomes 1. The value thus differs
    // from the one before, which proves that this very record was applied, and stays within the
    // limit that the case with 11 exceeds.
    hello = hello % 10 + 1;
    replica->receivedIs(bytes + record(portId, 390, number(hello, 4)));
    // Exactly one more: the bad record counts once, and the good one behind it does not count.
    EXPECT_EQ(replica->counters().refused, refused + 1);
    EXPECT_EQ(replicaOf<Stp::PortConfig>("Et1")->portHelloTime(), hello);
    EXPECT_FALSE(replica->isClosed());
  }
  // The good records changed the replica and not the publisher. This takes the last of them back,
  // or the descriptions would differ for a reason that has nothing to do with the bad records.
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(port->portHelloTime());
  EXPECT_EQ(describe(*replicas), before);
}

// The same cases go to both ends, since either may receive status records. Each end names the
// entities by ids of its own view, and the records are built anew for it.
TEST_F(HostileLog, RefusesBadStatusRecordsAtEitherEnd) {
  connect();
  sync();
  auto const msti = status->mstiStatus("Mst1");
  auto const copy = replicaOf<Stp::StpiStatus>("status")->mstiStatus("Mst1");
  // A priority vector whose fields are in range, but for what is given.
  auto const vector = [](unsigned lastPriority, unsigned portNumber) {
    // Bridge and cost stand in the vector twice. The arguments reach its later part, so a check
    // that stops after the first bridge would let the bad cases pass.
    Bytes const bridge = number(4096, 2) + number(1, 2) + number(2, 6), cost = number(9, 4);
    return bridge + cost + bridge + cost + number(lastPriority, 2) + number(0, 8) + number(128, 1) +
           number(portNumber, 2);
  };
  // Goes on counting across both ends: with 13 cases the replica gets 1 to 13 and the publisher 14
  // to 26. No value comes twice, so an old count cannot pass for a new one.
  std::uint32_t count = 0;
  for (Connection* const end : {replica.get(), publisher.get()}) {
    bool const isReplica = end == replica.get();
    // An id reads differently depending on who writes it. What the replica receives carries the
    // publisher's form, and what the publisher receives must be turned into the form its peer
    // would write.
    auto const named = [&](Mox::Entity const& entity) {
      return isReplica ? id(entity) : fromPeer(id(entity));
    };
    std::uint64_t const mstiId = named(*msti);
    std::uint64_t const portId = named(*msti->rootPort());
    std::uint64_t const stpiPortId = named(*status->stpiPortStatus("Et1"));
    struct {
      char const* what;
      Bytes bytes;
    } const cases[] = {
        {"a root port cut short", record(mstiId, 267, number(0, 7))},
        {"a root port without a payload", record(mstiId, 267, {})},
        {"a root port of another type", record(mstiId, 267, number(stpiPortId, 8))},
        {"the removal of a root port", record(mstiId, -267, {})},
        {"a marker for a root port", marker(mstiId, 267, Marker::open)},
        {"tcProp", record(portId, 284, {1})},
        {"enabledNonce", record(portId, 258, number(2, 4))},
        {"instanceId", record(mstiId, 258, number(2, 2))},
        {"creationTime", record(stpiPortId, 258, number(0, 8))},
        {"instance 4096 as key", record(stpiPortId, 259, number(4096, 2) + Bytes{1})},
        {"instance 4096 as argument",
         record(named(*status), 262, text("Mst9") + number(4096, 2) + number(4003, 8), 151)},
        {"a bridge priority out of range", record(portId, 264, vector(61441, 4095))},
        {"a port number out of range", record(portId, 264, vector(61440, 4096))},
    };
    // The entity that the records are about, at the end that receives them: the copy at the
    // replica and the original at the publisher.
    auto const& victim = isReplica ? copy : msti;
    Mox::Dir& side = isReplica ? *replicas : *published;
    for (auto const& [what, bytes] : cases) {
      SCOPED_TRACE(std::string(what) + " at " + side.name().data());
      // Taken in every round, because the good record of the round before has changed the count.
      std::string const before = describe(side);
      std::uint64_t const refused = end->counters().refused;
      end->receivedIs(bytes);
      EXPECT_EQ(describe(side), before);
      EXPECT_FALSE(victim->rootPort()->tcProp());
      // Shows that the connection still works after the refusal. The counter is read after this
      // record, so it also shows that the good one was not refused.
      end->receivedIs(record(mstiId, 261, number(++count, 4)));
      EXPECT_EQ(victim->tcnCount(), count);
      EXPECT_EQ(end->counters().refused, refused + 1);
    }
    // Both numbers are the largest that are taken. The cases above go one beyond in a single field
    // each, 61441 for the priority or 4096 for the port, so together they fix the limits at 61440
    // and 4095.
    end->receivedIs(record(portId, 264, vector(61440, 4095)) + record(portId, 270, number(6, 4)));
    EXPECT_EQ(victim->rootPort()->portPriority().portId().portNumber().value(), 4095);
    // A number that the enumeration does not name is kept and shown as a number. It counts among
    // the unknown enums and not among the refused records, as a newer peer may know more values.
    EXPECT_EQ(Stp::stringValue(victim->rootPort()->role()), "MstiPortStatus::Role(6)");
    EXPECT_EQ(end->counters().unknownEnums, 1u);

    // An unknown id is null to a replica, and refused by the announcing end.
    std::uint64_t const refused = end->counters().refused;
    end->receivedIs(record(mstiId, 267, number(4007, 8)));
    EXPECT_EQ(victim->rootPort() == nullptr, isReplica);
    // The negated flag adds 0 for the replica, which takes the id as null, and 1 for the
    // publisher, which keeps its root port.
    EXPECT_EQ(end->counters().refused, refused + !isReplica);
    // Gives the replica its root port back, so that it refers to the same port as the publisher
    // again.
    if (isReplica) end->receivedIs(record(mstiId, 267, number(portId, 8)));
  }
}

// Peers of another make wrap the records of members: the attribute stands in a list of ids, and the
// member's entity id may stand anywhere behind its arguments.
TEST_F(HostileLog, ReadsWrappedRecords) {
  connect();
  sync();
  auto const copy = replicaOf<Stp::StpiConfig>("Mst");
  std::uint64_t const mstId = id(*instance);
  // The unknown 999 stands first and must be passed over, for 259 is the number that this receiver
  // knows.
  Bytes const list = number(999, 4) + number(259, 4);
  // Ten bytes: four for the length of the name, four letters and two for the instance. In the
  // second record the id therefore begins at 4 + 8 + 4 + 10 + 2 = 28, behind the offsets, the
  // list, four zero bytes, these arguments and the two extra bytes. That is the second offset it
  // gives.
  Bytes const mst7 = text("Mst7") + number(7, 2);
  // The first offset, 12, is where the list ends: four bytes of offsets and two ids of four. The
  // second one is 0, and the id is then found right behind the arguments.
  replica->receivedIs(record(
      mstId, 144, number(12, 2) + number(0, 2) + list + number(0, 4) + mst7 + number(4003, 8)));
  ASSERT_TRUE(copy->mstiConfig("Mst7"));
  EXPECT_EQ(copy->mstiConfig("Mst7")->instanceId().value(), 7);
  // Speaks to the new member by its id, which works only if the id was read from the right place.
  replica->receivedIs(record(4003, 259, number(4096, 2)));
  EXPECT_EQ(copy->mstiConfig("Mst7")->bridgePriority().value(), 4096);

  // The same member under a new id, with two bytes in front of that.
  replica->receivedIs(record(mstId, 144,
                             number(12, 2) + number(28, 2) + list + number(0, 4) + mst7 +
                                 number(0xffff, 2) + number(4007, 8)));
  // Only the new id is used here. Had the wrapped record been dropped, or the id been read from
  // the two bytes in front, the priority would still be 4096.
  replica->receivedIs(record(4007, 259, number(8192, 2)));
  EXPECT_EQ(copy->mstiConfig("Mst7")->bridgePriority().value(), 8192);
  // A removal has negative numbers, both for the wrapping and inside the list, and needs no id
  // behind the key.
  replica->receivedIs(record(
      mstId, -144, number(12, 2) + number(0, 2) + number(999, 4) + number(-259, 4) + text("Mst7")));
  EXPECT_FALSE(copy->mstiConfig("Mst7"));

  // A removal whose second offset is the end of its key, where no id follows.
  replica->receivedIs(
      record(mstId, -144, number(8, 2) + number(16, 2) + number(-259, 4) + text("Mst1")));
  EXPECT_FALSE(copy->mstiConfig("Mst1"));
  EXPECT_EQ(replica->counters().refused, 0u);
}

// Checks the reason in the trace and not only the count, as a record may also be refused for
// another cause than the one meant.
TEST_F(HostileLog, TracesWhyItRefuses) {
  connect();
  sync();
  std::uint64_t const settingsId = id(*instance->stpiPortConfig("Et1"));
  std::pair<Bytes, char const*> const cases[] = {
      {record(id(*port), 279, number(4095, 2)), "VlanIdOrNone::value > 4094 not allowed"},
      {record(settingsId, 388, number(4095, 2)), "VlanIdOrNone::value > 4094 not allowed"},
      {record(id(*port), 386, number(4096, 2)), "> PortNumber::max not allowed"},
      {record(id(*instance->mstiConfig("Mst1")), 259, number(61441, 2)),
       "> BridgePriority::maxBridgePriority not allowed"},
      {record(settingsId, -391, number(4096, 2)),
       "> InstanceId::maxInternalInstanceId not allowed"},
      {record(settingsId, 391, number(3, 2) + number(id(*port), 8)), "Entity is the wrong type"},
  };
  // The trace is caught anew for each case, so the text that is searched belongs to this record
  // alone.
  for (auto const& [bytes, why] : cases) {
    Traced const traced;
    replica->receivedIs(bytes);
    EXPECT_NE(traced.str().find(why), std::string::npos) << why << ": " << traced.str();
    EXPECT_NE(traced.str().find(" of replicas/"), std::string::npos) << traced.str();
  }

  // The name of a type comes from the peer, which may choose a long one.
  // It makes no lines of its own.
  Traced const traced;
  // The section offers two type names, neither of them known, and the trace tells the first.
  replica->receivedIs(record(
      1, 136,
      section(1, text("Stp\n:\x7f\x1b:Later" + std::string(9999, 'r')) + text("Stp::Earlier")),
      151));
  // The line break and the two control characters each become a question mark, and the name ends
  // after 100 characters: 12 up to "Late" and 88 times the letter r.
  EXPECT_EQ(traced.str(),
            "refused attribute 136: an announcement of the unknown type Stp?:??:Late" +
                std::string(88, 'r') + "\n");
  expectInStep();
}

// A peer can fill the disk that the trace is written to.
TEST_F(HostileLog, GoesOnThoughItsTraceFails) {
  connect();
  sync();
  // On Linux this device can be opened like a file, but what is written to it fails as on a full
  // disk.
  std::ofstream full("/dev/full");
  // By default a stream only sets flags when it fails. With this it throws, which would end the
  // connection or the process if nobody caught it.
  full.exceptions(std::ios::badbit | std::ios::failbit);
  Mox::traceStreamIs(&full);
  Mox::coverageStream_ = &full;
  EXPECT_NO_THROW(replica->receivedIs(record(id(*port), 999, {})));
  // Without this the test would pass even if nothing had been traced at all.
  EXPECT_TRUE(full.bad());
  // The handle is off and both streams have failed, and the macro must not throw in that case
  // either.
  EXPECT_NO_THROW(MOX_TRACE(Mox::TraceHandle("off", false), "here", 0, "nobody listens"));
  // The streams are held by pointer, and the file is a local of this test. Both pointers must be
  // cleared before it goes out of scope.
  Mox::coverageStream_ = nullptr;
  Mox::traceStreamIs(nullptr);

  port->portHelloTimeIs(9);
  sync();
  EXPECT_EQ(replicaOf<Stp::PortConfig>("Et1")->portHelloTime(), 9u);
}

// A record may cross the end of the entity that it is about, or that it names. That is nobody's
// fault, and would fill the trace of a busy server.
TEST_F(HostileLog, CountsAndTracesOnlyIdsThatWereNeverGiven) {
  connect();
  sync();
  std::uint64_t const portId = id(*port), mstId = id(*instance);
  std::uint64_t const settingsId = id(*instance->stpiPortConfig("Et1"));
  // Both look like ids of the peer. The lower one is never given to anything, while the higher one
  // is announced below.
  std::uint64_t const early = 9999 | 3, far = 99999999 | 3;
  published->entityDel("Et1");
  // The directory has let go of the entity, but this member would still keep it alive. Only when
  // both are gone does its id belong to something that has ended.
  port = nullptr;
  sync();
  // An id of 99999999 lifts the highest one that the replica has heard of far above 9999. The
  // early id then lies below the highest without having been given, so comparing with the highest
  // is not enough to tell it from that of the removed port.
  replica->receivedIs(record(mstId, 258, text("Et9") + number(far, 8), 151));
  Bytes const hello = number(5, 4), key = number(7, 2);
  struct {
    Connection& end;
    Bytes bytes;
    bool isCounted;
  } const cases[] = {
      {*replica, record(portId, 390, hello), false},
      {*replica, record(early, 390, hello), true},
      {*publisher, record(fromPeer(portId), 390, hello), false},
      {*publisher, record(fromPeer(early), 390, hello), true},
      {*publisher, record(fromPeer(settingsId), 391, key + number(fromPeer(portId), 8)), false},
      {*publisher, record(fromPeer(settingsId), 391, key + number(fromPeer(early), 8)), true},
  };
  for (auto const& each : cases) {
    Traced const traced;
    std::uint64_t const refused = each.end.counters().refused;
    each.end.receivedIs(each.bytes);
    // The flag adds 0 or 1, and the difference of the pointers prints the index of the case that
    // failed.
    EXPECT_EQ(each.end.counters().refused, refused + each.isCounted) << &each - cases;
    EXPECT_EQ(traced.str().empty(), !each.isCounted) << traced.str();
  }
}

TEST_F(HostileLog, AnnouncementsThatWereTooLongLeaveLateRecordsUncounted) {
  connect();
  sync();
  // The name alone has as many characters as a record may have bytes, which leaves no room for the
  // header.
  Mox::Name const tooLong(std::string(Mox::NboAttrLog::maxRecord, 'x'));
  instance->stpiPortConfigIs(tooLong);
  // Notifies of the unsendable member again, as many times as the replica's counter of received
  // records says.
  for (std::uint64_t i = 0; i < replica->counters().received; ++i) {
    publisher->streamDemuxer().adapter(*instance)->doNotification(258, &tooLong);
  }
  // The id must be read while the member exists. The member is made and removed before the next
  // sync, and the record below then speaks of it late.
  std::uint64_t const shortLived = id(*instance->stpiPortConfigIs("Et9"));
  instance->stpiPortConfigDel("Et9");
  sync();
  replica->receivedIs(record(shortLived, 6, {0}));
  EXPECT_EQ(replica->counters().refused, 0u);
}

// A pair of markers encloses a full listing, and what was not listed between them is swept. A
// closing or aborting one alone encloses nothing, so the key must stay.
TEST_F(HostileLog, ClosingMarkersWithoutOpeningOnesSweepNothing) {
  connect();
  sync();
  replica->receivedIs(marker(id(*modes), 258, Marker::close));
  replica->receivedIs(marker(id(*modes), 258, Marker::abort));
  expectInStep();
}

// Each has the follower go through the whole collection, and costs the peer a few bytes.
TEST_F(HostileLog, OpeningMarkersAloneEndTheConnection) {
  // Makes each walk through the collection dear: 100 markers over more than 8192 keys would be
  // over 819,200 visits, for 100 short records.
  for (int i = 0; i < 8192; ++i) {
    modes->portModeIs(Mox::format("k%d", i), Stp::PortModeConfig::PortMode::normal);
  }
  connect();
  sync();
  Traced const traced;
  int markers = 0;
  // The bound lets the test fail instead of running on if the connection does not end.
  for (; !replica->isClosed() && markers < 100; ++markers) {
    replica->receivedIs(marker(id(*modes), 258, Marker::open));
  }
  EXPECT_LT(markers, 100);
  EXPECT_NE(traced.str().find("all keys"), std::string::npos) << traced.str();
  // The end concerns that connection alone, and a fresh one brings both sides in step again.
  connect();
  sync();
  expectInStep();
}

// A peer makes an owner with its members, removes it and lets it go, and reads nothing of their
// ends.
TEST_F(HostileLog, EndsThatThePeerDoesNotReadEndTheConnection) {
  connect();
  sync();
  std::uint64_t const mstId = id(*instance);
  // Steps of 4 leave the two lowest bits set, so each one is an id that the peer may give.
  std::uint64_t next = 4003;
  auto const announced = [&](std::uint64_t owner, int attribute, Bytes const& arguments) {
    return record(owner, attribute, arguments + number(std::exchange(next, next + 4), 8), 151);
  };
  Traced const traced;
  // A round uses 27 ids, one for the owner and 26 for its members, which moves the number on by
  // 108. From 4003 the bound is reached after 3667 rounds if the connection does not end by
  // itself.
  while (!replica->isClosed() && next < 400000) {
    // Must be read before the owner is announced, as that moves the number on; the members below
    // need the owner's id.
    std::uint64_t const msti = next;
    Bytes said = announced(mstId, 259, text("Mst9") + number(9, 2));
    for (char name = 'a'; name <= 'z'; ++name)
      said = std::move(said) + announced(msti, 387, text({name}));
    // What the replica writes in answer is not taken out anywhere in this loop. It piles up from
    // round to round, and this is what must end the connection.
    replica->receivedIs(std::move(said) + record(mstId, -259, text("Mst9")) +
                        record(msti, 139, {}));
  }
  EXPECT_TRUE(replica->isClosed());
  EXPECT_NE(traced.str().find("without end"), std::string::npos) << traced.str();
  connect();
  sync();
  expectInStep();
}

TEST_F(HostileLog, BrokenFramingEndsTheConnection) {
  // A record's length leaves out its own four bytes. With a header of 26 the least is 22, so 21 is
  // the first that is too short. The longest case only announces its length and sends nothing
  // more, so the receiver just waits.
  struct {
    char const* what;
    Bytes bytes;
    std::string traced;  // empty if the connection goes on
  } const cases[] = {
      {"another magic number", number(0x12345678, 4) + number(1, 4),
       "the connection to peer ends: it does not begin like an attribute log\n"},
      {"another version", number(Mox::NboAttrLog::magic, 4) + number(1, 4),
       "the connection to peer ends: it has another format version\n"},
      {"a record shorter than its header", greeting + number(21, 4),
       "the connection to peer ends: no record has that length\n"},
      {"a record without end", greeting + number(0xffffffff, 4),
       "the connection to peer ends: no record has that length\n"},
      {"half a greeting", Bytes(greeting.begin(), greeting.begin() + 5), ""},
      {"the longest record that may come", greeting + number(1 << 20, 4), ""},
  };
  for (auto const& [what, bytes, why] : cases) {
    Traced const traced;
    connect();  // ends the one before, of which nothing is traced
    replica->receivedIs(bytes);
    EXPECT_EQ(replica->isClosed(), !why.empty()) << what;
    EXPECT_EQ(traced.str(), why) << what;
    // Whatever comes after the end must not be answered: at most the one greeting may have been
    // written.
    replica->receivedIs(greeting);
    EXPECT_TRUE(written(*replica).size() <= greeting.size()) << what;
  }
}

// Damages a good stream at random.
Bytes damaged(test::Random& random, std::vector<Bytes> const& records) {
  // Pointers to the records, so that the originals can serve every seed again. A damage replaces a
  // pointer by one to a changed copy. The callers give more than four records, since four removals
  // must not leave the stream empty.
  std::vector<Bytes const*> stream;
  for (Bytes const& record : records) stream.push_back(&record);
  // Adding at the end of a deque leaves references to its elements valid, and the stream points
  // into it. In a vector the copies could move.
  std::deque<Bytes> changed;
  auto const below = [&](std::size_t end) { return random.below(static_cast<unsigned>(end)); };
  for (unsigned i = 1 + below(4); i > 0; --i) {
    // This refers into the vector and is void once something is inserted or erased, so those two
    // cases do not use it afterwards. The other record is held by its pointer and may be the same
    // one.
    Bytes const*& one = stream[below(stream.size())];
    Bytes const* const other = stream[below(stream.size())];
    switch (below(7)) {
      case 0:
      case 1: {
        Bytes& copy = changed.emplace_back(*one);
        unsigned char& byte = copy[below(copy.size())];
        // The shift binds tighter than the exclusive or, so half of the time a single bit is
        // flipped: 151 becomes 150 with bit 0. Otherwise the byte gets a random value.
        byte = static_cast<unsigned char>(random.oneIn(2) ? byte ^ 1u << below(8) : below(256));
        one = &copy;
        break;
      }
      case 2:
        std::swap(one, stream[below(stream.size())]);
        break;
      case 3:
        stream.insert(stream.begin() + below(stream.size()), other);
        break;
      case 4:
        stream.erase(stream.begin() + below(stream.size()));
        break;
      case 5:  // under another one's number
        changed.push_back(*one);
        // The attribute's number takes the bytes 12 to 15 of the header, and the rest of the
        // record stays as it was.
        std::copy_n(other->begin() + 12, 4, changed.back().begin() + 12);
        one = &changed.back();
        break;
      default: {
        // A record that tells its own length truly, with another one's payload.
        Bytes& copy = changed.emplace_back(one->begin(), one->begin() + 26);
        copy = copy + Bytes(other->begin() + 26, other->end());
        // The length must fit the new payload, or the framing would break and the payload would
        // not be looked at. A header of 26 with 10 bytes behind it makes 36 and is written as 32.
        Bytes const length = number(copy.size() - 4, 4);
        std::copy(length.begin(), length.end(), copy.begin());
        one = &copy;
      }
    }
  }
  Bytes bytes;
  for (Bytes const* record : stream) bytes.insert(bytes.end(), record->begin(), record->end());
  // Now and then it is cut short.
  if (random.oneIn(8)) bytes.resize(below(bytes.size()));
  return bytes;
}

/// The records of a stream without its greeting, each as its bytes.
std::vector<Bytes> split(Bytes const& stream) {
  std::vector<Bytes> records;
  for (std::size_t at = 0; at < stream.size();) {
    // The four bytes of the length field are not part of the length they hold, so a value of 22
    // means 26 bytes.
    std::size_t const size = 4 + Mox::NboAttrLog::In(std::span(stream).subspan(at, 4)).nextU32();
    records.emplace_back(stream.begin() + static_cast<long>(at),
                         stream.begin() + static_cast<long>(at + size));
    at += size;
  }
  return records;
}

/// The seeds are spread over several tests, which run side by side.
class DamagedLog : public HostileLog, public testing::WithParamInterface<unsigned> {
 protected:
  /// Calls `play` for each of its seeds, or for the one that is asked for.
  template <class Play>
  void forSeeds(unsigned rounds, Play&& play) {
    // Set this variable to play one failing seed again. Each of the parameterized tests then plays
    // that same seed.
    char const* const given = std::getenv("STP_SEED");
    unsigned const first = given ? static_cast<unsigned>(std::stoul(given)) : GetParam();
    for (unsigned seed = first; seed < first + (given ? 1 : rounds); ++seed) {
      SCOPED_TRACE("STP_SEED=" + std::to_string(seed));
      play(seed, given != nullptr);
      // A fatal assertion inside the callback only leaves the callback. Without this check the
      // next seed would go on with what the failed one left behind.
      if (HasFatalFailure()) return;
    }
  }
  /// Holds what the directory leads to.
  void holdAll(Mox::Dir& side) {
    std::set<Mox::Entity*> seen;
    // Goes on from an entity only when it is met for the first time, so a circle does not keep the
    // walk from ending. An entity reached twice is held twice, which does no harm.
    test::forReach(side, [&](Mox::Entity& entity) {
      held_.emplace_back(&entity);
      return seen.insert(&entity).second;
    });
  }
  /// Lets all of it end, though a peer may have marked it or joined it in a circle.
  void letGo() {
    for (Ptr<Mox::Entity> const& entity : held_) {
      // Works while everything is still held, so that no entity ends while another one is being
      // taken apart. The references are dropped only after the marks and circles are gone.
      entity->isNondestructingIs(false);
      if (Ptr<Cli::Session::EntityCopyHandler>(entity)) test::breakCircles(*entity);
    }
    held_.clear();
    replicas->entityDelAll();
  }

 private:
  std::vector<Ptr<Mox::Entity>> held_;
};
// Gives the eight first seeds 1, 1251 and so on up to 8751. With 1250 rounds each, they cover 1 to
// 10000 without overlap.
INSTANTIATE_TEST_SUITE_P(Seeds, DamagedLog, testing::Range(1u, 10000u, 1250u));

// What two ends said to each other, with every kind of record in it, is said again with damages:
// now to a replica, now to a publisher. Whatever they make of it, they agree over a fresh
// connection.
TEST_P(DamagedLog, DoesNoHarm) {
  connect();
  Bytes toReplica, toPublisher;
  // Goes there and back three times, as an answer may call for another answer. The bytes of both
  // directions are kept apart.
  auto const talk = [&] {
    for (int i = 0; i < 3; ++i) {
      Bytes const there = carry(*publisher, *replica);
      toReplica = toReplica + there;
      Bytes const back = carry(*replica, *publisher);
      toPublisher = toPublisher + back;
    }
  };
  talk();
  // The replica changes first, so that the publisher's stream also has its reactions to a peer's
  // writes. The same changes on the published side then fill the other direction.
  change(*replicas);
  talk();
  change(*published);
  talk();
  // Takes the eight bytes of the greeting off, as only records can be split. The first list is for
  // the replica and the second for the publisher.
  std::vector<Bytes> const said[] = {split(Bytes(toReplica.begin() + 8, toReplica.end())),
                                     split(Bytes(toPublisher.begin() + 8, toPublisher.end()))};
  // Makes sure that the talk was rich enough, for damage to a nearly empty stream would test
  // little.
  ASSERT_GT(said[0].size(), 70u);
  ASSERT_GT(said[1].size(), 30u);

  forSeeds(1250, [&](unsigned seed, bool isAlone) {
    test::Random random(seed);
    // Odd seeds damage the replica's input and even ones the publisher's. What seed 4 did to the
    // published entities is thus replaced at seed 5, and the first seed of each test is odd as
    // well.
    if (seed % 2 || isAlone) build();  // after a publisher's turn
    holdAll(*published);
    connect();
    Connection& victim = seed % 2 ? *replica : *publisher;
    // Takes away what the victim says of itself, so that only its answers to the damaged stream
    // are measured below. The greeting goes in undamaged, or the records would not be read at all.
    written(victim);
    victim.receivedIs(greeting);
    victim.receivedIs(damaged(random, said[seed % 2 ? 0 : 1]));
    // The victim answers with no more than it was told.
    ASSERT_LT(written(victim).size(), 4 * toReplica.size());
    // Holds again what the damaged records may have made or joined since the first time.
    holdAll(*published);
    holdAll(*replicas);
    // The remainders 0 and 1 take one seed of each kind out of 16, so that both victims are
    // checked without a full sync for every seed.
    if (seed % 16 < 2 || isAlone) {
      connect();
      sync();
      ASSERT_EQ(describe(*published), describe(*replicas));
    }
    holdAll(*replicas);
    letGo();
  });
}

/// One random change of what a process can reach from its directories.
void write(test::Random& random, std::initializer_list<Mox::Dir*> directories) {
  std::vector<Ptr<Mox::Entity>> all, targets;
  // The directories count as seen from the start, so they are not picked for a change themselves.
  std::set<Mox::Entity*> seen(directories.begin(), directories.end());
  for (Mox::Dir* const side : directories) {
    for (Mox::Dir::Entities::IteratorConst root(side->entities()); root; root.advance()) {
      test::forReach(*root->entity(), [&](Mox::Entity& entity) {
        if (!seen.insert(&entity).second) return false;
        all.emplace_back(&entity);
        // Only copy handlers and what they hold refer to anything. Without them there is no circle.
        std::string_view const type = entity.fwkType()->table().name;
        // Everything goes into the first list and only types without "Copy" in their name into
        // this one. A change may thus touch a copy handler, but does not make anything refer to an
        // existing one.
        if (type.find("Copy") == type.npos) targets.emplace_back(&entity);
        return true;
      });
    }
  }
  // The targets are part of the other list, so if there are any, the pick below has something to
  // choose from.
  if (targets.empty()) return;
  Mox::Entity& entity = *random.among(all);
  Mox::MoxAttr const* const attribute = test::someAttribute(random, entity);
  if (!attribute || attribute->id == Mox::Entity::isNondestructingId) return;
  test::Change change(random, entity, *attribute);
  // Null if the attribute takes no entity, and then the change goes without a target.
  Mox::TypeTable const* const type = change.targetType();
  Ptr<Mox::Entity> target;
  if (type && random.oneIn(4)) {
    // A type that cannot be made itself has no make function, and a post copy is made in its
    // place.
    Mox::TypeTable const& made = type->make ? *type : PostCopy::moxTable;
    test::Arguments arguments(random, made);
    arguments.targetIs(random.among(targets).get());
    target = made.make("alone", arguments.all().data());
  } else if (type) {
    // Keeps only what the attribute can refer to. If nothing is left, the target stays null, which
    // is a change worth trying too.
    std::erase_if(targets, [&](auto const& one) { return !one->fwkType()->table().isA(*type); });
    if (!targets.empty()) target = random.among(targets);
  }
  change.apply(entity, target, [](Mox::Entity&) {});
}

/// Two ends that both publish, each with a copy of what the other one has.
class BadTalk : public DamagedLog {
 protected:
  using Adapter = Mox::StreamAdapter;

  void connectBoth(test::Random& random) {
    // Drawn separately for each end, so one may keep its peer from writing while the other does
    // not, and one may have very little room.
    auto const options = [&] {
      return Connection::Options{.flags = random.oneIn(3) ? Adapter::readOnlyRemote : 0u,
                                 .room = random.oneIn(3) ? 1 : Connection::Options().room};
    };
    // Two copies cross on this pair: the published entities arrive in the replicas, and the
    // offered ones in the taken directory.
    publisher = std::make_unique<Connection>(published, taken, options());
    replica = std::make_unique<Connection>(offered, replicas, options());
  }
  // Hides the fixture's change of the same name. Each write stays within one process: either the
  // published and taken directories or the offered ones and the replicas.
  void change(test::Random& random) const {
    for (int i = 0; i < 30; ++i) {
      random.oneIn(2) ? write(random, {published.get(), taken.get()})
                      : write(random, {offered.get(), replicas.get()});
    }
  }
  /// Some of the adapters below the directory write nothing until they are released.
  void holdBack(test::Random& random, Mox::Dir& side, Connection const& end) {
    test::forTree(side, [&](Mox::Entity& entity) {
      // Null for an entity that this end has no adapter for. Of the others about one in six is
      // held.
      Ptr<Adapter> const adapter = entity.moxNboAttrLogSa(end.out());
      if (!adapter || !random.oneIn(6)) return;
      adapter->flagsIs(adapter->flags() | Adapter::outputHold);
      heldBack_.push_back(adapter);
    });
  }
  void release() {
    // Clears the one bit and leaves the other flags as they are, since the end may have been made
    // with some.
    for (auto const& one : heldBack_) one->flagsIs(one->flags() & ~Adapter::outputHold);
    heldBack_.clear();
  }
  /// The replica has members under the one number where the publisher has them under the other.
  void talkToTheEnd(unsigned char number, unsigned char other) {
    for (int round = 0; round < 1000; ++round) {
      Bytes const there = written(*publisher);
      for (Bytes& record : split(there)) {
        // Only records of kind 151, which announce an entity with its id, are changed, and in the
        // last byte of the number. With 3 and 2 drawn, 259 becomes 258. The length stays the same,
        // so the framing holds.
        if (record[24] == 151 && record[15] == number) record[15] = other;
        replica->receivedIs(record);
      }
      // Rest means that neither end had anything to say in the same round. One silent end is not
      // enough, as it may still have to answer.
      if (!deliver(*replica, *publisher) && there.empty()) return;
    }
    FAIL() << "the talk has no end";
  }

  // What the replica's process publishes itself, and below it the copy of that at the publisher.
  Ptr<Mox::Dir> const offered = make<Mox::Dir>("offered");
  Ptr<Mox::Dir> const taken = make<Mox::Dir>("taken");

 private:
  // Holds the adapters until the release, which may come after their entities have been removed.
  std::vector<Ptr<Adapter>> heldBack_;
};
INSTANTIATE_TEST_SUITE_P(Seeds, BadTalk, testing::Range(1u, 10000u, 1250u));

// They hear each other badly for a while, hold some of their entities back, and have different
// models. They need not agree, but they come to rest.
TEST_P(BadTalk, Ends) {
#ifdef __SANITIZE_ADDRESS__
  constexpr unsigned rounds = 80;  // each takes many times as long
#else
  constexpr unsigned rounds = 400;
#endif
  forSeeds(rounds, [&](unsigned seed, bool) {
    test::Random random(seed);
    // The offered side goes first, so that the fixture's members point to the published one
    // afterwards.
    build(*offered);
    build();
    connectBoth(random);
    change(random);
    // Also gets the greetings out of the way, as what is written later must split into whole
    // records.
    sync();
    holdBack(random, *published, *publisher);
    holdBack(random, *replicas, *replica);
    change(random);
    for (int i = 0; i < 6; ++i) {
      // The ends take turns, the replica first, and each speaks three times. Up to four records
      // are delivered unharmed, because the damages could remove them all.
      Bytes const said = written(i % 2 ? *publisher : *replica);
      std::vector<Bytes> const records = split(said);
      (i % 2 ? *replica : *publisher)
          .receivedIs(records.size() > 4 ? damaged(random, records) : said);
    }
    // The last bytes of the numbers that most collections and settings have.
    static constexpr unsigned char numbers[] = {2, 3, 4, 5, 130, 131, 132, 133};
    // The two may be equal, and then the models do not differ.
    unsigned char const number = random.among(std::span(numbers)),
                        other = random.among(std::span(numbers));
    // Comes to rest with some adapters still silent. What they kept back is written after the
    // release and may start the talk again, so the end is sought twice.
    talkToTheEnd(number, other);
    release();
    talkToTheEnd(number, other);
    // All four directories are held before the connection is cut, so that marks and circles can
    // still be undone.
    for (auto const& side : {published, replicas, offered, taken}) holdAll(*side);
    cut();
    letGo();
    // The fixture only empties the replicas, and this directory would carry its entities into the
    // next seed.
    taken->entityDelAll();
  });
}

// The numbers of one type's attributes mean others in the next, and what this end wrote about the
// first entity is still unread.
TEST_F(HostileLog, AnIdMayComeAgainForAnotherType) {
  // Hides the helper of the same name, and stands for both entities in turn.
  constexpr std::uint64_t id = 7;
  auto const announced = [&](char const* type, Bytes const& arguments) {
    return record(1, 136,
                  section(1, text(type)) + section(3, arguments) + section(4, number(id, 8)), 151);
  };
  struct {
    char const* what;
    Bytes first;
    std::function<void(Mox::Entity&)> write;
    char const* key;  // its hash is that of the number which was written
  } const cases[] = {
      {"a setting, then a collection", announced("Stp::MstiPortConfig", text("x")),
       [](Mox::Entity& entity) {
         dynamic_cast<Stp::MstiPortConfig&>(entity).portPriorityIs(Stp::PortPriority(16));
       },
       "qzs0UD"},
      {"keys by number, then by name", announced("Stp::StpiPortStatus", text("x") + number(0, 8)),
       [](Mox::Entity& entity) {
         dynamic_cast<Stp::StpiPortStatus&>(entity).helloWhenRequestIs(Stp::InstanceId(1), true);
       },
       "aeto96"},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.what);
    connect();
    replica->receivedIs(greeting + each.first);
    each.write(*replicas->entity("x"));
    // Takes the bytes out but gives them to nobody. To the replica, its own write is still on the
    // way when the next records come.
    written(*replica);
    // Ends the first entity, announces one of another type under the same id and removes a key
    // from it. If the note of the old write were still looked up by id and number, this removal
    // would be taken for something about the first entity.
    replica->receivedIs(record(id, 5, {}) + announced("Stp::StpiConfig", text("y")) +
                        record(id, -259, text(each.key)));
    EXPECT_TRUE(replicas->entity("y"));
    EXPECT_EQ(replica->counters().refused, 0u);
  }
}

// Such a key would never be found again, and a walk that stopped there would not end.
TEST_F(HostileLog, RefusesAKeyThatDoesNotEqualItself) {
  auto const spans = Measuring::spansFactory("spans");
  published->entityIs(spans);
  connect();
  sync();
  // The bits of two doubles: one that is not a number, which compares unequal even to itself, and
  // 1.0, which must be taken.
  std::uint64_t const nan = 0x7ff8000000000000, one = 0x3ff0000000000000;
  for (std::uint64_t const length : {nan, one}) {
    publisher->receivedIs(
        record(fromPeer(id(*spans)), 258, number(length, 8) + number(1, 2) + number(1, 1)));
  }
  EXPECT_EQ(publisher->counters().refused, 1u);
  EXPECT_EQ(spans->measured().members(), 1u);
}

// A peer that only follows may write members, but not sweep what it was not told of.
TEST_F(HostileLog, AFollowerSweepsNothing) {
  connect();
  sync();
  // The other records here come from the publisher's peer as well, so the id has to be in the
  // peer's form.
  std::uint64_t const modesId = fromPeer(id(*modes));  // as the peer writes it
  publisher->receivedIs(marker(modesId, 258, Marker::open) + marker(modesId, 258, Marker::close));
  publisher->receivedIs(record(modesId, 135, number(2, 4)) + record(modesId, 135, number(1, 4)));
  EXPECT_TRUE(modes->portMode()["k"]);
  // Two markers and two changes of the sync mode, each refused by itself.
  EXPECT_EQ(publisher->counters().refused, 4u);
}

// Each orphan is a constructor argument of the next one.
TEST_F(HostileLog, AChainOfOrphansMayBeLong) {
  using Handlers = Stp::StpConfigCopyHandlerDir;
  // Each new one holds the one before, so this single reference keeps the whole chain alive.
  Ptr<Mox::Entity> last;
  for (unsigned i = 0; i < 50000; ++i) {
    last = make<PostCopy>("", i, last, nullptr, "", "");
  }
  // Only the last one is handed over. The publisher must find the other 49,999 through it and
  // announce them in reverse order, and a nested call for each would go that deep.
  Ptr<Handlers>(published->entity("handlers"))->copyHandler()->externalDestIs(last);
  connect();
  sync();
  EXPECT_TRUE(replicaOf<Handlers>("handlers")->copyHandler()->externalDest());
  EXPECT_EQ(replica->counters().refused, 0u);
}

// It lists the publisher's entity as a member of its own root. Were it moved there, nobody else
// would get it, and its removal would clear its mark.
TEST_F(HostileLog, APeerThatTheFlagsKeepOutNeitherMovesNorMarks) {
  auto const alone = make<Stp::MstiPortConfig>("alone");
  alone->isNondestructingIs(true);
  instance->stpiPortConfig("Et1")->mstiPortConfigIs(Stp::InstanceId(2), alone);
  // Stands alone without a second end: the test itself writes what the peer says.
  Connection end(published, replicas, {.flags = Mox::StreamAdapter::readOnlyRemote});
  // The entities must have been written once to have ids on this connection, so this has to come
  // before their ids are asked for.
  written(end);
  std::uint64_t const id = fromPeer(alone->entityId(end.out())), root = 4003, msti = 4007;
  // The peer announces a root and an instance of its own and then lists the publisher's entity as
  // a member of that instance, under the id it was told.
  end.receivedIs(greeting +
                 record(1, 136,
                        section(1, text("Stp::StpiConfig")) + section(3, text("theirs")) +
                            section(4, number(root, 8)),
                        151) +
                 record(root, 259, text("Mst1") + number(1, 2) + number(msti, 8), 151) +
                 record(msti, 387, text("alone") + number(id, 8), 151));
  // The entity stays where it was, yet the record does not count as refused.
  EXPECT_FALSE(alone->parent());
  EXPECT_EQ(end.counters().refused, 0u);
  end.receivedIs(record(id, 5, {}) + record(msti, -387, text("alone")));
  EXPECT_TRUE(alone->isNondestructing());
  // The test set the mark itself and takes it off again, so that the entity can end.
  alone->isNondestructingIs(false);

  // This one stands there because its publisher has put it there, so the peer may put it back.
  auto const own =
      replicaOf<Stp::StpiConfig>("theirs")->mstiConfig("Mst1")->mstiPortConfigIs("own");
  own->isNondestructingIs(true);
  // Writes out the new member, which gives it the id that is asked for next.
  written(end);
  std::uint64_t const ownId = fromPeer(own->entityId(end.out()));
  end.receivedIs(record(0, 138, number(999, 8)) + record(msti, -387, text("own")) +
                 record(msti, 387, text("own") + number(ownId, 8), 151));
  // Had the second record been dropped like the one for the other entity, the removal in front of
  // it would have left no parent.
  EXPECT_TRUE(own->parent());
  end.receivedIs(record(ownId, 5, {}) + record(msti, -387, text("own")));
  // The peer may take the member out again, but the mark that was set on this side outlasts it.
  EXPECT_FALSE(own->parent());
  EXPECT_TRUE(own->isNondestructing());
  own->isNondestructingIs(false);
}

}  // namespace
