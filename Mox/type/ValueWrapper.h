#pragma once

#include "Mox/type/GenericIf.h"

namespace Mox {

/// Wraps a copy of a value. `ValueIf` adds what depends on the type.
class MOX_API ValueWrapper : public GenericIf {
 public:
  MoxType* type() const override { return ops_.table().type(); }
  void* voidPtrIs(Ptr<MoxType const> const& type) const override;
  Ptr<GenericIf> attributeOp(AttributeOp const& request, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& value) override;
  String8 strRep() const override { return ops_.text(value_); }
  void valIs() = delete;  // the wrapper of each type adds its own to those of its bases

 protected:
  /// `value` lies in the derived object.
  ValueWrapper(ValueOps const& ops, void* value, bool isConst)
      : GenericIf(isConst), ops_(ops), value_(value) {
    GenericIf::isRegisteredNotifieeIs(true);
  }

  void* value() const { return value_; }

 private:
  ValueOps const& ops_;
  void* const value_;
};

/// Wraps an enumerator. It has one attribute, `value`, number 1, which answers a copy of itself to
/// whatever it is asked.
class MOX_API EnumWrapper : public ValueWrapper {
 public:
  static constexpr AttributeId valueId = 1;

  AttributeId attributeId(String8 name) const override;
  String8 attributeString(AttributeId id) const override {
    return id == valueId ? "value" : "unknown";
  }
  Ptr<GenericIf> attributeOp(AttributeOp const& request, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& value) override;

 protected:
  using ValueWrapper::ValueWrapper;
};

/// Fills a value from a list of constructor arguments, as the type's table names them. An empty
/// list leaves it as it is.
MOX_API void valueFromList(ValueOps const& ops, void* value, Ptr<GenericIf const> const& list);

}  // namespace Mox
