#pragma once

#include "Mox/log/internal/Debts.h"
#include "Mox/log/internal/FlowIn.h"
#include "Mox/log/internal/Recurring.h"

namespace Mox::NboAttrLog {

/// What a binding needs of its log.
class Log {
 public:
  virtual Demuxer& demuxer() const = 0;
  virtual Ledger& ledger() = 0;
  /// The entity has changed; `key` is that of a collection's member.
  virtual void changed(Binding& binding, AttributeId id, void const* key) = 0;
  /// A caller asks for the present state, by name or with the payload of a record.
  virtual void tell(Binding& binding, AttributeId id, void const* key) = 0;
  virtual void answer(Binding& binding, AttributeId id, std::uint32_t length, In& in) = 0;
  virtual bool isApplying(Binding const& binding) const = 0;
  /// The binding may not write any more, or may again.
  virtual void blocked(Binding& binding) = 0;
  virtual void unblocked() = 0;
  virtual void entityEnds(Binding& binding) = 0;
  /// The entity may have become whole at this end, or may no longer be.
  virtual void wholenessChanged(Binding& binding) = 0;
  /// The first state that begins where all of a root is owed, or null.
  virtual Ptr<FirstState> firstState(Binding const& root) = 0;
  /// The one that waits for a change of an entity behind the listing, or null.
  virtual Ptr<FirstState> lateState(Binding const& holder) = 0;
  /// Takes on a binding that is on no log, in place of the one that its entity has here.
  virtual void attach(Binding& binding) = 0;
  virtual void detach(Binding& binding) = 0;

 protected:
  virtual ~Log() = default;
};

/// The stream adapter of an entity, as its log sees it: the entity's id and flags there, what it
/// owes, and what the peer has begun to send.
///
/// Whatever calls reactors may take a binding off its log. Hold it across such a call, and ask
/// its `tenure` afterwards: it may be on another log by then, or serve another entity.
class Binding final : public StreamAdapter {
 public:
  Binding(Entity& entity, std::uint32_t flags, Ptr<ChannelEntry> channel);
  ~Binding() override;

  /// The first of the entity's bindings that fits, or null.
  template <class Fits>
  static Binding* find(Entity const& entity, Fits&& fits) {
    return static_cast<Binding*>(entity.moxFindAdapter(
        [&](NotifieeConst& one) { return fits(static_cast<Binding&>(one)); }));
  }

  Demuxer* streamDemuxer() const override { return log_ ? &log_->demuxer() : nullptr; }
  EntityId entityId() const override { return id_; }
  Ptr<ChannelEntry> msgChannelEntry() const override { return channel_; }
  std::uint32_t flags() const override;
  void notificationFlagsIs(Mox_BitSet flags) override;
  SyncMode syncMode() const override { return static_cast<SyncMode>(syncMode_); }
  void syncModeIs(SyncMode mode) override { syncMode_ = static_cast<std::uint8_t>(mode); }
  Ptr<FlowOut const> flowOut() const override { return debts_; }
  void doNotification(AttributeId id, void const* key) override;
  void handleAttrDeserialization(AttributeId id, DeserializationOptions, std::uint32_t length,
                                 Ptr<In> const& in) override;
  void doRemountSelf(Ptr<Out> const& log) override;
  void notifierIs(Ptr<PtrInterface const> const& notifier) override;
  void hasNotificationActiveIs(bool active) override;
  void onNotificationException(AttributeId id) override;

  /// Never null while it is on a log.
  Entity* entity() const { return moxNotifier(); }
  TypeTable const& table() const { return *table_; }
  Collection& collection(MoxAttr const& attribute) const {
    return Collection::of(*entity(), attribute);
  }
  EntityCollection& members(MoxAttr const& attribute) const {
    return static_cast<EntityCollection&>(collection(attribute));
  }

  bool isOnLog() const { return log_ != nullptr; }
  bool isOn(Log const& log) const { return log_ == &log; }
  /// A test of whether it still has the id that it has now, on the same log.
  auto tenure() const {
    return [this, log = log_, id = id_] { return log_ == log && id_ == id; };
  }
  /// Joins or leaves a log, without an id.
  void logIs(Log* log);
  /// Starts afresh under an id, or under none: nothing is owed, and the peer knows nothing of it.
  void idIs(EntityId id);
  /// Lets go of the entity, which may end.
  void release() { NotifieeConst::notifierIs(nullptr); }
  /// The same when its log has ended. If a caller keeps it, it is as after
  /// `doRemountSelf(nullptr)`.
  void logHasEnded();

  bool isDirectory() const { return id_ == directoryId; }
  /// Whether it is a directory, or has been an entry of one since it got its id. The peer is to
  /// hear when such a one is whole.
  bool isRoot() const { return isDirectory() || isEntry_; }
  void wholenessChanged() {
    if (log_) log_->wholenessChanged(*this);
  }
  /// Whether this end announces the entity, and so settles what both ends write.
  bool isAnnouncer() const { return isDirectory() ? !has(outputMuted) : !id_ || isOwn(id_); }
  bool has(std::uint32_t anyOf) const { return (flags_ & anyOf) != 0; }
  bool mayWrite() const { return id_ && !has(unconfirmed | outputHold | outputMuted); }
  /// What the bindings of its members take over. A hold is not among it: nobody would lift theirs.
  std::uint32_t memberFlags() const { return flags_ & inheritedFlagsMask() & ~outputHold; }
  void mute() { flags_ |= outputMuted; }
  void isUnconfirmedIs(bool isUnconfirmed);
  void channelModeIs(ChannelEntry::Mode mode) const {
    if (channel_) channel_->modeIs(mode);
  }

  /// A binding holds its entity for the caller that has attached it, unless it is weak or the
  /// entity has an owner, and for a peer that may still name it. Letting go may end the entity.
  void holdsForCallerIs(bool holds);
  bool holdsForCaller() const { return holdsForCaller_ && (!has(weak) || isDirectory()); }
  void holdsForPeerIs(bool holds);
  bool holdsForPeer() const { return holdsForPeer_; }

  /// Null while nothing is owed.
  Debts* debts() const { return debts_.get(); }
  Debts& ensureDebts();
  CollectionDebt* debt(MoxAttr const& attribute) const {
    return debts_ ? debts_->collection(attribute) : nullptr;
  }
  /// Makes a key owed, or for null an attribute that is no collection.
  void owe(MoxAttr const& attribute, void const* key);
  /// Makes the whole present state owed: as part of that first state, or of the root's own.
  void oweAll(Ptr<FirstState> const& firstState = nullptr);
  /// Owes a key for a record of `bytes` bytes that was not applied: its state or, with a `lostId`,
  /// the request to repeat the record.
  void oweAnswer(MoxAttr const& attribute, void const* key, std::size_t bytes, EntityId lostId = 0);
  /// Nothing is owed for the attribute or key any more.
  void paid(MoxAttr const& attribute, void const* key);
  /// The peer's write of the attribute or key is about to be applied.
  void overwritten(MoxAttr const& attribute, void const* key) {
    // The announcer's removal of a member stays owed. That member's announcement may still be on
    // its way, and would then undo the write at the peer.
    if (debts_ && !(attribute.kind == MoxAttr::Kind::owned && isAnnouncer())) paid(attribute, key);
    if (flowIn_) confirm(attribute, key);
  }
  /// The peer's write of the attribute or key is passed over, since a later one is owed or on its
  /// way.
  void passedOver(MoxAttr const& attribute, void const* key);
  /// Whether its state is going to be written.
  bool willWrite(MoxAttr const& attribute, void const* key) const;
  /// Drops the debts that are paid, and asks for a turn if the others need one.
  void review();
  /// Traces what was not written, and why.
  void traceUnwritten(AttributeId id, String8 const& why) const;

  /// Null while the peer has begun nothing.
  FlowIn* flowIn() const { return flowIn_.get(); }
  FlowIn& ensureFlowIn();
  void flowInDelIfEmpty();
  /// No closing marker is to sweep the key.
  void confirm(MoxAttr const& attribute, void const* key) const;

  /// The owner under which the entity was announced last, or 0. An entry of the directory may be a
  /// member of another owner as well, and stays a root.
  EntityId ownerId() const { return ownerId_; }
  void ownerIs(Binding const& owner) {
    ownerId_ = owner.id_;
    isEntry_ |= owner.isDirectory();
  }
  /// The place on the log of this end's first record that did so; 0 if the peer wrote it. A removal
  /// by a peer that had not read so far was meant for an earlier member, and must not hit this one.
  std::uint64_t listedAt = 0;
  bool isListedUnder(Binding const& owner) const { return ownerId_ == owner.id_ && !isPutBack; }

  /// A caller has attached it. It stays on the log when its id ends, to be announced again.
  bool isAttached : 1 = false;
  /// Its owner owes its announcement only since it was attached. If it is detached before that is
  /// written, the debt goes too, or the owner would announce what the caller has taken off.
  bool isAskedFor : 1 = false;
  /// This end has made it on this connection, below an owner that the peer announces. Should the
  /// peer then announce an equal member that it had made before it took this one, the two are one:
  /// the entity takes the peer's id, loses the mark, and owes what has been set in it here.
  bool isMade : 1 = false;
  /// It has left the owner under which it was announced and come back, and has not been announced
  /// since. The peer's removal of it may still be on its way: that one was meant for the member
  /// before it left, and without the mark it would take the new one from this end alone.
  bool isPutBack : 1 = false;
  /// The peer did not take its announcement, or this end could not write one, and another try would
  /// end the same way. Without the mark, the next reference to the entity would announce it by
  /// itself, again and again.
  bool isRefused : 1 = false;
  /// The peer keeps its copy until this entity ends. While both ends kept theirs for each other,
  /// neither would end. So this end lets go, and keeps what it owes only until that is written.
  bool peerHolds : 1 = false;
  /// The peer is still to hear that this end has taken over the keeping. If the entity comes back
  /// to its collection before that is written, it is not said, and the peer keeps on.
  bool owesKept : 1 = false;
  /// This end has told the peer that the root, or the directory, is whole. The mark outlasts the
  /// entry: a root that is taken out and put back is still in step.
  bool isCalledWhole : 1 = false;

 private:
  void changed(AttributeId id, void const* key) override {
    if (Log* const log = recurringLog_(log_)) log->changed(*this, id, key);
  }
  void notifierEnds() override { log_ ? log_->entityEnds(*this) : release(); }
  void updateHold() { isWeakReferenceIs(!holdsForCaller() && !holdsForPeer_); }
  void dropDebts();

  // Threads that shared it would take it from each other at every change. With this model, reading
  // it costs no call.
  static inline constinit thread_local Recurring<Log> recurringLog_
      [[gnu::tls_model("initial-exec")]];

  bool isEntry_ : 1 = false;
  bool holdsForCaller_ : 1 = false;
  bool holdsForPeer_ : 1 = false;
  std::uint8_t syncMode_ = 0;
  std::uint32_t flags_;
  EntityId id_ = 0;
  EntityId ownerId_ = 0;
  Log* log_ = nullptr;
  TypeTable const* table_;
  Ptr<Debts> debts_;
  std::unique_ptr<FlowIn> flowIn_;
  Ptr<ChannelEntry> const channel_;
};

/// Visits the attributes that a log carries, lowest number first, until one visit returns true.
template <class Visit>
bool anySent(TypeTable const& table, Visit&& visit) {
  if (table.base && anySent(*table.base, visit)) return true;
  for (MoxAttr const& attribute : table.attributes) {
    if (attribute.isSent() && visit(attribute)) return true;
  }
  return false;
}

/// Visits the members of all the collections that an entity owns.
template <class Visit>
void forMembers(Entity& owner, Visit&& visit) {
  owner.fwkType()->table().forEach([&](MoxAttr const& attribute) {
    if (attribute.kind != MoxAttr::Kind::owned) return;
    auto const& members = static_cast<EntityCollection&>(Collection::of(owner, attribute));
    for (MapIterator at(members); at; at.advance()) visit(*members.entityOf(*at.member()));
  });
}

}  // namespace Mox::NboAttrLog
