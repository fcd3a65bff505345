#include "Mox/log/Demuxer.h"

#include <set>

#include "Mox/base/Trace.h"
#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/internal/FlowOut.h"

namespace Mox {

NboAttrLog::StreamAdapter* Entity::moxNboAttrLogSa(Ptr<NboAttrLog::Out> const& log) const {
  // Stream adapters stand at the head of the list.
  for (NotifieeConst* reactor = firstReactor_; reactor && reactor->isStreamAdapter();
       reactor = reactor->next_) {
    auto* const adapter = static_cast<NboAttrLog::StreamAdapter*>(reactor);
    NboAttrLog::Demuxer const* const demuxer = adapter->streamDemuxer();
    if (demuxer && demuxer->out() == log) return adapter;
  }
  return nullptr;
}

}  // namespace Mox

namespace Mox::NboAttrLog {

/// Tells the log when the target of a reference leaves its collection: nothing announces it then
/// but the log itself.
class Demuxer::Waiter : public Entity::NotifieeConst {
 public:
  Waiter(Demuxer& log, Entity& target) : log_(log), target_(&target) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<PtrInterface const>(&target));
  }

  void onParent() override { log_.wake(*target_); }

  void add(EntityId adapter) {
    // Those that are gone need not be woken.
    if (adapters.size() >= most_) {
      std::erase_if(adapters, [&](EntityId id) { return !log_.adapter(id); });
      most_ = 64 + 2 * adapters.size();
    }
    adapters.insert(adapter);
  }

  std::set<EntityId> adapters;

 protected:
  void notifierGone() override { log_.wake(*target_); }

 private:
  Demuxer& log_;
  Entity* const target_;
  std::size_t most_ = 64;
};

Demuxer::Demuxer(Ptr<Dir> const& published, Ptr<Dir> const& replicas, std::uint32_t flags,
                 std::size_t room, String8 peerName)
    : out_(make<Out>(room)), replicas_(replicas), peerName_(std::move(peerName)), flags_(flags) {
  if (published && published == replicas) {
    throwRangeException("a directory cannot hold its own replicas");
  }
  out_ << magic << formatVersion;
  if (replicas) {
    replicator_ =
        make<StreamAdapter>(*this, *replicas, directoryId,
                            (flags & ~StreamAdapter::readOnlyRemote) | StreamAdapter::outputMuted);
  }
  if (published) {
    publisher_ =
        make<StreamAdapter>(*this, *published, directoryId, flags & ~StreamAdapter::readOnly);
    publisher_->isWeakReferenceIs(false);
    publisher_->oweAll();
  }
}

Demuxer::~Demuxer() { close(); }

void Demuxer::close() {
  if (std::exchange(closed_, true)) return;
  Ptr<Demuxer> const held(this);
  for (auto const& [target, waiter] : std::exchange(waiters_, {})) waiter->notifierIs(nullptr);
  auto const adapters = std::exchange(adapters_, {});
  flowing_.clear();
  for (Ptr<StreamAdapter> const& adapter :
       {std::exchange(publisher_, nullptr), std::exchange(replicator_, nullptr)}) {
    if (adapter) detach(*adapter);
  }
  for (auto const& [id, adapter] : adapters) {
    // What only this log holds has left its collection.
    Ptr<Entity> const removed(adapter->isWeakReference() ? nullptr : adapter->moxNotifier());
    detach(*adapter);
    if (removed && !isOwn(id)) letGo(*removed);
  }
}

void Demuxer::detach(StreamAdapter& adapter) {
  adapter.log_ = nullptr;
  adapter.flowOut_ = nullptr;
  adapter.notifierIs(nullptr);
}

StreamAdapter* Demuxer::adapter(EntityId id) const {
  auto const found = adapters_.find(id);
  return found == adapters_.end() ? nullptr : found->second.get();
}

StreamAdapter& Demuxer::adapterIs(Entity& entity, EntityId id, std::uint32_t flags) {
  Ptr<StreamAdapter> const adapter = make<StreamAdapter>(*this, entity, id, flags);
  adapters_[id] = adapter;
  wake(entity);
  return *adapter;
}

void Demuxer::adapterDel(StreamAdapter& adapter) {
  Ptr<StreamAdapter> const held(&adapter);
  adapters_.erase(adapter.id_);
  detach(adapter);
}

void Demuxer::forget(StreamAdapter& adapter) {
  for (Ptr<StreamAdapter> const& member : adapter.members()) {
    if (isOwn(member->id_)) forget(*member);
  }
  gone_.push_back({adapter.id_, false});
  missed_.insert(adapter.moxNotifier());
  adapterDel(adapter);
}

void Demuxer::refuse(EntityId id) {
  // A peer that announces without end and does not read need not hear of each.
  constexpr std::size_t most = 10000;
  if (!adapter(id) && gone_.size() < most) gone_.push_back({id, true});
}

void Demuxer::letGo(Entity& replica) {
  Ptr<Entity> const held(&replica);
  replica.fwkType()->table().forEach([&](MoxAttr const& attribute) {
    if (attribute.kind != MoxAttr::Kind::owned) return;
    auto const& members = static_cast<EntityCollection&>(Collection::of(replica, attribute));
    for (MapIterator at(members); at; at.advance()) letGo(*members.entityOf(*at.member()));
  });
  replica.isNondestructingIs(false);
}

// Output.

void Demuxer::beforeRecord(StreamAdapter const& adapter) {
  if (adapter.isAnnouncer() || receivedTold_ == received_) return;
  Out::Record record(*out_, {0, receivedId});
  out_->put(received_);
  record.end();
  receivedTold_ = received_;
}

void Demuxer::flowOutIs(StreamAdapter& adapter) {
  if (!adapter.flowOut_ || std::exchange(adapter.flowOut_->queued, true)) return;
  flowing_.emplace_back(&adapter);
}

void Demuxer::handleFlowOut() {
  if (!missed_.empty()) oweMissed();
  while (!flowing_.empty() && out_->hasSufficientBuffer()) {
    Ptr<StreamAdapter> const adapter = std::move(flowing_.front());
    flowing_.pop_front();
    if (adapter->log_ != this || !adapter->flowOut_) continue;
    adapter->flowOut_->queued = false;
    // The others come before one that stopped: references wait for their announcements.
    if (adapter->handleAttrFlowOut() == StreamAdapter::Flow::noRoom) flowOutIs(*adapter);
  }
  writeGone();
}

EntityId Demuxer::idFor(Entity& target, StreamAdapter& adapter) {
  if (StreamAdapter const* const known = this->adapter(target)) return known->id_;
  if (!target.parent()) {
    StreamAdapter& orphan =
        adapterIs(target, newId(), adapter.flags_ & StreamAdapter::inheritedFlags);
    try {
      writeAnnouncement(orphan, 0);
    } catch (...) {
      adapterDel(orphan);
      throw;
    }
    orphan.oweAll();
    return orphan.id_;
  }
  // Whoever leaves its collection before it is announced takes the target along.
  for (Ptr<Entity> holder(&target); holder && !this->adapter(*holder); holder = holder->parent()) {
    Ptr<Waiter>& waiter = waiters_[holder.get()];
    if (!waiter) waiter = make<Waiter>(*this, *holder);
    waiter->add(adapter.id_);
  }
  return 0;
}

bool Demuxer::isExpected(Entity const& entity) const {
  for (Ptr<Entity> holder = entity.parent(); holder; holder = holder->parent()) {
    if (StreamAdapter const* const known = adapter(*holder)) return known != replicator_.get();
  }
  return false;
}

void Demuxer::wake(Entity const& target) {
  auto const found = waiters_.find(&target);
  if (found == waiters_.end()) return;
  Ptr<Waiter> const waiter = std::move(found->second);
  waiters_.erase(found);
  waiter->notifierIs(nullptr);
  for (EntityId const id : waiter->adapters) {
    if (StreamAdapter* const adapter = this->adapter(id)) flowOutIs(*adapter);
  }
}

void Demuxer::writeAnnouncement(StreamAdapter& adapter, std::uint32_t word) {
  Entity& entity = *adapter.moxNotifier();
  MsgHeader header{directoryId, orphanId};
  header.word = word;
  Out::Record record(*out_, header);
  record.sectionIs(Section::types);
  for (TypeTable const* type = &entity.fwkType()->table(); type->make; type = type->base) {
    out_ << String8(type->name);
  }
  record.sectionIs(Section::arguments);
  writeConstructorArguments(out_, entity);
  record.sectionIs(Section::entityId);
  out_->put(adapter.id_);
  record.end();
}

void Demuxer::entityGone(StreamAdapter& adapter) {
  EntityId const id = adapter.id_;
  adapterDel(adapter);
  gone_.push_back({id, false});
}

// The latest comes first: at the other end, too, what held an entity is to be gone before it.
void Demuxer::writeGone() {
  while (!gone_.empty() && out_->hasSufficientBuffer()) {
    MsgHeader header{gone_.back().entity, Entity::zeroReferences};
    header.byte = gone_.back().isRefused;
    Out::Record record(*out_, header);
    record.end();
    gone_.pop_back();
  }
}

// Input.

void Demuxer::receivedIs(std::span<unsigned char const> bytes) {
  if (closed_) return;
  std::vector<unsigned char>& input = handling_ ? later_ : input_;
  input.insert(input.end(), bytes.begin(), bytes.end());
  if (handling_) return;
  Ptr<Demuxer> const held(this);
  handling_ = true;
  for (;;) {
    handleInput();
    if (closed_ || later_.empty()) break;
    input_.insert(input_.end(), later_.begin(), later_.end());
    later_.clear();
  }
  handling_ = false;
}

void Demuxer::handleInput() {
  std::span<unsigned char const> rest(input_);
  if (!greeted_) {
    if (rest.size() < 8) return;
    In in(rest.first(8));
    if (in.nextU32() != magic || in.nextU32() != formatVersion) return close();
    greeted_ = true;
    rest = rest.subspan(8);
  }
  while (!closed_ && rest.size() >= 4) {
    std::uint32_t const length = In(rest.first(4)).nextU32();
    if (length < MsgHeader::size || length > maxRecord) return close();
    if (rest.size() - 4 < length) break;
    handleRecord(rest.subspan(4, length));
    rest = rest.subspan(4 + length);
  }
  input_.erase(input_.begin(), input_.end() - static_cast<std::ptrdiff_t>(rest.size()));
}

void Demuxer::handleRecord(std::span<unsigned char const> record) {
  ++received_;
  ++counters_.received;
  In in(record);
  MsgHeader header{};
  header.entity = received(in.nextU64());
  header.attribute = static_cast<AttributeId>(in.nextU32());
  header.typedValue = in.nextU8();
  header.valueLength = in.nextU32();
  header.word = in.nextU32();
  header.byte = in.nextU8();
  try {
    if (header.attribute == receivedId) {
      peerReceived_ = in.nextU32();
      return;
    }
    if (header.attribute == orphanId) return handleAnnouncement(header, in);
    Ptr<StreamAdapter> const adapter = header.entity == directoryId
                                           ? replicator_
                                           : Ptr<StreamAdapter>(this->adapter(header.entity));
    if (header.attribute == Entity::zeroReferences) {
      return header.byte ? handleRefused(header.entity) : handleGone(header.entity);
    }
    if (!adapter) {
      if (header.word == memberWord && in.unread() >= sizeof(EntityId)) {
        in.nextBytes(in.unread() - sizeof(EntityId));
        refuse(received(in.nextU64()));
      }
      throwRangeException("a record for an unknown entity");
    }
    adapter->handleAttrDeserialization(header, in);
  } catch (std::exception const& error) {
    ++counters_.refused;
    trace(format("refused attribute %d: %s", header.attribute, error.what()));
  } catch (...) {
    ++counters_.refused;
  }
}

void Demuxer::handleAnnouncement(MsgHeader const& header, In& in) {
  TypeTable const* type = nullptr;
  In arguments;
  EntityId id = 0;
  while (in.unread()) {
    auto const section = static_cast<Section>(in.nextU8());
    std::uint32_t const length = in.nextU32();
    In part({in.nextBytes(length), length});
    switch (section) {
      case Section::types:
        // The most derived type that this end knows too.
        while (!type && part.unread()) {
          MoxType const* const known = MoxType::typeNode(part.nextString());
          if (known && known->table().make) type = &known->table();
        }
        break;
      case Section::arguments:
        arguments = part;
        break;
      case Section::entityId:
        id = received(part.nextU64());
        break;
      default:
        break;
    }
  }
  if (!type) throwRangeException("an announcement of an unknown type");
  ReceivedArguments const received(*type, &arguments);
  if (header.word == memberWord) {
    Ptr<StreamAdapter> const replicator(replicator_);
    if (!replicator) throwRangeException("an announcement where no replicas are kept");
    MoxAttr const& entries = *Dir::moxTable.find(Dir::entityId);
    return replicator->receiveMember(entries, *type, received, id);
  }
  if (id < 4 || isOwn(id) || adapter(id)) throwRangeException("an announcement without an id");
  if (!replicator_ && flags_ & StreamAdapter::readOnlyRemote) {
    throwRangeException("an announcement to a publisher that takes no changes");
  }
  Ptr<Entity> const entity = type->make(received.name(), received.others().data());
  // Only references will hold it, and they are on their way.
  std::uint32_t const flags = StreamAdapter::inheritedFlags & ~StreamAdapter::readOnlyRemote;
  adapterIs(*entity, id, flags_ & flags).isWeakReferenceIs(false);
}

// The peer's entity is gone. What this end still has of it the peer is to get again: an entity in a
// collection that this end announces, and the references to it.
void Demuxer::handleGone(EntityId id) {
  StreamAdapter* const adapter = this->adapter(id);
  if (!adapter) return;  // it is gone at both ends
  Ptr<Entity> const entity(adapter->moxNotifier());
  auto const members = adapter->members();
  adapterDel(*adapter);
  // This end may have announced it again meanwhile, under the same id.
  if (isOwn(id)) gone_.push_back({id, false});
  bool const isLeft = entity->references() > 1;
  if (isLeft) missed_.insert(entity.get());
  // Its members may outlive it, in references. If it is announced again, so are they.
  for (Ptr<StreamAdapter> const& member : members) {
    if (isLeft && isOwn(member->id_)) {
      forget(*member);
    } else {
      member->isWeakReferenceIs(false);
    }
  }
  Ptr<Entity> const owner = entity->parent();
  StreamAdapter* const announcer = owner ? this->adapter(*owner) : nullptr;
  if (announcer && announcer->isAnnouncer()) {
    MoxAttr const* const attribute = owner->fwkType()->table().find(entity->parentAttrId());
    if (attribute) announcer->owe(*attribute, &entity->name());
  }
  if (!isOwn(id)) letGo(*entity);
}

// The peer had lost the owner of a member when it was announced. Should the member leave its owner
// here too, it is announced by itself.
void Demuxer::handleRefused(EntityId id) {
  StreamAdapter* const adapter = this->adapter(id);
  if (!adapter || !isOwn(id)) return;
  Ptr<Entity> const entity(adapter->moxNotifier());
  if (entity->parent()) {
    adapter->flags_ |= StreamAdapter::refused;
  } else {
    forget(*adapter);
  }
}

void Demuxer::oweMissed() {
  auto const missed = std::exchange(missed_, {});
  if (lastId_ == 0) return;  // this end has announced nothing
  for (auto const& [id, adapter] : adapters_) {
    if (isOwn(id)) adapter->oweReferences(missed);
  }
}

}  // namespace Mox::NboAttrLog
