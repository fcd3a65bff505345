// Changes one entity so many times, with both ends in this process and a reactor on the replica.
// bench/instructions runs it to count what one change costs.
//
// usage: one_change <changes>

#include "bench/Switch.h"

int main(int argc, char** argv) {
  using namespace bench;
  require(argc == 2, "usage: one_change <changes>");
  auto const changes = static_cast<std::uint32_t>(std::atol(argv[1]));

  auto const published = make<Dir>("published");
  auto const replicas = make<Dir>("replicas");
  auto const port = rootIs<Stp::PortConfig>(*published, "Et1");
  Connection publisher(published, nullptr);
  Connection follower(nullptr, replicas);
  settle(publisher, follower);
  auto const counter = Mox::watch<PortCounter>(replicas->entity("Et1"));

  for (std::uint32_t i = 1; i <= changes; ++i) {
    if (!publisher.hasRoom()) settle(publisher, follower);
    port->rateLimitMaxCountIs(i);
  }
  settle(publisher, follower);
  require(counter->heard == changes, "each change is heard once");
}
