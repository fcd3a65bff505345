#pragma once

#include "Mox/entity/OwnedCollection.h"

namespace Mox {

/// A directory: the entities that a process publishes, or holds as replicas, by name. An entity may
/// be in several. Its text then leads through the first, and nowhere once it has left that one.
class MOX_API Dir : public Entity {
 public:
  class NotifieeConst;
  class Notifiee;
  using GenericIf_ = EntityIf<Dir>;

  static constexpr AttributeId entriesId = 258;
  /// Under this number its reactors hear whether replicas are synchronized.
  static constexpr AttributeId synchronizedId = 259;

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
    /// The state of a replica that is whole; that of all others is 0.
    static constexpr unsigned synchronized = 3;

    explicit Entry(Entity& entity) : MapEntry(entity.moxName(), &entity) {}

    Ptr<Entity> const& entity() const { return value(); }
    /// Whether all of a replica has arrived, so that what follows are changes of its publisher.
    bool isSynchronized() const { return entity()->moxArrival() == Arrival::whole; }
    unsigned state() const { return isSynchronized() ? synchronized : 0; }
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

  /// Whether all that a peer publishes has arrived: what is not here does not exist there. A
  /// replica that comes later is synchronized some time after it.
  bool isSynchronized() const { return moxArrival() == Arrival::whole; }
  /// Whether nothing of an entity, or of a directory, is still to arrive: it belongs to no replica,
  /// or to a synchronized one. A replica that its publisher has left whole is the process's own
  /// once it has been taken out of the directory of replicas.
  static bool isWhole(Entity const& entity);

  /// A replica that is whole has come back: tells the reactors that it is so.
  void enteredNotify(Entity const& replica);
  /// Tells the reactors that all replicas, or the one of that name, are synchronized or no longer.
  void synchronizedNotify() { moxChanged(synchronizedId); }
  void synchronizedNotify(Name const& name) { moxChanged(synchronizedId, &name); }

 private:
  static MoxAttr const moxRows[];

  Entities entity_;
};

class MOX_API Dir::NotifieeConst : public Entity::NotifieeConst {
 public:
  Dir const* notifier() const { return moxNotifierAs<Dir>(); }

  virtual void onEntity(Name) {}
  /// The replica of that name has become synchronized, or no longer is.
  virtual void onSynchronized(Name) {}
  /// The same of all that the peer publishes.
  virtual void onAllSynchronized() {}

 protected:
  TypeTable const& moxWatchedType() const override { return Dir::moxTable; }
  void changed(AttributeId id, void const* key) override;
};

class MOX_API Dir::Notifiee : public Dir::NotifieeConst {
 public:
  Dir* notifier() const { return moxNotifierAs<Dir>(); }
};

}  // namespace Mox
