/*
 * Moves bytes between an attribute log and a stream socket, sending first and then receiving once
 * in each pump.
 */
#include "Mox/log/Connection.h"

#include <sys/socket.h>

#include <cerrno>

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

Connection::Connection(Ptr<Dir> const& published, Ptr<Dir> const& replicas, Options options)
    : log_(make<Demuxer>(published, replicas, std::move(options))) {}

Connection::~Connection() {
  traceErrors("while a connection ends", [this] { log_->close(); });
}

std::span<unsigned char const> Connection::toSend() {
  Ptr<Demuxer> const held(log_);  // a reactor may end the connection
  bool const wasClosed = held->isClosed();
  held->handleFlowOut();
  // If the log closed during this call, `held` may be its last owner, and a span of its buffer
  // would outlive it.
  return held->isClosed() == wasClosed ? held->out()->bytes() : std::span<unsigned char const>();
}

bool Connection::pump(int socket) {
  if (isClosed()) return false;
  Ptr<Demuxer> const held(log_);  // a reactor may end the connection
  bool sends = true;
  if (auto const bytes = toSend(); !bytes.empty()) {
    ssize_t const sent = send(socket, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (sent > 0) sentIs(static_cast<std::size_t>(sent));
    sends = sent >= 0 || errno == EAGAIN || errno == EINTR;
  }
  // A peer that has left may have said something before.
  unsigned char buffer[64 * 1024];
  ssize_t const size = recv(socket, buffer, sizeof buffer, MSG_DONTWAIT);
  bool const isWaiting = size < 0 && sends && (errno == EAGAIN || errno == EINTR);
  if (size > 0) held->receivedIs({buffer, static_cast<std::size_t>(size)});
  // A failed send does not close by itself: if it breaks but 100 bytes arrive, they are handled
  // and the log stays open for what may follow. A size of 0 is the peer's end of stream.
  if (size <= 0 && !isWaiting) held->close();
  return !held->isClosed();
}

}  // namespace Mox::NboAttrLog
