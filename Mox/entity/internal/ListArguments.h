#pragma once

#include <deque>

#include "Mox/entity/Entity.h"
#include "Mox/type/Value.h"

namespace Mox {

/// The arguments of a constructor or of an action, copied out of a list of wrappers. A null element
/// is a pointer to no entity.
class ListArguments {
 public:
  /// `surplus` is what an argument too many is reported with.
  ListArguments(TypeTable const& table, Ptr<GenericIf const> const& list, String8 const& surplus,
                bool takesName)
      : given_(argumentsOf(list)) {
    if (takesName) name_ = *static_cast<Name const*>(take("name", valueOps<Name>));
    table.forEachArgument([&](MoxAttr const& attribute) {
      others_.push_back(take(attribute.name, *attribute.type));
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

}  // namespace Mox
