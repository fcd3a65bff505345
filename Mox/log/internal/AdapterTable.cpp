#include "Mox/log/internal/AdapterTable.h"

#include <set>

namespace Mox::NboAttrLog {

/// The bindings that wait for one entity's announcement. They are woken, too, when it changes its
/// parent or ends.
class AdapterTable::Waiter : public Entity::NotifieeConst {
 public:
  Waiter(AdapterTable& table, Entity& target) : table_(table), target_(&target) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<PtrInterface const>(&target));
  }

  void onParent() override { table_.wake(*target_); }

  void add(EntityId binding) {
    // Those that are gone need not be woken.
    if (bindings.size() >= most_) {
      std::erase_if(bindings, [&](EntityId id) { return !table_.binding(id); });
      most_ = 64 + 2 * bindings.size();
    }
    bindings.insert(binding);
  }

  std::set<EntityId> bindings;

 protected:
  void notifierGone() override { table_.wake(*target_); }

 private:
  AdapterTable& table_;
  Entity* const target_;
  std::size_t most_ = 64;
};

AdapterTable::AdapterTable(Binding::Log& log, Ptr<Out> const& out) : log_(log), out_(out) {}

AdapterTable::~AdapterTable() = default;

void AdapterTable::open(Entity* published, Entity* replicas, std::uint32_t flags) {
  if (replicas) {
    replicator_ = make<Binding>(log_, *replicas, directoryId,
                                (flags & ~Binding::readOnlyRemote) | Binding::outputMuted, false);
  }
  if (published) {
    publisher_ = make<Binding>(log_, *published, directoryId, flags & ~Binding::readOnly, true);
    publisher_->isWeakReferenceIs(false);
    publisher_->oweAll();
  }
}

AdapterTable::Bindings AdapterTable::close() {
  closed_ = true;
  for (auto const& [target, waiter] : std::exchange(waiters_, {})) waiter->notifierIs(nullptr);
  Bindings bindings = std::exchange(bindings_, {});
  flowing_.clear();
  for (Ptr<Binding> const& directory :
       {std::exchange(publisher_, nullptr), std::exchange(replicator_, nullptr)}) {
    if (directory) directory->detach();
  }
  return bindings;
}

std::vector<Ptr<Binding>> AdapterTable::members(Binding const& owner) const {
  std::vector<Ptr<Binding>> found;
  anySent(owner.table(), [&](MoxAttr const& attribute) {
    if (attribute.kind != MoxAttr::Kind::owned) return false;
    auto const& all = static_cast<EntityCollection const&>(owner.collection(attribute));
    for (MapIterator at(all); at; at.advance()) {
      if (Binding* const member = binding(*all.entityOf(*at.member()))) found.emplace_back(member);
    }
    return false;
  });
  return found;
}

Binding& AdapterTable::bindingIs(Entity& entity, EntityId id, std::uint32_t flags) {
  Ptr<Binding> const binding = make<Binding>(log_, entity, id, flags, isOwn(id));
  bindings_[id] = binding;
  wake(entity);
  return *binding;
}

void AdapterTable::bindingDel(Binding& binding) {
  Ptr<Binding> const held(&binding);
  bindings_.erase(binding.entityId());
  binding.detach();
}

// Those that have ended.

void AdapterTable::end(Binding& binding) {
  EntityId const id = binding.entityId();
  bindingDel(binding);
  goneIs(id);
}

void AdapterTable::forget(Binding& binding) {
  for (Ptr<Binding> const& member : members(binding)) {
    if (isOwn(member->entityId())) forget(*member);
  }
  // Noted first: the entity may end with its binding, and others with it.
  goneIs(binding.entityId());
  missed_.insert(binding.entity());
  bindingDel(binding);
}

void AdapterTable::refuse(EntityId id) {
  // A peer that announces without end and does not read need not hear of each.
  constexpr std::size_t most = 10000;
  if (!binding(id) && gone_.size() < most) gone_.push_back({id, Ending::refused});
}

void AdapterTable::oweMissed() {
  if (missed_.empty()) return;
  auto const missed = std::exchange(missed_, {});
  if (lastSerial_ == 0) return;  // this end has announced nothing
  for (auto const& [id, binding] : bindings_) {
    if (isOwn(id)) binding->oweReferences(missed);
  }
}

// Whose turn it is.

void AdapterTable::flowOutIs(Binding& binding) {
  if (!binding.flowOut() || std::exchange(binding.flowOut()->queued, true)) return;
  flowing_.emplace_back(&binding);
}

Ptr<Binding> AdapterTable::takeTurn() {
  Ptr<Binding> binding = std::move(flowing_.front());
  flowing_.pop_front();
  if (!binding->isBound() || !binding->flowOut()) return nullptr;
  binding->flowOut()->queued = false;
  return binding;
}

// The target is to be announced by its owner, and the owner perhaps by its own. If this end takes
// any of them out of its collection first, that announcement never comes, and the reference would
// wait for ever. So each of them is watched, up to the first that the peer knows.
void AdapterTable::wait(Binding const& waiting, Entity& target) {
  for (Ptr<Entity> holder(&target); holder && !binding(*holder); holder = holder->parent()) {
    Ptr<Waiter>& waiter = waiters_[holder.get()];
    if (!waiter) waiter = make<Waiter>(*this, *holder);
    waiter->add(waiting.entityId());
  }
}

bool AdapterTable::isExpected(Entity const& entity) const {
  for (Ptr<Entity> holder = entity.parent(); holder; holder = holder->parent()) {
    if (Binding const* const known = binding(*holder)) return known != replicator_.get();
  }
  return false;
}

void AdapterTable::wake(Entity const& target) {
  auto const found = waiters_.find(&target);
  if (found == waiters_.end()) return;
  Ptr<Waiter> const waiter = std::move(found->second);
  waiters_.erase(found);
  waiter->notifierIs(nullptr);
  for (EntityId const id : waiter->bindings) {
    if (Binding* const waiting = binding(id)) flowOutIs(*waiting);
  }
}

}  // namespace Mox::NboAttrLog
