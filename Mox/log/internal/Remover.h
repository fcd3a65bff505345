#pragma once

#include "Mox/log/internal/Lifetimes.h"

namespace Mox::NboAttrLog {

/// Takes members and references away for the peer, and keeps what the peer may still name.
class Remover {
 public:
  /// What becomes of the non-destructing marks in a member that the peer does not know.
  enum class Marks {
    go,    // it is a copy from an earlier connection, and nobody else would clear them
    stay,  // this end has made it
  };

  Remover(Bindings& table, Conflicts& conflicts, Lifetimes& lifetimes)
      : table_(table), conflicts_(conflicts), lifetimes_(lifetimes) {}

  /// Removes a key of any collection; false if nothing has left it. What reactors put there
  /// meanwhile is a change of this end.
  bool remove(Binding& owner, MoxAttr const& attribute, void const* key, Marks marks = Marks::go);
  /// The peer takes the reference under that key away from its target.
  void keepTarget(Binding const& holder, MoxAttr const& attribute, void const* key);

 private:
  Bindings& table_;
  Conflicts& conflicts_;
  Lifetimes& lifetimes_;
};

}  // namespace Mox::NboAttrLog
