/*
 * Checks that Mox::now gives the steady clock's time in seconds, by reading that clock just before
 * and just after it.
 */
#include <gtest/gtest.h>

#include <chrono>

#include "Mox/base/Time.h"

namespace {

TEST(Now, IsTheMachinesMonotonicClock) {
  auto const steady = [] {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
  };
  constexpr double rounding = 1e-6;
  double const before = steady();
  double const now = Mox::now();
  EXPECT_GE(now, before - rounding);
  EXPECT_LE(now, steady() + rounding);
}

}  // namespace
