// Two processes share the configuration of a port. One publishes it and changes it; the other holds
// a replica and prints every change that it hears.

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iostream>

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
  auto const port = Mox::make<Stp::PortConfig>("Et1");
  published->entityIs(port);

  Connection connection(published, nullptr);
  flush(connection, socket);  // the first state; changes made before it would be part of it
  for (std::uint32_t hello : {1, 5, 10}) port->portHelloTimeIs(hello);
  port->guardIs(Stp::PortConfig::IntfGuardState::rootguardEnabled);
  flush(connection, socket);
}

// The other process: reactors hear what happens to the replicas.

struct PortWatch : Stp::PortConfig::Notifiee {
  void onPortHelloTime() override {
    std::cout << name() << " says hello every " << notifier()->portHelloTime() << " s" << std::endl;
  }
  void onGuard() override {
    std::cout << name() << " has its guard at " << notifier()->guard() << std::endl;
  }
};

struct PortsWatch : Mox::Dir::Notifiee {
  void onEntity(Mox::Name name) override {
    std::cout << name << " appears" << std::endl;
    port = Mox::watch<PortWatch>(notifier()->entity(name));
  }
  Mox::Ptr<PortWatch> port;
};

void watch(int socket) {
  auto const replicas = Mox::make<Mox::Dir>("replicas");
  auto const ports = Mox::watch<PortsWatch>(replicas);
  Connection connection(nullptr, replicas);
  while (pump(connection, socket)) {
  }
  std::cout << "the publisher has left; " << replicas->entity("Et1")->name() << " stays as it was"
            << std::endl;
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
