#include "rezaz/api/log/log.h"

#include <gtest/gtest.h>

#include <thread>

#include "rezaz/api/test_support/log_capture.h"

namespace rezaz {
namespace {

TEST(LogRateLimiterTest, ReportsWhatItHeldBack) {
  LogRateLimiter limiter(5);
  std::ostringstream text;
  for (const int second : {100, 101, 104, 107, 111, 112}) {
    if (const auto report = limiter.CountAt(second)) text << *report;
  }
  EXPECT_EQ(text.str(), "1 calls in 0 sec(s): 3 calls in 7 sec(s): 2 calls in 5 sec(s): ");
}

TEST(LogRateLimiterTest, OnePlaceWritesOnceWhateverTheThread) {
  const LogCapture log;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([] { LOG_EVERY_N_SEC(WARNING, 3600) << "late"; });
  }
  EXPECT_EQ(std::ranges::count(log.text(), '\n'), 1);
}

}  // namespace
}  // namespace rezaz
