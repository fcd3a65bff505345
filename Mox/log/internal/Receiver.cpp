#include "Mox/log/internal/Receiver.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;
using MsgChannel::Mode;

namespace {

Listing listingOf(MsgHeader const& header) {
  auto const listing = static_cast<Listing>(header.detail);
  if (listing > Listing::again) throwRangeException("an announcement of an unknown kind");
  return listing;
}

/// The pieces of a text that have come so far, if any. The binding has none afterwards.
std::optional<std::string> takePieces(Binding& binding, MoxAttr const& attribute) {
  if (!binding.flowIn()) return {};
  auto held = binding.flowIn()->texts.extract(attribute.id);
  binding.flowInDelIfEmpty();
  return held ? std::optional(std::move(held.mapped())) : std::nullopt;
}

/// Whether a follower's single reference waits for the owner of its target to be published, and it
/// has told the announcer that there is none meanwhile. A null in the announcer's state then only
/// says the same, and must not undo the write: a closing marker spares such a key too.
bool waitsAsNull(Binding const& binding, MoxAttr const& attribute, void const* key) {
  if (!attribute.isSingle || binding.isAnnouncer()) return false;
  CollectionDebt const* const debt = binding.debt(attribute);
  KeyDebt const* const owed = debt ? debt->keys[key] : nullptr;
  if (!owed || !owed->hasToldPeer()) return false;
  // A target without an owner waits only because the announcer has refused it.
  auto const& reference = static_cast<AnyReferenceCollection const&>(debt->members);
  return reference.first() && reference.targetOf(*reference.first())->parent();
}

}  // namespace

void Receiver::throwNotWritable(Binding const& binding) const {
  throwInternalException("write-update from readonly proxy: " + binding.entity()->fullName() +
                         " peerName: " + peerName_);
}

template <class Write>
void Receiver::guarded(Binding& binding, MoxAttr const& attribute, void const* key,
                       std::size_t bytes, Write&& write) {
  try {
    needWritable(binding);
    write();
  } catch (...) {
    if (binding.entityId() && binding.isAnnouncer()) binding.oweAnswer(attribute, key, bytes);
    throw;
  }
}

template <class Write, class IsHeld>
inline void Receiver::apply(Binding& binding, MoxAttr const& attribute, void const* key,
                            std::size_t bytes, Write&& write, IsHeld&& isHeld) {
  if (conflicts_.prevails(binding, attribute, key)) return binding.passedOver(attribute, key);
  binding.overwritten(attribute, key);
  auto const stays = binding.tenure();
  write();
  if (isOwn(binding.entityId()) && stays() && !isHeld()) binding.oweAnswer(attribute, key, bytes);
}

void Receiver::receive(Binding& binding, MsgHeader const& header, In& in) {
  // Nearly every record is that of a setting.
  MoxAttr const* const row = binding.table().find(header.attribute);
  if (row && row->isSent() && !row->isCollection() && !binding.isDirectory() &&
      header.role != Role::member) {
    return receiveSetting(binding, *row, in);
  }
  receiveOther(binding, header, in);
}

// Inlined, this and `receivePiece` would make every record of a setting pay for their frames.
[[gnu::noinline]] void Receiver::receiveOther(Binding& binding, MsgHeader const& header, In& in) {
  switch (header.attribute) {
    case markerId:
      return receiveMarker(binding, in);
    case syncModeId:
      return receiveSyncMode(binding, in);
    case repeatId:
      return receiveRepeat(binding, in);
  }
  auto const [attribute, isRemoval, fromId] = reader_.subject(binding, header.attribute, in);
  // The peer's model may have a collection under that number. It hears that the member is refused,
  // or it would send what that holds, be told that nobody knows it, and announce it anew.
  if (header.role == Role::member && attribute.kind != Kind::owned) {
    throwRangeException(format("an announcement for %s, which has no members", attribute.name));
  }
  if (attribute.kind == Kind::local) return;  // it has no place on a log, though a peer may send it
  if (binding.isDirectory() && !isRemoval) {
    throwRangeException("a directory's entries come with their types");
  }
  if (attribute.kind != Kind::owned || isRemoval) {
    return receiveKey(binding, attribute, isRemoval, in);
  }
  std::size_t const bytes = in.unread();
  TypeTable const& type = binding.members(attribute).memberTable();
  ReceivedArguments const arguments(binding.members(attribute), &in, reader_.targets());
  reader_.skipToId(fromId, in);
  EntityId const id = in.nextEntityId();
  table_.peerGave(id, conflicts_.received());
  receiveMember(binding, attribute, {type, arguments, id, listingOf(header), bytes});
}

inline void Receiver::set(Binding& binding, MoxAttr const& attribute, void const* value) {
  apply(
      binding, attribute, nullptr, 0,
      [&] {
        Conflicts::Applying const applying(conflicts_, binding, attribute, nullptr);
        attribute.set(binding.entity(), nullptr, value);
      },
      [&] { return isAlike(*attribute.type, attribute.field(binding.entity()), value); });
}

void Receiver::receiveSetting(Binding& binding, MoxAttr const& attribute, In& in) {
  if (attribute.type->isText) return receivePiece(binding, attribute, in);
  guarded(binding, attribute, nullptr, 0, [&] {
    AnyValue value(*attribute.type);
    reader_.value(*attribute.type, value.get(), in);
    set(binding, attribute, value.get());
  });
}

[[gnu::noinline]] void Receiver::receivePiece(Binding& binding, MoxAttr const& attribute, In& in) {
  // Taken first, so that a piece drops them whatever it is refused for.
  std::optional<std::string> text = takePieces(binding, attribute);
  guarded(binding, attribute, nullptr, 0, [&] {
    // A record without payload adds nothing to a text that has begun.
    auto const piece = text && !in.unread() ? RecordReader::Piece() : reader_.piece(in);
    if (piece.isFirst) text.emplace();
    if (!text) throwRangeException("a piece of a text without its first");
    if (piece.bytes.size() > maxText - text->size()) throwRangeException("a text that is too long");
    if (!piece.isLast || !piece.isFirst) *text += piece.bytes;
    if (piece.isLast) {
      AnyValue value(*attribute.type);
      *static_cast<String8*>(value.get()) = piece.isFirst ? piece.bytes : *text;
      set(binding, attribute, value.get());
    } else {
      binding.ensureFlowIn().texts[attribute.id] = std::move(*text);
    }
  });
  binding.channelModeIs(Mode::changed);
}

void Receiver::receiveKey(Binding& binding, MoxAttr const& attribute, bool isRemoval, In& in) {
  std::size_t const bytes = in.unread();
  Collection& members = binding.collection(attribute);
  // A key beyond its limit gets no answer: that would carry the same key, and be refused in turn.
  AnyValue key(members.keyOps());
  reader_.key(members, key.get(), in);
  EntityId lostId = 0;
  guarded(binding, attribute, key.get(), bytes, [&] {
    if (isRemoval) {
      if (members_.hasUnseen(binding, attribute, key.get())) {
        return members_.oweUnseen(binding, attribute, key.get());
      }
      apply(
          binding, attribute, key.get(), bytes,
          [&] { remover_.remove(binding, attribute, key.get()); },
          [&] { return !members.find(key.get()); });
    } else if (attribute.kind == Kind::references) {
      EntityId const id = in.nextEntityId();
      if (!receiveReference(binding, attribute, key.get(), bytes, id)) lostId = id;
    } else {
      auto& values = static_cast<AnyValueCollection&>(members);
      AnyValue value(values.memberOps());
      reader_.value(values.memberOps(), value.get(), in);
      apply(
          binding, attribute, key.get(), bytes,
          [&] {
            Conflicts::Applying const applying(conflicts_, binding, attribute, key.get());
            values.set(*binding.entity(), attribute.id, key.get(), value.get());
          },
          [&] {
            MapMember const* const held = values.find(key.get());
            return held && isAlike(values.memberOps(), values.valueOf(*held), value.get());
          });
    }
  });
  MapMember const* const entry = isRemoval || lostId ? nullptr : members.find(key.get());
  if (entry) entry->moxMarkedForDeletionIs(false);
  if (!lostId) return;
  binding.oweAnswer(attribute, key.get(), bytes, lostId);
  throw UnknownIdException("a reference to an unknown entity", lostId);
}

// The target may have ended here while the record was on its way. The peer hears that and announces
// its own anew. If it announces the holder, it sends the reference again by itself, and until then
// there is none here. Otherwise it must be asked, for it no longer knows which references it wrote.
bool Receiver::receiveReference(Binding& binding, MoxAttr const& attribute, void const* key,
                                std::size_t bytes, EntityId id) {
  auto& references = static_cast<AnyReferenceCollection&>(binding.collection(attribute));
  Ptr<Entity> const target(reader_.target(references, id));
  if (!target && id) {
    notes_.unknown(id);
    if (binding.isAnnouncer()) return false;
  }
  if (!id && waitsAsNull(binding, attribute, key)) return true;
  auto const holdsTarget = [&] {
    MapMember const* const held = references.find(key);
    return (held ? references.targetOf(*held) : nullptr) == target.get();
  };
  apply(
      binding, attribute, key, bytes,
      [&] {
        if (!holdsTarget()) remover_.keepTarget(binding, attribute, key);
        Conflicts::Applying const applying(conflicts_, binding, attribute, key);
        references.set(*binding.entity(), attribute.id, key, target);
        binding.channelModeIs(Mode::changed);
      },
      holdsTarget);
  return true;
}

void Receiver::receiveMember(Binding& binding, MoxAttr const& attribute,
                             Announcement const& member) {
  guarded(binding, attribute, member.key(), member.bytes,
          [&] { members_.receive(binding, attribute, member); });
  binding.channelModeIs(Mode::changed);
}

void Receiver::receiveSections(MsgHeader const& header, In& in) {
  RecordReader::Sections sections = reader_.sections(in);
  table_.peerGave(sections.id, conflicts_.received());
  if (!sections.type) {
    throwRangeException(
        format("an announcement of the unknown type %s", sections.typeName.view().substr(0, 100)));
  }
  ReceivedArguments const arguments(*sections.type, &sections.arguments, reader_.targets());
  Announcement const entity{*sections.type, arguments, sections.id, listingOf(header), 0};
  if (header.role != Role::member) return members_.receiveOrphan(entity);
  Ptr<Binding> const replicator(table_.replicator());
  if (!replicator) throwRangeException("an announcement where no replicas are kept");
  Ptr<Entity> const held(replicator->entity());
  receiveMember(*replicator, *Dir::moxTable.find(Dir::entriesId), entity);
}

void Receiver::receiveMarker(Binding& binding, In& in) {
  auto const [attribute, type] = reader_.marker(binding, in);
  if (attribute.isCollection()) {
    needWritable(binding);
    sweeper_.marker(binding, attribute, type);
  } else if (type != AttrTransactionType::begin) {
    takePieces(binding, attribute);
  }
}

void Receiver::receiveSyncMode(Binding& binding, In& in) {
  Binding::SyncMode const mode = Binding::SyncModeInstance(in.nextU32());
  needWritable(binding);
  if (binding.isAnnouncer()) throwRangeException("a sync mode for an entity announced here");
  binding.syncModeIs(mode);
  bool const opens = mode == Binding::SyncMode::synchronizing;
  auto const stays = binding.tenure();
  anySent(binding.table(), [&](MoxAttr const& attribute) {
    if (!attribute.isCollection()) return false;
    sweeper_.marker(binding, attribute,
                    opens ? AttrTransactionType::begin : AttrTransactionType::end);
    return !stays();  // a reactor has taken its id away
  });
  binding.channelModeIs(Mode::syncModeSet);
  if (stays()) wholeness_.received(binding, mode == Binding::SyncMode::synchronized);
}

void Receiver::receiveRepeat(Binding& binding, In& in) {
  MoxAttr const& attribute = reader_.attribute(binding, static_cast<AttributeId>(in.nextU32()));
  EntityId const lostId = in.nextEntityId();
  bool const namesEntities = attribute.kind == Kind::references || attribute.kind == Kind::owned;
  if (!namesEntities || binding.isAnnouncer() ||
      binding.has(Binding::readOnly | Binding::outputMuted)) {
    throwRangeException("a request to repeat what this end cannot have written");
  }
  Collection const& members = binding.collection(attribute);
  AnyValue key(members.keyOps());
  reader_.key(members, key.get(), in);
  binding.confirm(attribute, key.get());
  if (conflicts_.prevails(binding, attribute, key.get())) return;  // it has been written since
  binding.owe(attribute, key.get());
  // The peer tells by itself that the lost one has ended, and may be held up. Until then the same
  // record would be written, and refused, again and again.
  if (Binding const* const lost = table_.binding(lostId)) {
    KeyDebt& debt = *binding.debt(attribute)->keys[key.get()];
    waiters_.wait(debt, *lost->entity());
    debt.isExpected = true;
  }
}

}  // namespace Mox::NboAttrLog
