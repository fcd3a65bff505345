#pragma once

#include "Mox/entity/EntryCollection.h"
#include "Mox/entity/OwnedCollection.h"

namespace Mox {

/// Reflection of an entity: reads and writes its attributes by number, walks its collections, and
/// reports its changes to a client.
///
/// A wrapper holds its entity unless it is weak. One without an entity answers every request for an
/// attribute with the type error that names its type.
///
/// It has the handlers of its type's reactors. Each change calls one, after the report and also
/// while changes are held back. A caller who calls one reports the attribute.
class MOX_API GenericIfEntity : public GenericIf {
 public:
  /// Hears of the changes of a wrapper's entity.
  class Client : public PtrInterface {
   public:
    /// `key` is that of a collection's member; null for a scalar, or when several members changed.
    virtual void onAttribute(AttributeId id, Ptr<GenericIf const> const& key) = 0;
  };

  GenericIfEntity(Ptr<Entity> const& entity, bool isConst)
      : GenericIfEntity(Entity::_fwkType(), entity, isConst) {}
  ~GenericIfEntity() override;

  MoxType* type() const override { return type_; }
  /// Answers to the type objects of the entity's type and of all its bases.
  void* voidPtrIs(Ptr<MoxType const> const& type) const override;
  Ptr<GenericIf> attributeOp(AttributeOp const& request, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& value) override;
  String8 attributeString(AttributeId id) const override;
  AttributeIteratorConst attributeIteratorConst(AttributeId id) const override;
  AttributeIteratorConst attributeIteratorKeyConst(AttributeId id,
                                                   Ptr<GenericIf const> const& key) const override;
  using GenericIf::clone;
  Ptr<GenericIf> clone() override;
  String8 strRep() const override;
  void isRegisteredNotifieeIs(bool registered) const override;
  void hasNotificationActiveIs(bool active) override;
  void moxDoZombieReactors(bool marked) override;

  virtual Entity const* obj() const { return adapter_->notifier(); }
  virtual Entity* obj() { return const_cast<Entity*>(adapter_->notifier()); }
  /// Wraps that entity instead, or nothing for null or an entity of another type.
  void notifierIs(Ptr<PtrInterface const> const& notifier) override;
  String8 name() const override { return adapter_->name(); }
  /// A weak wrapper does not keep its entity alive, and wraps nothing once that is gone.
  bool isWeakReference() const { return adapter_->isWeakReference(); }
  void isWeakReferenceIs(bool weak) { adapter_->isWeakReferenceIs(weak); }

  /// Changes go to the client, unless a derived wrapper overrides these.
  void onAttribute(AttributeId id) override;
  void onAttribute(AttributeId id, Ptr<GenericIf const> const& key) override;
  void clientIs(Ptr<Client> const& client) { client_ = client; }
  /// While changes are held back they are only noted; letting them go reports them.
  void isHeldBackIs(bool heldBack);
  /// Stands for every attribute, and is what two different ones that are noted become. Of a
  /// collection with one change the key is reported, of one with several none, else nothing.
  static constexpr AttributeId allAttributes = -1;
  /// The same, but every collection is reported without a key, changed or not.
  static constexpr AttributeId allAsWholes = -2;
  /// If changes are held back, notes that number, raises the count up to 255, and answers true.
  bool moxOnAttribute(AttributeId id, std::uint8_t* count = nullptr);
  void handleNotification(ActivityConfig* = nullptr) override;

  virtual void onIsNondestructing() {}
  /// Called only by types that have an attribute `version`.
  virtual void onVersion() {}

 protected:
  GenericIfEntity(MoxType* type, Ptr<Entity> const& entity, bool isConst);

  /// Calls the handler of a change, as in a reactor.
  virtual void changed(AttributeId id, void const* key);
  /// What a handler does that nobody overrides: it reports, unless the change that calls it has
  /// been reported. Without a key, a collection has changed as a whole.
  void moxReport(AttributeId id, void const* key = nullptr);

 private:
  class Adapter;
  class Walk;
  struct Held;

  Entity& entity() const;
  MoxAttr const& collection(AttributeId id) const;
  void const* unwrapKey(MoxAttr const& attribute, Ptr<GenericIf const> const& key) const;
  Ptr<GenericIf> collectionOp(MoxAttr const& attribute, AttributeOp const& request,
                              Ptr<GenericIf const> const& index, Ptr<GenericIf> const& value) const;
  Ptr<GenericIf> singleOp(MoxAttr const& attribute, AttributeOp const& request,
                          Ptr<GenericIf const> const& index, Ptr<GenericIf> const& value) const;
  Ptr<GenericIf> actionOp(MoxAttr const& attribute, AttributeOp const& request,
                          Ptr<GenericIf const> const& arguments) const;
  void writeReference(MoxAttr const& attribute, void const* key, Ptr<GenericIf> const& value) const;
  Ptr<GenericIf> wrapMember(Entity& owner, MoxAttr const& attribute, MapMember const* member) const;
  Ptr<GenericIf> newMember(MoxAttr const& attribute, Ptr<GenericIf> const& arguments) const;

  void heard(AttributeId id, void const* key);
  void reportOrNote(AttributeId id, void const* key);
  void replay(MoxAttr const& attribute, bool whole);
  void report(AttributeId id, Ptr<GenericIf const> const& key);

  MoxType* const type_;
  Ptr<Entity::NotifieeConst> const adapter_;  // an Adapter
  Ptr<Client> client_;
  bool heldBack_ = false;
  AttributeId pending_ = 0;
  AttributeId handled_ = 0;  // the change whose handler is running
  std::vector<Held> held_;   // one for each collection that has changes held back
};

/// The wrapper of one entity type; `Base` is that of its base type.
template <class T, class Base>
class MOX_API EntityIf : public Base {
 public:
  using GenericIf_ = EntityIf;  // for the constructors of derived wrappers

  EntityIf(Ptr<T> const& entity, bool isConst) : Base(T::_fwkType(), entity, isConst) {}

  static Ptr<GenericIf> genericIfListConstructor(Ptr<GenericIf const> const& arguments) {
    return T::_fwkType()->genericIf(arguments.get(), false);
  }

  T const* obj() const override { return static_cast<T const*>(Base::obj()); }
  T* obj() override { return static_cast<T*>(Base::obj()); }

 protected:
  EntityIf(MoxType* type, Ptr<Entity> const& entity, bool isConst) : Base(type, entity, isConst) {}
};

}  // namespace Mox
