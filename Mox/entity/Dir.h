#pragma once

#include "Mox/entity/OwnedCollection.h"

namespace Mox {

/// A directory: the entities that a process publishes, or holds as replicas, by name. An entity may
/// be in several.
class MOX_API Dir : public Entity {
 public:
  class NotifieeConst;
  class Notifiee;
  using GenericIf_ = EntityIf<Dir>;

  static constexpr AttributeId entriesId = 258;

  static TypeTable const moxTable;
  static MoxType* _fwkType();
  MoxType* fwkType() const override { return _fwkType(); }

  explicit Dir(Name name);
  ~Dir() override;

  /// Puts an entity in, in place of another one with its name.
  void entityIs(Ptr<Entity> const& entity);
  Ptr<Entity> entity(Name const& name) const { return entity_.entity(name); }
  Ptr<Entity> entityDel(Name const& name);
  void entityDelAll() { entity_.delAll(*this, entriesId); }

  /// What the directory has for one entity.
  class Entry : public MapEntry<Name, Ptr<Entity>> {
   public:
    /// The state of a replica whose publisher has said that it is in step.
    static constexpr unsigned synchronized = 3;

    explicit Entry(Entity& entity) : MapEntry(entity.moxName(), &entity) {}

    Ptr<Entity> const& entity() const { return value(); }
    /// 0 at first.
    unsigned state() const { return state_; }
    void stateIs(unsigned state) { state_ = state; }

   private:
    unsigned state_ = 0;
  };
  /// The entry of that name, or null.
  Ptr<Entry> entry(Name const& name) const { return entity_[name]; }

  class MOX_API Entities : public HashMap<Entry, Name, Entity, EntityCollection> {
   public:
    void const* keyOf(MapMember const& member) const override;
    TypeTable const& memberTable() const override { return Entity::moxTable; }
    Entity* entityOf(MapMember const& member) const override;
    Ptr<Entity> create(Entity& owner, AttributeId id, TypeTable const& type, Name const& name,
                       std::span<void const* const> arguments) override;
    void adopt(Entity& owner, AttributeId id, Entity& member) override;

   protected:
    void left(MapMember& member) override;
  };
  Entities const& entities() const { return entity_; }

 private:
  static MoxAttr const moxRows[];

  Entities entity_;
};

class MOX_API Dir::NotifieeConst : public Entity::NotifieeConst {
 public:
  Dir const* notifier() const { return moxNotifierAs<Dir>(); }

  virtual void onEntity(Name) {}

 protected:
  TypeTable const& moxWatchedType() const override { return Dir::moxTable; }
  void changed(AttributeId id, void const* key) override;
};

class MOX_API Dir::Notifiee : public Dir::NotifieeConst {
 public:
  Dir* notifier() const { return moxNotifierAs<Dir>(); }
};

}  // namespace Mox
