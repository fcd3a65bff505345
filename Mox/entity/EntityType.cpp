/*
 * Makes entities from a bare name, a received attribute log or an argument list. Each path checks
 * or unpacks its input and ends in the type table's make function, which takes the name and an
 * array of pointers to the other constructor arguments.
 */
#include "Mox/entity/EntityType.h"

#include "Mox/entity/internal/ListArguments.h"
#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox {

Ptr<GenericIf> MoxType::genericIf(Ptr<Entity> const& entity, bool isConst) {
  return genericIf(entity.get(), isConst);
}

Ptr<Entity> MoxType::newEntity(Name const& name, Dir*) const {
  if (!table_.isRoot || table_.isNameless) GenericIf::throwTypeException(this->name());
  return table_.make(name, nullptr);
}

Ptr<Entity> MoxType::newEntity(Ptr<NboAttrLog::In> const& in, NotifieeConst::Mox_BitSet, unsigned,
                               PtrInterface*) const {
  if (!table_.make) GenericIf::throwTypeException(name());
  ReceivedArguments const arguments(table_, ValidPtr<NboAttrLog::In>(in).get());
  // This stands before make, so that an unresolved reference raises a range error and never
  // reaches the constructor.
  if (arguments.unknownId()) throwRangeException("a reference to an unknown entity");
  return table_.make(arguments.name(), arguments.others().data());
}

Ptr<GenericIf> newRoot(MoxType const& type, Ptr<GenericIf const> const& arguments) {
  ListArguments const list(type.table(), arguments, type.name(), !type.table().isNameless);
  return MoxType::genericIf(type.table().make(list.name(), list.others().data()), false);
}

}  // namespace Mox
