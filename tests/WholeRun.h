#pragma once

// One random history of a publisher that alone writes, and of ends that follow it or each other.
// Whenever one of them is told that its copies are whole, they are compared with all that the
// publisher has held since the connection began.

#include <array>
#include <deque>

#include "Mox/base/Trace.h"
#include "tests/Link.h"
#include "tests/Past.h"

namespace test {

class WholeRun {
 public:
  using Types = std::vector<Mox::TypeTable const*>;  // of the published entities

  WholeRun(Types const& roots, unsigned seed, std::ostream* trace)
      : roots_(roots), random_(seed), trace_(trace) {
    Mox::traceStreamIs(trace);
    for (unsigned index = 0, count = 2 + random_.below(3); index < count; ++index) {
      unsigned const above = index && !random_.oneIn(4) ? index - 1 : 0;
      End& end = ends_.emplace_back(*this, std::array{"A", "B", "C", "D"}[index], above);
      end.isUntold = index && random_.oneIn(8);
      if (index && random_.oneIn(3)) end.offers = make<Offers>(*end.dir);
    }
  }
  ~WholeRun() {
    isJudging_ = false;
    for (End& end : ends_) end.link = nullptr;
    Mox::traceStreamIs(nullptr);
  }

  /// The first thing that went wrong; empty for none.
  std::string play(unsigned steps) {
    for (unsigned i = 0; i < roots_.size(); ++i) publish(newRoot(i));
    for (std::size_t i = 1; i < ends_.size(); ++i) connect(ends_[i]);
    write(40);
    for (step_ = 1; step_ <= steps && failure_.empty(); ++step_) step();
    if (failure_.empty()) rest();
    return failure_;
  }

 private:
  using Entity = Mox::Entity;
  using Time = Past::Time;
  static constexpr std::size_t everything = ~std::size_t(0);

  /// That a root, or the directory, is whole at an end.
  struct Word {
    Time since;            // the connection to the publisher that it goes back to
    Time heard;            // when it came
    std::size_t above;     // which word of the end above it passes on
    Time until = ~Time();  // when it was taken back
  };

  /// Whether the last of them still holds.
  static bool isOpen(std::vector<Word> const& words) {
    return !words.empty() && words.back().until == ~Time();
  }

  /// A process.
  struct End {
    End(WholeRun& run, char const* name, unsigned whom)
        : above(whom),
          dir(make<Mox::Dir>(name)),
          past(*dir, run.now_),
          ear(make<Ear>(run, *this)) {}

    unsigned const above;  // whose entities it has copies of
    Ptr<Mox::Dir> const dir;
    Past past;
    std::map<std::string, std::vector<Word>> words = {};  // by root; the directory's without a name
    std::unique_ptr<Link> link = nullptr;                 // to the end above
    bool isUntold = false;  // its peer never says that anything is whole
    Time connected = 0;
    std::map<std::string, std::size_t> next = {};  // the first word above that it has not had
    std::map<std::string, Time> lost = {};         // when it was last told that one is not whole
    Ptr<Entity::NotifieeConst> const ear;
    Ptr<Offers> offers = nullptr;  // null for an end that only follows
  };

  struct Ear : WeakReactor<Mox::Dir::NotifieeConst> {
    Ear(WholeRun& of, End& at) : WeakReactor(*at.dir), run(of), end(at) {}
    void changed(Mox::AttributeId, void const* key) override {
      run.heard(end, static_cast<Mox::Name const*>(key));
    }
    WholeRun& run;
    End& end;
  };

  template <class... Parts>
  void tell(End const& end, Parts const&... parts) const {
    if (!trace_) return;
    *trace_ << step_ << ' ' << end.dir->name() << ": ";
    (*trace_ << ... << parts) << std::endl;
  }
  void fail(End const& end, std::string const& what) {
    if (!failure_.empty()) return;
    failure_ = end.dir->name().data() + (": " + what);
    if (trace_) *trace_ << "FAILURE: " << failure_ << std::endl;
  }

  // What the ends hear.

  static bool isWhole(End const& end, Mox::Name const* root) {
    if (!root) return end.dir->isSynchronized();
    Ptr<Mox::Dir::Entry> const entry = end.dir->entry(*root);
    return entry && entry->isSynchronized();
  }

  /// Something has happened to a root, or to the directory as a whole.
  void heard(End& end, Mox::Name const* root) {
    if (&end == &ends_.front() || !isJudging_) return;
    std::string const name = root ? root->data() : "";
    std::vector<Word>& words = end.words[name];
    bool const wasWhole = isOpen(words);
    if (isWhole(end, root) == wasWhole) return;
    tell(end, root ? "its copy of " + name : "its directory", wasWhole ? " is no longer" : " is",
         " whole");
    if (wasWhole) {
      words.back().until = ++now_;
      end.next[name] = words.back().above + 1;
      // A root that is taken out and put back may stay whole.
      if (!root || end.dir->entity(*root)) end.lost[name] = now_;
      return;
    }
    End& above = ends_[end.above];
    Word word{end.connected, ++now_, 0};
    if (end.above) {
      std::vector<Word> const& known = above.words[name];
      word.above = end.next[name];
      while (word.above < known.size() && known[word.above].until < end.connected) ++word.above;
      if (word.above == known.size()) {
        return fail(end, "hears that '" + name + "' is whole, which the end above does not know");
      }
      word.since = known[word.above].since;
    }
    if (end.isUntold) fail(end, "believes that '" + name + "' is whole, though nobody has said so");
    words.push_back(word);
    // An orphan that a root refers to later comes empty, so a relay may still have it so.
    judge(end, root, above, end.connected, !root);
    if (end.above) judge(end, root, ends_.front(), word.since, false);
    for (Mox::Dir::Entities::IteratorConst at(end.dir->entities()); !root && at; at.advance()) {
      if (!at->isSynchronized() && ends_.front().past.hadRoot(at->key(), word.since)) {
        fail(end, std::string("hears that all is whole, but not ") + at->key().data());
      }
    }
  }
  void judge(End& end, Mox::Name const* root, End& source, Time since, bool countsOrphans) {
    // The word does not wait for more late changes. `settle` compares once they have arrived.
    if (restless_ > 100) return;
    std::string const what = source.past.neverSo(*end.dir, root, since, countsOrphans);
    if (!what.empty()) {
      fail(end, std::string("is called whole") + (root ? "" : " altogether") + ", but unlike " +
                    source.dir->name().data() + what);
    }
  }

  // What the publisher does.

  std::vector<Ptr<Entity>> reach() {
    std::vector<Ptr<Entity>> all;
    auto const add = [&](Entity& entity) { all.emplace_back(&entity); };
    forTree(*ends_.front().dir, add);
    for (Ptr<Entity> const& entity : held_) forTree(*entity, add);
    return all;
  }
  void hold(Ptr<Entity> const& entity) {
    held_.push_back(entity);
    if (held_.size() > 4) held_.pop_front();
  }

  /// One that the publisher may change; else null.
  Mox::MoxAttr const* someAttributeOf(Entity& entity) {
    if (&entity == ends_.front().dir.get()) return nullptr;
    Mox::MoxAttr const* const attribute = someAttribute(random_, entity);
    return attribute && attribute->id != Entity::isNondestructingId ? attribute : nullptr;
  }
  void write(unsigned times) {
    for (; times > 0; --times) write(*random_.among(reach()));
  }
  void write(Entity& entity) {
    Mox::MoxAttr const* const attribute = someAttributeOf(entity);
    if (!attribute) return;
    Change change(random_, entity, *attribute);
    Ptr<Entity> const target = change.targetType() ? someTarget(*change.targetType()) : nullptr;
    Ptr<Entity> const old = entityAt(entity, *attribute, change.key());
    if (old && random_.oneIn(6)) hold(old);
    tell(ends_.front(), entity.fullName(), '.', change.text(),
         target ? " -> " + target->fullName() : "");
    apply(change, entity, target);
  }
  /// A new member gets settings, and members of its own.
  void apply(Change& change, Entity& entity, Ptr<Entity> const& target) {
    restless_ += restless_ > 0;
    change.apply(entity, target, [](Entity&) {});
    if (change.attribute.kind != Mox::MoxAttr::Kind::owned || change.removes) return;
    Ptr<Entity> const made = entityAt(entity, change.attribute, change.key());
    for (unsigned times = random_.below(5); times > 0; --times) write(*made);
  }
  Ptr<Entity> someTarget(Mox::TypeTable const& type) {
    std::vector<Ptr<Entity>> fit;
    for (Ptr<Entity> const& entity : reach()) {
      bool const isDirectory = entity == ends_.front().dir;
      if (!isDirectory && entity->fwkType()->table().isA(type)) fit.push_back(entity);
    }
    if (!fit.empty() && !random_.oneIn(8)) return random_.among(fit);
    return newEntity(type.make ? type : *roots_.front(), Mox::format("alone%u", ++orphans_));
  }

  Ptr<Entity> newEntity(Mox::TypeTable const& type, Mox::Name const& name) {
    return type.make(name, Arguments(random_, type).all().data());
  }
  Ptr<Entity> newRoot(unsigned index) {
    return newEntity(*roots_[index], Mox::format("root%u", index));
  }
  void publish(Ptr<Entity> const& root) {
    tell(ends_.front(), "publishes ", root->name());
    ends_.front().dir->entityIs(root);
  }
  void changeRoots() {
    Mox::Dir& dir = *ends_.front().dir;
    unsigned const index = random_.below(static_cast<unsigned>(roots_.size()));
    Mox::Name const name = Mox::format("root%u", index);
    Ptr<Entity>& out = out_[index];
    if (Ptr<Entity> const root = dir.entity(name)) {
      tell(ends_.front(), "takes out ", name);
      dir.entityDel(name);
      hold(out = root);
      if (random_.oneIn(2)) return;
    }
    publish(out && !random_.oneIn(3) ? out : newRoot(index));
    out = nullptr;
  }

  /// A member may be an entry of the directory, too. Each of those names means one entity: where a
  /// replica takes another one's place, its directory is not whole for a moment.
  void changeParts() {
    Mox::Dir& dir = *ends_.front().dir;
    Ptr<Entity> const part = random_.among(reach());
    Ptr<Entity> const owner = part->parent();
    if (!owner || owner.get() == &dir || part->name() == "") return;
    if (parts_.try_emplace(part->name(), part).first->second != part) return;
    bool const isIn = dir.entity(part->name()) == part;
    tell(ends_.front(), isIn ? "takes out " : "publishes ", part->fullName(), " by itself");
    isIn ? void(dir.entityDel(part->name())) : dir.entityIs(part);
  }

  // Connections.

  void step() {
    unsigned const lot = random_.below(200);
    End& end = ends_[1 + random_.below(static_cast<unsigned>(ends_.size()) - 1)];
    if (lot < 90) return write(1 + random_.below(random_.oneIn(8) ? 40 : 4));
    if (lot < 180) return move(end);
    if (lot < 184) return changeRoots();
    if (lot < 186) return changeParts();
    if (lot < 193) return cut(end);
    if (lot < 196) return settle();
    if (lot < 198) return neverRest(end);
    rest();
  }

  void connect(End& end) {
    auto const options = [&] {
      std::size_t const room =
          random_.oneIn(4) ? 1 << 16 : 1 + random_.below(random_.oneIn(2) ? 60 : 1000);
      return Connection::Options{.room = room};
    };
    Connection::Options const above = options(), here = options();
    tell(end, "connects to ", ends_[end.above].dir->name(), " with room ", here.room, ", there ",
         above.room);
    end.link = nullptr;
    end.connected = now_;
    end.next.clear();
    end.link = std::make_unique<Link>(ends_[end.above].dir, above, end.dir, here, trace_,
                                      end.offers.get());
    if (end.isUntold) end.link->down.saysNothingWhole();
  }
  void cut(End& end) {
    tell(end, "is cut off");
    end.link = nullptr;
  }
  void move(End& end) {
    if (!end.link) return connect(end);
    Wire& wire = random_.oneIn(4) ? end.link->up : end.link->down;
    for (unsigned times = 1 + random_.below(random_.oneIn(4) ? 40 : 4); times > 0; --times) {
      std::size_t const sent = random_.below(400);
      wire.send(sent);
      wire.receive(random_.below(400));
    }
  }
  /// Moves everything until no end has more to say. Those that believe they have all then do.
  void settle() {
    for (int round = 0, moved = true; moved && failure_.empty(); ++round) {
      if (round == 20000) fail(ends_.front(), "the talk never ends");
      moved = false;
      for (End& end : ends_) {
        for (Wire* const wire : wires(end)) {
          moved |= wire->send(everything);
          moved |= wire->receive(everything);
        }
      }
    }
    restless_ = 0;
    for (End& end : ends_) {
      if (&end != &ends_.front() && isAllWhole(end)) {
        judge(end, nullptr, ends_.front(), now_, true);
      }
      if (end.offers && end.offers->areTaken()) fail(end, "gives back what it has");
    }
  }
  static std::vector<Wire*> wires(End& end) {
    if (!end.link) return {};
    return {&end.link->down, &end.link->up};
  }

  bool isEverTold(End const& end) const {
    return &end == &ends_.front() || (!end.isUntold && isEverTold(ends_[end.above]));
  }
  bool isAllWhole(End const& end) const {
    bool isWhole = end.dir->isSynchronized();
    for (Mox::Dir::Entities::IteratorConst at(end.dir->entities()); at; at.advance()) {
      isWhole &= at->isSynchronized();
    }
    return isWhole;
  }

  /// The publisher makes a few changes for each record that is sent, over and over the same ones.
  void neverRest(End& end) {
    if (!isEverTold(end)) return;
    for (End* at = &end; at != &ends_.front(); at = &ends_[at->above]) {
      if (!at->link || random_.oneIn(2)) connect(*at);
    }
    struct Recurring {
      Ptr<Entity> entity;
      std::unique_ptr<Change> change;
      Ptr<Entity> target;
    };
    std::vector<Recurring> changes;
    for (unsigned tries = random_.below(12); tries > 0; --tries) {
      Ptr<Entity> const entity = random_.among(reach());
      Mox::MoxAttr const* const attribute = someAttributeOf(*entity);
      if (!attribute) continue;
      auto change = std::make_unique<Change>(random_, *entity, *attribute);
      change->removes = false;
      Ptr<Entity> const target = change->targetType() ? someTarget(*change->targetType()) : nullptr;
      tell(ends_.front(), "again and again: ", entity->fullName(), '.', change->text(),
           target ? " -> " + target->fullName() : "");
      changes.push_back({entity, std::move(change), target});
    }
    restless_ = std::max(restless_, 1u);
    unsigned const each = 1 + random_.below(3);
    std::size_t const part = random_.oneIn(3) ? 4096 : 40;  // some records, or about one
    // Those that the ends on the way have read.
    auto const records = [&] {
      std::uint64_t all = 0;
      for (End* at = &end; at != &ends_.front(); at = &ends_[at->above]) {
        all += at->link->replica.counters().received;
      }
      return all;
    };
    std::uint64_t const before = records();
    for (unsigned turn = 0; !isAllWhole(end) && failure_.empty();) {
      if (records() - before > 200'000) {
        return fail(end, "never hears that all is whole while the publisher does not rest");
      }
      for (unsigned i = 0; i < each; ++i) {
        if (changes.empty()) {
          write(1);
          continue;
        }
        Recurring const& next = changes[turn++ % changes.size()];
        apply(*next.change, *next.entity, next.target);
      }
      for (End& one : ends_) {
        for (Wire* const wire : wires(one)) {
          wire->send(part);
          wire->receive(everything);
        }
      }
    }
    tell(end, "has heard after ", records() - before, " records");
  }

  void rest() {
    tell(ends_.front(), "all come to rest");
    for (End& end : ends_) {
      if (&end != &ends_.front() && !end.link) connect(end);
    }
    settle();
    for (End& end : ends_) {
      if (&end == &ends_.front() || !isEverTold(end) || !failure_.empty()) continue;
      if (!isAllWhole(end)) fail(end, "never hears that all is whole");
      for (auto const& [name, words] : end.words) {
        if (isOpen(words) && words.back().heard < ends_[end.above].lost[name])
          fail(end, "has not heard that '" + name + "' was not whole for a while");
      }
    }
  }

  Types const roots_;
  Random random_;
  std::ostream* const trace_;
  Time now_ = 1;
  std::deque<End> ends_;                    // the publisher first, and each behind the one above it
  std::deque<Ptr<Entity>> held_;            // by the publisher, removed or not
  std::map<unsigned, Ptr<Entity>> out_;     // roots that are not published, by their numbers
  std::map<Mox::Name, Ptr<Entity>> parts_;  // the members that have been entries as well
  unsigned step_ = 0;
  unsigned orphans_ = 0;   // that were made so
  unsigned restless_ = 0;  // changes since the publisher stopped resting, until all has settled
  bool isJudging_ = true;
  std::string failure_;
};

}  // namespace test
