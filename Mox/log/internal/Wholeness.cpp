#include "Mox/log/internal/Wholeness.h"

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

void Wholeness::begin() {
  Binding* const directory = table_.publisher();
  if (!directory) return;
  ensureWord(*directory);
  directory->oweAll();
}

void Wholeness::listed(Binding& root, Listing listing, Ptr<FirstState> const& of) {
  bool const isNew = listing != Listing::again && !root.isCalledWhole;
  if (isNew) ensureWord(root);
  if (!word(root)) return;
  Ptr<FirstState> const all = of ? of : lateOf(*table_.publisher());
  if (isNew) {
    bool const hadFirstState = root.debts() && root.debts()->firstState;
    root.oweAll(all);
    // Bound without one, it would come behind all that have one. In front it would overtake them.
    if (!hadFirstState) root.debts()->ledger.urgent.push(*root.debts());
  }
  if (all) halfRoots_[root.entity()->moxName()] = all;
}

Word& Wholeness::ensureWord(Binding const& root) {
  if (Word* const pending = word(root)) return *pending;
  bool const lacks = !Dir::isWhole(*root.entity());
  return words_.try_emplace(root.entityId(), root.entityId(), due_, lacks).first->second;
}

Ptr<FirstState> Wholeness::late(Binding const& holder) {
  if (words_.empty() || !holder.entityId()) return nullptr;
  Ptr<FirstState> found;
  for (Ptr<Entity> at(holder.entity()); at; at = at->parent()) {
    Binding const* const root = table_.named(*at);
    if (root && root->isRoot() && !root->isDirectory()) found = joined(found, lateOf(*root));
  }
  return found ? found : lateOf(*table_.publisher());
}

Ptr<FirstState> Wholeness::lateOf(Binding const& root) {
  constexpr unsigned most = 100;
  Word* const pending = word(root);
  if (!pending || pending->late == most) return nullptr;
  ++pending->late;
  return firstState(root);
}

Ptr<FirstState> Wholeness::firstState(Binding const& root) {
  Word* const pending = word(root);
  if (!pending) return nullptr;
  Ptr<FirstState> const own =
      pending->unwritten ? Ptr(pending->unwritten) : make<FirstState>(*pending);
  // The directory waits for it, too, though the root may leave that before it is written.
  auto const found = halfRoots_.find(root.entity()->moxName());
  bool const isListed = found != halfRoots_.end() && table_.entryOf(*root.entity());
  return isListed ? joined(own, found->second) : own;
}

void Wholeness::changed(Binding& root) {
  if (!table_.publisher() || !root.entityId() || !root.isAnnouncer() || !root.isRoot()) return;
  Bindings::markOwners(*root.entity());  // it may have come to new ones
  if (Dir::isWhole(*root.entity())) {
    // Changes of the replica may still be owed. A state that is sent anew has them all.
    Word* const pending = word(root);
    if (pending && std::exchange(pending->hasLacked, false)) root.oweAll();
    return;
  }
  Word& pending = ensureWord(root);
  pending.hasLacked = true;
  due_.push(pending);
  // Without a root that has been whole, the directory is not whole either.
  bool const isListed = !root.isDirectory() && table_.entryOf(*root.entity());
  if (!isListed || !root.isCalledWhole || !root.mayWrite()) return;
  Binding const& directory = *table_.publisher();
  bool const wasWhole = !word(directory);
  due_.pushFront(ensureWord(directory));
  Ptr<FirstState> const all = firstState(directory);
  halfRoots_[root.entity()->moxName()] = all;
  if (!wasWhole) return;
  for (auto const& [id, other] : words_) {  // others may have come since, and be half there
    Binding const* const one = table_.binding(id);
    if (one && one->mayWrite() && table_.entryOf(*one->entity())) {
      halfRoots_[one->entity()->moxName()] = all;
    }
  }
}

void Wholeness::blocked(Binding& binding) {
  if (binding.debts()) binding.debts()->leaveFirstStates();
  release(binding);
}

void Wholeness::walkEnded(Binding const& binding) {
  if (Word* const pending = binding.isRoot() ? word(binding) : nullptr) due_.push(*pending);
}

void Wholeness::forget(Binding const& binding) {
  release(binding);
  if (binding.isRoot()) words_.erase(binding.entityId());
}

void Wholeness::release(Binding const& root) {
  if (root.isRoot() && table_.entryOf(*root.entity())) unlisted(root.entity()->moxName());
}

void Wholeness::writeDue() {
  while (Word* const next = due_.front()) {
    next->unlink();
    writeDue(*next, next->id == directoryId ? *table_.publisher() : *table_.binding(next->id));
  }
}

void Wholeness::writeDue(Word& word, Binding& root) {
  Debts const* const debts = root.debts();
  // The record would close an open walk of the root's own collections.
  bool const isWalking =
      debts && std::ranges::any_of(debts->collections, &CollectionDebt::isOpenAtPeer);
  if (isWalking || !root.mayWrite()) return;
  // It has been interrupted. The peer hears that though it may be whole again by now.
  if (root.isCalledWhole) writer_.writeSyncMode(root, Binding::SyncMode::none);
  root.isCalledWhole = false;
  bool const isListed = root.isDirectory() || table_.entryOf(*root.entity());
  if (isListed && (word.unwritten || !Dir::isWhole(*root.entity()))) return;
  if (isListed) {
    root.isCalledWhole = true;
    writer_.writeSyncMode(root, Binding::SyncMode::synchronized);
  }
  forget(root);
}

void Wholeness::received(Binding const& root, bool isWhole) {
  if (root.isRoot()) arrivalIs(*root.entity(), isWhole ? Arrival::whole : Arrival::part);
}

void Wholeness::left(Entity& replica) {
  if (replica.moxArrival() == Arrival::whole) arrivalIs(replica, Arrival::left);
}

void Wholeness::arrivalIs(Entity& replica, Arrival arrival) {
  Arrival const former = replica.moxArrival();
  if (former == arrival) return;
  replica.moxArrivalIs(arrival);
  tellOtherLogs(replica);
  if (former != Arrival::whole && arrival != Arrival::whole) return;
  Ptr<Dir> const directory(table_.replicas());
  if (directory.get() == &replica) return directory->synchronizedNotify();
  if (directory && directory->entities().holds(replica)) {
    directory->synchronizedNotify(replica.moxName());
  }
}

void Wholeness::tellOtherLogs(Entity& replica) {
  Binding::find(replica, [](Binding& one) {
    one.wholenessChanged();
    return false;
  });
  if (replica.moxHasPublishedPart()) forMembers(replica, tellOtherLogs);
}

void Wholeness::interrupted(Dir& replicas) {
  Ptr<Dir> const held(&replicas);
  bool const wasWhole = replicas.isSynchronized();
  replicas.moxArrivalIs(Arrival::part);
  tellOtherLogs(replicas);
  std::vector<Ptr<Dir::Entry>> lost;
  for (Dir::Entities::IteratorConst at(replicas.entities()); at; at.advance()) {
    Entity& replica = *at->entity();
    if (at->isSynchronized()) lost.emplace_back(at.ptr());
    if (replica.moxArrival() != Arrival::part) replica.moxArrivalIs(Arrival::left);
    tellOtherLogs(replica);
  }
  // An error of one reactor must not keep the news about the other replicas from the rest.
  constexpr auto what = "while a connection begins or ends";
  if (wasWhole) traceErrors(what, [&] { replicas.synchronizedNotify(); });
  for (Ptr<Dir::Entry> const& entry : lost) {
    traceErrors(what, [&] { replicas.synchronizedNotify(entry->key()); });
  }
}

}  // namespace Mox::NboAttrLog
