#include "Mox/log/internal/Sender.h"

#include <algorithm>

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

using Walk = CollectionFlow::Walk;

namespace {

/// What `write` returns; false if its record cannot be written, which then stays owed.
template <class Write>
bool attempt(Write&& write) {
  for (int i = 0; i < attempts; ++i) {
    try {
      return write();
    } catch (AttrLogRecordException const& error) {
      trace(error.text());
    }
  }
  return false;
}

}  // namespace

inline bool Sender::mayWrite(Binding const& binding) const {
  constexpr std::uint32_t silent =
      Binding::unconfirmed | Binding::outputHold | Binding::outputMuted;
  return !table_.isClosed() && !(binding.flags() & silent);
}

inline void Sender::writeNow(Binding& binding, MoxAttr const& attribute, void const* key) {
  bool written = true;
  try {
    if (key) {
      written = writer_.writeKey(binding, attribute, key, false);
    } else {
      writer_.writeScalar(binding, attribute);
    }
  } catch (AttrLogRecordException const&) {
    written = false;
  }
  if (!written) {
    binding.owe(attribute, key);
  } else if (binding.flowOut()) {
    binding.paid(attribute, key);
  }
}

void Sender::changed(Binding& binding, AttributeId id, void const* key) {
  if (table_.isClosed() || binding.flags() & Binding::outputMuted) return;
  MoxAttr const* const attribute = binding.table().find(id);
  if (!attribute || !attribute->isSent()) {
    if (id == Entity::parentId && !binding.entity()->parent()) {
      binding.confirmed(false);
      if (binding.flags() & Binding::refused) table_.forget(binding);
    }
    return;
  }
  if (binding.isDirectory() && !attribute->isCollection()) return;
  Conflicts::Applying* const applying = conflicts_.applying(binding, *attribute, key);
  if (applying && !std::exchange(applying->isTold, true)) return;
  if (binding.flags() & Binding::readOnly) {
    throw InternalException(format("%s of the read-only replica %s cannot be changed",
                                   attribute->name, binding.entity()->fullName()));
  }
  if (key && binding.hasTransactions()) {
    // The peer's opening marker has marked the key, and now this end sets it. The peer cannot know
    // that yet, and its closing marker would sweep the new value away.
    MapMember const* const member = binding.collection(*attribute).find(key);
    if (member) member->moxMarkedForDeletionIs(false);
  }
  if (applying) {
    applying->isOverruled = true;
  } else if (mayWrite(binding) && out_.hasSufficientBuffer()) {
    writeNow(binding, *attribute, key);
  } else {
    binding.owe(*attribute, key);
  }
}

void Sender::handleFlowOut() {
  table_.oweMissed();
  while (table_.hasTurns() && out_.hasSufficientBuffer()) {
    Ptr<Binding> const binding = table_.takeTurn();
    // One that stops goes to the end of the queue: its references may wait for announcements that
    // the others owe.
    if (binding && flowEntity(*binding) == Flow::noRoom) table_.flowOutIs(*binding);
  }
  // The latest end comes first. Here members end before their owner. A peer that heard of theirs
  // first would find its copies still held by its copy of the owner, and take them for lost.
  while (table_.nextGone() && out_.hasSufficientBuffer()) {
    writer_.writeGone(*table_.nextGone());
    table_.goneDel();
  }
}

Sender::Flow Sender::flowEntity(Binding& binding) {
  if (!mayWrite(binding)) return Flow::waits;
  FlowOut& owed = *binding.flowOut();
  bool noRoom = false;
  anySent(binding.table(), [&](MoxAttr const& attribute) {
    bool const all = attribute.id >= owed.owedFrom;
    if (!attribute.isCollection()) {
      auto const one = std::find(owed.scalars.begin(), owed.scalars.end(), attribute.id);
      if (binding.isDirectory() || (!all && one == owed.scalars.end())) return false;
      if (!out_.hasSufficientBuffer()) return noRoom = true;
      bool const written = attempt([&] { return writer_.writeScalar(binding, attribute), true; });
      if (written && one != owed.scalars.end()) owed.scalars.erase(one);
      if (!written && one == owed.scalars.end()) owed.scalars.push_back(attribute.id);
      if (all) owed.owedFrom = attribute.id + 1;
      return false;
    }
    if (all) {
      owed.is(attribute, binding.collection(attribute).keyOps()).start();
      owed.owedFrom = attribute.id + 1;
    }
    CollectionFlow* const flow = owed.find(attribute.id);
    if (!flow) return false;
    switch (flowCollection(binding, *flow)) {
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
  binding.paidAll();
  return Flow::done;
}

bool Sender::walk(Binding& binding, CollectionFlow& flow) {
  MoxAttr const& attribute = flow.attribute;
  Collection const& members = binding.collection(attribute);
  if (flow.walk == Walk::owed) {
    if (!out_.hasSufficientBuffer()) return false;
    if (flow.aborted) writer_.writeMarker(binding, attribute, AttrTransactionType::abort);
    writer_.writeMarker(binding, attribute, AttrTransactionType::begin);
    flow.aborted = false;
    flow.resumeAt = nullptr;
    flow.walk = Walk::open;
  }
  if (flow.walk == Walk::open) {
    MapIterator at(members, flow.resumeAt ? members.from(flow.resumeAt->key()) : members.first());
    for (; at; at.advance()) {
      void const* const key = members.keyOf(*at.member());
      if (!out_.hasSufficientBuffer()) {
        flow.resumeAt = std::make_unique<DirtyKeys::Entry>(members.keyOps(), key);
        return false;
      }
      if (attempt([&] { return writer_.writeKey(binding, attribute, key, true); })) {
        flow.keys.del(key);
      } else {
        flow.keys.is(key).toldGone = true;  // the closing marker tells it
      }
    }
    flow.resumeAt = nullptr;
    flow.walk = Walk::atEnd;
  }
  return true;
}

Sender::Flow Sender::flowCollection(Binding& binding, CollectionFlow& flow) {
  if (!walk(binding, flow)) return Flow::noRoom;
  MoxAttr const& attribute = flow.attribute;
  Collection const& members = binding.collection(attribute);
  bool waits = false;
  for (MapIterator at(flow.keys); at; at.advance()) {
    if (!out_.hasSufficientBuffer()) return Flow::noRoom;
    auto& entry = static_cast<DirtyKeys::Entry&>(*at.member());
    // A removal that cannot be written has a key too long for any record. So the peer has never
    // been sent that key, and nothing is owed.
    if (attempt([&] { return writer_.writeKey(binding, attribute, entry.key(), false); }) ||
        !members.find(entry.key())) {
      flow.keys.del(entry.key());
    } else if (isExpected(binding, attribute, entry.key())) {
      waits = true;
    } else if (!entry.toldGone) {
      entry.toldGone =
          attempt([&] { return writer_.writeRemoval(binding, attribute, entry.key()), true; });
    }
  }
  if (waits) return Flow::waits;
  if (flow.walk == Walk::atEnd) {
    if (!out_.hasSufficientBuffer()) return Flow::noRoom;
    writer_.writeMarker(binding, attribute, AttrTransactionType::end);
    flow.walk = Walk::none;
  }
  return flow.keys.members() ? Flow::waits : Flow::done;
}

bool Sender::isExpected(Binding const& binding, MoxAttr const& attribute, void const* key) const {
  if (attribute.kind != MoxAttr::Kind::references) return false;
  auto const& members = static_cast<AnyReferenceCollection const&>(binding.collection(attribute));
  MapMember const* const member = members.find(key);
  return member && table_.isExpected(*members.targetOf(*member));
}

}  // namespace Mox::NboAttrLog
