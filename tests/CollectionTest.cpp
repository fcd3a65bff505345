// The three kinds of collection: of values, of members, and of references to what belongs
// elsewhere.

#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "Stp/StpConfig.h"
#include "tests/Outcome.h"
#include "tests/RandomModel.h"
#include "tests/WeakReactor.h"

namespace Stp {
namespace {

using Mox::make;
using Mox::Name;
using Mox::Ptr;
using Mox::String8;
using PortMode = PortModeConfig::PortMode;

/// Writes down the keys that it hears, then does what the test asks of it.
template <class Base>
class Keys : public test::WeakReactor<Base> {
 public:
  using test::WeakReactor<Base>::WeakReactor;
  std::string take() { return std::exchange(heard_, ""); }

  // Runs once for each time it is set, on the next key that is heard.
  std::function<void()> then;

 protected:
  // A change without a key concerns no entry of a collection and is skipped. The sign says whether
  // the key is present at this moment, not what kind of change it was. An overwritten value is
  // thus heard as a plus, and a reactor that is told late writes down what it finds by then.
  void changed(Mox::AttributeId id, void const* key) override {
    if (!key) return;
    Mox::MoxAttr const& attribute = *this->notifier()->fwkType()->table().find(id);
    auto& members = Mox::Collection::of(*this->moxNotifier(), attribute);
    heard_ += members.keyOps().text(key) + std::string(members.find(key) ? "+ " : "- ");
    // The function is taken out before it runs, so the changes that it makes itself do not start
    // it again.
    if (then) std::exchange(then, nullptr)();
  }

 private:
  std::string heard_;
};

TEST(ValueCollection, TellsOfEachChangeOnce) {
  Ptr<PortModeConfig> const modes = portModeConfigFactory("modes");
  Ptr<Keys<PortModeConfig::Notifiee>> const keys = make<Keys<PortModeConfig::Notifiee>>(*modes);
  modes->portModeIs("a", PortMode::forceForwarding);
  EXPECT_EQ(keys->take(), "'a'+ ");
  modes->portModeIs("a", PortMode::forceForwarding);
  EXPECT_EQ(keys->take(), "");
  modes->portModeIs("a", static_cast<PortMode>(7));
  modes->portModeIs("A", PortMode::normal);
  modes->portModeIs("", PortMode::normal);
  EXPECT_EQ(keys->take(), "'a'+ 'A'+ ''+ ");
  EXPECT_EQ(modes->portMode().members(), 3u);
  EXPECT_EQ(modes->portMode("a"), static_cast<PortMode>(7));
  EXPECT_EQ(modes->portMode("b"), PortMode::normal);

  // newPortMode adds the entry without telling the reactors, unlike portModeIs.
  Ptr<PortModeConfig::MoxPortMode> const made = modes->newPortMode("b", PortMode::forceForwarding);
  EXPECT_EQ(keys->take(), "");
  // The iterator stays with the entry on which it stands. Once that entry is removed and another
  // is added under the same key, a removal through the iterator does nothing and returns the
  // default. So one removal is heard although three were asked for.
  PortModeConfig::PortModeCollection::Iterator const at(modes->portMode(), "b");
  EXPECT_EQ(modes->portModeDel("b"), PortMode::forceForwarding);
  EXPECT_EQ(modes->portModeDel("b"), PortMode::normal);
  modes->newPortMode("b", PortMode::forceForwarding);
  EXPECT_EQ(modes->portModeDel(at), PortMode::normal) << "the iterator stands on the old entry";
  EXPECT_EQ(keys->take(), "'b'- ");
  modes->portModeDel("b");
  EXPECT_EQ(keys->take(), "'b'- ");
  EXPECT_EQ(made->value(), PortMode::forceForwarding);  // it lives as long as somebody holds it

  // The notice goes out although there is no such entry, and is therefore heard as a minus.
  modes->portModeNotify("c");
  EXPECT_EQ(keys->take(), "'c'- ");
  modes->portModeDelAll();
  EXPECT_EQ(keys->take().size(), std::string("'a'- 'A'- ''- ").size());
  EXPECT_EQ(modes->portMode().members(), 0u);
  modes->portModeDelAll();
  EXPECT_EQ(keys->take(), "");
}

TEST(OwnedCollection, HoldsMembersThatKnowTheirParent) {
  Ptr<MstiConfig> const tree = make<MstiConfig>("Mst5", InstanceId(7));
  Ptr<Keys<MstiConfig::Notifiee>> const keys = make<Keys<MstiConfig::Notifiee>>(*tree);
  Ptr<MstiPortConfig> const port = tree->mstiPortConfigIs("Et1");
  EXPECT_EQ(keys->take(), "'Et1'+ ");
  EXPECT_EQ(tree->mstiPortConfigIs("Et1"), port);
  Ptr<MstiPortConfig> const silent = tree->newMstiPortConfig("Et2");
  EXPECT_EQ(tree->mstiPortConfig("Et2"), silent);
  EXPECT_EQ(keys->take(), "");
  EXPECT_EQ(port->parent(), tree);
  EXPECT_EQ(port->parentAttrId(), 387);
  // One reference is this test's pointer, the other belongs to the collection.
  EXPECT_EQ(port->references(), 2u);

  EXPECT_EQ(tree->mstiPortConfigDel("Et1"), port);
  EXPECT_EQ(tree->mstiPortConfigDel("Et1"), nullptr);
  EXPECT_EQ(keys->take(), "'Et1'- ");
  EXPECT_EQ(port->parent(), nullptr);
  EXPECT_EQ(port->parentAttrId(), 387);
  // Et1 is gone, so the iterator starts on Et2. It stays with that very member: a new one of the
  // same name is not removed through it, and past the end a removal gives null as well.
  MstiConfig::MstiPortConfigCollection::Iterator at(tree->mstiPortConfig());
  EXPECT_EQ(tree->mstiPortConfigDel(at)->name(), "Et2");
  EXPECT_EQ(tree->mstiPortConfigDel(at), nullptr);
  Ptr<MstiPortConfig> const namesake = tree->newMstiPortConfig("Et2");
  EXPECT_EQ(tree->mstiPortConfigDel(at), nullptr);
  EXPECT_EQ(tree->mstiPortConfig("Et2"), namesake);
  at.advance();
  EXPECT_EQ(tree->mstiPortConfigDel(at), nullptr);
  EXPECT_EQ(keys->take(), "'Et2'- ");
}

TEST(OwnedCollection, ComparesConstructorArguments) {
  Ptr<StpiConfig> const instance = make<StpiConfig>("Mst");
  Ptr<Keys<StpiConfig::Notifiee>> const keys = make<Keys<StpiConfig::Notifiee>>(*instance);
  Ptr<MstiConfig> const tree = instance->mstiConfigIs("Mst2", InstanceId(2));
  EXPECT_EQ(instance->mstiConfigIs("Mst2", InstanceId(2)), tree);
  // The name identifies a member and the instance id does not, so this makes a second one.
  EXPECT_EQ(instance->mstiConfigIs("Mst9", InstanceId(2))->instanceId(), InstanceId(2));
  EXPECT_EQ(keys->take(), "'Mst2'+ 'Mst9'+ ");
  EXPECT_EQ(
      outcome([&] { return instance->mstiConfigIs("Mst2", InstanceId(4))->name(); }),
      "Mox::NameInUseException: Reinstantiating the entity with name 'Mst2' where constructor "
      "parameter attribute _instanceId has a different value of 4 than the current value of 2 "
      "not allowed");
  EXPECT_EQ(instance->mstiConfig("Mst2"), tree);
  EXPECT_EQ(keys->take(), "");
}

TEST(ReferenceCollection, RefersToEntitiesThatBelongElsewhere) {
  Ptr<MstiConfig> const tree = make<MstiConfig>("Mst1", InstanceId(1));
  Ptr<MstiPortConfig> const one = tree->mstiPortConfigIs("Et1"),
                            two = tree->mstiPortConfigIs("Et2");
  Ptr<StpiPortConfig> const port = make<StpiPortConfig>("Et1");
  Ptr<Keys<StpiPortConfig::Notifiee>> const keys = make<Keys<StpiPortConfig::Notifiee>>(*port);
  InstanceId const id(3);
  // Storing null takes the reference out. Storing the same target again is silent, and another
  // target replaces the old one with a single notice, heard as a plus. Each row starts from what
  // the row before it left.
  std::pair<MstiPortConfig*, char const*> const changes[] = {
      {nullptr, ""},    {one.get(), "3+ "}, {one.get(), ""},   {two.get(), "3+ "},
      {nullptr, "3- "}, {nullptr, ""},      {two.get(), "3+ "}};
  for (auto const& [target, heard] : changes) {
    port->mstiPortConfigIs(id, target);
    EXPECT_EQ(keys->take(), heard);
    EXPECT_EQ(port->mstiPortConfig(id), target);
  }
  // The collection has let go of one, which leaves the test's pointer and the tree. Being referred
  // to does not change a parent, and port still holds two after the tree has removed it.
  EXPECT_EQ(one->references(), 2u);
  EXPECT_EQ(two->parent(), tree);
  tree->mstiPortConfigDel("Et2");
  EXPECT_EQ(port->mstiPortConfigDel(id), two);
  EXPECT_EQ(port->mstiPortConfigDel(id), nullptr);
  EXPECT_EQ(keys->take(), "3- ");
}

TEST(Collection, RefusesKeysThatAreTaken) {
  Ptr<StpiConfig> const instance = make<StpiConfig>("Mst");
  Ptr<StpiPortConfig> const port = instance->newStpiPortConfig("Et1");
  Ptr<PortModeConfig> const modes = portModeConfigFactory("modes");
  Ptr<MstiPortConfig> const target = make<MstiPortConfig>("Et1");
  modes->newPortMode("Et1", PortMode::forceForwarding);
  port->newMstiPortConfig(InstanceId(1), target);

  // The new methods refuse a key that is taken, even for another value or target. The checks at
  // the end show that the refused calls changed nothing, and that the null target left no entry
  // for instance 2.
  EXPECT_THROW(instance->newStpiPortConfig("Et1"), Mox::NameInUseException);
  EXPECT_THROW(modes->newPortMode("Et1", PortMode::normal), Mox::NameInUseException);
  EXPECT_THROW(port->newMstiPortConfig(InstanceId(1), make<MstiPortConfig>("Et2")),
               Mox::NameInUseException);
  EXPECT_EQ(outcome([&] { return port->newMstiPortConfig(InstanceId(2), nullptr)->key(), ""; }),
            "Mox::RangeException: null ValidPtr");
  EXPECT_EQ(instance->stpiPortConfig("Et1"), port);
  EXPECT_EQ(modes->portMode("Et1"), PortMode::forceForwarding);
  EXPECT_EQ(port->mstiPortConfig(InstanceId(1)), target);
  EXPECT_EQ(port->mstiPortConfig().members(), 1u);
}

TEST(Collection, IsClearedOnceWhateverReactorsPutBack) {
  struct Restorer : Keys<StpiConfig::Notifiee> {
    using Keys::Keys;
    // Puts a member back as soon as its removal is heard. The minus is written first, because
    // restoring the member calls this method again, and that inner call writes the plus. It finds
    // the member present and goes no deeper.
    void changed(Mox::AttributeId id, void const* key) override {
      Name const& name = *static_cast<Name const*>(key);
      Keys::changed(id, key);
      if (!notifier()->stpiPortConfig(name)) notifier()->stpiPortConfigIs(name);
    }
  };
  Ptr<StpiConfig> const instance = make<StpiConfig>("Mst");
  for (char const* const name : {"Et1", "Et2", "Et3"}) instance->stpiPortConfigIs(name);
  Ptr<Restorer> const restorer = make<Restorer>(*instance);
  // Three members go and three new ones come. Those put back are not cleared in their turn, or
  // this would never end.
  instance->stpiPortConfigDelAll();
  EXPECT_EQ(restorer->take().size(), std::string("'Et1'- 'Et1'+ ").size() * 3);
  EXPECT_EQ(instance->stpiPortConfig().members(), 3u);

  // What has been replaced before its turn is none of those that were to go.
  restorer->then = [&] { instance->stpiPortConfigDelAll(); };
  // The inner clearing runs during the first notice, when one member is gone and not yet back. It
  // removes the other two, which are restored at once. The outer clearing then finds new members
  // in their place and leaves them, so there are three minuses and three pluses again.
  instance->stpiPortConfigDelAll();
  EXPECT_EQ(restorer->take().size(), std::string("'Et1'- 'Et1'+ ").size() * 3);
}

// A reactor may remove the entry whose key the others are about to hear.
TEST(Collection, KeepsTheKeyWhileItIsTold) {
  std::string const key = "a key that is too long to lie anywhere but in storage of its own";
  Ptr<PortModeConfig> const modes = portModeConfigFactory("modes");
  modes->portModeIs(key.c_str(), PortMode::normal);
  auto const first = make<Keys<PortModeConfig::Notifiee>>(*modes);
  auto const second = make<Keys<PortModeConfig::Notifiee>>(*modes);
  // The first reactor clears the map while the change is still being told. The second one hears
  // that removal first and the change after it, by which time the key is missing, so it writes two
  // minuses.
  first->then = [&] { modes->portModeDelAll(); };
  // This refers to the text inside the entry, and the entry is removed during the next call. The
  // call has to keep the key alive for the reactors that are still to hear it.
  String8 const& held = modes->portMode()[key.c_str()]->key();
  modes->portModeIs(held, PortMode::forceForwarding);
  EXPECT_EQ(second->take(), "'" + key + "'- '" + key + "'- ");
}

// The owner may go with the member that leaves it.
TEST(Collection, OutlivesItsOwnersLastReference) {
  Ptr<StpiConfig> instance = make<StpiConfig>("Mst");
  Ptr<StpiPortConfig> const port = instance->stpiPortConfigIs("Et1");
  struct Leaver : Mox::Entity::NotifieeConst {
    std::function<void()> then;
    void onParent() override { then(); }
  };
  Ptr<Leaver> const leaver = make<Leaver>();
  leaver->isRegisteredNotifieeIs(true);
  leaver->notifierIs(port);
  // Drops the test's pointer to the owner while the owner is still removing the member. The
  // reactor in keys holds it weakly, so nothing here keeps it alive, yet the removal is heard
  // before the notifier becomes null.
  leaver->then = [&] { instance = nullptr; };
  auto const keys = make<Keys<StpiConfig::Notifiee>>(*instance);
  instance->stpiPortConfigDel("Et1");
  EXPECT_EQ(keys->take(), "'Et1'- ");
  EXPECT_EQ(keys->notifier(), nullptr);
}

// The error reaches the caller. But what has happened is not hidden from the owner's reactors.
TEST(Collection, TellsOfAMemberWhoseOwnReactorLetsAnErrorThrough) {
  struct Fails : test::WeakReactor<Mox::Entity::NotifieeConst> {
    using WeakReactor::WeakReactor;
    void onParent() override { throw std::runtime_error("failed"); }
    // A bare throw passes on the error being handled, so this relies on being called from within a
    // handler.
    void onNotificationException(Mox::AttributeId) override { throw; }
  };
  auto const dir = make<Mox::Dir>("dir");
  auto const instance = make<StpiConfig>("Mst");
  auto const port = make<PortConfig>("Et1"), namesake = make<PortConfig>("Et1");
  auto const one = instance->stpiPortConfigIs("1"), two = instance->stpiPortConfigIs("2");
  auto const inDir = make<Keys<Mox::Dir::Notifiee>>(*dir);
  auto const inInstance = make<Keys<StpiConfig::Notifiee>>(*instance);
  auto const ofPort = make<Fails>(*port), ofOne = make<Fails>(*one), ofTwo = make<Fails>(*two);
  // The rows build on each other, so their order matters. The second puts in the namesake, which
  // has no failing reactor: there the error comes from port, which loses its parent. A row changes
  // one of the two owners, so the joined text comes from that one.
  std::pair<std::function<void()>, char const*> const changes[] = {
      {[&] { dir->entityIs(port); }, "'Et1'+ "},
      {[&] { dir->entityIs(namesake); }, "'Et1'- 'Et1'+ "},
      {[&] { dir->entityIs(port); }, "'Et1'- 'Et1'+ "},
      {[&] { dir->entityDel("Et1"); }, "'Et1'- "},
      {[&] { instance->stpiPortConfigDel("1"); }, "'1'- "},
      {[&] { instance->stpiPortConfigDelAll(); }, "'2'- "},
  };
  for (auto const& [change, heard] : changes) {
    EXPECT_THROW(change(), std::runtime_error);
    EXPECT_EQ(inDir->take() + inInstance->take(), heard);
  }
}

TEST(Directory, HoldsOneEntityOfEachName) {
  Ptr<Mox::Dir> const first = make<Mox::Dir>("first"), second = make<Mox::Dir>("second");
  Ptr<PortConfig> const port = make<PortConfig>("Et1");
  auto const keys = make<Keys<Mox::Dir::Notifiee>>(*first);
  // The third call is silent, as first already has the port. The parent is the directory that took
  // it first, and leaving and entering second does not alter that.
  for (auto const& dir : {first, second, first}) dir->entityIs(port);
  EXPECT_EQ(keys->take(), "'Et1'+ ");
  second->entityIs(second->entityDel("Et1"));
  EXPECT_EQ(port->parent(), first);
  EXPECT_THROW(first->entityIs(nullptr), Mox::RangeException);

  Ptr<PortConfig> successor = make<PortConfig>("Et1");
  PortConfig const* const expected = successor.get();
  // On the first notice, which is the removal of the old port, this clears the very pointer that
  // was passed in. The directory needs a reference of its own by then, or the new port would end
  // before it is entered.
  keys->then = [&] { successor = nullptr; };
  first->entityIs(successor);
  EXPECT_EQ(keys->take(), "'Et1'- 'Et1'+ ");
  EXPECT_EQ(first->entity("Et1").get(), expected);
  EXPECT_EQ(port->parent(), nullptr);
  EXPECT_EQ(second->entityDel("Et1"), port);
  EXPECT_EQ(second->entityDel("Et1"), nullptr);
}

using Modes = PortModeConfig::PortModeCollection;

TEST(MapIterator, VisitsMembersInTheOrderOfTheirReversedHashes) {
  Ptr<StpiPortConfig> const port = make<StpiPortConfig>("Et1");
  for (std::uint16_t const id : {4, 3, 2, 1, 0}) {
    port->mstiPortConfigIs(InstanceId(id), make<MstiPortConfig>("Et1"));
  }
  std::string visited;
  StpiPortConfig::MstiPortConfigCollection::Iterator at(port->mstiPortConfig());
  for (; at; at.advance()) visited += valueToStrep(at->key()).data();
  // The low three bits of 0 to 4 read backwards are 000, 100, 010, 110 and 001, so 4 comes right
  // after 0, and 3 comes last.
  EXPECT_EQ(visited, "04213");
  at.advance();
  EXPECT_FALSE(at);

  // "costarring" and "liquid" have the same hash, so their text decides.
  ASSERT_EQ(String8("costarring").hash(), String8("liquid").hash());
  Ptr<PortModeConfig> const modes = portModeConfigFactory("modes");
  for (char const* const key : {"liquid", "costarring", ""}) {
    modes->portModeIs(key, PortMode::normal);
  }
  Modes const& map = modes->portMode();
  Modes::Iterator const pair(map, "costarring");
  Modes::Iterator next = pair;
  next.advance();
  EXPECT_EQ(next->key(), "liquid");
  EXPECT_EQ(pair->key(), "costarring");
  // The empty key gives no bookmark, just like an iterator that stands nowhere.
  EXPECT_TRUE(pair.hasBookmark());
  EXPECT_FALSE(Modes::Iterator(map, "").hasBookmark());
  EXPECT_FALSE(Modes::Iterator().hasBookmark());
}

TEST(MapIterator, NoticesWhatTheEndOfItsOwnMemberChanges) {
  struct AtEnd : MstiPortConfig::Notifiee {
    void onZeroReferences() override { then(); }
    std::function<void()> then;
  };
  using Iterator = StpiPortConfig::MstiPortConfigCollection::Iterator;
  Ptr<StpiPortConfig> const port = make<StpiPortConfig>("Et1");
  // These keys share a bucket and come in this order.
  for (std::uint16_t const id : {0, 256, 128}) {
    port->mstiPortConfigIs(InstanceId(id), make<MstiPortConfig>("Et1"));
  }
  Iterator at(port->mstiPortConfig());
  Ptr<AtEnd> const reactor = Mox::watch<AtEnd>(at->value());
  reactor->isWeakReferenceIs(true);
  reactor->then = [&] { port->mstiPortConfigDel(InstanceId(256)); };
  // The entry leaves the map, but the iterator still holds it. Its member ends when the first step
  // lets go of it, and the reactor then removes 256, to which that step leads. The second step has
  // to find 128 from there.
  port->mstiPortConfigDel(at);
  at.advance();
  at.advance();
  ASSERT_TRUE(at);
  EXPECT_EQ(at->key(), InstanceId(128));
}

// A walk goes on behind the key on which it stands, whatever has happened to the map.
TEST(MapIterator, SurvivesEveryChangeOfItsMap) {
  test::Random random(2);
  for (unsigned const keys : {2u, 10u, 3000u}) {
    Ptr<PortModeConfig> const modes = portModeConfigFactory("modes");
    // Sorts the model as the map does, by the reversed hash and then by the text, so that its
    // bounds can be compared with the iterator.
    auto const order = [](String8 const& a, String8 const& b) {
      return std::pair(Mox::bitReverse(a.hash()), a.view()) <
             std::pair(Mox::bitReverse(b.hash()), b.view());
    };
    std::map<String8, PortMode, decltype(order)> model(order);
    auto const change = [&] {
      String8 const key = Mox::format("n%u", random.below(keys));
      if (random.oneIn(2)) {
        EXPECT_EQ(modes->portModeDel(key), model.contains(key) ? model[key] : PortMode::normal);
        model.erase(key);
      } else {
        modes->portModeIs(key, model[key] = static_cast<PortMode>(random.below(2)));
      }
    };
    for (unsigned i = 0; i < 2 * keys; ++i) change();
    for (int walk = 0; walk < 20; ++walk) {
      Modes const& map = modes->portMode();
      String8 const start = Mox::format("n%u", random.below(keys));
      Modes::Iterator at(map, start);
      // The start need not be present; both sides then begin on the next key in order.
      auto expected = model.lower_bound(start);
      while (expected != model.end()) {
        ASSERT_TRUE(at);
        ASSERT_EQ(at->key(), expected->first);
        // The key is copied because its entry may be gone before the round ends. For the same
        // reason expected is looked up anew from the key and not advanced.
        String8 const key = at->key();
        if (random.oneIn(4)) {
          modes->portModeDel(at);
          model.erase(key);
        }
        if (random.oneIn(2)) change();
        at.advance();
        expected = model.upper_bound(key);
      }
      ASSERT_FALSE(at);
      ASSERT_EQ(map.members(), model.size());
    }
  }
}

}  // namespace
}  // namespace Stp
