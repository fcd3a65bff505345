#pragma once

#include "Mox/log/internal/RecordWriter.h"

namespace Mox::NboAttrLog {

/// Which roots are whole. A process that acts on half a configuration may build a loop. So the
/// announcing end says when the first state of a root has been written, and then the same of the
/// directory. It says so only of what is whole at its own end: of what it has made itself, and of
/// replicas whose publisher has said so.
class Wholeness {
 public:
  Wholeness(Bindings& table, RecordWriter& writer) : table_(table), writer_(writer) {}

  /// A root that this end announces, or the directory, has become whole here or no longer is.
  void changed(Binding& binding);
  /// Tells the peer, if it is to hear that now. Were this to wait for room, busy attributes would
  /// take that room at each turn.
  void pay(Binding& binding);

  /// The publisher of a replica, or of a directory of replicas, has said whether it is whole.
  static void received(Entity& replica, bool isWhole);
  /// A connection begins or ends, so the replicas in its directory may lack changes.
  static void interrupted(Dir& replicas);

 private:
  Bindings& table_;
  RecordWriter& writer_;
};

}  // namespace Mox::NboAttrLog
