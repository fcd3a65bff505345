#pragma once

// What a binding owes its log: which attributes and keys, never their values.

#include <memory>
#include <optional>
#include <vector>

#include "Mox/entity/EntryCollection.h"
#include "Mox/entity/OwnedCollection.h"
#include "Mox/log/StreamAdapter.h"
#include "Mox/log/internal/FirstState.h"
#include "Mox/log/internal/Keys.h"

namespace Mox::NboAttrLog {

class Binding;
class CollectionDebt;
class Debts;

/// What all the debts on one log share.
struct Ledger {
  Chain<Debts> turns;           // of those that can write something, in order
  Chain<Debts> announced;       // the same of new entities, the latest first
  Chain<Debts> urgent;          // and of those that belong to a first state
  std::size_t answerBytes = 0;  // the weight of the keys that are owed for refused records
  /// What was held until its debts were paid. Letting go calls reactors, so it waits until no
  /// record is being written.
  std::vector<Ptr<Entity>> paidUp;
};

/// An attribute that is no collection.
struct SettingDebt {
  enum class State {
    owed,
    tooLong,  // for the log; it is tried again when it changes
    givenUp,  // a text half sent, of which only the abort marker is owed
  };

  MoxAttr const* attribute;
  State state = State::owed;
  String8 text = {};     // the one that is half sent
  std::size_t sent = 0;  // of its bytes
  unsigned restarts = 0;
  Ptr<FirstState> firstState = nullptr;
};

/// One key. It stands in line to be written, or with those that wait for an entity, or nowhere:
/// what is too long for a record waits for its next change.
class KeyDebt final : public KeyEntry, public Link {
 public:
  /// What the peer has under the key until it gets what is owed.
  enum class AtPeer {
    former,    // what it had before, or has written there itself
    unheard,   // nothing, and it has never heard of the key
    none,      // nothing, since it was told so: the target is not going to be announced
    detached,  // the copy of a target that has been detached, or nothing since its copy has ended.
               // A copy is found again when the target is attached, so the peer is not told that
               // there is none unless the target leaves
  };

  KeyDebt(ValueOps const& type, void const* key, CollectionDebt& of)
      : KeyEntry(type, key), of_(of) {}
  ~KeyDebt() override;

  /// Puts it in line, unless it stands there.
  void wake();
  /// Takes it out of the line.
  void setAside();
  /// Whether it will be written without another change.
  bool isOnItsWay() const { return isInLine_ || isExpected; }
  /// The walk could not list it, and the closing marker waits for it.
  bool isUnlisted() const { return isUnlisted_; }
  void isUnlistedIs(bool isUnlisted);
  /// Whether the peer knows as much as it can until the key is written.
  bool hasToldPeer() const { return atPeer == AtPeer::none || atPeer == AtPeer::detached; }
  /// Counts it among the answers to refused records.
  void weigh(std::size_t bytes);

  /// It waits for an entity that is going to be announced. Such a key holds up the closing marker
  /// of a walk, since the follower would sweep what it had under it.
  bool isExpected = false;
  AtPeer atPeer = AtPeer::former;
  /// Not the state of the key is owed, but the request that the peer writes it again. Its record
  /// named this entity, which had ended here before the peer could hear of that.
  EntityId lostId = 0;
  Ptr<FirstState> firstState;  // that waits for it

 private:
  CollectionDebt& of_;
  std::size_t weight_ = 0;
  bool isInLine_ = false;
  bool isUnlisted_ = false;
};

/// What one collection owes: single keys, and a walk that lists all members between two markers.
class CollectionDebt {
 public:
  enum class Walk { none, owed, open, closing };

  CollectionDebt(Debts& of, MoxAttr const& row, Collection const& collection)
      : debts(of), attribute(row), members(collection), keys(collection.keyOps()) {}

  /// Puts the key in line. It is owed as if it had never been tried.
  KeyDebt& owe(void const* key);
  /// Owes a walk from the start, and breaks off one that is open.
  void restartWalk();
  /// Owes a walk, behind one that is open.
  void oweWalk();
  /// Replaces owed removals by a walk, once there are too many.
  void limitRemovals();

  /// Whether the state of the key is going to be written.
  bool willWrite(void const* key) const;
  bool owesManyRemovals() const { return keys.members() > members.members() + 1000; }
  bool hasWork() const;
  bool empty() const { return walk == Walk::none && keys.members() == 0; }
  /// Whether the peer has an opening marker without its closing one.
  bool isOpenAtPeer() const { return isAborted || walk == Walk::open || walk == Walk::closing; }

  Debts& debts;
  MoxAttr const& attribute;
  Collection const& members;
  Walk walk = Walk::none;
  /// The peer has the opening marker of a walk that starts again, and hears first that this one has
  /// been broken off. It would sweep what that has not listed.
  bool isAborted = false;
  /// Another walk is owed behind the open one, which has passed keys whose removals were dropped
  /// since. Were it broken off each time, a busy collection would never be listed to its end.
  bool walksAgain = false;
  std::optional<Key> resumeAt;  // of an open walk; none: the first member
  std::uint32_t unlisted = 0;   // keys that the closing marker waits for
  Ptr<FirstState> firstState;   // to which the walk belongs
  /// The keys that are written before the next attribute has its turn, and those that came later.
  /// In one line, keys that change again and again would hold up all attributes behind them.
  Chain<KeyDebt> thisPass, nextPass;
  bool isInPass = false;  // one that has stopped among them
  KeyMap<KeyDebt> keys;
};

/// All that one binding owes. A pass goes through the attributes in the order of their numbers; it
/// stops where the room ends and goes on there at the next turn.
class Debts final : public FlowOut, public Link {
 public:
  static constexpr AttributeId nothing = 0x7fffffff;

  Debts(Binding& of, Ledger& in) : binding(of), ledger(in) {}

  bool hasDirtyAttributes() const override {
    return allFrom != nothing || !settings.empty() || !collections.empty();
  }
  /// Whether a turn would get something written.
  bool hasWork() const;
  /// Asks for a turn, unless it waits for one.
  void queue() {
    if (!isLinked()) (isOfFirstState() ? ledger.urgent : ledger.turns).push(*this);
  }

  /// Null for one that is not owed by itself.
  SettingDebt* setting(MoxAttr const& attribute);
  CollectionDebt* collection(MoxAttr const& attribute) const;
  SettingDebt& ensureSetting(MoxAttr const& attribute);
  CollectionDebt& ensureCollection(MoxAttr const& attribute, Collection const& members);
  void settingDel(MoxAttr const& attribute);
  /// Nothing is owed for a setting any more, but the end of a text that is half sent.
  void giveUp(MoxAttr const& attribute);
  void clear();
  /// All the first states that wait for some of these debts, or null.
  Ptr<FirstState> firstStates();
  /// Another one waits as well, for all that is owed now.
  void joinFirstStates(Ptr<FirstState> const& other);
  /// None does any more, since they may not be paid.
  void leaveFirstStates();
  void letEntityGo() {
    if (held) ledger.paidUp.push_back(std::move(held));
  }

  Binding& binding;
  Ledger& ledger;
  AttributeId allFrom = nothing;   // every attribute from this one on is owed whole
  AttributeId resumeAt = 0;        // where the pass goes on
  Ptr<Entity> held;                // whose copy lives on at the peer, and must get the last writes
  Ptr<FirstState> firstState;      // that waits for the end of the pass
  Ptr<FirstState> nextFirstState;  // and for that of the next one
  std::vector<SettingDebt> settings;
  std::vector<std::unique_ptr<CollectionDebt>> collections;

 private:
  bool isOfFirstState() const;
  /// Visits all first states, and tells whether one that comes to wait for the debts joins there.
  template <class Visit>
  void forFirstStates(Visit&& visit);
};

}  // namespace Mox::NboAttrLog
