/*
 * Runs a 30 FPS throttler, whose shortest interval is about 31,667 µs: 31,600 is too early, 31,700
 * passes, and 65,000 passes as it comes 33,300 after that.
 */
#include "rezaz/utils/fps_throttler.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

TEST(FpsThrottlerTest, CountsFromTheLastAcceptedFrameAndForgivesJitter) {
  FpsThrottler throttler(30);
  const std::pair<int64_t, bool> kMicrosecondsAndDropped[] = {{0, false},      {16'000, true}, {31'600, true},
                                                              {31'700, false}, {48'000, true}, {65'000, false}};
  for (const auto [time, dropped] : kMicrosecondsAndDropped)
    EXPECT_EQ(throttler.ShouldThrottle(time * 1000), dropped) << time;
}

}  // namespace
}  // namespace rezaz
