#include "Mox/log/internal/Binding.h"

#include <algorithm>

#include "Mox/base/Trace.h"

namespace Mox {

NboAttrLog::StreamAdapter* Entity::moxNboAttrLogSa(Ptr<NboAttrLog::Out> const& log) const {
  // Stream adapters stand at the head of the list.
  for (NotifieeConst* reactor = firstReactor_; reactor && reactor->isStreamAdapter();
       reactor = reactor->next_) {
    auto* const binding = static_cast<NboAttrLog::Binding*>(reactor);
    if (binding->isOn(log)) return binding;
  }
  return nullptr;
}

}  // namespace Mox

namespace Mox::NboAttrLog {

namespace {

// So many removals may be owed singly; beyond that the collection is sent whole.
constexpr std::uint32_t mostRemovals = 1000;

}  // namespace

Binding::Binding(Log& log, Entity& entity, EntityId id, std::uint32_t flags, bool isAnnouncer)
    : isAnnouncer_(isAnnouncer),
      log_(&log),
      table_(&entity.fwkType()->table()),
      id_(id),
      flags_(flags) {
  isWeakReferenceIs(true);
  isRegisteredNotifieeIs(true);
  notifierIs(Ptr<PtrInterface const>(&entity));
}

void Binding::flagsIs(std::uint32_t flags) {
  bool const isLifted = flags_ & ~flags & outputHold;
  constexpr std::uint32_t running = refused | unconfirmed | outputMuted;
  flags_ = (flags & ~running) | (flags_ & running);
  if (!isLifted || !log_) return;
  if (isAnnouncer()) oweAll();
  log_->flowOutIs(*this);
}

void Binding::hasNotificationActiveIs(bool active) {
  if (active == hasNotificationActive()) return;
  NotifieeConst::hasNotificationActiveIs(active);
  if (active && log_ && isAnnouncer()) oweAll();  // it has not heard what changed meanwhile
}

void Binding::onNotificationException(AttributeId id) {
  trace(format("attribute %d of %s was not written", id, name()));
}

void Binding::notifierGone() {
  if (log_) log_->entityGone(*this);
}

void Binding::changed(AttributeId id, void const* key) {
  if (log_) log_->changed(*this, id, key);
}

void Binding::detach() {
  log_ = nullptr;
  flowOut_ = nullptr;
  notifierIs(nullptr);
}

void Binding::confirmed(bool byPeer) {
  if (!(flags_ & unconfirmed)) return;
  flags_ &= ~unconfirmed;
  if (byPeer && !isAnnouncer()) flowOut_ = nullptr;  // the peer's state is on its way and wins
  log_->flowOutIs(*this);
}

void Binding::owe(MoxAttr const& attribute, void const* key) {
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

void Binding::paid(MoxAttr const& attribute, void const* key) {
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

void Binding::oweAll() {
  if (!flowOut_) flowOut_ = std::make_unique<FlowOut>();
  flowOut_->owedFrom = 0;
  flowOut_->scalars.clear();
  log_->flowOutIs(*this);
}

void Binding::oweReferences(std::unordered_set<Entity const*> const& targets) {
  anySent(*table_, [&](MoxAttr const& attribute) {
    if (attribute.kind != MoxAttr::Kind::references) return false;
    auto const& members = static_cast<AnyReferenceCollection const&>(collection(attribute));
    for (MapIterator at(members); at; at.advance()) {
      if (targets.contains(members.targetOf(*at.member()))) {
        owe(attribute, members.keyOf(*at.member()));
      }
    }
    return false;
  });
}

bool Binding::hasTransaction(AttributeId id) const {
  return transactions_ && std::ranges::find(*transactions_, id) != transactions_->end();
}

void Binding::hasTransactionIs(AttributeId id, bool open) {
  if (open == hasTransaction(id)) return;
  if (open) {
    if (!transactions_) transactions_ = std::make_unique<std::vector<AttributeId>>();
    transactions_->push_back(id);
  } else {
    std::erase(*transactions_, id);
    if (transactions_->empty()) transactions_ = nullptr;
  }
}

}  // namespace Mox::NboAttrLog
