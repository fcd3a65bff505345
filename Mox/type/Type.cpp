/*
 * Holds the common behaviour of type objects: finding attributes by name and making wrappers for
 * values. The constructor prepares a root row that stands for the type, adds a `value` row for
 * enumerations and enters the object in its base's list of derived types. Most `genericIf`
 * overloads here only raise a type error, so a type supports a source by overriding the one for
 * it.
 */
#include "Mox/type/Type.h"

#include "Mox/type/ValueWrapper.h"

namespace Mox {

// `constinit` has the table ready before any dynamic initialization runs, so static objects of
// other files can use it.
constinit TypeTable const PtrInterface::moxTable = {
    "Mox::PtrInterface", TypeTable::Kind::object, sizeof(PtrInterface), nullptr, {}, &_fwkType};
MoxType* PtrInterface::_fwkType() { return typeObject<MoxType, PtrInterface>(moxTable); }

constinit TypeTable const NrcPtrInterface::moxTable = {
    "Mox::NrcPtrInterface", TypeTable::Kind::object, 0, nullptr, {}, &_fwkType};
MoxType* NrcPtrInterface::_fwkType() {
  struct Type : MoxType {
    using MoxType::MoxType;
    void forcePointerAccess() const override { forcePointerAccessOf<NrcPtrInterface>(); }
  };
  return typeObject<Type>(moxTable);
}

void forcePointerAccessH(void const*) {}

Ptr<MoxAttr const> MoxAttr::attr(Name wanted) const {
  return whole ? whole->type()->attr(wanted) : nullptr;
}

MoxType::MoxType(TypeTable const& table) : table_(table) {
  root_.name = table.name;
  root_.kind = MoxAttr::Kind::root;
  root_.whole = &table;
  // `front()` needs a row, so an enumeration without enumerators gets no `value`, and `valAttr`
  // returns null for it.
  if (isEnumType() && !table.attributes.empty()) {
    enumValue_.name = "value";
    enumValue_.id = EnumWrapper::valueId;
    enumValue_.kind = MoxAttr::Kind::view;
    enumValue_.type = table.attributes.front().type;
    // The enumeration is its own value, so the field lies at the object's address.
    enumValue_.field = [](void* value) { return value; };
  }
  if (MoxType* const parent = base()) parent->derivedTypes_.push_back(this);
}

MoxAttr const* MoxType::attr(String8 const& name) const {
  MoxAttr const* const row = table_.find(name.view());
  // The fallback matters for enumerations only: a `value` row in the table has been found above.
  return !row && name.view() == "value" ? valAttr() : row;
}

MoxAttr const* MoxType::valAttr() const {
  if (enumValue_.name) return &enumValue_;
  return table_.kind == TypeTable::Kind::value ? table_.find("value") : nullptr;
}

Ptr<GenericIf> MoxType::genericIf(void const*, bool) const {
  GenericIf::throwTypeException(name());
}

Ptr<GenericIf> MoxType::genericIf(GenericIf const*, bool) const {
  GenericIf::throwTypeException(name());
}

Ptr<GenericIf> MoxType::genericIf(String8 const&, bool) const {
  GenericIf::throwTypeException(name());
}

Ptr<GenericIf> MoxType::genericIf(char const* text, bool isConst) const {
  if (table_.kind == TypeTable::Kind::layout) {
    // A layout takes the pointer as the address of its buffer, not as text. The cast selects the
    // `void const*` overload; without it this function would call itself.
    return genericIf(static_cast<void const*>(text), isConst);
  }
  return genericIf(String8(text), isConst);
}

Ptr<GenericIf> MoxType::genericIf_(PtrInterface*, bool) const {
  GenericIf::throwTypeException(name());
}

Ptr<GenericIf> MoxType::genericIf(PtrInterface* object, bool isConst) {
  // The object's own type chooses the wrapper, and a null object gives null instead of an error.
  return object ? object->fwkType()->genericIf_(object, isConst) : nullptr;
}

}  // namespace Mox
