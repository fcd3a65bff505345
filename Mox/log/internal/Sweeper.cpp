#include "Mox/log/internal/Sweeper.h"

namespace Mox::NboAttrLog {

void Sweeper::receiveMarker(Binding& binding, MoxAttr const& attribute, AttrTransactionType type) {
  if (!attribute.isCollection()) throwRangeException("a transaction marker without a collection");
  if (binding.isAnnouncer()) throwRangeException("a transaction marker for members announced here");
  bool const opens = type == AttrTransactionType::begin;
  if (!opens && !binding.hasTransaction(attribute.id)) return;
  if (type == AttrTransactionType::end) {
    sweep(binding, attribute);
  } else {
    mark(binding, attribute, opens);
  }
  binding.hasTransactionIs(attribute.id, opens);
}

void Sweeper::receiveSyncMode(Binding& binding, std::uint32_t mode) {
  if (mode > 2) throwRangeException("SyncMode");
  AttrTransactionType const type =
      mode == 2 ? AttrTransactionType::begin : AttrTransactionType::end;
  anySent(binding.table(), [&](MoxAttr const& attribute) {
    if (attribute.isCollection()) receiveMarker(binding, attribute, type);
    return !binding.isBound();
  });
}

void Sweeper::mark(Binding& binding, MoxAttr const& attribute, bool marked) {
  Collection& members = binding.collection(attribute);
  for (MapIterator at(members); at; at.advance()) {
    at.member()->moxMarkedForDeletionIs(marked);
    if (attribute.kind != MoxAttr::Kind::owned) continue;
    Entity const& entity = *static_cast<EntityCollection&>(members).entityOf(*at.member());
    if (Binding* const member = table_.binding(entity)) {
      member->flagIs(Binding::unconfirmed, marked);
      table_.flowOutIs(*member);
    }
  }
}

void Sweeper::sweep(Binding& binding, MoxAttr const& attribute) {
  Collection& members = binding.collection(attribute);
  std::vector<Ptr<MapMember>> swept;
  for (MapIterator at(members); at; at.advance()) {
    if (at.member()->moxMarkedForDeletion()) swept.emplace_back(at.member());
  }
  for (Ptr<MapMember> const& member : swept) {
    if (!binding.isBound()) return;
    // A reactor that heard of an earlier removal may have removed this one, or set it anew.
    void const* const key = members.keyOf(*member);
    if (members.find(key) != member.get() || !member->moxMarkedForDeletion()) continue;
    conflicts_.apply(binding, attribute, key,
                     [&] { members_.receiveRemoval(binding, attribute, key); });
  }
}

}  // namespace Mox::NboAttrLog
