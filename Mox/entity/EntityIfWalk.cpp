// How a wrapper walks the collections of its entity.

#include "Mox/entity/EntityIf.h"

namespace Mox {

/// A walk through a collection. It holds the entity, so it goes on where it began when the wrapper
/// moves to another one.
class GenericIfEntity::Walk : public AttributeIteratorConst::State {
 public:
  struct Place {
    Ptr<GenericIfEntity const> wrapper;
    Ptr<Entity> owner;
    MapIterator at;
  };

  Walk(MoxAttr const& attribute, Place place)
      : State(true), attribute_(attribute), place_(std::move(place)) {}

  Ptr<GenericIf> clone() override { return make<Walk>(attribute_, place_); }
  bool isOnMember() const override { return static_cast<bool>(place_.at); }
  // The end of the entity may run reactors, which must find the walk ended already.
  void end() override { std::exchange(place_, {}); }
  void advance() override { place_.at.advance(); }
  Ptr<GenericIf> key() const override {
    Collection const& members = Collection::of(*place_.owner, attribute_);
    return members.keyOps().table().type()->genericIf(members.keyOf(*place_.at.member()), true);
  }
  Ptr<GenericIf> obj() const override {
    return place_.wrapper->wrapMember(*place_.owner, attribute_, place_.at.member());
  }

 private:
  MoxAttr const& attribute_;
  Place place_;
};

MoxAttr const& GenericIfEntity::collection(AttributeId id) const {
  MoxAttr const* const attribute = type_->table().find(id);
  if (!attribute || !attribute->isKeyed()) throwNoCollection(id);
  return *attribute;
}

GenericIf::AttributeIteratorConst GenericIfEntity::attributeIteratorConst(AttributeId id) const {
  MoxAttr const& attribute = collection(id);
  MapIterator const at(Collection::of(entity(), attribute));
  return Ptr<GenericIf>(make<Walk>(attribute, Walk::Place{this, &entity(), at}));
}

GenericIf::AttributeIteratorConst GenericIfEntity::attributeIteratorKeyConst(
    AttributeId id, Ptr<GenericIf const> const& key) const {
  MoxAttr const& attribute = collection(id);
  Collection const& members = Collection::of(entity(), attribute);
  MapIterator const at(members, members.find(unwrapKey(attribute, key)));
  return Ptr<GenericIf>(make<Walk>(attribute, Walk::Place{this, &entity(), at}));
}

}  // namespace Mox
