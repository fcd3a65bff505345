#include "Mox/log/StreamAdapter.h"

#include <algorithm>

#include "Mox/base/Trace.h"
#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/Demuxer.h"
#include "Mox/log/internal/FlowOut.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

namespace {

// A record that cannot be written is tried this often; then it stays owed.
constexpr int attempts = 3;
// So many removals may be owed singly; beyond that the collection is sent whole.
constexpr std::uint32_t mostRemovals = 1000;

/// Visits the attributes that a log carries, lowest number first, until one visit returns true.
template <class Visit>
bool anySent(TypeTable const& table, Visit&& visit) {
  if (table.base && anySent(*table.base, visit)) return true;
  for (MoxAttr const& attribute : table.attributes) {
    if (attribute.isSent() && visit(attribute)) return true;
  }
  return false;
}

/// The attribute that a removal, which has its negative number, is about.
AttributeId attributeOf(AttributeId id) {
  return id < 0 ? static_cast<AttributeId>(0u - static_cast<std::uint32_t>(id)) : id;
}

}  // namespace

/// While it lives, a received change is being applied, and the adapter sends nothing for its
/// attribute or its key. Whatever else reactors change meanwhile is sent.
class StreamAdapter::Applying {
 public:
  Applying(StreamAdapter const& adapter, MoxAttr const& attribute, void const* key)
      : log_(*adapter.log_), adapter_(adapter), attribute_(attribute), key_(key) {
    outer_ = std::exchange(log_.applying_, this);
  }
  Applying(Applying const&) = delete;
  Applying& operator=(Applying const&) = delete;
  ~Applying() { log_.applying_ = outer_; }

  /// The one that applies a change of that attribute or key, or null.
  static Applying* find(Applying* applying, StreamAdapter const& adapter, MoxAttr const& attribute,
                        void const* key) {
    for (; applying; applying = applying->outer_) {
      if (&applying->adapter_ == &adapter && &applying->attribute_ == &attribute &&
          (!key || adapter.collection(attribute).keyOps().equals(applying->key_, key))) {
        break;
      }
    }
    return applying;
  }

  bool isTold = false;       // of the received change itself
  bool isOverruled = false;  // by a reactor, which has changed the same again

 private:
  Demuxer& log_;
  StreamAdapter const& adapter_;
  MoxAttr const& attribute_;
  void const* key_;
  Applying* outer_;
};

StreamAdapter::StreamAdapter(Demuxer& log, Entity& entity, EntityId id, std::uint32_t flags)
    : log_(&log), table_(&entity.fwkType()->table()), id_(id), flags_(flags) {
  isWeakReferenceIs(true);
  isRegisteredNotifieeIs(true);
  notifierIs(Ptr<PtrInterface const>(&entity));
}

StreamAdapter::~StreamAdapter() = default;

Ptr<Out> StreamAdapter::nboAttrLogOut() const { return log_ ? log_->out() : nullptr; }

void StreamAdapter::flagsIs(std::uint32_t flags) {
  bool const isLifted = flags_ & ~flags & outputHold;
  constexpr std::uint32_t running = refused | unconfirmed | outputMuted;
  flags_ = (flags & ~running) | (flags_ & running);
  if (!isLifted || !log_) return;
  if (isAnnouncer()) oweAll();
  log_->flowOutIs(*this);
}

void StreamAdapter::hasNotificationActiveIs(bool active) {
  if (active == hasNotificationActive()) return;
  NotifieeConst::hasNotificationActiveIs(active);
  if (active && log_ && isAnnouncer()) oweAll();  // it has not heard what changed meanwhile
}

void StreamAdapter::onNotificationException(AttributeId id) {
  trace(format("attribute %d of %s was not written", id, name()));
}

void StreamAdapter::notifierGone() {
  if (log_) log_->entityGone(*this);
}

bool StreamAdapter::isAnnouncer() const {
  return id_ == directoryId ? this == log_->publisher_.get() : Demuxer::isOwn(id_);
}

// Output.

bool StreamAdapter::mayWrite() const {
  return log_ && !log_->isClosed() && !(flags_ & (unconfirmed | outputHold | outputMuted));
}

void StreamAdapter::changed(AttributeId id, void const* key) {
  if (!log_ || log_->isClosed() || flags_ & outputMuted) return;
  MoxAttr const* const attribute = table_->find(id);
  if (!attribute || !attribute->isSent()) {
    if (id == Entity::parentId && !moxNotifier()->parent()) {
      confirmed(false);
      if (flags_ & refused) log_->forget(*this);
    }
    return;
  }
  if (id_ == directoryId && !attribute->isCollection()) return;
  Applying* const applying = Applying::find(log_->applying_, *this, *attribute, key);
  if (applying && !std::exchange(applying->isTold, true)) return;
  if (flags_ & readOnly) {
    throw InternalException(format("%s of the read-only replica %s cannot be changed",
                                   attribute->name, moxNotifier()->fullName()));
  }
  if (key && transactions_) {
    // What this end sets is no longer in question.
    MapMember const* const member = collection(*attribute).find(key);
    if (member) member->moxMarkedForDeletionIs(false);
  }
  if (applying) {
    applying->isOverruled = true;
  } else if (mayWrite() && log_->out()->hasSufficientBuffer()) {
    writeNow(*attribute, key);
  } else {
    owe(*attribute, key);
  }
}

void StreamAdapter::writeNow(MoxAttr const& attribute, void const* key) {
  bool written = true;
  try {
    if (key) {
      written = writeKey(attribute, key, false);
    } else {
      writeScalar(attribute);
    }
  } catch (AttrLogRecordException const&) {
    written = false;
  }
  if (!written) {
    owe(attribute, key);
  } else if (flowOut_) {
    paid(attribute, key);
  }
}

void StreamAdapter::writeScalar(MoxAttr const& attribute) {
  log_->beforeRecord(*this);
  ValueOps const& type = *attribute.type;
  MsgHeader header = this->header(attribute.id);
  header.typedValue = type.wireSize == 0;
  header.valueLength = type.wireSize;
  Out::Record record(*log_->out(), header);
  type.write(log_->out(), attribute.field(moxNotifier()));
  record.end();
  lastSent_ = log_->out()->records();
}

bool StreamAdapter::writeKey(MoxAttr const& attribute, void const* key, bool inWalk) {
  Collection& members = collection(attribute);
  MapMember* const member = members.find(key);
  if (!member) {
    writeRemoval(attribute, key);
    return true;
  }
  if (attribute.kind == Kind::owned) {
    writeMember(attribute, *static_cast<EntityCollection&>(members).entityOf(*member), inWalk);
    return true;
  }
  EntityId target = 0;
  if (attribute.kind == Kind::references) {
    Entity& entity = *static_cast<AnyReferenceCollection&>(members).targetOf(*member);
    target = log_->idFor(entity, *this);
    if (!target) return false;
  }
  log_->beforeRecord(*this);
  Out::Record record(*log_->out(), header(attribute.id));
  members.keyOps().write(log_->out(), key);
  if (attribute.kind == Kind::values) {
    auto const& values = static_cast<AnyValueCollection const&>(members);
    values.memberOps().write(log_->out(), values.valueOf(*member));
  } else {
    log_->out()->put(target);
  }
  record.end();
  lastSent_ = log_->out()->records();
  return true;
}

void StreamAdapter::writeRemoval(MoxAttr const& attribute, void const* key) {
  log_->beforeRecord(*this);
  Out::Record record(*log_->out(), header(-attribute.id));
  collection(attribute).keyOps().write(log_->out(), key);
  record.end();
  lastSent_ = log_->out()->records();
}

void StreamAdapter::writeMember(MoxAttr const& attribute, Entity& member, bool inWalk) {
  StreamAdapter* known = log_->adapter(member);
  StreamAdapter& adapter =
      known ? *known : log_->adapterIs(member, log_->newId(), flags_ & inheritedFlags);
  adapter.flags_ &= ~refused;
  adapter.flagsIs((adapter.flags_ & ~inheritedFlags) | (flags_ & inheritedFlags));
  try {
    if (id_ == directoryId) {
      log_->writeAnnouncement(adapter, memberWord);
    } else {
      log_->beforeRecord(*this);
      MsgHeader header = this->header(attribute.id);
      header.word = memberWord;
      Out::Record record(*log_->out(), header);
      writeConstructorArguments(log_->out(), member);
      log_->out()->put(adapter.id_);
      record.end();
    }
  } catch (...) {
    if (!known) log_->adapterDel(adapter);
    throw;
  }
  lastSent_ = log_->out()->records();
  if (!known || (inWalk && adapter.isAnnouncer())) adapter.oweAll();
}

void StreamAdapter::writeMarker(MoxAttr const& attribute, AttrTransactionType type) {
  Out::Record record(*log_->out(), header(transactionId));
  log_->out()->put(static_cast<std::uint32_t>(attribute.id));
  log_->out()->put(static_cast<std::uint8_t>(type));
  log_->out()->put<std::uint32_t>(0);
  record.end();
  lastSent_ = log_->out()->records();
}

void StreamAdapter::owe(MoxAttr const& attribute, void const* key) {
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>();
  FlowOut& owed = *flowOut_;
  if (attribute.id >= owed.owedFrom) {
    // All of it is owed already.
  } else if (!key) {
    if (std::find(owed.scalars.begin(), owed.scalars.end(), attribute.id) == owed.scalars.end()) {
      owed.scalars.push_back(attribute.id);
    }
  } else {
    Collection const& members = collection(attribute);
    CollectionFlow& flow = owed.is(attribute, members.keyOps());
    flow.keys.is(key).toldGone = false;
    // Keys that come and go while the peer does not read must not pile up.
    if (isAnnouncer() && flow.keys.members() > members.members() + mostRemovals) flow.start();
  }
  log_->flowOutIs(*this);
}

// The attribute or key has been written after all, or the peer's state of it has won.
void StreamAdapter::paid(MoxAttr const& attribute, void const* key) {
  FlowOut& owed = *flowOut_;
  if (!key) {
    std::erase(owed.scalars, attribute.id);
  } else if (CollectionFlow* const flow = owed.find(attribute.id)) {
    flow->keys.del(key);
    if (flow->walk == CollectionFlow::Walk::none && flow->keys.members() == 0) {
      std::erase_if(owed.collections, [&](auto const& one) { return one.get() == flow; });
    }
  }
  if (owed.empty()) flowOut_ = nullptr;
}

void StreamAdapter::oweAll() {
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>();
  flowOut_->owedFrom = 0;
  flowOut_->scalars.clear();
  log_->flowOutIs(*this);
}

void StreamAdapter::oweReferences(std::unordered_set<Entity const*> const& targets) {
  anySent(*table_, [&](MoxAttr const& attribute) {
    if (attribute.kind != Kind::references) return false;
    auto const& members = static_cast<AnyReferenceCollection const&>(collection(attribute));
    for (MapIterator at(members); at; at.advance()) {
      if (targets.contains(members.targetOf(*at.member()))) {
        owe(attribute, members.keyOf(*at.member()));
      }
    }
    return false;
  });
}

StreamAdapter::Flow StreamAdapter::handleAttrFlowOut() {
  if (!mayWrite()) return Flow::waits;
  FlowOut& owed = *flowOut_;
  Out const& out = *log_->out();
  bool noRoom = false;
  anySent(*table_, [&](MoxAttr const& attribute) {
    bool const all = attribute.id >= owed.owedFrom;
    if (!attribute.isCollection()) {
      auto const one = std::find(owed.scalars.begin(), owed.scalars.end(), attribute.id);
      if (id_ == directoryId || (!all && one == owed.scalars.end())) return false;
      if (!out.hasSufficientBuffer()) return noRoom = true;
      bool const written = attempt([&] { return writeScalar(attribute), true; });
      if (written && one != owed.scalars.end()) owed.scalars.erase(one);
      if (!written && one == owed.scalars.end()) owed.scalars.push_back(attribute.id);
      if (all) owed.owedFrom = attribute.id + 1;
      return false;
    }
    if (all) {
      owed.is(attribute, collection(attribute).keyOps()).start();
      owed.owedFrom = attribute.id + 1;
    }
    CollectionFlow* const flow = owed.find(attribute.id);
    if (!flow) return false;
    switch (flowCollection(attribute, *flow)) {
      case Flow::noRoom:
        return noRoom = true;
      case Flow::done:
        std::erase_if(owed.collections, [&](auto const& other) { return other.get() == flow; });
        break;
      case Flow::waits:
        break;
    }
    return false;
  });
  if (noRoom) return Flow::noRoom;
  owed.owedFrom = FlowOut::nothing;
  if (!owed.empty()) return Flow::waits;
  flowOut_ = nullptr;
  return Flow::done;
}

StreamAdapter::Flow StreamAdapter::flowCollection(MoxAttr const& attribute, CollectionFlow& flow) {
  using Walk = CollectionFlow::Walk;
  Collection const& members = collection(attribute);
  Out const& out = *log_->out();
  if (flow.walk == Walk::owed) {
    if (!out.hasSufficientBuffer()) return Flow::noRoom;
    if (flow.aborted) writeMarker(attribute, AttrTransactionType::abort);
    writeMarker(attribute, AttrTransactionType::begin);
    flow.aborted = false;
    flow.resumeAt = nullptr;
    flow.walk = Walk::open;
  }
  if (flow.walk == Walk::open) {
    MapIterator at(members, flow.resumeAt ? members.from(flow.resumeAt->key()) : members.first());
    for (; at; at.advance()) {
      void const* const key = members.keyOf(*at.member());
      if (!out.hasSufficientBuffer()) {
        flow.resumeAt = std::make_unique<DirtyKeys::Entry>(members.keyOps(), key);
        return Flow::noRoom;
      }
      if (attempt([&] { return writeKey(attribute, key, true); })) {
        flow.keys.del(key);
      } else {
        flow.keys.is(key).toldGone = true;  // the closing marker tells it
      }
    }
    flow.resumeAt = nullptr;
    flow.walk = Walk::atEnd;
  }

  bool waits = false;
  for (MapIterator at(flow.keys); at; at.advance()) {
    if (!out.hasSufficientBuffer()) return Flow::noRoom;
    auto& entry = static_cast<DirtyKeys::Entry&>(*at.member());
    // The peer cannot have what is too long for a record.
    if (attempt([&] { return writeKey(attribute, entry.key(), false); }) ||
        !members.find(entry.key())) {
      flow.keys.del(entry.key());
    } else if (isExpected(attribute, entry.key())) {
      waits = true;
    } else if (!entry.toldGone) {
      entry.toldGone = attempt([&] { return writeRemoval(attribute, entry.key()), true; });
    }
  }
  if (waits) return Flow::waits;
  if (flow.walk == Walk::atEnd) {
    if (!out.hasSufficientBuffer()) return Flow::noRoom;
    writeMarker(attribute, AttrTransactionType::end);
    flow.walk = Walk::none;
  }
  return flow.keys.members() ? Flow::waits : Flow::done;
}

// Whether the key can be written later on: it refers to an entity that will be announced.
bool StreamAdapter::isExpected(MoxAttr const& attribute, void const* key) const {
  if (attribute.kind != Kind::references) return false;
  auto const& members = static_cast<AnyReferenceCollection const&>(collection(attribute));
  MapMember const* const member = members.find(key);
  return member && log_->isExpected(*members.targetOf(*member));
}

template <class Write>
bool StreamAdapter::attempt(Write&& write) {
  for (int i = 0; i < attempts; ++i) {
    try {
      return write();
    } catch (AttrLogRecordException const& error) {
      trace(error.text());
    }
  }
  return false;
}

// Input.

void StreamAdapter::handleAttrDeserialization(MsgHeader const& header, In& in) {
  Entity* const entity = moxNotifier();
  if (!entity) throwRangeException("the record's entity is gone");
  Ptr<Entity> const held(entity);
  AttributeId id = header.attribute;
  if (id == transactionId) {
    auto const attribute = static_cast<AttributeId>(in.nextU32());
    std::uint8_t const type = in.nextU8();
    if (type > 2) throwRangeException("unknown transaction marker");
    return handleAttrTransaction(received(attribute), static_cast<AttrTransactionType>(type));
  }
  if (id == syncModeId) return syncModeIs(in.nextU32());

  EntityId member = 0;
  if (id == wrappedId || id == -wrappedId) id = unwrap(in, member);
  MoxAttr const& attribute = received(attributeOf(id));
  if (attribute.kind == Kind::local) return;  // it has no place on a log, though a peer may send it
  if (id_ == directoryId && (!attribute.isCollection() || id > 0)) {
    throwRangeException("a directory's entries come with their types");
  }
  if (!attribute.isCollection()) {
    receiveScalar(attribute, in);
  } else if (attribute.kind == Kind::owned && id > 0) {
    auto& members = static_cast<EntityCollection&>(collection(attribute));
    ReceivedArguments const arguments(members.memberTable(), &in);
    if (!member) member = in.nextU64();
    receiveMember(attribute, members.memberTable(), arguments, Demuxer::received(member));
  } else {
    receiveKey(attribute, id < 0, in);
  }
}

MoxAttr const& StreamAdapter::received(AttributeId id) const {
  MoxAttr const* const attribute = table_->find(id);
  bool const isKnown = attribute && (attribute->isSent() || attribute->kind == Kind::local);
  if (!isKnown) throwRangeException(format("%s has no attribute %d on a log", table_->name, id));
  return *attribute;
}

// The wrapper names the attribute in a list of ids, for peers that know different ones.
AttributeId StreamAdapter::unwrap(In& in, EntityId& member) const {
  In const start = in;
  std::size_t const listEnd = in.nextU16();
  std::size_t const memberAt = in.nextU16();
  AttributeId found = 0;
  for (std::size_t at = 4; at + 4 <= listEnd; at += 4) {
    auto const id = static_cast<AttributeId>(in.nextU32());
    MoxAttr const* const attribute = found ? nullptr : table_->find(attributeOf(id));
    if (attribute && attribute->kind == Kind::owned) found = id;
  }
  if (!found) throwRangeException("a wrapped record names no collection");
  in = start;
  in.nextBytes(listEnd);
  if (found > 0) in.nextU32();
  if (memberAt) {
    In idAt = start;
    idAt.nextBytes(memberAt);
    member = idAt.nextU64();
  }
  return found;
}

void StreamAdapter::needWritable() const {
  if (!(flags_ & readOnlyRemote)) return;
  throw InternalException("write-update from readonly proxy: " + moxNotifier()->fullName() +
                          " peerName: " + log_->peerName());
}

void StreamAdapter::checkReceived(ValueOps const& type, void const* value) {
  if (type.check) type.check(value);
  TypeTable const& table = type.table();
  if (table.kind == TypeTable::Kind::enumeration &&
      !table.find(*static_cast<std::int32_t const*>(value))) {
    log_->unknownEnumsInc(1);
  }
}

// Both ends may change an entity at once. The announcing end settles it: where its peer may not
// have seen its latest word, it sends its present state again, and the other end gives up what it
// still owes.
template <class Change>
void StreamAdapter::apply(MoxAttr const& attribute, void const* key, Change&& change) {
  bool const isCrossed = hasCrossed() || isWalking(attribute);
  Applying applying(*this, attribute, key);
  try {
    needWritable();
    change();
  } catch (...) {
    if (log_ && isAnnouncer()) owe(attribute, key);  // the peer goes back to what this end holds
    throw;
  }
  if (!log_) return;
  if (isCrossed || applying.isOverruled) {
    owe(attribute, key);
  } else if (flowOut_ && !isAnnouncer()) {
    paid(attribute, key);
  }
}

// Whether the peer may not have seen the latest record about the entity when it wrote.
bool StreamAdapter::hasCrossed() const {
  return isAnnouncer() && log_->out()->isAfter(lastSent_, log_->peerReceived_);
}

// Whether the peer is going to drop the members that it has not been told of since the opening
// marker.
bool StreamAdapter::isWalking(MoxAttr const& attribute) const {
  CollectionFlow const* const flow = flowOut_ ? flowOut_->find(attribute.id) : nullptr;
  return flow && flow->walk != CollectionFlow::Walk::none;
}

void StreamAdapter::receiveScalar(MoxAttr const& attribute, In& in) {
  AnyValue value(*attribute.type);
  apply(attribute, nullptr, [&] {
    attribute.type->read(value.get(), &in);
    checkReceived(*attribute.type, value.get());
    attribute.set(moxNotifier(), nullptr, value.get());
  });
}

void StreamAdapter::receiveKey(MoxAttr const& attribute, bool removed, In& in) {
  Collection& members = collection(attribute);
  AnyValue key(members.keyOps());
  members.keyOps().read(key.get(), &in);
  if (members.keyOps().check) members.keyOps().check(key.get());
  apply(attribute, key.get(), [&] {
    if (removed) return receiveRemoval(attribute, key.get());
    if (attribute.kind == Kind::values) {
      auto& values = static_cast<AnyValueCollection&>(members);
      AnyValue value(values.memberOps());
      values.memberOps().read(value.get(), &in);
      checkReceived(values.memberOps(), value.get());
      values.set(*moxNotifier(), attribute.id, key.get(), value.get());
    } else {
      auto& references = static_cast<AnyReferenceCollection&>(members);
      references.set(*moxNotifier(), attribute.id, key.get(),
                     receivedTarget(references.memberTable(), in.nextU64()));
    }
    if (MapMember const* const member = members.find(key.get())) {
      member->moxMarkedForDeletionIs(false);
    }
  });
}

Entity* StreamAdapter::receivedTarget(TypeTable const& type, EntityId id) const {
  StreamAdapter const* const adapter = log_->adapter(Demuxer::received(id));
  Entity* const target = adapter ? adapter->moxNotifier() : nullptr;
  if (target && !target->fwkType()->table().isA(type)) {
    throw AttrLogEntityException("Entity is the wrong type");
  }
  // The announcing end knows all that may be named, and undoes what the peer has made of the key.
  // The other end has nothing there until it hears more.
  if (!target && id && isAnnouncer()) throwRangeException("a reference to an unknown entity");
  return target;
}

void StreamAdapter::receiveRemoval(MoxAttr const& attribute, void const* key) {
  Collection& members = collection(attribute);
  MapMember* const member = members.find(key);
  if (member && attribute.kind == Kind::owned) {
    Entity& entity = *static_cast<EntityCollection&>(members).entityOf(*member);
    if (StreamAdapter* const adapter = log_->adapter(entity)) {
      // References on their way may still name the member; the peer says when it is gone.
      adapter->isWeakReferenceIs(false);
    } else if (!isAnnouncer()) {
      Demuxer::letGo(entity);
    }
  }
  members.remove(*moxNotifier(), attribute.id, key);
}

std::vector<Ptr<StreamAdapter>> StreamAdapter::members() const {
  std::vector<Ptr<StreamAdapter>> found;
  anySent(*table_, [&](MoxAttr const& attribute) {
    if (attribute.kind != Kind::owned) return false;
    auto const& all = static_cast<EntityCollection const&>(collection(attribute));
    for (MapIterator at(all); at; at.advance()) {
      StreamAdapter* const adapter = log_->adapter(*all.entityOf(*at.member()));
      if (adapter) found.emplace_back(adapter);
    }
    return false;
  });
  return found;
}

void StreamAdapter::receiveMember(MoxAttr const& attribute, TypeTable const& type,
                                  ReceivedArguments const& arguments, EntityId id) {
  Name const& name = arguments.name();
  auto const change = [&] {
    Entity& owner = *moxNotifier();
    auto& members = static_cast<EntityCollection&>(collection(attribute));
    Ptr<Entity> member(members.entity(name));
    StreamAdapter* const known = log_->adapter(id);
    if (!known && (id < 4 || Demuxer::isOwn(id))) {
      throwRangeException("an announcement without an id");
    }
    if (known && (!member || known->moxNotifier() != member.get())) {
      Ptr<Entity> const other(known->moxNotifier());
      if (isAnnouncer() || !arguments.equal(type, *other)) {
        throwRangeException("an announcement under the id of another entity");
      }
      // It was a member here until a moment ago. The peer hears that it is gone, and announces its
      // own anew.
      log_->forget(*known);
      if (!Demuxer::isOwn(id)) Demuxer::letGo(*other);
      return;
    }
    if (member && !known) {
      StreamAdapter* const adapter = log_->adapter(*member);
      // Both ends made the member at once: the one that announces the owner wins.
      if ((!adapter || Demuxer::isOwn(adapter->id_)) && isAnnouncer()) {
        log_->refuse(id);
        return owe(attribute, &name);
      }
      if (adapter && Demuxer::isOwn(adapter->id_)) log_->forget(*adapter);
      // A reactor may make another one while it hears that this one goes.
      for (int i = 0; member && (log_->adapter(*member) || !arguments.equal(type, *member)); ++i) {
        if (i == attempts) throwRangeException("a member that will not go");
        {
          Applying removing(*this, attribute, &name);
          receiveRemoval(attribute, &name);
          member = members.entity(name);
        }
        if (!log_) return;
      }
      if (member) log_->adapterIs(*member, id, flags_ & inheritedFlags);
    }
    if (!member) {
      member = members.create(owner, attribute.id, type, name, arguments.others());
      // Bound before its owner's reactors hear of it, so that what they change of it is sent.
      log_->adapterIs(*member, id, flags_ & inheritedFlags);
      members.notify(owner, attribute.id, &member->name());
      if (!log_) return;
    }
    if (MapMember const* const entry = members.find(&name)) entry->moxMarkedForDeletionIs(false);
    if (StreamAdapter* const adapter = log_->adapter(*member)) adapter->confirmed(true);
  };
  try {
    apply(attribute, &name, change);
  } catch (...) {
    if (log_ && isAnnouncer()) log_->refuse(id);
    throw;
  }
}

// A member in question is confirmed, or it has left its collection, so that nobody will confirm it.
void StreamAdapter::confirmed(bool byPeer) {
  if (!(flags_ & unconfirmed)) return;
  flags_ &= ~unconfirmed;
  if (byPeer && !isAnnouncer()) flowOut_ = nullptr;  // the peer's state is on its way and wins
  log_->flowOutIs(*this);
}

void StreamAdapter::handleAttrTransaction(MoxAttr const& attribute, AttrTransactionType type) {
  if (!attribute.isCollection()) throwRangeException("a transaction marker without a collection");
  if (isAnnouncer()) throwRangeException("a transaction marker for members announced here");
  Collection& members = collection(attribute);
  bool const isOpen = transactions_ && std::find(transactions_->begin(), transactions_->end(),
                                                 attribute.id) != transactions_->end();
  bool const marks = type == AttrTransactionType::begin;
  if (!marks && !isOpen) return;

  std::vector<Ptr<MapMember>> swept;
  for (MapIterator at(members); at; at.advance()) {
    MapMember& member = *at.member();
    if (type == AttrTransactionType::end) {
      if (member.moxMarkedForDeletion()) swept.emplace_back(&member);
      continue;
    }
    member.moxMarkedForDeletionIs(marks);
    if (attribute.kind != Kind::owned) continue;
    Entity const& entity = *static_cast<EntityCollection&>(members).entityOf(member);
    if (StreamAdapter* const adapter = log_->adapter(entity)) {
      adapter->flags_ = marks ? adapter->flags_ | unconfirmed : adapter->flags_ & ~unconfirmed;
      log_->flowOutIs(*adapter);
    }
  }
  for (Ptr<MapMember> const& member : swept) {
    if (!log_) return;
    void const* const key = members.keyOf(*member);
    if (members.find(key) != member.get() || !member->moxMarkedForDeletion()) continue;
    apply(attribute, key, [&] { receiveRemoval(attribute, key); });
  }
  if (marks && !isOpen) {
    if (!transactions_) transactions_ = std::make_unique<std::vector<AttributeId>>();
    transactions_->push_back(attribute.id);
  } else if (!marks) {
    std::erase(*transactions_, attribute.id);
    if (transactions_->empty()) transactions_ = nullptr;
  }
}

// A replica is about to be sent whole, or has been.
void StreamAdapter::syncModeIs(std::uint32_t mode) {
  if (mode > 2) throwRangeException("SyncMode");
  AttrTransactionType const type =
      mode == 2 ? AttrTransactionType::begin : AttrTransactionType::end;
  anySent(*table_, [&](MoxAttr const& attribute) {
    if (attribute.isCollection()) handleAttrTransaction(attribute, type);
    return !log_;
  });
}

}  // namespace Mox::NboAttrLog
