#include "Mox/log/internal/Remover.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

bool Remover::remove(Binding& owner, MoxAttr const& attribute, void const* key, Marks marks) {
  // Until the member has ended, too: a reactor that hears of that may make another one.
  Conflicts::Applying const applying(conflicts_, owner, attribute, key);
  keepTarget(owner, attribute, key);
  Ptr<Entity> const member(attribute.kind == Kind::owned ? owner.members(attribute).entityAt(key)
                                                         : nullptr);
  Binding* const named = member ? table_.named(*member) : nullptr;
  if (named) {
    lifetimes_.keep(*named);
    named->isUnconfirmedIs(false);
  }
  bool const isStale = member && !named && marks == Marks::go && !owner.isAnnouncer();
  bool const isRemoved =
      owner.collection(attribute).remove(*owner.entity(), attribute.id, key) != nullptr;
  if (isStale) lifetimes_.letGo(*member);
  if (member) {  // it may have no adapter, or another parent, and so tell nobody
    table_.partMoved(*member);
    if (owner.isDirectory()) Wholeness::tellOtherLogs(*member);
  }
  return isRemoved;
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
