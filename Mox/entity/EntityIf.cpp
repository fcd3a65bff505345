// How a wrapper answers requests for the attributes of its entity.

#include "Mox/entity/EntityIf.h"

#include "Mox/entity/internal/ListArguments.h"

namespace Mox {

using Kind = MoxAttr::Kind;

namespace {

// A copy of the value, or the entity that it points to.
Ptr<GenericIf> wrap(ValueOps const& type, void const* value, bool isConst) {
  return type.target ? MoxType::genericIf(Ptr<Entity>(type.target(value)), isConst)
                     : type.table().type()->genericIf(value, isConst);
}

}  // namespace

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

Entity& GenericIfEntity::entity() const {
  Entity const* const entity = obj();
  if (!entity) throwTypeException(type_->name());
  return const_cast<Entity&>(*entity);
}

Ptr<GenericIf> GenericIfEntity::attributeOp(AttributeOp const& request,
                                            Ptr<GenericIf const> const& index,
                                            Ptr<GenericIf> const& value) {
  needAllowed(request);
  MoxAttr const* const attribute = type_->table().find(request.id);
  if (!attribute) return GenericIf::attributeOp(request, index, value);
  Call const call(*this);  // reactors may drop it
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

  void const* const key = unwrapKey(attribute, index);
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

void const* GenericIfEntity::unwrapKey(MoxAttr const& attribute,
                                       Ptr<GenericIf const> const& key) const {
  Collection const& members = Collection::of(entity(), attribute);
  if (key) return key->voidPtrIs(members.keyOps().table().type());
  throwTypeException(attribute.kind == Kind::owned
                         ? static_cast<EntityCollection const&>(members).keyName()
                         : "mox_index");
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

}  // namespace Mox
