/*
 * Takes a record's payload apart and checks it: the attribute it is about, markers, pieces of
 * text, typed announcements and single values. Each step consumes the front of `in`, so the calls
 * have to follow the layout of the payload: `subject` first, then the key or arguments, then
 * `skipToId` with the distance that `subject` returned. What does not fit is thrown as an
 * exception. Counting unknown enumeration numbers is the one change of shared state.
 */
#include "Mox/log/internal/RecordReader.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

RecordReader::Subject RecordReader::subject(Binding const& binding, AttributeId id, In& in) {
  if (id == wrappedId || id == -wrappedId) return unwrap(binding, in);
  MoxAttr const& found = attribute(binding, attributeOf(id));
  // A single reference is cleared by writing the id 0, so among single collections only an owned
  // one takes a negative id.
  bool const hasRemovals = found.isCollection() && (!found.isSingle || found.kind == Kind::owned);
  if (id < 0 && !hasRemovals) throwRangeException(format("%s cannot be removed", found.name));
  return {found, id < 0, 0};
}

MoxAttr const& RecordReader::attribute(Binding const& binding, AttributeId id) {
  MoxAttr const* const found = binding.table().find(id);
  if (!found || !(found->isSent() || found->kind == Kind::local)) {
    throwRangeException(format("%s has no attribute %d on a log", binding.table().name, id));
  }
  return *found;
}

// The wrapper names the attribute in a list of numbers, for peers that know different ones.
RecordReader::Subject RecordReader::unwrap(Binding const& binding, In& in) {
  // Both offsets in the wrapper count from here, so this copy serves to go back to and to measure
  // from.
  In const start = in;
  std::size_t const listEnd = in.nextU16();
  std::size_t const memberAt = in.nextU16();
  AttributeId found = 0;
  // The numbers begin after the two offsets: a list end of 12 holds two, at 4 and at 8. The first
  // that names an owned collection here wins, and its sign tells whether this is a removal.
  for (std::size_t at = 4; at + 4 <= listEnd; at += 4) {
    auto const id = static_cast<AttributeId>(in.nextU32());
    MoxAttr const* const row = found ? nullptr : binding.table().find(attributeOf(id));
    if (row && row->kind == Kind::owned) found = id;
  }
  if (!found) throwRangeException("a wrapped record names no collection");
  in = start;
  in.nextBytes(listEnd);
  // A removal has no id, whatever its second offset says.
  if (found < 0) return {attribute(binding, attributeOf(found)), true, 0};
  in.nextU32();
  if (memberAt >= start.unread()) throwRangeException("a wrapped record with its id beyond it");
  // The offset becomes a distance from the end, which still holds once the key has been read: 40
  // bytes with the id at 30 give 10.
  return {attribute(binding, found), false, memberAt ? start.unread() - memberAt : 0};
}

void RecordReader::skipToId(std::size_t fromId, In& in) {
  if (fromId > in.unread()) throwRangeException("a wrapped record with its id before its key ends");
  // With 16 bytes unread and 10 from the id on, 6 are skipped.
  if (fromId) in.nextBytes(in.unread() - fromId);
}

RecordReader::Marker RecordReader::marker(Binding const& binding, In& in) {
  MoxAttr const& of = attribute(binding, static_cast<AttributeId>(in.nextU32()));
  auto const type = static_cast<AttrTransactionType>(in.nextU8());
  if (type > AttrTransactionType::end) throwRangeException("unknown transaction marker");
  // A collection takes markers unless it is single and not owned, a setting only if it is a text.
  if (of.isCollection() ? of.isSingle && of.kind != Kind::owned : !of.type->isText) {
    throwRangeException("a transaction marker without a collection or a text");
  }
  return {of, type};
}

RecordReader::Piece RecordReader::piece(In& in) {
  if (!in.unread()) return {true, true, {}};
  std::uint8_t const place = in.nextU8();
  std::uint32_t const length = in.nextU32();
  if (place > (firstPiece | lastPiece) || length != in.unread()) {
    throwRangeException("a piece of a text that does not fit its record");
  }
  // The bytes are a view into the record and have to be copied to outlast it.
  return {(place & firstPiece) != 0,
          (place & lastPiece) != 0,
          {reinterpret_cast<char const*>(in.nextBytes(length)), length}};
}

RecordReader::Sections RecordReader::sections(In& in) {
  Sections found;
  while (in.unread()) {
    auto const section = static_cast<Section>(in.nextU8());
    std::uint32_t const length = in.nextU32();
    // Cut off by its length before its kind is looked at, so that an unknown section is simply
    // passed over.
    In part({in.nextBytes(length), length});
    switch (section) {
      case Section::types:
        // The names run from the derived type to its bases, and the first that can be made here is
        // taken: of B and A with only A known, `type` is A while `typeName` stays B.
        while (!found.type && part.unread()) {
          String8 const name = part.nextString();
          if (found.typeName.empty()) found.typeName = name;
          MoxType const* const known = MoxType::typeNode(name);
          if (known && known->table().make) found.type = &known->table();
        }
        break;
      case Section::arguments:
        found.arguments = part;
        break;
      case Section::entityId:
        found.id = part.nextEntityId();
        break;
    }
  }
  return found;
}

void RecordReader::value(ValueOps const& type, void* value, In& in) const {
  type.read(value, &in);
  if (type.wireSize) return;  // a plain number has neither a limit nor names
  if (type.check) type.check(value);
  TypeTable const& table = type.table();
  if (table.kind == TypeTable::Kind::enumeration &&
      !table.find(*static_cast<std::int32_t const*>(value))) {
    ++counters_.unknownEnums;
  }
}

Entity* RecordReader::target(Collection const& references, EntityId id) const {
  return target(static_cast<AnyReferenceCollection const&>(references).memberTable(), id);
}

ReceivedArguments::Targets RecordReader::targets() const {
  // The function holds `this`, so it must not outlive the reader.
  return [this](EntityId id, TypeTable const& type) { return target(type, id); };
}

Entity* RecordReader::target(TypeTable const& type, EntityId id) const {
  Binding const* const binding = table_.binding(id);
  if (!binding) return nullptr;
  // An unknown id gives null and is left to the caller, but a known entity of another type is an
  // error.
  if (!binding->table().isA(type)) {
    throw AttrLogEntityException("Entity is the wrong type");
  }
  return binding->entity();
}

}  // namespace Mox::NboAttrLog
