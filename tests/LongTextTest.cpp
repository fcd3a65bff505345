// A setting that is a text travels in pieces, and nobody sees half of one.

#include "Stp/StpStatus.h"
#include "tests/Heap.h"
#include "tests/Records.h"
#include "tests/Traced.h"

namespace {

using namespace test;
using Adapter = Mox::NboAttrLog::StreamAdapter;
using Mox::String8;

constexpr std::size_t MiB = 1 << 20;

/// No two of its pieces are alike.
String8 name(char initial, std::size_t length) {
  // The initial, then the numbers from 0 on without gaps: name('a', 5) is "a0123". A piece that is
  // lost, repeated or out of place therefore changes the text.
  std::string text(1, initial);
  for (unsigned i = 0; text.size() < length; ++i) text += std::to_string(i);
  return std::string_view(text).substr(0, length);
}

/// Notes the initial of each name that it hears, or "?" for one that is not whole.
struct Watch : Stp::Config::Notifiee {
  void onBridgeName() override {
    String8 const text = notifier()->bridgeName();
    heard += text == "" ? '-' : whole.contains(text) ? text.view()[0] : '?';
  }
  // Shared by the watchers of both ends. A name has to be in here before it is set, or its watcher
  // would note '?' for a whole one.
  static inline std::set<String8> whole;
  std::string heard;
};

class LongText : public LogTest {
 protected:
  // The set is static and would carry its megabytes into the next test.
  ~LongText() override { Watch::whole.clear(); }

  // Watches the copy only after the first sync, so `there` hears nothing of a name that was set
  // before. The flags go to the publisher alone, the little room to both ends.
  void start(std::uint32_t flagsOfPublisher = 0) {
    published->entityIs(config);
    connect({.flags = flagsOfPublisher, .room = 100}, {.room = 100});
    sync();
    copy = replicaOf<Stp::Config>("bridge");
    there = Mox::watch<Watch>(copy);
  }
  static void write(Ptr<Stp::Config> const& to, char initial, std::size_t length) {
    to->bridgeNameIs(*Watch::whole.insert(name(initial, length)).first);
  }
  void cross(int times) {
    while (times-- > 0) LogTest::cross();
  }
  // Compares the whole texts inside EXPECT_TRUE, which on failure does not print them as EXPECT_EQ
  // would.
  void expectNames(char initial) const {
    EXPECT_EQ(config->bridgeName().view().substr(0, 1), std::string(1, initial));
    EXPECT_TRUE(copy->bridgeName() == config->bridgeName());
  }

  Ptr<Stp::Config> const config = Stp::configFactory("bridge");
  Ptr<Stp::Config> copy;
  Ptr<Watch> const here = Mox::watch<Watch>(config);
  Ptr<Watch> there;
};

TEST_F(LongText, CrossesALogWithLittleRoomAndLetsOthersPass) {
  start();
  write(config, 'a', 3 * MiB);
  config->maxAgeIs(30);
  config->portConfigIs("Et1");
  cross(10);
  EXPECT_EQ(copy->maxAge(), 30u);
  EXPECT_NE(copy->portConfig("Et1"), nullptr);
  EXPECT_EQ(there->heard, "");
  for (Bytes bytes; !(bytes = written(*publisher)).empty(); replica->receivedIs(bytes)) {
    for (Record const& piece : recordsOf(bytes)) EXPECT_LE(26 + piece.payload.size(), 32768u);
  }
  expectNames('a');

  // In a record of 32768 bytes, 26 for the header, 1 for the place and 4 for the length leave
  // 32737 for the text. So these are one full piece, a full one and a single byte, two full ones,
  // and a very short one.
  for (std::size_t const length : {32737, 32738, 2 * 32737, 1}) {
    write(config, 'b', length);
    sync();
  }
  config->bridgeNameIs("");
  sync();
  EXPECT_EQ(there->heard, "abbbb-");
  EXPECT_EQ(replica->counters().refused, 0u);
}

TEST_F(LongText, StartsAgainWhenItChangesOrTheConnectionBreaks) {
  start();
  write(config, 'a', 2 * MiB);
  cross(5);
  write(config, 'b', 2 * MiB);
  sync();
  expectNames('b');

  write(config, 'c', 2 * MiB);
  cross(5);
  // connect() cuts both old ends, and with them goes what the replica's end had gathered. The copy
  // itself stays in `replicas`, so the same watcher hears 'c' over the new connection.
  connect({.room = 100});
  sync();
  expectNames('c');
  EXPECT_EQ(there->heard, "bc");
}

TEST_F(LongText, WrittenAtBothEndsIsTheOneThatThePublisherAppliesLast) {
  start();
  for (auto const& [down, up] : {std::pair(2 * MiB, 2 * MiB), std::pair(2 * MiB, MiB / 4),
                                 std::pair(MiB / 4, 2 * MiB), std::pair(2 * MiB, std::size_t(9))}) {
    write(config, 'p', down);
    // What `here` has heard grows from round to round, so the lengths differ although the first
    // and third rounds start from the same 2 MiB.
    write(copy, 'r', up + here->heard.size());
    cross(100);
    sync();
    expectNames('r');
  }
  // The publisher hears its own text and then the replica's. The replica hears only its own, as
  // its unread write outranks what the publisher sent before reading it.
  EXPECT_EQ(here->heard, "prprprpr");
  EXPECT_EQ(there->heard, "rrrr");
  EXPECT_EQ(publisher->counters().refused + replica->counters().refused, 0u);
}

TEST_F(LongText, SetAfterTheHalfSentOneWasGivenUpIsSent) {
  struct Renamer : Stp::Config::Notifiee {
    explicit Renamer(std::function<void()> act) : flush(std::move(act)) {}
    // Runs while the publisher is still reading, after 'b' has taken the place of the half-sent
    // 'a'. The flush sends off what the log holds by then, and only after that does the name
    // change once more.
    void onMaxAge() override {
      flush();
      write(notifier(), 'c', 9);
    }
    std::function<void()> flush;
  };
  start();
  auto const renamer = Mox::watch<Renamer>(config, [&] { deliver(*publisher, *replica); });
  write(config, 'a', MiB);
  write(copy, 'b', 9);
  copy->maxAgeIs(30);
  deliver(*replica, *publisher);
  sync();
  expectNames('c');
}

TEST_F(LongText, IsPartOfAWholeStateThoughAHalfSentOneWasGivenUp) {
  start();
  write(config, 'a', MiB);
  write(copy, 'b', 9);
  deliver(*replica, *publisher);
  auto const adapter = config->moxNboAttrLogSa(publisher->out());
  // While notification is off, the adapter does not hear of 'c'. Turning it on again sends the
  // whole state, and the name has to be part of that, although a text of the same attribute has
  // just been given up.
  adapter->hasNotificationActiveIs(false);
  write(config, 'c', 9);
  adapter->hasNotificationActiveIs(true);
  sync();
  expectNames('c');
}

TEST_F(LongText, ThatAReplicaHasHalfSentOutlivesALaterWalk) {
  write(config, 'a', 9);
  start();
  write(copy, 'b', MiB);
  // The directory lists its roots again, each with its whole state.
  auto const directory = published->moxNboAttrLogSa(publisher->out());
  directory->hasNotificationActiveIs(false);
  directory->hasNotificationActiveIs(true);
  // The replica reads all of the walk, old name included, before the publisher gets any of 'b'. If
  // the walk won, the copy would fall back to 'a'.
  while (deliver(*publisher, *replica)) {
  }
  sync();
  expectNames('b');
}

TEST_F(LongText, BeyondTheLimitStaysOwedAndHoldsUpNothing) {
  start();
  Traced const trace;
  write(config, 'a', MiB);
  cross(3);
  // One byte over the 16 MiB that a text may have. The half-sent 'a' is out of date as well, so no
  // name arrives, while the port set after it does.
  write(config, 'b', 16 * MiB + 1);
  config->portConfigIs("Et1");
  sync();
  EXPECT_NE(trace.str().find("bridgeName of published/bridge"), std::string::npos) << trace.str();
  EXPECT_NE(copy->portConfig("Et1"), nullptr);
  EXPECT_TRUE(config->moxNboAttrLogSa(publisher->out())->hasDirtyAttributes());

  write(config, 'c', 16 * MiB);
  sync();
  EXPECT_EQ(there->heard, "c");
  EXPECT_FALSE(config->moxNboAttrLogSa(publisher->out())->hasDirtyAttributes());
}

/// Writes by hand to either end.
class HostilePieces : public LongText, public testing::WithParamInterface<bool> {
 protected:
  // The numbers are bits: 1 begins a text, 2 ends it, and a single piece does both, 1 + 2 = 3. A
  // place of 4 is unknown.
  enum Place { middle, first, last, only };

  // With true the publisher is the receiver, with false the replica. fromPeer() turns the
  // receiver's id for the target into the form in which the other end would write it.
  HostilePieces() {
    start();
    target = GetParam() ? config : copy;
    receiver = GetParam() ? publisher.get() : replica.get();
    targetId = fromPeer(target->entityId(receiver->out()));
  }

  Bytes piece(int place, std::string const& bytes) const {
    return record(targetId, 387, number(static_cast<unsigned>(place), 1) + text(bytes));
  }
  /// How many of the records are refused.
  std::uint64_t receive(Bytes const& records) {
    std::uint64_t const before = receiver->counters().refused;
    receiver->receivedIs(records);
    return receiver->counters().refused - before;
  }

  Ptr<Stp::Config> target;
  Connection* receiver;
  std::uint64_t targetId;
};

TEST_P(HostilePieces, NeverMakeANameOfWhatDoesNotBelongTogether) {
  Bytes const a = piece(first, "a");
  Bytes const z = piece(last, "z");
  // A piece that is refused also drops what was held. In "an unknown place" 'a' is held, place 4
  // is refused, and 'z' then has no beginning: two refused, and the name stays "good". A new first
  // piece is no error; it replaces the one that was held.
  struct {
    char const* what;
    Bytes records;
    unsigned refused;
    char const* name = "good";
  } const cases[] = {
      {"no first piece", piece(middle, "m") + z, 2},
      {"an abort", a + marker(targetId, 387, Marker::abort) + z, 1},
      {"an end marker", a + marker(targetId, 387, Marker::close) + z, 1},
      {"an unknown place", a + piece(4, "m") + z, 2},
      {"a length beyond the record", a + record(targetId, 387, Bytes{last} + number(~0u, 4)) + z,
       2},
      {"bytes behind the piece", a + record(targetId, 387, Bytes{last} + text("m") + Bytes{0}) + z,
       2},
      {"a length cut short", a + record(targetId, 387, Bytes{last, 0}) + z, 2},
      {"a second last piece", a + z + z, 1, "az"},
      {"a new first piece", a + piece(first, "b") + z, 0, "bz"},
      {"others in between",
       a + marker(targetId, 387, Marker::open) + record(targetId, 258, number(30, 4)) + z, 0, "az"},
      {"no payload", record(targetId, 387, {}), 0, ""},
      {"no payload in between", a + record(targetId, 387, {}) + z, 0, "az"},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.what);
    EXPECT_EQ(receive(piece(first, "go") + piece(last, "od")), 0u);
    EXPECT_EQ(target->bridgeName(), "good");
    EXPECT_EQ(receive(each.records), each.refused);
    EXPECT_EQ(target->bridgeName(), each.name);
  }
}

TEST_P(HostilePieces, WithoutEndTakeBoundedMemory) {
  Bytes const more = piece(middle, std::string(MiB / 2, 'm'));
  receive(more);  // the input buffer grows
  std::int64_t const before = liveHeap();
  receive(piece(first, ""));
  std::uint64_t refused = 0;
  for (int i = 0; i < 100; ++i) {
    refused += receive(more);
    ASSERT_LT(liveHeap() - before, std::int64_t{33 * MiB});
  }
  // Half a MiB fits 32 times into 16 MiB. The 33rd piece goes over that, which drops the text, and
  // the other 67 then belong to none.
  EXPECT_EQ(refused, 100u - 32);
  EXPECT_LT(liveHeap() - before, std::int64_t{MiB});
  EXPECT_EQ(receive(piece(last, "z")), 1u);
  EXPECT_EQ(target->bridgeName(), "");
  receive(piece(only, "good"));
  EXPECT_EQ(target->bridgeName(), "good");
}

TEST_P(HostilePieces, FromAPeerThatMayNotWriteDropThoseHeld) {
  auto const adapter = target->moxNboAttrLogSa(receiver->out());
  receive(piece(first, "a"));
  adapter->flagsIs(Adapter::readOnlyRemote);
  // All three are refused, whatever their place, and 'a' is dropped. As 'c' was not held either,
  // the last piece finds nothing to end once writing is allowed again.
  EXPECT_EQ(receive(piece(middle, "m") + piece(only, "b") + piece(first, "c")), 3u);
  adapter->flagsIs(0);
  EXPECT_EQ(receive(piece(last, "z")), 1u);
  EXPECT_EQ(target->bridgeName(), "");
  receive(piece(only, "good"));
  EXPECT_EQ(target->bridgeName(), "good");
}

INSTANTIATE_TEST_SUITE_P(, HostilePieces, testing::Bool(), [](auto const& each) {
  return each.param ? "AtThePublisher" : "AtTheReplica";
});

TEST_F(LongText, ThatThePublisherRefusesIsAnsweredWithItsOwn) {
  write(config, 'a', MiB);
  start(Adapter::readOnlyRemote);
  write(copy, 'b', MiB / 2);
  sync();
  expectNames('a');
  EXPECT_EQ(here->heard, "a");
  EXPECT_EQ(there->heard, "ba");
}

/// The status of a bridge has two texts: its region's name, 260, and who has overridden it, 271.
class TwoTexts : public LogTest {
 protected:
  TwoTexts() { published->entityIs(status); }
  Ptr<Stp::Status> copy() const { return replicaOf<Stp::Status>("bridge"); }

  Ptr<Stp::Status> const status = Stp::statusFactory("bridge");
};

TEST_F(TwoTexts, ThatAreHalfSentAtOnceArriveWhole) {
  struct Texts : Stp::Status::Notifiee {
    void onMstpConfigName() override { names.push_back(notifier()->mstpConfigName()); }
    void onOverriddenBy() override { overriders.push_back(notifier()->overriddenBy()); }
    std::vector<String8> names, overriders;
  };
  // One byte short of so many times maxPiece. Seven letters repeat from `first` on: 'a' gives a to
  // g and 'h' gives h to n, which tells an old text from a new one.
  auto const longText = [](char first, std::size_t pieces) {
    std::string text(pieces * Mox::NboAttrLog::maxPiece - 1, ' ');
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(first + i % 7);
    return String8(text);
  };
  struct {
    char const* what;
    std::size_t namePieces;
    bool changesName, changesOverrider;
  } const cases[] = {{"the first is finished first", 4, false, false},
                     {"the second is finished first", 9, false, false},
                     {"the first starts again", 4, true, false},
                     {"the second starts again", 4, false, true}};
  for (auto const& [what, namePieces, changesName, changesOverrider] : cases) {
    SCOPED_TRACE(what);
    status->mstpConfigNameIs("");
    status->overriddenByIs("");
    connect({.room = 100});
    sync();
    auto const watch = Mox::watch<Texts>(copy());
    status->mstpConfigNameIs(longText('a', namePieces));
    status->overriddenByIs(longText('A', 6));
    std::set<Mox::AttributeId> begun;
    // Goes on until records of both attributes have been read, at most ten rounds. Neither text
    // may be whole by then, or the changes below would come too late.
    for (int round = 0; round < 10 && !(begun.contains(260) && begun.contains(271)); ++round) {
      for (Record const& one : recordsOf(carry(*publisher, *replica))) begun.insert(one.attribute);
    }
    ASSERT_TRUE(begun.contains(260) && begun.contains(271));
    ASSERT_TRUE(watch->names.empty() && watch->overriders.empty());

    if (changesName) status->mstpConfigNameIs(longText('h', 3));
    if (changesOverrider) status->overriddenByIs(longText('H', 3));
    sync();
    EXPECT_TRUE(watch->names == std::vector{status->mstpConfigName()});
    EXPECT_TRUE(watch->overriders == std::vector{status->overriddenBy()});
    EXPECT_EQ(replica->counters().refused, 0u);
  }
}

TEST_F(TwoTexts, FinishingOrDroppingATextLeavesAnOpenWalkAlone) {
  status->vlanMembershipDesiredIs(Movra::IntfId("Et1"), true);
  status->vlanMembershipDesiredIs(Movra::IntfId("Et2"), true);
  connect();
  sync();
  std::uint64_t const bridge = id(*status);
  // Between open and close, the walk of 274 lists only Et1, so closing it removes Et2. Meanwhile
  // 260 is put together from "reg" and "ion", and 271 is begun and aborted. If either ended the
  // walk, Et2 would still be there.
  replica->receivedIs(
      marker(bridge, 274, Marker::open) + record(bridge, 260, Bytes{1} + text("reg")) +
      record(bridge, 271, Bytes{1} + text("dropped")) + marker(bridge, 271, Marker::abort) +
      record(bridge, 274, text("Et1") + Bytes{1}) + record(bridge, 260, Bytes{2} + text("ion")) +
      marker(bridge, 274, Marker::close));
  EXPECT_EQ(replica->counters().refused, 0u);
  EXPECT_EQ(copy()->mstpConfigName(), "region");
  EXPECT_EQ(copy()->overriddenBy(), "");
  EXPECT_TRUE(copy()->vlanMembershipDesired(Movra::IntfId("Et1")));
  EXPECT_EQ(copy()->vlanMembershipDesired().members(), 1u);
}

}  // namespace
