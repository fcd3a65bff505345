#pragma once

#include <memory>
#include <vector>

#include "Mox/entity/Dir.h"
#include "Mox/log/Counters.h"
#include "Mox/log/StreamAdapter.h"
#include "Mox/wire/LogIn.h"

namespace Mox::NboAttrLog {

class Log;

/// The log behind a `Connection`. It cuts the received bytes into records, has each applied by its
/// adapter, and lets the adapters that owe something write when there is room.
class MOX_API Demuxer : public PtrInterface {
 public:
  struct Options {
    /// StreamAdapter's flags, for all adapters: readOnly where no change that this end makes to its
    /// replicas is to reach the peer, readOnlyRemote where the peer must not change what this end
    /// announces.
    std::uint32_t flags = 0;
    /// How many bytes may wait to be sent. Beyond that, changes are remembered and sent later.
    std::size_t room = Out::defaultRoom;
    /// How errors name the peer.
    String8 peerName = "peer";
    /// For the adapters of the two directories, which hand it on. It makes the log a message
    /// channel.
    Ptr<StreamAdapter::ChannelEntry> channelEntry = nullptr;
  };

  /// Publishes the entities of one directory and keeps the peer's in the other; either may be null.
  Demuxer(Ptr<Dir> const& published, Ptr<Dir> const& replicas, Options options);
  ~Demuxer() override;

  Ptr<Out> const& out() const { return out_; }
  String8 const& peerName() const { return options_.peerName; }
  bool isMsgChannel() const { return options_.channelEntry != nullptr; }
  Counters const& counters() const { return counters_; }
  void unknownEnumsInc(std::uint32_t count) { counters_.unknownEnums += count; }

  /// Handles the records that are complete. What arrives while one is being applied waits for its
  /// end, and so does what is owed.
  void receivedIs(std::span<unsigned char const> bytes);
  /// Lets the adapters write what they owe, as long as there is room.
  void handleFlowOut();
  /// So many bytes have left, which makes room.
  void sentIs(std::size_t size);

  bool isSynchronized() const;
  bool isClosed() const { return out_->demuxer() == nullptr; }
  /// Takes every adapter off the log. Nothing more is written or applied. If the log itself ends
  /// the connection, it traces why.
  void close(char const* why = nullptr);

  /// The adapter of an entity on this log, or null.
  StreamAdapter* adapter(Entity const& entity) const;
  StreamAdapter* adapter(EntityId id) const;

  /// For the adapters.
  Log& inside() const;

 private:
  class Parts;

  void handleInput();
  /// Prepares for the next records, and returns for how many at most.
  std::size_t lookAhead(std::span<unsigned char const> records) const;

  Options const options_;
  Ptr<Out> const out_;
  Counters counters_;
  std::unique_ptr<Parts> const parts_;

  std::vector<unsigned char> input_;
  std::vector<unsigned char> later_;  // arrived while a record was being applied
  bool greeted_ = false;
  bool handling_ = false;
};

}  // namespace Mox::NboAttrLog
