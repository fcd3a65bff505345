/*
 * Carries one entity through its time on a log: joining and leaving, taking and losing an id, and
 * collecting what is still to be written. `owe`, `oweAll` and `oweAnswer` record debts and queue
 * them, `paid` removes them, and `review` decides whether the rest needs a turn, has to wait or
 * can be dropped. `idIs` wipes this state, and `logIs` goes through it, so nothing owed under one
 * id passes to the next. Off a log, `log_` is null and notifications do nothing.
 */
#include "Mox/log/internal/Binding.h"

#include "Mox/base/Trace.h"
#include "Mox/log/Demuxer.h"

namespace Mox::NboAttrLog {

namespace {

// The flags that a caller may set. The three left out are kept by the binding itself: `isActive`
// is worked out on request, and the other two change through `isUnconfirmedIs` and `mute`.
constexpr std::uint32_t givenFlags =
    Binding::Mox_BitSet::notificationBitMask() &
    ~(Binding::isActive | Binding::unconfirmed | Binding::outputMuted);

}  // namespace

// Starts out weak and on no log. The entity is kept alive only once `holdsForCallerIs` or
// `holdsForPeerIs` says so.
Binding::Binding(Entity& entity, std::uint32_t flags, Ptr<ChannelEntry> channel)
    : flags_(flags & givenFlags), table_(&entity.fwkType()->table()), channel_(std::move(channel)) {
  isWeakReferenceIs(true);
  isRegisteredNotifieeIs(true);
  NotifieeConst::notifierIs(Ptr<PtrInterface const>(&entity));
}

Binding::~Binding() { release(); }

std::uint32_t Binding::flags() const {
  return log_ && log_->isApplying(*this) ? flags_ | isActive : flags_;
}

void Binding::notificationFlagsIs(Mox_BitSet flags) {
  Ptr<Binding> const held(this);
  // Has to be worked out before `flags_` is overwritten: it is true only if the hold was set and
  // the new flags lack it.
  bool const isLifted = flags_ & ~flags & outputHold;
  flags_ = (flags & givenFlags) | (flags_ & ~givenFlags);
  if (isLifted && log_) {
    if (isAnnouncer()) oweAll(log_->lateState(*this));
    review();
    log_->unblocked();
  }
  if (log_ && has(outputHold)) log_->blocked(*this);
  updateHold();
}

void Binding::doNotification(AttributeId id, void const* key) {
  if (log_) log_->tell(*this, id, key);
}

void Binding::handleAttrDeserialization(AttributeId id, DeserializationOptions,
                                        std::uint32_t length, Ptr<In> const& in) {
  if (!log_) return;
  // Without a payload, the call is only a test of whether the entity is being applied just now,
  // and throws if so.
  if (in) return log_->answer(*this, id, length, *in);
  if (log_->isApplying(*this)) throwInternalException("entity reactor is already active");
}

void Binding::doRemountSelf(Ptr<Out> const& log) {
  Ptr<Demuxer> const next(log ? ValidPtr<Demuxer>(log->demuxer()).get() : nullptr);
  Ptr<Binding> const held(this);
  Ptr<Entity> const served(entity());
  if (log_) log_->detach(*this);
  // Reactors have run, if a member was held by nothing but the old log.
  if (next && !next->isClosed() && !log_ && entity()) next->inside().attach(*this);
}

void Binding::notifierIs(Ptr<PtrInterface const> const& notifier) {
  Ptr<Entity const> const given(notifier);
  if (given && given.get() == entity()) return;
  Ptr<Binding> const held(this);
  Ptr<Entity> const old(entity());  // its reactors hear of its end when all is done
  // Noted before the binding leaves its log, so that it can join the same one again with the new
  // entity.
  Ptr<Out> const log = nboAttrLogOut();
  doRemountSelf(nullptr);
  if (log_) return;  // a reactor has attached it again
  // `table_` still describes the old entity here. One whose type is not derived from it cannot be
  // served, and the binding is left empty.
  if (!given || !given->fwkType()->table().isA(*table_)) return release();
  table_ = &given->fwkType()->table();
  NotifieeConst::notifierIs(given);
  holdsForCallerIs(!given->parent());
  if (log && log->demuxer()) doRemountSelf(log);
}

void Binding::hasNotificationActiveIs(bool active) {
  if (active == hasNotificationActive()) return;
  NotifieeConst::hasNotificationActiveIs(active);
  if (!active || !log_) return;
  // It has not heard what changed meanwhile, nor that the entity has an owner now.
  if (entity()->parent() && !isDirectory()) holdsForCallerIs(false);
  if (isAnnouncer()) oweAll(log_->lateState(*this));
}

void Binding::onNotificationException(AttributeId id) { traceUnwritten(id, currentErrorText()); }

void Binding::traceUnwritten(AttributeId id, String8 const& why) const {
  trace(format("%s of %s was not written: %s", table_->nameOf(id),
               entity() ? entity()->fullName() : String8(), why));
}

void Binding::logIs(Log* log) {
  idIs(0);
  log_ = log;
  isAttached = isMade = false;
}

void Binding::logHasEnded() {
  // With a single reference left, no caller keeps the binding, so the entity can go at once.
  if (references() == 1 || !entity()) return release();
  Ptr<Entity> const served(entity());
  holdsForPeerIs(false);
  holdsForCallerIs(!served->parent());
}

void Binding::idIs(EntityId id) {
  // The entity must still be there while an id is given up, since it is marked as having had one.
  if (id_) {
    entity()->moxHadIdIs(true);
    if (!has(readOnlyRemote)) entity()->moxWasSharedIs(true);
  }
  dropDebts();
  flowIn_ = nullptr;
  id_ = id;
  ownerId_ = listedAt = 0;
  isAskedFor = isEntry_ = isPutBack = isRefused = peerHolds = owesKept = isCalledWhole = false;
  flags_ &= ~unconfirmed;
}

void Binding::isUnconfirmedIs(bool isUnconfirmed) {
  if (isUnconfirmed == has(unconfirmed)) return;
  flags_ ^= unconfirmed;
  if (isUnconfirmed) return;
  review();
  log_->unblocked();
}

void Binding::holdsForCallerIs(bool holds) {
  holdsForCaller_ = holds;
  updateHold();
}

void Binding::holdsForPeerIs(bool holds) {
  holdsForPeer_ = holds;
  updateHold();
}

Debts& Binding::ensureDebts() {
  if (!debts_) debts_ = make<Debts>(*this, log_->ledger());
  // This end no longer holds the entity then, so the debts must, until they are written.
  if (peerHolds) debts_->held = entity();
  return *debts_;
}

void Binding::dropDebts() {
  // `debts_` is null before `clear` runs, so whatever that sets off finds nothing owed.
  if (debts_) std::exchange(debts_, nullptr)->clear();  // a caller may still hold them
}

void Binding::owe(MoxAttr const& attribute, void const* key) {
  Debts& debts = ensureDebts();
  if (!key) {
    debts.ensureSetting(attribute).state = SettingDebt::State::owed;
    return debts.queue();
  }
  CollectionDebt& debt = debts.ensureCollection(attribute, collection(attribute));
  KeyDebt& owed = debt.owe(key);
  if (!isAnnouncer()) return;
  if (!owed.firstState && attribute.kind != MoxAttr::Kind::values) {
    owed.firstState = log_->lateState(*this);
  }
  debt.limitRemovals();
}

void Binding::oweAll(Ptr<FirstState> const& firstState) {
  Debts& debts = ensureDebts();
  // With `allFrom` at 0, `willWrite` is true for every attribute, and a walk already under way
  // starts over.
  debts.allFrom = debts.resumeAt = 0;
  debts.firstState = joined(debts.firstState, firstState);
  if (isRoot()) debts.firstState = joined(debts.firstState, log_->firstState(*this));
  debts.queue();
}

void Binding::oweAnswer(MoxAttr const& attribute, void const* key, std::size_t bytes,
                        EntityId lostId) {
  // The peer chooses these keys and their size, and need not read the answers.
  constexpr std::size_t mostBytes = 1 << 20;
  if (!key) return owe(attribute, key);
  Debts& debts = ensureDebts();
  CollectionDebt& debt = debts.ensureCollection(attribute, collection(attribute));
  // A key that is owed already adds no weight, so repeated records for it do not use up the limit.
  std::size_t const weight = debt.keys[key] || attribute.isSingle ? 0 : bytes + sizeof(KeyDebt);
  // The limit is 1,048,576 bytes for the whole ledger. With 1,048,000 in use, a key of weight 600
  // would exceed it, so the collection is owed as a walk and the key is not stored.
  if (weight && debts.ledger.answerBytes + weight > mostBytes) {
    debt.oweWalk();
    return debts.queue();
  }
  KeyDebt& answer = debt.owe(key);
  answer.weigh(weight);
  answer.lostId = lostId;
}

void Binding::paid(MoxAttr const& attribute, void const* key) {
  if (!debts_) return;
  if (!key) {
    debts_->giveUp(attribute);
  } else if (CollectionDebt* const debt = debts_->collection(attribute)) {
    debt->keys.del(key);
  }
  // This may drop the debts altogether, so a pointer to them taken before the call must not be
  // used after it.
  review();
}

void Binding::passedOver(MoxAttr const& attribute, void const* key) {
  CollectionDebt const* const debt = key ? this->debt(attribute) : nullptr;
  if (KeyDebt* const owed = debt ? debt->keys[key] : nullptr)
    owed->atPeer = KeyDebt::AtPeer::former;
}

bool Binding::willWrite(MoxAttr const& attribute, void const* key) const {
  if (!debts_) return false;
  // The walk has yet to reach these. With `allFrom` at 5, attribute 6 will be written in any case,
  // but attribute 4 only if it has a debt of its own.
  if (attribute.id >= debts_->allFrom) return true;
  if (!key) {
    SettingDebt const* const debt = debts_->setting(attribute);
    return debt && debt->state == SettingDebt::State::owed;
  }
  CollectionDebt const* const debt = debts_->collection(attribute);
  return debt && debt->willWrite(key);
}

void Binding::review() {
  if (!debts_) return;
  // Collections whose last key was paid go first, or they could pass for debts below.
  std::erase_if(debts_->collections, [](auto const& debt) { return debt->empty(); });
  if (!debts_->hasDirtyAttributes()) return dropDebts();
  if (debts_->hasWork()) return debts_->queue();
  // Something is owed but cannot be written now. The first states must not wait for it, nor the
  // entity be kept alive by it.
  debts_->firstState = debts_->nextFirstState = nullptr;
  debts_->letEntityGo();
}

FlowIn& Binding::ensureFlowIn() {
  if (!flowIn_) flowIn_ = std::make_unique<FlowIn>();
  return *flowIn_;
}

void Binding::flowInDelIfEmpty() {
  if (flowIn_ && flowIn_->empty()) flowIn_ = nullptr;
}

void Binding::confirm(MoxAttr const& attribute, void const* key) const {
  if (!flowIn_ || !key) return;
  // Only a transaction open for this very attribute can have the key in question; others are left
  // as they are.
  auto const open = flowIn_->transactions.find(attribute.id);
  if (open != flowIn_->transactions.end()) open->second->inQuestion.del(key);
}

}  // namespace Mox::NboAttrLog
