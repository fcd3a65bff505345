#pragma once

#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/Counters.h"
#include "Mox/log/internal/Bindings.h"

namespace Mox::NboAttrLog {

/// Raised by a record that is about, or names, an entity that is not here.
class UnknownIdException : public RangeException {
 public:
  UnknownIdException(String8 text, EntityId id) : RangeException(std::move(text)), id_(id) {}
  EntityId id() const { return id_; }

 private:
  EntityId id_;
};

/// Reads and checks the payload of a record, and changes no entity. What does not fit raises an
/// error.
class RecordReader {
 public:
  /// What a record says about an attribute.
  struct Subject {
    MoxAttr const& attribute;
    bool isRemoval;
    std::size_t fromId;  // the bytes from the member's id on, if a wrapped record says so; else 0
  };
  struct Marker {
    MoxAttr const& attribute;
    AttrTransactionType type;
  };
  struct Piece {
    bool isFirst;
    bool isLast;
    std::string_view bytes;
  };
  /// An entity that comes with its type.
  struct Sections {
    TypeTable const* type = nullptr;  // the most derived one that this end knows too
    String8 typeName;                 // of the peer's own, known here or not
    In arguments;
    EntityId id = 0;
  };

  RecordReader(Bindings const& table, Counters& counters) : table_(table), counters_(counters) {}

  /// Leaves `in` at the payload, also of a wrapped record.
  static Subject subject(Binding const& binding, AttributeId id, In& in);
  /// Moves `in` from the end of a member's arguments to its id.
  static void skipToId(std::size_t fromId, In& in);
  /// An attribute that logs carry, or a local one.
  static MoxAttr const& attribute(Binding const& binding, AttributeId id);
  static Marker marker(Binding const& binding, In& in);
  /// A record without a payload is the whole of an empty text.
  static Piece piece(In& in);
  static Sections sections(In& in);

  /// A value or key within its type's limit. A number without a name is counted.
  void value(ValueOps const& type, void* value, In& in) const;
  /// The same for the key of a collection.
  void key(Collection const& members, void* key, In& in) const {
    value(members.keyOps(), key, in);
    needKey(members, key);
  }
  /// The entity that a reference names; null for none and for an unknown id.
  Entity* target(Collection const& references, EntityId id) const;
  Entity* target(TypeTable const& type, EntityId id) const;
  /// The same for the references among constructor arguments.
  ReceivedArguments::Targets targets() const;

 private:
  static Subject unwrap(Binding const& binding, In& in);

  Bindings const& table_;
  Counters& counters_;
};

}  // namespace Mox::NboAttrLog
