#include "rezaz/core/retiming/response_rate_window.h"

#include <gtest/gtest.h>

namespace rezaz {
namespace {

constexpr int64_t kSecond = 1'000'000'000;

TEST(ResponseRateWindowTest, ReportsWhatCameAfterTheResponseThatOpenedIt) {
  ResponseRateWindow window;
  EXPECT_FALSE(window.Count(false, 10 * kSecond));
  EXPECT_FALSE(window.Count(true, 12 * kSecond));
  EXPECT_EQ(::testing::PrintToString(window.Count(false, 14 * kSecond).value()),
            "Over the past 4s there were 2 responses sent and 1 of them had no error. FPS: 0.5 Non-error FPS: 0.25");
  EXPECT_FALSE(window.Count(false, 15 * kSecond));
  EXPECT_EQ(window.Close(15 * kSecond).value().responses, 1);
  EXPECT_FALSE(window.Close(16 * kSecond));
}

}  // namespace
}  // namespace rezaz
