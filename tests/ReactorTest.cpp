// Who hears of a change, in which order, and what reactors may do while they are told.

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "Stp/StpConfig.h"
#include "tests/WeakReactor.h"
#include "tests/models/Circle.h"
#include "tests/models/Siblings.h"

namespace Stp {
namespace {

using Mox::make;
using Mox::Ptr;

/// Writes its letter down when it hears of the path cost, then does what the test asks of it.
/// From 'x' on, it passes for a stream adapter.
class Watcher : public PortConfig::Notifiee {
 public:
  Watcher(std::string& heard, char letter) : heard_(heard), letter_(letter) {}
  // The mark shows when the reactor really goes, which may be later than when its last reference
  // was dropped. The atEnd hook runs while the destructor is still under way.
  ~Watcher() override {
    heard_ += '~';
    if (atEnd) atEnd();
  }

  void onExtPathCost() override {
    // A '?' in a result would mean that the reactor was told although it no longer had an entity.
    // The case that ends the entity expects "abc", so the entity outlives the delivery that it is
    // in.
    heard_ += notifier() ? letter_ : '?';
    // The function is taken out of the member before it runs. So it runs once, even if it changes
    // the path cost and comes back here, and it stays alive until it returns, even if it drops
    // this very watcher.
    if (then) std::exchange(then, nullptr)();
  }
  void onNotificationException(Mox::AttributeId id) override {
    // The id goes between '!' and a space, so a failure on the path cost reads "!258 " in the
    // expected strings.
    heard_ += "!" + std::to_string(id) + " ";
    // Throwing from here is what lets an error out of the setter; see FailingTwiceEndTheDelivery.
    if (throwsAgain) throw std::runtime_error("again");
  }

  std::function<void()> then, atEnd;
  bool throwsAgain = false;
  // A raw pointer that holds nothing, so whoever is put here has to live as long as it may be
  // asked for.
  Watcher* actsFor = this;

  bool isStreamAdapter() const override { return letter_ >= 'x'; }
  Watcher* moxRawReactor() const override { return actsFor; }

 private:
  // Refers to the string of the fixture. The destructor writes to it, so it must outlive the
  // watcher.
  std::string& heard_;
  char const letter_;
};

class Reactors : public testing::Test {
 protected:
  // Makes a watcher that is weak and registered before it gets its entity, so it never counts as a
  // reference to port_. It goes to the port that is current at the time of the call, which matters
  // in tests that replace port_.
  Ptr<Watcher> watcher(char letter) {
    Ptr<Watcher> const made = make<Watcher>(heard_, letter);
    made->isWeakReferenceIs(true);
    made->isRegisteredNotifieeIs(true);
    made->notifierIs(Ptr<Mox::PtrInterface const>(port_));
    return made;
  }
  /// What the reactors write down when the path cost changes.
  std::string change() {
    // Adding one makes sure that the value differs, as setting an equal one tells nobody. Without
    // a port nothing changes, but marks left by destructors are still returned.
    if (port_) port_->extPathCostIs(PathCost(port_->extPathCost().value() + 1));
    return std::exchange(heard_, "");
  }

  // Declared before the watchers and so destroyed after them, because their destructors still
  // append to it.
  std::string heard_;
  Ptr<PortConfig> port_ = make<PortConfig>("Et1");
  Ptr<PortConfig> other_ = make<PortConfig>("Et2");
  Ptr<Watcher> a_ = watcher('a'), b_ = watcher('b'), c_ = watcher('c'), d_;
};

// The second of three reactors interferes during a delivery. Who is dropped, unregistered or moved
// before its turn is skipped, and who is added waits for the next change. A nested change is
// delivered in full first: a and b hear, b sets 1000, then a, b and c hear of that, and c hears of
// the outer one, which gives "ababcc".
TEST_F(Reactors, MayDoAnythingWhileTheyAreTold) {
  struct Case {
    char const* what;
    std::function<void()> then;  // what the second of three does
    char const* now;             // heard of the change that it is told of
    char const* next;            // heard of the next one
  };
  Case const cases[] = {
      {"unregisters itself", [&] { b_->isRegisteredNotifieeIs(false); }, "abc", "ac"},
      {"unregisters one who has its turn", [&] { c_->isRegisteredNotifieeIs(false); }, "abc", "ab"},
      {"drops one who has its turn", [&] { c_ = nullptr; }, "ab~", "ab"},
      {"drops one who had it", [&] { a_ = nullptr; }, "ab~c", "bc"},
      {"drops itself", [&] { b_ = nullptr; }, "ab~c", "ac"},
      {"drops all", [&] { a_ = b_ = c_ = nullptr; }, "ab~~~", ""},
      {"registers another", [&] { d_ = watcher('d'); }, "abc", "abcd"},
      {"registers again", [&] { a_->notifierIs(nullptr), a_->notifierIs(port_); }, "abc", "bca"},
      {"moves to another entity", [&] { b_->notifierIs(other_); }, "abc", "ac"},
      {"changes the attribute", [&] { port_->extPathCostIs(PathCost(1000)); }, "ababcc", "abc"},
      {"throws", [&] { throw std::runtime_error("b"); }, "ab!258 c", "abc"},
      {"throws what is no exception", [&] { throw 1; }, "ab!258 c", "abc"},
      {"ends the entity", [&] { port_ = nullptr; }, "abc", ""},
  };
  // Each case starts with a new port and new watchers, so no order or registration is carried over
  // from the one before.
  for (Case const& one : cases) {
    SCOPED_TRACE(one.what);
    port_ = make<PortConfig>("Et1");
    d_ = nullptr;
    a_ = watcher('a'), b_ = watcher('b'), c_ = watcher('c');
    // Replacing the watchers of the previous case has just written a '~' for each, which must not
    // count here.
    heard_.clear();
    b_->then = one.then;
    // The action is used up by this first change, so the second one shows only its lasting effect.
    EXPECT_EQ(change(), one.now);
    EXPECT_EQ(change(), one.next);
    // A watcher that still lives must agree with port_, also when both are null because the entity
    // has ended. If c_ was dropped, the comparison holds trivially.
    EXPECT_EQ(c_ ? c_->notifier() : port_.get(), port_.get());
  }
}

// Also while the delivery of the change that dropped them goes on, or while they are destroyed.
TEST_F(Reactors, HearNothingOnceTheyAreDropped) {
  // A dropped watcher is not told again, but its '~' may come late. With "abc" and b_ dropped: a
  // hears, the nested change reaches a and c, then the outer delivery comes to b, which goes
  // without hearing, and then to c: "aac~c". If a drops itself, it goes once its own call has
  // returned: "abc~bc".
  struct Case {
    std::string_view all;
    // Being a reference to the member of the fixture, it can be set to null through a const case.
    Ptr<Watcher>& dropped;  // by the first one, which then changes the entity
    char const* heard;
  };
  Case const cases[] = {{"a", a_, "a~"},
                        {"ab", a_, "ab~b"},
                        {"ab", b_, "aa~"},
                        {"abc", a_, "abc~bc"},
                        {"abc", b_, "aac~c"}};
  for (Case const& one : cases) {
    SCOPED_TRACE(one.heard);
    // All are dropped first, so that the new ones register in the order of their letters, and only
    // as many as the case names.
    a_ = b_ = c_ = nullptr;
    Ptr<Watcher>* next[] = {&a_, &b_, &c_};
    for (std::size_t i = 0; i < one.all.size(); ++i) *next[i] = watcher(one.all[i]);
    heard_.clear();
    a_->then = [&] {
      one.dropped = nullptr;
      port_->extPathCostIs(PathCost(1000));
    };
    EXPECT_EQ(change(), one.heard);
  }
  // The last case has left a_ and c_. The destructor of a_ writes '~' and then changes the entity,
  // which only c_ may still hear.
  a_->atEnd = [&] { port_->extPathCostIs(PathCost(2000)); };
  a_ = nullptr;
  EXPECT_EQ(std::exchange(heard_, ""), "~c");
}

// The number of reactors grows from 3 to 29, with a delivery at each size. Capital letters sort
// below 'x', so none of them passes for an adapter and each goes to the end.
TEST_F(Reactors, HearInOrderHoweverManyTheyAre) {
  std::string expected = "abc";
  std::vector<Ptr<Watcher>> more;
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    more.push_back(watcher(letter));
    EXPECT_EQ(change(), expected += letter);
  }
}

TEST_F(Reactors, HearNothingOfAnEntityThatTheyNoLongerWatch) {
  // Both still have their turn in the running delivery when a_ takes them away, one to no entity
  // and one to another.
  a_->then = [&] { b_->notifierIs(nullptr), c_->notifierIs(other_); };
  EXPECT_EQ(change(), "a");
  b_->notifierIs(port_);  // of two there is no list
  a_->then = [&] { b_->notifierIs(other_); };
  EXPECT_EQ(change(), "a");
}

// Among adapters the latest registered comes first, so x and then y gives "yx". The others follow
// in the order in which they registered.
TEST_F(Reactors, HearInTheOrderOfTheirRegistrationBehindStreamAdapters) {
  Ptr<Watcher> const x = watcher('x');
  Ptr<Watcher> const y = watcher('y');
  EXPECT_EQ(change(), "yxabc");
  // Neither repeating the registration nor switching between weak and strong costs a reactor its
  // place.
  a_->isRegisteredNotifieeIs(true);  // it is already
  a_->isWeakReferenceIs(false);
  EXPECT_EQ(change(), "yxabc");
  a_->isWeakReferenceIs(true);
  EXPECT_EQ(change(), "yxabc");
  // Switching off and on again does cost the place. Thus a_ goes to the end, giving "bca", while x
  // as an adapter goes to the front, giving "xy".
  for (Ptr<Watcher> const& one : {a_, x}) {
    one->hasNotificationActiveIs(false);
    one->hasNotificationActiveIs(true);
  }
  EXPECT_EQ(change(), "xybca");
  EXPECT_EQ(port_->reactors(), 5u);
}

TEST_F(Reactors, ThatActForAStreamAdapterHearRightBehindTheAdapters) {
  Ptr<Watcher> const x = watcher('x');
  // The place is chosen at registration, so c_ has to be registered anew for this to take effect.
  // It then stands behind x and before a_, and the later adapter y still goes in front of all.
  c_->actsFor = x.get();
  c_->isRegisteredNotifieeIs(false);
  c_->isRegisteredNotifieeIs(true);
  Ptr<Watcher> const y = watcher('y');
  EXPECT_EQ(change(), "yxcab");
}

// One that nobody refers to lives on by its mark, and so it hears.
TEST_F(Reactors, HearWhileTheyLive) {
  // A raw pointer, since the test must still reach the watcher once no reference is left.
  Watcher* const plain = c_.get();
  plain->isNondestructingIs(true);
  c_ = nullptr;
  EXPECT_EQ(change(), "abc");
  // Nothing else keeps the watcher now, so this call destroys it and plain must not be used
  // afterwards.
  plain->isNondestructingIs(false);
  EXPECT_EQ(change(), "~ab");
}

TEST_F(Reactors, FailingTwiceEndTheDelivery) {
  b_->then = [] { throw std::runtime_error("once"); };
  b_->throwsAgain = true;
  // The error of the handler leaves through the setter, and c_ is not told. The new value stays
  // nevertheless, and the next change is delivered to all, as b_ has used up its action.
  EXPECT_THROW(port_->extPathCostIs(PathCost(5)), std::runtime_error);
  EXPECT_EQ(std::exchange(heard_, ""), "ab!258 ");
  EXPECT_EQ(port_->extPathCost(), PathCost(5));
  EXPECT_EQ(change(), "abc");
}

TEST_F(Reactors, HearNothingWhileSwitchedOffOrMarked) {
  // Switching off is a state and not a count: done twice, it is undone by switching on once.
  for (int i = 0; i < 2; ++i) a_->hasNotificationActiveIs(false);
  // A marked reactor hears nothing until the mark is taken back, although it is still registered.
  b_->moxDoZombieReactors(true);
  c_->isRegisteredNotifieeIs(false);
  c_->hasNotificationActiveIs(false);
  EXPECT_EQ(change(), "");
  EXPECT_TRUE(b_->moxMarkedForDeletion());
  a_->hasNotificationActiveIs(true);
  b_->moxDoZombieReactors(false);
  c_->hasNotificationActiveIs(true);  // it was not registered before either
  EXPECT_EQ(change(), "ab");
  // The registration asked for under the mark has no effect yet. It is remembered, so c_ hears as
  // soon as its mark is gone.
  for (auto const& marked : {b_, c_}) {
    marked->moxDoZombieReactors(true);
    marked->isRegisteredNotifieeIs(true);
  }
  EXPECT_EQ(change(), "a");
  c_->moxDoZombieReactors(false);
  // A mark does not keep a reactor alive, so the '~' comes here, before the change.
  b_ = nullptr;
  EXPECT_EQ(change(), "~ac");

  // The last word counts, also that of one which is off already.
  a_->moxDoZombieReactors(true);
  a_->isRegisteredNotifieeIs(true);
  a_->isRegisteredNotifieeIs(false);
  a_->moxDoZombieReactors(false);
  c_->isRegisteredNotifieeIs(false);
  c_->hasNotificationActiveIs(false);
  c_->isRegisteredNotifieeIs(true);
  EXPECT_EQ(change(), "c");
  c_->moxDoZombieReactors(true);
  EXPECT_EQ(change(), "");
  c_->moxDoZombieReactors(false);
  EXPECT_EQ(change(), "c");

  // One that is marked, but active again, keeps its place.
  a_->isRegisteredNotifieeIs(true);
  c_->moxDoZombieReactors(true);
  c_->hasNotificationActiveIs(true);
  a_->hasNotificationActiveIs(false);
  a_->hasNotificationActiveIs(true);
  c_->isRegisteredNotifieeIs(true);
  EXPECT_EQ(change(), "ca");
}

TEST_F(Reactors, WatchOneEntityOfTheirType) {
  EXPECT_EQ(a_->name(), "Et1");
  EXPECT_EQ(port_->references(), 1u);  // weak ones hold nothing
  // A reactor that is made strong while it watches takes its reference at once: one by port_ and
  // one by a_ make two.
  a_->isWeakReferenceIs(false);
  EXPECT_EQ(port_->references(), 2u);
  a_->notifierIs(other_);
  // Setting the same entity again adds neither a reference nor a second entry in its list.
  a_->notifierIs(other_);
  EXPECT_EQ(port_->references(), 1u);
  EXPECT_EQ(other_->references(), 2u);
  EXPECT_EQ(other_->reactors(), 1u);
  EXPECT_EQ(a_->notifier(), other_.get());

  // An entity of another type is refused, but the former one is let go all the same. The reactor
  // is left with none, and its name is empty.
  a_->notifierIs(make<PortModeConfig>("modes"));
  EXPECT_EQ(a_->notifier(), nullptr);
  EXPECT_EQ(a_->name(), "");
  EXPECT_EQ(other_->references(), 1u);
  EXPECT_EQ(other_->reactors(), 0u);
  EXPECT_EQ(change(), "bc");

  a_->notifierIs(port_);
  port_ = nullptr;  // a_ holds it
  EXPECT_EQ(a_->notifier()->name(), "Et1");
  // This drops the last reference to the port, as a_ is still strong. The weak b_ then finds null
  // instead of a stale pointer.
  a_ = nullptr;
  EXPECT_EQ(b_->notifier(), nullptr);
}

/// Notes the names of the handlers that are called.
template <class Base>
class Named : public test::WeakReactor<Base> {
 public:
  using test::WeakReactor<Base>::WeakReactor;
  void onIsNondestructing() override { heard += "isNondestructing "; }
  void onZeroReferences() override { heard += "zeroReferences "; }
  void onParent() override { heard += "parent "; }
  // Returns what was heard and empties it, so that each check covers just what came since the last
  // one.
  std::string take() { return std::exchange(heard, ""); }

  std::string heard;
};

// The text is the attribute's own name, so a handler called for the wrong attribute shows in the
// comparison.
#define HEARS(Attribute) \
  void on##Attribute() override { heard += #Attribute " "; }
// Overrides the handler with the key and both without it. As those would write words of their own,
// an expected "MstiConfig('Mst1') " also shows that the change arrived through the keyed one
// alone.
#define HEARS_KEY(Attribute, Key)                                             \
  void on##Attribute(Key key) override {                                      \
    heard += #Attribute + std::string("(") + valueToStrep(key).data() + ") "; \
  }                                                                           \
  HEARS(Attribute) HEARS(Attribute##moxImmediate)

struct BaseWatcher : Named<PortConfigBase::NotifieeConst> {
  using Named::Named;
  HEARS(ExtPathCost)
  HEARS(DefaultAdminPointToPoint)
  HEARS(McheckVer)
  HEARS(AllowedTag)
};
struct PortWatcher : Named<PortConfig::NotifieeConst> {
  using Named::Named;
  HEARS(ExtPathCost)
  HEARS(DefaultAdminPointToPoint)
  HEARS(McheckVer)
  HEARS(AllowedTag)
  HEARS(PortNumber)
  HEARS(PortHelloTime)
  HEARS(RestrictedTcn)
};

TEST(ReactorTypes, HearWhatTheirTypeDeclares) {
  Ptr<PortConfig> const port = make<PortConfig>("Et1");
  Ptr<BaseWatcher> const base = make<BaseWatcher>(*port);
  Ptr<PortWatcher> const derived = make<PortWatcher>(*port);
  // Each entry holds a change, the text expected for it, and whether the reactor of the base type
  // hears it too. The order matters: the three calls of mcheckVerInc build on each other. After
  // 65535, adding 5 gives 65540, which wraps at 65536 to 4, and adding 0 changes nothing and tells
  // nobody.
  std::tuple<std::function<void()>, char const*, bool> const changes[] = {
      {[&] { port->isNondestructingIs(true); }, "isNondestructing ", true},
      {[&] { port->isNondestructingIs(false); }, "isNondestructing ", true},
      {[&] { port->zeroReferencesIs(false); }, "zeroReferences ", true},
      {[&] { port->extPathCostIs(PathCost(3)); }, "ExtPathCost ", true},
      {[&] {
         port->defaultAdminPointToPointIs(PortConfigBase::AdminPointToPointMacType::forceTrue);
       },
       "DefaultAdminPointToPoint ", true},
      {[&] { EXPECT_EQ(port->mcheckVerInc(65535), 65535); }, "McheckVer ", true},
      {[&] { EXPECT_EQ(port->mcheckVerInc(5), 4); }, "McheckVer ", true},
      {[&] { EXPECT_EQ(port->mcheckVerInc(0), 4); }, "", true},
      {[&] { port->allowedTagIs(Bridging::VlanIdOrNone(4095)); }, "AllowedTag ", true},
      {[&] { port->portNumberIs(PortNumber(7)); }, "PortNumber ", false},
      {[&] { port->portHelloTimeIs(10); }, "PortHelloTime ", false},
      {[&] { port->restrictedTcnIs(true); }, "RestrictedTcn ", false},
  };
  for (auto const& [change, heard, byBase] : changes) {
    change();
    EXPECT_EQ(derived->take(), heard);
    EXPECT_EQ(base->take(), byBase ? heard : "");
  }
}

TEST(ReactorTypes, WatchAnEntityOfTheirBaseType) {
  Ptr<PortConfigBase> const base = make<PortConfigBase>("Et1");
  Ptr<PortWatcher> const reactor = make<PortWatcher>(*base);
  base->extPathCostIs(PathCost(3));
  EXPECT_EQ(reactor->take(), "ExtPathCost ");
  EXPECT_EQ(reactor->name(), "Et1");
  // The entity is no PortConfig, so at that level there is nothing to return. At the level of the
  // base type the same reactor does have its entity, and it hears the attributes declared there.
  EXPECT_EQ(reactor->notifier(), nullptr);
  EXPECT_EQ(reactor->PortConfigBase::NotifieeConst::notifier(), base.get());

  Ptr<PortConfig> const port = make<PortConfig>("Et2");
  reactor->notifierIs(port);
  port->portHelloTimeIs(5);
  EXPECT_EQ(reactor->take(), "PortHelloTime ");
  EXPECT_EQ(reactor->notifier(), port.get());

  // Neither of these is a PortConfigBase, so the reactor must not enter their lists at all.
  for (Ptr<Mox::Entity> const& stranger :
       {make<Mox::Entity>("plain"), Ptr<Mox::Entity>(make<StpiPortConfig>("Et1"))}) {
    reactor->notifierIs(stranger);
    EXPECT_EQ(stranger->reactors(), 0u);
  }
}

struct TreeWatcher : Named<MstiConfig::Notifiee> {
  using Named::Named;
  HEARS(BridgePriority)
  HEARS(Enabled)
  HEARS_KEY(MstiPortConfig, Mox::Name)
};
struct LeftWatcher : Named<Siblings::Left::Notifiee> {
  using Named::Named;
  HEARS(BridgePriority)
  HEARS(Weight)
  HEARS(Version)
};

TEST(ReactorTypes, HearOnlyTheLevelsThatTheyShareWithASibling) {
  auto const right = make<Siblings::Right>("right", InstanceId(1));
  auto const far = make<TreeWatcher>(*right);
  auto const near = make<LeftWatcher>(*right);
  // Registering again has to restore the same shared levels, and not only the first registration.
  near->hasNotificationActiveIs(false);
  near->hasNotificationActiveIs(true);
  right->parentIs(make<Mox::Entity>("parent"));
  // Both reactors know this level. The weight is declared further down, where only near shares it,
  // and the count and the names reach neither of them.
  right->bridgePriorityIs(BridgePriority(4096));
  right->weightIs(0.5);
  right->countIs(7, 1);
  right->byNameIs("a", 1);
  EXPECT_EQ(far->take(), "parent BridgePriority ");
  EXPECT_EQ(near->take(), "parent BridgePriority Weight ");
  EXPECT_EQ(far->notifier(), nullptr);
  EXPECT_EQ(far->MstiConfigBase::NotifieeConst::notifier(), right.get());
  EXPECT_EQ(near->notifier(), nullptr);
  EXPECT_EQ(near->Siblings::Empty::NotifieeConst::notifier(), right.get());

  auto const left = make<Siblings::Left>("left", InstanceId(1));
  near->notifierIs(left);
  left->versionIs(2);
  EXPECT_EQ(near->take(), "Version ");
}

TEST(ReactorTypes, HearOfEveryOtherValueOnce) {
  Ptr<PortConfig> const port = make<PortConfig>("Et1");
  // Returns how many notifications a setter causes. Each call uses a new counter, which joins just
  // before the setter runs and is gone on return.
  auto const count = [&](auto&& set) {
    struct Counter : Mox::Entity::NotifieeConst {
      int calls = 0;

     protected:
      // Stands in for the handlers of the single attributes, so a change of whichever attribute
      // counts.
      void changed(Mox::AttributeId, void const*) override { ++calls; }
    };
    Ptr<Counter> const counter = make<Counter>();
    counter->isRegisteredNotifieeIs(true);
    counter->notifierIs(port);
    set();
    return counter->calls;
  };
  double const noNumber = std::numeric_limits<double>::quiet_NaN();
  double third = 1;
  third /= 3;
  // Setters compare by value: -0.0 equals 0.0 and so is no change. A NaN is unequal even to
  // itself, so setting it twice notifies twice.
  EXPECT_EQ(count([&] { port->rateLimitIntervalIs(-0.0); }), 0);
  EXPECT_EQ(count([&] { port->rateLimitIntervalIs(third); }), 1);
  EXPECT_EQ(count([&] { port->rateLimitIntervalIs(third); }), 0);
  EXPECT_EQ(count([&] { port->rateLimitIntervalIs(noNumber); }), 1);
  EXPECT_EQ(count([&] { port->rateLimitIntervalIs(noNumber); }), 1);
  EXPECT_EQ(count([&] { port->portHelloTimeIs(2); }), 0);
  // The value is refused before it is stored, so nobody is told and the old 2 remains. Of the two,
  // 11 is just above the 10 that another test sets.
  for (std::uint32_t const refused : {0u, 11u}) {
    EXPECT_EQ(count([&] { EXPECT_THROW(port->portHelloTimeIs(refused), Mox::RangeException); }), 0);
  }
  EXPECT_EQ(port->portHelloTime(), 2u);
}

struct InstanceWatcher : Named<StpiConfig::Notifiee> {
  using Named::Named;
  HEARS_KEY(StpiPortConfig, Mox::Name)
  HEARS_KEY(MstiConfig, Mox::Name)
};

class EntityEnd : public testing::Test {
 protected:
  // The members below are made from this one, so it has to be declared first. The test keeps port_
  // and tree_ itself, so they survive the end of the instance. The watcher comes last and hears
  // nothing of their creation.
  Ptr<StpiConfig> instance_ = make<StpiConfig>("Mst");
  Ptr<StpiPortConfig> const port_ = instance_->stpiPortConfigIs("Et1");
  Ptr<MstiConfig> const tree_ = instance_->mstiConfigIs("Mst1", InstanceId(1));
  Ptr<InstanceWatcher> const watcher_ = make<InstanceWatcher>(*instance_);
};

TEST_F(EntityEnd, TellsReactorsAndLeavesMembersWithoutParent) {
  Ptr<MstiPortConfig> const target = tree_->mstiPortConfigIs("Et1");
  port_->mstiPortConfigIs(InstanceId(1), target);
  // One reference is held by target, one by the tree and one by port_.
  EXPECT_EQ(target->references(), 3u);
  EXPECT_EQ(port_->parent(), instance_);
  EXPECT_EQ(target->fullName(), "Mst/Mst1/Et1");

  instance_ = nullptr;
  // The end is announced first, while the members are still there, and then each removal is.
  EXPECT_EQ(watcher_->take(), "zeroReferences StpiPortConfig('Et1') MstiConfig('Mst1') ");
  EXPECT_EQ(watcher_->notifier(), nullptr);
  EXPECT_EQ(port_->parent(), nullptr);
  EXPECT_EQ(tree_->parent(), nullptr);
  // The tree has lost its parent, but it lives and is still the parent of target, so only the
  // first part of the name is gone.
  EXPECT_EQ(target->fullName(), "Mst1/Et1");
  EXPECT_EQ(port_->mstiPortConfig(InstanceId(1)), target);
}

TEST_F(EntityEnd, WaitsWhileTheEntityIsNondestructing) {
  StpiConfig* const plain = instance_.get();
  plain->isNondestructingIs(true);
  // The second call changes nothing: one notification is heard, and one call with false is enough
  // to let the entity end.
  plain->isNondestructingIs(true);
  instance_ = nullptr;
  EXPECT_EQ(watcher_->take(), "isNondestructing ");
  plain->stpiPortConfigIs("Et2");
  EXPECT_EQ(watcher_->take(), "StpiPortConfig('Et2') ");
  EXPECT_EQ(watcher_->notifier(), plain);
  plain->isNondestructingIs(false);
  // The first word takes 17 characters and the second 15, each with its space. What follows are
  // the removed members, which this test leaves open.
  EXPECT_EQ(watcher_->take().substr(0, 32), "isNondestructing zeroReferences ");
  EXPECT_EQ(watcher_->notifier(), nullptr);
}

TEST_F(EntityEnd, IsOnlyAnnouncedByTheHook) {
  // Setting the attribute by hand only tells the reactors. The instance keeps its reference and
  // its members.
  instance_->zeroReferencesIs(true);
  EXPECT_EQ(watcher_->take(), "zeroReferences ");
  EXPECT_EQ(instance_->stpiPortConfig("Et1"), port_);
}

/// Does what a test asks of it when it hears of the end, or of a member.
struct Meddler : test::WeakReactor<StpiConfig::Notifiee> {
  using WeakReactor::WeakReactor;
  void onZeroReferences() override {
    if (atEnd) atEnd();
  }
  void onStpiPortConfig(Mox::Name name) override {
    if (atMember) atMember(name);
  }
  // Members of both kinds arrive at atMember, which tells them apart by name.
  void onMstiConfig(Mox::Name name) override { onStpiPortConfig(name); }
  using StpiConfig::Notifiee::onMstiConfig;
  using StpiConfig::Notifiee::onStpiPortConfig;

  std::function<void()> atEnd;
  std::function<void(Mox::Name const&)> atMember;
};

TEST_F(EntityEnd, IsPutOffByAReferenceThatIsKept) {
  Ptr<Meddler> const meddler = make<Meddler>(*instance_);
  // Runs inside the assignment of nullptr to the same instance_. The null must therefore be stored
  // before the entity is released, or it would overwrite the reference that is put back here.
  auto const keep = [&] { instance_ = meddler->notifier(); };
  meddler->atEnd = keep;
  instance_ = nullptr;
  ASSERT_NE(instance_, nullptr);
  EXPECT_EQ(instance_->references(), 1u);
  EXPECT_EQ(instance_->stpiPortConfig("Et1"), port_);

  // Though atEnd is still set, it no longer stops the end before the members go. Keeping the
  // instance at the removal of Et1 saves what has not had its turn, so the tree is still there but
  // the port is not.
  meddler->atMember = [&](Mox::Name const&) { keep(); };
  instance_ = nullptr;
  ASSERT_NE(instance_, nullptr);
  EXPECT_EQ(instance_->stpiPortConfig("Et1"), nullptr);
  EXPECT_EQ(instance_->mstiConfig("Mst1"), tree_);

  meddler->atMember = nullptr;
  instance_ = nullptr;
  EXPECT_EQ(meddler->notifier(), nullptr);
  EXPECT_EQ(tree_->parent(), nullptr);
}

// The member that a reactor puts back goes too, while its owner is still whole.
TEST_F(EntityEnd, TakesAlongWhatReactorsPutBack) {
  struct Orphan : Named<StpiPortConfig::Notifiee> {
    using Named::Named;
    void onZeroReferences() override {
      // Tells whether the owner can still find the member at the end of the member. Without a
      // parent it counts as free.
      Ptr<StpiConfig> const owner(notifier()->parent());
      heard += owner && owner->stpiPortConfig(name()) ? "held " : "free ";
    }
  };
  // Whether its collection has had its turn or not.
  for (Mox::Name const removed : {"Et1", "Mst1"}) {
    instance_ = make<StpiConfig>("Mst");
    instance_->stpiPortConfigIs("Et1");
    instance_->mstiConfigIs("Mst1", InstanceId(1));
    Ptr<Meddler> const meddler = make<Meddler>(*instance_);
    Ptr<Orphan> orphan;
    meddler->atMember = [&](Mox::Name const& name) {
      // Puts back just one member. With Et1 this happens while the ports are being removed, with
      // Mst1 after they are gone, and in both cases Et2 has to be removed as well.
      if (name != removed || orphan) return;
      orphan = make<Orphan>(*meddler->notifier()->stpiPortConfigIs("Et2"));
    };
    instance_ = nullptr;
    ASSERT_NE(orphan, nullptr);
    EXPECT_EQ(orphan->take(), "parent free ");
    EXPECT_EQ(orphan->notifier(), nullptr);
  }
}

/// Does what a test asks of it at each change.
template <class Notifiee>
struct Hook : test::WeakReactor<Notifiee> {
  using test::WeakReactor<Notifiee>::WeakReactor;
  // Receives the id of each change in one place, instead of one handler for each attribute.
  void changed(Mox::AttributeId id, void const*) override {
    if (then) then(id);
  }
  std::function<void(Mox::AttributeId)> then;
};

// Who keeps it finds it with its references, and nobody can any more while those end.
TEST_F(EntityEnd, LeavesItsReferencesToWhoeverKeepsIt) {
  using namespace ::Test::Circle;
  auto nest = make<Nest>("nest");
  nest->eggIs("first", 1);
  nest->warmestIs(make<Egg>("warm", 2));
  auto const ofNest = make<Hook<Nest::Notifiee>>(*nest);
  Ptr<Hook<Egg::Notifiee>> ofEgg;
  ofNest->then = [&](Mox::AttributeId id) {
    // Waits for the first removal and acts once. The egg that it puts back is removed in turn, and
    // its hook then takes a reference to the nest, which stops the end before warmest is released.
    if (id == Mox::Entity::zeroReferences || ofEgg) return;
    ofEgg = make<Hook<Egg::Notifiee>>(*ofNest->notifier()->eggIs("put back", 1));
    ofEgg->then = [&](Mox::AttributeId) { nest = ofNest->notifier(); };
  };
  nest = nullptr;
  ASSERT_TRUE(nest);
  ASSERT_TRUE(nest->warmest());

  auto const ofWarmest = make<Hook<Egg::Notifiee>>(*nest->warmest());
  Nest const* const plain = nest.get();
  bool isWhole = false;
  ofWarmest->then = [&](Mox::AttributeId) {
    // By now the reactor gives out null, so the nest cannot be saved again. Reading plain is still
    // valid, because the nest releases its references before it is destroyed.
    nest = ofNest->notifier();
    isWhole = plain->references() == 1;  // its destructors have not begun
  };
  nest = nullptr;
  EXPECT_FALSE(ofWarmest->notifier());
  EXPECT_FALSE(nest);
  EXPECT_TRUE(isWhole);
}

/// Whether all of a long chain end, in which nothing but the next one holds each.
bool longChainEnds() {
  using ::Test::Circle::Hen;
  Ptr<Hen> last = make<Hen>("first");
  auto const first = make<test::WeakReactor<Hen::Notifiee>>(*last);
  for (int i = 0; i < 50000; ++i) {
    auto const next = make<Hen>("next");
    // The new hen takes over the reference to the previous one, and last moves on to the new hen.
    // So last alone holds the whole chain, with the watched first hen at its far end.
    next->sisterIs(std::exchange(last, next));
  }
  EXPECT_TRUE(first->notifier());
  // Ends 50001 hens, one through the other. If each end ran inside the one before, the stack would
  // grow with the length of the chain.
  last = nullptr;
  return !first->notifier();
}

TEST_F(EntityEnd, NeedsNoMoreStackForALongerChain) { EXPECT_TRUE(longChainEnds()); }

TEST_F(EntityEnd, DoesNotSufferFromAnEarlierOneWhoseReactorLetItsErrorThrough) {
  struct Failing : test::WeakReactor<StpiConfig::Notifiee> {
    using WeakReactor::WeakReactor;
    void onZeroReferences() override { throw std::runtime_error("at the end"); }
    // Rethrows the current error, which works only because the handler is called while that error
    // is being handled.
    void onNotificationException(Mox::AttributeId) override { throw; }
  };
  auto const failing = make<Failing>(*instance_);
  // The holder takes over the only reference, so taking its entity away starts the end, and the
  // error comes out of that call.
  auto const holder = Mox::watch<StpiConfig::Notifiee>(std::exchange(instance_, nullptr));
  EXPECT_THROW(holder->notifierIs(nullptr), std::runtime_error);
  // An end broken off by an error must leave nothing behind that would hold up the ends of other
  // entities.
  EXPECT_TRUE(longChainEnds());
  failing->notifier()->referenceDel();  // which the end that failed has taken
}

}  // namespace
}  // namespace Stp
