#pragma once

#include <map>
#include <set>

#include "tests/RandomModel.h"

namespace test {

/// What a replica is to have when it is called whole: all that its publisher had when the
/// connection began, less what anybody has changed since.
class Facts {
 public:
  using Entity = Mox::Entity;

  /// Takes down what a root holds now. A reference to an entity without an owner counts only on
  /// request, and so does a member that was constructed with one: where replicas write, that may
  /// end at the copy's end with another reference, and at a relay it may still get an owner that is
  /// not published.
  Facts(Entity& root, bool countsOwnerless)
      : directory_(*root.parent()), countsOwnerless_(countsOwnerless) {
    add(root);
  }

  /// The name of an attribute or key, which is the same at every end.
  static std::string name(Entity& entity, Mox::MoxAttr const& attribute, void const* key) {
    return way(entity) + "." + attribute.name + "[" + keyText(entity, attribute, key) + "]";
  }

  /// What a copy lacks; empty for nothing.
  std::string missingIn(Entity& copy, std::set<std::string> const& changed) const {
    Facts const held(copy, countsOwnerless_);
    Fact const absent{"absent", {}};
    auto const isChanged = [&](std::string const& name) { return changed.contains(name); };
    for (auto const& [name, fact] : facts_) {
      auto const found = held.facts_.find(name);
      Fact const& actual = found == held.facts_.end() ? absent : found->second;
      if (actual.value == fact.value || isChanged(name)) continue;
      if (std::ranges::any_of(fact.places, isChanged)) continue;
      if (std::ranges::any_of(actual.places, isChanged)) continue;
      return name + " is " + actual.value.substr(0, 200) + ", not " + fact.value.substr(0, 200);
    }
    return "";
  }

 private:
  struct Fact {
    std::string value;
    std::vector<std::string>
        places;  // the keys that hold its entity, and those that hold its target
  };

  /// From the directory, whose own name differs from end to end.
  static std::string way(Entity const& entity) {
    std::string const way = Mox::valueToStrepOfRawPtr(&entity).data();
    return way.substr(std::min(way.find(','), way.size()));
  }

  /// The keys that hold an entity and its owners.
  static std::vector<std::string> placesOf(Entity& entity) {
    Mox::Ptr<Entity> const owner = entity.parent();
    if (!owner) return {};
    std::vector<std::string> places = placesOf(*owner);
    Mox::MoxAttr const& attribute = *entity.parentAttr();
    places.push_back(name(*owner, attribute, keyFor(*owner, attribute, entity)));
    // It goes with the targets that it was constructed with.
    entity.fwkType()->table().forEach([&](Mox::MoxAttr const& row) {
      Entity* const target = isPointer(row) ? entityAt(entity, row, nullptr) : nullptr;
      if (target) std::ranges::copy(placesOf(*target), std::back_inserter(places));
    });
    return places;
  }

  static bool isOwnerless(Entity const& entity) { return !entity.parent(); }

  void add(Entity& entity) {
    std::vector<std::string> const places = placesOf(entity);
    entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
      if (!isCarried(attribute)) return;
      if (!attribute.isCollection()) {
        std::string const value = attribute.type->text(attribute.field(&entity)).data();
        facts_[name(entity, attribute, nullptr)] = {value, places};
        return;
      }
      Mox::Collection& members = Mox::Collection::of(entity, attribute);
      for (Mox::MapIterator at(members); at; at.advance()) {
        void const* const key = members.keyOf(*at.member());
        std::string const fact = name(entity, attribute, key);
        Entity* const next = entityAt(entity, attribute, key);
        if (!next) {
          auto& values = static_cast<Mox::AnyValueCollection&>(members);
          facts_[fact] = {values.memberOps().text(values.valueOf(*at.member())).data(), places};
        } else if (waitsForOutsider(*next, directory_) ||
                   (!countsOwnerless_ && isMadeWith(*next, isOwnerless))) {
          continue;
        } else if (attribute.kind == Mox::MoxAttr::Kind::owned) {
          facts_[fact] = {"there", placesOf(*next)};
          add(*next);
        } else if (isOwnerless(*next)) {
          if (!countsOwnerless_) continue;
          facts_[fact] = {std::string("-> alone ") + next->name().data(), places};
        } else if (isWithin(*next, directory_)) {
          std::vector<std::string> all = placesOf(*next);
          all.insert(all.end(), places.begin(), places.end());
          facts_[fact] = {"-> " + way(*next), std::move(all)};
        }
      }
    });
  }

  Entity const& directory_;
  bool const countsOwnerless_;
  std::map<std::string, Fact> facts_;
};

}  // namespace test
