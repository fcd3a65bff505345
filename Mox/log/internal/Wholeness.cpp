#include "Mox/log/internal/Wholeness.h"

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

namespace {

/// What becomes of the owners of a root that is a member as well is to reach it.
void markOwners(Entity const& root) {
  for (Ptr<Entity> at = root.parent(); at && !Ptr<Dir>(at); at = at->parent()) {
    at->moxHasPublishedPartIs(true);
  }
}

}  // namespace

void Wholeness::begin() {
  Binding* const directory = table_.publisher();
  if (!directory) return;
  ensureWord(*directory);
  directory->oweAll();
}

void Wholeness::listed(Binding& root, Listing listing, Ptr<FirstState> const& of) {
  markOwners(*root.entity());
  if (listing != Listing::again && !root.isCalledWhole) {
    ensureWord(root);
    root.oweAll();
  }
  Word* const pending = word(root);
  Ptr<FirstState> const all = !pending || of ? of : lateOf(*table_.publisher());
  if (pending && all) await(*pending, root, all);
}

void Wholeness::await(Word& word, Binding const& root, Ptr<FirstState> const& all) {
  awaited_[root.entity()->moxName()] = all;
  if (word.unwritten) word.unwritten->joins(all);
}

Ptr<FirstState> Wholeness::late(Binding const& holder) {
  if (words_.empty()) return nullptr;
  Ptr<FirstState> found;
  for (Ptr<Entity> at(holder.entity()); at; at = at->parent()) {
    Binding const* const root = table_.named(*at);
    if (!root || !root->isRoot() || root->isDirectory()) continue;
    Ptr<FirstState> const own = lateOf(*root);
    if (found) {
      found = found->joins(own);  // a root may be a member of another one
    } else {
      found = own;
    }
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
  if (pending->unwritten) return pending->unwritten;  // it may wait for orphans, too
  auto const awaited = awaited_.find(root.entity()->moxName());
  bool const isAwaited = awaited != awaited_.end() && isInDirectory(root);
  Ptr<FirstState> const state = make<FirstState>(*pending);
  if (isAwaited) state->joins(awaited->second);
  return state;
}

void Wholeness::changed(Binding& root) {
  if (!table_.publisher() || !root.entityId() || !root.isAnnouncer() || !root.isRoot()) return;
  markOwners(*root.entity());  // it may have come to new ones
  if (Dir::isWhole(*root.entity())) {
    // Changes of the replica may still be owed. A state that is sent anew has them all.
    if (word(root)) root.oweAll();
    return;
  }
  due_.push(ensureWord(root));
  // Without a root that has been whole, the directory is not whole either.
  if (root.isDirectory() || !root.isCalledWhole || !root.mayWrite() || !isInDirectory(root)) return;
  Binding const& directory = *table_.publisher();
  bool const wasWhole = !word(directory);
  due_.pushFront(ensureWord(directory));
  Ptr<FirstState> const all = firstState(directory);
  if (!wasWhole) return await(*word(root), root, all);
  for (auto& [id, pending] : words_) {  // others may have come since, and be half there
    Binding const* const one = table_.binding(id);
    if (one && one->mayWrite() && isInDirectory(*one)) await(pending, *one, all);
  }
}

void Wholeness::blocked(Binding& binding) {
  if (binding.debts()) binding.debts()->leaveFirstState();
  release(binding);
}

void Wholeness::walkEnded(Binding const& binding) {
  if (Word* const pending = binding.isRoot() ? word(binding) : nullptr) due_.push(*pending);
}

void Wholeness::forget(Binding const& binding) {
  release(binding);
  if (binding.isRoot()) words_.erase(binding.entityId());
}

bool Wholeness::isInDirectory(Binding const& root) const {
  Binding const* const directory = table_.publisher();
  return directory && directory->members(*Dir::moxTable.find(Dir::entriesId)).holds(*root.entity());
}

void Wholeness::release(Binding const& root) {
  if (root.isRoot() && !root.isDirectory() && isInDirectory(root)) {
    unlisted(root.entity()->moxName());
  }
}

void Wholeness::writeDue() {
  while (Word* const next = due_.front()) {
    next->unlink();
    writeDue(*next, next->of == directoryId ? *table_.publisher() : *table_.binding(next->of));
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
  bool const isListed = root.isDirectory() || isInDirectory(root);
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
