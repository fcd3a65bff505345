// The first synchronisation of a whole switch: one spanning-tree instance for each VLAN, each with
// 64 ports.

#include <benchmark/benchmark.h>
#include <malloc.h>

#include "Stp/StpConfig.h"
#include "bench/TwoProcesses.h"

namespace {

using Mox::make;
using Mox::Ptr;
using Mox::NboAttrLog::Connection;

// Makes the largest run 4094 * 64 = 262016 ports.
constexpr unsigned portsPerInstance = 64;

// Adds the bytes in use inside malloc's arenas to those in blocks that malloc has mapped singly,
// since large tables land in the latter. The difference of two calls is what was allocated between
// them and is still held.
double heap() {
  auto const info = mallinfo2();
  return static_cast<double>(info.uordblks + info.hblkhd);
}

/// Hears that the publisher has sent everything.
struct End : Mox::Dir::Notifiee {
  // Once set, this stays set, so the later removal of the root "end" can't undo it.
  void onEntity(Mox::Name name) override { reached = reached || name == "end"; }
  bool reached = false;
};

void FirstSynchronisation(benchmark::State& state) {
  auto const instances = static_cast<unsigned>(state.range(0));
  double const ports = instances * portsPerInstance;
  // The names are made before the heap is first read, so this vector isn't charged to the ports.
  std::vector<Mox::Name> names;
  for (unsigned port = 0; port < portsPerInstance; ++port) {
    names.emplace_back(Mox::format("Ethernet%d", port));
  }
  for (auto _ : state) {
    double const before = heap();
    auto const published = make<Mox::Dir>("published");
    for (unsigned vlan = 1; vlan <= instances; ++vlan) {
      // Each VLAN gets a root of its own, holding one MST instance of the same name.
      Mox::Name const name = Mox::format("Vl%d", vlan);
      auto const instance = make<Stp::StpiConfig>(name);
      published->entityIs(instance);
      auto const msti =
          instance->mstiConfigIs(name, Stp::InstanceId(static_cast<std::uint16_t>(vlan)));
      for (Mox::Name const& port : names) msti->mstiPortConfigIs(port);
    }
    int fromReplica[2];
    if (pipe(fromReplica) != 0) std::abort();
    state.SetIterationTime(bench::seconds(
        [&](int socket) {
          Connection connection(published, nullptr);
          bench::flush(connection, socket);
          state.counters["publisherBytesPerPort"] = (heap() - before) / ports;
          // Made after the heap was read, so the marker isn't in the publisher's figure, and after
          // the first flush, so it follows the ports.
          published->entityIs(make<Stp::PortModeConfig>("end"));
          bench::flush(connection, socket);
          published->entityDel("end");
        },
        [&](int socket) {
          // Read before the directory, the watcher and the connection exist, so the replica's
          // figure includes all three.
          double const empty = heap();
          auto const replicas = make<Mox::Dir>("replicas");
          auto const end = Mox::watch<End>(replicas);
          Connection connection(nullptr, replicas);
          while (!end->reached) {
            bench::waitFor(socket, POLLIN);
            if (!connection.pump(socket)) std::abort();
          }
          double const used = (heap() - empty) / ports;
          // One double fits easily in the pipe's buffer, so this write doesn't wait for the read
          // that follows the timed part.
          if (write(fromReplica[1], &used, sizeof used) != sizeof used) std::abort();
        }));
    double used = 0;
    if (read(fromReplica[0], &used, sizeof used) != sizeof used) std::abort();
    state.counters["replicaBytesPerPort"] = used;
    close(fromReplica[0]);
    close(fromReplica[1]);
  }
  state.counters["ports"] = ports;
}
// The arguments are 255, 1023 and 4094 instances. One iteration is enough, as each builds and
// sends a whole switch, and only the time given to SetIterationTime counts.
BENCHMARK(FirstSynchronisation)
    ->Arg(4094 / 16)
    ->Arg(4094 / 4)
    ->Arg(4094)
    ->UseManualTime()
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

}  // namespace
