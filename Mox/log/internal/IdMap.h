#pragma once

#include <map>
#include <vector>

#include "Mox/log/internal/Binding.h"

namespace Mox::NboAttrLog {

/// Bindings by the ids that one end has given. An end counts its ids up, so their low bits are an
/// index. A peer may choose others, and an id outlives many later ones: those whose slot is taken
/// stand in a tree. Memory follows the number of bindings, whatever their ids.
class IdMap {
 public:
  Binding* find(EntityId id) const {
    Binding* const binding = slots_[index(id)].get();
    if (binding && binding->entityId() == id) return binding;
    auto const found = others_.find(id);
    return found == others_.end() ? nullptr : found->second.get();
  }
  /// Where `find` looks first. It may hold another binding, or none.
  Ptr<Binding> const& slot(EntityId id) const { return slots_[index(id)]; }
  std::size_t size() const { return size_; }

  /// Takes a binding whose id is not here yet.
  void insert(Binding& binding) {
    if (++size_ > slots_.size() / 2) resize(2 * slots_.size());
    put(&binding);
  }
  void erase(Binding const& binding) {
    Ptr<Binding>& first = slots_[index(binding.entityId())];
    if (first.get() == &binding) {
      first = nullptr;
    } else {
      others_.erase(binding.entityId());
    }
    if (--size_ < slots_.size() / 16 && slots_.size() > fewest) resize(slots_.size() / 2);
  }

  template <class Visit>
  void forEach(Visit&& visit) const {
    for (Ptr<Binding> const& binding : slots_) {
      if (binding) visit(*binding);
    }
    for (auto const& [id, binding] : others_) visit(*binding);
  }

 private:
  static constexpr std::size_t fewest = 64;

  std::size_t index(EntityId id) const {
    return static_cast<std::size_t>(id / firstGivenId) & (slots_.size() - 1);
  }
  void put(Ptr<Binding> binding) {
    Ptr<Binding>& first = slots_[index(binding->entityId())];
    Ptr<Binding>& place = first ? others_[binding->entityId()] : first;
    place = std::move(binding);
  }
  void resize(std::size_t count) {
    auto slots = std::exchange(slots_, std::vector<Ptr<Binding>>(count));
    auto others = std::exchange(others_, {});
    for (Ptr<Binding>& binding : slots) {
      if (binding) put(std::move(binding));
    }
    for (auto& [id, binding] : others) put(std::move(binding));
  }

  std::vector<Ptr<Binding>> slots_ = std::vector<Ptr<Binding>>(fewest);  // a power of two
  std::map<EntityId, Ptr<Binding>> others_;
  std::size_t size_ = 0;
};

}  // namespace Mox::NboAttrLog
