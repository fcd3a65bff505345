#pragma once

#include <deque>
#include <set>

#include "tests/Comparison.h"

namespace test {

/// A tree without any log, to which the writes of all ends are made at once. It knows which of its
/// entities a copy stands for, who writes what, and where the log promises nothing.
///
/// Time passes from rest to rest: at a rest everything has arrived and the ends are compared.
class Twin {
 public:
  using Entity = Mox::Entity;
  using Attribute = Mox::MoxAttr;
  using Ends = unsigned;  // a bit for each

  Twin() { add(*dir, nullptr, 0); }

  Mox::Ptr<Mox::Dir> const dir = Mox::make<Mox::Dir>("twin");

  /// Takes note of a new entity of the twin.
  void add(Entity& entity, Entity const* owner, unsigned maker) {
    facts_[&entity] =
        &all_.emplace_back(Facts{.owner = owner ? facts_.at(owner) : nullptr, .maker = maker});
  }
  void bind(Entity const& copy, Entity& entity) { bound_[&copy] = &entity; }
  void unbind(Entity const& copy) { bound_.erase(&copy); }

  /// What a copy stands for. Null where that cannot be told: since the last rest several members
  /// have had its name, or it has arrived without an owner.
  Mox::Ptr<Entity> of(Entity const& copy) {
    if (auto const found = bound_.find(&copy); found != bound_.end()) return found->second;
    Mox::Ptr<Entity> const parent = copy.parent();
    Mox::Ptr<Entity> const owner = parent ? of(*parent) : nullptr;
    if (!owner) return nullptr;
    Attribute const& attribute = *owner->fwkType()->table().find(copy.parentAttrId());
    void const* const key = keyFor(*owner, attribute, copy);
    Cell const& cell = this->cell(*owner, attribute, key);
    Entity* const entity = entityAt(*owner, attribute, key);
    if (!entity || cell.isOpen || cell.emptiedAt == rests_) return nullptr;
    bind(copy, *entity);
    return entity;
  }

  /// Whether the end is the one writer of the attribute or key: the first that asks is. A log
  /// clears the non-destructing mark of a copy that it lets go, so only the publisher marks, and
  /// only what it has made, owners and all.
  bool claim(unsigned end, Entity& entity, Attribute const& attribute, void const* key) {
    if (attribute.id == Entity::isNondestructingId && (end || facts_.at(&entity)->makers() != 1)) {
      return false;
    }
    Cell& cell = this->cell(entity, attribute, key);
    if (cell.sharers) return false;
    if (!cell.writer) cell.writer = end;
    return cell.writer == end;
  }

  /// Whether no end has or had anything under the key since the last rest.
  bool isUnused(Entity& entity, Attribute const& attribute, void const* key) {
    Cell const& cell = this->cell(entity, attribute, key);
    return !entityAt(entity, attribute, key) && !cell.isOpen && cell.emptiedAt != rests_;
  }
  /// Another end makes the same member, before either can have heard of it. Nobody removes it
  /// before the next rest.
  void share(unsigned end, Entity& owner, Attribute const& attribute, Entity& member) {
    Cell& cell = this->cell(owner, attribute, keyFor(owner, attribute, member));
    cell.sharers |= 1u << end;
    shared_.push_back(&cell);
    if (end) facts_.at(&member)->maker = end;
  }

  /// The end is about to write the attribute or key.
  void write(unsigned end, Entity& entity, Attribute const& attribute, void const* key) {
    Cell& cell = this->cell(entity, attribute, key);
    recent_.push_back({end, &cell.isOpen});
    facts_.at(&entity)->writtenBy |= 1u << end;
    Entity* const old = entityAt(entity, attribute, key);
    if (!old) return;
    std::set<Entity const*> seen;
    forReach(*old, [&](Entity& reached) {
      facts_.at(&reached)->releasedBy |= 1u << end;
      return seen.insert(&reached).second;
    });
    if (attribute.kind != Attribute::Kind::owned) return;
    cell.emptiedAt = rests_;
    removed_.emplace_back(old);
    recent_.push_back({end, &facts_.at(old)->isOpen});
    if (cell.isOpen) facts_.at(old)->isOpen = true;
  }
  /// The end has made a member.
  void made(unsigned end, Entity& owner, Attribute const& attribute, Entity& member) {
    add(member, &owner, end);
    recent_.push_back({end, &facts_.at(&member)->isOpen});
    facts_.at(&member)->isOpen = cell(owner, attribute, keyFor(owner, attribute, member)).isOpen;
  }
  /// The end has set a reference.
  void named(unsigned end, Entity& target) { named_.emplace_back(end, &target); }

  /// Nothing is promised of the attribute or key from now on.
  void open(Entity& entity, Attribute const& attribute, void const* key) {
    cell(entity, attribute, key).isOpen = true;
  }
  /// What those ends have written since the last rest may or may not arrive.
  void openWritesOf(Ends ends) {
    for (auto const& [end, isOpen] : recent_) *isOpen |= (ends >> end & 1) != 0;
  }

  /// Whether nothing but the end's own writes may change the attribute or key of its copy.
  bool isLeftTo(unsigned end, Entity& entity, Attribute const& attribute, void const* key) {
    Cell const& cell = this->cell(entity, attribute, key);
    Facts const& facts = *facts_.at(&entity);
    // What refers to something goes and comes with that, and may be undone where it has ended.
    Entity* const held = entityAt(entity, attribute, key);
    bool const isReference = attribute.kind == Attribute::Kind::references;
    if (end && held && (isReference || isMadeWith(*held, [](Entity&) { return true; }))) {
      return false;
    }
    return (cell.writer == end || cell.sharers >> end & 1) && !cell.isOpen &&
           !facts.isInOpenTree() && !(facts.releasers() & ~(1u << end));
  }

  /// Everything has arrived. Lets go of what is not in the tree, and of what copies stand for.
  void rest() {
    // A target that one end let go while another named it may have ended in between. So may the
    // copy of another end that wrote it, with those writes still owed.
    for (auto const& [end, target] : named_) {
      Facts& facts = *facts_.at(target.get());
      if (isWithin(*target, *dir) || !facts.releasers()) continue;
      facts.isOpen |= ((facts.releasers() | facts.writtenBy) & ~(1u << end)) != 0;
    }
    // So may one that only an unpublished root leads to now, with what replicas wrote to it.
    std::set<Entity const*> reached;
    forReach(*dir, [&](Entity& entity) { return reached.insert(&entity).second; });
    for (auto const& [entity, facts] : facts_) {
      facts->isOpen |= facts->releasers() && facts->writtenBy & ~1u && !reached.contains(entity);
    }
    for (Facts& facts : all_) facts.releasedBy = facts.writtenBy = 0;
    for (Cell* const cell : std::exchange(shared_, {})) cell->sharers = 0;
    named_.clear();
    recent_.clear();
    bound_.clear();
    removed_.clear();
    ++rests_;
  }

  /// At a rest: the first promise that an end does not keep. Its entities are bound anew.
  std::string difference(Mox::Dir& end) {
    struct Promises : Comparison {
      Promises(Twin& of, Mox::Dir& actual) : Comparison(*of.dir, actual), twin(of) {}
      bool isOpen(Entity& entity, Attribute const& attribute, void const* key) override {
        Entity* const below = entityAt(entity, attribute, key);
        return twin.cell(entity, attribute, key).isOpen || (below && twin.isOpen(*below));
      }
      Twin& twin;
    } comparison(*this, end);
    std::string const difference = comparison.difference();
    for (auto const& [entity, copy] : comparison.pairs()) bind(*copy, *entity);
    return difference;
  }

 private:
  /// An attribute or a key.
  struct Cell {
    std::optional<unsigned> writer;
    bool isOpen = false;
    int emptiedAt = -1;  // the number of rests when it last lost a member
    Ends sharers = 0;    // who else has made the member since the last rest
  };
  /// Of one entity; they outlast it.
  struct Facts {
    Facts* owner;
    unsigned maker;
    bool isOpen = false;
    Ends releasedBy = 0;  // who removed it, or a way to it, since the last rest
    Ends writtenBy = 0;   // since then too
    std::map<std::pair<Mox::AttributeId, std::string>, Cell> cells = {};

    bool isInOpenTree() const { return isOpen || (owner && owner->isInOpenTree()); }
    Ends makers() const { return 1u << maker | (owner ? owner->makers() : 0); }
    Ends releasers() const { return releasedBy | (owner ? owner->releasers() : 0); }
  };

  /// Whether nothing is promised of the entity, or of a target that it was constructed with.
  bool isOpen(Entity& entity) {
    bool isOpen = facts_.at(&entity)->isInOpenTree();
    entity.fwkType()->table().forEach([&](Attribute const& row) {
      Entity* const target = isPointer(row) ? entityAt(entity, row, nullptr) : nullptr;
      isOpen |= target && this->isOpen(*target);
    });
    return isOpen;
  }

  Cell& cell(Entity& entity, Attribute const& attribute, void const* key) {
    return facts_.at(&entity)->cells[{attribute.id, keyText(entity, attribute, key)}];
  }

  std::deque<Facts> all_;
  std::map<Entity const*, Facts*> facts_;
  std::map<Entity const*, Mox::Ptr<Entity>> bound_;
  int rests_ = 0;

  // Since the last rest.
  std::vector<std::pair<unsigned, bool*>> recent_;  // each writer, and what its loss leaves open
  std::vector<Cell*> shared_;
  std::vector<std::pair<unsigned, Mox::Ptr<Entity>>> named_;
  std::vector<Mox::Ptr<Entity>> removed_;  // whole, since copies of them may still be written
};

}  // namespace test
