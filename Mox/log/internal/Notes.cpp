#include "Mox/log/internal/Notes.h"

namespace Mox::NboAttrLog {

namespace {

/// Whether the peer may still have a member under a key from which it has been removed.
bool owesRemoval(Binding const& owner, MoxAttr const& attribute, void const* key) {
  if (owner.willWrite(attribute, key)) return true;
  CollectionDebt const* const debt = owner.debt(attribute);
  return debt && debt->walk != CollectionDebt::Walk::none;  // the closing marker would tell
}

}  // namespace

void Notes::ended(Binding const& binding) {
  Entity& entity = *binding.entity();
  Note& note = notes_.emplace_back(Note{binding.entityId(), Kind::ended});
  ofPeer_ += !isOwn(note.id);
  note.ownerId = binding.ownerId();
  if (binding.debts()) note.firstState = binding.debts()->firstStates();

  Binding const* const from = owner(binding.ownerId());
  if (!from || !from->debts()) return;
  MoxAttr const* const attribute =
      from->table().find(from->isDirectory() ? Dir::entriesId : entity.parentAttrId());
  if (!attribute || attribute->kind != MoxAttr::Kind::owned) return;
  EntityCollection const& members = from->members(*attribute);
  if (!binding.table().isA(members.memberTable()) || members.holds(entity)) return;
  if (!owesRemoval(*from, *attribute, members.keyFor(entity))) return;
  note.attribute = attribute;
  note.key = std::make_unique<Key>(members.keyOps(), members.keyFor(entity));
}

void Notes::detached(Binding const& binding) {
  ended(binding);
  notes_.back().former = binding.entity();
  announcer_.formerIdIs(binding.entity(), binding.entityId());
}

Notes::Note* Notes::add(EntityId id, Ending why) {
  // A peer that goes on naming such ids and does not read need not hear of each.
  constexpr std::size_t most = 65536;
  if (isReserved(id) || table_.binding(id) || blockedIds_.contains(id) || unknown_ == most) {
    return nullptr;
  }
  ++unknown_;
  return &notes_.emplace_back(Note{id, why == Ending::refused ? Kind::refused : Kind::unknown});
}

void Notes::overruled(EntityId id, Binding const& owner, MoxAttr const& attribute,
                      void const* key) {
  Note* const note = add(id, Ending::ended);
  if (!note) return;
  note->ownerId = owner.entityId();
  note->attribute = &attribute;
  note->key = std::make_unique<Key>(owner.collection(attribute).keyOps(), key);
}

void Notes::madeAtOnce(Entity const& own, EntityId id) {
  Note* const note = add(id, Ending::refused);
  if (!note) return;
  note->former = &own;
  announcer_.formerIdIs(&own, id, Ending::refused);
}

void Notes::kept(Binding& binding) {
  if (binding.owesKept) return;
  binding.owesKept = true;
  notes_.push_back({binding.entityId(), Kind::kept});
  ofPeer_ += !isOwn(binding.entityId());
}

void Notes::unblocked() {
  if (blocked_.empty()) return;
  notes_.insert(notes_.begin(), std::move_iterator(blocked_.begin()),
                std::move_iterator(blocked_.end()));
  blocked_.clear();
  blockedIds_.clear();
}

void Notes::write() {
  for (; !notes_.empty() && writer_.hasRoom(); notes_.pop_front()) {
    Note& note = notes_.front();
    if (note.kind == Kind::unknown && blockedIds_.contains(note.id)) {
      --unknown_;  // the end of that id is told behind the removal that it waits for
    } else if (writeRemoval(note)) {
      write(note);
    } else {
      blockedIds_.insert(note.id);
      note.firstState = nullptr;
      blocked_.push_back(std::move(note));
    }
  }
}

// A replica removes a member while its log is full, and the member ends. Were the end told first,
// the publisher would find the member lost but still in its collection, and announce it anew. The
// same holds for what the member held.
bool Notes::writeRemoval(Note const& note) {
  if (!blockedIds_.empty() && blockedIds_.contains(note.ownerId)) return false;
  Binding* const from = note.attribute ? owner(note.ownerId) : nullptr;
  if (!from || !owesRemoval(*from, *note.attribute, note.key->get())) return true;
  void const* const key = note.key->get();
  Entity const* const next = from->members(*note.attribute).entityAt(key);
  Binding const* const named = next ? table_.named(*next) : nullptr;
  bool const isReplaced = named && named->isListedUnder(*from);
  if (isReplaced && named->listedAt) return true;  // its announcement has taken the place there too
  if (!from->mayWrite()) return false;
  // A successor's announcement takes the place as well, and spares an equal one that the peer may
  // have made meanwhile. If the peer made the successor, it may have given it up since for the one
  // that has now ended.
  bool const isWritten = next && writesKey(*from, *note.attribute, key);
  if (!isWritten && !isReplaced) writer_.writeRemoval(*from, *note.attribute, key);
  if (isWritten || !next) from->paid(*note.attribute, key);
  return true;
}

bool Notes::writesKey(Binding& owner, MoxAttr const& attribute, void const* key) {
  try {
    return !announcer_.writeKey(owner, attribute, key);
  } catch (AttrLogRecordException const&) {
    return false;  // its turn will tell
  }
}

void Notes::write(Note const& note) {
  if (note.kind == Kind::ended || note.kind == Kind::kept) {
    ofPeer_ -= !isOwn(note.id);
  } else {
    --unknown_;
  }
  if (note.kind == Kind::kept) {
    Binding* const binding = table_.binding(note.id);
    if (!binding) return;
    binding->owesKept = false;
    if (!binding->holdsForPeer()) return;  // it is back in its collection, and the peer keeps on
    binding->peerHolds = false;
    return writer_.writeNote(note.id, keptId);
  }
  if (note.former) announcer_.formerIdDel(note.former, note.id);
  writer_.writeNote(note.id, endId, note.kind == Kind::refused ? Ending::refused : Ending::ended);
}

}  // namespace Mox::NboAttrLog
