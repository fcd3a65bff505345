#pragma once

#include "Mox/entity/EntityIf.h"

namespace Mox {

/// Makes an entity from a list of constructor arguments and wraps it.
MOX_API Ptr<GenericIf> newRoot(MoxType const& type, Ptr<GenericIf const> const& arguments);

/// The type object of an entity type.
template <class T>
class EntityType : public MoxType {
 public:
  using MoxType::genericIf;
  using MoxType::MoxType;

  /// As in `MoxType`, for a caller that knows the type.
  Ptr<T> newEntity(Name const& name, Dir* directory = nullptr) const {
    return static_cast<T*>(MoxType::newEntity(name, directory).get());
  }
  Ptr<T> newEntity(Ptr<NboAttrLog::In> const& in, NotifieeConst::Mox_BitSet flags, unsigned number,
                   PtrInterface* channelEntry) const {
    return static_cast<T*>(MoxType::newEntity(in, flags, number, channelEntry).get());
  }

  void forcePointerAccess() const override { forcePointerAccessOf<T>(); }
  Ptr<GenericIf> genericIf_(PtrInterface* object, bool isConst) const override {
    return make<typename T::GenericIf_>(Ptr<T>(dynamic_cast<T*>(object)), isConst);
  }
  Ptr<GenericIf> genericIf(String8 const& text, bool isConst) const override {
    return make<typename T::GenericIf_>(strepToValue<Ptr<T>>(text), isConst);
  }
  Ptr<GenericIf> genericIf(GenericIf const* arguments, bool isConst) const override {
    return this->table().isRoot ? newRoot(*this, Ptr<GenericIf const>(arguments))
                                : MoxType::genericIf(arguments, isConst);
  }
};

/// Makes entities from their constructor arguments, for the table of a type.
template <class T, class... Args, std::size_t... i>
Ptr<Entity> makeEntity(Name const& name, [[maybe_unused]] void const* const* arguments,
                       std::index_sequence<i...>) {
  return make<T>(name, *static_cast<Args const*>(arguments[i])...);
}
template <class T, class... Args>
Ptr<Entity> makeEntity(Name const& name, void const* const* arguments) {
  return makeEntity<T, Args...>(name, arguments, std::index_sequence_for<Args...>());
}

/// The same for a type without a name.
template <class T, class... Args>
Ptr<Entity> makeNameless(Name const&, void const* const* arguments) {
  auto const with = [&]<std::size_t... i>(std::index_sequence<i...>) {
    return make<T>(*static_cast<Args const*>(arguments[i])...);
  };
  return with(std::index_sequence_for<Args...>());
}

}  // namespace Mox
