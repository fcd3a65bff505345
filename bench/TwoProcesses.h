#pragma once

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <functional>

#include "Mox/log/Connection.h"

namespace bench {

inline void waitFor(int socket, short events) {
  pollfd poll{socket, events, 0};
  ::poll(&poll, 1, -1);
}

/// Sends everything that waits.
inline void flush(Mox::NboAttrLog::Connection& connection, int socket) {
  while (!connection.toSend().empty()) {
    waitFor(socket, POLLOUT);
    if (!connection.pump(socket)) std::abort();
  }
}

/// Runs `receive` in a process of its own and `send` in this one, with a socket between them. The
/// clock stops when the receiver is done.
inline double seconds(std::function<void(int)> const& send,
                      std::function<void(int)> const& receive) {
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) != 0) std::abort();
  for (int socket : sockets) {
    int const size = 1 << 20;
    setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
  }
  pid_t const receiver = fork();
  if (receiver == 0) {
    close(sockets[0]);
    receive(sockets[1]);
    _exit(0);
  }
  close(sockets[1]);
  auto const start = std::chrono::steady_clock::now();
  send(sockets[0]);
  int status = 0;
  waitpid(receiver, &status, 0);
  std::chrono::duration<double> const time = std::chrono::steady_clock::now() - start;
  close(sockets[0]);
  if (status != 0) std::abort();
  return time.count();
}

}  // namespace bench
