#include "Mox/log/internal/Remover.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

void Remover::remove(Binding& owner, MoxAttr const& attribute, void const* key, Marks marks) {
  keepTarget(owner, attribute, key);
  Ptr<Entity> const member(attribute.kind == Kind::owned ? owner.members(attribute).entityAt(key)
                                                         : nullptr);
  Binding* const named = member ? table_.named(*member) : nullptr;
  if (named) {
    lifetimes_.keep(*named);
    named->isUnconfirmedIs(false);
  }
  bool const isStale = member && !named && marks == Marks::go && !owner.isAnnouncer();
  {
    Conflicts::Applying const applying(conflicts_, owner, attribute, key);
    owner.collection(attribute).remove(*owner.entity(), attribute.id, key);
  }
  if (isStale) lifetimes_.letGo(*member);
}

bool Remover::vacate(Binding& owner, MoxAttr const& attribute, void const* key, Marks marks) {
  // A reactor may make another one while it hears that this one goes.
  constexpr int attempts = 3;
  auto const stays = owner.tenure();
  for (int i = 0; stays() && owner.collection(attribute).find(key); ++i) {
    if (i == attempts) throwRangeException("a member that will not go");
    remove(owner, attribute, key, marks);
  }
  return stays();
}

void Remover::keepTarget(Binding const& holder, MoxAttr const& attribute, void const* key) {
  if (attribute.kind != Kind::references) return;
  auto const& all = static_cast<AnyReferenceCollection const&>(holder.collection(attribute));
  MapMember const* const entry = all.find(key);
  Binding* const target = entry ? table_.named(*all.targetOf(*entry)) : nullptr;
  if (target && !target->isDirectory() && !table_.placeOf(*target->entity())) {
    lifetimes_.keep(*target);
  }
}

}  // namespace Mox::NboAttrLog
