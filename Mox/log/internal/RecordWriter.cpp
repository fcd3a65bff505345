/*
 * Encodes state and control messages as records on one output, in the layouts that RecordReader
 * and Receiver take apart. Writes of state go through `writeState`, which also notes them with
 * `conflicts_` where the peer announces the entity. Markers, sync modes and whatever passes
 * through `writeRecord` call `writeReceived` first. Typed announcements, notes and the receipt
 * itself open their records directly and do neither.
 */
#include "Mox/log/internal/RecordWriter.h"

#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

namespace {

/// The header for a payload of `size` bytes of bool and plain numbers; 0 for any other payload.
MsgHeader headerOf(Binding const& binding, AttributeId id, std::uint32_t size = 0) {
  // A size of 0 marks the payload as typed instead of giving its length: a plain key of 4 bytes
  // with a value of 8 gives the length 12, a text gives `typedValue`.
  return {.entity = binding.entityId(), .attribute = id, .typedValue = !size, .valueLength = size};
}

/// The size of an entry's key, with its value or without, if both are plain; else 0.
std::uint32_t plainSize(MoxAttr const& attribute, Collection const& members, bool withValue) {
  // This test comes first because the cast below holds for collections of values alone. Key and
  // value must both be plain even where only the key is written: 4 and 8 bytes give 12 with the
  // value and 4 without, but a key of 4 with a text as its value gives 0 both times.
  if (attribute.kind != Kind::values) return 0;
  std::uint32_t const key = members.keyOps().wireSize;
  std::uint32_t const value = static_cast<AnyValueCollection const&>(members).memberOps().wireSize;
  return key && value ? key + (withValue ? value : 0) : 0;
}

}  // namespace

template <class Write>
void RecordWriter::writeRecord(MsgHeader const& header, Write&& write) {
  // Called before the record is opened, so that whatever it writes stands ahead of this record and
  // not inside it.
  writeReceived();
  Out::Record record(*out_, header);
  write();
  record.end();
}

template <class Write>
void RecordWriter::writeState(Binding const& binding, MoxAttr const& attribute, void const* key,
                              MsgHeader const& header, Write&& write) {
  writeRecord(header, write);
  // The count is read after the record has ended, so that it stands for this write. Receiver asks
  // Conflicts whether such a write prevails before it applies one of the peer's to the same key.
  if (!binding.isAnnouncer()) conflicts_.wrote(binding, attribute, key, out_->records());
}

void RecordWriter::writeSetting(Binding const& binding, MoxAttr const& attribute) {
  ValueOps const& type = *attribute.type;
  writeState(binding, attribute, nullptr, headerOf(binding, attribute.id, type.wireSize),
             [&] { type.write(out_, attribute.field(binding.entity())); });
}

std::size_t RecordWriter::writePiece(Binding const& binding, MoxAttr const& attribute,
                                     String8 const& text, std::size_t from) {
  // The caller passes the returned position as the next `from` until it equals the length. A text
  // one byte longer than `maxPiece` takes two calls, the second with a single byte. An empty text
  // is one piece, both first and last. A `from` beyond the end throws.
  std::string_view const piece = text.view().substr(from, maxPiece);
  std::size_t const next = from + piece.size();
  bool const isLast = next == text.length();
  auto const write = [&] {
    out_->put<std::uint8_t>((from == 0 ? firstPiece : 0) | (isLast ? lastPiece : 0));
    out_->put(static_cast<std::uint32_t>(piece.size()));
    out_->putBytes(piece.data(), piece.size());
  };
  MsgHeader const header = headerOf(binding, attribute.id);
  // Only the last piece is a write that the peer is going to apply: the text may yet be given up.
  isLast ? writeState(binding, attribute, nullptr, header, write) : writeRecord(header, write);
  return next;
}

void RecordWriter::writeValue(Binding const& binding, MoxAttr const& attribute,
                              MapMember const& entry) {
  auto const& values = static_cast<AnyValueCollection const&>(binding.collection(attribute));
  void const* const key = values.keyOf(entry);
  // The length covers key and value together, and is left out unless both are plain.
  MsgHeader const header = headerOf(binding, attribute.id, plainSize(attribute, values, true));
  writeState(binding, attribute, key, header, [&] {
    values.keyOps().write(out_, key);
    values.memberOps().write(out_, values.valueOf(entry));
  });
}

void RecordWriter::writeReference(Binding const& binding, MoxAttr const& attribute, void const* key,
                                  EntityId target) {
  // A target of 0 says that the reference is empty.
  writeState(binding, attribute, key, headerOf(binding, attribute.id), [&] {
    binding.collection(attribute).keyOps().write(out_, key);
    out_->put(target);
  });
}

void RecordWriter::writeMember(Binding const& owner, MoxAttr const& attribute, void const* key,
                               Entity& member, EntityId id, Listing listing) {
  // The peer refuses entries of a directory that come without their types. This way out skips
  // `writeState`, so `conflicts_` hears nothing of it.
  if (owner.isDirectory()) return writeTyped(member, id, Role::member, listing);
  MsgHeader header = headerOf(owner, attribute.id);
  header.role = Role::member;
  header.detail = static_cast<std::uint8_t>(listing);
  // The header carries the owner's id, so the member's own follows its arguments.
  writeState(owner, attribute, key, header, [&] {
    writeArguments(member, &owner.members(attribute));
    out_->put(id);
  });
}

void RecordWriter::writeRemoval(Binding const& binding, MoxAttr const& attribute, void const* key) {
  // The peer would refuse a negative id for a single reference, so the removal is written as a
  // reference to 0.
  if (attribute.isSingle && attribute.kind == Kind::references) {
    return writeState(binding, attribute, key, headerOf(binding, attribute.id),
                      [&] { out_->put(EntityId()); });
  }
  Collection const& members = binding.collection(attribute);
  // The sign alone tells a removal from a write: attribute 7 is removed as -7.
  MsgHeader header = headerOf(binding, -attribute.id, plainSize(attribute, members, false));
  if (attribute.isSingle) header.typedValue = 0;  // it has no key, so the length 0 is the true one
  writeState(binding, attribute, key, header, [&] { members.keyOps().write(out_, key); });
}

void RecordWriter::writeArguments(Entity& entity, EntityCollection const* members) {
  // References among the arguments go out as ids, so each target must have its binding in the
  // table by now.
  writeConstructorArguments(out_, entity, members,
                            [&](Entity const& target) { return table_.named(target)->entityId(); });
}

void RecordWriter::writeTyped(Entity& entity, EntityId id, Role role, Listing listing) {
  Out::Record record(*out_, {.entity = directoryId,
                             .attribute = announcementId,
                             .role = role,
                             .detail = static_cast<std::uint8_t>(listing)});
  record.sectionIs(Section::types);
  // Most derived first, since the reader takes the first name it can make. With C, B and A, where
  // A has no `make`, the names C and B are written. The chain has to reach such a type, as `base`
  // is followed without a test for null.
  for (TypeTable const* type = &entity.fwkType()->table(); type->make; type = type->base) {
    out_ << String8(type->name);
  }
  record.sectionIs(Section::arguments);
  writeArguments(entity, nullptr);
  record.sectionIs(Section::entityId);
  out_->put(id);
  record.end();
}

void RecordWriter::writeMarker(Binding const& binding, MoxAttr const& attribute,
                               AttrTransactionType type) {
  writeReceived();
  Out::Record record(*out_, headerOf(binding, markerId));
  // RecordReader::marker reads the attribute and the type, and leaves the closing four bytes
  // unread.
  out_ << attribute.id << static_cast<std::uint8_t>(type) << std::uint32_t();
  record.end();
}

void RecordWriter::writeSyncMode(Binding const& binding, Binding::SyncMode mode) {
  writeReceived();
  Out::Record record(*out_, headerOf(binding, syncModeId, sizeof(std::uint32_t)));
  out_->put(static_cast<std::uint32_t>(mode));
  record.end();
}

void RecordWriter::writeRepeat(Binding const& binding, MoxAttr const& attribute, void const* key,
                               EntityId lostId) {
  // The peer accepts this only for an entity that it does not announce, and reads the attribute,
  // the lost id and the key in this order.
  writeState(binding, attribute, key, headerOf(binding, repeatId), [&] {
    out_ << attribute.id << lostId;
    binding.collection(attribute).keyOps().write(out_, key);
  });
}

void RecordWriter::writeNote(EntityId id, AttributeId what, Ending ending) {
  Out::Record(*out_, {.entity = id, .attribute = what, .detail = static_cast<std::uint8_t>(ending)})
      .end();
}

void RecordWriter::writeReceivedNow() {
  // The same number is remembered and sent, so `receivedTold_` stays what the peer was last told.
  receivedTold_ = conflicts_.received();
  Out::Record record(*out_, {0, receiptId});
  out_->put(receivedTold_);
  record.end();
}

}  // namespace Mox::NboAttrLog
