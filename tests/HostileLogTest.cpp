// What a broken or hostile peer may send: nothing crashes, nothing grows without bound, and what is
// good is still applied.

#include <functional>

#include "tests/LogFixture.h"

namespace {

using test::Bytes;
using test::Connection;
using test::LogTest;
using test::make;
using test::Ptr;

using Mox::NboAttrLog::Out;

/// One record by hand.
Bytes record(Mox::NboAttrLog::EntityId entity, Mox::AttributeId attribute, Bytes const& payload,
             std::uint32_t word = 0) {
  Ptr<Out> const out = make<Out>();
  Mox::NboAttrLog::MsgHeader header{entity, attribute};
  header.word = word;
  Out::Record record(*out, header);
  out->putBytes(payload.data(), payload.size());
  record.end();
  return Bytes(out->bytes().begin(), out->bytes().end());
}

Bytes operator+(Bytes a, Bytes const& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Bytes number(std::uint64_t value, int bytes) {
  Bytes result;
  while (bytes-- > 0) result.push_back(static_cast<unsigned char>(value >> (8 * bytes)));
  return result;
}

Bytes text(std::string const& value) {
  return number(value.size(), 4) + Bytes(value.begin(), value.end());
}

class HostileLog : public LogTest {
 protected:
  HostileLog() {
    published->entityIs(port);
    published->entityIs(instance);
    published->entityIs(modes);
    modes->portModeIs("k", Stp::PortModeConfig::PortMode::normal);
    auto const msti = instance->mstiConfigIs("Mst1", Stp::InstanceId(1));
    instance->stpiPortConfigIs("Et1")->mstiPortConfigIs(Stp::InstanceId(1),
                                                        msti->mstiPortConfigIs("Et1"));
  }

  /// The id under which the publisher writes an entity.
  std::uint64_t id(Mox::Entity const& entity) const {
    return publisher->streamDemuxer().adapter(entity)->entityId();
  }

  Ptr<Stp::PortConfig> const port = make<Stp::PortConfig>("Et1");
  Ptr<Stp::StpiConfig> const instance = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::PortModeConfig> const modes = Stp::portModeConfigFactory("modes");
};

TEST_F(HostileLog, RefusesBadRecordsAndAppliesTheGoodOneBehindThem) {
  connect();
  sync();
  std::uint64_t const portId = id(*port);
  std::uint64_t const mstId = id(*instance);
  std::uint64_t const modesId = id(*modes);
  std::uint64_t const settingsId = id(*instance->stpiPortConfig("Et1"));
  std::uint64_t const newId = 4002 | 3;
  auto const section = [](int kind, Bytes const& content) {
    return number(static_cast<unsigned>(kind), 1) + number(content.size(), 4) + content;
  };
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
      {"a reference to another type", record(settingsId, 391, number(3, 2) + number(portId, 8))},
      {"a reference under a key out of range",
       record(settingsId, 391, number(4096, 2) + number(portId, 8))},
      {"a marker of an unknown type",
       record(modesId, 137, number(258, 4) + Bytes{9} + number(0, 4))},
      {"a marker without a collection",
       record(portId, 137, number(390, 4) + Bytes{0} + number(0, 4))},
      {"an unknown sync mode", record(portId, 135, number(77, 4))},
      {"a wrapped record that ends too early", record(mstId, 144, number(400, 2) + number(0, 2))},
      {"a wrapped record with an id beyond it",
       record(mstId, 144,
              number(8, 2) + number(60000, 2) + number(258, 4) + number(0, 4) + text("Et9") +
                  number(newId, 8))},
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
  std::string const before = describe(*replicas);
  std::uint32_t hello = port->portHelloTime();
  for (auto const& [what, bytes] : cases) {
    SCOPED_TRACE(what);
    std::uint64_t const refused = replica->counters().refused;
    hello = hello % 10 + 1;
    replica->receivedIs(bytes + record(portId, 390, number(hello, 4)));
    EXPECT_EQ(replica->counters().refused, refused + 1);
    EXPECT_EQ(replicaOf<Stp::PortConfig>("Et1")->portHelloTime(), hello);
    EXPECT_FALSE(replica->isClosed());
  }
  replicaOf<Stp::PortConfig>("Et1")->portHelloTimeIs(port->portHelloTime());
  EXPECT_EQ(describe(*replicas), before);
}

TEST_F(HostileLog, ClosingMarkersWithoutOpeningOnesSweepNothing) {
  connect();
  sync();
  replica->receivedIs(record(id(*modes), 137, number(258, 4) + Bytes{2} + number(0, 4)));
  replica->receivedIs(record(id(*modes), 137, number(258, 4) + Bytes{1} + number(0, 4)));
  expectInStep();
}

TEST_F(HostileLog, BrokenFramingEndsTheConnection) {
  Bytes const greeting =
      number(Mox::NboAttrLog::magic, 4) + number(Mox::NboAttrLog::formatVersion, 4);
  struct {
    char const* what;
    Bytes bytes;
    bool closes;
  } const cases[] = {
      {"another magic number", number(0x12345678, 4) + number(1, 4), true},
      {"another version", number(Mox::NboAttrLog::magic, 4) + number(2, 4), true},
      {"a record shorter than its header", greeting + number(21, 4), true},
      {"a record without end", greeting + number(0xffffffff, 4), true},
      {"half a greeting", Bytes(greeting.begin(), greeting.begin() + 5), false},
      {"the longest record that may come", greeting + number(1 << 20, 4), false},
  };
  for (auto const& [what, bytes, closes] : cases) {
    connect();
    replica->receivedIs(bytes);
    EXPECT_EQ(replica->isClosed(), closes) << what;
    replica->receivedIs(greeting);
    EXPECT_TRUE(written(*replica).size() <= greeting.size()) << what;
  }
}

// Damages a good stream at random.
Bytes damaged(test::Random& random, std::vector<Bytes> records) {
  auto const any = [&] { return random.below(static_cast<unsigned>(records.size())); };
  for (unsigned i = 1 + random.below(4); i > 0; --i) {
    Bytes& one = records[any()];
    switch (random.below(6)) {
      case 0:
        one[random.below(static_cast<unsigned>(one.size()))] ^=
            static_cast<unsigned char>(1u << random.below(8));
        break;
      case 1:
        one[random.below(static_cast<unsigned>(one.size()))] =
            static_cast<unsigned char>(random.below(256));
        break;
      case 2:
        std::swap(records[any()], records[any()]);
        break;
      case 3: {
        Bytes const copy = records[any()];
        records.insert(records.begin() + any(), copy);
        break;
      }
      case 4:
        records.erase(records.begin() + any());
        break;
      default: {
        // A record that tells its own length truly, with another one's payload.
        Bytes const& other = records[any()];
        if (one.size() > 26 && other.size() > 26) {
          one.resize(26);
          one.insert(one.end(), other.begin() + 26, other.end());
          Bytes const length = number(one.size() - 4, 4);
          std::copy(length.begin(), length.end(), one.begin());
        }
      }
    }
    if (records.empty()) break;
  }
  Bytes stream;
  for (Bytes const& bytes : records) stream.insert(stream.end(), bytes.begin(), bytes.end());
  return stream;
}

TEST_F(HostileLog, DamagedStreamsDoNoHarm) {
  // A stream with every kind of record in it.
  connect();
  Bytes good = written(*publisher);
  auto const msti = instance->mstiConfig("Mst1");
  port->guardIs(Stp::PortConfig::IntfGuardState::rootguardEnabled);
  modes->portModeIs("j", Stp::PortModeConfig::PortMode::normal);
  modes->portModeDel("k");
  msti->mstiPortConfigDel("Et1");
  msti->mstiPortConfigIs("Et2")->enabledIs(true);
  instance->stpiPortConfigIs("Et2")->mstiPortConfigIs(Stp::InstanceId(2),
                                                      make<Stp::MstiPortConfig>("alone"));
  instance->mstiConfigDel("Mst1");
  good = good + written(*publisher);
  std::vector<Bytes> records;
  for (std::size_t at = 8; at < good.size();) {
    std::size_t const size = 4 + Mox::NboAttrLog::In(std::span(good).subspan(at, 4)).nextU32();
    records.emplace_back(good.begin() + static_cast<long>(at),
                         good.begin() + static_cast<long>(at + size));
    at += size;
  }
  ASSERT_GT(records.size(), 60u);

  char const* const given = std::getenv("STP_SEED");
  unsigned const first = given ? static_cast<unsigned>(std::stoul(given)) : 1;
  unsigned const rounds = given ? 1 : 4000;
  for (unsigned seed = first; seed < first + rounds; ++seed) {
    SCOPED_TRACE("STP_SEED=" + std::to_string(seed));
    test::Random random(seed);
    connect();
    replica->receivedIs(Bytes(good.begin(), good.begin() + 8));
    replica->receivedIs(damaged(random, records));
    // The receiver answers with no more than it was told.
    ASSERT_LT(written(*replica).size(), 4 * good.size());
    if (seed % 16 == 0 || given) {
      connect();
      sync();
      ASSERT_EQ(describe(*published), describe(*replicas));
    }
  }
}

}  // namespace
