// Entities as a client sees them that knows no type: by number, name and text.

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "Mox/entity/Dir.h"
#include "Stp/StpConfig.h"
#include "tests/Outcome.h"
#include "tests/Reflection.h"

namespace Stp {
namespace {

using Mox::Dir;
using Mox::Entity;
using Mox::GenericIf;
using Mox::GenericIfEntity;
using Mox::make;
using Mox::MoxType;
using Mox::Name;
using Mox::Ptr;
using Mox::String8;
using test::list;
using test::Reports;
using test::wrap;
using Op = GenericIf::AttributeOp;
using PortMode = PortModeConfig::PortMode;

// The wrapper comes from the framework type of T, not from the entity's own type. A PortConfig
// passed as Ptr<PortConfigBase> therefore shows only what PortConfigBase declares. A null entity
// is allowed and gives a wrapper that knows its type only.
template <class T>
Ptr<GenericIfEntity> reflect(Ptr<T> const& entity, bool isConst = false) {
  return Ptr<GenericIfEntity>(T::_fwkType()->genericIf_(entity.get(), isConst));
}

// Expected answers spell an exception as its type, a colon and its message. These helpers supply
// the fixed part, so that a table row holds only the name that differs.
std::string const isConstant = "Mox::ConstException: attempting to modify a const instance";
std::string refused(std::string const& name) { return "Mox::OpNotSupportedException: " + name; }
std::string badType(std::string const& name) { return "Mox::TypeException: " + name; }
std::string badIndex(std::string const& name) { return "Mox::BadIndexAttrException: " + name; }
std::string surplus(std::string const& name) { return "Mox::UnknownArgException: " + name; }

class Reflection : public testing::Test {
 protected:
  // One row of a table. A null index or value means that the request carries none. The answer is
  // the text of the result, "none" for a null result, or the text of the exception raised.
  struct Request {
    Ptr<GenericIfEntity> wrapper;
    Op request;
    Ptr<GenericIf const> index;
    Ptr<GenericIf> value;
    std::string answer;
  };
  // Runs the rows in order on shared entities, so a row may rely on what the rows before it have
  // changed. Inserting or moving a row can alter the answers of those after it.
  static void expect(std::initializer_list<Request> requests) {
    int number = 0;
    for (Request const& r : requests) {
      // A failed row does not stop the later ones, though they may then start from another state.
      // Look at the lowest failing number first; numbers count from 0.
      EXPECT_EQ(outcome([&]() -> String8 {
                  Ptr<GenericIf> const answer = r.wrapper->attributeOp(r.request, r.index, r.value);
                  return answer ? answer->strRep() : "none";
                }),
                r.answer)
          << "request " << number;
      ++number;
    }
  }

  Ptr<Dir> const dir_ = make<Dir>("reflected");
  Ptr<PortModeConfig> const modes_ = portModeConfigFactory("modes");
  Ptr<StpiConfig> const instance_ = make<StpiConfig>("Mst");
  // This member exists before any test body runs, so the version of stpiPortConfig starts at 1 and
  // not at 0.
  Ptr<StpiPortConfig> const port_ = instance_->stpiPortConfigIs("Et1");
  // Belongs to no collection until a test puts it into one, unlike port_, which its instance has
  // created.
  Ptr<MstiPortConfig> const target_ = make<MstiPortConfig>("Et1");
  // The client of the wrappers: it gathers their reports as text. take() hands over what has
  // gathered and starts afresh, so each check sees only the reports since the one before.
  Ptr<Reports> const reports_ = make<Reports>();
  // et1_ and key_ hold the same text in different types. The collections of instance_ want a Name
  // and refuse the String8, while the portMode collection of modes_ is asked with the String8.
  Ptr<GenericIf> const et1_ = wrap(Name("Et1"));
  Ptr<GenericIf> const key_ = wrap(String8("Et1"));
  Ptr<GenericIf> const id_ = wrap(InstanceId(2));
  // Stays null and stands for an index or value that is not given.
  Ptr<GenericIf> const none_;
};

// The read-only flag is looked at first, then the number of the attribute, the index, the value.
TEST_F(Reflection, ChecksRequestsInOrder) {
  // The same entity is wrapped once writable and once read-only, so that a refusal can be put down
  // to the flag and not to the entity.
  auto const modes = reflect(modes_), fixedModes = reflect(modes_, true);
  auto const port = reflect(port_), fixedPort = reflect(port_, true);
  auto const instance = reflect(instance_);
  auto const target = reflect(target_);
  Ptr<GenericIf> const mode = wrap(PortMode::forceForwarding);
  Ptr<GenericIf> const untagged = wrap(false);
  // On a read-only wrapper operation 255 is refused as a modification even for the unknown
  // attribute 300, while operation 256 passes that check and is refused by attribute 389 itself.
  // Where both index and value are missing, the error names the index.
  expect({
      {fixedPort, {389, Op::write}, none_, untagged, isConstant},
      {fixedPort, {258, Op::write}, id_, none_, isConstant},
      {fixedPort, {300, 255}, none_, none_, isConstant},
      {fixedPort, {389, 256}, none_, none_, refused("untagged")},
      {port,
       {300, Op::read},
       none_,
       none_,
       "Mox::UnknownAttrException: StpiPortConfig has no attribute 300 that answers operation 0"},
      {port, {389, Op::del}, id_, none_, badIndex("untagged")},
      {port, {389, Op::write}, none_, id_, badType("InstanceId")},
      {port, {390, Op::write}, none_, mode, badType("PortMode")},

      {modes, {258, Op::write}, none_, none_, badType("mox_index")},
      {modes, {258, Op::write}, id_, none_, badType("InstanceId")},
      {modes, {258, Op::write}, key_, none_, badType("portMode")},
      {modes, {258, Op::write}, key_, untagged, badType("Bool")},
      {modes, {258, Op::read}, none_, none_, badType("mox_index")},
      {modes, {258, Op::contains}, none_, none_, badType("mox_index")},
      {modes, {258, Op::del}, none_, none_, badType("mox_index")},
      {modes, {258, 4}, none_, none_, refused("portMode")},
      {fixedModes, {258, Op::del}, key_, none_, isConstant},

      {port, {391, Op::write}, none_, target, badType("mox_index")},
      {port, {391, Op::write}, id_, instance, badType("StpiConfig")},
      {port, {391, Op::read}, none_, none_, badType("mox_index")},
      {port, {391, 130}, id_, none_, refused("mstiPortConfig")},

      {instance, {258, Op::write}, et1_, list({et1_}), badIndex("stpiPortConfig")},
      {instance, {258, Op::write}, none_, none_, badType("Mox::GenericIf::List_")},
      {instance, {258, Op::write}, none_, et1_, badType("Mox::GenericIf::List_")},
      {instance, {258, Op::write}, none_, list({}), badType("name")},
      {instance, {258, Op::write}, none_, list({none_}), badType("name")},
      {instance, {258, Op::write}, none_, list({key_}), badType("String")},
      {instance, {258, Op::write}, none_, list({et1_, et1_}), surplus("stpiPortConfig")},
      {instance, {259, Op::write}, none_, list({et1_}), badType("instanceId")},
      {instance, {259, Op::write}, none_, list({et1_, none_}), badType("instanceId")},
      {instance, {259, Op::write}, none_, list({et1_, id_, et1_}), surplus("mstiConfig")},
      {instance, {258, Op::read}, none_, none_, badType("name")},
      {instance, {258, Op::contains}, none_, none_, badType("name")},
      {instance, {258, Op::del}, none_, none_, badType("name")},
  });
  // A refused request must leave nothing behind. The versions are still those of a new fixture,
  // where the 1 comes from creating Et1.
  EXPECT_EQ(modes_->portMode().version(), 0u);
  EXPECT_EQ(port_->mstiPortConfig().version(), 0u);
  EXPECT_EQ(instance_->stpiPortConfig().version(), 1u);
  EXPECT_EQ(instance_->mstiConfig().version(), 0u);
}

TEST_F(Reflection, ServesCollections) {
  auto const modes = reflect(modes_);
  auto const port = reflect(port_);
  auto const instance = reflect(instance_);
  auto const target = reflect(target_);
  // A member is written as the way to it: the name of its owner, the attribute, then the key.
  std::string const mst2 = "Entity('Mst', 'mstiConfig', 'Et1')";
  Ptr<GenericIf> const forward = wrap(PortMode::forceForwarding);
  // Reading an absent portMode gives the default 'normal', so the first removal returns
  // 'forceForwarding' and the second 'normal' again. In a collection of pointers an absent member
  // is "none", and writing a null value removes the entry. Where the instance creates the members,
  // writing the same arguments twice gives the same member, but another value for a constructor
  // argument is an error.
  expect({
      {modes, {258, Op::read}, key_, none_, "'normal'"},
      {modes, {258, Op::write}, key_, forward, "none"},
      {modes, {258, Op::count}, key_, none_, "1"},
      {modes, {258, Op::version}, none_, none_, "1"},
      {modes, {258, Op::contains}, key_, none_, "true"},
      {modes, {258, Op::del}, key_, none_, "'forceForwarding'"},
      {modes, {258, Op::del}, key_, none_, "'normal'"},

      {port, {391, Op::read}, id_, none_, "none"},
      {port, {391, Op::write}, id_, target, "none"},
      {port, {391, Op::read}, id_, none_, "Entity('Et1')"},
      {port, {391, Op::write}, id_, none_, "none"},
      {port, {391, Op::contains}, id_, none_, "false"},
      {port, {391, Op::write}, id_, target, "none"},
      {port, {391, Op::del}, id_, none_, "Entity('Et1')"},
      {port, {391, Op::del}, id_, none_, "none"},

      {instance, {259, Op::write}, none_, list({et1_, id_}), mst2},
      {instance, {259, Op::write}, none_, list({et1_, id_}), mst2},
      {instance,
       {259, Op::write},
       none_,
       list({et1_, wrap(InstanceId(4))}),
       "Mox::NameInUseException: Reinstantiating the entity with name 'Et1' where constructor "
       "parameter attribute _instanceId has a different value of 4 than the current value of 2 not "
       "allowed"},
      {instance, {259, Op::read}, et1_, none_, mst2},
      {instance, {259, Op::count}, none_, none_, "1"},
  });
  // The refused write with 4 has not touched the existing member.
  EXPECT_EQ(instance_->mstiConfig("Et1")->instanceId(), InstanceId(2));
}

// A write is what the caller's own would be: it takes the setter of the entity's own type, and its
// checks.
TEST_F(Reflection, WritesThroughTheSetterOfTheEntity) {
  // Doubles the value, so that the stored number tells which setter ran: writing 4 gives 8 through
  // this override and would give 4 if the wrapper went straight to PortConfig.
  struct Doubling : PortConfig {
    using PortConfig::PortConfig;
    void extPathCostIs(PathCost value) override {
      PortConfig::extPathCostIs(PathCost(2 * value.value()));
    }
  };
  Ptr<PortConfig> const port = make<Doubling>("Et1");
  // Two wrappers of one entity: base knows it as a PortConfigBase, derived as a PortConfig.
  // Attribute 258 is known to both, 390 to the second only.
  auto const base = reflect(Ptr<PortConfigBase>(port));
  auto const derived = reflect(port);
  // Both report to the same client, so a change that both know is heard twice.
  for (auto const& wrapper : {base, derived}) wrapper->clientIs(reports_);
  expect({
      {base, {258, Op::write}, none_, wrap(PathCost(4)), "none"},
      {derived, {258, Op::read}, none_, none_, "8"},
      {derived,
       {390, Op::write},
       none_,
       wrap(11u),
       "Mox::RangeException: PortConfig::portHelloTime < PortConfig::minPortHelloTime or > "
       "PortConfig::maxPortHelloTime not allowed"},
      {derived, {390, Op::write}, none_, wrap(5u), "none"},
      {base,
       {390, Op::read},
       none_,
       none_,
       "Mox::UnknownAttrException: PortConfigBase has no attribute 390 that answers operation 0"},
  });
  // The one write to 258 is reported by both wrappers, the accepted write to 390 by derived alone.
  // The value 11, which is out of range, produces no report.
  EXPECT_EQ(reports_->take(), "258, 258, 390, ");
}

TEST_F(Reflection, GivesTheEntityAsEachOfItsTypes) {
  Ptr<PortConfig> const port = make<PortConfig>("Et1");
  auto const wrapper = reflect(port, true);
  // From the wrapped type up to the root of the hierarchy, each type must lead to the same
  // address.
  for (MoxType* const type : {PortConfig::_fwkType(), PortConfigBase::_fwkType(),
                              Entity::_fwkType(), Mox::PtrInterface::_fwkType()}) {
    EXPECT_EQ(wrapper->voidPtrIs(type), port.get()) << type->table().name;
  }
  // The comma drops the pointer and yields an empty text, so only the expected exception can make
  // the two sides equal.
  EXPECT_EQ(outcome([&] { return wrapper->voidPtrIs(PortModeConfig::_fwkType()), ""; }),
            badType("PortConfig"));
  // What counts is the type that the wrapper was made for. It refuses PortConfig although the
  // entity behind it is one.
  EXPECT_EQ(
      outcome([&] { return reflect(Ptr<PortConfigBase>(port))->voidPtrIs(port->fwkType()), ""; }),
      badType("PortConfigBase"));
  // A clone wraps the same entity and keeps the read-only flag.
  Ptr<GenericIf> const clone = wrapper->clone();
  EXPECT_EQ(clone->voidPtrIs(PortConfig::_fwkType()), port.get());
  EXPECT_TRUE(clone->isConst());
  // The lookup by name also finds inherited attributes, such as isNondestructing with its low
  // number 6. An unknown name raises, whereas attributeString answers an unknown number with
  // "unknown".
  EXPECT_EQ(wrapper->attributeId("rateLimitInterval"), 272);
  EXPECT_EQ(wrapper->attributeId("isNondestructing"), 6);
  EXPECT_THROW(wrapper->attributeId("autoDetect"), Mox::UnknownAttrException);
}

TEST_F(Reflection, AnswersWithTheTypeWhereThereIsNoEntity) {
  // Three ways to a wrapper without an entity: a null pointer, an entity of an unrelated type, and
  // the text of an empty reference. All three must behave alike; in particular the wrong type is
  // not an error at this point.
  Ptr<GenericIfEntity> const wrappers[] = {
      reflect(Ptr<PortModeConfig>()),
      Ptr<GenericIfEntity>(PortModeConfig::_fwkType()->genericIf_(port_.get(), false)),
      Ptr<GenericIfEntity>(PortModeConfig::_fwkType()->genericIf(String8("Entity()"), false))};
  for (auto const& wrapper : wrappers) {
    EXPECT_EQ(wrapper->obj(), nullptr);
    EXPECT_EQ(wrapper->strRep(), "Entity()");
    EXPECT_EQ(wrapper->type(), PortModeConfig::_fwkType());
    EXPECT_EQ(wrapper->clone()->voidPtrIs(Entity::_fwkType()), nullptr);
    // With no entity even a count or an inherited attribute cannot be answered. The error names
    // the type of the wrapper.
    expect({{wrapper, {258, Op::count}, none_, none_, badType("PortModeConfig")},
            {wrapper, {6, Op::read}, none_, none_, badType("PortModeConfig")}});
    EXPECT_EQ(outcome([&] { return wrapper->attributeIteratorConst(258), ""; }),
              badType("PortModeConfig"));
  }
}

TEST_F(Reflection, MakesRootEntitiesFromArguments) {
  MoxType* const type = PortModeConfig::_fwkType();
  // Hides Mox::make within this test. It asks a type for a read-only wrapper around a new entity
  // and returns its text or the error.
  auto const make = [](MoxType* of, Ptr<GenericIf> const& arguments) {
    return outcome([&] { return of->genericIf(arguments.get(), true)->strRep(); });
  };
  EXPECT_EQ(make(type, list({et1_})), "Entity('Et1')");
  EXPECT_FALSE(PortModeConfig::GenericIf_::genericIfListConstructor(list({et1_}))->isConst());
  // The errors differ by what is wrong: no list at all names the list type, an empty list names
  // the parameter that is missing, and one argument too many names the type to be made.
  EXPECT_EQ(make(type, none_), badType("Mox::GenericIf::List_"));
  EXPECT_EQ(make(type, list({})), badType("name"));
  EXPECT_EQ(make(type, list({et1_, et1_})), surplus("PortModeConfig"));
  // PortConfig cannot be made through its framework type, neither from arguments nor by name,
  // although make<PortConfig>("Et1") works in C++.
  EXPECT_EQ(make(PortConfig::_fwkType(), list({et1_})), badType("PortConfig"));
  EXPECT_EQ(type->newEntity("modes")->fwkType(), type);
  EXPECT_THROW(PortConfig::_fwkType()->newEntity("Et1"), Mox::TypeException);
  // A directory's entries have no type in common that could be made.
  expect({{reflect(dir_), {258, Op::write}, none_, list({et1_}), badType("Entity")}});
}

using Walk = GenericIf::AttributeIteratorConst;

/// The keys from there to the end. `visit` is called on each before the step.
std::string keysFrom(Ptr<GenericIf> const& wrapper, Walk const& at,
                     std::function<void(Walk const&)> const& visit = nullptr) {
  // The walk is stepped in place although it is passed as const, so it stands at the end
  // afterwards. A caller that needs the position again must clone the walk first.
  std::string keys;
  for (; wrapper->attributeIterator_nonNull(at); wrapper->attributeIterator_iterInc(at)) {
    if (visit) visit(at);
    // The key is read after the visit, which may have removed the member. The walk must still know
    // the key of the place it stands on.
    keys += std::string(wrapper->attributeIterator_iterKey(at)->strRep().view()) + " ";
  }
  return keys;
}

TEST_F(Reflection, WalksEachKindOfCollectionWhileMembersAreRemoved) {
  // The third kind of collection: its members are created by their owner from a name. modes_ holds
  // plain values, and port_ holds pointers to entities made elsewhere.
  Ptr<MstiConfig> const tree = make<MstiConfig>("Mst1", InstanceId(1));
  for (std::uint16_t id = 0; id < 7; ++id) {
    Name const name = Mox::format("Et%d", id);
    modes_->portModeIs(name, static_cast<PortMode>(id % 2));
    port_->mstiPortConfigIs(InstanceId(id), make<MstiPortConfig>(name));
    tree->mstiPortConfigIs(name);
  }
  std::pair<Ptr<GenericIf>, char const*> const collections[] = {{reflect(modes_), "portMode"},
                                                                {reflect(port_), "mstiPortConfig"},
                                                                {reflect(tree), "mstiPortConfig"}};
  for (auto const& collection : collections) {
    Ptr<GenericIf> const& wrapper = collection.first;
    SCOPED_TRACE(wrapper->type()->name());
    // The number is looked up for each type, since the same name can have different ones:
    // mstiPortConfig is 391 in StpiPortConfig and 387 in MstiConfig.
    Mox::AttributeId const id = wrapper->attributeId(collection.second);
    EXPECT_EQ(wrapper->attributeString(id), collection.second);
    // The order of a walk is up to the collection, so the keys are recorded as found and later
    // expectations refer to places in this list.
    std::vector<Ptr<GenericIf>> keys;
    keysFrom(wrapper, wrapper->attributeIteratorConst(id), [&](Walk const& at) {
      Ptr<GenericIf> const key = keys.emplace_back(wrapper->attributeIterator_iterKey(at));
      // Keys are read-only even here, while a member is as writable as the wrapper that gives it.
      EXPECT_TRUE(key->isConst());
      EXPECT_FALSE(wrapper->attributeIterator_iterObj(at)->isConst());
      EXPECT_EQ(wrapper->attributeIterator_iterObj(at)->strRep(),
                wrapper->attributeOp({id, Op::read}, key, nullptr)->strRep());
    });
    // Stops the test on a wrong count, because the places used below would otherwise reach past
    // the end of keys.
    ASSERT_EQ(keys.size(), 7u);
    auto const texts = [&](std::initializer_list<int> places) {
      std::string all;
      for (int const place : places) all += std::string(keys[place]->strRep().view()) + " ";
      return all;
    };

    // Each step removes the member that the walk stands on, and the next one.
    Walk const at = wrapper->attributeIteratorKeyConst(id, keys[1]);
    // Taken before anything is removed, so it stays on keys[1] while the first walk moves on.
    Walk const clone = wrapper->attributeIterator_iterClone(at);
    // Removes the member here and its successor, each through a walk that stands on it. Both walks
    // must still give an object afterwards. The successor is found with a clone, so that the walk
    // of the caller is not moved.
    auto const removeTwo = [&](Walk const& here) {
      Walk const next = wrapper->attributeIterator_iterClone(here);
      wrapper->attributeIterator_iterInc(next);
      for (Walk const& one : {here, next}) {
        wrapper->attributeOp({id, Op::del}, wrapper->attributeIterator_iterKey(one), nullptr);
        EXPECT_NE(wrapper->attributeIterator_iterObj(one), nullptr);
      }
    };
    // From place 1 the visit removes 1 and 2, so the step lands on 3; there 3 and 4 go, then 5 and
    // 6. Only place 0 is left.
    EXPECT_EQ(keysFrom(wrapper, at, removeTwo), texts({1, 3, 5}));
    // The clone still gives the key it stood on, though that member is gone, and its next step
    // finds the end.
    EXPECT_EQ(keysFrom(wrapper, clone), texts({1}));
    EXPECT_EQ(keysFrom(wrapper, wrapper->attributeIterator(id)), texts({0}));
    // Starting at a key that is no longer there gives a walk already at its end, not an error.
    EXPECT_EQ(keysFrom(wrapper, wrapper->attributeIteratorKey(id, keys[1])), "");
  }
}

TEST_F(Reflection, WalksHoldTheirEntityUntilTheyAreDeleted) {
  for (std::uint16_t const id : {1, 2, 3}) port_->mstiPortConfigIs(InstanceId(id), target_);
  // Counted before the wrapper and the walks exist, for comparison at the end.
  std::uint32_t const references = port_->references();
  Ptr<GenericIf> const wrapper = reflect(port_, true);
  Walk const at = wrapper->attributeIteratorConst(391);
  Walk const clone = wrapper->attributeIterator_iterClone(at);
  EXPECT_TRUE(wrapper->attributeIterator_iterObj(at)->isConst());
  // Takes the entity away from the wrapper. The walks do not need it there, since they hold the
  // entity themselves.
  wrapper->notifierIs(nullptr);
  EXPECT_EQ(wrapper->attributeIterator_iterDel(at), nullptr);
  EXPECT_EQ(keysFrom(wrapper, clone), "2 1 3 ");  // it goes on where it began

  // A deleted walk, one that has run to its end, a null one and a clone of a deleted one all
  // behave as standing nowhere. Stepping or deleting them, even a second time, does nothing.
  for (Walk const& nowhere : {at, clone, Walk(), Walk(wrapper->attributeIterator_iterClone(at))}) {
    EXPECT_EQ(wrapper->attributeIterator_iterInc(nowhere), nullptr);
    EXPECT_FALSE(wrapper->attributeIterator_nonNull(nowhere));
    EXPECT_EQ(wrapper->attributeIterator_iterKey(nowhere), nullptr);
    EXPECT_EQ(wrapper->attributeIterator_iterObj(nowhere), nullptr);
    wrapper->attributeIterator_iterDel(nowhere);
  }
  // The wrapper let go of the entity when it was detached, and the deleted walks no longer count
  // either. The walks hold no reference to the wrapper.
  EXPECT_EQ(port_->references(), references);
  EXPECT_EQ(wrapper->references(), 1u);
}

TEST_F(Reflection, RefusesToWalkWhatIsNoCollection) {
  Ptr<GenericIf> const wrapper = reflect(port_), instance = reflect(instance_);
  for (auto const& [walk, error] :
       std::initializer_list<std::pair<std::function<void()>, std::string>>{
           {[&] { wrapper->attributeIteratorKeyConst(391, none_); }, badType("mox_index")},
           {[&] { instance->attributeIteratorKeyConst(258, none_); }, badType("name")},
           {[&] { instance->attributeIteratorKeyConst(258, id_); }, badType("InstanceId")},
           {[&] { wrapper->attributeIterator_iterInc(id_); }, badType("AttributeIteratorConst")}}) {
    EXPECT_EQ(outcome([&] { return walk(), ""; }), error);
  }
  // A wrapped value has no collection to walk. On port_, 392 is no attribute at all and 390 exists
  // but holds a single value; all of these raise the same type of exception.
  EXPECT_THROW(id_->attributeIteratorConst(2), Mox::UnknownAttrException);
  EXPECT_THROW(id_->attributeIteratorKeyConst(2, id_), Mox::UnknownAttrException);
  EXPECT_THROW(wrapper->attributeIteratorKeyConst(392, id_), Mox::UnknownAttrException);
  EXPECT_THROW(wrapper->attributeIteratorConst(390), Mox::UnknownAttrException);
}

TEST_F(Reflection, ReportsChangesAtOnceOrLater) {
  auto const wrapper = reflect(instance_);
  wrapper->clientIs(reports_);
  // Changes of isNondestructing are not reported, so only the new member is expected below.
  instance_->isNondestructingIs(true);
  instance_->isNondestructingIs(false);
  instance_->stpiPortConfigIs("Et2");
  EXPECT_EQ(reports_->take(), "258 'Et2', ");

  // Each case uses a name of its own, because asking again for an existing member with the same
  // arguments changes nothing and would report nothing.
  auto const tree = [&](char const* name) { instance_->mstiConfigIs(name, InstanceId(1)); };
  struct Case {
    std::function<void()> changes;
    char const* reported;
  };
  // While reports are held back, one change to a collection is remembered with its key, several
  // only as the number of the attribute. They come out in order of number: 'd' is added before
  // 'Et3', yet 258 precedes 259. A report that throws does not stop the ones after it, and a
  // change made during a report is reported too.
  Case const cases[] = {
      {[&] {}, ""},
      {[&] { tree("a"); }, "259 'a', "},
      {[&] { tree("b"), tree("c"); }, "259, "},
      {[&] { tree("d"), instance_->stpiPortConfigIs("Et3"); }, "258 'Et3', 259 'd', "},
      {[&] { instance_->isNondestructingIs(true), instance_->isNondestructingIs(false); }, ""},
      // 257 changes are several, not one.
      {[&] {
         // 128 additions and 128 removals plus a last addition make 257, which is 1 modulo 256. A
         // count that wrapped at eight bits would take this for a single change and name 'e'.
         for (int i = 0; i < 128; ++i) tree("e"), instance_->mstiConfigDel("e");
         tree("e");
       },
       "259, "},
      // Asked for as wholes, both collections are reported, whatever is noted before and after.
      {[&] { tree("w"), wrapper->moxOnAttribute(-2); }, "258, 259, "},
      {[&] { wrapper->moxOnAttribute(-2), tree("x"); }, "258, 259, "},
      {[&] { tree("y"), wrapper->moxOnAttribute(-1); }, "259 'y', "},
      {[&] { reports_->then = [&] { tree("f"); }, tree("g"); }, "259 'g', 259 'f', "},
      {[&] { reports_->then = [] { throw 1; }, tree("h"), instance_->stpiPortConfigIs("Et4"); },
       "258 'Et4', 259 'h', "},
  };
  for (Case const& one : cases) {
    // Nothing may reach the client until the hold is lifted, and lifting it delivers everything at
    // once.
    wrapper->isHeldBackIs(true);
    one.changes();
    EXPECT_EQ(reports_->take(), "");
    wrapper->isHeldBackIs(false);
    EXPECT_EQ(reports_->take(), one.reported);
  }

  // Of several attributes each is reported, changed or not.
  auto const port = reflect(port_);
  port->clientIs(reports_);
  port->isHeldBackIs(true);
  port_->untaggedIs(true), port_->extPathCostIs(PathCost(4));
  // Delivers what has gathered without ending the hold: the next change is again kept until the
  // next call.
  port->handleNotification();
  EXPECT_EQ(reports_->take(), "258, 386, 387, 388, 389, 390, ");
  port_->untaggedIs(false);
  EXPECT_EQ(reports_->take(), "");
  port->handleNotification();
  EXPECT_EQ(reports_->take(), "389, ");
}

// A change calls one once, and is reported whether the handler passes it on or not.
TEST_F(Reflection, HasTheHandlersOfReactors) {
  // Derives from the wrapper to use it as a reactor. Only onEnabled calls the handler of its base
  // class, so the reports of the other attributes show that they do not depend on that call.
  struct Watch : MstiConfig::GenericIf_ {
    explicit Watch(Ptr<MstiConfig> const& tree) : GenericIf_(tree, false) {}
    void onIsNondestructing() override { heard += "mark "; }
    void onBridgePriority() override { heard += "priority "; }
    // Switches the attribute off again from within its own notification. That calls the handler a
    // second time, where the condition ends the recursion, so one change from outside is heard and
    // reported twice.
    void onEnabled() override {
      heard += "enabled ";
      GenericIf_::onEnabled();
      if (obj()->enabled()) obj()->enabledIs(false);
    }
    void onMstiPortConfig(Name key) override { heard += key + " "; }
    void onNotificationException(Mox::AttributeId) override { heard += "failure "; }
    String8 heard;
  };
  auto const tree = make<MstiConfig>("Mst1", InstanceId(1));
  auto const watch = make<Watch>(tree);
  auto const plain = make<MstiConfig::GenericIf_>(tree, false);
  watch->clientIs(reports_);
  // Each step must be a real change on every call: the flag is inverted, the priority flips
  // between two values, and the handler has left enabled off. Et1 is added and removed, which is
  // expected to be heard once.
  auto const change = [&] {
    tree->isNondestructingIs(!tree->isNondestructing());
    tree->bridgePriorityIs(BridgePriority(tree->bridgePriority().value() ^ 4096));
    tree->enabledIs(true);
    tree->newMstiPortConfig("Et1");
    tree->mstiPortConfigDel("Et1");
    return std::exchange(watch->heard, "");
  };
  EXPECT_EQ(change(), "mark priority enabled enabled Et1 ");
  EXPECT_EQ(reports_->take(), "259, 386, 386, 387 'Et1', ");
  // The hold concerns the reports to the client only; the handlers still run at once.
  watch->isHeldBackIs(true);
  EXPECT_EQ(change(), "mark priority enabled enabled Et1 ");
  EXPECT_EQ(reports_->take(), "");
  watch->isHeldBackIs(false);
  // The two changes of 386 have become one report, and delivering it does not call the handlers
  // again.
  EXPECT_EQ(reports_->take(), "259, 386, 387 'Et1', ");
  EXPECT_EQ(watch->heard, "");
  reports_->then = [] { throw 1; };  // once
  // The first report, that of the priority, throws. This reaches onNotificationException, and the
  // later changes are handled and reported as usual.
  EXPECT_EQ(change(), "mark priority failure enabled enabled Et1 ");
  EXPECT_EQ(reports_->take(), "259, 386, 386, 387 'Et1', ");
  // The client detaches the wrapper during the report. The handler must then not run, because
  // onEnabled uses obj() without checking it for null.
  reports_->then = [&] { watch->notifierIs(nullptr); };
  tree->enabledIs(true);
  EXPECT_EQ(reports_->take() + watch->heard.data(), "386, ") << "a handler relies on its entity";
  // change() has run three times and so left the flag inverted. It is put back before the tree
  // goes.
  tree->isNondestructingIs(false);

  // Called by hand, one reports.
  watch->clientIs(nullptr);
  plain->clientIs(reports_);
  // Each handler reports the number of its own attribute. That of a collection adds the key if it
  // gets one.
  plain->onBridgePriority();
  plain->onMstiPortConfig("Et2");
  plain->onMstiPortConfig();
  EXPECT_EQ(reports_->take(), "259, 387 'Et2', 387, ");
}

TEST_F(Reflection, ReportsOfTheEntityThatItWraps) {
  Ptr<PortConfig> const one = make<PortConfig>("Et1"), two = make<PortConfig>("Et2");
  Ptr<GenericIfEntity> wrapper = reflect(one);
  wrapper->clientIs(reports_);
  // Changes both entities each time. A report does not tell which entity it is about, so a single
  // "395, " shows that exactly one of them is listened to.
  auto const change = [&] {
    for (auto const& port : {one, two}) port->restrictedTcnIs(!port->restrictedTcn());
    return reports_->take();
  };
  EXPECT_EQ(one->references(), 2u);
  EXPECT_EQ(change(), "395, ");
  EXPECT_TRUE(wrapper->isRegisteredNotifiee());
  wrapper->isRegisteredNotifieeIs(false);
  EXPECT_EQ(change(), "");
  wrapper->isRegisteredNotifieeIs(true);
  wrapper->hasNotificationActiveIs(false);
  EXPECT_EQ(change(), "");
  wrapper->hasNotificationActiveIs(true);
  // Silences the wrapper for a time. The first round switches off hasNotificationActive and
  // restores it; the second, after registration was set last, does the same with
  // isRegisteredNotifiee.
  wrapper->moxDoZombieReactors(true);
  EXPECT_FALSE(wrapper->hasNotificationActive());
  EXPECT_EQ(change(), "");
  wrapper->moxDoZombieReactors(false);
  EXPECT_TRUE(wrapper->hasNotificationActive());
  EXPECT_EQ(change(), "395, ");
  wrapper->hasNotificationActiveIs(false);
  wrapper->isRegisteredNotifieeIs(true);
  wrapper->moxDoZombieReactors(true);
  EXPECT_FALSE(wrapper->isRegisteredNotifiee());
  EXPECT_EQ(change(), "");
  wrapper->moxDoZombieReactors(false);
  EXPECT_EQ(change(), "395, ");
  wrapper->notifierIs(two);
  EXPECT_EQ(wrapper->obj(), two.get());
  EXPECT_EQ(one->references(), 1u);
  EXPECT_EQ(change(), "395, ");
  // An entity of an unrelated type detaches the wrapper instead of raising.
  wrapper->notifierIs(port_);  // of another type
  EXPECT_EQ(wrapper->obj(), nullptr);
  EXPECT_EQ(change(), "");
  wrapper->notifierIs(one);
  // Drops the last reference to the wrapper while it is reporting. It must finish that report,
  // then be gone, with no reactor left on the entity.
  reports_->then = [&] { wrapper = nullptr; };
  EXPECT_EQ(change(), "395, ");
  EXPECT_EQ(change(), "");
  EXPECT_EQ(one->reactors(), 0u);
}

TEST_F(Reflection, AWeakWrapperReportsUntilItsEntityIsGone) {
  auto instance = make<StpiConfig>("short-lived");
  instance->stpiPortConfigIs("Et1");
  Ptr<GenericIfEntity> const wrapper = reflect(instance);
  wrapper->clientIs(reports_);
  // A weak wrapper does not count as a reference, so the number is 1 and not 2. The loop ends on
  // weak, so that dropping instance below really destroys the entity.
  for (bool const weak : {true, false, true}) {
    wrapper->isWeakReferenceIs(weak);
    EXPECT_EQ(instance->references(), weak ? 1u : 2u);
  }
  instance = nullptr;
  // The member that goes with its owner is still reported.
  EXPECT_EQ(reports_->take(), "258 'Et1', ");
  EXPECT_EQ(wrapper->obj(), nullptr);
  EXPECT_THROW(wrapper->attributeOp({258, Op::count}, none_, none_), Mox::TypeException);
}

// Its client may drop it in the middle of whatever it does, and hears no more from it.
TEST_F(Reflection, OutlivesItsOwnRequests) {
  Ptr<GenericIfEntity> wrapper;
  // The order matters: the first request removes Et1, so that the second really creates it and the
  // third has something to remove.
  std::function<void()> const requests[] = {
      [&] {
        wrapper->attributeOp({258, Op::del}, et1_, none_);
      },
      [&] {
        wrapper->attributeOp({258, Op::write}, none_, list({et1_}));
      },
      [&] {
        wrapper->isHeldBackIs(true);
        // Changes to two collections are kept, so a second report is still due when the first one
        // drops the wrapper. It must not be delivered.
        instance_->stpiPortConfigDel("Et1");
        instance_->mstiConfigIs("Mst2", InstanceId(2));
        wrapper->isHeldBackIs(false);
      },
  };
  for (auto const& request : requests) {
    wrapper = reflect(instance_);
    wrapper->clientIs(reports_);
    // Discards the report that led here, drops the wrapper and then changes the entity again.
    // Anything found by take() afterwards came from a wrapper that should be silent.
    reports_->then = [&] {
      reports_->take();
      wrapper = nullptr;
      instance_->stpiPortConfigIs("Et3");
      instance_->stpiPortConfigDel("Et3");
    };
    request();
    EXPECT_EQ(wrapper, nullptr);
    EXPECT_EQ(reports_->take(), "");
    EXPECT_EQ(instance_->reactors(), 0u);
  }
}

TEST_F(Reflection, NamesEntitiesByTheWayToThem) {
  // The apostrophe must be escaped in the text and restored when the text is read.
  Ptr<Dir> const inner = make<Dir>("in'ner");
  dir_->entityIs(inner);
  dir_->entityIs(instance_);
  inner->entityIs(modes_);
  Ptr<MstiPortConfig> const member =
      instance_->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
  // Gives another name than the one it was made with. The way to it must use 'Et7', under which
  // the directory finds it, or the text could not be read back.
  struct Renamed : PortConfig {
    using PortConfig::PortConfig;
    Name name() const override { return "other"; }
  };
  dir_->entityIs(make<Renamed>("Et7"));
  std::pair<Ptr<Entity>, char const*> const ways[] = {
      {dir_, "Entity('reflected')"},
      {modes_, "Entity('reflected', 'in\\'ner', 'modes')"},
      {port_, "Entity('reflected', 'Mst', 'stpiPortConfig', 'Et1')"},
      {member, "Entity('reflected', 'Mst', 'mstiConfig', 'Mst1', 'mstiPortConfig', 'Et1')"},
      {nullptr, "Entity()"},
      {dir_->entity("Et7"), "Entity('reflected', 'Et7')"},
  };
  // Goes both ways, from entity to text and from text to the same entity. An entry of a directory
  // is given by its name alone, a member of any other entity by attribute and key.
  for (auto const& [entity, text] : ways) {
    EXPECT_EQ(valueToStrepOfRawPtr(entity.get()), text);
    EXPECT_EQ(Mox::strepToValue<Ptr<Entity>>(text), entity) << text;
  }
  EXPECT_EQ(Mox::strepToValue<Ptr<MstiPortConfigBase>>(ways[3].second), member);
  EXPECT_EQ(
      outcome([&] {
        return MstiConfig::_fwkType()->genericIf(String8(ways[2].second), true)->strRep();
      }),
      "Mox::RangeException: no Stp::MstiConfig at column 0 of " + std::string(ways[2].second));
  // "Entity()" is 8 characters long and columns count from 0, so the surplus x stands at column 8.
  EXPECT_EQ(outcome([&] { return Mox::strepToValue<Ptr<Entity>>("Entity()x")->name(); }),
            "Mox::RangeException: junk at column 8 deserializing Entity()x");
  // A wrong way is one with an unknown root, with no key after the attribute, through an attribute
  // that is no collection, with the attribute of a directory spelled out, or with a key that is
  // not there.
  for (char const* const wrong :
       {"Entity('nowhere')", "Entity('reflected', 'Mst', 'stpiPortConfig')",
        "Entity('reflected', 'Mst', 'name', 'Mst')", "Entity('reflected', 'entity', 'Mst')",
        "Entity('reflected', 'Mst', 'stpiPortConfig', 'Et2')"}) {
    EXPECT_EQ(outcome([&] { return Mox::strepToValue<Ptr<Entity>>(wrong)->name(); }),
              std::string("Mox::RangeException: no such entity: ") + wrong);
  }
  EXPECT_THROW(Mox::strepToValue<Ptr<Entity>>("Entity('reflected'"), Mox::RangeException);
}

TEST_F(Reflection, TellsDirectoriesOfOneNameApartByTheRestOfTheWay) {
  Ptr<Dir> const twin = make<Dir>("reflected");
  auto const read = [](char const* text) { return Mox::strepToValue<Ptr<Entity>>(text); };
  char const* const way = "Entity('reflected', 'Mst', 'stpiPortConfig', 'Et1')";
  // Only the twin leads to the instance at first. That dir_ has the same name but no such entry
  // must not make the reading fail.
  twin->entityIs(instance_);
  EXPECT_EQ(read(way), port_);
  dir_->entityIs(instance_);
  EXPECT_EQ(read(way), port_);  // two ways to one entity

  Ptr<StpiConfig> const other = make<StpiConfig>("Mst");
  // Takes the place of instance_ in dir_ under the same name. It has no Et1 yet, so the whole way
  // still fits one entity only.
  dir_->entityIs(other);
  EXPECT_EQ(read(way), port_);
  // Now both directories lead to a different entity for the same text, and reading refuses to
  // choose. The shorter ways are ambiguous as well.
  other->stpiPortConfigIs("Et1");
  for (char const* const text : {way, "Entity('reflected', 'Mst')", "Entity('reflected')"}) {
    EXPECT_EQ(outcome([&] { return read(text)->name(); }),
              std::string("Mox::RangeException: more than one entity fits: ") + text);
  }
}

TEST_F(Reflection, PassesByWhatAnotherThreadKeepsUnderTheSameNames) {
  // A setting for the whole process, needed while entities are used from several threads. It is
  // reset at the end so that other tests are not affected.
  Mox::VFPtrInterface::enableThreadSafePointers = true;
  dir_->entityIs(instance_);
  // The second one gets the id of the first, whose directory is still there.
  Ptr<Dir> left[2];
  // Each thread is joined before the next one starts. Its directory is held out here and so
  // outlives it.
  for (Ptr<Dir>& own : left) {
    std::thread([&] {
      char const* const way = "Entity('reflected', 'Mst')";
      // The directory of the main thread has this very entry, yet it is not found from here. After
      // this thread has made its own, the way leads there without being ambiguous.
      EXPECT_THROW(Mox::strepToValue<Ptr<Entity>>(way), Mox::RangeException);
      own = make<Dir>("reflected");
      own->entityIs(make<StpiConfig>("Mst"));
      EXPECT_NO_THROW(EXPECT_EQ(Mox::strepToValue<Ptr<Entity>>(way), own->entity("Mst")));
    }).join();
  }
  Mox::VFPtrInterface::enableThreadSafePointers = false;
}

TEST_F(Reflection, NamesAttributesAndTakesALiteralForText) {
  // A plain literal, without String8 around it, must reach the overload that reads text.
  Ptr<GenericIf> const priority = BridgePriority::_fwkType()->genericIf("4096", false);
  EXPECT_EQ(priority->strRep(), "4096");
  Ptr<GenericIf> const mode = wrap(StpPortMode::portModeTrunk);
  Ptr<GenericIf> const empty = StpiPortConfig::_fwkType()->genericIf_(nullptr, true);
  // Names belong to the type, so even a wrapper without an entity knows them.
  std::tuple<Ptr<GenericIf>, Mox::AttributeId, char const*> const names[] = {
      {priority, 2, "value"}, {priority, 99, "unknown"},   {mode, 1, "value"},
      {mode, 2, "unknown"},   {empty, 258, "extPathCost"}, {reflect(port_), 392, "unknown"}};
  for (auto const& [wrapper, id, name] : names) EXPECT_EQ(wrapper->attributeString(id), name) << id;
}

TEST_F(Reflection, TellsAWrapperOfWhatItsReportsRaise) {
  // Raises on every report and notes which attribute it was told about. The exception must not
  // reach the code that made the change.
  struct Failing : StpiPortConfig::GenericIf_ {
    using EntityIf::EntityIf;
    void onAttribute(Mox::AttributeId) override { throw std::runtime_error("failed"); }
    void onNotificationException(Mox::AttributeId id) override { failed.push_back(id); }
    std::vector<Mox::AttributeId> failed;
  };
  Ptr<Failing> const wrapper = make<Failing>(port_, false);
  port_->untaggedIs(true);
  wrapper->isHeldBackIs(true);
  port_->extPathCostIs(PathCost(5));
  // Called through the general interface. The report that was held back fails in the same way as
  // the immediate one and is passed on with its own number.
  Ptr<GenericIf>(wrapper)->handleNotification(nullptr);
  EXPECT_EQ(wrapper->failed, (std::vector<Mox::AttributeId>{389, 258}));
}

}  // namespace
}  // namespace Stp
