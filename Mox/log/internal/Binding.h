#pragma once

#include <unordered_set>

#include "Mox/log/StreamAdapter.h"
#include "Mox/log/internal/FlowOut.h"

namespace Mox::NboAttrLog {

/// A step that may fail or be undone is tried this often.
constexpr int attempts = 3;

/// Visits the attributes that a log carries, lowest number first, until one visit returns true.
template <class Visit>
bool anySent(TypeTable const& table, Visit&& visit) {
  if (table.base && anySent(*table.base, visit)) return true;
  for (MoxAttr const& attribute : table.attributes) {
    if (attribute.isSent() && visit(attribute)) return true;
  }
  return false;
}

/// One entity on one log: its id, its flags, and what it owes.
///
/// Whatever calls reactors may take a binding off its log. Hold it across such a call, and ask
/// `isBound` afterwards.
class Binding final : public StreamAdapter {
 public:
  /// What a binding needs of its log.
  class Log {
   public:
    virtual Demuxer& demuxer() const = 0;
    virtual Ptr<Out> const& out() const = 0;
    /// The entity has changed; `key` is that of a collection's member.
    virtual void changed(Binding& binding, AttributeId id, void const* key) = 0;
    /// The binding is to get a turn to write, if it owes something.
    virtual void flowOutIs(Binding& binding) = 0;
    virtual void entityGone(Binding& binding) = 0;

   protected:
    virtual ~Log() = default;
  };

  Binding(Log& log, Entity& entity, EntityId id, std::uint32_t flags, bool isAnnouncer);

  Demuxer* streamDemuxer() const override { return log_ ? &log_->demuxer() : nullptr; }
  Ptr<Out> nboAttrLogOut() const override { return log_ ? log_->out() : nullptr; }
  EntityId entityId() const override { return id_; }
  std::uint32_t flags() const override { return flags_; }
  void flagsIs(std::uint32_t flags) override;
  FlowOut const* flowOut() const override { return flowOut_.get(); }
  void hasNotificationActiveIs(bool active) override;
  void onNotificationException(AttributeId id) override;

  /// Null once the entity has ended or the binding has left the log.
  Entity* entity() const { return moxNotifier(); }
  TypeTable const& table() const { return *table_; }
  Collection& collection(MoxAttr const& attribute) const {
    return Collection::of(*entity(), attribute);
  }
  /// Whether this end announces the entity, and so settles what both ends write.
  bool isAnnouncer() const { return isAnnouncer_; }
  bool isDirectory() const { return id_ == directoryId; }

  bool isBound() const { return log_ != nullptr; }
  bool isOn(Ptr<Out> const& out) const { return log_ && log_->out() == out; }
  /// Leaves the log and lets go of the entity. Nothing is owed any more.
  void detach();

  /// Sets or clears one flag, and does nothing else.
  void flagIs(Flag flag, bool on) { flags_ = on ? flags_ | flag : flags_ & ~flag; }
  /// What the bindings of its members take over.
  std::uint32_t memberFlags() const { return flags_ & inheritedFlags; }
  /// Ends the doubt about a member: the peer has confirmed it, or it has left its collection, so
  /// that nobody will.
  void confirmed(bool byPeer);

  FlowOut* flowOut() { return flowOut_.get(); }
  /// Makes a key owed, or for null an attribute that is no collection.
  void owe(MoxAttr const& attribute, void const* key);
  /// Makes the whole present state owed.
  void oweAll();
  /// Makes the references to those entities owed.
  void oweReferences(std::unordered_set<Entity const*> const& targets);
  /// The attribute or key has been written after all, or the peer's state of it has won.
  void paid(MoxAttr const& attribute, void const* key);
  void paidAll() { flowOut_ = nullptr; }

  /// The place on the log of the latest record about the entity.
  std::uint32_t lastSent() const { return lastSent_; }
  void lastSentIs(std::uint32_t place) { lastSent_ = place; }

  /// Whether the peer has sent an opening marker for any collection, or for that one, and has
  /// neither closed nor aborted it.
  bool hasTransactions() const { return transactions_ != nullptr; }
  bool hasTransaction(AttributeId id) const;
  void hasTransactionIs(AttributeId id, bool open);

 private:
  void changed(AttributeId id, void const* key) override;
  void notifierGone() override;

  bool const isAnnouncer_;
  Log* log_;
  TypeTable const* const table_;
  EntityId const id_;
  std::unique_ptr<FlowOut> flowOut_;
  std::unique_ptr<std::vector<AttributeId>> transactions_;
  std::uint32_t flags_;
  std::uint32_t lastSent_ = 0;
};

}  // namespace Mox::NboAttrLog
