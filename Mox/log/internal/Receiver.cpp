#include "Mox/log/internal/Receiver.h"

#include "Mox/base/Trace.h"
#include "Mox/entity/Dir.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

namespace {

/// The attribute that a removal, which has its negative number, is about.
AttributeId attributeOf(AttributeId id) {
  return id < 0 ? static_cast<AttributeId>(0u - static_cast<std::uint32_t>(id)) : id;
}

inline MoxAttr const& knownAttribute(TypeTable const& table, AttributeId id) {
  MoxAttr const* const attribute = table.find(id);
  bool const isKnown = attribute && (attribute->isSent() || attribute->kind == Kind::local);
  if (!isKnown) throwRangeException(format("%s has no attribute %d on a log", table.name, id));
  return *attribute;
}

// The wrapper names the attribute in a list of ids, for peers that know different ones.
AttributeId unwrap(TypeTable const& table, In& in, EntityId& member) {
  In const start = in;
  std::size_t const listEnd = in.nextU16();
  std::size_t const memberAt = in.nextU16();
  AttributeId found = 0;
  for (std::size_t at = 4; at + 4 <= listEnd; at += 4) {
    auto const id = static_cast<AttributeId>(in.nextU32());
    MoxAttr const* const attribute = found ? nullptr : table.find(attributeOf(id));
    if (attribute && attribute->kind == Kind::owned) found = id;
  }
  if (!found) throwRangeException("a wrapped record names no collection");
  in = start;
  in.nextBytes(listEnd);
  if (found > 0) in.nextU32();
  if (memberAt) {
    In idAt = start;
    idAt.nextBytes(memberAt);
    member = idAt.nextU64();
  }
  return found;
}

}  // namespace

void Receiver::receive(std::span<unsigned char const> record) {
  conflicts_.receivedInc();
  ++counters_.received;
  In in(record);
  MsgHeader header{};
  header.entity = fromPeer(in.nextU64());
  header.attribute = static_cast<AttributeId>(in.nextU32());
  header.typedValue = in.nextU8();
  header.valueLength = in.nextU32();
  header.role = Role{in.nextU32()};
  header.ending = in.nextbool() ? Ending::refused : Ending::ended;
  try {
    dispatch(header, in);
  } catch (std::exception const& error) {
    ++counters_.refused;
    trace(format("refused attribute %d: %s", header.attribute, error.what()));
  } catch (...) {
    ++counters_.refused;
  }
}

inline void Receiver::dispatch(MsgHeader const& header, In& in) {
  if (header.attribute == receivedId) return conflicts_.peerReceivedIs(in.nextU32());
  if (header.attribute == orphanId) return receiveAnnouncement(header.role, in);
  Ptr<Binding> const binding(header.entity == directoryId ? table_.replicator()
                                                          : table_.binding(header.entity));
  if (header.attribute == Entity::zeroReferences) {
    return header.ending == Ending::refused ? members_.receiveRefused(header.entity)
                                            : members_.receiveGone(header.entity);
  }
  if (binding) return receiveAttribute(*binding, header.attribute, in);
  // The entity ended here while the peer gave it a member. Unless it is told, the peer goes on
  // naming that member by an id which means nothing here.
  if (header.role == Role::member && in.unread() >= sizeof(EntityId)) {
    in.nextBytes(in.unread() - sizeof(EntityId));
    table_.refuse(fromPeer(in.nextU64()));
  }
  throwRangeException("a record for an unknown entity");
}

void Receiver::receiveAnnouncement(Role role, In& in) {
  TypeTable const* type = nullptr;
  In arguments;
  EntityId id = 0;
  while (in.unread()) {
    auto const section = static_cast<Section>(in.nextU8());
    std::uint32_t const length = in.nextU32();
    In part({in.nextBytes(length), length});
    switch (section) {
      case Section::types:
        // The most derived type that this end knows too.
        while (!type && part.unread()) {
          MoxType const* const known = MoxType::typeNode(part.nextString());
          if (known && known->table().make) type = &known->table();
        }
        break;
      case Section::arguments:
        arguments = part;
        break;
      case Section::entityId:
        id = fromPeer(part.nextU64());
        break;
      default:
        break;
    }
  }
  if (!type) throwRangeException("an announcement of an unknown type");
  ReceivedArguments const received(*type, &arguments);
  if (role != Role::member) return members_.receiveOrphan({*type, received, id});
  Ptr<Binding> const replicator(table_.replicator());
  if (!replicator) throwRangeException("an announcement where no replicas are kept");
  members_.receiveMember(*replicator, *Dir::moxTable.find(Dir::entityId), {*type, received, id});
}

void Receiver::receiveAttribute(Binding& binding, AttributeId id, In& in) {
  Ptr<Entity> const held(binding.entity());
  if (!held) throwRangeException("the record's entity is gone");
  if (id == transactionId) {
    auto const attribute = static_cast<AttributeId>(in.nextU32());
    AttrTransactionType const type{in.nextU8()};
    if (type > AttrTransactionType::end) throwRangeException("unknown transaction marker");
    return sweeper_.receiveMarker(binding, knownAttribute(binding.table(), attribute), type);
  }
  if (id == syncModeId) return sweeper_.receiveSyncMode(binding, in.nextU32());

  EntityId member = 0;
  if (id == wrappedId || id == -wrappedId) id = unwrap(binding.table(), in, member);
  MoxAttr const& attribute = knownAttribute(binding.table(), attributeOf(id));
  if (attribute.kind == Kind::local) return;  // it has no place on a log, though a peer may send it
  if (binding.isDirectory() && (!attribute.isCollection() || id > 0)) {
    throwRangeException("a directory's entries come with their types");
  }
  if (!attribute.isCollection()) {
    receiveScalar(binding, attribute, in);
  } else if (attribute.kind == Kind::owned && id > 0) {
    auto& members = static_cast<EntityCollection&>(binding.collection(attribute));
    ReceivedArguments const arguments(members.memberTable(), &in);
    if (!member) member = in.nextU64();
    members_.receiveMember(binding, attribute,
                           {members.memberTable(), arguments, fromPeer(member)});
  } else {
    receiveKey(binding, attribute, id < 0, in);
  }
}

void Receiver::receiveScalar(Binding& binding, MoxAttr const& attribute, In& in) {
  AnyValue value(*attribute.type);
  conflicts_.apply(binding, attribute, nullptr, [&] {
    attribute.type->read(value.get(), &in);
    check(*attribute.type, value.get());
    attribute.set(binding.entity(), nullptr, value.get());
  });
}

void Receiver::receiveKey(Binding& binding, MoxAttr const& attribute, bool removed, In& in) {
  Collection& members = binding.collection(attribute);
  AnyValue key(members.keyOps());
  members.keyOps().read(key.get(), &in);
  if (members.keyOps().check) members.keyOps().check(key.get());
  conflicts_.apply(binding, attribute, key.get(), [&] {
    if (removed) return members_.receiveRemoval(binding, attribute, key.get());
    if (attribute.kind == Kind::values) {
      auto& values = static_cast<AnyValueCollection&>(members);
      AnyValue value(values.memberOps());
      values.memberOps().read(value.get(), &in);
      check(values.memberOps(), value.get());
      values.set(*binding.entity(), attribute.id, key.get(), value.get());
    } else {
      auto& references = static_cast<AnyReferenceCollection&>(members);
      references.set(*binding.entity(), attribute.id, key.get(),
                     target(binding, references.memberTable(), in.nextU64()));
    }
    if (MapMember const* const member = members.find(key.get())) {
      member->moxMarkedForDeletionIs(false);
    }
  });
}

Entity* Receiver::target(Binding const& holder, TypeTable const& type, EntityId id) const {
  Binding const* const binding = table_.binding(fromPeer(id));
  Entity* const entity = binding ? binding->entity() : nullptr;
  if (entity && !entity->fwkType()->table().isA(type)) {
    throw AttrLogEntityException("Entity is the wrong type");
  }
  // The target may have ended here while the peer set the reference. The announcing end refuses
  // that, and so sends back what it holds. The other end leaves the key empty until it hears more.
  if (!entity && id && holder.isAnnouncer())
    throwRangeException("a reference to an unknown entity");
  return entity;
}

void Receiver::check(ValueOps const& type, void const* value) {
  if (type.check) type.check(value);
  TypeTable const& table = type.table();
  if (table.kind == TypeTable::Kind::enumeration &&
      !table.find(*static_cast<std::int32_t const*>(value))) {
    ++counters_.unknownEnums;
  }
}

}  // namespace Mox::NboAttrLog
