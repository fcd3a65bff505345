// What a caller does with stream adapters: attaching, detaching and moving, asking for answers, and
// flags, sync modes and channel entries.

#include <cmath>

#include "Stp/StpCopy.h"
#include "tests/Outcome.h"
#include "tests/Records.h"
#include "tests/WeakReactor.h"
#include "tests/models/Measuring.h"

namespace {

using namespace test;

using Adapter = Mox::StreamAdapter;
using ChannelEntry = Adapter::ChannelEntry;
using Mox::AttributeId;
using Mox::Entity;
using Mox::NboAttrLog::In;
using Numbers = std::vector<AttributeId>;
using Stp::InstanceId;

/// Runs an action at the first change that it hears of.
struct Once : WeakReactor<Entity::NotifieeConst> {
  Once(Entity& watched, std::function<void()> what)
      : WeakReactor(watched), action(std::move(what)) {}
  void changed(AttributeId, void const*) override {
    // Emptied before it runs, so that changes made by the action itself do not start it again. A
    // test can also tell from the empty action that it has run.
    if (action) std::exchange(action, nullptr)();
  }
  void onNotificationException(AttributeId) override { ADD_FAILURE() << "the action has failed"; }

  std::function<void()> action;
};

/// A published tree with a reference, and a second connection that publishes nothing.
class Adapters : public LogTest {
 protected:
  static constexpr std::size_t room = 2000;

  // The reference from settings to port crosses from one branch of the tree to another, so it can
  // be written only once port has an id.
  Adapters() {
    published->entityIs(root);
    published->entityIs(busy);
    settings->mstiPortConfigIs(InstanceId(1), port);
    port->enabledNonceIs(1);
  }

  void start(std::uint32_t flags = 0) {
    connect({.flags = flags, .room = room}, {});
    syncAll();
  }
  void syncAll() {
    // A test may have ended either side of the first connection.
    if (publisher && replica) sync();
    sync(second, secondPeer);
  }
  /// Leaves neither log any room.
  void fill() {
    auto const filler = make<Stp::MstiPortConfig>("filler");
    // Weak, so that the adapter does not keep the filler alive when this function returns. Every
    // turn of the loop raises the value, so that each is a change.
    filler->moxNboAttrLogSaIs(Adapter::weak, 0, second.out(), nullptr);
    while (second.hasRoom()) filler->enabledNonceIs(filler->enabledNonce() + 1);
    while (publisher->hasRoom()) {
      busy->mcheckVerIs(static_cast<std::uint16_t>(busy->mcheckVer() + 1));
    }
  }

  Ptr<Out> const& log() const { return publisher->out(); }
  Ptr<Adapter> adapter(Entity const& entity) const { return entity.moxNboAttrLogSa(log()); }
  /// The peer's adapter for an entity, and its copy; null if the entity has no id there.
  static Adapter* peerOf(Entity const& entity, Connection const& from, Connection const& to) {
    // An id reads differently at the two ends; fromPeer turns the one into the other before the
    // lookup. An entity that is off the log gives null, and so does an id that the peer does not
    // know.
    Ptr<Adapter> const own = entity.moxNboAttrLogSa(from.out());
    return own ? to.streamDemuxer().adapter(fromPeer(own->entityId())) : nullptr;
  }
  Adapter* peerOf(Entity const& entity) const { return peerOf(entity, *publisher, *replica); }
  template <class T>
  Ptr<T> copy(Ptr<T> const& entity) const {
    Adapter const* const peer = peerOf(*entity);
    return peer ? static_cast<T*>(peer->moxNotifierEntity()) : nullptr;
  }
  static std::string state(Entity& entity) {
    return test::describe(entity, [](Entity const&) { return false; });
  }
  /// The entity and all that it owns have ids on that connection, and equal copies.
  static void expectOn(Entity& top, Connection const& from, Connection const& to) {
    forTree(top, [&](Entity& entity) {
      // The ASSERT_TRUE below leaves only this lambda, so the rest of the tree is still looked at.
      Adapter const* const peer = peerOf(entity, from, to);
      ASSERT_TRUE(peer) << entity.fullName();
      EXPECT_EQ(state(*peer->moxNotifierEntity()), state(entity));
    });
  }

  /// The attribute numbers of what the publisher writes now, which the replica then reads.
  Numbers said() {
    Numbers numbers;
    // Carries one way only, so each call shows just what the publisher has written since the last
    // one. A removal comes as the negative number of its collection.
    Bytes const bytes = carry(*publisher, *replica);
    for (Record const& one : recordsOf(bytes)) {
      if (one.entity) numbers.push_back(one.attribute);
    }
    return numbers;
  }
  /// A record that the replica takes for the publisher's.
  void forge(Entity const& entity, AttributeId id, Bytes const& payload, std::uint32_t role = 0) {
    replica->receivedIs(record(entity.entityId(log()), id, payload, role));
  }

  // The order of declaration matters: each of the next three is made from one above it, and
  // members are initialised from top to bottom.
  Ptr<Stp::StpiConfig> const root = make<Stp::StpiConfig>("Mst");
  Ptr<Stp::MstiConfig> const msti = root->mstiConfigIs("Mst1", InstanceId(1));
  Ptr<Stp::MstiPortConfig> const port = msti->mstiPortConfigIs("Et1");
  Ptr<Stp::StpiPortConfig> const settings = root->stpiPortConfigIs("Et1");
  Ptr<Stp::PortConfig> const busy = make<Stp::PortConfig>("busy");

  // Its room is limited like that of the first, since fill() loops until there is none left.
  Connection second{nullptr, nullptr, {.room = room}};
  Connection secondPeer{nullptr, nullptr};
};

// Attaching, detaching and moving.

enum class Subject { root, member, ownerless };
// nameOf uses the values of both enumerations as indexes, so its arrays have to keep their order.
enum class Setting { withRoom, full, inAReactor };

// Runs every test on a root, on a member below it and on an entity without an owner, each with
// room in the logs, with full logs and from within a notification. `leaf` lies in the subject's
// tree, and its changes show whether that tree is still heard.
class Mounting : public Adapters, public testing::WithParamInterface<std::tuple<Subject, Setting>> {
 protected:
  Mounting() {
    start();
    // Only the ownerless subject is outside `published`, so it has to be attached by hand, and the
    // leaf becomes a member of its own.
    if (!isOwnerless()) return;
    leaf = alone->mstiPortConfigIs("Et1");
    alone->moxNboAttrLogSaIs(0, 0, log(), nullptr);
    sync();
  }

  bool isOwnerless() const { return std::get<Subject>(GetParam()) == Subject::ownerless; }
  Entity& subject() const {
    if (isOwnerless()) return *alone;
    return std::get<Subject>(GetParam()) == Subject::root ? static_cast<Entity&>(*root) : *msti;
  }
  void change() { leaf->enabledNonceIs(leaf->enabledNonce() + 1); }

  void act(std::function<void()> const& action) {
    Setting const setting = std::get<Setting>(GetParam());
    if (setting == Setting::inAReactor) {
      // The action runs inside the leaf's own notification, so `once` has to stay in scope until
      // the change has been made.
      auto const once = make<Once>(*leaf, action);
      change();
    } else if (setting == Setting::full) {
      fill();
      // With no room in either log the action may only leave things owed: not one byte is added
      // before syncAll.
      std::size_t const before = log()->bytes().size() + second.out()->bytes().size();
      action();
      EXPECT_EQ(log()->bytes().size() + second.out()->bytes().size(), before);
    } else {
      action();
    }
    syncAll();
  }

  /// No end of the first connection has an adapter for the subject's tree, or hears of it.
  void expectOffTheLog(Entity& itsCopy) {
    forTree(subject(), [&](Entity& entity) { EXPECT_FALSE(adapter(entity)) << entity.name(); });
    forTree(itsCopy, [&](Entity& entity) { EXPECT_FALSE(entity.moxNboAttrLogSa(replica->out())); });
    EXPECT_THROW(subject().entityId(log()), Mox::EntityIdUnavailableException);
    // Anything that this change brings into the log would show that some adapter still listens.
    change();
    EXPECT_EQ(said(), Numbers());
  }

  Ptr<Stp::MstiConfig> const alone = make<Stp::MstiConfig>("alone", InstanceId(9));
  Ptr<Stp::MstiPortConfig> leaf = port;
};

TEST_P(Mounting, DetachingEndsTheIdsAndEmptiesNoCollection) {
  Ptr<Entity> const itsCopy = copy(Ptr<Entity>(&subject()));
  Ptr<Adapter> const before = adapter(subject());
  act([&] { EXPECT_EQ(subject().moxNboAttrLogSaDel(log()), before); });
  expectInStep();
  EXPECT_EQ(state(*itsCopy), state(subject()));
  expectOffTheLog(*itsCopy);
  EXPECT_FALSE(subject().moxNboAttrLogSaDel(log()));
  // Once detached, the adapter still serves its entity and is found under the null log.
  EXPECT_EQ(subject().moxNboAttrLogSa(nullptr), before);
  EXPECT_EQ(before->moxNotifierEntity(), &subject());
}

TEST_P(Mounting, AttachingSendsTheWholeState) {
  auto const oldId = subject().entityId(log());
  subject().moxNboAttrLogSaDel(log());
  sync();
  // Made while nobody hears it, so only a full state, and not some later change, can bring it to
  // the copy.
  change();
  act([&] { subject().moxNboAttrLogSaIs(0, 0, log(), nullptr); });
  EXPECT_NE(subject().entityId(log()), oldId);
  // Flags of 0 were given for all subjects. An entity with an owner is held weakly all the same,
  // while one without is held by its adapter.
  EXPECT_EQ(adapter(subject())->isWeakReference(), !isOwnerless());
  expectOn(subject(), *publisher, *replica);
  expectInStep();
}

TEST_P(Mounting, AttachingAgainAtOnceFindsTheSameCopies) {
  Ptr<Stp::MstiPortConfig> const before = copy(leaf);
  // Naming the log that it is on makes the adapter leave and join again in one go, before the peer
  // has heard of either.
  act([&] { adapter(subject())->doRemountSelf(log()); });
  change();
  sync();
  expectOn(subject(), *publisher, *replica);
  expectInStep();
  // A copy without an owner has no name to be found by.
  EXPECT_EQ(copy(leaf) == before, !isOwnerless());
}

TEST_P(Mounting, DetachingTakesBackAnAnnouncementThatIsOwed) {
  Ptr<Entity> const itsCopy = copy(Ptr<Entity>(&subject()));
  subject().moxNboAttrLogSaDel(log());
  sync();
  // Attached and detached within one action, so that nothing of the new id has been carried yet.
  act([&] { subject().moxNboAttrLogSaIs(0, 0, log(), nullptr)->doRemountSelf(nullptr); });
  expectOffTheLog(*itsCopy);
}

TEST_P(Mounting, MovingLeavesTheFirstConnectionNothingToHear) {
  Ptr<Entity> const itsCopy = copy(Ptr<Entity>(&subject()));
  Ptr<Adapter> const moved = adapter(subject());
  // An entity has one adapter per log. The one placed on the second log here has to give way when
  // `moved` arrives, and ends up on no log.
  Ptr<Adapter> const displaced = subject().moxNboAttrLogSaIs(0, 0, second.out(), nullptr);
  syncAll();
  act([&] { moved->doRemountSelf(second.out()); });
  EXPECT_EQ(subject().moxNboAttrLogSa(second.out()), moved);
  EXPECT_FALSE(displaced->streamDemuxer());
  expectInStep();
  expectOffTheLog(*itsCopy);
  // expectOffTheLog has changed the leaf, which the second connection still has to hear.
  syncAll();
  expectOn(subject(), second, secondPeer);
}

std::string nameOf(testing::TestParamInfo<Mounting::ParamType> const& each) {
  // A member on full logs is called AMemberOnAFullLog. GoogleTest needs such names to be unique
  // and free of blanks.
  char const* const subjects[] = {"ARoot", "AMember", "AnOwnerless"};
  char const* const settings[] = {"WithRoom", "OnAFullLog", "InAReactor"};
  return std::string(subjects[static_cast<int>(std::get<Subject>(each.param))]) +
         settings[static_cast<int>(std::get<Setting>(each.param))];
}
INSTANTIATE_TEST_SUITE_P(
    , Mounting,
    testing::Combine(testing::Values(Subject::root, Subject::member, Subject::ownerless),
                     testing::Values(Setting::withRoom, Setting::full, Setting::inAReactor)),
    nameOf);

TEST_F(Adapters, NoAnnouncementOvertakesTheEndOfTheIdBefore) {
  // Twenty more members and a room of 1 spread the ends of the old ids and the new announcements
  // over many writes. An announcement that came too early would show in a copy that is no longer
  // the same object.
  for (int i = 0; i < 20; ++i) msti->mstiPortConfigIs(Mox::format("Po%d", i));
  connect({.room = 1});
  sync();
  Ptr<Stp::MstiPortConfig> const before = copy(port);
  adapter(*root)->doRemountSelf(log());
  sync();
  EXPECT_EQ(copy(port), before);
  expectInStep();
}

TEST_F(Adapters, AFollowerThatAttachesAgainKeepsItsMember) {
  for (std::uint32_t const flags : {0u, 0u + Adapter::alwaysDefer}) {
    connect({.flags = flags});
    sync();
    Ptr<Stp::MstiConfig> const before = copy(msti);
    // The replica's own copy goes off the log, the publisher hears of that alone, and only then
    // does the copy come back. Neither end may make a second member of it.
    before->moxNboAttrLogSaDel(replica->out());
    deliver(*replica, *publisher);
    before->moxNboAttrLogSaIs(0, 0, replica->out(), nullptr);
    sync();
    EXPECT_EQ(copy(msti), before);
    EXPECT_EQ(root->mstiConfig("Mst1"), msti);
    expectInStep();
  }
}

TEST_F(Adapters, NeedAnOpenLog) {
  start();
  // The connection ends with this statement; the pointer keeps only its log, closed by then.
  Ptr<Out> const closed = Connection(nullptr, nullptr).out();
  for (Ptr<Out> const& none : {Ptr<Out>(), closed}) {
    EXPECT_EQ(outcome([&] { return root->moxNboAttrLogSaIs(0, 0, none, nullptr)->name(); }),
              "Mox::RangeException: null ValidPtr");
    EXPECT_FALSE(root->moxNboAttrLogSaDel(none));
  }
  // The refusal has to leave the adapter where it was, as the next line shows.
  EXPECT_THROW(adapter(*root)->doRemountSelf(closed), Mox::RangeException);
  EXPECT_TRUE(adapter(*root));
}

TEST_F(Adapters, ThatExistGetNewFlagsAndKeepTheirRunningMarks) {
  start();
  Ptr<Adapter> const before = adapter(*msti);
  // Attaching where there is an adapter already hands back that one with new flags. The two marks
  // besides alwaysDefer are left out of them, and the hold stays weak though `weak` was not given.
  EXPECT_EQ(
      Ptr<Adapter>(msti->moxNboAttrLogSaIs(
          Adapter::alwaysDefer | Adapter::unconfirmed | Adapter::isActive, 0, log(), nullptr)),
      before);
  EXPECT_EQ(before->flags(), Adapter::alwaysDefer);
  EXPECT_TRUE(before->isWeakReference());
  EXPECT_EQ(said(), Numbers());
}

TEST_F(Adapters, ThatACallerKeepsCanJoinALogWhenTheirsHasEnded) {
  start();
  auto alone = make<Stp::MstiPortConfig>("alone");
  // A member, a root, and an entity that only its adapter keeps alive after the next statement.
  // The member joins the second log before its root does.
  Ptr<Adapter> const kept[] = {adapter(*msti), adapter(*root),
                               alone->moxNboAttrLogSaIs(0, 0, log(), nullptr)};
  alone = nullptr;
  cut();
  for (Ptr<Adapter> const& one : kept) {
    ASSERT_TRUE(one->notifier());
    EXPECT_FALSE(one->streamDemuxer());
    one->doRemountSelf(second.out());
    syncAll();
    expectOn(*one->notifier(), second, secondPeer);
  }
}

TEST_F(Adapters, HoldAnEntityWithoutAnOwnerUnlessTheyAreWeak) {
  start();
  for (std::uint32_t const flags : {0u, 0u + Adapter::weak}) {
    auto alone = make<Stp::MstiPortConfig>("alone");
    alone->moxNboAttrLogSaIs(flags, 0, log(), nullptr);
    // Taken while the entity is alive, as the weak case leaves none to ask afterwards.
    auto const id = alone->entityId(log());
    alone = nullptr;
    sync();
    EXPECT_EQ(replica->streamDemuxer().adapter(fromPeer(id)) != nullptr, flags == 0);
  }
}

TEST_F(Adapters, LetGoOfAnEntityThatHasBeenPutIntoADirectory) {
  start();
  auto const elsewhere = make<Mox::Dir>("elsewhere");
  // An adapter that holds an ownerless entity must let go once a directory has it, or the removal
  // from that directory would not end it. In the first case the adapter hears nothing at that
  // moment; in the second the entity has left one directory while another still has it.
  std::pair<char const*, std::function<void(Entity&)>> const cases[] = {
      {"while its adapter heard nothing",
       [&](Entity& entity) {
         auto const attached = entity.moxNboAttrLogSaIs(0, 0, log(), nullptr);
         attached->hasNotificationActiveIs(false);
         published->entityIs(&entity);
         attached->hasNotificationActiveIs(true);
       }},
      {"behind another one, which it has left",
       [&](Entity& entity) {
         elsewhere->entityIs(&entity);
         published->entityIs(&entity);
         elsewhere->entityDel("Et9");
         sync();
         entity.moxNboAttrLogSaDel(log())->doRemountSelf(log());
       }},
  };
  for (auto const& [what, put] : cases) {
    SCOPED_TRACE(what);
    Ptr<Entity> entity = make<Stp::PortConfig>("Et9");
    // Does not keep the entity alive; its notifier turns null when that ends.
    auto const witness = make<WeakReactor<Entity::NotifieeConst>>(*entity);
    put(*entity);
    entity = nullptr;
    sync();
    published->entityDel("Et9");
    sync();
    bool const hasEnded = !witness->notifier();
    EXPECT_TRUE(hasEnded);
  }
}

TEST_F(Adapters, AMemberAttachedBeforeItsOwnerJoinsItAtThePeer) {
  // The copy of the member is there first, without a parent. When the root follows, that same copy
  // must move into its place instead of a second one being made.
  port->moxNboAttrLogSaIs(0, 0, second.out(), nullptr);
  syncAll();
  Ptr<Entity> const early = peerOf(*port, second, secondPeer)->moxNotifierEntity();
  EXPECT_FALSE(early->parent());
  root->moxNboAttrLogSaIs(0, 0, second.out(), nullptr);
  syncAll();
  expectOn(*root, second, secondPeer);
  EXPECT_EQ(early->fullName(), "Mst/Mst1/Et1");
}

TEST_F(Adapters, AReferenceToADetachedMemberHoldsUpNoClosingMarker) {
  start();
  // Without an id for port the reference cannot be written, and that must not keep settings from
  // finishing its state. The reference arrives after port has been attached again.
  msti->moxNboAttrLogSaDel(log());
  adapter(*settings)->doRemountSelf(log());
  EXPECT_EQ(std::ranges::count(said(), 137), 2);
  EXPECT_FALSE(adapter(*port));
  msti->moxNboAttrLogSaIs(0, 0, log(), nullptr);
  sync();
  EXPECT_EQ(copy(settings)->mstiPortConfig(InstanceId(1)), copy(port));
}

// References wait for what it would have announced.
TEST_F(Adapters, AnEntityThatWritesNoMoreHoldsUpNoFirstState) {
  auto const elsewhere = make<Mox::Dir>("elsewhere");
  auto const target = make<Stp::MstiPortConfig>("target");
  elsewhere->entityIs(target);
  settings->mstiPortConfigIs(InstanceId(2), target);
  std::pair<char const*, std::function<void()>> const deeds[] = {
      {"held",
       [&] {
         if (Ptr<Adapter> const own = adapter(*msti)) own->flagsIs(Adapter::outputHold);
       }},
      {"detached", [&] { msti->moxNboAttrLogSaDel(log()); }},
      {"out of one of its directories", [&] { published->entityDel("target"); }},
  };
  for (auto const& [what, deed] : deeds) {
    // Tries the deed after 0, 1, 2 and more deliveries of the first state, until a delivery
    // returns false. If the fourth is the first to do so, moments 0 to 4 are run. A room of 1 cuts
    // the state into many such moments.
    bool isWriting = true;
    for (int moment = 0; isWriting; ++moment) {
      SCOPED_TRACE(testing::Message() << what << " at moment " << moment);
      // Puts back what the third deed has removed.
      published->entityIs(target);
      cut();
      replicas->entityDelAll();
      connect({.room = 1});
      for (int i = 0; i < moment; ++i) isWriting = deliver(*publisher, *replica);
      deed();
      sync();
      EXPECT_TRUE(replica->isSynchronized());
    }
  }
}

TEST_F(Adapters, TypeObjectsAttachOnlyTheMembersOfAnOwnerOnTheLog) {
  start(Adapter::readOnlyRemote);
  auto const stray = make<Stp::MstiConfig>("Mst1", InstanceId(1));
  auto const attach = [&](Entity& owner, AttributeId id, Entity& child) {
    owner.fwkType()->childAttrLogIs(owner.fwkType()->table().find(id), &child, log());
    return adapter(child) != nullptr;
  };
  // Of the four refusals below, the first three have an owner on the log and fail for the
  // attribute or the child. The fourth has the right child, but msti, its owner, is detached here.
  msti->moxNboAttrLogSaDel(log());
  sync();
  EXPECT_FALSE(attach(*settings, 391, *port)) << "a reference";
  EXPECT_FALSE(attach(*root, 258, *msti)) << "another collection";
  EXPECT_FALSE(attach(*root, 259, *stray)) << "no member";
  EXPECT_FALSE(attach(*msti, 387, *port)) << "an owner without an adapter";
  EXPECT_EQ(said(), Numbers());

  EXPECT_TRUE(attach(*root, 259, *msti));
  EXPECT_EQ(adapter(*msti)->flags(), Adapter::readOnlyRemote);
  sync();
  expectOn(*msti, *publisher, *replica);
  // For a member that is attached already this only announces it again.
  attach(*root, 259, *msti);
  EXPECT_EQ(said(), Numbers{259});
}

TEST_F(Adapters, ServeAnotherEntityOnlyOfTheirType) {
  start();
  auto const other = make<Stp::MstiPortConfig>("other");
  other->enabledIs(true);
  adapter(*port)->notifierIs(port);
  EXPECT_EQ(said(), Numbers()) << "it serves that one already";
  // Null and an entity of another type take the adapter off the log and leave it without an
  // entity; one of the same type takes the place of port. Each turn has to attach port anew, since
  // the turn before has taken its adapter away.
  for (Ptr<Entity> const& given : {Ptr<Entity>(), Ptr<Entity>(busy), Ptr<Entity>(other)}) {
    Ptr<Adapter> const one = port->moxNboAttrLogSaIs(0, 0, log(), nullptr);
    one->notifierIs(given);
    sync();
    bool const fits = given.get() == other.get();
    EXPECT_FALSE(adapter(*port));
    EXPECT_EQ(one->moxNotifierEntity(), fits ? other.get() : nullptr);
    EXPECT_EQ(one->nboAttrLogOut(), fits ? log() : nullptr);
  }
  expectOn(*other, *publisher, *replica);
}

TEST_F(Adapters, OfAConnectionsDirectoriesStay) {
  auto directory = make<Mox::Dir>("own");
  directory->entityIs(root);
  Connection const both(directory, replicas);
  // Detaching, moving and reassigning would each deprive the connection of its directory's
  // adapter, so all three raise and change nothing.
  for (Mox::Dir* const one : {directory.get(), replicas.get()}) {
    Ptr<Adapter> const own = one->moxNboAttrLogSaIs(Adapter::weak, 0, both.out(), nullptr);
    EXPECT_THROW(one->moxNboAttrLogSaDel(both.out()), Mox::InternalException);
    EXPECT_THROW(own->doRemountSelf(second.out()), Mox::InternalException);
    EXPECT_THROW(own->notifierIs(nullptr), Mox::InternalException);
    EXPECT_EQ(one->moxNboAttrLogSa(both.out()), own);
  }
  directory = nullptr;
  EXPECT_TRUE(root->parent());
}

TEST_F(Adapters, MayBeAttachedToAnEntityThatIsEnding) {
  start();
  for (std::uint32_t const flags : {0u, 0u + Adapter::weak}) {
    auto ending = make<Stp::MstiConfig>("ending", InstanceId(2));
    // A plain reference, as a Ptr kept by the action would prevent the end that the test needs.
    Entity& entity = *ending;
    auto const once =
        make<Once>(entity, [&] { entity.moxNboAttrLogSaIs(flags, 0, log(), nullptr); });
    ending = nullptr;
    sync();
    expectInStep();
  }
}

/// Runs an action once it hears that a certain root is no longer whole.
struct OnceNotWhole : Mox::Dir::Notifiee {
  void onSynchronized(Mox::Name name) override {
    auto const entry = notifier()->entry(name);
    if (action && name == root && entry && !entry->isSynchronized()) {
      std::exchange(action, nullptr)();
    }
  }
  void onNotificationException(AttributeId) override { ADD_FAILURE() << "the action has failed"; }

  Mox::Name root;
  std::function<void()> action;
};

// A replica that leaves its log is no longer whole, and its members come first, which are roots
// too. Who hears of that may do as much again, in the middle of it.
TEST_F(Adapters, MayBeMovedWhileTheyAreBeingMoved) {
  published->entityIs(msti);
  published->entityIs(root->mstiConfigIs("Mst2", InstanceId(2)));
  auto const heard = Mox::watch<OnceNotWhole>(replicas);
  Ptr<Stp::StpiConfig> mine;
  Ptr<Adapter> own;
  std::vector<Ptr<Adapter>> moved;
  // Collects what it has moved, so that the checks can see later that no outer move has taken it
  // back.
  auto const moveAway = [&](Entity& entity) {
    Ptr<Adapter> const adapter = entity.moxNboAttrLogSa(replica->out());
    if (!adapter) return;  // it is off already
    adapter->doRemountSelf(second.out());
    moved.push_back(adapter);
  };
  std::function<void()> const deeds[] = {
      [&] { replica = nullptr; },
      [&] { own->doRemountSelf(replica->out()); },
      [&] { moveAway(*mine); },
      [&] {
        for (char const* const name : {"Mst1", "Mst2"}) moveAway(*mine->mstiConfig(name));
      },
      [&] { own->notifierIs(make<Stp::StpiConfig>("stranger")); },
      [&] { mine->moxNboAttrLogSaIs(0, 0, replica->out(), nullptr); },
  };
  for (auto const& deed : deeds) {
    std::function<void()> const moves[] = {
        [&] { own->doRemountSelf(nullptr); },
        [&] { own->doRemountSelf(replica->out()); },
        [&] { own->notifierIs(nullptr); },
        [&] {  // the publisher has announced the root anew by then
          // Silent at first: the detaching and the sync only prepare the state, and the deed is
          // meant for the last step alone.
          heard->action = nullptr;
          own->doRemountSelf(nullptr);
          sync();
          heard->action = deed;
          own->doRemountSelf(replica->out());
        },
    };
    // Eight turns for each deed: i / 2 picks the move and i % 2 the root whose notice sets off the
    // deed. Turn 5 is notifierIs(nullptr) with the deed at "Mst", turn 4 the same move with the
    // deed at "Mst1".
    for (unsigned i = 0; i < 2 * std::size(moves); ++i) {
      heard->root = i % 2 ? "Mst" : "Mst1";
      SCOPED_TRACE(testing::Message() << &deed - deeds << ' ' << i);
      start();
      mine = replicaOf<Stp::StpiConfig>("Mst");
      own = mine->moxNboAttrLogSa(replica->out());
      heard->action = deed;
      moves[i / 2]();
      EXPECT_FALSE(heard->action);
      for (Ptr<Adapter> const& one : std::exchange(moved, {})) {
        EXPECT_EQ(one->nboAttrLogOut(), second.out());
      }
      std::vector<Ptr<Out>> logs;
      // Returning false keeps the search going, so that it visits every adapter of the root.
      // Several may be without a log, but no log may occur twice.
      mine->moxFindAdapter([&](Entity::NotifieeConst const& one) {
        Ptr<Out> const log = static_cast<Adapter const&>(one).nboAttrLogOut();
        EXPECT_TRUE(!log || std::ranges::find(logs, log) == logs.end()) << "two on one log";
        logs.push_back(log);
        return false;
      });
      syncAll();
      // Clears the second log, so that the next turn starts with none of these copies on it.
      forTree(*mine, [&](Entity& entity) { entity.moxNboAttrLogSaDel(second.out()); });
      start();
      expectInStep();
    }
  }
}

// Each thing that a replica's reactor may do to its adapter, in the middle of each kind of record.
class Meddling : public Adapters, public testing::WithParamInterface<std::tuple<int, int>> {};

TEST_P(Meddling, LeavesBothConnectionsInStep) {
  start();
  // May end with a deed such as entityDelAll. It is used again only where the adapter has moved to
  // the second log.
  Mox::Entity* const owner = copy(root).get();
  Ptr<Adapter> const own = peerOf(*root);
  auto const stranger = make<Stp::StpiConfig>("stranger");
  std::function<void()> const deeds[] = {
      [&] { own->doRemountSelf(nullptr); },      [&] { own->doRemountSelf(replica->out()); },
      [&] { own->doRemountSelf(second.out()); }, [&] { own->notifierIs(nullptr); },
      [&] { own->notifierIs(stranger); },        [&] { replicas->entityDelAll(); },
      [&] { replica->streamDemuxer().close(); },
  };
  std::function<void()> const changes[] = {
      [&] { root->mstiConfigIs("Mst2", InstanceId(2)); },
      [&] { root->mstiConfigDel("Mst1"); },
      [&] {  // one record that removes a member and makes another
        // On a full log both changes are owed, and since they concern one name they are written as
        // a single record.
        fill();
        root->mstiConfigDel("Mst1");
        root->mstiConfigIs("Mst1", InstanceId(2));
      },
      [&] {  // a sweep
        // Mode 2 opens the sweep and mode 0 closes it; no member is announced in between, so none
        // is confirmed.
        forge(*root, 135, number(2, 4));
        forge(*root, 135, number(0, 4));
      },
  };
  auto const [deed, change] = GetParam();
  auto const once = make<Once>(*owner, deeds[deed]);
  changes[change]();
  // Twice, as the first may carry only what had filled the log.
  said();
  said();
  EXPECT_FALSE(once->action);
  // Nothing of the replica's state may spill into the entity that took its place at the adapter.
  EXPECT_EQ(state(*stranger), state(*make<Stp::StpiConfig>("stranger")));
  syncAll();
  if (own->streamDemuxer() == &second.streamDemuxer()) expectOn(*owner, second, secondPeer);
  // Only a closed connection or a lost root calls for a new start; after the other deeds the two
  // ends must have come back in step by themselves.
  if (replica->isClosed() || !replicas->entity("Mst")) start();
  expectInStep();
  expectOn(*root, *publisher, *replica);
}

// The places in `deeds` and in `changes`.
INSTANTIATE_TEST_SUITE_P(, Meddling, testing::Combine(testing::Range(0, 7), testing::Range(0, 4)));

// Answering.

TEST_F(Adapters, WriteThePresentStateOfWhatTheyAreAskedFor) {
  start();
  // The sign of the answer follows the state and not the question: for a present name both 387 and
  // -387 are answered with 387, for an absent one 387 is answered with -387. Without a key, 387
  // gives nothing.
  Mox::Name const present = "Et1", absent = "Et2";
  struct {
    AttributeId id;
    void const* key;
    Numbers answer;
  } const cases[] = {
      {259, nullptr, {259}},  {6, nullptr, {6}},       {-259, nullptr, {}},
      {258, nullptr, {}},     {999, nullptr, {}},      {387, nullptr, {}},
      {387, &present, {387}}, {-387, &present, {387}}, {387, &absent, {-387}},
  };
  for (auto const& each : cases) {
    adapter(*msti)->doNotification(each.id, each.key);
    EXPECT_EQ(said(), each.answer) << each.id;
  }
  expectInStep();
}

TEST_F(Adapters, CheckAndAnswerARecordThatIsHandedIn) {
  auto const modes = Stp::portModeConfigFactory("modes");
  auto const bridge = Stp::configFactory("bridge");
  published->entityIs(modes);
  published->entityIs(bridge);
  start();
  std::string const before = describe(*published);
  auto const idOf = [&](Entity const& entity) { return number(fromPeer(id(entity)), 8); };
  struct {
    char const* what;
    Entity& entity;
    AttributeId id;
    Bytes payload;
    // An empty Numbers() stands for a record that is accepted without an answer, while {} leaves
    // the optional empty and expects an exception. The two look alike in the table but are
    // opposites.
    std::optional<Numbers> answer;  // none for an error
  } const cases[] = {
      {"a setting", *busy, 274, number(200, 1), Numbers{274}},
      {"a value beyond its limit", *busy, 279, number(4095, 2), {}},
      {"a value cut short", *busy, 258, {}, {}},
      {"a setting's negative number", *busy, -274, number(200, 1), {}},
      {"a local setting", *busy, 259, number(1, 4), Numbers()},
      {"a piece of a text", *bridge, 387, Bytes{1} + text("name"), Numbers{387}},
      {"a text without payload", *bridge, 387, {}, Numbers{387}},
      {"a piece that ends behind its record", *bridge, 387, Bytes{3} + number(1, 4), {}},
      {"an entry", *modes, 258, text("k") + number(0, 4), Numbers{-258}},
      {"a new member", *root, 259, text("Mst2") + number(2, 2), Numbers{-259}},
      {"an argument beyond its limit", *root, 259, text("Mst2") + number(4096, 2), {}},
      {"a member's removal", *root, -259, text("Mst1"), Numbers{259}},
      {"a reference", *settings, 391, number(2, 2) + idOf(*port), Numbers{-391}},
      {"a target of another type", *settings, 391, number(1, 2) + idOf(*msti), {}},
      {"a reference's removal", *settings, -391, number(1, 2), Numbers{391}},
      {"a sync mode", *root, 135, number(2, 4), Numbers()},
      {"an unknown sync mode", *root, 135, number(3, 4), {}},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.what);
    Bytes const bytes = each.payload + Bytes{0};  // what follows the record stays unread
    In reader(bytes);
    Ptr<In> const in(&reader);
    auto const handIn = [&] {
      adapter(each.entity)
          ->handleAttrDeserialization(each.id, {}, static_cast<unsigned>(each.payload.size()), in);
    };
    if (each.answer) {
      handIn();
      EXPECT_EQ(in->unread(), 1u);
    } else {
      EXPECT_THROW(handIn(), Mox::Exception);
    }
    // The publisher does not take over what is handed in; it answers with what it has. The removal
    // of Mst1, which is there, is answered with 259, and a new Mst2, which is not, with -259.
    EXPECT_EQ(said(), each.answer.value_or(Numbers()));
    EXPECT_EQ(describe(*published), before);
  }
  EXPECT_EQ(adapter(*root)->syncMode(), Adapter::SyncMode::none);
  expectInStep();
}

// Flags.

TEST_F(Adapters, ThatAlwaysDeferOweAChangeThoughThereIsRoom) {
  start(Adapter::alwaysDefer);
  // Four changes make two records: the nonce is written once with its last value, and Et2, come
  // and gone, only as a removal.
  port->enabledNonceIs(2);
  port->enabledNonceIs(3);
  msti->mstiPortConfigIs("Et2");
  msti->mstiPortConfigDel("Et2");
  EXPECT_TRUE(log()->bytes().empty());
  Ptr<Adapter::FlowOut const> const owed = adapter(*port)->flowOut();
  EXPECT_TRUE(owed->hasDirtyAttributes());
  EXPECT_EQ(said(), (Numbers{387, -387}));
  EXPECT_FALSE(owed->hasDirtyAttributes());
  expectInStep();
}

TEST_F(Adapters, ThatDoNotAnnounceAgainStillDoWhereThePeerWouldLackTheMember) {
  constexpr std::uint32_t flags = Adapter::noAnnounce | Adapter::readOnlyRemote;
  start(flags);
  // The flag suppresses an announcement that merely repeats what the peer has. The cases below are
  // those in which the peer has lost the member or may have.
  msti->mstiPortConfigNotify("Et1");
  adapter(*msti)->doNotification(387, &port->moxName());
  EXPECT_EQ(said(), Numbers());

  std::pair<char const*, std::function<void()>> const cases[] = {
      {"a walk",
       [&] {
         adapter(*msti)->flagsIs(flags | Adapter::outputHold);
         adapter(*msti)->flagsIs(flags);
       }},
      {"a root that is put back", [&] { published->entityIs(published->entityDel("Mst")); }},
      {"a removal that is refused", [&] { copy(msti)->mstiPortConfigDel("Et1"); }},
      {"a copy that has ended", [&] { replicas->entityDel("Mst"); }},
  };
  for (auto const& [what, action] : cases) {
    SCOPED_TRACE(what);
    action();
    sync();
    expectInStep();
  }
}

// A caller has changed those of the owner's adapter since the member got its own.
TEST_F(Adapters, TakeOverTheirOwnersFlagsWhenTheyAreListedAgainButNoHold) {
  struct {
    bool isPublisher;
    std::uint32_t ofOwner, before, after;
  } const cases[] = {
      {true, Adapter::readOnlyRemote | Adapter::noAnnounce, 0,
       Adapter::readOnlyRemote | Adapter::noAnnounce},
      {true, Adapter::readOnlyRemote, Adapter::outputHold,
       Adapter::readOnlyRemote | Adapter::outputHold},
      {false, Adapter::readOnly, 0, Adapter::readOnly},
      {false, Adapter::readOnly | Adapter::outputHold, 0, Adapter::readOnly},
  };
  // The second row keeps the member's own hold beside the flag from its owner; in the fourth the
  // owner's hold is not passed on.
  for (auto const& each : cases) {
    SCOPED_TRACE(&each - cases);
    start();
    Ptr<Adapter> const owner = each.isPublisher ? adapter(*msti) : peerOf(*msti);
    Ptr<Adapter> const member = each.isPublisher ? adapter(*port) : peerOf(*port);
    owner->flagsIs(each.ofOwner);
    member->flagsIs(each.before);
    msti->mstiPortConfigNotify("Et1");
    sync();
    EXPECT_EQ(member->flags(), each.after);
  }

  // What the peer has made is the peer's to write.
  start();
  copy(msti)->mstiPortConfigIs("Et2");
  sync();
  adapter(*msti)->flagsIs(Adapter::readOnlyRemote);
  msti->mstiPortConfigNotify("Et2");
  EXPECT_EQ(adapter(*msti->mstiPortConfig("Et2"))->flags(), 0u);

  // A replica's root has the flags that the caller has given to it alone.
  peerOf(*root)->flagsIs(Adapter::readOnly);
  published->entityIs(published->entityDel("Mst"));
  sync();
  EXPECT_EQ(peerOf(*root)->flags(), Adapter::readOnly);
}

// Nobody would lift it from them.
TEST_F(Adapters, HandNoHoldOnToMembersThatComeMeanwhile) {
  start();
  peerOf(*msti)->flagsIs(Adapter::outputHold);
  // The new member's adapter at the peer starts without the hold of its owner there. Otherwise the
  // cost that is set on the copy below would not reach the publisher.
  auto const next = msti->mstiPortConfigIs("Et2");
  sync();
  copy(next)->intPathCostIs(Stp::PathCost(7));
  sync();
  EXPECT_EQ(next->intPathCost(), Stp::PathCost(7));

  adapter(*msti)->flagsIs(Adapter::outputHold);
  msti->fwkType()->childAttrLogIs(port->parentAttr(), Ptr<Mox::PtrInterface>(port), log());
  EXPECT_EQ(adapter(*port)->flags(), 0u);
}

TEST_F(Adapters, AnAnnouncementThatIsLeftOutConfirmsNothing) {
  connect({.flags = Adapter::noAnnounce});
  sync();
  forge(*msti, 135, number(2, 4));
  // The flag leaves this announcement out, so the member counts as unconfirmed and mode 0 removes
  // it.
  copy(msti)->mstiPortConfigNotify("Et1");
  forge(*msti, 135, number(0, 4));
  EXPECT_FALSE(copy(msti)->mstiPortConfig("Et1"));
}

// Sync modes and channel entries.

TEST_F(Adapters, OnlyAReceivedSyncModeSweeps) {
  struct {
    bool isReceived;
    std::vector<unsigned> modes;
    bool sweeps;
    unsigned entryState;
  } const cases[] = {
      {false, {2, 1}, false, 3}, {true, {2}, false, 0},   {true, {1}, false, 3},
      {true, {2, 0}, true, 0},   {true, {2, 1}, true, 3},
  };
  for (auto const& each : cases) {
    cut();
    replicas->entityDelAll();
    start();
    for (unsigned const mode : each.modes) {
      each.isReceived ? forge(*root, 135, number(mode, 4))
                      : peerOf(*root)->syncModeIs(Adapter::SyncModeInstance(mode));
      EXPECT_EQ(peerOf(*root)->syncMode(), Adapter::SyncModeInstance(mode));
      // After a received mode 2 only Mst1 is announced again. A closing mode then spares Mst1 and
      // removes Et1, which nobody has confirmed; a mode 1 without a 2 before it removes nothing.
      if (mode != 2 || !each.isReceived) continue;
      adapter(*root)->doNotification(259, &msti->moxName());
      said();
    }
    SCOPED_TRACE(&each - cases);
    EXPECT_TRUE(copy(root)->mstiConfig("Mst1"));
    EXPECT_EQ(!copy(root)->stpiPortConfig("Et1"), each.sweeps);
    EXPECT_EQ(replicas->entry("Mst")->state(), each.entryState);
  }
}

TEST_F(Adapters, HandOnTheirChannelEntryAndTellItWhatTheyReceive) {
  auto const here = make<ChannelEntry>(), there = make<ChannelEntry>();
  connect({.channelEntry = here}, {.channelEntry = there});
  sync();
  EXPECT_EQ(adapter(*port)->msgChannelEntry(), here);
  EXPECT_EQ(peerOf(*port)->msgChannelEntry(), there);
  std::pair<std::function<void()>, unsigned> const cases[] = {
      {[&] { port->enabledIs(true); }, 0},
      {[&] { msti->mstiPortConfigIs("Et2"); }, 1},
      {[&] { settings->mstiPortConfigIs(InstanceId(2), port); }, 1},
      {[&] { forge(*port, 135, number(0, 4)); }, 3},
  };
  for (auto const& [action, mode] : cases) {
    // Reset each time, so that the mode found afterwards comes from this action alone.
    there->modeIs(ChannelEntry::untouched);
    action();
    sync();
    EXPECT_EQ(there->mode(), mode);
  }
  EXPECT_EQ(here->mode(), ChannelEntry::untouched);
}

TEST_F(Adapters, TellTheirChannelEntryWhatIsHandedIn) {
  auto const entry = make<ChannelEntry>();
  auto const handlers = Stp::stpConfigCopyHandlerDirFactory("handlers");
  auto const handler = handlers->copyHandlerIs();
  published->entityIs(handlers);
  connect({.channelEntry = entry}, {});
  sync();
  Bytes const noTargets = number(7, 4) + Bytes(16) + text("path") + text("portMode");
  struct {
    Entity& entity;
    AttributeId id;
    Bytes payload;
    ChannelEntry::Mode mode;
  } const cases[] = {
      {*msti, 387, text("Et2"), ChannelEntry::untouched},
      {*settings, 391, number(2, 2) + number(0, 8), ChannelEntry::changed},
      {*handler, 391, noTargets, ChannelEntry::changed},
      {*root, 135, number(1, 4), ChannelEntry::syncModeSet},
  };
  for (auto const& each : cases) {
    entry->modeIs(ChannelEntry::untouched);
    In in(each.payload);
    adapter(each.entity)
        ->handleAttrDeserialization(each.id, {}, static_cast<unsigned>(each.payload.size()), &in);
    EXPECT_EQ(entry->mode(), each.mode) << &each - cases;
  }

  // It may end the connection.
  struct Ends : ChannelEntry {
    explicit Ends(std::unique_ptr<Connection>& one) : connection(one) {}
    // Ends the connection from inside handleAttrDeserialization, which therefore must not use the
    // connection once it has told the entry.
    void modeIs(Mode) override { connection = nullptr; }
    std::unique_ptr<Connection>& connection;
  };
  for (auto const& each : cases) {
    // A new connection each turn, since the entry may have ended the one before.
    connect({.channelEntry = make<Ends>(publisher)}, {});
    sync();
    In in(each.payload);
    adapter(each.entity)
        ->handleAttrDeserialization(each.id, {}, static_cast<unsigned>(each.payload.size()), &in);
    EXPECT_EQ(publisher == nullptr, each.mode != ChannelEntry::untouched);
  }
}

TEST_F(Adapters, AreFoundOnAMessageChannelByTheirEntry) {
  auto const entry = make<ChannelEntry>(), another = make<ChannelEntry>();
  Connection const channel(nullptr, nullptr, {.channelEntry = entry});
  struct {
    ChannelEntry *onChannel, *onPlainLog;
    bool isFound;
  } const cases[] = {
      {entry.get(), entry.get(), true},
      {entry.get(), another.get(), false},
      {entry.get(), nullptr, false},
      {nullptr, nullptr, true},
  };
  for (auto const& each : cases) {
    auto const entity = make<Stp::MstiPortConfig>("alone");
    // The plain log's adapter leads to the channel's only if both were given the same entry, where
    // two null ones count as the same. Asked with the channel's own adapter, the search finds
    // none.
    Ptr<Adapter> const sought = entity->moxNboAttrLogSaIs(0, 0, channel.out(), each.onChannel);
    Ptr<Adapter> const given = entity->moxNboAttrLogSaIs(0, 0, second.out(), each.onPlainLog);
    EXPECT_EQ(entity->moxNboAttrLogSaForMsgChannel(given), each.isFound ? sought : nullptr);
    EXPECT_FALSE(entity->moxNboAttrLogSaForMsgChannel(sought));
  }
}

// Records that only another implementation of the format would write.

TEST_F(Adapters, RefuseTheNegativeNumberOfASetting) {
  start();
  forge(*busy, -390, number(5, 4));
  EXPECT_EQ(replica->counters().refused, 1u);
  expectInStep();
}

TEST_F(Adapters, RepeatNothingThatAReadOnlyEndCannotHaveWritten) {
  connect({}, {.flags = Adapter::readOnly});
  sync();
  forge(*settings, 140, number(391, 4) + number(0, 8) + number(1, 2));
  // The forged record is refused and, the end being read-only, not answered either.
  EXPECT_EQ(replica->counters().refused, 1u);
  EXPECT_TRUE(written(*replica).empty());
}

TEST_F(Adapters, MakeAMemberAnewUnderItsIdForAnotherArgument) {
  start();
  auto const id = msti->entityId(log());
  Ptr<Stp::MstiConfig> const before = copy(msti);
  // Same name, same argument, same id: there is nothing to do, and the copy stays the same object.
  forge(*root, 259, text("Mst1") + number(1, 2) + number(id, 8), 151);
  EXPECT_EQ(copy(msti), before);

  // The end that gave the id knows better.
  publisher->receivedIs(record(fromPeer(root->entityId(log())), 259,
                               text("Mst1") + number(2, 2) + number(fromPeer(id), 8), 151));
  EXPECT_EQ(publisher->counters().refused, 1u);
  EXPECT_EQ(root->mstiConfig("Mst1"), msti);

  // Coming from the publisher, the argument 2 is believed: the replica replaces its member, and
  // the id now leads to the new one.
  forge(*root, 259, text("Mst1") + number(2, 2) + number(id, 8), 151);
  EXPECT_EQ(copy(root)->mstiConfig("Mst1"), copy(msti));
  EXPECT_EQ(copy(msti)->instanceId(), InstanceId(2));
  EXPECT_EQ(replica->counters().refused, 0u);
}

TEST_F(Adapters, CompareArgumentsBitForBit) {
  auto const gauges = make<Measuring::Gauges>("gauges");
  published->entityIs(gauges);
  auto const unknown = gauges->gaugeIs("unknown", std::nan(""));
  auto const zero = gauges->gaugeIs("zero", 0.0);
  start();
  auto const before = copy(unknown);
  // NaN is unequal to itself, so a comparison with == would take this repeated announcement for a
  // new argument and make the copy anew.
  gauges->gaugeNotify("unknown");
  sync();
  EXPECT_EQ(copy(unknown), before);
  EXPECT_EQ(replica->counters().refused, 0u);
  // These are the bits of -0.0, which == would take for the 0.0 that is there already; only a
  // comparison of the bits makes the member anew.
  forge(*gauges, 258, text("zero") + number(1ull << 63, 8) + number(zero->entityId(log()), 8), 151);
  EXPECT_TRUE(std::signbit(copy(zero)->scale()));
}

}  // namespace
