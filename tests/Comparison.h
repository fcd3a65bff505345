#pragma once

#include <map>

#include "tests/RandomModel.h"

namespace test {

/// Compares two directories by the attribute tables. A reference into the tree leads to the same
/// place in both; targets that no collection holds are equal and are shared alike; one whose owner
/// is not published is as good as none.
class Comparison {
 public:
  using Entity = Mox::Entity;
  using Kind = Mox::MoxAttr::Kind;

  Comparison(Mox::Dir& expected, Mox::Dir& actual) : expected_(expected), actual_(actual) {}
  virtual ~Comparison() = default;

  /// The first difference; empty for none.
  std::string difference() {
    compare(expected_, actual_, actual_.name().data());
    return difference_;
  }
  /// The entities that were compared, by the expected ones.
  std::map<Entity*, Entity*> const& pairs() const { return pairs_; }

 protected:
  /// Whether an attribute or key of an expected entity may be anything.
  virtual bool isOpen(Entity&, Mox::MoxAttr const&, void const*) { return false; }

 private:
  void differ(std::string const& where, std::string const& expected, std::string const& actual) {
    if (expected == actual || !difference_.empty()) return;
    difference_ = where + " is " + actual.substr(0, 200) + ", not " + expected.substr(0, 200);
  }

  void compare(Entity& expected, Entity& actual, std::string const& where) {
    auto const [pair, isNew] = pairs_.emplace(&expected, &actual);
    if (pair->second != &actual) {
      differ(where, "the target of the other references", "a second one");
    }
    if (!isNew) return;
    Mox::TypeTable const& table = expected.fwkType()->table();
    if (&table != &actual.fwkType()->table()) {
      return differ(where, table.name, actual.fwkType()->table().name);
    }
    if (&expected != &expected_) {
      differ(where + ".name", expected.name().data(), actual.name().data());
    }
    table.forEach([&](Mox::MoxAttr const& attribute) {
      if (isPointer(attribute)) {
        if (isOpen(expected, attribute, nullptr)) return;
        return compareTargets(entityAt(expected, attribute, nullptr),
                              entityAt(actual, attribute, nullptr), where + "." + attribute.name);
      }
      if (!isCarried(attribute) && attribute.kind != Kind::member) return;
      if (attribute.isCollection()) {
        for (Entity* const side : {&expected, &actual}) {
          Mox::Collection const& members = Mox::Collection::of(*side, attribute);
          for (Mox::MapIterator at(members); at; at.advance()) {
            void const* const key = members.keyOf(*at.member());
            if (side == &actual && Mox::Collection::of(expected, attribute).find(key)) continue;
            if (!isOpen(expected, attribute, key)) compare(expected, actual, attribute, key, where);
          }
        }
        return;
      }
      void const* const wanted = attribute.field(&expected);
      void const* const held = attribute.field(&actual);
      if (attribute.type->equals && attribute.type->equals(wanted, held)) return;
      if (isOpen(expected, attribute, nullptr)) return;
      differ(where + "." + attribute.name, attribute.type->text(wanted).data(),
             attribute.type->text(held).data());
    });
  }

  void compare(Entity& expected, Entity& actual, Mox::MoxAttr const& attribute, void const* key,
               std::string where) {
    where += std::string(".") + attribute.name + "[" + keyText(expected, attribute, key) + "]";
    Entity* const wanted = entityAt(expected, attribute, key);
    Entity* const held = entityAt(actual, attribute, key);
    if (attribute.kind == Kind::references) return compareTargets(wanted, held, where);
    if (isUndecided(wanted, held)) return;
    differ(where, text(expected, attribute, key), text(actual, attribute, key));
    if (wanted && held) compare(*wanted, *held, where);
  }

  void compareTargets(Entity* wanted, Entity* held, std::string const& where) {
    if (isUndecided(wanted, held)) return;
    if (wanted && held &&
        (isLeftOver(*held, *wanted, expected_) || isLeftOver(*wanted, *held, actual_))) {
      return;
    }
    differ(where, text(expected_, wanted), text(actual_, held));
    if (difference_.empty() && wanted && held && !wanted->parent()) compare(*wanted, *held, where);
  }

  /// An entity that is constructed with a target whose owner is not published may be at the other
  /// end or not: the target may have been published once.
  bool isUndecided(Entity* wanted, Entity* held) const {
    return (wanted && waitsForOutsider(*wanted, expected_)) ||
           (held && waitsForOutsider(*held, actual_));
  }

  /// An end may still have a target that was published once, though its copy of the owner has
  /// ended.
  static bool isLeftOver(Entity const& copy, Entity const& target, Mox::Dir const& side) {
    return !copy.parent() && target.parent() && !isWithin(target, side) &&
           copy.moxName() == target.moxName();
  }

  static std::string text(Entity& owner, Mox::MoxAttr const& attribute, void const* key) {
    Mox::Collection const& members = Mox::Collection::of(owner, attribute);
    Mox::MapMember const* const member = members.find(key);
    if (!member) return "absent";
    if (attribute.kind == Kind::owned) return "there";
    auto const& values = static_cast<Mox::AnyValueCollection const&>(members);
    return values.memberOps().text(values.valueOf(*member)).data();
  }

  static std::string text(Mox::Dir const& side, Entity const* target) {
    if (!target) return "absent";
    if (!target->parent()) {
      return std::string("-> '") + target->name().data() + "' without an owner";
    }
    if (!isWithin(*target, side)) return "absent";
    Mox::String8 const way = Mox::valueToStrepOfRawPtr(target);
    return "-> " +
           std::string(way.view().substr(way.view().find(',') + 2));  // behind the directory
  }

  Mox::Dir& expected_;
  Mox::Dir& actual_;
  std::map<Entity*, Entity*> pairs_;
  std::string difference_;
};

}  // namespace test
