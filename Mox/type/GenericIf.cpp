#include "Mox/type/GenericIf.h"

#include "Mox/type/Value.h"

namespace Mox {

void GenericIf::throwConstException(String8 const& text) { throw ConstException(text); }
void GenericIf::throwTypeException(String8 const& text) { throw TypeException(text); }
void GenericIf::throwBadIndexAttrException(String8 const& text) {
  throw BadIndexAttrException(text);
}
void GenericIf::throwUnknownAttrException(String8 const& text) { throw UnknownAttrException(text); }
void GenericIf::throwUnknownArgException(String8 const& text) { throw UnknownArgException(text); }
void GenericIf::throwOpNotSupportedException(String8 const& text, AttributeOp::OpId op, bool) {
  throw OpNotSupportedException(text, op);
}

AttributeId GenericIf::attributeId(String8 name) const {
  if (MoxAttr const* const attribute = type()->attr(name)) {
    if (attribute->kind != MoxAttr::Kind::enumerator) return attribute->id;
  }
  throwUnknownAttrException(name);
}

String8 GenericIf::attributeString(AttributeId id) const { return type()->table().nameOf(id); }

Ptr<GenericIf> GenericIf::attributeOp(AttributeOp const& request, Ptr<GenericIf const> const&,
                                      Ptr<GenericIf> const&) {
  throwUnknownAttrException(format("%s has no attribute %d that answers operation %u",
                                   type()->name(), request.id, request.op));
}

String8 GenericIf::strRep() const { return type()->table().name; }

using Iterator = GenericIf::AttributeIteratorConst;

Iterator::AttributeIteratorConst(Ptr<GenericIf> const& state) : state_(state) {
  if (state && !state_) throwTypeException("AttributeIteratorConst");
}

void* Iterator::State::voidPtrIs(Ptr<MoxType const> const&) const {
  throwTypeException("AttributeIteratorConst");
}

void GenericIf::throwNoCollection(AttributeId id) const {
  throwUnknownAttrException(format("%s has no collection %d", type()->name(), id));
}

Iterator GenericIf::attributeIteratorConst(AttributeId id) const { throwNoCollection(id); }

Iterator GenericIf::attributeIteratorKeyConst(AttributeId id, Ptr<GenericIf const> const&) const {
  throwNoCollection(id);
}

Iterator GenericIf::attributeIterator(AttributeId id) { return attributeIteratorConst(id); }

Iterator GenericIf::attributeIteratorKey(AttributeId id, Ptr<GenericIf const> const& key) {
  return attributeIteratorKeyConst(id, key);
}

bool GenericIf::attributeIterator_nonNull(Iterator const& at) const {
  return static_cast<bool>(at);
}

Ptr<GenericIf> GenericIf::attributeIterator_iterObj(Iterator const& at) { return at.obj(); }

Ptr<GenericIf const> GenericIf::attributeIterator_iterObj(Iterator const& at) const {
  return const_cast<GenericIf*>(this)->attributeIterator_iterObj(at);
}

Ptr<GenericIf> GenericIf::attributeIterator_iterKey(Iterator const& at) const { return at.key(); }

Ptr<GenericIf> GenericIf::attributeIterator_iterInc(Iterator const& at) const {
  at.advance();
  return nullptr;
}

Ptr<GenericIf> GenericIf::attributeIterator_iterClone(Iterator const& at) const {
  return at.state_ ? at.state_->clone() : nullptr;
}

Ptr<GenericIf> GenericIf::attributeIterator_iterDel(Iterator const& at) const {
  if (at.state_) at.state_->end();
  return nullptr;
}

Ptr<GenericIf> GenericIf::attributeRowOp(MoxAttr const& attribute, void* object,
                                         AttributeOp const& request,
                                         Ptr<GenericIf const> const& index,
                                         Ptr<GenericIf> const& value) const {
  bool const indexed = attribute.keyOps != nullptr;
  if (!indexed && index) throwBadIndexAttrException(attribute.name);
  bool const reads = request.op == AttributeOp::read;
  bool const writes = request.op == AttributeOp::write && !attribute.isReadOnly();
  bool const deletes = request.op == AttributeOp::del && indexed;
  if (!reads && !writes && !deletes) {
    throwOpNotSupportedException(attribute.name, request.op, false);
  }
  void const* key = nullptr;
  if (indexed) {
    if (!index) throwTypeException("mox_index");
    key = index->voidPtrIs(attribute.keyType());
  }
  MoxType* const attributeType = attribute.type->table().type();
  if (reads) {
    if (attribute.field) return attributeType->genericIf(attribute.field(object), isConst());
    AnyValue result(*attribute.type);
    attribute.get(object, key, result.get());
    return attributeType->genericIf(result.get(), isConst());
  }
  // What is chosen by index is always there, so there is nothing to delete.
  if (deletes) throwOpNotSupportedException(attribute.name, request.op, false);
  if (!value) throwTypeException(attribute.name);
  attribute.set(object, key, value->voidPtrIs(attributeType));
  return nullptr;
}

namespace {

constinit TypeTable const listTable = {
    "Mox::GenericIf::List",    TypeTable::Kind::value, sizeof(GenericIf::List), nullptr, {},
    &GenericIf::List::_fwkType};

}  // namespace

MoxType* GenericIf::List::_fwkType() { return typeObject<MoxType, List>(listTable); }

void* GenericIf::List_::voidPtrIs(Ptr<MoxType const> const& type) const {
  if (type != List::_fwkType()) throwTypeException("Mox::GenericIf::List_");
  return const_cast<List*>(&list_);
}

void* ValueWrapper::voidPtrIs(Ptr<MoxType const> const& type) const {
  if (type != this->type()) throwTypeException(ops_.table().shortName());
  return value_;
}

Ptr<GenericIf> ValueWrapper::attributeOp(AttributeOp const& request,
                                         Ptr<GenericIf const> const& index,
                                         Ptr<GenericIf> const& value) {
  if (request.modifies() && isConst()) {
    throwConstException("attempting to modify a const instance");
  }
  if (MoxAttr const* const attribute = ops_.table().find(request.id)) {
    return attributeRowOp(*attribute, value_, request, index, value);
  }
  bool const compares = request.op >= AttributeOp::equal && request.op <= AttributeOp::lessOrEqual;
  bool const isOrder = request.op >= AttributeOp::greater;
  bool answer;
  if (request.id == 0 && request.op == AttributeOp::isDefault) {
    answer = ops_.isDefault(value_);
  } else if (request.id == 0 && compares && (isOrder ? ops_.less : ops_.equals)) {
    if (!index) throwTypeException("moxOpArg");
    void const* const other = index->voidPtrIs(type());
    switch (request.op) {
      case AttributeOp::equal:
        answer = ops_.equals(value_, other);
        break;
      case AttributeOp::notEqual:
        answer = !ops_.equals(value_, other);
        break;
      case AttributeOp::greater:
        answer = ops_.less(other, value_);
        break;
      case AttributeOp::less:
        answer = ops_.less(value_, other);
        break;
      case AttributeOp::greaterOrEqual:
        answer = !ops_.less(value_, other);
        break;
      default:
        answer = !ops_.less(other, value_);
        break;
    }
  } else {
    return GenericIf::attributeOp(request, index, value);
  }
  return Builtin<bool>::_fwkType()->genericIf(&answer, isConst());
}

AttributeId EnumWrapper::attributeId(String8 name) const {
  return name == "value" ? valueId : GenericIf::attributeId(name);
}

Ptr<GenericIf> EnumWrapper::attributeOp(AttributeOp const& request, Ptr<GenericIf const> const&,
                                        Ptr<GenericIf> const&) {
  if (request.id != valueId) throwUnknownAttrException(type()->name());
  return type()->genericIf(value(), false);
}

GenericIf::List const& argumentsOf(Ptr<GenericIf const> const& list) {
  if (!Ptr<GenericIf::List_ const>(list)) GenericIf::throwTypeException("Mox::GenericIf::List_");
  return *static_cast<GenericIf::List const*>(list->voidPtrIs(GenericIf::List::_fwkType()));
}

void valueFromList(ValueOps const& ops, void* value, Ptr<GenericIf const> const& list) {
  GenericIf::List const& arguments = argumentsOf(list);
  if (arguments.empty()) return;
  TypeTable const& table = ops.table();
  auto argument = arguments.begin();
  table.forEach([&](MoxAttr const& attribute) {
    if (!attribute.argument) return;
    if (argument == arguments.end() || !*argument) GenericIf::throwTypeException(attribute.name);
    void const* const given = (*argument++)->voidPtrIs(attribute.type->table().type());
    if (attribute.field) {
      attribute.type->assign(attribute.field(value), given);
    } else {
      attribute.set(value, nullptr, given);
    }
  });
  if (argument != arguments.end()) GenericIf::throwUnknownArgException(table.shortName());
  if (ops.check) ops.check(value);
}

}  // namespace Mox
