// Two processes share the configuration of a bridge. One publishes it and changes it; the other
// holds a replica and prints the changes that it hears.

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>
#include <map>

#include "Mox/log/Connection.h"
#include "Stp/StpConfig.h"

using Mox::NboAttrLog::Connection;

// The library has no thread of its own: each process moves the bytes of its end of the connection.
bool pump(Connection& connection, int socket) {
  bool const sends = !connection.toSend().empty();
  pollfd ready{socket, static_cast<short>(POLLIN | (sends ? POLLOUT : 0)), 0};
  poll(&ready, 1, -1);
  return connection.pump(socket);
}

void flush(Connection& connection, int socket) {
  while (!connection.toSend().empty() && pump(connection, socket)) {
  }
}

// The publisher: it changes its entities with ordinary setters.

void publish(int socket) {
  auto const published = Mox::make<Mox::Dir>("agent");
  auto const config = Stp::configFactory("bridge");
  config->bridgeNameIs("core");
  auto const port = config->portConfigIs("Et1");
  published->entityIs(config);

  Connection connection(published, nullptr);
  flush(connection, socket);  // all of it; what changes before that would be part of it
  for (std::uint32_t hello : {5, 10}) port->portHelloTimeIs(hello);
  port->guardIs(Stp::PortConfig::IntfGuardState::rootguardEnabled);
  config->maxAgeIs(30);
  flush(connection, socket);
}

// The other process: it acts on a bridge once all of it has arrived, and hears of changes from then
// on.

struct PortWatch : Stp::PortConfig::Notifiee {
  void onPortHelloTime() override {
    std::cout << name() << " says hello every " << notifier()->portHelloTime() << " s" << std::endl;
  }
  void onGuard() override {
    std::cout << name() << " has its guard at " << notifier()->guard() << std::endl;
  }
};

struct BridgeWatch : Stp::Config::Notifiee {
  void onMaxAge() override {
    std::cout << name() << " has a maximum age of " << notifier()->maxAge() << " s" << std::endl;
  }
  void onPortConfig(Mox::Name key) override {
    ports.erase(key);
    auto const port = notifier()->portConfig(key);  // null when it goes
    if (port) ports[key] = Mox::watch<PortWatch>(port);
  }
  std::map<Mox::Name, Mox::Ptr<PortWatch>> ports;
};

struct RootsWatch : Mox::Dir::Notifiee {
  void onEntity(Mox::Name name) override { bridges.erase(name); }  // it comes empty, or goes
  void onSynchronized(Mox::Name name) override {
    Mox::Ptr<Stp::Config> const config(notifier()->entity(name));
    if (!config || !notifier()->entry(name)->isSynchronized()) return;  // no bridge, or cut off
    std::cout << name << " is here, all of it: it is called " << config->bridgeName() << std::endl;
    auto const bridge = bridges[name] = Mox::watch<BridgeWatch>(config);
    for (Ports::IteratorConst at(config->portConfig()); at; at.advance()) {
      std::cout << at->name() << " says hello every " << at->portHelloTime() << " s" << std::endl;
      bridge->onPortConfig(at->name());
    }
  }
  using Ports = Mox::HashMap<Stp::PortConfig, Mox::Name, Stp::PortConfig>;
  std::map<Mox::Name, Mox::Ptr<BridgeWatch>> bridges;
};

void watch(int socket) {
  auto const replicas = Mox::make<Mox::Dir>("replicas");
  auto const roots = Mox::watch<RootsWatch>(replicas);
  Connection connection(nullptr, replicas);
  while (pump(connection, socket)) {
  }
  std::cout << "the publisher has left; " << replicas->entity("bridge")->name()
            << " stays as it was" << std::endl;
}

int main() {
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) != 0) return 1;
  pid_t const watcher = fork();
  if (watcher < 0) return 1;
  if (watcher == 0) {
    close(sockets[0]);
    watch(sockets[1]);
    return 0;
  }
  close(sockets[1]);
  publish(sockets[0]);
  // Closing a socket with unread bytes in it would reset the connection under the other process.
  shutdown(sockets[0], SHUT_WR);
  int status = 0;
  return waitpid(watcher, &status, 0) == watcher && status == 0 ? 0 : 1;
}
