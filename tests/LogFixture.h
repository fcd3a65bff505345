#pragma once

// Two ends of an attribute log in one process, and verbs to play with them.

#include <gtest/gtest.h>

#include "Mox/log/Connection.h"
#include "Stp/StpConfig.h"
#include "tests/RandomModel.h"

namespace test {

using Mox::make;
using Mox::Ptr;
using Mox::NboAttrLog::Connection;
using Bytes = std::vector<unsigned char>;

/// A record as it stands on the log.
struct Record {
  Mox::NboAttrLog::EntityId entity;
  Mox::AttributeId attribute;
  std::uint32_t word;
  Bytes payload;
};

/// The records in a stream, less the greeting in front of them.
inline std::vector<Record> recordsOf(Bytes const& stream) {
  std::vector<Record> records;
  Mox::NboAttrLog::In in(stream);
  if (stream.size() >= 8 && stream[0] == 'M') in.nextBytes(8);
  while (in.unread()) {
    std::uint32_t const length = in.nextU32();
    Record record{in.nextU64(), static_cast<Mox::AttributeId>(in.nextU32()), 0, {}};
    in.nextBytes(5);
    record.word = in.nextU32();
    in.nextU8();
    unsigned char const* const payload = in.nextBytes(length - 22);
    record.payload.assign(payload, payload + length - 22);
    records.push_back(record);
  }
  return records;
}

class LogTest : public testing::Test {
 protected:
  void connect(Connection::Options options = Connection::Options()) { connect(options, options); }
  void connect(Connection::Options ofPublisher, Connection::Options ofReplica) {
    cut();
    publisher = std::make_unique<Connection>(published, nullptr, ofPublisher);
    replica = std::make_unique<Connection>(nullptr, replicas, ofReplica);
  }
  void cut() {
    publisher.reset();
    replica.reset();
  }

  /// Takes what one end has written.
  static Bytes written(Connection& end) {
    auto const bytes = end.toSend();
    Bytes const copy(bytes.begin(), bytes.end());
    end.sentIs(copy.size());
    return copy;
  }
  /// Hands what one end has written to the other, and returns it.
  static Bytes carry(Connection& from, Connection& to) {
    Bytes const bytes = written(from);
    to.receivedIs(bytes);
    return bytes;
  }
  /// The same; false if there was nothing.
  static bool deliver(Connection& from, Connection& to) { return !carry(from, to).empty(); }
  /// Both ends write, then both read: what they say crosses. False if they said nothing.
  bool cross() {
    Bytes const back = written(*replica);
    bool const said = deliver(*publisher, *replica);
    publisher->receivedIs(back);
    return said || !back.empty();
  }
  /// Moves everything until both ends have nothing more to say.
  static void sync(Connection& one, Connection& other) {
    for (int round = 0; round < 10000; ++round) {
      bool const said = deliver(one, other);
      if (!deliver(other, one) && !said) return;
    }
    FAIL() << "the ends never agree";
  }
  void sync() { sync(*publisher, *replica); }

  /// The id under which the publisher writes one of its entities.
  Mox::NboAttrLog::EntityId id(Mox::Entity const& entity) const {
    return entity.entityId(publisher->out());
  }
  template <class T>
  Ptr<T> replicaOf(char const* name) const {
    return Ptr<T>(replicas->entity(name));
  }
  std::string describe(Mox::Dir& side) const {
    std::string const text =
        test::describe(side, [&](Mox::Entity const& target) { return isWithin(target, side); });
    return text.substr(text.find('\n'));
  }
  void expectInStep() const { EXPECT_EQ(describe(*published), describe(*replicas)); }

  Ptr<Mox::Dir> const published = make<Mox::Dir>("published");
  Ptr<Mox::Dir> const replicas = make<Mox::Dir>("replicas");
  std::unique_ptr<Connection> publisher;
  std::unique_ptr<Connection> replica;
};

}  // namespace test
