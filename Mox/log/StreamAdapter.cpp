// What entities and type objects offer of the attribute log, beside the adapter's own operations.

#include "Mox/log/StreamAdapter.h"

#include "Mox/log/Demuxer.h"
#include "Mox/log/internal/Binding.h"

namespace Mox {

using NboAttrLog::Binding;
using NboAttrLog::Demuxer;
using NboAttrLog::Out;

// The check relies on synchronizing having the highest number: 2 passes and 3 throws. A mode added
// after it must take its place here.
StreamAdapter::SyncMode StreamAdapter::SyncModeInstance(std::uint32_t number) {
  if (number > static_cast<std::uint32_t>(SyncMode::synchronizing)) throwRangeException("SyncMode");
  return static_cast<SyncMode>(number);
}

Ptr<Out> StreamAdapter::nboAttrLogOut() const {
  Demuxer const* const log = streamDemuxer();
  return log ? log->out() : nullptr;
}

void StreamAdapter::doThrowReadOnly(Ptr<MoxAttr const> const& attribute) {
  throwInternalException(format("%s of a read-only replica cannot be changed",
                                attribute ? attribute->name : "an attribute"));
}

// Asking twice for the same log gives the same adapter. The second call only replaces its flags,
// and the channel entry passed then is ignored.
ValidPtr<StreamAdapter> Entity::moxNboAttrLogSaIs(NotifieeConst::Mox_BitSet bits, unsigned,
                                                  Ptr<Out> const& log, PtrInterface* channelEntry) {
  ValidPtr<Demuxer> const demuxer(log ? log->demuxer() : nullptr);
  if (Ptr<StreamAdapter> const adapter = moxNboAttrLogSa(log)) {
    adapter->notificationFlagsIs(bits);
    return adapter;
  }
  // An entry of some other type becomes null here, and the adapter is made without one.
  auto const binding =
      make<Binding>(*this, bits, dynamic_cast<StreamAdapter::ChannelEntry*>(channelEntry));
  // Attaching can run reactors and can return without adding the binding, so the adapter returned
  // is not certain to be on the log.
  demuxer->inside().attach(*binding);
  return binding;
}

Ptr<StreamAdapter> Entity::moxNboAttrLogSa(Ptr<Out const> const& log) const {
  return Binding::find(
      *this, [&](Binding const& binding) { return binding.nboAttrLogOut().get() == log.get(); });
}

Ptr<StreamAdapter> Entity::moxNboAttrLogSa(Ptr<Out const> const& log) {
  return std::as_const(*this).moxNboAttrLogSa(log);
}

// Finds a second adapter of this entity that shares the given one's channel entry. One without an
// id is skipped before its demultiplexer is used, which is null for an adapter on no log.
Ptr<StreamAdapter> Entity::moxNboAttrLogSaForMsgChannel(Ptr<StreamAdapter> const& adapter) const {
  if (!adapter) return nullptr;
  return Binding::find(*this, [&](Binding const& other) {
    return &other != adapter.get() && other.entityId() && other.streamDemuxer()->isMsgChannel() &&
           other.msgChannelEntry() == adapter->msgChannelEntry();
  });
}

Ptr<StreamAdapter> Entity::moxNboAttrLogSaDel(Ptr<Out const> const& log) {
  // Null is sorted out here because the lookup compares logs by pointer, and an adapter that has
  // left its log has a null one too.
  Ptr<StreamAdapter> const adapter = log ? moxNboAttrLogSa(log) : nullptr;
  if (adapter) adapter->doRemountSelf(nullptr);
  return adapter;
}

NboAttrLog::EntityId Entity::entityId(Ptr<Out const> const& log, bool, bool, bool) const {
  Ptr<StreamAdapter> const adapter = moxNboAttrLogSa(log);
  // An adapter whose entity has not been announced has id 0, which is as useless to a caller as no
  // adapter.
  if (!adapter || !adapter->entityId()) {
    throw EntityIdUnavailableException(fullName() + " has no id on that log");
  }
  return adapter->entityId();
}

void MoxType::childAttrLogIs(Ptr<MoxAttr const> const& attribute, Ptr<PtrInterface> const& child,
                             Ptr<Out> const& log) const {
  MoxAttr const* const row = attribute ? table_.find(attribute->name) : nullptr;
  Ptr<Entity> const member(child);
  // The row must be the very one that holds the child now. Otherwise the call is passed over in
  // silence, as it is below when the owner is not on this log.
  if (!row || !member || !log || EntityCollection::holderOf(*member) != row) return;
  Ptr<Entity> const owner = member->parent();
  Ptr<StreamAdapter> const announcer = owner->moxNboAttrLogSa(log);
  if (!announcer || !owner->fwkType()->table().isA(table_)) return;

  auto const& members = static_cast<EntityCollection const&>(Collection::of(*owner, *row));
  // Read before the next call, which attaches the member and would make this true in any case.
  bool const isAttached = member->moxNboAttrLogSa(log) != nullptr;
  member->moxNboAttrLogSaIs(static_cast<Binding const&>(*announcer).memberFlags(), 1, log,
                            announcer->msgChannelEntry().get());
  // A new attachment announces itself through the log's attach(). For a member already there only
  // the flags were replaced, so its key is written or owed again here.
  if (isAttached) announcer->doNotification(row->id, members.keyFor(*member));
}

}  // namespace Mox
