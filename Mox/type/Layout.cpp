/*
 * Serves reflection on a layout by picking, for each attribute, the buffer pointer of the class
 * level that declares it. The table's base chain fixes the order of `levels_`, and `depth` turns a
 * table into an index there. `levelIs` moves these pointers, so later attribute operations use the
 * new buffer.
 */
#include "Mox/type/Layout.h"

#include <algorithm>

namespace Mox {

LayoutWrapper::LayoutWrapper(TypeTable const& table, void* layout, bool isConst)
    : GenericIf(isConst), table_(table) {
  for (TypeTable const* level = &table; level; level = level->base) levels_.push_back(layout);
  GenericIf::isRegisteredNotifieeIs(true);
}

// `wanted` must be this table or one of its bases: the walk has no test for the end of the chain.
std::size_t LayoutWrapper::depth(TypeTable const& wanted) const {
  std::size_t depth = 0;
  for (TypeTable const* level = &table_; level != &wanted; level = level->base) ++depth;
  return depth;
}

void LayoutWrapper::levelIs(TypeTable const& level, void* layout) {
  if (&level == &table_) {
    std::fill(levels_.begin(), levels_.end(), layout);
  } else {
    levels_[depth(level)] = layout;
  }
}

void* LayoutWrapper::voidPtrIs(Ptr<MoxType const> const& type) const {
  if (type != this->type()) throwTypeException(table_.shortName());
  return layout();
}

Ptr<GenericIf> LayoutWrapper::attributeOp(AttributeOp const& request,
                                          Ptr<GenericIf const> const& index,
                                          Ptr<GenericIf> const& value) {
  needAllowed(request);
  TypeTable const* level = nullptr;
  MoxAttr const* const attribute = table_.find(request.id, &level);
  if (!attribute) return GenericIf::attributeOp(request, index, value);
  void* const layout = levels_[depth(*level)];
  // Only the level that declares the attribute needs a buffer; a null one at another level does
  // not matter here.
  if (!layout) throwTypeException(level->shortName());
  return attributeRowOp(*attribute, layout, request, index, value);
}

}  // namespace Mox
