// Copies of configuration trees: by the three handlers, and by the tables alone.

#include <gtest/gtest.h>

#include <cmath>
#include <iostream>

#include "Mox/base/Trace.h"
#include "Stp/StpConfig.h"
#include "Stp/StpCopy.h"
#include "Stp/StpNaming.h"
#include "tests/Outcome.h"
#include "tests/RandomModel.h"
#include "tests/Reflection.h"
#include "tests/models/Circle.h"

namespace {

using Cli::Session::AttributeFilter;
using Cli::Session::EntityCopy;
using Mox::Entity;
using Mox::GenericIf;
using Mox::make;
using Mox::Name;
using Mox::Ptr;
using Mox::String8;
using Stp::InstanceId;
using Stp::Input::Config;
using test::list;
using test::wrap;
using Op = GenericIf::AttributeOp;
namespace Input = Stp::Input;

/// Gives a context a table with the three handlers.
template <class Context = EntityCopy>
Ptr<Context> withHandlers(bool areInitialized = true) {
  auto const table = Cli::Session::entityCopyCustomHandlerTableFactory("table");
  auto const enter = [&](char const* type, auto const& handler) {
    if (areInitialized) handler->initialize();
    table->handlerIs(type, handler);
  };
  enter("Stp::Input::Config", Stp::stpConfigCopyHandlerFactory());
  enter("Stp::Input::StpiConfig", Stp::stpiConfigCopyHandlerFactory());
  enter("Stp::Input::MstiConfig", Stp::mstiConfigCopyHandlerFactory());
  auto const context = make<Context>("context");
  context->handlerTableIs(table);
  return context;
}
Ptr<EntityCopy> plain() { return Cli::Session::entityCopyFactory("context"); }

/// All that a tree holds, whatever its root is called.
std::string state(Entity& root) {
  std::string const text = test::describe(root, [](Entity const&) { return true; });
  return text.substr(text.find('\n'));
}

template <class Copy>
std::string result(Copy const& copy) {
  return outcome([&] { return copy() ? "changed" : "same"; });
}

/// Runs a function whenever its entity changes.
class OnChange : public Entity::NotifieeConst {
 public:
  explicit OnChange(std::function<void(Mox::AttributeId)> act) : act_(std::move(act)) {}

 private:
  void changed(Mox::AttributeId id, void const*) override { act_(id); }
  std::function<void(Mox::AttributeId)> const act_;
};

Ptr<Input::MstiConfig> msti(Config& c, char const* name, std::uint16_t id) {
  return c.stpiConfigIs("Mst")->mstiConfigIs(name, InstanceId(id));
}
void backup(Config& c, char const* primary, char const* second) {
  c.backupToBackupIntfConfigIs(second, c.backupIntfConfigIs(primary, second));
}

using Build = void (*)(Config&);
void nothing(Config&) {}
void whole(Config& c) {
  c.maxAgeIs(30);
  c.bridgeAddrIs(Mox::strepToValue<Movra::EthAddr>("02:00:00:00:00:01"));
  c.disabledVlanIs(7, false);
  backup(c, "Et3", "Et4");
  c.backupIntfConfig("Et3")->backupPreferredVlansIs(5, true);
  c.portConfigIs("Et1")->mcheckVerInc(3);
  c.stpiConfigIs("Mst")->stpiPortConfigIs("Et1")->extPathCostIs(Stp::PathCost(5));
  msti(c, "Mst1", 1)->bridgePriorityIs(Stp::BridgePriority(4096));
  msti(c, "Mst1", 1)->mstiPortConfigIs("Et1")->intPathCostIs(Stp::PathCost(6));
}
void bare(Config& c) {
  c.portConfigIs("Et1");
  c.stpiConfigIs("Mst")->stpiPortConfigIs("Et1");
  msti(c, "Mst1", 1)->mstiPortConfigIs("Et1");
}

TEST(Copy, LeavesTheDestinationAsTheCasesTell) {
  Build const instance = [](Config& c) { c.stpiConfigIs("Mst"); };
  Build const priority = [](Config& c) {
    msti(c, "Mst1", 1)->bridgePriorityIs(Stp::BridgePriority(4096));
  };
  Build const mst1 = [](Config& c) { msti(c, "Mst1", 1); };
  Build const nan = [](Config& c) { c.rateLimitIntervalIs(std::nan("")); };
  struct {
    char const* what;
    Ptr<EntityCopy> context;
    Build source, before, after;
    char const* result = "changed";
  } const cases[] = {
      {"equal trees", withHandlers(), whole, whole, whole, "same"},
      {"onto an empty tree", withHandlers(), whole, nothing, whole},
      {"members with default values", withHandlers(), bare, nothing, bare},
      {"ports and instances stay, the rest goes", withHandlers(), nothing, whole, bare},
      {"the instance's handler resets", withHandlers(), instance, whole, bare},
      {"the MST instance's handler resets", withHandlers(), mst1, whole, bare},
      {"a reset that finds default values", withHandlers(), nothing, bare, bare, "same"},
      {"a priority that the bridge's handler resets", withHandlers(), nothing, priority, mst1},
      {"a priority that the instance's handler resets", withHandlers(), instance, priority, mst1},
      {"a new MST instance has the id of its key", withHandlers(),
       [](Config& c) { msti(c, "Mst5", 9), msti(c, "Cist", 3); }, nothing,
       [](Config& c) { msti(c, "Mst5", 5), msti(c, "Cist", 0); }},
      {"an old one keeps its own", withHandlers(), [](Config& c) { msti(c, "Mst1", 9); }, mst1,
       mst1, "same"},
      {"a key without an id", withHandlers(), [](Config& c) { c.maxAgeIs(30), msti(c, "Mst0", 1); },
       nothing, [](Config& c) { c.maxAgeIs(30), c.stpiConfigIs("Mst"); }, nullptr},
      {"a member with other arguments is made anew", withHandlers(),
       [](Config& c) { backup(c, "Et3", "Et5"); }, [](Config& c) { backup(c, "Et3", "Et4"); },
       [](Config& c) { backup(c, "Et3", "Et5"); }},
      {"two NaNs", withHandlers(), nan, nan, nan, "same"},
      {"a NaN and a number", withHandlers(), nothing, nan, nothing},
      {"a local attribute", withHandlers(),
       [](Config& c) { c.defaultForceProtocolVersionIs(Stp::Version::stp); }, nothing, nothing,
       "same"},
      {"handlers that were never initialised", withHandlers(false), nothing, whole, nothing},
      {"no handlers", plain(), nothing, whole, nothing},
      {"no handlers, onto an empty tree", plain(), whole, nothing, whole},
      {"no handlers, another id", plain(), [](Config& c) { msti(c, "Mst1", 9); }, priority,
       [](Config& c) { msti(c, "Mst1", 9); }},
  };
  for (auto const& one : cases) {
    SCOPED_TRACE(one.what);
    auto const source = make<Config>("source"), dest = make<Config>("dest");
    auto const expected = make<Config>("expected");
    one.source(*source);
    one.before(*dest);
    one.after(*expected);
    std::string const noId = outcome([] { return Stp::mstiNameToInstanceId("Mst0"), ""; });
    EXPECT_EQ(result([&] { return one.context->doCopyEntity(dest, source, ""); }),
              one.result ? one.result : noId);
    EXPECT_EQ(state(*dest), state(*expected));
    EXPECT_EQ(dest->defaultForceProtocolVersion(), Stp::Version::mstp);
  }
}

TEST(Copy, ChecksItsArgumentsBeforeAnyChange) {
  auto const ec = withHandlers();
  auto const source = make<Config>("source"), dest = make<Config>("dest");
  whole(*source);
  auto const port = source->portConfig("Et1");
  auto const bridges = Stp::stpConfigCopyHandlerFactory();
  auto const stpis = Stp::stpiConfigCopyHandlerFactory();
  auto const mstis = Stp::mstiConfigCopyHandlerFactory();
  auto const base = make<Cli::Session::EntityCopyHandler>();
  auto const byName = [&](char const* name) {
    return [&, name] { return ec->doCopyAttrByName(dest, source, "", name); };
  };
  std::string const null = "Mox::RangeException: null ValidPtr";
  std::string const type = "Mox::TypeException: Stp::Input::";
  std::string const unknown = "Mox::UnknownAttrException: ";
  std::pair<std::function<bool()>, std::string> const cases[] = {
      {[&] { return bridges->handleEntity(nullptr, dest, source, ""); }, null},
      {[&] { return bridges->handleEntity(ec, nullptr, port, ""); }, null},
      {[&] { return bridges->handleEntity(ec, dest, nullptr, ""); }, null},
      {[&] { return base->handleEntity(nullptr, dest, source, ""); }, null},
      {[&] { return bridges->handleEntity(ec, dest, make<Stp::Config>("x"), ""); },
       type + "Config"},
      {[&] { return stpis->handleEntity(ec, dest, source, ""); }, type + "StpiConfig"},
      {[&] { return mstis->handleEntity(ec, dest, source, ""); }, type + "MstiConfig"},
      {[&] { return ec->doCopyEntity(nullptr, source, ""); }, null},
      {[&] { return ec->doCopyEntityAttrs(dest, nullptr, "", nullptr); }, null},
      {[&] { return ec->doCopyAttrByName(dest, nullptr, "", "maxAge"); }, null},
      {[&] { return ec->doCopyEntity(dest, port, ""); }, type + "Config"},
      {[&] { return ec->doCopyEntityAttrs(dest, port, "", nullptr); }, type + "Config"},
      {byName("maxAgeLow"), unknown + "maxAgeLow"},
      {byName("defaultForceProtocolVersion"), unknown + "defaultForceProtocolVersion"},
      {byName("isNondestructing"), unknown + "isNondestructing"},
      {byName("colour"), unknown + "colour"},
  };
  for (auto const& [copy, error] : cases) EXPECT_EQ(result(copy), error);
  EXPECT_EQ(state(*dest), state(*make<Config>("new")));
}

TEST(Copy, TakesTheLevelsThatBothHaveLessWhatTheFilterHoldsBack) {
  auto const external = make<Input::ExternalConfig>("external");
  auto const config = make<Config>("config");
  external->rcvdInfoWhileExpiryIs(9);
  external->portConfigIs("Et9");
  whole(*config);
  config->isNondestructingIs(true);
  EXPECT_TRUE(withHandlers()->doCopyEntity(external, config, ""));
  config->isNondestructingIs(false);
  EXPECT_FALSE(external->isNondestructing());
  EXPECT_EQ(external->maxAge(), 30u);
  EXPECT_EQ(external->rcvdInfoWhileExpiry(), 9);
  EXPECT_TRUE(external->portConfig("Et9")) << "the handler of the base keeps it";

  auto const dest = make<Config>("dest");
  auto const filter = Cli::Session::attributeFilterFactory();
  filter->attributeNameIs("portConfig", true);
  filter->attributeNameIs("backupIntfConfig", true);
  filter->attributeNameIs("maxAge", false);
  dest->backupToBackupIntfConfigIs("Et4", make<Stp::BackupIntfConfig>("old", "Et4"));
  EXPECT_TRUE(plain()->doCopyEntityAttrs(dest, external, "", filter));
  EXPECT_EQ(dest->maxAge(), 30u);
  EXPECT_EQ(dest->portConfig().members(), 0u);
  EXPECT_EQ(dest->backupToBackupIntfConfig().members(), 0u) << "its target is not there";
}

TEST(Copy, TakesOneCollectionByNameAndEverythingThroughTheBaseHandler) {
  auto const source = make<Config>("source"), dest = make<Config>("dest");
  whole(*source);
  dest->portConfigIs("Et9");
  EXPECT_TRUE(plain()->doCopyAttrByName(dest, source, "", "stpiConfig"));
  EXPECT_EQ(state(*dest->stpiConfig("Mst")), state(*source->stpiConfig("Mst")));
  EXPECT_FALSE(dest->portConfig("Et1"));

  auto const from = Stp::configFactory("from"), to = Stp::configFactory("to");
  auto const target =
      from->stpiConfigIs("Mst")->mstiConfigIs("Mst1", InstanceId(1))->mstiPortConfigIs("Et1");
  from->stpiConfig("Mst")->stpiPortConfigIs("Et1")->mstiPortConfigIs(InstanceId(1), target);
  EXPECT_TRUE(plain()->doCopyAttrByName(to, from, "", "stpiConfig"));
  auto const copied = to->stpiConfig("Mst");
  EXPECT_EQ(copied->stpiPortConfig("Et1")->mstiPortConfig(InstanceId(1)),
            copied->mstiConfig("Mst1")->mstiPortConfig("Et1"));

  auto const base = make<Cli::Session::EntityCopyHandler>();
  EXPECT_TRUE(base->handleEntity(withHandlers(), dest, source, ""));
  EXPECT_EQ(state(*dest), state(*source)) << "it has no filter, so Et9 goes";
  EXPECT_EQ(base->resolveEntityPtr(dest), Ptr<Entity>(dest));
}

TEST(Copy, GoesThroughOverridesAndReportsOnlyWhatTheyLetHappen) {
  struct Deaf : Config {
    Deaf() : Config("deaf") {}
    void maxAgeIs(std::uint32_t) override { asked += "maxAge "; }
    void disabledVlanIs(std::uint16_t, bool) override { asked += "disabledVlan "; }
    std::string asked;
  };
  auto const source = make<Config>("source");
  source->disabledVlanIs(1, true);
  source->maxAgeIs(30);
  auto const dest = make<Deaf>();
  EXPECT_FALSE(withHandlers()->doCopyEntity(dest, source, ""));
  EXPECT_EQ(dest->asked, "maxAge disabledVlan ");

  struct Barren : Config {
    Barren() : Config("barren") {}
    Ptr<Input::PortConfig> portConfigIs(Name) override { return nullptr; }
  };
  source->portConfigIs("Et1");
  for (auto const& context : {withHandlers(), plain()}) {
    EXPECT_EQ(result([&] { return context->doCopyEntity(make<Barren>(), source, ""); }),
              "Mox::RangeException: null ValidPtr");
  }

  struct Renaming : Config {
    Renaming() : Config("renaming") {}
    Ptr<Input::PortConfig> portConfigIs(Name) override { return Config::portConfigIs("Et9"); }
  };
  auto const renaming = make<Renaming>();
  for (bool const isFirst : {true, false}) {
    EXPECT_EQ(withHandlers()->doCopyEntity(renaming, source, ""), isFirst);
  }
}

TEST(Copy, LeadsReferencesIntoTheDestinationWhereverTheirTargetsStand) {
  using namespace ::Test::Circle;
  auto const source = nestFactory("source"), dest = nestFactory("dest");
  auto const stranger = henFactory("stranger");
  source->warmestIs(source->eggIs("a", 1));
  source->egg("a")->motherIs(source->henIs("Berta"));
  source->spareIs("s", 2)->motherIs(stranger);
  source->hen()->firstIs(source->spare());
  source->hen()->readingIs(Reading(std::nan("")));
  dest->warmestIs(dest->eggIs("a", 7));  // it is made anew, behind the reference to it
  dest->henIs("Olga");

  // A reactor copies the hen alone meanwhile.
  auto const other = henFactory("other");
  auto reactor = Mox::watch<OnChange>(
      dest, [&](Mox::AttributeId) { plain()->doCopyEntity(other, source->hen(), ""); });
  EXPECT_TRUE(plain()->doCopyEntity(dest, source, ""));
  reactor = nullptr;
  EXPECT_EQ(other->first(), source->spare());
  EXPECT_EQ(state(*dest), state(*source));
  EXPECT_EQ(dest->warmest(), dest->egg("a"));
  EXPECT_EQ(dest->egg("a")->mother(), dest->hen());
  EXPECT_EQ(dest->hen()->first(), dest->spare());
  EXPECT_EQ(dest->spare()->mother(), stranger);
  EXPECT_FALSE(plain()->doCopyEntity(dest, source, ""));

  EXPECT_TRUE(plain()->doCopyEntity(dest, nestFactory("empty"), ""));
  EXPECT_FALSE(dest->hen() || dest->spare() || dest->warmest());
}

// References that come up only while others are looked at again.
TEST(Copy, LeadsThoseThereThatComeLate) {
  using namespace ::Test::Circle;
  auto const source = nestFactory("source");
  // The hen comes behind the chicks, so each is made anew, and the first one before the second.
  source->henIs("Berta");
  auto const second = source->chickIs("b", source->hen());
  source->chickIs("a", source->hen())->nextIs(second);
  source->spareIs("s", 2)->motherIs(source->hen());
  source->warmestIs(source->spare());

  for (bool const isCopiedAgain : {false, true}) {
    SCOPED_TRACE(isCopiedAgain);
    auto const dest = nestFactory("dest");
    bool isDue = isCopiedAgain;
    auto const reactor = Mox::watch<OnChange>(dest, [&](Mox::AttributeId) {
      if (!dest->warmest() || !std::exchange(isDue, false)) return;
      dest->spareDel();
      dest->henDel();
      plain()->doCopyEntity(dest, source, "");
    });
    EXPECT_TRUE(plain()->doCopyEntity(dest, source, ""));
    EXPECT_FALSE(isDue);
    EXPECT_EQ(dest->chick("a")->next(), dest->chick("b"));
    EXPECT_EQ(dest->chick("b")->mother(), dest->hen());
    EXPECT_EQ(dest->spare()->mother(), dest->hen());
    EXPECT_FALSE(plain()->doCopyEntity(dest, source, ""));
  }
}

TEST(Copy, LeadsConstructorArgumentsThereToo) {
  auto const source = Stp::stpConfigCopyHandlerFactory(), dest = Stp::stpConfigCopyHandlerFactory();
  Ptr<Entity> target = source->filteredAttributeIs();
  for (int i = 0; i < 4; ++i) target = source->postAttributeCopyEnq(target, nullptr, "", "");
  EXPECT_TRUE(plain()->doCopyEntity(dest, source, ""));
  target = dest->filteredAttribute();
  for (std::uint32_t i = 0; i < 4; ++i) {
    EXPECT_EQ(dest->postAttributeCopy(i)->dest(), target) << i;
    target = dest->postAttributeCopy(i);
  }
  EXPECT_FALSE(plain()->doCopyEntity(dest, source, ""));
}

// At each change in turn, a reactor empties one of the trees and drops the caller's pointers.
TEST(Copy, SurvivesReactorsThatRemoveMembers) {
  for (auto const& [hasHandlers, emptiesSource] :
       {std::pair{false, false}, {true, false}, {false, true}, {true, true}}) {
    for (int turn = 0, left = -1; left < 0; ++turn) {
      Ptr<EntityCopy> context = hasHandlers ? withHandlers() : plain();
      Ptr<Config> const source = make<Config>("source"), dest = make<Config>("dest");
      whole(*source);
      source->portConfigIs("Et2");
      msti(*source, "Mst2", 2)->mstiPortConfigIs("Et2");
      bare(*dest);
      dest->portConfigIs("Et7")->mcheckVerInc(1);
      dest->stpiConfigIs("Vl7")->stpiPortConfigIs("Et7")->extPathCostIs(Stp::PathCost(7));
      dest->stpiConfig("Vl7")
          ->mstiConfigIs("Vl7", InstanceId(7))
          ->bridgePriorityIs(Stp::BridgePriority(0));
      Ptr<Entity> to = dest;
      Ptr<Entity const> from = source;

      left = turn;
      auto const strike = [&](Mox::AttributeId) {
        if (left-- != 0) return;
        std::vector<Ptr<Entity>> all;
        test::forTree(emptiesSource ? *source : *dest, [&](Entity& e) { all.emplace_back(&e); });
        for (Ptr<Entity> const& entity : all) {
          entity->fwkType()->table().forEach([&](Mox::MoxAttr const& row) {
            if (row.isCollection()) Mox::Collection::of(*entity, row).delAll(*entity, row.id);
          });
        }
        context = nullptr, to = nullptr, from = nullptr;
      };
      std::vector<Ptr<OnChange>> reactors;
      test::forTree(*dest, [&](Entity& entity) {
        reactors.emplace_back(Mox::watch<OnChange>(&entity, strike))->isWeakReferenceIs(true);
      });
      EXPECT_TRUE(context->doCopyEntity(to, from, ""));
      reactors.clear();
      if (left >= 0) {
        EXPECT_GT(turn, 10);
      }
      plain()->doCopyEntity(dest, source, "");
      ASSERT_EQ(state(*dest), state(*source)) << hasHandlers << emptiesSource << " " << turn;
    }
  }
}

// A reactor drops the caller's filter, and makes again what the copy is about to replace.
TEST(Copy, KeepsItsFilterAndWhatAReactorHasMade) {
  auto const source = make<Config>("source"), dest = make<Config>("dest");
  whole(*source);
  backup(*dest, "Et3", "Et9");
  auto const own = Cli::Session::attributeFilterFactory();
  own->attributeNameIs("portConfig", true);
  Ptr<AttributeFilter const> filter = own;
  auto const reactor = Mox::watch<OnChange>(dest, [&](Mox::AttributeId) {
    filter = nullptr;
    dest->backupIntfConfigIs("Et3", "Et9");
  });
  EXPECT_TRUE(plain()->doCopyEntityAttrs(dest, source, "", filter));
  EXPECT_EQ(dest->backupIntfConfig("Et3")->backupIntfName(), "Et9");
  EXPECT_FALSE(dest->portConfig("Et1"));
}

// When the first port has arrived, a reactor takes both from the source.
TEST(Copy, BringsNoMemberThatHasLeftTheSource) {
  for (auto const& context : {withHandlers(), plain()}) {
    auto const source = make<Config>("source"), dest = make<Config>("dest");
    for (char const* const port : {"Et1", "Et2"}) source->portConfigIs(port);
    std::uint32_t most = 0;
    auto const reactor = Mox::watch<OnChange>(dest, [&](Mox::AttributeId) {
      source->portConfigDelAll();
      most = std::max(most, dest->portConfig().members());
    });
    context->doCopyEntity(dest, source, "");
    EXPECT_EQ(most, 1u);
  }
}

// Random trees.

void scramble(test::Random& random, Entity& entity) {
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& row) {
    bool const isSet = test::isCarried(row) && row.id != Entity::isNondestructingId;
    if (!isSet || row.kind >= Mox::MoxAttr::Kind::references || !random.oneIn(3)) return;
    test::Change(random, entity, row).apply(entity, nullptr, [](Entity&) {});
  });
}

/// A sparse tree has few values of its own, so that two are often the same.
Ptr<Config> randomTree(unsigned seed, bool isSparse) {
  test::Random random(seed);
  auto const config = make<Config>("tree");
  auto const some = [&](std::initializer_list<char const*> names, auto const& add) {
    for (char const* const name : names) {
      if (random.oneIn(isSparse ? 8 : 2)) add(name);
    }
  };
  some({"Et1", "Et2", "Et3"}, [&](char const* port) { config->portConfigIs(port); });
  some({"Et1", "Et2"}, [&](char const* p) { backup(*config, p, random.oneIn(2) ? "Et5" : "Et6"); });
  some({"Mst", "Vl10"}, [&](char const* name) {
    auto const stpi = config->stpiConfigIs(name);
    some({"Et1", "Et2"}, [&](char const* port) { stpi->stpiPortConfigIs(port); });
    some({"Cist", "Mst1", "Vl10"}, [&](char const* key) {
      auto const one = stpi->mstiConfigIs(key, Stp::mstiNameToInstanceId(key));
      some({"Et1", "Et2"}, [&](char const* port) { one->mstiPortConfigIs(port); });
    });
  });
  test::forTree(*config, [&](Entity& entity) {
    if (!isSparse || random.oneIn(8)) scramble(random, entity);
  });
  return config;
}

/// Gives `to` a member with default values for each port and instance that only `from` has.
void addMissing(Entity& to, Entity& from) {
  from.fwkType()->table().forEach([&](Mox::MoxAttr const& row) {
    if (row.kind != Mox::MoxAttr::Kind::owned || row.name == String8("backupIntfConfig")) return;
    for (Mox::MapIterator at(Mox::Collection::of(from, row)); at; at.advance()) {
      auto& member = static_cast<Entity&>(*at.member());
      auto* const instance = dynamic_cast<Input::MstiConfig*>(&member);
      InstanceId const id = instance ? instance->instanceId() : InstanceId();
      void const* const arguments[] = {&id};
      auto& members = static_cast<Mox::EntityCollection&>(Mox::Collection::of(to, row));
      addMissing(*members.is(to, row.id, member.name(), {arguments, instance ? 1u : 0u}), member);
    }
  });
}

TEST(Copy, OfRandomTreesTellsExactlyOfWhatDiffers) {
  char const* const given = std::getenv("STP_SEED");
  unsigned const first = given ? static_cast<unsigned>(std::stoul(given)) : std::random_device()();
  std::cout << "STP_SEED=" << first << std::endl;
  auto const context = withHandlers();
  unsigned results[2] = {};
  for (unsigned seed = first; seed != first + 300; ++seed) {
    SCOPED_TRACE("STP_SEED=" + std::to_string(seed));
    bool const isSparse = seed % 2;
    auto const source = randomTree(seed, isSparse), dest = randomTree(~seed, isSparse);
    auto const expected = randomTree(seed, isSparse);
    std::string const before = state(*source);
    addMissing(*expected, *dest);

    for (bool const isFirst : {true, false}) {
      bool isTold = false;
      std::vector<Ptr<OnChange>> reactors;
      test::forTree(*dest, [&](Entity& entity) {
        reactors.push_back(Mox::watch<OnChange>(&entity, [&](Mox::AttributeId) { isTold = true; }));
      });
      bool const differs = state(*dest) != state(*expected);
      bool const changed = context->doCopyEntity(dest, source, "");
      ASSERT_EQ(changed, isTold);
      ASSERT_EQ(changed, isFirst && differs);
      ASSERT_EQ(state(*dest), state(*expected));
      results[changed] += isFirst;
    }
    ASSERT_EQ(state(*source), before);
  }
  EXPECT_TRUE(results[false] && results[true]);
}

// What a handler asks of its context.

class Recorder : public EntityCopy {
 public:
  using EntityCopy::EntityCopy;

  bool doCopyEntityAttrs(Ptr<Entity> const& dest, Ptr<Entity const> const& src, String8 path,
                         Ptr<AttributeFilter const> const& filter) override {
    if (filter) note("attributes", *src, path);
    return EntityCopy::doCopyEntityAttrs(dest, src, path, filter);
  }
  bool doCopyEntity(Ptr<Entity> const& dest, Ptr<Entity const> const& src, String8 path) override {
    note("entity", *src, path);
    return EntityCopy::doCopyEntity(dest, src, path);
  }
  bool doCopyAttrByName(Ptr<Entity> const& dest, Ptr<Entity const> const& src, String8 path,
                        Name name) override {
    note(name, *src, path);
    return EntityCopy::doCopyAttrByName(dest, src, path, name);
  }

  std::vector<std::string> calls;

 private:
  void note(String8 const& what, Entity const& src, String8 const& path) {
    calls.push_back((what + " " + path + " from " + src.fullName()).data());
  }
};

TEST(Copy, CallsItsContextInOrderWithPathsAndDefaultInstances) {
  auto const source = make<Config>("s"), dest = make<Config>("d");
  bare(*source);
  backup(*source, "Et3", "Et4");
  dest->portConfigIs("Et2");
  dest->stpiConfigIs("Mst")->stpiPortConfigIs("Et2");
  msti(*dest, "Mst1", 1)->mstiPortConfigIs("Et2");
  msti(*dest, "Mst2", 2)->mstiPortConfigIs("Et3");
  dest->stpiConfigIs("Vl7")->stpiPortConfigIs("Et4");
  dest->stpiConfig("Vl7")->mstiConfigIs("Vl7", InstanceId(7))->mstiPortConfigIs("Et5");
  auto const context = withHandlers<Recorder>();
  context->doCopyEntity(dest, source, "p");
  std::vector<std::string> const expected = {
      "entity p from s",
      "attributes p from s",
      "entity p.backupIntfConfig/Et3 from s/Et3",
      "entity p.portConfig/Et1 from s/Et1",
      "entity p.portConfig/Et2 from Et2",
      "entity p.stpiConfig/Mst from s/Mst",
      "attributes p.stpiConfig/Mst from s/Mst",
      "entity p.stpiConfig/Mst.stpiPortConfig/Et1 from s/Mst/Et1",
      "entity p.stpiConfig/Mst.stpiPortConfig/Et2 from Et2",
      "entity p.stpiConfig/Mst.mstiConfig/Mst1 from s/Mst/Mst1",
      "attributes p.stpiConfig/Mst.mstiConfig/Mst1 from s/Mst/Mst1",
      "entity p.stpiConfig/Mst.mstiConfig/Mst1.mstiPortConfig/Et1 from s/Mst/Mst1/Et1",
      "entity p.stpiConfig/Mst.mstiConfig/Mst1.mstiPortConfig/Et2 from Et2",
      "bridgePriority p.stpiConfig/Mst.mstiConfig/Mst2 from Mst2",
      "entity p.stpiConfig/Mst.mstiConfig/Mst2.mstiPortConfig/Et3 from Et3",
      "entity p.stpiConfig/Vl7.stpiPortConfig/Et4 from Vl7",
      "bridgePriority p.stpiConfig/Vl7.mstiConfig/Vl7 from Vl7",
      "entity p.stpiConfig/Vl7.mstiConfig/Vl7.mstiPortConfig/Et5 from Et5",
      "bridgeAddr p from s",
  };
  EXPECT_EQ(context->calls, expected);
}

TEST(Copy, TracesLiveStatementsToOneStreamAndTheOthersToAnother) {
  auto const source = make<Config>("s"), dest = make<Config>("d");
  msti(*source, "Mst1", 1);
  msti(*dest, "Mst1", 1);
  source->maxAgeIs(30);
  std::ostringstream live, others;
  auto const texts = [](std::ostringstream& stream) {
    std::istringstream lines(std::move(stream).str());
    std::string all;
    for (std::string line; std::getline(lines, line);) {
      all += line.substr(0, 10) + line.substr(line.find(" <unknown>: ") + 12) + "\n";
    }
    return all;
  };
  Mox::TraceFacility& facility = Mox::TraceFacility::named("StpCopy");
  Mox::traceStreamIs(&live);
  facility.levelEnabledIs(3, true);
  withHandlers()->doCopyEntity(dest, dest, "");
  EXPECT_EQ(live.str(), "") << "the facility is off";

  facility.enabledIs(true);
  Mox::coverageStream_ = &others;
  withHandlers()->doCopyEntity(dest, source, "");
  Mox::coverageStream_ = nullptr;
  bool isBuilt = false;
  MOX_TRACE(Mox::TraceHandle("StpCopy", false), "here", 1, (isBuilt = true));
  facility.enabledIs(false);
  facility.levelEnabledIs(3, false);
  Mox::traceStreamIs(nullptr);

  EXPECT_FALSE(isBuilt);
  EXPECT_EQ(texts(live),
            "StpCopy 3 dest = d src = s\n"
            "StpCopy 3 dest = Mst src = Mst\n"
            "StpCopy 3 dest = Mst1 src = Mst1\n"
            "StpCopy 3 Done MstiConfigCopyHandler::handleEntity,  changed=0\n"
            "StpCopy 3 Done StpiConfigCopyHandler::handleEntity, changed=0\n"
            "StpCopy 3 Done StpConfigCopyHandler::handleEntity, changed=1\n");
  std::string entries;
  for (std::string const level : {"Stp", "Stpi", "Msti"}) {
    entries += "StpCopy 1 virtual bool Stp::" + level +
               "ConfigCopyHandler::handleEntity(const Ptr&, const Ptr&, const PtrConst&, "
               "Mox::String)\n";
  }
  EXPECT_EQ(texts(others), entries);
}

TEST(Copy, RunsByReflectionAlone) {
  using Wrapper = Ptr<GenericIf>;
  auto const root = [&](String8 const& type) {
    Ptr<GenericIf const> const arguments = list({wrap(Name("x"))});
    return Mox::MoxType::typeNode(type)->genericIf(arguments.get(), false);
  };
  auto const op = [](Wrapper const& on, char const* name, Op::OpId id, Wrapper const& index,
                     Wrapper const& given = nullptr) {
    return on->attributeOp({on->attributeId(name), id}, index, given);
  };

  Wrapper const table = root("Cli::Session::EntityCopyCustomHandlerTable");
  Wrapper handler;
  for (auto const& [level, type] :
       {std::pair{"Msti", "MstiConfig"}, {"Stpi", "StpiConfig"}, {"Stp", "Config"}}) {
    Wrapper const directory = root(String8("Stp::") + level + "ConfigCopyHandlerDir");
    handler = op(directory, "copyHandler", Op::write, nullptr, list({}));
    EXPECT_EQ(op(handler, "initialize", Op::read, list({})), nullptr);
    op(table, "handler", Op::write, wrap(String8("Stp::Input::") + type), handler);
  }
  Wrapper const context = root("Cli::Session::EntityCopy");
  op(context, "handlerTable", Op::write, nullptr, table);

  Wrapper const source = root("Stp::Input::Config"), dest = root("Stp::Input::Config");
  op(source, "portConfig", Op::write, nullptr, list({wrap(Name("Et1"))}));
  op(dest, "portConfig", Op::write, nullptr, list({wrap(Name("Et2"))}));
  Wrapper const fixed = handler->type()->genericIf_(
      static_cast<Entity*>(handler->voidPtrIs(Entity::_fwkType())), true);
  Wrapper const path = wrap(String8());
  EXPECT_EQ(op(fixed, "handleEntity", Op::read, list({context, dest, source, path}))->strRep(),
            "true");
  EXPECT_EQ(op(context, "doCopyEntity", Op::read, list({dest, source, path}))->strRep(), "false");
  EXPECT_EQ(op(dest, "portConfig", Op::count, nullptr)->strRep(), "2");

  auto const error = [&](GenericIf::List const& arguments) {
    return outcome(
        [&] { return op(handler, "handleEntity", Op::read, list(arguments))->strRep(); });
  };
  EXPECT_EQ(error({context, nullptr, source, path}), "Mox::RangeException: null ValidPtr");
  EXPECT_EQ(error({context, dest, source, nullptr}), "Mox::TypeException: path");
  EXPECT_EQ(error({dest, dest, source, path}), "Mox::TypeException: Config");
}

}  // namespace
