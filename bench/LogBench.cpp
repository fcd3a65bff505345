// How many changes a second reach the reactors of a replica in another process, beside the rate at
// which bare records of 40 bytes pass through the same socket.

#include <benchmark/benchmark.h>

#include <vector>

#include "Stp/StpConfig.h"
#include "bench/TwoProcesses.h"

namespace {

using bench::seconds;
using bench::waitFor;

constexpr std::uint32_t changes = 20'000'000;
constexpr std::size_t bufferSize = 256 * 1024;

void BareRecords(benchmark::State& state) {
  constexpr std::size_t all = changes * std::size_t{40};
  for (auto _ : state) {
    state.SetIterationTime(seconds(
        [](int socket) {
          std::vector<char> const buffer(bufferSize);
          for (std::size_t sent = 0; sent < all;) {
            ssize_t const size = write(socket, buffer.data(), std::min(buffer.size(), all - sent));
            if (size <= 0) std::abort();
            sent += static_cast<std::size_t>(size);
          }
        },
        [](int socket) {
          std::vector<char> buffer(bufferSize);
          for (std::size_t received = 0; received < all;) {
            ssize_t const size = read(socket, buffer.data(), buffer.size());
            if (size <= 0) std::abort();
            received += static_cast<std::size_t>(size);
          }
        }));
  }
  state.SetItemsProcessed(state.iterations() * changes);
}
BENCHMARK(BareRecords)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

struct Counter : Stp::PortConfig::Notifiee {
  void onRateLimitMaxCount() override {
    ++heard;
    done = notifier()->rateLimitMaxCount() == changes;
  }
  std::uint32_t heard = 0;
  bool done = false;
};

/// Counts the changes of the port from the moment when its replica appears.
struct Appearance : Mox::Dir::Notifiee {
  void onEntity(Mox::Name name) override {
    counter = Mox::watch<Counter>(notifier()->entity(name));
  }
  Mox::Ptr<Counter> counter;
};

void ChangesHeard(benchmark::State& state) {
  using Mox::NboAttrLog::Connection;
  Connection::Options options;
  options.room = bufferSize;
  for (auto _ : state) {
    state.SetIterationTime(seconds(
        [&](int socket) {
          auto const published = Mox::make<Mox::Dir>("published");
          auto const port = Mox::make<Stp::PortConfig>("Et1");
          published->entityIs(port);
          Connection connection(published, nullptr, options);
          connection.toSend();  // the port is announced before it changes
          for (std::uint32_t i = 1; i <= changes; ++i) {
            while (!connection.hasRoom()) {
              if (!connection.pump(socket)) std::abort();
              if (!connection.hasRoom()) waitFor(socket, POLLOUT);
            }
            port->rateLimitMaxCountIs(i);
          }
          bench::flush(connection, socket);
        },
        [&](int socket) {
          auto const replicas = Mox::make<Mox::Dir>("replicas");
          auto const appearance = Mox::watch<Appearance>(replicas);
          Connection connection(nullptr, replicas, options);
          while (!appearance->counter || !appearance->counter->done) {
            waitFor(socket, POLLIN);
            if (!connection.pump(socket)) std::abort();
          }
          if (appearance->counter->heard != changes) std::abort();
        }));
  }
  state.SetItemsProcessed(state.iterations() * changes);
}
BENCHMARK(ChangesHeard)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
