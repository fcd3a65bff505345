/*
 * Reads a record's payload piece by piece, in the order in which it is laid out, and keeps no more
 * of it than the key that it concerns. A sync mode, a marker or a local attribute needs nothing
 * further. For the rest, `sender_.tell` comes last, after the payload has been read, with null in
 * place of a key if the attribute is no collection.
 */
#include "Mox/log/internal/Answerer.h"

namespace Mox::NboAttrLog {

void Answerer::answer(Binding& binding, AttributeId id, std::uint32_t length, In& in) {
  if (id == syncModeId) {
    Binding::SyncModeInstance(in.nextU32());
    return binding.channelModeIs(MsgChannel::Mode::syncModeSet);
  }
  if (id == markerId) return void(reader_.marker(binding, in));
  auto const [attribute, isRemoval, fromId] = reader_.subject(binding, id, in);
  auto const skip = [&](ValueOps const& type) { reader_.value(type, AnyValue(type).get(), in); };
  if (attribute.kind == MoxAttr::Kind::local) return void(in.nextBytes(length));
  if (!attribute.isCollection()) {
    if (attribute.type->isText) {
      In payload({in.nextBytes(length), length});  // a piece fills its record, and more may follow
      reader_.piece(payload);
      binding.channelModeIs(MsgChannel::Mode::changed);
    } else {
      skip(*attribute.type);
    }
    return sender_.tell(binding, attribute.id, nullptr);
  }
  if (attribute.kind == MoxAttr::Kind::owned && !isRemoval) {
    EntityCollection const& members = binding.members(attribute);
    // No member is made here, so its key comes from the constructor arguments alone. `arguments`
    // has to stay in scope until `tell` has used that key.
    ReceivedArguments const arguments(members, &in, reader_.targets());
    members.memberTable().forEachArgument([&](MoxAttr const& argument) {
      if (argument.type->target) binding.channelModeIs(MsgChannel::Mode::changed);
    });
    reader_.skipToId(fromId, in);
    return sender_.tell(binding, attribute.id, arguments.key());
  }
  Collection const& members = binding.collection(attribute);
  AnyValue key(members.keyOps());
  reader_.key(members, key.get(), in);
  if (!isRemoval && attribute.kind == MoxAttr::Kind::values) {
    skip(static_cast<AnyValueCollection const&>(members).memberOps());
  } else if (!isRemoval) {
    reader_.target(members, in.nextEntityId());
    binding.channelModeIs(MsgChannel::Mode::changed);
  }
  sender_.tell(binding, attribute.id, key.get());
}

}  // namespace Mox::NboAttrLog
