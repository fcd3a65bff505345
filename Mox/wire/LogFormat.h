#pragma once

// The attribute log as bytes. docs/attribute-log.md gives the layout of each record.

#include <bit>
#include <concepts>

#include "Mox/base/PtrInterface.h"

namespace Mox::NboAttrLog {

/// The number with its bytes reversed where the machine's order is not the network's.
template <std::unsigned_integral T>
constexpr T networkOrder(T value) {
  if constexpr (std::endian::native == std::endian::big || sizeof(T) == 1) return value;
  if constexpr (sizeof(T) == 2) return __builtin_bswap16(value);
  if constexpr (sizeof(T) == 4) return __builtin_bswap32(value);
  if constexpr (sizeof(T) == 8) return __builtin_bswap64(value);
}

/// The number of an entity on one log; 0 is none.
using EntityId = std::uint64_t;

/// Directories have this id at both ends.
constexpr EntityId directoryId = 1;
/// An id that an end has given is a serial number from 1 on, shifted left to make room for two
/// bits.
constexpr EntityId assignedBit = 1;  // always set
constexpr EntityId ownBit = 2;       // set at the end that gave the id, and in what that end writes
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

/// In the record that ends an id: why its sender has no entity under it.
enum class Ending : std::uint8_t {
  ended = 0,
  refused = 1,  // it did not take the announcement, and would not take it again
};

struct MsgHeader {
  static constexpr std::uint32_t size = 22;

  EntityId entity;
  AttributeId attribute;
  std::uint8_t typedValue = 1;    // 0: the payload is only bool and unsigned numbers
  std::uint32_t valueLength = 0;  // of such a payload, else 0
  Role role = Role::plain;
  std::uint8_t detail = 0;  // the Listing of an announcement, the Ending of an end
};

/// The attribute that a record is about: a removal has its negative number.
constexpr AttributeId attributeOf(AttributeId id) {
  return id < 0 ? static_cast<AttributeId>(0u - static_cast<std::uint32_t>(id)) : id;
}

constexpr std::uint32_t magic = 0x4d4f584c;
constexpr std::uint32_t formatVersion = 2;
/// Of the length in front of each record, section and text.
constexpr std::uint32_t lengthSize = 4;
/// The longest record that either end writes or reads.
constexpr std::uint32_t maxRecord = 1 << 20;

/// A setting that is a text travels in pieces, each with a byte that tells its place.
constexpr std::uint8_t firstPiece = 1;
constexpr std::uint8_t lastPiece = 2;
/// A piece's record has at most 32768 bytes: its length, the header, that byte, the piece's length
/// and the piece.
constexpr std::uint32_t maxPiece = 32768 - (lengthSize + MsgHeader::size + 1 + lengthSize);
constexpr std::uint32_t maxText = 16 << 20;

/// The sender has no entity under the id any more.
constexpr AttributeId endId = 5;
constexpr AttributeId syncModeId = 135;
/// Announces an entity with its type. A member is announced under the number of its collection.
constexpr AttributeId announcementId = 136;
constexpr AttributeId markerId = 137;
/// How many records the sender has read, so that its peer can tell whose change came first.
constexpr AttributeId receiptId = 138;
/// The sender keeps its entity until the receiver's copy has ended. So the receiver must not keep
/// its copy until the sender's has ended: both would wait for ever.
constexpr AttributeId keptId = 139;
/// The sender has lost the entity that a record named, and asks for that record again.
constexpr AttributeId repeatId = 140;
/// Wraps a member's record for peers that know its collection by other numbers. In front of it
/// stand two U16 offsets, where it begins and where the member's id stands, and then those numbers.
constexpr AttributeId wrappedId = 144;

/// What a marker does.
enum class AttrTransactionType : std::uint8_t { begin = 0, abort = 1, end = 2 };
enum class Section : std::uint8_t { types = 1, arguments = 3, entityId = 4 };

}  // namespace Mox::NboAttrLog
