#include "Mox/log/internal/Wholeness.h"

namespace Mox::NboAttrLog {

namespace {

/// The logs that pass a replica on hear of it before the directory's reactors, which may have them
/// write.
void tellOtherLogs(Entity const& replica) {
  Binding::find(replica, [](Binding& one) {
    one.wholenessChanged();
    return false;
  });
}

}  // namespace

void Wholeness::changed(Binding& binding) {
  if (!binding.entityId() || !binding.isAnnouncer() || !binding.isRoot()) return;
  if (Dir::isWhole(*binding.entity())) {
    // Changes of the replica may still be owed. A state that is sent anew has them all.
    if (binding.debts() && binding.debts()->whole) binding.oweAll();
    return;
  }
  Debts& debts = binding.ensureDebts();
  if (!debts.whole) debts.whole = std::make_unique<WholeDebt>();
  debts.queue();
  if (binding.isDirectory()) return;
  // Without one of its roots the directory is not whole either.
  Debts& all = table_.publisher()->ensureDebts();
  debts.whole->within =
      all.whole && all.whole->unwritten ? Ptr(all.whole->unwritten) : all.beginFirstState();
  all.queue();
}

void Wholeness::pay(Binding& binding) {
  Debts& debts = *binding.debts();
  if (!debts.owesWholeness()) return;
  bool const isWhole = debts.isWhole();
  if (binding.isCalledWhole != isWhole) {
    binding.isCalledWhole = isWhole;
    writer_.writeSyncMode(binding,
                          isWhole ? Binding::SyncMode::synchronized : Binding::SyncMode::none);
  }
  if (isWhole) debts.whole = nullptr;
}

void Wholeness::received(Entity& replica, bool isWhole) {
  if (auto* const directory = dynamic_cast<Dir*>(&replica)) {
    if (directory->isSynchronized() == isWhole) return;
    directory->isSynchronizedIs(isWhole);
    tellOtherLogs(replica);
    return directory->synchronizedNotify();
  }
  Ptr<Dir> const directory(replica.parent());
  Ptr<Dir::Entry> const entry = directory ? directory->entry(replica.moxName()) : nullptr;
  if (!entry || entry->entity().get() != &replica || entry->isSynchronized() == isWhole) return;
  entry->stateIs(isWhole ? Dir::Entry::synchronized : 0);
  tellOtherLogs(replica);
  directory->synchronizedNotify(entry->key());
}

void Wholeness::interrupted(Dir& replicas) {
  replicas.holdsReplicasIs(true);
  Ptr<Dir> const held(&replicas);
  bool const wasWhole = replicas.isSynchronized();
  replicas.isSynchronizedIs(false);
  tellOtherLogs(replicas);
  std::vector<Ptr<Dir::Entry>> lost;
  for (Dir::Entities::IteratorConst at(replicas.entities()); at; at.advance()) {
    if (at->isSynchronized()) lost.emplace_back(at.ptr());
    at->stateIs(0);
    tellOtherLogs(*at->entity());
  }
  if (wasWhole) replicas.synchronizedNotify();
  for (Ptr<Dir::Entry> const& entry : lost) replicas.synchronizedNotify(entry->key());
}

}  // namespace Mox::NboAttrLog
