/*
 * Checks how counted pointers and the objects they point to agree on when an object ends. A Probe
 * raises a counter of the fixture from its destructor, so a test can tell whether the object is
 * gone even after dropping its last pointer. Hooks on the Probe run when it is told of zero
 * references and inside its destructor, which lets a test take references or set marks at those
 * moments. Further tests cover counting under several threads, pointers to uncounted types and the
 * names of type objects.
 */
#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "Mox/entity/Dir.h"
#include "Mox/type/Type.h"
#include "tests/Traced.h"

namespace Mox {
namespace {

/// Tells of its end, and does what a test asks of it while it ends.
class Probe : public PtrInterface {
 public:
  explicit Probe(int& destroyed) : destroyed_(destroyed) {}
  ~Probe() override {
    if (inDestructor) inDestructor(this);
    ++destroyed_;
  }

  void zeroReferencesIs(bool) override {
    ++told;
    if (atZero) atZero(this);
  }

  std::function<void(Probe*)> atZero;
  std::function<void(Probe*)> inDestructor;
  int told = 0;

 private:
  int& destroyed_;
};

class Special : public Probe {
  using Probe::Probe;
};

class MoxObject : public testing::Test {
 protected:
  // Stays ahead of probe_: members end in reverse order, and a probe still held at teardown writes
  // to this counter.
  int destroyed_ = 0;
  Ptr<Probe> probe_ = make<Probe>(destroyed_);
};

TEST_F(MoxObject, LivesAsLongAsItsReferences) {
  EXPECT_EQ(probe_->references(), 1u);
  {
    Ptr<Probe> const plain(probe_.get());
    Ptr<PtrInterface const> base = plain;
    EXPECT_EQ(probe_->references(), 3u);
    EXPECT_EQ(Ptr<Probe const>(base), probe_.get());
    // The object is a Probe but no Special, so this conversion gives null.
    EXPECT_EQ(Ptr<Special const>(base), nullptr);
    Ptr<PtrInterface const> const moved = std::move(base);
    // The move hands its reference over, so the holders are probe_, plain and moved.
    EXPECT_EQ(probe_->references(), 3u);
    probe_ = *&probe_;
  }
  EXPECT_EQ(probe_->references(), 1u);
  EXPECT_EQ(destroyed_, 0);
  probe_ = nullptr;
  EXPECT_EQ(destroyed_, 1);
}

TEST_F(MoxObject, OutlivesItsReferencesWhileMarkedNonDestructing) {
  Probe* const plain = probe_.get();
  plain->isNondestructingIs(true);
  EXPECT_EQ(plain->references(), 1u);
  probe_ = nullptr;
  EXPECT_EQ(plain->references(), 0u);
  EXPECT_EQ(destroyed_, 0);

  plain->moxMarkedForDeletionIs(true);  // a mark of its own, which ends nothing
  EXPECT_TRUE(plain->moxMarkedForDeletion());
  EXPECT_TRUE(plain->isNondestructing());

  plain->isNondestructingIs(false);
  EXPECT_EQ(destroyed_, 1);
}

// Those who hear of an object's end may take references to it.
TEST_F(MoxObject, EndsOnceWhateverItsListenersDo) {
  auto const takeAndDrop = [](Probe* probe) {
    // Each round takes the count from zero to one and back, which must not start a second end.
    for (int i = 0; i < 2; ++i) Ptr<Probe> const taken(probe);
  };
  probe_->atZero = takeAndDrop;
  probe_->inDestructor = takeAndDrop;
  probe_ = nullptr;
  EXPECT_EQ(destroyed_, 1);

  Ptr<Probe> kept;
  probe_ = make<Probe>(destroyed_);
  probe_->atZero = [&](Probe* probe) { kept = probe; };
  probe_ = nullptr;
  EXPECT_EQ(destroyed_, 1);
  EXPECT_EQ(kept->references(), 1u);
  EXPECT_EQ(kept->told, 1);
  kept = nullptr;
  EXPECT_EQ(destroyed_, 2);

  // They may also mark it; then it comes to another end, which they hear of.
  int heard = 0;
  probe_ = make<Probe>(destroyed_);
  Probe* const plain = probe_.get();
  // The first notice sets the mark and so keeps the object; the second passes false and lets it
  // end.
  plain->atZero = [&](Probe* probe) { probe->isNondestructingIs(++heard == 1); };
  probe_ = nullptr;
  EXPECT_EQ(destroyed_, 2);
  plain->isNondestructingIs(false);
  EXPECT_EQ(destroyed_, 3);
  EXPECT_EQ(heard, 2);
}

TEST_F(MoxObject, CountsAndTracesAcrossThreadsWhenAsked) {
  VFPtrInterface::enableThreadSafePointers = true;
  test::Traced const traced;
  String8 const text = "shared";
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 100000; ++n) {
        Ptr<Probe> const taken = probe_;
        String8 const copy = text;
        // Of 100000 rounds, 6250 get past this, so four threads write 25000 lines of 5 bytes,
        // 125000 in all.
        if (n % 16 != 0) continue;
        make<Dir>("a thread's own")->entityIs(make<Dir>("its member"));
        trace("line");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  VFPtrInterface::enableThreadSafePointers = false;
  EXPECT_EQ(probe_->references(), 1u);
  EXPECT_EQ(text, "shared");
  EXPECT_EQ(traced.view().size(), 4 * 100000 / 16 * std::string_view("line\n").size());
}

TEST(MoxPtr, CountsNothingOnUncountedTypes) {
  struct Layout : NrcPtrInterface {
    unsigned char byte = 3;
  };
  static_assert(sizeof(Layout) == 1);
  Layout layout;
  Ptr<Layout> const pointer(&layout);
  Ptr<Layout const> const copy = pointer;
  EXPECT_EQ(copy->byte, 3);
}

TEST(MoxType, FrameworkTypesHaveTypeObjectsOfTheirOwn) {
  EXPECT_EQ(PtrInterface::_fwkType()->name(), "PtrInterface");
  EXPECT_EQ(NrcPtrInterface::_fwkType()->name(), "NrcPtrInterface");
  EXPECT_EQ(Name::_fwkType()->name(), "Name");
}

}  // namespace
}  // namespace Mox
