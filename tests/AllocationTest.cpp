// A change allocates nothing: not in the setter, not for reactors, and at neither end of a log.

#include <atomic>

#include "tests/LogFixture.h"

// The address sanitizer has an allocator of its own, which checks more than this one.
#ifndef __SANITIZE_ADDRESS__

namespace {
std::atomic<std::size_t> allocations;
}

// It stands in for the C library's in the whole test program, and operator new calls it too.
extern "C" void* __libc_malloc(std::size_t size);
extern "C" [[gnu::visibility("default")]] void* malloc(std::size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}

namespace {

using namespace test;

std::size_t allocated(auto&& action) {
  std::size_t const before = allocations;
  action();
  return allocations - before;
}

struct Watch : Stp::PortConfig::Notifiee {
  void onExtPathCost() override { heard += "ExtPathCost "; }
  void onMcheckVer() override { heard += "McheckVer "; }
  void onPortHelloTime() override { ++hellos; }
  std::string heard;
  int hellos = 0;
};

class Allocation : public LogTest {
 protected:
  Ptr<Stp::PortConfig> const port = make<Stp::PortConfig>("Et1");
};

TEST_F(Allocation, NoneForSettersAndReactors) {
  Ptr<Stp::PortConfigBase> const base = port;
  auto const changes = [&](std::uint32_t value) {
    return allocated([&] {
      base->extPathCostIs(Stp::PathCost(value));
      port->linkPathCostIs(Stp::PathCost(value));
      port->addrIs(Movra::EthAddr({0, 0, 0, 0, 0, static_cast<unsigned char>(value)}));
      port->rateLimitIntervalIs(value);
      port->mcheckVerInc(static_cast<std::uint16_t>(value));
    });
  };
  EXPECT_EQ(allocated([] { Mox::String8("text"); }), 1u);  // the library's count as well
  EXPECT_EQ(changes(3), 0u);
  auto const watch = Mox::watch<Watch>(port);
  watch->heard.reserve(100);
  EXPECT_EQ(changes(4), 0u);
  EXPECT_EQ(watch->heard, "ExtPathCost McheckVer ");
}

TEST_F(Allocation, NoneForComparisonsOfTexts) {
  Mox::Name const name = "Ethernet1/1";
  std::string const text = "Ethernet1/2";
  std::string_view const view = text;
  EXPECT_EQ(allocated([&] {
              EXPECT_TRUE(name != text && name != view && name != "Ethernet1/2");
              EXPECT_TRUE(name < text && name < view && name < "Ethernet1/2");
            }),
            0u);
}

TEST_F(Allocation, NoneForAChangeAtEitherEndOfALog) {
  published->entityIs(port);
  connect();
  sync();
  auto const watch = Mox::watch<Watch>(replicas->entity("Et1"));
  auto const change = [&](int times) {
    for (int i = 0; i < times; ++i) {
      port->portHelloTimeIs(port->portHelloTime() % 10 + 1);
      port->restrictedRoleIs(!port->restrictedRole());
      if (i % 16 != 15) continue;
      auto const bytes = publisher->toSend();  // the fixture's verbs would copy them
      replica->receivedIs(bytes);
      publisher->sentIs(bytes.size());
    }
  };
  change(160);  // the buffers grow
  EXPECT_EQ(allocated([&] { change(1600); }), 0u);
  EXPECT_EQ(watch->hellos, 1760);
}

}  // namespace

#endif
