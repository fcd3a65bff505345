#include "Mox/log/internal/RecordWriter.h"

#include "Mox/entity/internal/ReceivedArguments.h"

namespace Mox::NboAttrLog {

using Kind = MoxAttr::Kind;

inline void RecordWriter::beforeChange(Binding const& binding) {
  if (binding.isAnnouncer() || conflicts_.isReceivedTold()) return;
  Out::Record record(*out_, {0, receivedId});
  out_->put(conflicts_.received());
  record.end();
  conflicts_.receivedTold();
}

inline void RecordWriter::end(Out::Record& record, Binding& binding) {
  record.end();
  binding.lastSentIs(out_->records());
}

void RecordWriter::writeScalar(Binding& binding, MoxAttr const& attribute) {
  beforeChange(binding);
  ValueOps const& type = *attribute.type;
  MsgHeader header{binding.entityId(), attribute.id};
  header.typedValue = type.wireSize == 0;
  header.valueLength = type.wireSize;
  Out::Record record(*out_, header);
  type.write(out_, attribute.field(binding.entity()));
  end(record, binding);
}

bool RecordWriter::writeKey(Binding& binding, MoxAttr const& attribute, void const* key,
                            bool inWalk) {
  Collection& members = binding.collection(attribute);
  MapMember* const member = members.find(key);
  if (!member) {
    writeRemoval(binding, attribute, key);
    return true;
  }
  if (attribute.kind == Kind::owned) {
    writeMember(binding, attribute, *static_cast<EntityCollection&>(members).entityOf(*member),
                inWalk);
    return true;
  }
  EntityId target = 0;
  if (attribute.kind == Kind::references) {
    target = idFor(*static_cast<AnyReferenceCollection&>(members).targetOf(*member), binding);
    if (!target) return false;
  }
  beforeChange(binding);
  Out::Record record(*out_, {binding.entityId(), attribute.id});
  members.keyOps().write(out_, key);
  if (attribute.kind == Kind::values) {
    auto const& values = static_cast<AnyValueCollection const&>(members);
    values.memberOps().write(out_, values.valueOf(*member));
  } else {
    out_->put(target);
  }
  end(record, binding);
  return true;
}

void RecordWriter::writeRemoval(Binding& binding, MoxAttr const& attribute, void const* key) {
  beforeChange(binding);
  Out::Record record(*out_, {binding.entityId(), -attribute.id});
  binding.collection(attribute).keyOps().write(out_, key);
  end(record, binding);
}

void RecordWriter::writeMarker(Binding& binding, MoxAttr const& attribute,
                               AttrTransactionType type) {
  Out::Record record(*out_, {binding.entityId(), transactionId});
  out_->put(static_cast<std::uint32_t>(attribute.id));
  out_->put(static_cast<std::uint8_t>(type));
  out_->put<std::uint32_t>(0);
  end(record, binding);
}

void RecordWriter::writeGone(AdapterTable::Gone const& gone) {
  MsgHeader header{gone.entity, Entity::zeroReferences};
  header.ending = gone.ending;
  Out::Record record(*out_, header);
  record.end();
}

void RecordWriter::writeMember(Binding& owner, MoxAttr const& attribute, Entity& member,
                               bool inWalk) {
  Binding* const known = table_.binding(member);
  Binding& binding = known ? *known : table_.bindingIs(member, table_.newId(), owner.memberFlags());
  binding.flagIs(Binding::refused, false);
  binding.flagsIs((binding.flags() & ~Binding::inheritedFlags) | owner.memberFlags());
  try {
    if (owner.isDirectory()) {
      writeAnnouncement(binding, Role::member);
    } else {
      beforeChange(owner);
      MsgHeader header{owner.entityId(), attribute.id};
      header.role = Role::member;
      Out::Record record(*out_, header);
      writeConstructorArguments(out_, member);
      out_->put(binding.entityId());
      record.end();
    }
  } catch (...) {
    if (!known) table_.bindingDel(binding);
    throw;
  }
  owner.lastSentIs(out_->records());
  if (!known || (inWalk && binding.isAnnouncer())) binding.oweAll();
}

void RecordWriter::writeAnnouncement(Binding const& binding, Role role) {
  Entity& entity = *binding.entity();
  MsgHeader header{directoryId, orphanId};
  header.role = role;
  Out::Record record(*out_, header);
  record.sectionIs(Section::types);
  for (TypeTable const* type = &entity.fwkType()->table(); type->make; type = type->base) {
    out_ << String8(type->name);
  }
  record.sectionIs(Section::arguments);
  writeConstructorArguments(out_, entity);
  record.sectionIs(Section::entityId);
  out_->put(binding.entityId());
  record.end();
}

EntityId RecordWriter::idFor(Entity& target, Binding const& holder) {
  if (Binding const* const known = table_.binding(target)) return known->entityId();
  if (target.parent()) {
    table_.wait(holder, target);
    return 0;
  }
  Binding& orphan = table_.bindingIs(target, table_.newId(), holder.memberFlags());
  try {
    writeAnnouncement(orphan, Role::plain);
  } catch (...) {
    table_.bindingDel(orphan);
    throw;
  }
  orphan.oweAll();
  return orphan.entityId();
}

}  // namespace Mox::NboAttrLog
