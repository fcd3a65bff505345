#pragma once

#include "Mox/log/internal/Members.h"
#include "Mox/log/internal/RecordReader.h"
#include "Mox/log/internal/Sweeper.h"

namespace Mox::NboAttrLog {

/// Applies one record about an entity. A record that raises an error has changed nothing; where
/// this end announces the entity, the peer gets the state back that it tried to change.
class Receiver {
 public:
  Receiver(Bindings& table, Waiters& waiters, Conflicts& conflicts, Wholeness& wholeness,
           Notes& notes, Remover& remover, Members& members, Sweeper& sweeper, RecordReader& reader,
           String8 const& peerName)
      : table_(table),
        waiters_(waiters),
        conflicts_(conflicts),
        wholeness_(wholeness),
        notes_(notes),
        remover_(remover),
        members_(members),
        sweeper_(sweeper),
        reader_(reader),
        peerName_(peerName) {}

  void receive(Binding& binding, MsgHeader const& header, In& in);
  /// An entity that comes with its type: an entry of the peer's directory, or an orphan.
  void receiveSections(MsgHeader const& header, In& in);

 private:
  /// Runs what reads and applies a write of the peer, if the peer may write.
  template <class Write>
  void guarded(Binding& binding, MoxAttr const& attribute, void const* key, std::size_t bytes,
               Write&& write);
  void needWritable(Binding const& binding) const {
    if (binding.has(Binding::readOnlyRemote)) throwNotWritable(binding);
  }
  [[noreturn]] void throwNotWritable(Binding const& binding) const;
  /// Applies a write of the peer, unless one of this end comes after it. An override may store
  /// something else, elsewhere or nothing. If this end announces the entity, the peer then gets
  /// what it holds.
  template <class Write, class IsHeld>
  void apply(Binding& binding, MoxAttr const& attribute, void const* key, std::size_t bytes,
             Write&& write, IsHeld&& isHeld);

  void set(Binding& binding, MoxAttr const& attribute, void const* value);
  void receiveSetting(Binding& binding, MoxAttr const& attribute, In& in);
  void receiveOther(Binding& binding, MsgHeader const& header, In& in);
  void receivePiece(Binding& binding, MoxAttr const& attribute, In& in);
  void receiveKey(Binding& binding, MoxAttr const& attribute, bool isRemoval, In& in);
  /// False if the entity that it names is not known.
  bool receiveReference(Binding& binding, MoxAttr const& attribute, void const* key,
                        std::size_t bytes, EntityId id);
  void receiveMember(Binding& binding, MoxAttr const& attribute, Announcement const& member);
  void receiveMarker(Binding& binding, In& in);
  void receiveSyncMode(Binding& binding, In& in);
  void receiveRepeat(Binding& binding, In& in);

  Bindings& table_;
  Waiters& waiters_;
  Conflicts& conflicts_;
  Wholeness& wholeness_;
  Notes& notes_;
  Remover& remover_;
  Members& members_;
  Sweeper& sweeper_;
  RecordReader& reader_;
  String8 const& peerName_;
};

}  // namespace Mox::NboAttrLog
