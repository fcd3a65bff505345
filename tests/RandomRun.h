#pragma once

// One random history of a publisher, its replicas, and the replicas of those that relay.

#include <algorithm>
#include <array>

#include "Mox/base/Trace.h"
#include "tests/Facts.h"
#include "tests/Link.h"
#include "tests/Shadow.h"
#include "tests/Twin.h"

namespace test {

enum class Writers {
  publisher,  // every end equals the twin, and nothing changes the publisher
  oneEach,    // of each attribute and key: no write is lost, and no writer hears an older value
  all,        // the ends become equal
};

struct Scenario {
  char const* name;
  Writers writers;
  std::vector<Mox::TypeTable const*> roots;  // the type of each published entity
  std::uint32_t flags = 0;                   // of both ends of every connection
  bool hasCircles = false;  // references may lead in a circle, which lives until one is cleared
  /// Makes the publisher's roots, if they are of a class that the types do not tell.
  Mox::Ptr<Mox::Entity> (*rootOf)(Mox::Name) = nullptr;

  friend void PrintTo(Scenario const& scenario, std::ostream* out) { *out << scenario.name; }
};

/// In every scenario the talk ends, the ends are equal at each rest, reactors are told of every
/// change, and every entity ends when all is let go. A run with fewer steps is the beginning of one
/// with more.
class RandomRun {
 public:
  RandomRun(Scenario const& scenario, unsigned seed, std::ostream* trace)
      : scenario_(scenario), random_(seed), trace_(trace) {
    Mox::traceStreamIs(trace);
    for (unsigned index = 0, count = 2 + random_.below(3); index < count; ++index) {
      End& end = ends_.emplace_back(End{.index = index, .above = index ? random_.below(index) : 0});
      end.dir = make<Mox::Dir>(std::array{"A", "B", "C", "D"}[index]);
      end.writes = !index || (scenario.writers != Writers::publisher && !random_.oneIn(5));
      watch(end, *end.dir);
      end.shadow = make<Shadow>(*end.dir);
      if (index && random_.oneIn(4)) end.offers = make<Offers>(*end.dir);
      twin_.bind(*end.dir, *twin_.dir);
    }
  }
  ~RandomRun() {
    isJudging_ = isMeddling_ = false;
    for (End& end : ends_) end.link = nullptr;
    breakAllCircles();
    for (End& end : ends_) unmark(&end);
    unmark(nullptr);
    for (auto const& watcher : watchers_) watcher->notifierIs(nullptr);
    Mox::traceStreamIs(nullptr);
  }

  /// The first thing that went wrong; empty for none.
  std::string play(unsigned steps) {
    for (unsigned i = 0; i < scenario_.roots.size(); ++i) publish(newRoot(ends_[0], i));
    for (End& end : ends_) {
      makeAside(end);
      if (end.index) connect(end);
    }
    for (int i = 0; i < 15; ++i) write(ends_[0]);
    for (step_ = 1; step_ <= steps && failure_.empty(); ++step_) {
      step();
      if (step_ % 16 == 0) compareShadows();  // seldom: it reads all trees
    }
    if (failure_.empty()) rest();
    if (failure_.empty()) letAllGo();
    return failure_;
  }

  /// How often a log has set a single reference to a target.
  unsigned singleReferencesArrived() const { return singleReferencesArrived_; }

 private:
  using Entity = Mox::Entity;
  static constexpr std::size_t everything = ~std::size_t(0);

  /// An entity at some end and in the twin.
  struct Pair {
    Ptr<Entity> entity;
    Ptr<Entity> twin;
  };

  /// A process.
  struct End {
    unsigned index;
    unsigned above;  // whose entities it has copies of
    Ptr<Mox::Dir> dir = nullptr;
    Ptr<Shadow> shadow = nullptr;
    std::unique_ptr<Link> link = nullptr;  // to the end above
    bool writes = false;
    bool isInQuestion = false;  // until the next rest its copies may be confirmed or made anew
    bool hasEverDropped = false;
    std::vector<Mox::Name> dropped = {};  // roots, since the last rest
    std::vector<Pair> aside = {};         // roots that are not published
    std::deque<Ptr<Entity>> held = {};    // until the next rest, removed or not
    // What its replicas must have when they are first called whole, and what has changed meanwhile.
    std::map<Mox::Name, Facts> expected = {};
    std::set<std::string> changed = {};
    // The publisher's adapters that have left the link to this end.
    std::vector<Ptr<Mox::StreamAdapter>> detached = {};
    Ptr<Offers> offers = nullptr;  // null for one that publishes nothing to the end above
  };

  /// Every entity has one. Those of the twin have no end and hear nothing.
  struct Watcher : Entity::NotifieeConst {
    Watcher(RandomRun& of, End* at, Entity& watched) : run(of), end(at), entity(&watched) {
      isWeakReferenceIs(true);
      isRegisteredNotifieeIs(end != nullptr);
      notifierIs(Ptr<Mox::PtrInterface const>(entity));
    }
    void changed(Mox::AttributeId id, void const* key) override {
      isEnding |= id == Entity::zeroReferences;
      isEnding ? run.heardEnd(*end) : run.heard(*this, id, key);
    }
    void notifierGone() override {
      Entity const* const gone = std::exchange(entity, nullptr);
      if (!end) return;
      run.watched_.erase(gone);
      run.twin_.unbind(*gone);
    }

    RandomRun& run;
    End* const end;
    Entity* entity;
    bool isEnding = false;
  };

  bool hasTwin() const { return scenario_.writers != Writers::all; }
  unsigned rootCount() const { return static_cast<unsigned>(scenario_.roots.size()); }
  End& someEnd(unsigned from = 0) {
    return ends_[from + random_.below(static_cast<unsigned>(ends_.size()) - from)];
  }

  template <class... Parts>
  void tell(End const& end, Parts const&... parts) const {
    if (!trace_) return;
    *trace_ << step_ << ' ' << end.dir->name() << (isMeddler_ ? " (reactor): " : ": ");
    (*trace_ << ... << parts) << std::endl;
  }
  void fail(std::string const& what) {
    if (what.empty() || !failure_.empty()) return;
    failure_ = what;
    if (trace_) *trace_ << "FAILURE: " << what << std::endl;
  }

  void step() {
    unsigned const lot = random_.below(200);
    if (lot < 110) return write(hasReplicasThatWrite() ? someEnd() : ends_[0]);
    if (lot < 176) return move(someEnd(1));
    if (lot < 180) return askAgain(someEnd(1));
    if (lot < 182) return detach(someEnd(1));
    if (lot < 184) return attachAgain(someEnd(1));
    if (lot < 187) return changeRoots();
    if (lot < 189) return drop(someEnd(1));
    if (lot < 192) return cut(someEnd(1));
    if (lot < 196) return settle();
    rest();
  }
  bool hasReplicasThatWrite() const { return scenario_.writers != Writers::publisher; }
  /// Whether the publisher may turn down what a replica writes.
  bool mayRefuse() const {
    bool const isGuarded = scenario_.flags & Mox::StreamAdapter::readOnlyRemote;
    return hasReplicasThatWrite() && (isGuarded || scenario_.rootOf);
  }

  // Entities.

  void watch(End& end, Entity& entity) {
    forReach(entity, [&](Entity& reached) {
      if (!watched_.insert(&reached).second) return false;
      watchers_.push_back(make<Watcher>(*this, &end, reached));
      return true;
    });
  }
  void watchTwin(Entity& twin) { watchers_.push_back(make<Watcher>(*this, nullptr, twin)); }

  void heard(Watcher& watcher, Mox::AttributeId id, void const* key) {
    End& end = *watcher.end;
    Entity& entity = *watcher.entity;
    Mox::MoxAttr const* const attribute = entity.fwkType()->table().find(id);
    if (attribute && isCarried(*attribute)) {
      if (Entity* const next = entityAt(entity, *attribute, key)) {
        watch(end, *next);
        bool const isSingleReference =
            attribute->isSingle && attribute->kind == Mox::MoxAttr::Kind::references;
        if (isSingleReference && receiving_ && !isMeddler_) ++singleReferencesArrived_;
      }
      if (receiving_ && !isMeddler_) judge(end, entity, *attribute, key);
      noteChange(end, entity, *attribute, key);
    }
    bool const isOfRoot = &entity == end.dir.get() && id == Mox::Dir::synchronizedId && key;
    if (isOfRoot) judgeWhole(end, *static_cast<Mox::Name const*>(key));
    if (!isMeddling_ || isMeddler_ || &entity == end.dir.get() || !random_.oneIn(40)) return;
    if (random_.oneIn(4)) throw std::runtime_error("a reactor that fails");
    isMeddler_ = true;
    hold(end, entity);
    write(end, entity);
    isMeddler_ = false;
  }

  /// An entity at that end goes, or something that it held. Its former key may be made again.
  void heardEnd(End& end) {
    if (!isMeddling_ || isMeddler_ || !random_.oneIn(10)) return;
    isMeddler_ = true;
    write(end);
    isMeddler_ = false;
  }

  /// A log has changed the attribute or key.
  void judge(End& end, Entity& entity, Mox::MoxAttr const& attribute, void const* key) {
    if (!isJudging_ || !hasTwin() || end.isInQuestion) return;
    if (hasReplicasThatWrite()) {
      Ptr<Entity> const twin = twin_.of(entity);
      if (!twin || !twin_.isLeftTo(end.index, *twin, attribute, key)) return;
    } else if (end.index) {
      return;
    }
    fail(std::string("a log changed ") + entity.fullName().data() + "." + attribute.name + "[" +
         keyText(entity, attribute, key) + "] at its only writer, " + end.dir->name().data());
  }

  /// Whatever an end hears is a change, unless it is the first state that it waits for.
  void noteChange(End const& at, Entity& entity, Mox::MoxAttr const& attribute, void const* key) {
    for (End& end : ends_) {
      bool const isArriving = &end == &at && end.link && receiving_ == &end.link->down;
      if (end.expected.empty() || (isArriving && !isMeddler_)) continue;
      end.changed.insert(Facts::name(entity, attribute, key));
    }
  }

  /// The publisher has detached the entity, or attached it again.
  void noteChange(Entity& entity) {
    Ptr<Entity> const owner = entity.parent();
    if (!owner) return;
    Mox::MoxAttr const& attribute = *entity.parentAttr();
    noteChange(ends_[0], *owner, attribute, keyFor(*owner, attribute, entity));
  }

  void judgeWhole(End& end, Mox::Name const& name) {
    auto const expected = end.expected.extract(name);
    Ptr<Entity> const root = end.dir->entity(name);
    if (!expected || !root || !end.dir->entry(name)->isSynchronized()) return;
    fail(prefixed("called whole too early: ", expected.mapped().missingIn(*root, end.changed)));
  }

  void hold(End& end, Entity& entity) {
    end.held.emplace_back(&entity);
    if (end.held.size() <= 3) return;
    Ptr<Entity> const oldest = std::move(end.held.front());
    end.held.pop_front();
    tell(end, "no longer holds ", oldest->fullName());
  }

  /// What an end can reach: mostly what is published.
  std::vector<Ptr<Entity>> reach(End& end) {
    std::vector<Ptr<Entity>> all;
    std::set<Entity const*> seen;
    auto const add = [&](Entity& entity) {
      if (!seen.insert(&entity).second) return false;
      if (&entity != end.dir.get()) all.emplace_back(&entity);
      return true;
    };
    forReach(*end.dir, add);
    for (Ptr<Entity> const& entity : end.held) add(*entity);
    if (random_.oneIn(3)) {
      for (Pair const& root : end.aside) forReach(*root.entity, add);
    }
    return all;
  }

  Pair newEntity(End& end, Mox::TypeTable const& type, Mox::Name const& name) {
    Arguments const arguments(random_, type);
    bool const isOverridden = scenario_.rootOf && !end.index && &type == scenario_.roots.front();
    Pair const pair{isOverridden ? scenario_.rootOf(name) : type.make(name, arguments.all().data()),
                    type.make(name, arguments.all().data())};
    watch(end, *pair.entity);
    watchTwin(*pair.twin);
    twin_.add(*pair.twin, nullptr, end.index);
    twin_.bind(*pair.entity, *pair.twin);
    return pair;
  }
  Pair newRoot(End& end, unsigned index) {
    return newEntity(end, *scenario_.roots[index], Mox::format("root%u", index));
  }

  void makeAside(End& end) {
    if (end.writes) end.aside.push_back(newRoot(end, random_.below(rootCount())));
  }

  void write(End& end) {
    Ptr<Entity> entity;
    if (auto const all = reach(end); !all.empty()) entity = random_.among(all);
    if (!entity) return;
    if (random_.oneIn(8)) {
      tell(end, "holds ", entity->fullName());
      hold(end, *entity);
    }
    // Several writes of one entity: a member goes and is made again, a reference moves.
    for (unsigned times = 1 + random_.below(4); times > 0; --times) write(end, *entity);
  }

  void write(End& end, Entity& entity) {
    if (!end.writes || (hasTwin() && end.isInQuestion)) return;
    Mox::MoxAttr const* const attribute = someAttribute(random_, entity);
    Ptr<Entity> const twin = hasTwin() ? twin_.of(entity) : nullptr;
    if (!attribute || (hasTwin() && !twin)) return;
    Change change(random_, entity, *attribute);
    Pair const target = change.targetType() ? someTarget(end, *change.targetType()) : Pair();
    if (twin && !twin_.claim(end.index, *twin, *attribute, change.key())) return;

    Entity* const old = entityAt(entity, *attribute, change.key());
    bool const holdsOld = old && random_.oneIn(3);
    tell(end, entity.fullName(), '.', change.text(),
         target.entity ? " -> " + target.entity->fullName() : "",
         holdsOld ? ", holding what was there" : "");
    if (holdsOld) end.held.emplace_back(old);

    // The publisher's member may wait for a target that is not published. Then it keeps its key,
    // and what a replica makes there is refused.
    bool const isMember = attribute->kind == Mox::MoxAttr::Kind::owned;
    Entity* const kept =
        twin && end.index && isMember ? entityAt(*twin, *attribute, change.key()) : nullptr;
    bool const isRefused = kept && waitsForOutsider(*kept, *twin_.dir);

    // The twin comes first: the entity's reactors may write more.
    Ptr<Entity> twinMember;
    bool const mayShare = twin && attribute->kind == Mox::MoxAttr::Kind::owned && !isMeddler_ &&
                          !change.targetType() && twin_.isUnused(*twin, *attribute, change.key());
    if (twin) {
      twin_.write(end.index, *twin, *attribute, change.key());
      change.apply(*twin, target.twin, [&](Entity& member) {
        twinMember = &member;
        watchTwin(member);
        twin_.made(end.index, *twin, *attribute, member);
      });
    }
    if (isRefused) twin_.open(*twin, *attribute, change.key());
    if (twin && target.entity) {
      twin_.named(end.index, *target.twin);
      // No log can carry it yet, so whichever cut comes may take it from a replica.
      bool const isOutside = target.entity->parent() && !isWithin(*target.entity, *end.dir);
      if (end.index && (isOutside || waitsForOutsider(*target.entity, *end.dir))) {
        twin_.open(*twin, *attribute, change.key());
      }
    }
    auto const apply = [&](End& at, Entity& owner) {
      change.apply(owner, target.entity, [&](Entity& member) {
        watch(at, member);
        if (twinMember) twin_.bind(member, *twinMember);
      });
    };
    apply(end, entity);
    if (!mayShare || random_.oneIn(2)) return;
    // Others make the same member before they can have heard of this one. It is one member then.
    for (End& other : ends_) {
      // A reactor may have removed it.
      if (!twinMember || entityAt(*twin, *attribute, change.key()) != twinMember.get()) return;
      Ptr<Entity> const copy = &other == &end ? nullptr : copyAt(other, *twin);
      if (!copy || random_.oneIn(3)) continue;
      tell(other, "makes the same at once");
      twin_.share(other.index, *twin, *attribute, *twinMember);
      apply(other, *copy);
    }
  }

  /// The published copy of an entity of the twin at an end that may write; null for none.
  Ptr<Entity> copyAt(End& end, Entity const& twin) {
    Ptr<Entity> found;
    if (!end.writes || end.isInQuestion) return found;
    forTree(*end.dir, [&](Entity& entity) {
      if (&entity != end.dir.get() && twin_.of(entity).get() == &twin) found = &entity;
    });
    return found;
  }

  /// A member, removed or not, published or not, or an entity that never had an owner.
  Pair someTarget(End& end, Mox::TypeTable const& type) {
    std::vector<Pair> fit;
    for (Ptr<Entity> const& entity : reach(end)) {
      if (!entity->fwkType()->table().isA(type)) continue;
      Ptr<Entity> const twin = hasTwin() ? twin_.of(*entity) : nullptr;
      if (twin || !hasTwin()) fit.push_back({entity, twin});
    }
    if (!fit.empty() && !random_.oneIn(5)) return random_.among(fit);
    return newEntity(end, type.make ? type : *scenario_.roots.front(),
                     Mox::format("alone%u", ++ownerless_));
  }

  // Roots.

  void publish(Pair const& root) {
    tell(ends_[0], "publishes ", root.entity->name());
    twin_.write(0, *twin_.dir, entries_, &root.twin->moxName());
    twin_.dir->entityIs(root.twin);
    ends_[0].dir->entityIs(root.entity);
  }

  void changeRoots() {
    End& end = ends_[0];
    unsigned const index = random_.below(rootCount());
    if (random_.oneIn(3)) {
      tell(end, "makes a new root", index);
      return publish(newRoot(end, index));
    }
    question(end);
    Mox::Name const name = Mox::format("root%u", index);
    if (end.dir->entity(name)) {
      tell(end, "takes out ", name);
      twin_.write(0, *twin_.dir, entries_, &name);
      Ptr<Entity> const twin = twin_.dir->entityDel(name);
      Pair const root{end.dir->entityDel(name), twin};
      end.aside.push_back(root);
      if (random_.oneIn(2)) return;
    }
    if (end.aside.empty()) return;
    if (random_.oneIn(3)) std::swap(end.aside.front(), end.aside.back());
    Pair const root = end.aside.back();
    end.aside.pop_back();
    publish(root);
  }

  void drop(End& end) {
    Mox::Name const name = Mox::format("root%u", random_.below(rootCount()));
    question(end);
    tell(end, "drops its copy of ", name);
    end.hasEverDropped = true;
    end.dropped.push_back(name);
    end.dir->entityDel(name);
  }

  /// The copies at that end and below it are about to be confirmed again or made anew. What was
  /// written to them arrives first, or is not counted on.
  void question(End const& top) {
    if (scenario_.writers != Writers::oneEach) return;
    if (!random_.oneIn(4)) rest();
    Twin::Ends below = 1u << top.index;
    for (End& end : ends_) {
      below |= (below >> end.above & 1) << end.index;
      if (!end.index || !(below >> end.index & 1)) continue;
      end.isInQuestion = true;
      // One that it has announced as a target is not found again: it comes back as a copy.
      end.aside.clear();
    }
    // Copies are found again by name, so a write that was still on its way to the top one might
    // reach a later entity of that name.
    if (top.index) settle(below & ~(1u << top.index));
    twin_.openWritesOf(below & ~1u);
  }

  // Adapters.

  /// The adapter on that log of some entity below the directory; null if it has none.
  Ptr<Mox::StreamAdapter> someAdapter(Mox::Dir& dir, Connection const& log) {
    std::vector<Entity*> all;
    forTree(dir, [&](Entity& entity) { all.push_back(&entity); });
    Entity* const entity = random_.among(all);
    return entity == &dir ? nullptr : entity->moxNboAttrLogSa(log.out());
  }

  static bool isAnnouncer(Mox::StreamAdapter const& adapter) {
    namespace Log = Mox::NboAttrLog;
    return adapter.entityId() == Log::directoryId || Log::isOwn(adapter.entityId());
  }
  /// Whether it is that end of the log which announces the member's owner.
  static bool announcesOwner(Connection const& log, Entity const& member) {
    Ptr<Mox::StreamAdapter> const owner = member.parent()->moxNboAttrLogSa(log.out());
    return owner && isAnnouncer(*owner);
  }

  /// Whether the peer of the publisher's log announces an entity that can hold references.
  bool followsReferences(Connection const& log) const {
    return std::ranges::any_of(watchers_, [&](Ptr<Watcher> const& watcher) {
      Entity* const entity = watcher->entity;
      Mox::StreamAdapter const* const adapter =
          entity ? log.streamDemuxer().adapter(*entity) : nullptr;
      if (!adapter || isAnnouncer(*adapter)) return false;
      bool found = false;
      entity->fwkType()->table().forEach(
          [&](Mox::MoxAttr const& row) { found |= refers(*entity, row); });
      return found;
    });
  }

  /// Has an owner announce a member that the peer may have already.
  void askAgain(End& end) {
    if (!end.link) return;
    // Where the peer announces the owner, this is a write of the key.
    bool const isUp = !hasTwin() && random_.oneIn(2);
    End& at = isUp ? end : ends_[end.above];
    Connection const& log = isUp ? end.link->replica : end.link->publisher;
    Ptr<Mox::StreamAdapter> const adapter = someAdapter(*at.dir, log);
    if (!adapter) return;
    Entity& member = *adapter->moxNotifierEntity();
    Entity& owner = *member.parent();
    Ptr<Mox::StreamAdapter> const announcer = owner.moxNboAttrLogSa(log.out());
    if (!announcer || (hasTwin() && !announcesOwner(log, member))) return;
    if (isAnnouncer(*announcer) && random_.oneIn(3)) {
      tell(at, "sends all of ", owner.fullName(), " again, on the link of ", end.dir->name());
      announcer->hasNotificationActiveIs(false);
      return announcer->hasNotificationActiveIs(true);
    }
    tell(at, "announces ", member.fullName(), " again, on the link of ", end.dir->name());
    Mox::MoxAttr const& attribute =
        &owner == at.dir.get() ? entries_ : *owner.fwkType()->table().find(member.parentAttrId());
    announcer->doNotification(attribute.id, keyFor(owner, attribute, member));
  }

  void detach(End& end) {
    if (end.above || !end.link) return;
    question(end);
    Connection const& log = end.link->publisher;
    Ptr<Mox::StreamAdapter> const adapter = someAdapter(*ends_[0].dir, log);
    if (!adapter) return;
    // An owner or a reference that the replica announces would bring the entity back, in the state
    // that it has there.
    Entity& entity = *adapter->moxNotifierEntity();
    if (hasTwin() && (!announcesOwner(log, entity) || followsReferences(log))) return;
    tell(ends_[0], "detaches ", entity.fullName(), " from ", end.dir->name());
    noteChange(entity);
    adapter->doRemountSelf(nullptr);
    end.detached.push_back(adapter);
    if (random_.oneIn(2)) attachAgain(end);
  }

  void attachAgain(End& end) {
    for (Ptr<Mox::StreamAdapter> const& adapter : std::exchange(end.detached, {})) {
      Ptr<Entity> const entity(adapter->moxNotifierEntity());
      if (!end.link || !entity) continue;
      Ptr<Entity> const owner = entity->parent();
      bool const isOwnerOnLog = owner && owner->moxNboAttrLogSa(end.link->publisher.out());
      if (!isWithin(*entity, *ends_[0].dir) && !isOwnerOnLog) {
        end.detached.push_back(adapter);  // its root may be put back
        continue;
      }
      tell(ends_[0], "attaches ", entity->fullName(), " to ", end.dir->name());
      noteChange(*entity);
      if (random_.oneIn(2)) {
        adapter->doRemountSelf(end.link->publisher.out());
      } else {
        entity->moxNboAttrLogSaIs(adapter->flags(), 0, end.link->publisher.out(), nullptr);
      }
    }
  }

  // Connections.

  void connect(End& end) {
    auto const options = [&] {
      std::size_t const room =
          random_.oneIn(4) ? 1 << 16 : 1 + random_.below(random_.oneIn(2) ? 60 : 600);
      return Connection::Options{.flags = scenario_.flags, .room = room};
    };
    Connection::Options const above = options(), here = options();
    tell(end, "connects to ", ends_[end.above].dir->name(), " with room ", here.room, ", there ",
         above.room);
    end.link = nullptr;
    end.expected.clear();
    end.changed.clear();
    Mox::Dir& published = *ends_[end.above].dir;
    for (Mox::Dir::Entities::IteratorConst at(published.entities()); at; at.advance()) {
      if (at->entity()->parent() != &published) continue;
      end.expected.try_emplace(at->key(), *at->entity(), !hasReplicasThatWrite() && !end.above);
    }
    end.link = std::make_unique<Link>(ends_[end.above].dir, above, end.dir, here, trace_,
                                      end.offers.get());
  }

  void cut(End& end) {
    question(end);
    tell(end, "is cut off");
    end.link = nullptr;
  }

  bool carry(End& end, Wire& wire, std::size_t sent, std::size_t received) {
    bool const hasSent = wire.send(sent);
    if (!scenario_.hasCircles) return receive(wire, received) || hasSent;
    // Orphans may form a circle that nothing else leads to, and the next record may end their ids.
    End& receiver = &wire == &end.link->down ? end : ends_[end.above];
    bool hasReceived = false;
    while (std::size_t const part =
               std::min<std::size_t>(received, Mox::NboAttrLog::MsgHeader::size)) {
      if (!receive(wire, part)) break;
      received -= part;
      hasReceived = true;
      for (Ptr<Entity> const& orphan : wire.orphans()) watch(receiver, *orphan);
    }
    return hasSent || hasReceived;
  }
  bool receive(Wire& wire, std::size_t most) {
    receiving_ = &wire;
    bool const hasReceived = wire.receive(most);
    receiving_ = nullptr;
    return hasReceived;
  }

  void move(End& end) {
    if (!end.link) return connect(end);
    Wire& wire = random_.oneIn(2) ? end.link->down : end.link->up;
    for (unsigned times = 1 + random_.below(random_.oneIn(4) ? 40 : 4); times > 0; --times) {
      std::size_t const sent = random_.below(400);
      carry(end, wire, sent, random_.below(400));
    }
  }

  /// Moves everything between those ends and the ones above them, until none has more to say.
  void settle(Twin::Ends which = ~0u) {
    bool const wasMeddling = std::exchange(isMeddling_, false);
    for (int round = 0, moved = true; moved && failure_.empty(); ++round) {
      if (round == 20000) fail("the talk never ends");
      moved = false;
      for (End& end : ends_) {
        if (!end.link || !(which >> end.index & 1)) continue;
        moved |= carry(end, end.link->down, everything, everything);
        moved |= carry(end, end.link->up, everything, everything);
        for (Connection const* const log : {&end.link->publisher, &end.link->replica}) {
          if (log->isClosed()) fail("a connection has closed");
          if (log->counters().refused && !mayRefuse()) fail("a record was refused");
        }
      }
    }
    isMeddling_ = wasMeddling;
  }

  // Verdicts.

  void rest() {
    tell(ends_[0], "all come to rest");
    isMeddling_ = false;
    for (End& end : ends_) {
      attachAgain(end);
      if (end.index && !end.link) connect(end);
    }
    settle();
    tell(ends_[0], "all let go of what they hold");
    for (End& end : ends_) end.held.clear();
    settle();
    // A root that was dropped is back with the next connection at the latest.
    for (End& end : ends_) {
      auto const isMissing = [&](Mox::Name const& name) { return !end.dir->entity(name); };
      if (std::ranges::any_of(std::exchange(end.dropped, {}), isMissing)) connect(end);
      settle();
    }
    compareShadows();
    twin_.rest();
    for (End& end : ends_) {
      if (end.index) fail(notSynchronized(end));
      if (end.offers && end.offers->areTaken()) fail("an end gives back what it has");
      // An end behind a relay is only to equal the relay. That may keep an owner which has ended at
      // the publisher, and then cannot pass on a reference into it.
      if (hasTwin() && !end.above) {
        fail(prefixed("unlike the twin, ", twin_.difference(*end.dir)));
      }
      if (end.index) {
        Comparison comparison(*ends_[end.above].dir, *end.dir);
        fail(prefixed("unlike the end above, ", comparison.difference()));
      }
      if (end.isInQuestion) makeAside(end);
      for (Pair const& root : end.aside) twin_.bind(*root.entity, *root.twin);
      end.isInQuestion = false;
    }
    isMeddling_ = true;
  }
  void compareShadows() {
    for (End& end : ends_) fail(prefixed("no reactor was told of ", end.shadow->difference()));
  }
  /// All that has arrived must have been called whole.
  static std::string notSynchronized(End const& end) {
    std::string text;
    for (Mox::Dir::Entities::IteratorConst at(end.dir->entities()); at; at.advance()) {
      if (!at->isSynchronized()) text += std::string(" ") + at->key().data();
    }
    if (!end.link->replica.isSynchronized()) text += " the directory";
    return text.empty() ? text : std::string(end.dir->name().data()) + " never hears of" + text;
  }
  static std::string prefixed(char const* prefix, std::string const& text) {
    return text.empty() ? text : prefix + text;
  }

  void unmark(End const* end) {
    for (std::size_t i = 0; i < watchers_.size(); ++i) {
      Watcher const& watcher = *watchers_[i];
      if (watcher.end == end && watcher.entity) watcher.entity->isNondestructingIs(false);
    }
  }

  void breakAllCircles() {
    for (std::size_t i = 0; scenario_.hasCircles && i < watchers_.size(); ++i) {
      if (watchers_[i]->entity) breakCircles(*watchers_[i]->entity);
    }
  }

  void letAllGo() {
    isJudging_ = isMeddling_ = false;
    breakAllCircles();
    bool const isCut = random_.oneIn(3);
    for (End& end : ends_) {
      tell(end, isCut ? "is cut off and lets everything go" : "lets everything go");
      if (isCut) end.link = nullptr;
    }
    for (End& end : ends_) {
      end.aside.clear();
      if (isCut || !end.index) end.dir->entityDelAll();
      // The marks of an end that has only followed are the log's to clear.
      if (isCut || !end.index || hasReplicasThatWrite() || end.hasEverDropped) unmark(&end);
    }
    settle();
    for (auto const& watcher : watchers_) {
      if (!watcher->end || !watcher->entity || watcher->entity == watcher->end->dir.get()) continue;
      fail(Mox::format("%s '%s' at %s never ends%s", watcher->entity->fwkType()->name(),
                       watcher->entity->fullName(), watcher->end->dir->name(),
                       watcher->entity->isNondestructing() ? ": it is still marked" : "")
               .data());
    }
  }

  Scenario const& scenario_;
  Random random_;
  std::ostream* const trace_;
  Mox::MoxAttr const& entries_ = *Mox::Dir::moxTable.find(Mox::Dir::entriesId);
  Twin twin_;
  std::deque<End> ends_;  // the publisher first, and each behind the one above it
  std::vector<Ptr<Watcher>> watchers_;
  std::set<Entity const*> watched_;
  unsigned step_ = 0;
  unsigned ownerless_ = 0;  // targets that were made so
  unsigned singleReferencesArrived_ = 0;
  bool isJudging_ = true;
  bool isMeddling_ = true;
  bool isMeddler_ = false;           // a reactor is writing
  Wire const* receiving_ = nullptr;  // what arrives there is being applied
  std::string failure_;
};

}  // namespace test
