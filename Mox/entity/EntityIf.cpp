#include "Mox/entity/EntityIf.h"

#include <algorithm>
#include <deque>

#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox {

using Kind = MoxAttr::Kind;

namespace {

// What a missing key is reported with.
char const* keyName(Collection const& members, MoxAttr const& attribute) {
  return attribute.kind == Kind::owned ? static_cast<EntityCollection const&>(members).keyName()
                                       : "mox_index";
}

// A copy of the value, or the entity that it points to.
Ptr<GenericIf> wrap(ValueOps const& type, void const* value, bool isConst) {
  return type.target ? MoxType::genericIf(Ptr<Entity>(type.target(value)), isConst)
                     : type.table().type()->genericIf(value, isConst);
}

}  // namespace

/// The reactor that a wrapper has on its entity.
class GenericIfEntity::Adapter : public Entity::NotifieeConst {
 public:
  explicit Adapter(GenericIfEntity* wrapper) : wrapper_(wrapper) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(wrapper->entity_);
  }
  void wrapperDel() {
    wrapper_ = nullptr;
    notifierIs(nullptr);
  }

  PtrInterface::NotifieeConst* moxRawReactor() const override { return wrapper_; }
  void onNotificationException(AttributeId id) override {
    if (wrapper_) Ptr<GenericIfEntity>(wrapper_)->onNotificationException(id);
  }

 protected:
  void changed(AttributeId id, void const* key) override {
    if (wrapper_) Ptr<GenericIfEntity>(wrapper_)->changed(id, key);
  }

 private:
  GenericIfEntity* wrapper_;
};

struct GenericIfEntity::Held {
  AttributeId id;
  Ptr<GenericIf const> lastKey;
  std::uint8_t count;
};

GenericIfEntity::GenericIfEntity(MoxType* type, Ptr<Entity> const& entity, bool isConst)
    : GenericIf(isConst), type_(type), entity_(entity), adapter_(make<Adapter>(this)) {}

GenericIfEntity::~GenericIfEntity() { adapter_->wrapperDel(); }

void GenericIfEntity::notifierIs(Ptr<PtrInterface const> const& notifier) {
  Ptr<Entity const> const given(notifier);
  bool const fits = given && given->fwkType()->table().isA(type_->table());
  Ptr<Entity> const entity(fits ? const_cast<Entity*>(given.get()) : nullptr);
  adapter_->notifierIs(entity);
  entity_ = entity;
}

void* GenericIfEntity::voidPtrIs(Ptr<MoxType const> const& type) const {
  bool const accepted = type && (type_->table().isA(type->table()));
  if (!accepted) throwTypeException(type_->name());
  return const_cast<Entity*>(obj());
}

Ptr<GenericIf> GenericIfEntity::clone() { return type_->genericIf_(obj(), isConst()); }

String8 GenericIfEntity::strRep() const { return valueToStrepOfRawPtr(obj()); }

String8 GenericIfEntity::attributeString(AttributeId id) const {
  return obj() ? obj()->attributeString(id) : GenericIf::attributeString(id);
}

void GenericIfEntity::hasNotificationActiveIs(bool active) {
  GenericIf::hasNotificationActiveIs(active);
  adapter_->hasNotificationActiveIs(active);
}

void GenericIfEntity::moxDoZombieReactors(bool marked) {
  GenericIf::moxDoZombieReactors(marked);
  adapter_->moxDoZombieReactors(marked);
  GenericIf::hasNotificationActiveIs(adapter_->hasNotificationActive());
}

Entity& GenericIfEntity::entity() const {
  Entity const* const entity = obj();
  if (!entity) throwTypeException(type_->name());
  return const_cast<Entity&>(*entity);
}

Ptr<GenericIf> GenericIfEntity::attributeOp(AttributeOp const& request,
                                            Ptr<GenericIf const> const& index,
                                            Ptr<GenericIf> const& value) {
  if (request.modifies() && isConst()) {
    throwConstException("attempting to modify a const instance");
  }
  MoxAttr const* const attribute = type_->table().find(request.id);
  if (!attribute) return GenericIf::attributeOp(request, index, value);
  Ptr<GenericIfEntity> const self(this);  // reactors may drop the caller's
  Ptr<Entity> const held(&entity());
  if (attribute->action) return actionOp(*attribute, request, index);
  if (attribute->isSingle) return singleOp(*attribute, request, index, value);
  if (attribute->isCollection()) return collectionOp(*attribute, request, index, value);
  if (attribute->type->target && request.op == AttributeOp::read && !index) {
    return wrap(*attribute->type, attribute->field(held.get()), isConst());
  }
  return attributeRowOp(*attribute, held.get(), request, index, value);
}

Ptr<GenericIf> GenericIfEntity::collectionOp(MoxAttr const& attribute, AttributeOp const& request,
                                             Ptr<GenericIf const> const& index,
                                             Ptr<GenericIf> const& value) const {
  Entity& owner = entity();
  Collection& members = Collection::of(owner, attribute);
  bool const owned = attribute.kind == Kind::owned;
  auto const number = [&](std::uint32_t n) {
    return Builtin<std::uint32_t>::_fwkType()->genericIf(&n, isConst());
  };
  switch (request.op) {
    case AttributeOp::count:
      return number(members.members());
    case AttributeOp::version:
      return number(members.version());
    case AttributeOp::read:
    case AttributeOp::contains:
    case AttributeOp::write:
    case AttributeOp::del:
      break;
    default:
      throwOpNotSupportedException(attribute.name, request.op, false);
  }
  if (owned && request.op == AttributeOp::write) {
    if (index) throwBadIndexAttrException(attribute.name);
    return newMember(attribute, value);
  }

  if (!index) throwTypeException(keyName(members, attribute));
  void const* const key = index->voidPtrIs(members.keyOps().table().type());
  switch (request.op) {
    case AttributeOp::read:
      return wrapMember(owner, attribute, members.find(key));
    case AttributeOp::contains: {
      bool const found = members.find(key) != nullptr;
      return Builtin<bool>::_fwkType()->genericIf(&found, isConst());
    }
    case AttributeOp::del: {
      Ptr<MapMember> const removed = members.remove(owner, attribute.id, key);
      return wrapMember(owner, attribute, removed.get());
    }
    default:
      break;
  }
  if (attribute.kind == Kind::values) {
    auto& values = static_cast<AnyValueCollection&>(members);
    if (!value) throwTypeException(attribute.name);
    values.set(owner, attribute.id, key, value->voidPtrIs(values.memberOps().table().type()));
  } else {
    writeReference(attribute, key, value);
  }
  return nullptr;
}

Ptr<GenericIf> GenericIfEntity::singleOp(MoxAttr const& attribute, AttributeOp const& request,
                                         Ptr<GenericIf const> const& index,
                                         Ptr<GenericIf> const& value) const {
  if (index) throwBadIndexAttrException(attribute.name);
  if (request.op == AttributeOp::read) {
    return wrapMember(entity(), attribute, Collection::of(entity(), attribute).first());
  }
  if (request.op == AttributeOp::write && attribute.kind == Kind::references) {
    writeReference(attribute, &noKey, value);
    return nullptr;
  }
  if (request.op == AttributeOp::write) return newMember(attribute, value);
  if (request.op == AttributeOp::del && attribute.kind == Kind::owned) {
    Entity& owner = entity();
    Ptr<MapMember> const removed =
        Collection::of(owner, attribute).remove(owner, attribute.id, &noKey);
    return wrapMember(owner, attribute, removed.get());
  }
  throwOpNotSupportedException(attribute.name, request.op, false);
}

// No value clears the reference.
void GenericIfEntity::writeReference(MoxAttr const& attribute, void const* key,
                                     Ptr<GenericIf> const& value) const {
  auto& references = static_cast<AnyReferenceCollection&>(Collection::of(entity(), attribute));
  Ptr<Entity> target;
  if (value) target = static_cast<Entity*>(value->voidPtrIs(references.memberTable().type()));
  references.set(entity(), attribute.id, key, target);
}

Ptr<GenericIf> GenericIfEntity::wrapMember(Entity& owner, MoxAttr const& attribute,
                                           MapMember const* member) const {
  Collection& members = Collection::of(owner, attribute);
  switch (attribute.kind) {
    case Kind::values: {
      auto& values = static_cast<AnyValueCollection&>(members);
      return values.memberOps().table().type()->genericIf(
          member ? values.valueOf(*member) : nullptr, isConst());
    }
    case Kind::references: {
      auto& references = static_cast<AnyReferenceCollection&>(members);
      Ptr<Entity> const target(member ? references.targetOf(*member) : nullptr);
      return MoxType::genericIf(target, isConst());
    }
    default: {
      auto& entities = static_cast<EntityCollection&>(members);
      return MoxType::genericIf(Ptr<Entity>(member ? entities.entityOf(*member) : nullptr),
                                isConst());
    }
  }
}

namespace {

/// The arguments of a constructor or of an action, copied out of a list of wrappers. A null element
/// is a pointer to no entity.
class ListArguments {
 public:
  /// `surplus` is what an argument too many is reported with.
  ListArguments(TypeTable const& table, Ptr<GenericIf const> const& list, String8 const& surplus,
                bool takesName)
      : given_(argumentsOf(list)) {
    if (takesName) name_ = *static_cast<Name const*>(take("name", valueOps<Name>));
    table.forEach([&](MoxAttr const& attribute) {
      if (attribute.argument) others_.push_back(take(attribute.name, *attribute.type));
    });
    needEnd(surplus);
  }
  ListArguments(Action const& action, Ptr<GenericIf const> const& list, String8 const& surplus)
      : given_(argumentsOf(list)) {
    for (std::size_t i = 0; i < action.parameterTypes.size(); ++i) {
      others_.push_back(take(action.parameterNames[i], *action.parameterTypes[i]));
    }
    needEnd(surplus);
  }

  Name const& name() const { return name_; }
  std::span<void const* const> others() const { return others_; }

 private:
  void const* take(char const* name, ValueOps const& type) {
    if (values_.size() == given_.size()) GenericIf::throwTypeException(name);
    Ptr<GenericIf> const& element = given_[values_.size()];
    if (!element && !type.target) GenericIf::throwTypeException(name);
    void* const given = element ? element->voidPtrIs(type.table().type()) : nullptr;
    void* const value = values_.emplace_back(type).get();
    type.target ? type.targetIs(value, static_cast<Entity*>(given)) : type.assign(value, given);
    return value;
  }
  void needEnd(String8 const& surplus) const {
    if (values_.size() != given_.size()) GenericIf::throwUnknownArgException(surplus);
  }

  GenericIf::List const& given_;
  std::deque<AnyValue> values_;
  Name name_;
  std::vector<void const*> others_;
};

}  // namespace

Ptr<GenericIf> GenericIfEntity::actionOp(MoxAttr const& attribute, AttributeOp const& request,
                                         Ptr<GenericIf const> const& arguments) const {
  if (request.op != AttributeOp::read) {
    throwOpNotSupportedException(attribute.name, request.op, false);
  }
  Action const& action = *attribute.action;
  ListArguments const list(action, arguments, attribute.name);
  if (!action.resultType) {
    action.call(entity(), list.others().data(), nullptr);
    return nullptr;
  }
  AnyValue result(*action.resultType);
  action.call(entity(), list.others().data(), result.get());
  return wrap(*action.resultType, result.get(), isConst());
}

Ptr<GenericIf> GenericIfEntity::newMember(MoxAttr const& attribute,
                                          Ptr<GenericIf> const& arguments) const {
  auto& members = static_cast<EntityCollection&>(Collection::of(entity(), attribute));
  ListArguments const list(members.memberTable(), arguments, attribute.name, members.takesName());
  return MoxType::genericIf(members.is(entity(), attribute.id, list.name(), list.others()),
                            isConst());
}

Ptr<GenericIf> MoxType::genericIf(Ptr<Entity> const& entity, bool isConst) {
  return genericIf(entity.get(), isConst);
}

Ptr<Entity> MoxType::newEntity(Name const& name, Dir*) const {
  if (!table_.isRoot || table_.isNameless) GenericIf::throwTypeException(this->name());
  return table_.make(name, nullptr);
}

Ptr<Entity> MoxType::newEntity(Ptr<NboAttrLog::In> const& in, NotifieeConst::Mox_BitSet, unsigned,
                               PtrInterface*) const {
  if (!table_.make) GenericIf::throwTypeException(name());
  ReceivedArguments const arguments(table_, ValidPtr<NboAttrLog::In>(in).get());
  if (arguments.unknownId()) throwRangeException("a reference to an unknown entity");
  return table_.make(arguments.name(), arguments.others().data());
}

Ptr<GenericIf> newRoot(MoxType const& type, Ptr<GenericIf const> const& arguments) {
  ListArguments const list(type.table(), arguments, type.name(), !type.table().isNameless);
  return MoxType::genericIf(type.table().make(list.name(), list.others().data()), false);
}

void GenericIfEntity::isHeldBackIs(bool heldBack) {
  heldBack_ = heldBack;
  if (!heldBack) handleNotification();
}

// Takes a change over for later; true when it did.
bool GenericIfEntity::moxOnAttribute(AttributeId id, std::uint8_t* count) {
  if (!heldBack_) return false;
  pending_ = pending_ == 0 || pending_ == id ? id : severalPending;
  if (count && *count < 255) ++*count;
  return true;
}

void GenericIfEntity::changed(AttributeId id, void const* key) {
  if (id == Entity::zeroReferences) return onZeroReferences();
  MoxAttr const* const attribute = type_->table().find(id);
  if (!attribute || !attribute->isReported) return;
  if (!attribute->isKeyed()) {
    bool const later = moxOnAttribute(id, nullptr);
    // The mark that keeps an object alive is the framework's own business.
    if (!later && id != Entity::isNondestructingId) onAttribute(id);
    return;
  }
  MoxType* const keyType = Collection::of(entity(), *attribute).keyOps().table().type();
  Ptr<GenericIf const> const keyWrapper = keyType->genericIf(key, isConst());
  if (heldBack_) {
    auto held = std::find_if(held_.begin(), held_.end(), [&](Held& h) { return h.id == id; });
    if (held == held_.end()) held = held_.insert(held, {id, nullptr, 0});
    held->lastKey = keyWrapper;
    moxOnAttribute(id, &held->count);
  } else {
    onAttribute(id, keyWrapper);
  }
}

void GenericIfEntity::handleNotification(ActivityConfig*) {
  Ptr<GenericIfEntity> const self(this);  // the client may drop its own
  AttributeId const pending = std::exchange(pending_, 0);
  if (pending == severalPending) {
    type_->table().forEach([this](MoxAttr const& attribute) { replay(attribute); });
  } else if (MoxAttr const* const attribute = pending ? type_->table().find(pending) : nullptr) {
    replay(*attribute);
  }
}

void GenericIfEntity::replay(MoxAttr const& attribute) {
  if (!attribute.isReported) return;
  if (attribute.isKeyed()) {
    auto const held =
        std::find_if(held_.begin(), held_.end(), [&](Held& h) { return h.id == attribute.id; });
    if (held == held_.end()) return;
    Held const last = *held;
    held_.erase(held);
    report(attribute.id, last.count == 1 ? last.lastKey : nullptr);
  } else if (attribute.kind == Kind::local || attribute.kind == Kind::unsent ||
             (attribute.isSent() && attribute.id >= 256)) {
    report(attribute.id, nullptr);
  }
}

void GenericIfEntity::report(AttributeId id, Ptr<GenericIf const> const& key) {
  try {
    key ? onAttribute(id, key) : onAttribute(id);
  } catch (...) {
    onNotificationException(id);  // as of any reactor; the other reports go on
  }
}

void GenericIfEntity::onAttribute(AttributeId id) { GenericIfEntity::onAttribute(id, nullptr); }

void GenericIfEntity::onAttribute(AttributeId id, Ptr<GenericIf const> const& key) {
  if (Ptr<Client> const client = client_) client->onAttribute(id, key);
}

/// A walk through a collection. It holds the entity, so it goes on where it began when the wrapper
/// moves to another one.
class GenericIfEntity::Walk : public AttributeIteratorConst::State {
 public:
  struct Place {
    Ptr<GenericIfEntity const> wrapper;
    Ptr<Entity> owner;
    MapIterator at;
  };

  Walk(MoxAttr const& attribute, Place place)
      : State(true), attribute_(attribute), place_(std::move(place)) {}

  Ptr<GenericIf> clone() override { return make<Walk>(attribute_, place_); }
  bool isOnMember() const override { return static_cast<bool>(place_.at); }
  // The end of the entity may run reactors, which must find the walk ended already.
  void end() override { std::exchange(place_, {}); }
  void advance() override { place_.at.advance(); }
  Ptr<GenericIf> key() const override {
    Collection const& members = Collection::of(*place_.owner, attribute_);
    return members.keyOps().table().type()->genericIf(members.keyOf(*place_.at.member()), true);
  }
  Ptr<GenericIf> obj() const override {
    return place_.wrapper->wrapMember(*place_.owner, attribute_, place_.at.member());
  }

 private:
  MoxAttr const& attribute_;
  Place place_;
};

MoxAttr const& GenericIfEntity::collection(AttributeId id) const {
  MoxAttr const* const attribute = type_->table().find(id);
  if (!attribute || !attribute->isKeyed()) throwNoCollection(id);
  return *attribute;
}

GenericIf::AttributeIteratorConst GenericIfEntity::attributeIteratorConst(AttributeId id) const {
  MoxAttr const& attribute = collection(id);
  MapIterator const at(Collection::of(entity(), attribute));
  return Ptr<GenericIf>(make<Walk>(attribute, Walk::Place{this, &entity(), at}));
}

GenericIf::AttributeIteratorConst GenericIfEntity::attributeIteratorKeyConst(
    AttributeId id, Ptr<GenericIf const> const& key) const {
  MoxAttr const& attribute = collection(id);
  Collection const& members = Collection::of(entity(), attribute);
  if (!key) throwTypeException(keyName(members, attribute));
  MapIterator const at(members, members.find(key->voidPtrIs(members.keyOps().table().type())));
  return Ptr<GenericIf>(make<Walk>(attribute, Walk::Place{this, &entity(), at}));
}

}  // namespace Mox
