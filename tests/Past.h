#pragma once

#include <map>
#include <set>

#include "tests/RandomModel.h"
#include "tests/WeakReactor.h"

namespace test {

/// All that the entities of an end have held, and when: each setting, and what stood under each key
/// of each collection, if anything.
class Past {
 public:
  using Entity = Mox::Entity;
  using Time = unsigned;  // counts the changes at all ends

  Past(Mox::Dir& directory, Time& now) : directory_(directory), now_(now) { lifeOf(directory); }
  ~Past() {
    for (Mox::Ptr<Life> const& life : all_) {
      Mox::Ptr<Entity> const entity(life->self);
      life->notifierIs(nullptr);
      if (entity) breakCircles(*entity);
    }
  }

  /// The first thing in a copy of the directory, or of one of its roots, that has not been so at
  /// any moment since then; empty for none. What orphans hold counts on request.
  std::string neverSo(Mox::Dir& copies, Mox::Name const* root, Time since, bool countsOrphans) {
    Comparison comparison{copies, since, countsOrphans};
    Life const& all = lifeOf(directory_);
    root
        ? comparison.compareKey(copies, entries_, root, keyText(copies, entries_, root), {&all}, "")
        : comparison.compare(copies, {&all}, "");
    return comparison.difference;
  }
  /// Whether the same entity has been a root of that name since then.
  bool hadRoot(Mox::Name const& name, Time since) {
    Cell const cell{entries_.id, keyText(directory_, entries_, &name)};
    std::span<Held const> const held = lifeOf(directory_).heldSince(cell, since);
    return held.size() == 1 && held.front().entity;
  }

 private:
  using Cell = std::pair<Mox::AttributeId, std::string>;  // an attribute and a key
  struct Life;
  /// A value, a member or a target; or neither.
  struct Held {
    Time since = 0;
    std::string value = {};
    Life const* entity = nullptr;
  };

  /// One entity, also when it is there no more.
  struct Life : WeakReactor<Entity::NotifieeConst> {
    Life(Past& of, Entity& entity)
        : WeakReactor(entity), past(of), self(&entity), kind(kindOf(entity)) {}

    void read() {
      self->fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
        Entity* const target = isPointer(attribute) ? entityAt(*self, attribute, nullptr) : nullptr;
        if (target) arguments.push_back(&past.lifeOf(*target));
        if (!isCarried(attribute)) return;
        if (!attribute.isCollection()) return note(attribute, nullptr, 0);
        Mox::Collection const& members = Mox::Collection::of(*self, attribute);
        for (Mox::MapIterator at(members); at; at.advance()) {
          note(attribute, members.keyOf(*at.member()), 0);
        }
      });
    }
    void note(Mox::MoxAttr const& attribute, void const* key, Time now) {
      Cell const cell{attribute.id, keyText(*self, attribute, key)};
      std::vector<Held>& held = cells[cell];
      if (held.empty() && now) held.push_back({});
      Entity* const next = entityAt(*self, attribute, key);
      Life* const life = next ? &past.lifeOf(*next) : nullptr;
      held.push_back({now, valueOf(*self, attribute, key), life});
      if (life && attribute.kind == Mox::MoxAttr::Kind::owned) life->places.insert({this, cell});
    }
    void changed(Mox::AttributeId id, void const* key) override {
      Mox::MoxAttr const* const attribute = self->fwkType()->table().find(id);
      if (attribute && isCarried(*attribute)) note(*attribute, key, ++past.now_);
    }
    void notifierGone() override { past.lives_.erase(std::exchange(self, nullptr)); }

    /// What has stood there at any moment since then.
    std::span<Held const> heldSince(Cell const& cell, Time since) const {
      static Held const nothing;
      auto const found = cells.find(cell);
      if (found == cells.end()) return {&nothing, 1};
      std::span<Held const> held = found->second;
      while (held.size() > 1 && held[1].since <= since) held = held.subspan(1);
      return held;
    }

    /// Whether it has always had the same published owner since then.
    bool isPublishedSince(Time since) const {
      auto const isThis = [&](Held const& held) { return held.entity == this; };
      return self == &past.directory_ || std::ranges::any_of(places, [&](auto const& place) {
               auto const& [owner, cell] = place;
               return std::ranges::all_of(owner->heldSince(cell, since), isThis) &&
                      owner->isPublishedSince(since);
             });
    }
    /// Whether it has had an owner since then that was unpublished for a while.
    bool wasOutsideSince(Time since) const {
      auto const isThis = [&](Held const& held) { return held.entity == this; };
      return std::ranges::any_of(places, [&](auto const& place) {
        auto const& [owner, cell] = place;
        return std::ranges::any_of(owner->heldSince(cell, since), isThis) &&
               !owner->isPublishedSince(since);
      });
    }
    /// Whether it was constructed with a reference to something of that kind.
    bool refersOutsideSince(Time since) const {
      return std::ranges::any_of(arguments, [&](Life const* target) {
        return target->wasOutsideSince(since) || target->refersOutsideSince(since);
      });
    }
    /// Whether it has been since then where the copy is. That may be an entry and a member.
    bool hasBeenAt(Entity& copy, Mox::Dir& copies, Time since) const {
      if (&copy == &copies) return self == &past.directory_;
      Mox::Ptr<Entity> const owner = copy.parent();
      bool const isEntry = copies.entity(copy.moxName()).get() == &copy;
      if (!owner && !isEntry) return !isPublishedSince(since);
      return (isEntry && hasBeenAt(copy, copies, past.entries_, copies, since)) ||
             (owner && hasBeenAt(copy, *owner, *copy.parentAttr(), copies, since));
    }
    bool hasBeenAt(Entity& copy, Entity& owner, Mox::MoxAttr const& attribute, Mox::Dir& copies,
                   Time since) const {
      Cell const at{attribute.id, keyText(owner, attribute, keyFor(owner, attribute, copy))};
      auto const isThis = [&](Held const& held) { return held.entity == this; };
      return std::ranges::any_of(places, [&](auto const& place) {
        auto const& [holder, cell] = place;
        return cell == at && std::ranges::any_of(holder->heldSince(cell, since), isThis) &&
               holder->hasBeenAt(owner, copies, since);
      });
    }

    Past& past;
    Entity* self;
    std::string const kind;
    std::vector<Life const*> arguments;  // of its constructor, those that are entities
    std::map<Cell, std::vector<Held>> cells;
    std::set<std::pair<Life const*, Cell>> places;  // where its owners have had it
  };

  struct Comparison {
    using Lives = std::set<Life const*>;  // of the entities that a copy may stand for

    void compare(Entity& copy, Lives const& lives, std::string const& where) {
      if (!seen.insert(&copy).second) return;
      copy.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
        if (!isCarried(attribute)) return;
        if (!attribute.isCollection()) {
          if (&copy != &copies) compareKey(copy, attribute, nullptr, "", lives, where);
          return;
        }
        std::map<std::string, void const*> keys;
        Mox::Collection const& members = Mox::Collection::of(copy, attribute);
        for (Mox::MapIterator at(members); at; at.advance()) {
          void const* const key = members.keyOf(*at.member());
          keys[keyText(copy, attribute, key)] = key;
        }
        for (Life const* const life : lives) {
          for (auto const& [cell, held] : life->cells) {
            if (cell.first == attribute.id) keys.try_emplace(cell.second, nullptr);
          }
        }
        for (auto const& [text, key] : keys) compareKey(copy, attribute, key, text, lives, where);
      });
    }

    /// Compares a setting, or what stands under a key. `key` is null if nothing does.
    void compareKey(Entity& copy, Mox::MoxAttr const& attribute, void const* key,
                    std::string const& text, Lives const& lives, std::string where) {
      where +=
          std::string(".") + attribute.name + (attribute.isCollection() ? "[" + text + "]" : "");
      Entity* const next = key ? entityAt(copy, attribute, key) : nullptr;
      std::string const kind = next ? kindOf(*next) : "";
      std::string const value =
          key || !attribute.isCollection() ? valueOf(copy, attribute, key) : "";
      bool const isReference = attribute.kind == Mox::MoxAttr::Kind::references;
      Lives below;
      bool wasSo = false;
      std::string others;
      for (Life const* const life : lives) {
        for (Held const& held : life->heldSince({attribute.id, text}, since)) {
          others += " " + (held.entity ? held.entity->kind : held.value) + ",";
          bool const fits = held.entity && next && held.entity->kind == kind &&
                            (!isReference || held.entity->hasBeenAt(*next, copies, since));
          if (fits) below.insert(held.entity);
          // No log can name what is not published, nor what cannot be made without that.
          bool const isUnnamed =
              held.entity && (held.entity->refersOutsideSince(since) ||
                              (isReference && held.entity->wasOutsideSince(since)));
          wasSo |= fits || (!next && (held.entity ? isUnnamed : held.value == value));
        }
      }
      if (!wasSo)
        return differ(where, next ? kind + " at " + next->fullName().data() : value, others);
      if (!next || (isReference && (next->parent() || !countsOrphans))) return;
      if (&copy == &copies && !copies.entry(next->moxName())->isSynchronized()) return;
      compare(*next, below, where);
    }

    void differ(std::string const& where, std::string const& is, std::string const& was) {
      if (difference.empty()) difference = where + " is '" + is + "', but was" + was;
    }

    Mox::Dir& copies;
    Time const since;
    bool const countsOrphans;
    std::string difference = {};
    std::set<Entity const*> seen = {};
  };

  /// An entity's type, name and constructor arguments, less those that point to others.
  static std::string kindOf(Entity& entity) {
    std::string text = entity.fwkType()->table().name + std::string(" ") + entity.name().data();
    entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
      if (!attribute.argument || isPointer(attribute)) return;
      text += std::string(" ") + attribute.type->text(attribute.field(&entity)).data();
    });
    return text;
  }
  /// The text of a setting or of a value; empty for an entity and for nothing.
  static std::string valueOf(Entity& entity, Mox::MoxAttr const& attribute, void const* key) {
    if (!attribute.isCollection()) return textOf(*attribute.type, attribute.field(&entity));
    if (attribute.kind != Mox::MoxAttr::Kind::values) return "";
    auto const& values =
        static_cast<Mox::AnyValueCollection const&>(Mox::Collection::of(entity, attribute));
    Mox::MapMember const* const member = values.find(key);
    return member ? textOf(values.memberOps(), values.valueOf(*member)) : "";
  }
  /// Long texts come by thousands, so their hashes stand for them.
  static std::string textOf(Mox::ValueOps const& type, void const* value) {
    if (type.table().name == std::string_view("String")) {
      auto const& text = *static_cast<Mox::String8 const*>(value);
      if (text.length() > 100) return Mox::format("text %u", text.hash()).data();
    }
    return type.text(value).data();
  }

  Life& lifeOf(Entity& entity) {
    auto const [found, isNew] = lives_.try_emplace(&entity);
    if (!isNew) return *found->second;
    Life& life = *all_.emplace_back(Mox::make<Life>(*this, entity));
    found->second = &life;
    life.read();
    return life;
  }

  Mox::MoxAttr const& entries_ = *Mox::Dir::moxTable.find(Mox::Dir::entriesId);
  Mox::Dir& directory_;
  Time& now_;
  std::vector<Mox::Ptr<Life>> all_;
  std::map<Entity const*, Life*> lives_;  // of the entities that are still there
};

}  // namespace test
