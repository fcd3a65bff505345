// The attribute log between two processes: how many changes a second reach the reactors of
// replicas, and how long the first synchronisation takes.
//
// usage: log_bench [part of a name [runs]]

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "bench/TwoProcesses.h"

namespace bench {
namespace {

constexpr std::size_t muchRoom = 256 * 1024;
constexpr std::size_t littleRoom = 1024;
constexpr std::size_t socketPiece = 64 * 1024;  // what `Connection::pump` reads at once
constexpr std::uint32_t changesOfOne = 20'000'000;
// Eight changes for each port, as the index in `fullSwitch` goes round all ports eight times.
constexpr std::uint32_t changesOfAll = 8 * allPorts;

Connection::Options withRoom(std::size_t room) {
  Connection::Options options;
  options.room = room;
  return options;
}

/// What the socket alone can do: records of 40 bytes that nobody writes or reads.
double bareRecords() {
  // Both sides run the same loop with the same total, so the reader knows when to stop without a
  // mark at the end.
  auto const move = [](int socket, auto transfer) {
    std::vector<char> buffer(muchRoom);
    for (std::size_t left = changesOfOne * std::size_t{40}; left != 0;) {
      // A call may move fewer bytes than asked for, so only its result is subtracted. The minimum
      // keeps the last call from going beyond the total.
      ssize_t const size = transfer(socket, buffer.data(), std::min(buffer.size(), left));
      // Zero means that the peer has closed its end, and a negative result is an error. Either
      // would keep the loop from ending properly.
      require(size > 0, "the peer stays");
      left -= static_cast<std::size_t>(size);
    }
  };
  return seconds(
      [&](int socket, Stopwatch& watch) {
        // The sender starts the watch and the receiver stops it, so the time covers the whole way
        // between the processes.
        watch.start();
        move(socket, write);
      },
      [&](int socket, Stopwatch& watch) {
        move(socket, read);
        watch.stop();
      });
}

/// Publishes a directory and, once the receiver watches it, calls `change(1)` to `change(count)`.
/// Each waits for room, so that none is merged with a later one.
template <class Change>
void sendChanges(int socket, Stopwatch& watch, Ptr<Dir> const& published, std::uint32_t count,
                 Change&& change) {
  Connection connection(published, nullptr, withRoom(muchRoom));
  // The first synchronisation is done before the watch starts and does not count.
  sendAll(connection, socket, *published);
  // Without this wait, changes could be sent before the receiver counts them, and it would wait
  // for its full number in vain.
  pumpUntil(
      connection, socket, [&] { return watch.receiverIsReady.load(); }, 1);
  watch.start();
  // Counts from 1, so that the first value set is not zero.
  for (std::uint32_t i = 1; i <= count; ++i) {
    pumpUntil(connection, socket, [&] { return connection.hasRoom(); });
    change(i);
  }
  // The last changes may still be waiting in the buffer when the loop ends, so the connection has
  // to be served further.
  serve(connection, socket);
}

// `heard` is a reference to the count that the reactors raise while the connection is pumped. They
// must be in place before the call, since the sender may start as soon as the flag is set.
void hearChanges(int socket, Stopwatch& watch, Connection& connection, std::uint32_t count,
                 std::uint32_t const& heard) {
  watch.receiverIsReady = true;
  // The comparison also ends the wait when too many changes are heard, which the check below then
  // reports.
  pumpUntil(connection, socket, [&] { return heard >= count; });
  // Stopped before the check, as soon as the count is reached.
  watch.stop();
  require(heard == count, "each change is heard once");
}

double oneEntity() {
  return seconds(
      [](int socket, Stopwatch& watch) {
        auto const published = make<Dir>("published");
        auto const port = rootIs<Stp::PortConfig>(*published, "Et1");
        // The value differs in each call, so no call sets what the port already has.
        sendChanges(socket, watch, published, changesOfOne,
                    [&](std::uint32_t i) { port->rateLimitMaxCountIs(i); });
      },
      [](int socket, Stopwatch& watch) {
        auto const replicas = make<Dir>("replicas");
        Connection connection(nullptr, replicas);
        receiveAll(connection, socket, *replicas);
        // Watched only after all has been received, so the count begins with the changes that are
        // timed.
        auto const counter = Mox::watch<PortCounter>(replicas->entity("Et1"));
        hearChanges(socket, watch, connection, changesOfOne, counter->heard);
      });
}

// All counters raise one shared number through the pointer, which therefore has to outlive them.
struct NonceCounter : Stp::MstiPortConfig::Notifiee {
  explicit NonceCounter(std::uint32_t* count) : heard(count) {}
  void onEnabledNonce() override { ++*heard; }
  std::uint32_t* heard;
};

/// All ports of the switch in random order, in which waiting for memory decides.
std::vector<Ptr<Stp::MstiPortConfig>> shuffledPorts(Dir& published) {
  std::vector<Ptr<Stp::MstiPortConfig>> ports;
  forEachPort(allInstances, [&](unsigned instance, unsigned port) {
    ports.push_back(mstiPortIs(published, instance, port));
  });
  // The fixed seed gives the same order in each run, so that runs can be compared.
  std::shuffle(ports.begin(), ports.end(), std::mt19937(1));
  return ports;
}

// Hands the counters back for the caller to hold while it listens. A missing port ends the run
// here instead of showing up later as a count that is never reached.
std::vector<Ptr<NonceCounter>> watchAllPorts(Dir const& replicas, std::uint32_t& heard) {
  std::vector<Ptr<NonceCounter>> counters;
  forEachPort(allInstances, [&](unsigned instance, unsigned port) {
    auto const replica = mstiPort(replicas, instance, port);
    require(bool(replica), "every port arrives");
    counters.push_back(Mox::watch<NonceCounter>(replica, &heard));
  });
  return counters;
}

double fullSwitch() {
  return seconds(
      [](int socket, Stopwatch& watch) {
        auto const published = make<Dir>("published");
        auto const ports = shuffledPorts(*published);
        // Change 1 goes to the second port in the shuffled list and change `allPorts` to the
        // first. Each port is thus set eight times, to values that lie `allPorts` apart.
        sendChanges(socket, watch, published, changesOfAll,
                    [&](std::uint32_t i) { ports[i % allPorts]->enabledNonceIs(i); });
      },
      [](int socket, Stopwatch& watch) {
        auto const replicas = make<Dir>("replicas");
        Connection connection(nullptr, replicas);
        receiveAll(connection, socket, *replicas);
        // Declared before the counters, so it is destroyed after them.
        std::uint32_t heard = 0;
        auto const counters = watchAllPorts(*replicas, heard);
        hearChanges(socket, watch, connection, changesOfAll, heard);
      });
}

/// The replica's part of that: all changes are written before it reads the first one.
double replicaAlone() {
  // The sending process has nothing to do; publisher and follower both live in the receiving one,
  // and the socket is not used.
  return seconds([](int, Stopwatch&) {},
                 [](int, Stopwatch& watch) {
                   auto const published = make<Dir>("published");
                   auto const ports = shuffledPorts(*published);
                   // With this room the buffer never counts as full, so all changes can be written
                   // without sending any between them.
                   Connection publisher(published, nullptr, withRoom(SIZE_MAX));
                   auto const replicas = make<Dir>("replicas");
                   Connection follower(nullptr, replicas);
                   // Brings the follower up to date before the counters are set, which leaves only
                   // the later changes to be heard.
                   settle(publisher, follower);
                   std::uint32_t heard = 0;
                   auto const counters = watchAllPorts(*replicas, heard);
                   // Writing is finished before the watch starts, so only the reading is timed.
                   for (std::uint32_t i = 1; i <= changesOfAll; ++i) {
                     ports[i % allPorts]->enabledNonceIs(i);
                   }

                   watch.start();
                   for (auto rest = publisher.toSend(); !rest.empty();) {
                     // Pieces have the size that a connection reads from a socket, so the follower
                     // sees similar portions: 150 KiB would arrive as 64, 64 and 22.
                     auto const piece = rest.first(std::min(rest.size(), socketPiece));
                     follower.receivedIs(piece);
                     // Only the local view moves on. The publisher is not told that anything was
                     // sent, so its bytes stay in place until the loop ends.
                     rest = rest.subspan(piece.size());
                   }
                   watch.stop();
                   require(heard == changesOfAll, "each change is heard once");
                 });
}

/// The time until a replica has all that `build` has made, which `check` then looks at.
template <class Build, class Check>
double firstSynchronisation(std::size_t room, Build const& build, Check const& check) {
  return seconds(
      [&](int socket, Stopwatch& watch) {
        auto const published = make<Dir>("published");
        // The entities are built before the watch starts, but setting up the connection is part of
        // the time.
        build(*published);
        watch.start();
        Connection connection(published, nullptr, withRoom(room));
        sendAll(connection, socket, *published);
        serve(connection, socket);
      },
      [&](int socket, Stopwatch& watch) {
        auto const replicas = make<Dir>("replicas");
        Connection connection(nullptr, replicas);
        receiveAll(connection, socket, *replicas);
        // Stopped before `check`, which looks at every entity and would otherwise add to the time.
        watch.stop();
        check(*replicas);
      });
}

/// With `references`, each of the bridge's 64 ports refers to its entity in every instance. The
/// entities are the same without.
double firstConfiguration(unsigned instances, bool references, std::size_t room) {
  return firstSynchronisation(
      room,
      [=](Dir& published) {
        auto const bridge = rootIs<Stp::StpiConfig>(published, "bridge");
        forEachPort(instances, [&](unsigned instance, unsigned port) {
          auto const target = mstiPortIs(published, instance, port);
          auto const holder = bridge->stpiPortConfigIs(portName(port));
          // The id of the instance is the key, so one holder has a reference for each instance.
          if (references) holder->mstiPortConfigIs(instanceId(instance), target);
        });
      },
      [=](Dir const& replicas) {
        auto const bridge = root<Stp::StpiConfig>(replicas, "bridge");
        forEachPort(instances, [&](unsigned instance, unsigned port) {
          auto const target = mstiPort(replicas, instance, port);
          auto const holder = bridge->stpiPortConfig(portName(port));
          require(target && holder, "every port arrives");
          // Compares pointers: the reference must lead to the very replica found by name, not to
          // an equal one.
          require(!references || holder->mstiPortConfig(instanceId(instance)) == target,
                  "every reference arrives");
        });
      });
}

double firstStatus(unsigned instances, std::size_t room) {
  return firstSynchronisation(
      room,
      [=](Dir& published) {
        forEachPort(instances, [&](unsigned instance, unsigned port) {
          portStatusIs(published, instance, port);
        });
      },
      [=](Dir const& replicas) {
        forEachPort(instances, [&](unsigned instance, unsigned port) {
          // Runs after the watch has stopped, so the many lookups cost no measured time.
          require(hasPortStatus(replicas, instance, port), "every port and root port arrives");
        });
      });
}

struct Benchmark {
  char const* name;
  // The rate in the last column of the table is worked out from this.
  std::uint32_t items;  // records, changes or ports
  // One call is one full measurement and returns its seconds.
  std::function<double()> run;
  // One entry for each run, in the order of the runs until `main` sorts them.
  std::vector<double> times = {};
};

Benchmark sync(char const* name, unsigned instances, bool references, std::size_t room) {
  // The lambda captures copies, since it is called long after this function has returned.
  return {name, instances * portsPerInstance,
          [=] { return firstConfiguration(instances, references, room); }};
}

Benchmark status(char const* name, unsigned instances, std::size_t room) {
  return {name, instances * portsPerInstance, [=] { return firstStatus(instances, room); }};
}

}  // namespace
}  // namespace bench

// Picks the benchmarks by name, runs them all in turn as often as asked, and prints a table with
// one row for each.
int main(int argc, char** argv) {
  using namespace bench;
  char const* const wanted = argc > 1 ? argv[1] : "";
  // Text that is no number gives 0, which the check below answers with the usage.
  int const runs = argc > 2 ? std::atoi(argv[2]) : 5;
  std::vector<Benchmark> benchmarks = {
      {"changes/bare-records", changesOfOne, bareRecords},
      {"changes/one-entity", changesOfOne, oneEntity},
      {"changes/full-switch", changesOfAll, fullSwitch},
      {"changes/replica-alone", changesOfAll, replicaAlone},
      sync("sync/sixteenth", allInstances / 16, false, muchRoom),
      sync("sync/quarter", allInstances / 4, false, muchRoom),
      sync("sync/much-room/plain", allInstances, false, muchRoom),
      sync("sync/much-room/references", allInstances, true, muchRoom),
      sync("sync/1KiB/plain", allInstances, false, littleRoom),
      sync("sync/1KiB/references", allInstances, true, littleRoom),
      status("status/sixteenth", allInstances / 16, muchRoom),
      status("status/quarter", allInstances / 4, muchRoom),
      status("status/all", allInstances, muchRoom),
      status("status/all/1KiB", allInstances, littleRoom),
  };
  // Any part of a name will do: "1KiB" keeps the two `sync` benchmarks with little room and the
  // last `status` one.
  std::erase_if(benchmarks, [&](Benchmark const& one) { return !std::strstr(one.name, wanted); });
  require(!benchmarks.empty() && runs > 0, "usage: log_bench [part of a name [runs]]");

  // By turns, so that a busy minute of the machine slows all of them alike.
  for (int run = 0; run < runs; ++run) {
    for (Benchmark& benchmark : benchmarks) benchmark.times.push_back(benchmark.run());
  }
  // The first number is the width of a pointer in bits, which tells builds for 32 and 64 bits
  // apart.
  std::printf("%zu-bit, median of %d\n%-26s %10s %8s %8s %8s %10s\n", 8 * sizeof(void*), runs, "",
              "items", "seconds", "least", "most", "million/s");
  // Bound by reference, so the times are sorted in place; the least is then at the front and the
  // most at the back.
  for (auto& [name, items, run, times] : benchmarks) {
    std::sort(times.begin(), times.end());
    // Of five runs this is the third in order. Of four it is also the third, the upper one of the
    // middle two.
    double const median = times[times.size() / 2];
    // 20,000,000 items with a median of 4 seconds give 5.00 million a second.
    std::printf("%-26s %10u %8.3f %8.3f %8.3f %10.2f\n", name, items, median, times.front(),
                times.back(), items / median / 1e6);
  }
}
