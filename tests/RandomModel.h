#pragma once

// Random changes of entities of any type, and comparison of an entity with its replica. Both go by
// the attribute tables, so a new type joins by existing.

#include <algorithm>
#include <list>
#include <optional>
#include <random>
#include <stdexcept>
#include <string>

#include "Movra/IntfId.h"
#include "Mox/entity/Dir.h"
#include "Mox/entity/EntryCollection.h"
#include "Mox/entity/OwnedCollection.h"

namespace test {

class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}

  /// From 0 to `end` - 1.
  unsigned below(unsigned end) { return static_cast<unsigned>(engine_() % end); }
  bool oneIn(unsigned n) { return below(n) == 0; }

  template <class Range>
  auto const& among(Range const& range) {
    return range[below(static_cast<unsigned>(range.size()))];
  }

  /// A value that receivers take.
  void fill(Mox::ValueOps const& type, void* value) { fillChecked(type, value, false); }
  /// One of a few values, so that changes meet at the same key.
  void fillKey(Mox::ValueOps const& type, void* value) { fillChecked(type, value, true); }
  /// A value for an attribute of that entity. Often it is one of the entity's constants, among
  /// which are the limits of its setters.
  void fill(Mox::Entity& entity, Mox::MoxAttr const& attribute, void* value) {
    std::vector<Mox::MoxAttr const*> constants;
    entity.fwkType()->table().forEach([&](Mox::MoxAttr const& other) {
      if (other.kind == Mox::MoxAttr::Kind::constant && other.type == attribute.type) {
        constants.push_back(&other);
      }
    });
    if (constants.empty() || oneIn(2)) return fill(*attribute.type, value);
    attribute.type->assign(value, among(constants)->field(&entity));
    if (!isTaken(*attribute.type, value)) fill(*attribute.type, value);
  }

 private:
  static bool isTaken(Mox::ValueOps const& type, void const* value) {
    try {
      if (type.check) type.check(value);
      return true;
    } catch (Mox::RangeException const&) {
      return false;
    }
  }
  void fillChecked(Mox::ValueOps const& type, void* value, bool few) {
    do {
      fillAny(type, value, few);
    } while (!isTaken(type, value));
  }

  /// Each order of magnitude is as likely as any other.
  std::uint32_t number(unsigned bits, bool few) {
    if (few) return below(4);
    unsigned const shift = 31 - below(bits);
    return static_cast<std::uint32_t>(engine_()) >> shift;
  }

  Mox::String8 text(bool few) {
    if (oneIn(8)) return "";
    if (few || !oneIn(3)) return Mox::format("n%d", below(few ? 3 : 8));
    std::string text(below(4 * Mox::NboAttrLog::maxPiece), ' ');
    for (std::size_t i = 0; i < text.size(); i += 100) text[i] = static_cast<char>('a' + below(26));
    return text.c_str();
  }

  void fillAny(Mox::ValueOps const& type, void* value, bool few) {
    Mox::TypeTable const& table = type.table();
    std::string_view const name = table.name;
    if (type.target) return;  // only the caller knows entities to point to
    if (table.kind == Mox::TypeTable::Kind::enumeration) {
      *static_cast<std::int32_t*>(value) = among(table.attributes).id;
    } else if (name == "Bool") {
      *static_cast<bool*>(value) = oneIn(2);
    } else if (name == "U8") {
      *static_cast<std::uint8_t*>(value) = static_cast<std::uint8_t>(number(8, few));
    } else if (name == "U16") {
      *static_cast<std::uint16_t*>(value) = static_cast<std::uint16_t>(number(16, few));
    } else if (name == "U32") {
      *static_cast<std::uint32_t*>(value) = number(32, few);
    } else if (name == "Double") {
      *static_cast<double*>(value) = number(12, few) / 8.0;
    } else if (name == "String" || name == "Name") {
      *static_cast<Mox::String8*>(value) = text(few);
    } else if (name == "Movra::IntfId") {
      // All but the first print in quotes, and the last is the text form of the one before it.
      static constexpr std::array names = {"Et1", "", "Po 1", "'Po 1'"};
      *static_cast<Movra::IntfId*>(value) = Movra::IntfId(few ? among(names) : text(false));
    } else if (name == "Movra::EthAddr") {
      unsigned char bytes[6] = {};
      for (unsigned char& byte : std::span(bytes).last(few ? 1 : 6)) {
        byte = static_cast<unsigned char>(number(8, few));
      }
      Mox::NboAttrLog::In in(std::span<unsigned char const>(bytes, sizeof bytes));
      type.read(value, &in);
    } else if (&table != &Mox::NoKey::moxTable) {
      bool isFilled = false;
      table.forEach([&](Mox::MoxAttr const& member) {
        if (member.kind != Mox::MoxAttr::Kind::member) return;
        fillChecked(*member.type, member.field(value), few);
        isFilled = true;
      });
      if (!isFilled) throw std::logic_error("no random values of " + std::string(name));
    }
  }

  std::mt19937 engine_;
};

/// Whether a log carries changes of the attribute. Each kind is named, so that the compiler points
/// here when there is a new one: changes and comparisons have to learn it.
inline bool isCarried(Mox::MoxAttr const& attribute) {
  switch (attribute.kind) {
    using enum Mox::MoxAttr::Kind;
    case member:
      return !attribute.argument && attribute.set;
    case values:
    case references:
    case owned:
      return true;
    case view:
    case ctorValue:
    case computed:
    case hash:
    case indexed:
    case constant:
    case enumerator:
    case root:
    case action:
    case local:
    case unsent:
      break;
  }
  return false;
}

/// Whether the attribute is a constructor argument that points to an entity.
inline bool isPointer(Mox::MoxAttr const& attribute) {
  return attribute.argument && attribute.type->target;
}

/// The member or the target under a key, or that of such an argument; else null.
inline Mox::Entity* entityAt(Mox::Entity& owner, Mox::MoxAttr const& attribute, void const* key) {
  if (isPointer(attribute)) return attribute.type->target(attribute.field(&owner));
  if (!attribute.isCollection() || attribute.kind == Mox::MoxAttr::Kind::values) return nullptr;
  Mox::Collection& members = Mox::Collection::of(owner, attribute);
  Mox::MapMember const* const member = members.find(key);
  if (!member) return nullptr;
  return attribute.kind == Mox::MoxAttr::Kind::owned
             ? static_cast<Mox::EntityCollection&>(members).entityOf(*member)
             : static_cast<Mox::AnyReferenceCollection&>(members).targetOf(*member);
}

/// The key that an entity has, or would have, in an owned collection.
inline void const* keyFor(Mox::Entity& owner, Mox::MoxAttr const& attribute,
                          Mox::Entity const& member) {
  return static_cast<Mox::EntityCollection&>(Mox::Collection::of(owner, attribute)).keyFor(member);
}

/// The text of a key; empty for an attribute without keys.
inline std::string keyText(Mox::Entity& owner, Mox::MoxAttr const& attribute, void const* key) {
  return key ? Mox::Collection::of(owner, attribute).keyOps().text(key).data() : "";
}

/// Whether the entity belongs to that tree.
inline bool isWithin(Mox::Entity const& entity, Mox::Entity const& root) {
  Mox::Ptr<Mox::Entity> const parent = entity.parent();
  return &entity == &root || (parent && isWithin(*parent, root));
}

/// Whether the attribute holds references, or members that are constructed with some.
inline bool refers(Mox::Entity& owner, Mox::MoxAttr const& attribute) {
  bool found = attribute.kind == Mox::MoxAttr::Kind::references;
  if (attribute.kind != Mox::MoxAttr::Kind::owned) return found;
  static_cast<Mox::EntityCollection&>(Mox::Collection::of(owner, attribute))
      .memberTable()
      .forEach([&](Mox::MoxAttr const& row) { found |= isPointer(row); });
  return found;
}

/// Whether the entity was constructed with a target that fits, or with one that was.
template <class Fits>
bool isMadeWith(Mox::Entity& entity, Fits const& fits) {
  bool found = false;
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& row) {
    Mox::Entity* const target = isPointer(row) ? entityAt(entity, row, nullptr) : nullptr;
    found |= target && (fits(*target) || isMadeWith(*target, fits));
  });
  return found;
}

/// Whether no log can announce the entity before an owner outside the tree is published.
inline bool waitsForOutsider(Mox::Entity& entity, Mox::Entity const& root) {
  return isMadeWith(entity, [&](Mox::Entity const& target) {
    return target.parent() && !isWithin(target, root);
  });
}

/// Calls `visit` for the entity, for what it owns and for what it refers to, as long as that
/// returns true.
template <class Visit>
void forReach(Mox::Entity& entity, Visit&& visit) {
  if (!visit(entity)) return;
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (isPointer(attribute)) {
      Mox::Entity* const target = entityAt(entity, attribute, nullptr);
      if (target) forReach(*target, visit);
    }
    if (!attribute.isCollection()) return;
    Mox::Collection const& members = Mox::Collection::of(entity, attribute);
    for (Mox::MapIterator at(members); at; at.advance()) {
      Mox::Entity* const next = entityAt(entity, attribute, members.keyOf(*at.member()));
      if (next) forReach(*next, visit);
    }
  });
}

/// Calls `visit` for the entity and for everything that it owns.
template <class Visit>
void forTree(Mox::Entity& entity, Visit&& visit) {
  visit(entity);
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (attribute.kind != Mox::MoxAttr::Kind::owned) return;
    auto& members = static_cast<Mox::EntityCollection&>(Mox::Collection::of(entity, attribute));
    for (Mox::MapIterator at(members); at; at.advance()) {
      forTree(*members.entityOf(*at.member()), visit);
    }
  });
}

/// Clears all of the entity's references, so that it is part of no circle.
inline void breakCircles(Mox::Entity& entity) {
  Mox::Ptr<Mox::Entity> const held(&entity);
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (refers(entity, attribute)) {
      Mox::Collection::of(entity, attribute).delAll(entity, attribute.id);
    }
  });
}

/// What the entity holds, as text: every attribute that a log carries, every key, its whole tree. A
/// reference shows the way to its target, or the target's own state where no collection holds it.
/// `isPublished` tells which targets a log can name; `open` are those that are being described.
template <class IsPublished>
std::string describe(Mox::Entity& entity, IsPublished&& isPublished, std::string const& indent = "",
                     std::vector<Mox::Entity*> open = {}) {
  using Kind = Mox::MoxAttr::Kind;
  std::string text = indent + entity.fwkType()->table().name + " " + entity.name().data() + "\n";
  if (std::ranges::count(open, &entity) != 0) return text;
  open.push_back(&entity);
  auto const line = [&](char const* name, std::string const& value) {
    text += indent + "  " + name + " " + value + "\n";
  };
  auto const way = [](Mox::Entity const& target) {
    std::string const whole = target.fullName().data();
    return whole.substr(std::min(whole.find('/'), whole.size()));  // the directories differ
  };
  auto const reference = [&](char const* name, std::string const& key, Mox::Entity& target) {
    if (!target.parent()) {
      line(name, key + " -> " + describe(target, isPublished, "    ", open));
    } else if (isPublished(target)) {
      line(name, key + " -> " + way(target));
    }
  };
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (isPointer(attribute)) {
      Mox::Entity* const target = entityAt(entity, attribute, nullptr);
      if (target) reference(attribute.name, "", *target);
    } else if (attribute.kind == Kind::member) {
      line(attribute.name, attribute.type->text(attribute.field(&entity)).data());
    }
    if (!attribute.isCollection()) return;
    auto& members = Mox::Collection::of(entity, attribute);
    for (Mox::MapIterator at(members); at; at.advance()) {
      std::string const key = members.keyOps().text(members.keyOf(*at.member())).data();
      if (attribute.kind == Kind::values) {
        auto& values = static_cast<Mox::AnyValueCollection&>(members);
        line(attribute.name,
             key + " = " + values.memberOps().text(values.valueOf(*at.member())).data());
      } else if (attribute.kind == Kind::references) {
        reference(attribute.name, key,
                  *static_cast<Mox::AnyReferenceCollection&>(members).targetOf(*at.member()));
      } else {
        line(attribute.name, key);
        auto& entities = static_cast<Mox::EntityCollection&>(members);
        text += describe(*entities.entityOf(*at.member()), isPublished, indent + "    ", open);
      }
    }
  });
  return text;
}

/// Random constructor arguments of a type, from which equal entities can be made.
class Arguments {
 public:
  Arguments(Random& random, Mox::TypeTable const& type) {
    type.forEach([&](Mox::MoxAttr const& argument) {
      if (!argument.argument) return;
      random.fillKey(*argument.type, values_.emplace_back(*argument.type).get());
      all_.push_back(values_.back().get());
      if (isPointer(argument) && random.oneIn(2)) {
        pointers_.emplace_back(argument.type, values_.back().get());
      }
    });
  }
  /// The type that those of its pointers need which are not to be null; null if there are none.
  Mox::TypeTable const* targetType() const {
    return pointers_.empty() ? nullptr : &pointers_.front().first->table();
  }
  void targetIs(Mox::Entity* target) {
    for (auto const& [type, value] : pointers_) type->targetIs(value, target);
  }
  std::span<void const* const> all() const { return all_; }

 private:
  std::list<Mox::AnyValue> values_;
  std::vector<void const*> all_;
  std::vector<std::pair<Mox::ValueOps const*, void*>> pointers_;
};

/// A random attribute of the entity, inherited ones included, or null. Collections are few among
/// many attributes and are drawn as often as all the rest; the non-destructing mark seldom.
inline Mox::MoxAttr const* someAttribute(Random& random, Mox::Entity const& entity) {
  Mox::TypeTable const& table = entity.fwkType()->table();
  if (random.oneIn(25)) return table.find(Mox::Entity::isNondestructingId);
  std::vector<Mox::MoxAttr const*> scalars, collections;
  table.forEach([&](Mox::MoxAttr const& attribute) {
    if (!isCarried(attribute) || attribute.id == Mox::Entity::isNondestructingId) return;
    (attribute.isCollection() ? collections : scalars).push_back(&attribute);
  });
  auto const& drawn =
      scalars.empty() || (!collections.empty() && random.oneIn(2)) ? collections : scalars;
  return drawn.empty() ? nullptr : random.among(drawn);
}

/// One random change of an attribute or of a key, which can be made to several entities of a type.
class Change {
 public:
  using Kind = Mox::MoxAttr::Kind;

  /// A member that is there is removed, one that is not is made.
  Change(Random& random, Mox::Entity& entity, Mox::MoxAttr const& of) : attribute(of) {
    if (!attribute.isCollection()) {
      random.fill(entity, attribute, value_.emplace(*attribute.type).get());
      text_ = std::string(" = ") + attribute.type->text(value_->get()).data();
      return;
    }
    Mox::Collection& members = Mox::Collection::of(entity, attribute);
    random.fillKey(members.keyOps(), key_.emplace(members.keyOps()).get());
    removes = members.find(key()) && (attribute.kind == Kind::owned || random.oneIn(2));
    text_ = "[" + keyText(entity, attribute, key()) + "]";
    if (attribute.kind == Kind::values) {
      Mox::ValueOps const& type = static_cast<Mox::AnyValueCollection&>(members).memberOps();
      random.fill(type, value_.emplace(type).get());
      if (!removes) text_ += std::string(" = ") + type.text(value_->get()).data();
    } else if (attribute.kind == Kind::owned) {
      auto const& owned = static_cast<Mox::EntityCollection&>(members);
      arguments_.emplace(random, owned.memberTable());
      if (attribute.isSingle) random.fillKey(Mox::valueOps<Mox::Name>, &name_);
      targetType_ = arguments_->targetType();
      // The key goes where the collection looks for it, into the name or into another argument.
      members.keyOps().assign(const_cast<void*>(owned.keyAmong(name_, arguments_->all())), key());
    } else {
      targetType_ = &static_cast<Mox::AnyReferenceCollection&>(members).memberTable();
    }
  }

  void const* key() { return key_ ? key_->get() : nullptr; }
  /// The type of the entity that it needs to point to, or null.
  Mox::TypeTable const* targetType() const { return removes ? nullptr : targetType_; }
  std::string text() const {
    char const* const act = removes ? " removed" : attribute.kind == Kind::owned ? " made" : "";
    return attribute.name + text_.substr(0, 60) + act;
  }

  /// Setters may refuse it. `made` gets a new member before the owner's reactors hear of it.
  template <class Made>
  void apply(Mox::Entity& entity, Mox::Ptr<Mox::Entity> const& target, Made&& made) {
    if (!attribute.isCollection()) {
      try {
        attribute.set(&entity, nullptr, value_->get());
      } catch (Mox::RangeException const&) {
      }
      return;
    }
    Mox::Collection& members = Mox::Collection::of(entity, attribute);
    if (removes || attribute.kind == Kind::owned) members.remove(entity, attribute.id, key());
    if (removes) return;
    if (attribute.kind == Kind::values) {
      static_cast<Mox::AnyValueCollection&>(members).set(entity, attribute.id, key(),
                                                         value_->get());
    } else if (attribute.kind == Kind::references) {
      static_cast<Mox::AnyReferenceCollection&>(members).set(entity, attribute.id, key(), target);
    } else {
      auto& owned = static_cast<Mox::EntityCollection&>(members);
      arguments_->targetIs(target.get());
      Mox::Ptr<Mox::Entity> const member =
          owned.create(entity, attribute.id, owned.memberTable(), name_, arguments_->all());
      arguments_->targetIs(nullptr);
      made(*member);
      members.notify(entity, attribute.id, key());
    }
  }

  Mox::MoxAttr const& attribute;
  bool removes = false;

 private:
  std::optional<Mox::AnyValue> key_;
  std::optional<Mox::AnyValue> value_;
  Mox::Name name_;
  Mox::TypeTable const* targetType_ = nullptr;
  std::optional<Arguments> arguments_;
  std::string text_;
};

}  // namespace test
