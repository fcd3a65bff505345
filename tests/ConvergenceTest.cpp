// Whatever happens to the connections and whatever reactors do, all ends finish equal, no write is
// lost, reactors are told of every change, and every entity ends. What is called whole is whole.
//
//   STP_SEED=n    runs that seed alone, or starts there, not at 1, if STP_ROUNDS is set too
//   STP_ROUNDS=n  runs so many seeds of each scenario
//   STP_STEPS=n   ends each run after so many steps: with few steps and many rounds, what fails is
//                 short
//   STP_TRACE=1   shows the steps and the records of each run as it goes
//
// A run that fails is cut down to its shortest failing beginning, which is shown. About one run in
// 25,000 meets a limit of docs/attribute-log.md that the verdicts do not allow for: something
// refers to what is no longer published, or to the old copy of a root, copies refer to each other
// in a circle, or an entry that is a member as well has to be announced once more.

#include <iostream>

#include "Stp/StpCopy.h"
#include "Stp/StpHw.h"
#include "Stp/StpProtoStatus.h"
#include "Stp/StpStatus.h"
#include "tests/RandomRun.h"
#include "tests/WholeRun.h"
#include "tests/Wilful.h"

namespace {

using test::RandomRun;
using test::Scenario;
using test::Writers;
using Adapter = Mox::NboAttrLog::StreamAdapter;

template <class... Roots>
std::vector<Mox::TypeTable const*> roots() {
  return {&Roots::moxTable...};
}

std::vector<Scenario> scenarios() {
  auto const configuration =
      roots<Stp::PortConfig, Stp::PortModeConfig, Stp::StpiConfig, Stp::StpiConfig>();
  auto const bridges = roots<Stp::Config, Stp::Input::ExternalConfig, Stp::Input::ConfigReq,
                             Stp::BackupIntfStatus>();
  auto const instance = roots<Stp::StpiConfig>();  // alone, so that writes meet more often
  auto const agent = roots<Stp::Status, Stp::StandbyStatus, Stp::PortCounterDir,
                           Stp::Topology::Status, Stp::Hw, Stp::ProtoStatus>();
  auto const bridgeStatus = roots<Stp::Status>();
  auto const handlers = roots<Stp::StpConfigCopyHandlerDir, Stp::MstiConfigCopyHandlerDir>();
  auto const status = roots<Stp::StpiStatus, Stp::StpiStatus>();
  auto const rootPorts = roots<Stp::MstiStatus, Stp::MstiStatus>();  // so that more writes hit them
  return {
      {"ThePublisherWrites", Writers::publisher, configuration},
      {"ThePublisherWritesAnInstance", Writers::publisher, instance},
      {"ThePublisherWritesToReadOnlyReplicas", Writers::publisher, configuration,
       Adapter::readOnly | Adapter::readOnlyRemote},
      {"EachKeyHasOneWriter", Writers::oneEach, configuration},
      {"EachKeyOfAnInstanceHasOneWriter", Writers::oneEach, instance},
      {"TheAgentWrites", Writers::publisher, agent},
      {"TheAgentWritesToReadOnlyReplicas", Writers::publisher, agent,
       Adapter::readOnly | Adapter::readOnlyRemote},
      {"EachKeyOfTheAgentHasOneWriter", Writers::oneEach, agent},
      {"EachKeyOfTheBridgeStatusHasOneWriter", Writers::oneEach, bridgeStatus},
      {"AllWriteTheBridgeStatus", Writers::all, bridgeStatus},
      {"AllWriteAndTheAgentRefuses", Writers::all, agent, Adapter::readOnlyRemote},
      {"ThePublisherWritesHandlers", Writers::publisher, handlers, 0, true},
      {"EachKeyOfHandlersHasOneWriter", Writers::oneEach, handlers, 0, true},
      {"AllWriteHandlers", Writers::all, handlers, 0, true},
      {"AllWriteHandlersAndPublishersRefuse", Writers::all, handlers, Adapter::readOnlyRemote,
       true},
      {"AllWrite", Writers::all, configuration},
      {"AllWriteAnInstance", Writers::all, instance},
      {"EachKeyHasOneWriterAndAllIsOwed", Writers::oneEach, instance, Adapter::alwaysDefer},
      {"AllWriteAndAllIsOwed", Writers::all, configuration, Adapter::alwaysDefer},
      {"EachKeyHasOneWriterAndNoneAnnouncesAgain", Writers::oneEach, instance, Adapter::noAnnounce},
      {"AllWriteAndNoneAnnouncesAgain", Writers::all, instance, Adapter::noAnnounce},
      {"AllWriteAndPublishersRefuse", Writers::all, configuration, Adapter::readOnlyRemote},
      {"ThePublisherWritesBridges", Writers::publisher, bridges},
      {"EachKeyOfBridgesHasOneWriter", Writers::oneEach, bridges},
      {"AllWriteBridges", Writers::all, bridges},
      {"AllWriteOneBridge", Writers::all, roots<Stp::Config>()},
      {"AllWriteToAWilfulPublisher", Writers::all, roots<Stp::Input::Config>(), 0, false,
       [](Mox::Name name) { return Mox::Ptr<Mox::Entity>(Mox::make<test::Wilful>(name)); }},
      {"AllWriteBridgesAndPublishersRefuse", Writers::all, bridges, Adapter::readOnlyRemote},
      {"ThePublisherWritesStatus", Writers::publisher, status},
      {"EachKeyOfTheStatusHasOneWriter", Writers::oneEach, status},
      {"AllWriteStatus", Writers::all, status},
      {"AllWriteStatusAndPublishersRefuse", Writers::all, status, Adapter::readOnlyRemote},
      {"ThePublisherWritesRootPorts", Writers::publisher, rootPorts},
      {"EachRootPortHasOneWriter", Writers::oneEach, rootPorts},
      {"AllWriteRootPorts", Writers::all, rootPorts},
  };
}

#ifdef __SANITIZE_ADDRESS__
constexpr unsigned usualRounds = 8;  // each takes many times as long
#else
constexpr unsigned usualRounds = 40;
#endif

unsigned setting(char const* name, unsigned otherwise) {
  char const* const given = std::getenv(name);
  return given ? static_cast<unsigned>(std::stoul(given)) : otherwise;
}

/// Plays runs of many seeds. `Run` is made with a scenario.
template <class Run, class Of>
void expectToHold(Of const& scenario, unsigned usualSteps) {
  auto const play = [&](unsigned seed, unsigned steps, bool isShown) {
    return Run(scenario, seed, isShown ? &std::cout : nullptr).play(steps);
  };
  unsigned const first = setting("STP_SEED", 1);
  unsigned const rounds = setting("STP_ROUNDS", std::getenv("STP_SEED") ? 1 : usualRounds);
  unsigned const steps = setting("STP_STEPS", usualSteps);
  bool const isShown = setting("STP_TRACE", 0) != 0;
  std::cout << "STP_SEED=" << first << " STP_ROUNDS=" << rounds << std::endl;
  for (unsigned seed = first; seed != first + rounds; ++seed) {
    std::string const failure = play(seed, steps, isShown);
    if (failure.empty()) continue;
    unsigned fewest = 0;
    while (fewest < steps && play(seed, fewest, false).empty()) ++fewest;
    std::string const shortest = play(seed, fewest, !isShown);
    FAIL() << "STP_SEED=" << seed << " STP_STEPS=" << steps << ": " << failure
           << "\nSTP_SEED=" << seed << " STP_STEPS=" << fewest << ": " << shortest;
  }
}

class Convergence : public testing::TestWithParam<Scenario> {};
TEST_P(Convergence, Holds) { expectToHold<RandomRun>(GetParam(), 400); }

struct Published {
  char const* name;
  test::WholeRun::Types roots;
  friend void PrintTo(Published const& published, std::ostream* out) { *out << published.name; }
};

std::vector<Published> published() {
  return {
      {"AnInstance", roots<Stp::StpiConfig>()},
      {"Instances", roots<Stp::StpiConfig, Stp::StpiConfig>()},
      {"Bridges", roots<Stp::Config, Stp::BackupIntfStatus>()},
      {"RootPorts", roots<Stp::MstiStatus, Stp::MstiStatus>()},
      {"Handlers", roots<Stp::StpConfigCopyHandlerDir, Stp::MstiConfigCopyHandlerDir>()},
  };
}

class WhatIsCalledWhole : public testing::TestWithParam<Published> {};
TEST_P(WhatIsCalledWhole, IsWhole) { expectToHold<test::WholeRun>(GetParam().roots, 100); }

// Runs that never set a single reference would converge just as well.
TEST(RandomRuns, CarrySingleReferences) {
  Scenario const scenario{"", Writers::all, roots<Stp::StpiStatus, Stp::StpiStatus>()};
  unsigned arrived = 0;
  for (unsigned seed = 1; seed <= 10; ++seed) {
    RandomRun run(scenario, seed, nullptr);
    run.play(400);
    arrived += run.singleReferencesArrived();
  }
  EXPECT_GE(arrived, 100u);
}

// A shadow that followed the tree by itself would always equal it.
TEST(RandomRuns, CompareWithWhatReactorsWereTold) {
  auto const tree = test::make<Stp::StpiConfig>("Mst");
  auto const shadow = test::make<test::Shadow>(*tree);
  auto const member = tree->newMstiConfig("Mst1", Stp::InstanceId(1));
  EXPECT_EQ(shadow->difference(), "Mst.mstiConfig");
  tree->mstiConfigNotify("Mst1");
  member->enabledIs(true);
  EXPECT_EQ(shadow->difference(), "");
  *static_cast<bool*>(Stp::MstiConfig::moxTable.find("enabled")->field(member.get())) = false;
  EXPECT_EQ(shadow->difference(), "Mst/Mst1.enabled");
}

INSTANTIATE_TEST_SUITE_P(, Convergence, testing::ValuesIn(scenarios()),
                         [](auto const& each) { return each.param.name; });
INSTANTIATE_TEST_SUITE_P(, WhatIsCalledWhole, testing::ValuesIn(published()),
                         [](auto const& each) { return each.param.name; });

}  // namespace
