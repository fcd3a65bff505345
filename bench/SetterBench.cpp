// What a change costs where nobody listens.

#include <benchmark/benchmark.h>

#include "Stp/StpConfig.h"

static void SetterWithoutReactors(benchmark::State& state) {
  Stp::PortConfig port("Et1");
  std::uint32_t value = 0;
  for (auto _ : state) {
    port.rateLimitMaxCountIs(++value);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(SetterWithoutReactors);

static void SetterWithEqualValue(benchmark::State& state) {
  Stp::PortConfig port("Et1");
  for (auto _ : state) {
    port.rateLimitMaxCountIs(0);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(SetterWithEqualValue);
