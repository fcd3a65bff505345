#pragma once

// Reflection of layouts: the fields of a frame, in the buffer that carries it.

#include "Mox/type/Value.h"

namespace Mox {

/// Wraps a layout. A read copies from its buffer, a write changes it; the buffer must outlive the
/// wrapper. `LayoutIf` adds what depends on the type.
///
/// Each class level of a layout, from the most derived one to the root, has a pointer of its own,
/// through which the attributes that it declares are served.
class MOX_API LayoutWrapper : public GenericIf {
 public:
  MoxType* type() const override { return table_.type(); }
  void* voidPtrIs(Ptr<MoxType const> const& type) const override;
  Ptr<GenericIf> attributeOp(AttributeOp const& request, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& value) override;
  void objIs() = delete;  // the wrapper of each layout adds its own to those of its bases

 protected:
  LayoutWrapper(TypeTable const& table, void* layout, bool isConst);

  void* layout() const { return levels_.front(); }
  /// Points a level at another buffer. For the most derived level, all levels follow. For a base
  /// only that level does: its buffer may be too short for the fields of the derived ones.
  void levelIs(TypeTable const& level, void* layout);

 private:
  std::size_t depth(TypeTable const& level) const;

  TypeTable const& table_;
  std::vector<void*> levels_;  // the most derived one first
};

/// The wrapper of one layout; `Base` is that of its base layout.
template <class L, class Base = LayoutWrapper>
class LayoutIf : public Base {
 public:
  using GenericIf_ = LayoutIf;  // for the constructors of derived wrappers

  LayoutIf(L* layout, bool isConst) : LayoutIf(L::moxTable, layout, isConst) {}

  using Base::objIs;
  /// Points this level at another layout. The bases follow if it is the most derived one.
  virtual void objIs(L* layout) { this->levelIs(L::moxTable, layout); }

  using Base::clone;
  Ptr<GenericIf> clone() override {
    return make<LayoutIf>(static_cast<L*>(this->layout()), this->isConst());
  }

 protected:
  LayoutIf(TypeTable const& table, void* layout, bool isConst) : Base(table, layout, isConst) {}
};

/// The type object of a layout. It wraps one in place, and makes none from a list or a text.
template <class L>
class LayoutType : public MoxType {
 public:
  using MoxType::genericIf;
  using MoxType::MoxType;

  void forcePointerAccess() const override { forcePointerAccessOf<L>(); }
  /// Null for a null address.
  Ptr<GenericIf> genericIf(void const* layout, bool isConst) const override {
    if (!layout) return nullptr;
    return make<typename L::GenericIf_>(static_cast<L*>(const_cast<void*>(layout)), isConst);
  }
};

/// Prints as the plain pointer does.
template <std::derived_from<NrcPtrInterface> L>
std::ostream& operator<<(std::ostream& stream, Ptr<L> const& layout) {
  return stream << layout.get();
}

}  // namespace Mox
