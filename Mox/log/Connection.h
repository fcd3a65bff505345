#pragma once

#include "Mox/log/Demuxer.h"

namespace Mox::NboAttrLog {

/// One end of an attribute log between two processes.
///
/// It publishes the entities of one directory and keeps replicas of what the peer publishes in
/// another. The caller moves the bytes, on its own thread: what `toSend` shows goes to the peer,
/// what comes from there goes to `receivedIs`. When a connection ends, at whatever byte, the next
/// one brings the replicas to the publisher's state again.
///
/// The directory of replicas is the connection's own: what the peer does not publish goes from it.
/// One connection at a time keeps it. An entity that a collection holds is published with its
/// owner, so it needs no place in the published directory itself. A directory inside the published
/// one stays unpublished, with all that it holds; that is traced.
///
/// Nothing goes back to where it came from: what stands in the directory of replicas, or below an
/// entry of it, is not published on the same connection before it has left.
class MOX_API Connection {
 public:
  using Options = Demuxer::Options;

  Connection(Ptr<Dir> const& published, Ptr<Dir> const& replicas, Options options);
  Connection(Ptr<Dir> const& published, Ptr<Dir> const& replicas)
      : Connection(published, replicas, Options()) {}
  Connection(Connection const&) = delete;
  Connection& operator=(Connection const&) = delete;
  ~Connection();

  /// The bytes that are ready now.
  std::span<unsigned char const> toSend();
  /// So many of them are on their way. What has waited for room comes before new changes.
  void sentIs(std::size_t size) { log_->sentIs(size); }
  void receivedIs(std::span<unsigned char const> bytes) { log_->receivedIs(bytes); }
  /// Whether a change is written now; otherwise it is remembered and written when there is room.
  bool hasRoom() const { return log_->out()->hasSufficientBuffer(); }
  /// Whether all that the peer publishes has arrived. Until then a replica that is missing may
  /// still come, and one that is here may lack a part. It stays false if the peer's connection has
  /// no directory to publish.
  bool isSynchronized() const { return log_->isSynchronized(); }
  /// It has ended: the peer's bytes make no sense, it has asked too much of this end, or `pump` has
  /// found that it has left.
  bool isClosed() const { return log_->isClosed(); }

  /// Sends and receives once on a stream socket, without waiting. Call it whenever the socket is
  /// readable, or writable while `toSend` shows something; one call may leave bytes unread. False
  /// once the connection has ended.
  bool pump(int socket);

  Counters const& counters() const { return log_->counters(); }
  /// The log, for the operations of entities that attach and find adapters.
  Ptr<Out> const& out() const { return log_->out(); }
  Demuxer& streamDemuxer() const { return *log_; }

 private:
  Ptr<Demuxer> const log_;
};

}  // namespace Mox::NboAttrLog
