#pragma once

// The attribute log as bytes. All numbers are in network order.
//
//   connection   magic U32, version U32, then records
//   record       length of what follows U32, header, payload
//   header       entity id U64, attribute id I32, typed-value flag U8, value length U32, role U32,
//                ending U8
//
// An entity id tells which end gave it, as the sender of the record sees it. Payloads:
//
//   attribute                 its value
//   value collection          key, value            removal, under the negative id: key
//   reference collection      key, entity id U64    removal: key
//   owned collection          name, the member's other constructor arguments, its entity id;
//                             Role::member          removal: name
//   transaction marker        attribute I32, type U8, number U32
//   announcement              sections of an entity that no owned collection announces: its type
//                             names, most derived first; its constructor arguments; its entity id.
//                             Role::member: an entry of the sender's directory
//   end of an entity          nothing, under attribute 5; the header tells the Ending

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

/// Why the sender of an entity's end has no entity under that id.
enum class Ending : std::uint8_t {
  ended = 0,
  refused = 1,  // it never had one: it did not take the announcement, say for lack of the owner
};

struct MsgHeader {
  static constexpr std::uint32_t size = 22;

  EntityId entity;
  AttributeId attribute;
  std::uint8_t typedValue = 1;  // 0 for bool and unsigned numbers, whose length the header tells
  std::uint32_t valueLength = 0;
  Role role = Role::plain;
  Ending ending = Ending::ended;
};

constexpr std::uint32_t magic = 0x4d4f584c;
constexpr std::uint32_t formatVersion = 1;
/// The longest record that either end writes or reads.
constexpr std::uint32_t maxRecord = 1 << 20;

constexpr AttributeId syncModeId = 135;
constexpr AttributeId orphanId = 136;
constexpr AttributeId transactionId = 137;
/// How many records the sender has read, so that its peer can tell whose change came first.
constexpr AttributeId receivedId = 138;
/// Wraps a member's record for peers that know its collection by other numbers. In front of it
/// stand the place where it begins and that of the entity id, U16 each, and the numbers.
constexpr AttributeId wrappedId = 144;

enum class AttrTransactionType : std::uint8_t { begin = 0, abort = 1, end = 2 };
enum class Section : std::uint8_t { types = 1, arguments = 3, entityId = 4 };

}  // namespace Mox::NboAttrLog
