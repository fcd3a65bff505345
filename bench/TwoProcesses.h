#pragma once

// Runs the two ends of a benchmark, each in a fresh process, with a local socket between them.

#include <poll.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <new>

#include "bench/Switch.h"

namespace bench {

/// One stopwatch for both processes, so that neither setting up nor cleaning up is timed.
struct Stopwatch {
  using Clock = std::chrono::steady_clock;

  void start() { started = Clock::now(); }
  void stop() { stopped = Clock::now(); }

  Clock::time_point started, stopped;
  std::atomic<bool> receiverIsReady = false;
};

using End = std::function<void(int socket, Stopwatch&)>;

/// The time on the stopwatch when both ends are done.
inline double seconds(End const& send, End const& receive) {
  void* const shared =
      mmap(nullptr, sizeof(Stopwatch), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  require(shared != MAP_FAILED, "mmap");
  Stopwatch& watch = *new (shared) Stopwatch;
  int sockets[2];
  require(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) == 0, "socketpair");
  for (int side : {0, 1}) {
    int const size = 1 << 20;
    setsockopt(sockets[side], SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
    pid_t const child = fork();
    require(child >= 0, "fork");
    if (child != 0) continue;
    close(sockets[1 - side]);
    (side == 0 ? send : receive)(sockets[side], watch);
    _exit(0);
  }
  for (int socket : sockets) close(socket);
  for (int status = 0; wait(&status) > 0;) require(status == 0, "an end of the benchmark");
  std::chrono::duration<double> const time = watch.stopped - watch.started;
  munmap(shared, sizeof(Stopwatch));
  return time.count();
}

/// Waits until bytes can move, and moves them. False once the peer has left.
inline bool pump(Connection& connection, int socket, int milliseconds = -1) {
  pollfd ready{socket, static_cast<short>(connection.toSend().empty() ? POLLIN : POLLIN | POLLOUT),
               0};
  poll(&ready, 1, milliseconds);
  return connection.pump(socket);
}

template <class Done>
void pumpUntil(Connection& connection, int socket, Done&& done, int milliseconds = -1) {
  while (!done()) require(pump(connection, socket, milliseconds) || done(), "the peer stays");
}

/// Sends the whole directory, and after it a root that tells the receiver so.
inline void sendAll(Connection& connection, int socket, Dir& published) {
  pumpUntil(connection, socket, [&] { return connection.toSend().empty(); });
  rootIs<Stp::PortModeConfig>(published, "end");
}

inline void receiveAll(Connection& connection, int socket, Dir const& replicas) {
  Mox::Name const end = "end";
  pumpUntil(connection, socket, [&] { return bool(replicas.entity(end)); });
}

/// Serves the receiver until it has left.
inline void serve(Connection& connection, int socket) {
  while (pump(connection, socket)) {
  }
}

}  // namespace bench
