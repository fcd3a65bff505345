#include "Mox/log/internal/LostTargets.h"

#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox::NboAttrLog {

namespace {

/// Whether the attribute holds references, or members with references among their arguments.
bool mayRefer(Binding const& holder, MoxAttr const& attribute) {
  if (attribute.kind != MoxAttr::Kind::owned) return attribute.kind == MoxAttr::Kind::references;
  bool refers = false;
  holder.members(attribute).memberTable().forEach(
      [&](MoxAttr const& row) { refers |= row.argument && row.type->target; });
  return refers;
}

template <class Visit>
void forTargets(MoxAttr const& attribute, Collection const& all, MapMember const& member,
                Visit&& visit) {
  if (attribute.kind == MoxAttr::Kind::owned) {
    forArgumentTargets(*static_cast<EntityCollection const&>(all).entityOf(member), visit);
  } else {
    visit(*static_cast<AnyReferenceCollection const&>(all).targetOf(member));
  }
}

}  // namespace

void LostTargets::oweReferences() {
  auto const lost = std::exchange(lost_, {});
  // Most entities are of the same type as the one before.
  TypeTable const* type = nullptr;
  std::vector<MoxAttr const*> referring;
  table_.forEachAnnounced([&](Binding& holder) {
    if (std::exchange(type, &holder.table()) != &holder.table()) {
      referring.clear();
      anySent(*type, [&](MoxAttr const& attribute) {
        if (mayRefer(holder, attribute)) referring.push_back(&attribute);
        return false;
      });
    }
    for (MoxAttr const* const attribute : referring) {
      Collection const& all = holder.collection(*attribute);
      for (MapIterator at(all); at; at.advance()) {
        bool isLost = false;
        forTargets(*attribute, all, *at.member(),
                   [&](Entity const& target) { isLost |= lost.contains(&target); });
        if (!isLost) continue;
        CollectionDebt& debt = holder.ensureDebts().ensureCollection(*attribute, all);
        void const* const key = all.keyOf(*at.member());
        if (debt.keys[key]) continue;
        // Until the target has a new id, the peer keeps what it has: nothing, or a detached copy.
        debt.owe(key).atPeer = KeyDebt::AtPeer::detached;
      }
    }
  });
}

}  // namespace Mox::NboAttrLog
