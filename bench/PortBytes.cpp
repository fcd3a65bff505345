// Asks the allocator what one port entity costs with its stream adapter and its share of all that
// holds it, at the publisher and at the replica.
//
// usage: port_bytes [limit [instances]]    fails if a figure reaches the limit

#include <malloc.h>

#include <algorithm>

#include "bench/Switch.h"

namespace bench {
namespace {

/// A kind of tree with one entity for each port of each instance.
struct Tree {
  char const* name;
  void (*portIs)(Dir&, unsigned instance, unsigned port);
  bool (*hasPort)(Dir const&, unsigned instance, unsigned port);
};

Tree const trees[] = {
    {"MstiPortConfig",
     [](Dir& dir, unsigned instance, unsigned port) { mstiPortIs(dir, instance, port); },
     [](Dir const& dir, unsigned instance, unsigned port) {
       return bool(mstiPort(dir, instance, port));
     }},
    {"StpiPortConfig",
     [](Dir& dir, unsigned instance, unsigned port) {
       rootIs<Stp::StpiConfig>(dir, instanceName(instance))->stpiPortConfigIs(portName(port));
     },
     [](Dir const& dir, unsigned instance, unsigned port) {
       auto const stpi = root<Stp::StpiConfig>(dir, instanceName(instance));
       return stpi && stpi->stpiPortConfig(portName(port));
     }},
    {"MstiPortStatus", portStatusIs, hasPortStatus},
};

// Quick under an emulator, and tables that grow by doubling are as full as in the whole switch.
constexpr unsigned fewInstances = allInstances / 16;

long heap() {
  auto const info = mallinfo2();
  return static_cast<long>(info.uordblks + info.hblkhd);
}

struct Bytes {
  long publisher = 0;
  long replica = 0;
};

Bytes bytesOfOnePort(Tree const& tree, unsigned instances) {
  Bytes all;
  long last = heap();
  // Both ends share this heap, so each is charged with what its own calls have added.
  auto const charge = [&](long& end) {
    long const now = heap();
    end += now - last;
    last = now;
  };
  auto const carry = [&](Connection& from, long& sender, Connection& to, long& receiver) {
    auto const bytes = from.toSend();
    charge(sender);
    if (bytes.empty()) return false;
    to.receivedIs(bytes);
    charge(receiver);
    from.sentIs(bytes.size());
    charge(sender);
    return true;
  };

  auto const published = make<Dir>("published");
  forEachPort(instances,
              [&](unsigned instance, unsigned port) { tree.portIs(*published, instance, port); });
  Connection publisher(published, nullptr);
  charge(all.publisher);
  auto const replicas = make<Dir>("replicas");
  Connection follower(nullptr, replicas);
  charge(all.replica);
  while (carry(follower, all.replica, publisher, all.publisher) ||
         carry(publisher, all.publisher, follower, all.replica)) {
  }
  forEachPort(instances, [&](unsigned instance, unsigned port) {
    require(tree.hasPort(*replicas, instance, port), "every port arrives");
  });
  long const ports = static_cast<long>(instances * portsPerInstance);
  return {all.publisher / ports, all.replica / ports};
}

}  // namespace
}  // namespace bench

int main(int argc, char** argv) {
  using namespace bench;
  unsigned const instances = argc > 2 ? static_cast<unsigned>(std::atoi(argv[2])) : fewInstances;
  require(instances >= 1 && instances <= allInstances, "usage: port_bytes [limit [instances]]");
  long most = 0;
  std::printf("%zu-bit, bytes of one port\n%-26s %10s %8s\n", 8 * sizeof(void*), "", "publisher",
              "replica");
  for (Tree const& tree : trees) {
    auto const [publisher, replica] = bytesOfOnePort(tree, instances);
    require(publisher > 0 && replica > 0, "the allocator answers");
    std::printf("%-26s %10ld %8ld\n", tree.name, publisher, replica);
    most = std::max({most, publisher, replica});
  }
  std::fflush(stdout);
  require(argc < 2 || most < std::atol(argv[1]), "a port stays below the limit");
}
