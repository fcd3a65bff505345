#include "Mox/type/ValueWrapper.h"

#include "Mox/type/Value.h"

namespace Mox {

namespace {

using Op = GenericIf::AttributeOp;

// Whether values of the type answer that question about themselves as a whole.
bool canAnswer(ValueOps const& type, Op::OpId op) {
  if (op == Op::equal || op == Op::notEqual) return type.equals != nullptr;
  if (op >= Op::greater && op <= Op::lessOrEqual) return type.less != nullptr;
  return op == Op::isDefault;
}

bool compare(ValueOps const& type, Op::OpId op, void const* value, void const* other) {
  switch (op) {
    case Op::equal:
      return type.equals(value, other);
    case Op::notEqual:
      return !type.equals(value, other);
    case Op::greater:
      return type.less(other, value);
    case Op::less:
      return type.less(value, other);
    case Op::greaterOrEqual:
      return !type.less(value, other);
    default:
      return !type.less(other, value);
  }
}

}  // namespace

void* ValueWrapper::voidPtrIs(Ptr<MoxType const> const& type) const {
  if (type != this->type()) throwTypeException(ops_.table().shortName());
  return value_;
}

Ptr<GenericIf> ValueWrapper::attributeOp(AttributeOp const& request,
                                         Ptr<GenericIf const> const& index,
                                         Ptr<GenericIf> const& value) {
  needAllowed(request);
  if (MoxAttr const* const attribute = ops_.table().find(request.id)) {
    return attributeRowOp(*attribute, value_, request, index, value);
  }
  if (request.id != 0 || !canAnswer(ops_, request.op)) {
    return GenericIf::attributeOp(request, index, value);
  }
  bool const hasOperand = request.op != AttributeOp::isDefault;
  if (hasOperand && !index) throwTypeException("moxOpArg");
  bool const answer = hasOperand ? compare(ops_, request.op, value_, index->voidPtrIs(type()))
                                 : ops_.isDefault(value_);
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

void valueFromList(ValueOps const& ops, void* value, Ptr<GenericIf const> const& list) {
  GenericIf::List const& arguments = argumentsOf(list);
  if (arguments.empty()) return;
  TypeTable const& table = ops.table();
  auto argument = arguments.begin();
  table.forEachArgument([&](MoxAttr const& attribute) {
    if (argument == arguments.end() || !*argument) GenericIf::throwTypeException(attribute.name);
    void const* const given = (*argument++)->voidPtrIs(attribute.type->table().type());
    if (attribute.field) {
      attribute.type->assign(attribute.field(value), given);
    } else {
      attribute.set(value, nullptr, given);
    }
  });
  if (argument != arguments.end()) GenericIf::throwUnknownArgException(table.shortName());
  if (ops.check && !table.isCheckedOnReceipt) ops.check(value);
}

}  // namespace Mox
