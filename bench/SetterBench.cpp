// What a change costs where nobody listens, beside a bare store of the same value.

#include <benchmark/benchmark.h>

#include "Stp/StpConfig.h"

namespace {

void BareStore(benchmark::State& state) {
  std::uint32_t held = 0;
  std::uint32_t* place = &held;
  std::uint32_t value = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(place);  // as unknown to the compiler as an entity behind a pointer
    *place = ++value;
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BareStore);

void SetterWithoutReactors(benchmark::State& state) {
  auto const port = Mox::make<Stp::PortConfig>("Et1");
  Stp::PortConfigBase* entity = port.get();
  std::uint32_t value = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(entity);
    entity->rateLimitMaxCountIs(++value);
  }
}
BENCHMARK(SetterWithoutReactors);

void SetterWithEqualValue(benchmark::State& state) {
  auto const port = Mox::make<Stp::PortConfig>("Et1");
  Stp::PortConfigBase* entity = port.get();
  for (auto _ : state) {
    benchmark::DoNotOptimize(entity);
    entity->rateLimitMaxCountIs(0);
  }
}
BENCHMARK(SetterWithEqualValue);

}  // namespace
