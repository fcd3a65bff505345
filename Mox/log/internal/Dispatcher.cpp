#include "Mox/log/internal/Dispatcher.h"

#include "Mox/base/Trace.h"

namespace Mox::NboAttrLog {

void Dispatcher::dispatch(std::span<unsigned char const> record) {
  conflicts_.receivedInc();
  ++counters_.received;
  In in(record);
  MsgHeader const header = in.nextHeader();
  std::span<unsigned char const> const payload = record.subspan(MsgHeader::size);
  try {
    route(header, in);
  } catch (UnknownIdException const& error) {
    // Between sound ends the entity has ended here while the record was on its way.
    if (!table_.wasGiven(error.id())) refused(header, error.what());
    endOffer(header, payload);
  } catch (...) {
    refused(header, currentErrorText());
    endOffer(header, payload);
  }
  applying_ = nullptr;
}

void Dispatcher::route(MsgHeader const& header, In& in) {
  // Nearly every record is about an attribute with a higher number. A new case above keptId needs a
  // higher bound here.
  if (header.attribute <= keptId) {
    switch (header.attribute) {
      case receiptId:
        return conflicts_.peerReceivedIs(in.nextU64());
      case announcementId:
        return receiver_.receiveSections(header, in);
      case keptId:
        return lifetimes_.peerKeeps(header.entity);
      case endId:
        return static_cast<Ending>(header.detail) == Ending::refused
                   ? lifetimes_.peerRefused(header.entity)
                   : lifetimes_.peerEnded(header.entity);
    }
  }
  owesReceipt_ |= isOwn(header.entity);
  Ptr<Binding> const binding(header.entity == directoryId ? table_.replicator()
                                                          : table_.binding(header.entity));
  if (!binding) throw UnknownIdException("a record for an unknown entity", header.entity);
  Ptr<Entity> const held(binding->entity());
  applying_ = binding.get();
  receiver_.receive(*binding, header, in);
}

void Dispatcher::refused(MsgHeader const& header, String8 const& why) {
  ++counters_.refused;
  Entity const* const entity = applying_ ? applying_->entity() : nullptr;
  trace(format("refused attribute %d%s: %s", header.attribute,
               entity ? " of " + entity->fullName() : String8(), why));
}

void Dispatcher::endOffer(MsgHeader const& header, std::span<unsigned char const> payload) {
  bool const hasSections = header.attribute == announcementId;
  if (!(hasSections || header.role == Role::member) || payload.size() < sizeof(EntityId)) return;
  // If only the owner was missing, the member is welcome under the owner's next id. The peer hears
  // that it has to give one: a damaged record may have ended the owner here.
  bool const lacksOwner = !hasSections && !applying_;
  if (lacksOwner) notes_.unknown(header.entity);
  // The id stands last in an announcement.
  EntityId const id = In(payload.last(sizeof(EntityId))).nextEntityId();
  table_.peerGave(id, counters_.received);
  lacksOwner ? notes_.unknown(id, Ending::ended, header.entity)
             : notes_.unknown(id, Ending::refused);
}

}  // namespace Mox::NboAttrLog
