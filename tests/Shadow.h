#pragma once

#include "tests/RandomModel.h"
#include "tests/WeakReactor.h"

namespace test {

/// A picture of an entity and of all that it owns, as reactors alone give it: each reads the one
/// attribute or key that it is told of. What a new member holds is read when its owner's reactor
/// hears of it.
class Shadow : public WeakReactor<Mox::Entity::NotifieeConst> {
 public:
  explicit Shadow(Mox::Entity& entity) : WeakReactor(entity) {
    entity.fwkType()->table().forEach([&](Mox::MoxAttr const& attribute) {
      if (!isCarried(attribute)) return;
      if (!attribute.isCollection()) {
        settings_.emplace_back(attribute, attribute.field(&entity)).read();
        return;
      }
      Keys& keys = collections_.emplace_back(attribute, Mox::Collection::of(entity, attribute));
      for (Mox::MapIterator at(keys.members); at; at.advance()) {
        read(keys, keys.at(keys.members.keyOf(*at.member())));
      }
    });
  }

  /// Reads the whole tree, and returns the first attribute or key that no reactor was told of;
  /// empty for none.
  std::string difference() {
    for (Setting& setting : settings_) {
      if (setting.read()) return place(setting.attribute, nullptr);
    }
    for (Keys& keys : collections_) {
      std::size_t there = 0;
      for (Key& key : keys.known) {
        if (read(keys, key)) return place(keys.attribute, key.key.get());
        there += key.entity || !key.value.empty();
        if (!key.member) continue;
        std::string below = key.member->difference();
        if (!below.empty()) return below;
      }
      if (there != keys.members.members()) return place(keys.attribute, nullptr);
    }
    return {};
  }

 private:
  struct Setting {
    Setting(Mox::MoxAttr const& of, void const* at) : attribute(of), field(at), value(*of.type) {}
    /// Returns whether the value is news.
    bool read() {
      Mox::ValueOps const& type = *attribute.type;
      void const* const old = value.get();
      if (type.equals ? type.equals(old, field) : type.text(old) == type.text(field)) return false;
      type.assign(value.get(), field);
      return true;
    }

    Mox::MoxAttr const& attribute;
    void const* const field;
    Mox::AnyValue value;
  };
  /// What stands under a key: a value, an entity, or nothing.
  struct Key {
    explicit Key(Mox::ValueOps const& type) : key(type) {}

    Mox::AnyValue key;
    Mox::String8 value;  // its text, which is never empty
    Mox::Entity const* entity = nullptr;
    Mox::Ptr<Shadow> member;  // the entity's, if it belongs here
  };
  struct Keys {
    Keys(Mox::MoxAttr const& of, Mox::Collection& all) : attribute(of), members(all) {}
    Key& at(void const* key) {
      Mox::ValueOps const& type = members.keyOps();
      for (Key& each : known) {
        if (type.equals(each.key.get(), key)) return each;
      }
      type.assign(known.emplace_back(type).key.get(), key);
      return known.back();
    }

    Mox::MoxAttr const& attribute;
    Mox::Collection const& members;
    std::list<Key> known;
  };

  void changed(Mox::AttributeId id, void const* key) override {
    for (Setting& setting : settings_) {
      if (setting.attribute.id == id) setting.read();
    }
    for (Keys& keys : collections_) {
      if (keys.attribute.id == id) read(keys, keys.at(key));
    }
  }

  /// Returns whether what stands there is news.
  bool read(Keys& keys, Key& key) {
    if (keys.attribute.kind == Mox::MoxAttr::Kind::values) {
      auto const& values = static_cast<Mox::AnyValueCollection const&>(keys.members);
      Mox::MapMember const* const entry = values.find(key.key.get());
      Mox::String8 const now = entry ? values.memberOps().text(values.valueOf(*entry)) : "";
      return std::exchange(key.value, now) != now;
    }
    Mox::Entity* const now = entityAt(*moxNotifier(), keys.attribute, key.key.get());
    // A new member may have the address of one that has ended.
    bool const hasEnded = key.member && !key.member->notifier();
    if (std::exchange(key.entity, now) == now && !hasEnded) return false;
    bool const isMember = now && keys.attribute.kind == Mox::MoxAttr::Kind::owned;
    key.member = isMember ? Mox::make<Shadow>(*now) : nullptr;
    return true;
  }

  std::string place(Mox::MoxAttr const& attribute, void const* key) const {
    std::string const name = std::string(moxNotifier()->fullName().data()) + "." + attribute.name;
    return key ? name + "[" + keyText(*moxNotifier(), attribute, key) + "]" : name;
  }

  std::list<Setting> settings_;
  std::list<Keys> collections_;
};

}  // namespace test
