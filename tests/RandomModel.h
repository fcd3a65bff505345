#pragma once

// Random changes of entities of any type, and comparison of an entity with its replica. Both go by
// the attribute tables, so a new type joins by existing.

#include <deque>
#include <random>
#include <string>

#include "Mox/entity/Collection.h"
#include "Mox/entity/Dir.h"

namespace test {

class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}

  /// From 0 to `end` - 1.
  unsigned below(unsigned end) { return static_cast<unsigned>(engine_() % end); }
  bool oneIn(unsigned n) { return below(n) == 0; }

  /// A value that receivers take.
  void fill(Mox::ValueOps const& type, void* value) {
    for (;;) {
      fillAny(type, value);
      try {
        if (type.check) type.check(value);
        return;
      } catch (Mox::RangeException const&) {
      }
    }
  }

 private:
  void fillAny(Mox::ValueOps const& type, void* value) {
    Mox::TypeTable const& table = type.table();
    std::string_view const name = table.name;
    if (table.kind == Mox::TypeTable::Kind::enumeration) {
      *static_cast<std::int32_t*>(value) =
          table.attributes[below(static_cast<unsigned>(table.attributes.size()))].id;
    } else if (name == "Bool") {
      *static_cast<bool*>(value) = oneIn(2);
    } else if (name == "U8") {
      *static_cast<std::uint8_t*>(value) = static_cast<std::uint8_t>(engine_());
    } else if (name == "U16") {
      *static_cast<std::uint16_t*>(value) = static_cast<std::uint16_t>(below(oneIn(2) ? 16 : 4096));
    } else if (name == "U32") {
      *static_cast<std::uint32_t*>(value) = oneIn(2) ? below(12) : engine_();
    } else if (name == "Double") {
      *static_cast<double*>(value) = below(1000) / 8.0;
    } else if (name == "String" || name == "Name") {
      *static_cast<Mox::String8*>(value) = Mox::format("n%d", below(8));
    } else if (name == "Movra::EthAddr") {
      Mox::NboAttrLog::In in(std::span<unsigned char const>(bytes_, sizeof bytes_));
      for (unsigned char& byte : bytes_) byte = static_cast<unsigned char>(engine_());
      type.read(value, &in);
    } else {
      table.forEach([&](Mox::MoxAttr const& member) {
        if (member.kind == Mox::MoxAttr::Kind::member) fill(*member.type, member.field(value));
      });
    }
  }

  std::mt19937 engine_;
  unsigned char bytes_[6] = {};
};

/// Calls `visit` for the entity and for everything that it owns.
template <class Visit>
void forTree(Mox::Entity& entity, Visit&& visit) {
  visit(entity);
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (attribute.kind != Mox::MoxAttr::Kind::owned) return;
    auto& members = static_cast<Mox::EntityCollection&>(Mox::Collection::of(entity, attribute));
    for (Mox::MapIterator at(members); at; at.advance())
      forTree(*members.entityOf(*at.member()), visit);
  });
}

/// What the entity holds, as text: every attribute that a log carries, every key, its whole tree. A
/// reference shows the way to its target, or the target's own state where no collection holds it.
/// `isPublished` tells which targets a log can name.
template <class IsPublished>
std::string describe(Mox::Entity& entity, IsPublished&& isPublished,
                     std::string const& indent = "") {
  using Kind = Mox::MoxAttr::Kind;
  std::string text = indent + entity.fwkType()->table().name + " " + entity.name().data() + "\n";
  auto const line = [&](char const* name, std::string const& value) {
    text += indent + "  " + name + " " + value + "\n";
  };
  auto const way = [](Mox::Entity const& target) {
    std::string const whole = target.fullName().data();
    return whole.substr(std::min(whole.find('/'), whole.size()));  // the directories differ
  };
  entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
    if (attribute.kind == Kind::member) {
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
        Mox::Entity& target =
            *static_cast<Mox::AnyReferenceCollection&>(members).targetOf(*at.member());
        if (!target.parent()) {
          line(attribute.name, key + " -> " + describe(target, isPublished, "    "));
        } else if (isPublished(target)) {
          line(attribute.name, key + " -> " + way(target));
        }
      } else {
        line(attribute.name, key);
        auto& entities = static_cast<Mox::EntityCollection&>(members);
        text += describe(*entities.entityOf(*at.member()), isPublished, indent + "    ");
      }
    }
  });
  return text;
}

/// One random change of one attribute; setters may refuse it.
inline void change(Random& random, Mox::Entity& entity, Mox::MoxAttr const& attribute,
                   std::vector<Mox::Ptr<Mox::Entity>> const& targets) {
  using Kind = Mox::MoxAttr::Kind;
  if (attribute.kind == Kind::member && attribute.set) {
    if (attribute.id == Mox::Entity::isNondestructingId) return;
    Mox::AnyValue value(*attribute.type);
    random.fill(*attribute.type, value.get());
    try {
      attribute.set(&entity, nullptr, value.get());
    } catch (Mox::RangeException const&) {
    }
    return;
  }
  if (!attribute.isCollection()) return;
  auto& members = Mox::Collection::of(entity, attribute);
  Mox::AnyValue key(members.keyOps());
  random.fill(members.keyOps(), key.get());
  if (random.oneIn(3)) {
    members.remove(entity, attribute.id, key.get());
  } else if (attribute.kind == Kind::values) {
    auto& values = static_cast<Mox::AnyValueCollection&>(members);
    Mox::AnyValue value(values.memberOps());
    random.fill(values.memberOps(), value.get());
    values.set(entity, attribute.id, key.get(), value.get());
  } else if (attribute.kind == Kind::references) {
    auto& references = static_cast<Mox::AnyReferenceCollection&>(members);
    if (targets.empty()) return;
    Mox::Ptr<Mox::Entity> const& target =
        targets[random.below(static_cast<unsigned>(targets.size()))];
    if (target->fwkType()->table().isA(references.memberTable())) {
      references.set(entity, attribute.id, key.get(), target);
    }
  } else {
    auto& entities = static_cast<Mox::EntityCollection&>(members);
    std::deque<Mox::AnyValue> values;
    std::vector<void const*> arguments;
    entities.memberTable().forEach([&](Mox::MoxAttr const& argument) {
      if (!argument.argument) return;
      random.fill(*argument.type, values.emplace_back(*argument.type).get());
      arguments.push_back(values.back().get());
    });
    Mox::Name const& name = *static_cast<Mox::Name const*>(key.get());
    try {
      entities.is(entity, attribute.id, name, arguments);
    } catch (Mox::NameInUseException const&) {
      members.remove(entity, attribute.id, &name);
      entities.is(entity, attribute.id, name, arguments);
    }
  }
}

}  // namespace test
