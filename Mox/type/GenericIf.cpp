/*
 * Supplies what a reflection wrapper does unless its concrete class overrides it: names and
 * numbers are looked up in the type's table, and requests or walks that nobody serves end in an
 * exception. Requests for an attribute with a row go through attributeRowOp, which checks
 * operation, index and value before it calls the row's functions on raw addresses. Those addresses
 * come from voidPtrIs, where a type object has to match first. Walks live in a State that copies
 * of an iterator share, and the attributeIterator_ functions only forward to it.
 */
#include "Mox/type/GenericIf.h"

#include "Mox/type/AnyValue.h"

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

// Operations 128 to 255 count as changes, so write (128) and del (129) fail on a const wrapper,
// while read (0) and equal (256) pass. attributeRowOp does not make this check, so it has to be
// made before a request gets there.
void GenericIf::needAllowed(AttributeOp const& request) const {
  if (request.modifies() && isConst()) {
    throwConstException("attempting to modify a const instance");
  }
}

AttributeId GenericIf::attributeId(String8 name) const {
  if (MoxAttr const* const attribute = type()->attr(name)) {
    // An enumerator is found by name but has no number to give out, so it is refused like an
    // unknown name.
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
  // A null state is allowed and gives an iterator on nothing. A wrapper that is no State also
  // leaves state_ null, and this test tells the two apart.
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

// Forwards to the const form, so a class that overrides only that one serves both.
Iterator GenericIf::attributeIterator(AttributeId id) { return attributeIteratorConst(id); }

Iterator GenericIf::attributeIteratorKey(AttributeId id, Ptr<GenericIf const> const& key) {
  return attributeIteratorKeyConst(id, key);
}

bool GenericIf::attributeIterator_nonNull(Iterator const& at) const {
  return static_cast<bool>(at);
}

Ptr<GenericIf> GenericIf::attributeIterator_iterObj(Iterator const& at) { return at.obj(); }

Ptr<GenericIf const> GenericIf::attributeIterator_iterObj(Iterator const& at) const {
  // The cast lets one override of the non-const form serve const wrappers too; the member comes
  // back as const.
  return const_cast<GenericIf*>(this)->attributeIterator_iterObj(at);
}

Ptr<GenericIf> GenericIf::attributeIterator_iterKey(Iterator const& at) const { return at.key(); }

Ptr<GenericIf> GenericIf::attributeIterator_iterInc(Iterator const& at) const {
  // The iterator is const, yet the walk moves, and with it every copy that shares the state.
  at.advance();
  return nullptr;
}

Ptr<GenericIf> GenericIf::attributeIterator_iterClone(Iterator const& at) const {
  // The clone has a state of its own, so moving it leaves the original where it is.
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
  // A deletion is refused too, but only after its index has been checked.
  bool const deletes = request.op == AttributeOp::del && indexed;
  if (!reads && !writes && !deletes) {
    throwOpNotSupportedException(attribute.name, request.op, false);
  }
  void const* key = nullptr;
  if (indexed) {
    if (!index) throwTypeException("mox_index");
    // Raises a type error if the index wraps another type than the key's.
    key = index->voidPtrIs(attribute.keyType());
  }
  MoxType* const attributeType = attribute.type->table().type();
  if (reads) {
    if (attribute.field) return attributeType->genericIf(attribute.field(object), isConst());
    // Without a field the getter fills a temporary that dies on return, so the wrapper must hold a
    // copy of it.
    AnyValue result(*attribute.type);
    attribute.get(object, key, result.get());
    return attributeType->genericIf(result.get(), isConst());
  }
  // What is chosen by index is always there, so there is nothing to delete.
  if (deletes) throwOpNotSupportedException(attribute.name, request.op, false);
  if (!value) throwTypeException(attribute.name);
  // The value's type is checked while the arguments are worked out, so a mismatch raises before
  // the setter has touched the object.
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
  // The address points into this wrapper and holds only as long as it lives. The wrapper is const,
  // so the list is to be read, not changed.
  return const_cast<List*>(&list_);
}

GenericIf::List const& argumentsOf(Ptr<GenericIf const> const& list) {
  // The conversion yields null for a null list as well as for another wrapper, so the line below
  // never follows a null pointer.
  if (!Ptr<GenericIf::List_ const>(list)) GenericIf::throwTypeException("Mox::GenericIf::List_");
  return *static_cast<GenericIf::List const*>(list->voidPtrIs(GenericIf::List::_fwkType()));
}

}  // namespace Mox
