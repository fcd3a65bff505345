#pragma once

#include <memory>
#include <vector>

#include "Mox/entity/Dir.h"
#include "Mox/log/Counters.h"
#include "Mox/log/StreamAdapter.h"
#include "Mox/wire/LogIn.h"

namespace Mox::NboAttrLog {

/// One end of an attribute log. It cuts the received bytes into records, has each applied by its
/// adapter, and lets the adapters that owe something write when there is room.
class MOX_API Demuxer : public PtrInterface {
 public:
  /// Publishes the entities of one directory and keeps the peer's in the other; either may be null.
  /// `flags` are those of the adapters, `room` is the output that may wait before changes are held
  /// back.
  Demuxer(Ptr<Dir> const& published, Ptr<Dir> const& replicas, std::uint32_t flags,
          std::size_t room, String8 peerName);
  ~Demuxer() override;

  Ptr<Out> const& out() const { return out_; }
  String8 const& peerName() const { return peerName_; }
  Counters const& counters() const { return counters_; }
  void unknownEnumsInc(std::uint32_t count) { counters_.unknownEnums += count; }

  /// Handles the records that are complete. What arrives while one is being applied waits for its
  /// end.
  void receivedIs(std::span<unsigned char const> bytes);
  /// Lets the adapters write what they owe, as long as there is room.
  void handleFlowOut();

  bool isClosed() const;
  /// Takes every adapter off the log. Nothing more is written or applied.
  void close();

  /// The adapter of an entity on this log, or null.
  StreamAdapter* adapter(Entity const& entity) const { return entity.moxNboAttrLogSa(out_); }
  StreamAdapter* adapter(EntityId id) const;

 private:
  class Parts;

  void handleInput();

  Ptr<Out> const out_;
  Ptr<Dir> const replicas_;  // only held, since its adapter is a weak reactor
  String8 const peerName_;
  Counters counters_;
  std::unique_ptr<Parts> const parts_;

  std::vector<unsigned char> input_;
  std::vector<unsigned char> later_;  // arrived while a record was being applied
  bool greeted_ = false;
  bool handling_ = false;
};

}  // namespace Mox::NboAttrLog
