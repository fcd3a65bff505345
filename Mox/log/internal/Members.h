#pragma once

#include "Mox/entity/internal/ReceivedArguments.h"
#include "Mox/log/internal/Remover.h"

namespace Mox::NboAttrLog {

/// An entity as the peer announces it.
struct Announcement {
  TypeTable const& type;
  ReceivedArguments const& arguments;
  EntityId id;
  Listing listing;
  std::size_t bytes;  // of its record

  void const* key() const { return arguments.key(); }
  bool fits(Entity& entity) const { return arguments.equal(type, entity); }
  bool finds(Entity& entity) const { return arguments.find(type, entity); }
};

/// Makes and finds again the members that the peer announces.
///
/// Where both ends put a member under one key, and neither had seen the other's, that of the end
/// which announces the owner stays. If they were made with the same arguments, the other end's
/// becomes its copy, and what was set there is written to it. A member that the peer had seen is
/// the peer's to replace or remove.
class Members {
 public:
  Members(Bindings& table, Waiters& waiters, Conflicts& conflicts, Wholeness& wholeness,
          Notes& notes, Lifetimes& lifetimes, Remover& remover)
      : table_(table),
        waiters_(waiters),
        conflicts_(conflicts),
        wholeness_(wholeness),
        notes_(notes),
        lifetimes_(lifetimes),
        remover_(remover) {}

  void receive(Binding& owner, MoxAttr const& attribute, Announcement const& member);
  /// An entity that no collection holds. References to it are on their way.
  void receiveOrphan(Announcement const& orphan);
  /// Whether this end announces the owner and has a member under the key that the peer had not seen
  /// when it wrote the record. Such a member stays.
  bool hasUnseen(Binding const& owner, MoxAttr const& attribute, void const* key) const;
  /// Sees to it that the peer gets that member.
  void oweUnseen(Binding& owner, MoxAttr const& attribute, void const* key);

 private:
  /// Each returns false if there is nothing left to do for the announcement.
  bool giveWay(Binding& owner, MoxAttr const& attribute, Announcement const& member);
  /// Empties the key. A member that a reactor puts there meanwhile comes after the peer's, and
  /// stays if the peer is going to hear of it.
  bool vacate(Binding& owner, MoxAttr const& attribute, Announcement const& member,
              Remover::Marks marks = Remover::Marks::go);
  bool isOwnPart(Binding const& owner, Entity& present) const;
  /// Whether an entity that is known here may be put into the owner.
  bool isFree(Binding const& owner, Binding const& known) const;
  void forgetRemoved(Binding& owner, MoxAttr const& attribute, void const* key);
  void idIsKnown(Binding& owner, MoxAttr const& attribute, Announcement const& member,
                 Binding& known);
  void idIsLost(Binding& owner, MoxAttr const& attribute, Announcement const& member);
  void forgetStale(Binding& known);
  void targetIsLost(Binding& owner, MoxAttr const& attribute, Announcement const& member);
  void nameIsKnown(Binding& owner, Entity& entity, Announcement const& member);
  /// For a member that both ends have made at once: owes what has been set in it here.
  void oweWhatIsSet(Binding& made);
  void neitherIsKnown(Binding& owner, MoxAttr const& attribute, Announcement const& member);

  Bindings& table_;
  Waiters& waiters_;
  Conflicts& conflicts_;
  Wholeness& wholeness_;
  Notes& notes_;
  Lifetimes& lifetimes_;
  Remover& remover_;
};

}  // namespace Mox::NboAttrLog
