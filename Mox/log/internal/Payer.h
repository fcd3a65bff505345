#pragma once

#include "Mox/log/internal/Notes.h"
#include "Mox/log/internal/Sender.h"

namespace Mox::NboAttrLog {

/// Writes what is owed, as long as there is room. Everything gets its turn: the notes and the
/// bindings by turns, the bindings in the order in which they asked, the attributes of each in
/// passes, and the keys of a collection in the order in which they changed. New entities send their
/// state soon, or all of a large tree would be owed at once.
class Payer {
 public:
  Payer(Ledger& ledger, Waiters& waiters, RecordWriter& writer, Wholeness& wholeness,
        Announcer& announcer, Sender& sender, Notes& notes)
      : ledger_(ledger),
        waiters_(waiters),
        writer_(writer),
        wholeness_(wholeness),
        announcer_(announcer),
        sender_(sender),
        notes_(notes) {}

  void pay();

 private:
  // Each returns false where it stops for lack of room.
  bool pass(Binding& binding, Debts& debts);
  bool payCollection(Binding& binding, CollectionDebt& debt);

  /// False if it is to go on at a later turn.
  bool walk(Binding& binding, CollectionDebt& debt);
  /// Whose turn it is, or null.
  Debts* nextDebts() const;
  void turn(Debts& debts);
  void payKey(Binding& binding, CollectionDebt& debt, void const* key, bool inWalk);
  void writeMarker(Binding const& binding, CollectionDebt const& debt, AttrTransactionType type);

  Ledger& ledger_;
  Waiters& waiters_;
  RecordWriter& writer_;
  Wholeness& wholeness_;
  Announcer& announcer_;
  Sender& sender_;
  Notes& notes_;
  bool notesAreNext_ = false;
  unsigned turns_ = 0;
};

}  // namespace Mox::NboAttrLog
