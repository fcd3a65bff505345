#include "Mox/type/Type.h"

#include <algorithm>
#include <map>

#include "Mox/type/GenericIf.h"

namespace Mox {

std::string_view TypeTable::shortName() const {
  std::string_view const whole = name;
  std::size_t const scope = whole.rfind("::");
  return scope == std::string_view::npos ? whole : whole.substr(scope + 2);
}

std::string_view TypeTable::scopeName() const {
  std::string_view const whole = name;
  std::size_t const scope = whole.find("::");
  return scope == std::string_view::npos ? whole : whole.substr(scope + 2);
}

bool TypeTable::isA(TypeTable const& other) const {
  for (TypeTable const* table = this; table; table = table->base) {
    if (table == &other) return true;
  }
  return false;
}

MoxAttr const* TypeTable::find(AttributeId id, TypeTable const** level) const {
  for (TypeTable const* table = this; table; table = table->base) {
    auto const row = std::ranges::find(table->attributes, id, &MoxAttr::id);
    MoxAttr const* const found = row != table->attributes.end() ? &*row : table->key;
    if (!found || found->id != id) continue;
    if (level) *level = table;
    return found;
  }
  return nullptr;
}

MoxAttr const* TypeTable::find(std::string_view wanted) const {
  for (TypeTable const* table = this; table; table = table->base) {
    for (MoxAttr const& attribute : table->attributes) {
      if (attribute.name == wanted) return &attribute;
    }
    if (table->key && table->key->name == wanted) return table->key;
  }
  return nullptr;
}

char const* TypeTable::nameOf(AttributeId id) const {
  MoxAttr const* const attribute = find(id);
  return attribute ? attribute->name : "unknown";
}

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
  if (isEnumType() && !table.attributes.empty()) {
    enumValue_.name = "value";
    enumValue_.id = 1;
    enumValue_.kind = MoxAttr::Kind::view;
    enumValue_.type = table.attributes.front().type;
    enumValue_.field = [](void* value) { return value; };
  }
  if (MoxType* const parent = base()) parent->derivedTypes_.push_back(this);
}

MoxAttr const* MoxType::attr(String8 const& name) const {
  MoxAttr const* const row = table_.find(name.view());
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
  return genericIf(String8(text), isConst);
}

Ptr<GenericIf> MoxType::genericIf_(PtrInterface*, bool) const {
  GenericIf::throwTypeException(name());
}

Ptr<GenericIf> MoxType::genericIf(PtrInterface* object, bool isConst) {
  return object ? object->fwkType()->genericIf_(object, isConst) : nullptr;
}

namespace {

struct TypeNodes {
  std::map<String8, MoxType const*> byName;
  std::vector<Name> inOrder;
};

// Made on first use and never destroyed: libraries register before and look up after any other
// static object of this one lives.
TypeNodes& typeNodes() {
  static auto* const nodes = new TypeNodes;
  return *nodes;
}

}  // namespace

void MoxType::typeNodeIs(MoxType const* type, Name const& qualifiedName) {
  TypeNodes& nodes = typeNodes();
  bool const isNew = nodes.byName.insert_or_assign(qualifiedName, type).second;
  if (isNew) nodes.inOrder.push_back(qualifiedName);
}

MoxType const* MoxType::typeNode(Name const& qualifiedName) {
  auto const& nodes = typeNodes().byName;
  auto const found = nodes.find(qualifiedName);
  return found == nodes.end() ? nullptr : found->second;
}

std::vector<Name> MoxType::typeNodeNames() { return typeNodes().inOrder; }

}  // namespace Mox
