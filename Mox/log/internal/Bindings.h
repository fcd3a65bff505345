#pragma once

#include <unordered_map>

#include "Mox/entity/Dir.h"
#include "Mox/log/internal/IdMap.h"

namespace Mox::NboAttrLog {

/// A key of an owned collection on a log.
struct Place {
  explicit operator bool() const { return owner != nullptr; }

  Binding* owner = nullptr;
  MoxAttr const* attribute = nullptr;
  void const* key = nullptr;
};

/// The bindings of one log, by id and by entity.
class Bindings {
 public:
  /// The flags and the channel entry are those of the connection.
  Bindings(Log& log, std::uint32_t flags, Ptr<Binding::ChannelEntry> const& channel)
      : log_(log), flags_(flags), channel_(channel) {}
  /// Binds the two directories; either may be null.
  void open(Dir* published, Dir* replicas);

  /// The bindings that announce the entities of one directory, and apply the peer's announcements
  /// to the other one; null without the directory.
  Binding* publisher() const { return publisher_.get(); }
  Binding* replicator() const { return replicator_.get(); }
  /// The directory of replicas, or null.
  Dir* replicas() const { return replicator_ ? static_cast<Dir*>(replicator_->entity()) : nullptr; }

  /// Null for an unknown id, and for that of the directories.
  Binding* binding(EntityId id) const { return byId_[isOwn(id)].find(id); }
  bool has(Binding const& binding) const { return binding.isOn(log_); }
  /// With an id or, if it is still to be announced, without one.
  Binding* binding(Entity const& entity) const {
    return Binding::find(entity, [this](Binding const& one) { return one.isOn(log_); });
  }
  /// Null unless the entity has an id.
  Binding* named(Entity const& entity) const {
    Binding* const found = binding(entity);
    return found && found->entityId() ? found : nullptr;
  }
  /// Whether there are more bindings than the processor's cache is likely to hold.
  bool isLarge() const { return size() > 2048; }
  /// The most entities that have had ids at once.
  std::size_t largestSize() const { return largestSize_; }
  /// Asks memory for what records about these ids are going to touch.
  void prefetch(std::span<EntityId const> ids) const;

  /// The bindings that the entity's members have on this log.
  std::vector<Ptr<Binding>> members(Entity& owner) const;
  /// Where an owner on this log holds the entity, if one does.
  Place placeOf(Entity& entity) const;
  /// The same in the published directory.
  Place entryOf(Entity& entity) const;
  /// Whether it is in the published directory, or below something that is.
  bool isPublished(Entity& entity) const { return isBelow(publisher(), entity); }
  /// The same of the directory of replicas, or of an owner that the peer announces.
  bool isReplica(Entity& entity) const;

  /// If the published directory has the entity, that is written anew.
  void oweEntry(Entity& entity) const;
  /// A key of that owner has changed. If a replica has left its directory, what the published one
  /// has under its name may go to the peer now.
  void replicaMoved(Binding const& owner, void const* key) const;
  /// An entity has left its owner, or come to one. What is published of it, or of all that it owns,
  /// may go to the peer now.
  void partMoved(Entity& part) const;
  /// Marks the owners of an entry that is a member as well: what becomes of them is to reach it.
  static void markOwners(Entity const& entry);

  /// The flags for an entity that this end announces below or for `holder`.
  std::uint32_t ownFlags(Binding const& holder) const;
  /// Gives a member the flags of its owner anew, which a caller may have changed. A hold of its
  /// own is left as it is.
  void renewFlags(Binding& member, Binding const& owner) const;
  /// The flags for one that the peer announces by itself.
  std::uint32_t replicaFlags() const { return flags_ & ~Binding::readOnlyRemote; }
  Ptr<Binding::ChannelEntry> const& channel() const { return channel_; }
  bool takesChanges() const { return replicator_ || !(flags_ & Binding::readOnlyRemote); }

  /// For the next entity that this end announces. `bind` gives it; a record that could not be
  /// written has used none.
  EntityId nextId() const { return ownId(lastSerial_ + 1); }
  /// The peer has announced an entity under that id, with its last record of so many.
  void peerGave(EntityId id, std::uint64_t records);
  /// Whether an end has given that id on this log. Ids are counted up, so the highest tells.
  bool wasGiven(EntityId id) const {
    return !isReserved(id) && (id & assignedBit) &&
           id <= (isOwn(id) ? ownId(lastSerial_) : lastPeerId_);
  }

  /// Takes on a binding without an id.
  void add(Binding& binding);
  /// Notes that this end has made a member of the peer's owner.
  void addMade(Binding const& owner, Entity& member);
  /// Gives an id to an entity that has none. It gets a binding unless one is waiting.
  Binding& bind(Entity& entity, EntityId id, std::uint32_t flags,
                Ptr<Binding::ChannelEntry> channel);
  /// Takes its id away; it stays on the log.
  void unname(Binding& binding);
  /// Takes it off the log, with its entity. The caller holds it.
  void remove(Binding& binding);

  /// All but those of the directories.
  template <class Visit>
  void forEach(Visit&& visit) const {
    for (IdMap const& ids : byId_) ids.forEach(visit);
    for (auto const& [address, binding] : unnamed_) visit(*binding);
  }
  /// Those whose ids this end has given. Where it keeps replicas they are few.
  template <class Visit>
  void forEachAnnounced(Visit&& visit) const {
    byId_[true].forEach(visit);
  }
  /// Takes all of them off the log, and returns them.
  std::vector<Ptr<Binding>> close();

 private:
  static bool isBelow(Binding* directory, Entity& entity);
  std::size_t size() const { return byId_[0].size() + byId_[1].size(); }
  void erase(Binding& binding);

  Log& log_;
  std::uint32_t const flags_;
  Ptr<Binding::ChannelEntry> const channel_;
  Ptr<Binding> publisher_;
  Ptr<Binding> replicator_;
  IdMap byId_[2];  // the peer's ids, and this end's
  std::unordered_map<Binding const*, Ptr<Binding>> unnamed_;
  std::size_t largestSize_ = 0;
  std::uint64_t lastSerial_ = 0;
  EntityId lastPeerId_ = 0;
};

}  // namespace Mox::NboAttrLog
