/*
 * Checks the conversion to poll() timeouts against a table of durations.
 */
#include "rezaz/api/time/time.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(TimeTest, APollTimeoutIsNeverShorterThanAskedNorInfiniteByAccident) {
  // Hours(1000) is 3.6 billion milliseconds, more than an int holds. It must stop at INT_MAX,
  // since a negative value would make poll() wait forever.
  const std::pair<Duration, int> kCases[] = {{Nanoseconds(1), 1},     {Milliseconds(5), 5},     {ZeroDuration(), 0},
                                             {-Milliseconds(1), 0},   {-InfiniteDuration(), 0}, {Hours(1000), INT_MAX},
                                             {InfiniteDuration(), -1}};
  for (const auto& [timeout, milliseconds] : kCases) EXPECT_EQ(ToUnixPollTimeout(timeout), milliseconds) << timeout;
}

}  // namespace
}  // namespace rezaz
