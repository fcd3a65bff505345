#pragma once

#include "Mox/base/Notifiee.h"
#include "Mox/base/ValidPtr.h"
#include "Mox/entity/HashMap.h"

namespace Mox {

class GenericIfEntity;
template <class T, class Base = GenericIfEntity>
class EntityIf;

namespace NboAttrLog {
class Out;
class StreamAdapter;
}  // namespace NboAttrLog

using EntityId = NboAttrLog::EntityId;

/// A named object with attributes and members, which tells its reactors of every change. Names that
/// begin with `mox` are the framework's own, so that no attribute of a type can clash with them.
///
/// A reactor is told after the change, once for each, in this order: stream adapters first, then
/// the others as they registered. It may register and unregister reactors, drop them and change the
/// entity meanwhile; who registers during a delivery hears of later changes only, and who is
/// dropped hears no more.
class MOX_API Entity : public MapMember {
 public:
  class NotifieeConst;
  using GenericIf_ = GenericIfEntity;
  /// Writes the changes of an entity to one attribute log and applies what that log brings.
  using MoxNboAttrLogSa = NboAttrLog::StreamAdapter;

  static constexpr AttributeId fwkKey = 0;
  static constexpr AttributeId zeroReferences = 5;
  static constexpr AttributeId isNondestructingId = 6;
  static constexpr AttributeId parentId = 7;

  static TypeTable const moxTable;
  static MoxType* _fwkType();
  MoxType* fwkType() const override { return _fwkType(); }

  /// Without a name.
  Entity() = default;
  explicit Entity(Name name) : name_(std::move(name)) {}
  ~Entity() override;

  virtual Name name() const { return name_; }
  /// The name that it was made with. Collections, directories and logs know it by this one,
  /// whatever an override of `name` answers: a key must never change.
  Name const& moxName() const { return name_; }
  /// The names from the root of its tree down to it, joined by "/".
  virtual String8 fullName() const;

  /// The entity that holds this one, or null; it is not counted.
  virtual Ptr<Entity> parent() const;
  virtual Ptr<Entity> parent() { return std::as_const(*this).parent(); }
  virtual void parentIs(Ptr<Entity> const& parent);
  /// Called with the new parent, or null, after it has changed and before the reactors hear of it.
  /// It must raise nothing, or they and the replicas would not hear.
  virtual void handleParent(Ptr<Entity> const&) {}
  /// The parent's attribute that holds it; null without a parent.
  virtual Ptr<MoxAttr const> parentAttr() const;
  /// The number of that attribute. It stays when the entity is removed.
  virtual AttributeId parentAttrId() const { return parentAttrId_; }
  virtual void parentAttrIdIs(AttributeId id) { parentAttrId_ = id; }

  /// The name of an attribute; "unknown" for a number without one.
  virtual String8 attributeString(AttributeId id) const;

  void isNondestructingIs(bool nondestructing) override;
  void zeroReferencesIs(bool zero) override;

  std::uint32_t reactors() const { return reactors_; }
  /// The reactor that a change reaches last, or null.
  NotifieeConst const* moxLastReactor() const { return lastReactor_; }
  /// The first stream adapter that fits, switched off or not; null if none does.
  template <class Fits>
  NotifieeConst* moxFindAdapter(Fits&& fits) const;

  virtual bool moxHasAttrLogInterface() const { return true; }
  /// Finds the entity's adapter on a log and gives it these flags, or makes one. A new one is
  /// announced by the entity's owner if that is on the log, else by itself, and sends the whole
  /// state. It holds an entity that has no owner, unless its flags say `weak`. A log that is null
  /// or closed raises a range error. The number has no effect; the channel entry may be null.
  virtual ValidPtr<MoxNboAttrLogSa> moxNboAttrLogSaIs(PtrInterface::NotifieeConst::Mox_BitSet flags,
                                                      unsigned number,
                                                      Ptr<NboAttrLog::Out> const& log,
                                                      PtrInterface* channelEntry);
  /// The adapter on that log, or for null one that has been detached; null if there is none.
  virtual Ptr<MoxNboAttrLogSa> moxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& log) const;
  virtual Ptr<MoxNboAttrLogSa> moxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& log);
  /// Another adapter on a log that is a message channel, with the same channel entry or, like the
  /// given one, with none; or null.
  virtual Ptr<MoxNboAttrLogSa> moxNboAttrLogSaForMsgChannel(
      Ptr<MoxNboAttrLogSa> const& adapter) const;
  /// Takes the adapter off that log, those of the members first, and returns it; or null. The peer
  /// hears that their ids have ended, and keeps its copies as they are.
  virtual Ptr<MoxNboAttrLogSa> moxNboAttrLogSaDel(Ptr<NboAttrLog::Out const> const& log);
  /// Its id on that log. Until it has been announced there, EntityIdUnavailableException.
  EntityId entityId(Ptr<NboAttrLog::Out const> const& log, bool = false, bool = true,
                    bool = true) const;

 protected:
  /// Tells the reactors of a change that has been made; `key` is that of a collection's member.
  void moxChanged(AttributeId id, void const* key = nullptr) {
    if (reactors_ != 0) deliver(id, key);
  }
  /// The body of a setter.
  template <class T>
  void moxSet(AttributeId id, T& held, T const& value) {
    if (same(held, value)) return;
    held = value;
    moxChanged(id);
  }
  /// Removes the owned members, of which the reactors hear, lets go of the reactors, then of what
  /// it refers to. Somebody who keeps it meanwhile finds the rest as it was.
  void moxMembersDel() override;
  void moxEnd() override;

 private:
  friend class Collection;
  struct WeakLink;

  static MoxAttr const moxRows[];

  void deliver(AttributeId id, void const* key);
  void deliverToMany(AttributeId id, void const* key);
  static void tell(NotifieeConst& reactor, AttributeId id, void const* key);
  void endAdapters();
  /// Lets go of the reactors and of the members' links to it.
  void leave();

  Name const name_{};
  WeakLink* self_ = nullptr;    // through which members find this entity, made for the first one
  WeakLink* parent_ = nullptr;  // the parent's
  NotifieeConst* firstReactor_ = nullptr;
  NotifieeConst* lastReactor_ = nullptr;
  std::uint32_t reactors_ = 0;  // the registered ones
  AttributeId parentAttrId_ = 0;
};

/// A reactor: an object that an entity tells of its changes. Each entity type has a `NotifieeConst`
/// and a `Notifiee` of its own, with a handler for each attribute.
///
/// It watches any entity of its type's topmost base below `Entity`, and hears of the attributes of
/// the class levels that both have. The `notifier()` of a level that the entity lacks is null.
///
/// It comes from `make` or `watch`: a delivery may still use it when its last reference has gone.
class MOX_API Entity::NotifieeConst : public PtrInterface::NotifieeConst {
 public:
  ~NotifieeConst() override;

  /// The entity it watches, or null. It is held by a counted reference unless the reactor is weak;
  /// a weak one reads null once the entity is gone.
  Entity const* notifier() const { return notifier_; }
  /// Watches that entity, or nothing for null or for one that it cannot watch.
  void notifierIs(Ptr<PtrInterface const> const& notifier) override;
  String8 name() const override { return notifier_ ? notifier_->name() : Name(); }

  void isRegisteredNotifieeIs(bool registered) const override;
  bool isWeakReference() const { return weak_; }
  void isWeakReferenceIs(bool weak);
  void moxDoZombieReactors(bool marked) override;

  virtual void onParent() {}
  virtual void onIsNondestructing() {}
  /// Called only by types that have an attribute `version`.
  virtual void onVersion() {}

 protected:
  NotifieeConst() = default;

  /// The type of entity whose handlers the reactor has.
  virtual TypeTable const& moxWatchedType() const { return Entity::moxTable; }
  /// One change of the watched entity. Each reactor class turns its own attributes into calls of
  /// their handlers and leaves the rest to its base.
  virtual void changed(AttributeId id, void const* key);
  /// What a handler does that nobody overrides.
  static void moxReport(AttributeId, void const* = nullptr) {}
  /// The entity that a weak reactor watched is gone.
  virtual void notifierGone() {}
  /// Only for stream adapters: the entity is about to be taken apart. The adapter must let go of
  /// it.
  virtual void notifierEnds() {}

  Entity* moxNotifier() const { return notifier_; }
  /// The entity if it is a `T`, which is the watched type or one of its bases; else null.
  template <class T>
  T* moxNotifierAs() const {
    bool const fits = !isRelative_ || (notifier_ && notifier_->fwkType()->table().isA(T::moxTable));
    return fits ? static_cast<T*>(notifier_) : nullptr;
  }

 private:
  friend class Entity;

  std::uint16_t firstUnheard() const;
  bool hears(AttributeId id) const { return id < hearsBelow_; }
  bool belongsInList() const;
  void link();
  void unlink();

  Entity* notifier_ = nullptr;
  NotifieeConst* previous_ = nullptr;
  NotifieeConst* next_ = nullptr;
  std::uint16_t hearsBelow_ = 0;  // the attribute numbers that reach it while it is in the list
  bool weak_ = false;
  bool isRelative_ = false;  // the entity is not of the watched type, but shares a base with it
};

template <class Fits>
Entity::NotifieeConst* Entity::moxFindAdapter(Fits&& fits) const {
  for (NotifieeConst* one = firstReactor_; one && one->isStreamAdapter(); one = one->next_) {
    if (fits(*one)) return one;
  }
  return nullptr;
}

/// Makes a reactor that watches the entity from now on. It hears as long as the caller keeps it.
template <class Reactor, class... Args>
[[nodiscard]] Ptr<Reactor> watch(Ptr<Entity> const& entity, Args&&... args) {
  Ptr<Reactor> const reactor = make<Reactor>(std::forward<Args>(args)...);
  reactor->isRegisteredNotifieeIs(true);
  reactor->notifierIs(entity);
  return reactor;
}

// The text form of a reference to an entity: the way to it, from a directory through the
// collections that hold it, as in Entity('replicas', 'bridge', 'portConfig', 'Et1'); Entity() is
// none. The step to a single child is the attribute's name alone.

MOX_API String8 valueToStrepOfRawPtr(Entity const* entity);
/// Raises a range error when the text leads nowhere, or to more than one entity.
MOX_API Ptr<Entity> sequenceToValueOfPtr(String8::IteratorConst& at,
                                         String8::IteratorConst const& end);
[[noreturn]] MOX_API void cannotConvert(String8::IteratorConst const& at, TypeTable const& type);

template <class T>
requires std::is_base_of_v<Entity, T> Ptr<T> sequenceToValue(String8::IteratorConst& at,
                                                             String8::IteratorConst const& end,
                                                             Ptr<T>* = nullptr) {
  String8::IteratorConst const start = at;
  Ptr<Entity> const entity = sequenceToValueOfPtr(at, end);
  if (entity && !entity->fwkType()->table().isA(T::moxTable)) cannotConvert(start, T::moxTable);
  return static_cast<T*>(entity.get());
}

}  // namespace Mox
