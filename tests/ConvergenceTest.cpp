// Whatever happens to the connection and whatever reactors do, a replica ends up equal to its
// publisher.

#include <gtest/gtest.h>

#include <deque>
#include <iostream>

#include "Mox/log/Connection.h"
#include "Stp/StpConfig.h"
#include "tests/RandomModel.h"

namespace {

using Mox::make;
using Mox::Ptr;
using Mox::NboAttrLog::Connection;
using test::Random;

/// Hears every change of one entity and does what reactors do to trouble a library.
class Meddler : public Mox::Entity::NotifieeConst {
 public:
  Meddler(Random& random, Mox::Entity& entity) : random_(random) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierIs(Ptr<Mox::PtrInterface const>(&entity));
  }

 protected:
  void changed(Mox::AttributeId id, void const*) override {
    Mox::Entity* const entity = moxNotifier();
    if (id == Mox::Entity::zeroReferences || depth_ > 0 || !random_.oneIn(4)) return;
    if (random_.oneIn(8)) return isRegisteredNotifieeIs(false);
    if (random_.oneIn(4)) throw std::runtime_error("a reactor that fails");
    auto const& table = entity->fwkType()->table();
    auto const& attribute = table.attributes[random_.below(
        static_cast<unsigned>(std::max<std::size_t>(table.attributes.size(), 1)))];
    ++depth_;
    try {
      test::change(random_, *entity, attribute, {});
    } catch (Mox::NameInUseException const&) {
    }
    --depth_;
  }

 private:
  Random& random_;
  static int depth_;
};
int Meddler::depth_ = 0;

/// A publisher, its replica, and the worst connection between them.
class Network {
 public:
  explicit Network(unsigned seed) : random(seed) {
    auto const modes = Stp::portModeConfigFactory("modes");
    published->entityIs(make<Stp::PortConfig>("Et1"));
    published->entityIs(make<Stp::StpiConfig>("Mst"));
    published->entityIs(make<Stp::StpiConfig>("Vl10"));
    published->entityIs(modes);
    unpublished->mstiPortConfigIs("hidden");
  }

  void changeSomething(Mox::Dir& side) {
    std::vector<Ptr<Mox::Entity>> entities;
    test::forTree(side, [&](Mox::Entity& entity) { entities.emplace_back(&entity); });
    if (entities.size() < 2) return;  // no replicas yet
    std::deque<Ptr<Mox::Entity>>& old = old_[&side == replicas.get()];
    Ptr<Mox::Entity> const entity =
        entities[1 + random.below(static_cast<unsigned>(entities.size() - 1))];
    // References may lead to members that are here, that are gone, that no log announces.
    entities.push_back(unpublished->mstiPortConfig("hidden"));
    entities.insert(entities.end(), old.begin(), old.end());
    if (random.oneIn(8)) {
      old.push_back(entities[random.below(static_cast<unsigned>(entities.size()))]);
      if (old.size() > 4) old.pop_front();
    }
    std::vector<Mox::MoxAttr const*> attributes;
    entity->fwkType()->table().forEach(
        [&](Mox::MoxAttr const& attribute) { attributes.push_back(&attribute); });
    try {
      test::change(random, *entity,
                   *attributes[random.below(static_cast<unsigned>(attributes.size()))], entities);
    } catch (Mox::NameInUseException const&) {  // a reactor has made the member again
    }
  }

  void meddle(Mox::Dir& side) {
    test::forTree(side, [&](Mox::Entity& entity) {
      if (random.oneIn(20)) meddlers_.push_back(make<Meddler>(random, entity));
    });
    if (meddlers_.size() > 50) meddlers_.erase(meddlers_.begin(), meddlers_.begin() + 25);
  }

  void connect() {
    Connection::Options options;
    options.room = 1 + random.below(600);
    a_.reset();
    b_.reset();
    a_ = std::make_unique<Connection>(published, nullptr, options);
    b_ = std::make_unique<Connection>(nullptr, replicas, options);
  }
  void cut() {
    a_.reset();
    b_.reset();
  }
  bool isUp() const { return a_ != nullptr; }

  /// Moves some of the bytes that wait; returns how many.
  std::size_t move(unsigned most) {
    std::size_t moved = 0;
    for (auto [from, to] : {std::pair(a_.get(), b_.get()), std::pair(b_.get(), a_.get())}) {
      auto const bytes = from->toSend();
      std::size_t const size = std::min<std::size_t>(bytes.size(), most ? random.below(most) : ~0u);
      std::vector<unsigned char> const copy(bytes.begin(), bytes.begin() + static_cast<long>(size));
      from->sentIs(size);
      to->receivedIs(copy);
      moved += size;
    }
    EXPECT_FALSE(a_->isClosed() || b_->isClosed());
    return moved;
  }
  void settle() {
    meddlers_.clear();
    for (int round = 0; round < 2; ++round) {
      int moves = 0;
      while (move(0) != 0) ASSERT_LT(++moves, 10000) << "the ends never agree";
      for (auto& old : old_) old.clear();
    }
  }

  std::string describe(Mox::Dir& side) const {
    return test::describe(side, [&](Mox::Entity const& target) {
      for (Ptr<Mox::Entity> holder = target.parent(); holder; holder = holder->parent()) {
        if (holder == &side) return true;
      }
      return false;
    });
  }

  Random random;
  Ptr<Mox::Dir> const published = make<Mox::Dir>("published");
  Ptr<Mox::Dir> const replicas = make<Mox::Dir>("replicas");
  Ptr<Stp::MstiConfig> const unpublished = make<Stp::MstiConfig>("hidden", Stp::InstanceId(1));

 private:
  std::deque<Ptr<Mox::Entity>> old_[2];  // that each end still holds
  std::vector<Ptr<Meddler>> meddlers_;
  std::unique_ptr<Connection> a_;
  std::unique_ptr<Connection> b_;
};

std::string withoutFirstLine(std::string const& text) { return text.substr(text.find('\n')); }

void converge(unsigned seed, int steps, bool bothWrite) {
  SCOPED_TRACE("seed " + std::to_string(seed));
  Network network(seed);
  for (int step = 0; step < steps; ++step) {
    if (!network.isUp() || network.random.oneIn(150)) {
      network.cut();
      for (int i = network.random.below(20); i > 0; --i)
        network.changeSomething(*network.published);
      network.connect();
    }
    network.changeSomething(*network.published);
    if (bothWrite && network.random.oneIn(2)) network.changeSomething(*network.replicas);
    if (network.random.oneIn(3)) network.move(300);
    if (network.random.oneIn(10)) {
      network.meddle(*network.published);
      network.meddle(*network.replicas);
    }
  }
  network.settle();
  ASSERT_EQ(withoutFirstLine(network.describe(*network.published)),
            withoutFirstLine(network.describe(*network.replicas)));
}

void convergeOften(bool bothWrite) {
  char const* const given = std::getenv("STP_SEED");
  if (given) return converge(static_cast<unsigned>(std::stoul(given)), 600, bothWrite);
  unsigned const first = std::random_device()();
  std::cout << "STP_SEED=" << first << " and the 49 after it\n";
  for (unsigned i = 0; i < 50 && !testing::Test::HasFatalFailure(); ++i) {
    converge(first + i, 600, bothWrite);
  }
}

TEST(Convergence, AReplicaEndsUpEqualToItsPublisher) { convergeOften(false); }
TEST(Convergence, TwoEndsThatBothWriteEndUpEqual) { convergeOften(true); }

}  // namespace
