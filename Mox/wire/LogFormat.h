#pragma once

// The attribute log as bytes. docs/attribute-log.md gives the layout of each record.

#include "Mox/base/PtrInterface.h"

namespace Mox::NboAttrLog {

/// The number of an entity on one log; 0 is none.
using EntityId = std::uint64_t;

/// Directories have this id at both ends.
constexpr EntityId directoryId = 1;
/// An id that an end has given is a serial number from 1 on, and two bits below it.
constexpr EntityId assignedBit = 1;
constexpr EntityId ownBit = 2;  // the end that holds or writes the id gave it
constexpr EntityId firstGivenId = 4;

/// Whether no end gives that id: it stands for none, or for the directory.
constexpr bool isReserved(EntityId id) { return id < firstGivenId; }
constexpr bool isOwn(EntityId id) { return (id & ownBit) != 0; }
constexpr EntityId ownId(std::uint64_t serial) {
  return serial * firstGivenId | ownBit | assignedBit;
}
/// An id as the peer wrote it, seen from this end.
constexpr EntityId fromPeer(EntityId id) { return isReserved(id) ? id : id ^ ownBit; }

/// Whether a record announces a member of an owned collection or an entry of a directory.
enum class Role : std::uint32_t { plain = 0, member = 151 };

/// What the receiver of a member's announcement has heard of its id before.
enum class Listing : std::uint8_t {
  first = 0,  // nothing
  moved = 1,  // the id, but not under this owner
  again = 2,  // the same announcement
};

/// Why the sender of an entity's end has no entity under that id.
enum class Ending : std::uint8_t {
  ended = 0,
  refused = 1,  // it did not take the announcement, and would not take it again
};

struct MsgHeader {
  static constexpr std::uint32_t size = 22;

  EntityId entity;
  AttributeId attribute;
  std::uint8_t typedValue = 1;  // 0 for bool and unsigned numbers, whose length the header tells
  std::uint32_t valueLength = 0;
  Role role = Role::plain;
  std::uint8_t detail = 0;  // the Listing of an announcement, the Ending of an end
};

/// The attribute that a record is about: a removal has its negative number.
constexpr AttributeId attributeOf(AttributeId id) {
  return id < 0 ? static_cast<AttributeId>(0u - static_cast<std::uint32_t>(id)) : id;
}

constexpr std::uint32_t magic = 0x4d4f584c;
constexpr std::uint32_t formatVersion = 2;
/// The longest record that either end writes or reads.
constexpr std::uint32_t maxRecord = 1 << 20;

/// A setting that is a text travels in pieces, each with a byte that tells its place.
constexpr std::uint8_t firstPiece = 1;
constexpr std::uint8_t lastPiece = 2;
/// So that its record, with both lengths and that byte, has at most 32768 bytes.
constexpr std::uint32_t maxPiece = 32768 - MsgHeader::size - 9;
constexpr std::uint32_t maxText = 16 << 20;

constexpr AttributeId syncModeId = 135;
constexpr AttributeId orphanId = 136;
constexpr AttributeId transactionId = 137;
/// How many records the sender has read, so that its peer can tell whose change came first.
constexpr AttributeId receivedId = 138;
/// The sender keeps the entity until the receiver's copy ends, so the receiver must not wait for
/// it.
constexpr AttributeId keptId = 139;
/// The sender has lost the entity that a record named, and asks for that record again.
constexpr AttributeId repeatId = 140;
/// Wraps a member's record for peers that know its collection by other numbers. In front of it
/// stand the place where it begins and that of the entity id, U16 each, and the numbers.
constexpr AttributeId wrappedId = 144;

enum class AttrTransactionType : std::uint8_t { begin = 0, abort = 1, end = 2 };
enum class Section : std::uint8_t { types = 1, arguments = 3, entityId = 4 };

}  // namespace Mox::NboAttrLog
