#pragma once

#include "Mox/log/internal/Announcer.h"

namespace Mox::NboAttrLog {

/// Decides what becomes of a local change: it is written at once, or it is owed.
class Sender {
 public:
  Sender(Bindings& table, Waiters& waiters, Conflicts& conflicts, RecordWriter& writer,
         Wholeness& wholeness, Announcer& announcer)
      : table_(table),
        waiters_(waiters),
        conflicts_(conflicts),
        writer_(writer),
        wholeness_(wholeness),
        announcer_(announcer) {}

  /// The binding has heard of a change, which may be one that it is applying itself.
  void changed(Binding& binding, AttributeId id, void const* key);
  /// The same for a state that a caller asks for.
  void tell(Binding& binding, AttributeId id, void const* key);
  /// Has an entity that a caller has attached announced: by its owner, or else by itself.
  void announce(Binding& binding);

  /// Writes a setting, or as many pieces of a text as there is room for, and keeps its debt true.
  void writeSetting(Binding& binding, MoxAttr const& attribute);
  /// Announces an attached entity that no owner on the log is going to announce.
  void writeOrphan(Binding& binding);

 private:
  void send(Binding& binding, MoxAttr const& attribute, void const* key);
  void sendKey(Binding& binding, MoxAttr const& attribute, void const* key, bool isNow);
  void writeKey(Binding& binding, MoxAttr const& attribute, void const* key);
  void oweKey(Binding& binding, MoxAttr const& attribute, void const* key);
  void writeText(Binding& binding, MoxAttr const& attribute);
  void parentChanged(Binding& binding);

  Bindings& table_;
  Waiters& waiters_;
  Conflicts& conflicts_;
  RecordWriter& writer_;
  Wholeness& wholeness_;
  Announcer& announcer_;
};

}  // namespace Mox::NboAttrLog
