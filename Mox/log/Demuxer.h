#pragma once

#include <deque>
#include <unordered_map>
#include <unordered_set>

#include "Mox/entity/Dir.h"
#include "Mox/log/StreamAdapter.h"

namespace Mox::NboAttrLog {

/// What a connection has seen, for its owner to look at.
struct Counters {
  std::uint64_t received = 0;      // records
  std::uint64_t refused = 0;       // records that changed nothing
  std::uint64_t unknownEnums = 0;  // numbers without a name, stored as received
};

/// One end of an attribute log. It has the stream adapters by entity id, hands each received record
/// to its adapter, and lets the adapters that owe something write when there is room.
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

  bool isClosed() const { return closed_; }
  void close();

  StreamAdapter* adapter(Entity const& entity) const { return entity.moxNboAttrLogSa(out_); }
  StreamAdapter* adapter(EntityId id) const;

 private:
  friend class StreamAdapter;
  class Waiter;

  // Bit 0 of an entity id: assigned; bit 1: by this end.
  static constexpr EntityId ownBit = 2;
  static bool isOwn(EntityId id) { return (id & ownBit) != 0; }
  /// An id as the peer wrote it, seen from this end.
  static EntityId received(EntityId id) { return id < 4 ? id : id ^ ownBit; }
  EntityId newId() { return (++lastId_ << 2) | ownBit | 1; }

  StreamAdapter& adapterIs(Entity& entity, EntityId id, std::uint32_t flags);
  void adapterDel(StreamAdapter& adapter);
  static void detach(StreamAdapter& adapter);
  /// Gives up the id of an entity, and those that this end gave to its members, and tells the peer.
  void forget(StreamAdapter& adapter);
  /// Tells the peer that there is no entity here for an id that it has announced.
  void refuse(EntityId id);
  /// Clears the mark that keeps a replica for ever: it came from the peer, which has no more of it.
  static void letGo(Entity& replica);

  void beforeRecord(StreamAdapter const& adapter);
  void flowOutIs(StreamAdapter& adapter);
  /// The id under which the peer knows the target of a reference. 0: not yet; the adapter is woken.
  EntityId idFor(Entity& target, StreamAdapter& adapter);
  /// Whether a collection on this log will announce the entity.
  bool isExpected(Entity const& entity) const;
  void writeAnnouncement(StreamAdapter& adapter, std::uint32_t word);
  /// Lets the adapters go on that wait for the target of a reference.
  void wake(Entity const& target);
  void oweMissed();
  void entityGone(StreamAdapter& adapter);
  void writeGone();

  void handleInput();
  void handleRecord(std::span<unsigned char const> record);
  void handleAnnouncement(MsgHeader const& header, In& in);
  void handleGone(EntityId id);
  void handleRefused(EntityId id);

  Ptr<Out> const out_;
  Ptr<Dir> const replicas_;  // only held, since its adapter is a weak reactor
  String8 const peerName_;
  std::uint32_t const flags_;
  Ptr<StreamAdapter> publisher_;   // announces the entities of the published directory
  Ptr<StreamAdapter> replicator_;  // applies the peer's announcements to the other one

  std::unordered_map<EntityId, Ptr<StreamAdapter>> adapters_;
  EntityId lastId_ = 0;
  std::deque<Ptr<StreamAdapter>> flowing_;                  // adapters that may write what they owe
  std::unordered_map<Entity const*, Ptr<Waiter>> waiters_;  // by the target they wait for
  /// What the peer has not been told yet: that an entity has ended here, or has never been here.
  struct Gone {
    EntityId entity;
    bool isRefused;
  };
  std::vector<Gone> gone_;
  std::unordered_set<Entity const*> missed_;  // entities here that the peer has lost

  std::vector<unsigned char> input_;
  std::vector<unsigned char> later_;  // arrived while a record was being applied
  bool greeted_ = false;
  bool handling_ = false;
  bool closed_ = false;
  StreamAdapter::Applying* applying_ = nullptr;

  // Each end counts the records it has read, so that the other one can tell whose change came
  // first.
  std::uint32_t received_ = 0;
  std::uint32_t receivedTold_ = 0;
  std::uint32_t peerReceived_ = 0;

  Counters counters_;
};

}  // namespace Mox::NboAttrLog
