#include "platform/algorithms/roi_tracking/roi_tracker.h"

#include <cmath>
#include <vector>

#include "gtest/gtest.h"

namespace rezaz {
namespace {

constexpr int kWidth = 320;
constexpr int kHeight = 240;

// A bright disc before a grey checker.
struct Picture {
  Picture(float x, float y) : luma(kWidth * kHeight) {
    for (int row = 0; row < kHeight; ++row) {
      for (int column = 0; column < kWidth; ++column) {
        const bool in_disc = std::hypot(column - x, row - y) < 30;
        luma[row * kWidth + column] = in_disc ? 200 : (row / 10 + column / 10) % 2 == 0 ? 80 : 110;
      }
    }
    frame = {.width = kWidth, .height = kHeight, .y = {luma.data(), kWidth, 1}};
  }
  std::vector<uint8_t> luma;
  TrackerFrame frame;
};

TEST(RoiTrackerTest, FollowsTheSubjectUntilItIsLost) {
  const auto tracker = RoiTracker::CreateTracker({}, 5);
  TrackerRoi roi = {.x = 100, .y = 80, .width = 60, .height = 60, .confidence = 1};
  ASSERT_TRUE(tracker->StartTracking(Picture(130, 110).frame, roi));
  for (int i = 1; i <= 60; ++i) {  // slow and fast
    const float x = 130 + 60 * std::sin(i * 0.05f);
    const float y = 110 + 0.3f * i;
    ASSERT_TRUE(tracker->UpdateRoi(Picture(x, y).frame, roi));
    ASSERT_GT(roi.confidence, 0.5f) << i;
    EXPECT_NEAR(roi.x + 30, x, 3) << i;
    EXPECT_NEAR(roi.y + 30, y, 3) << i;
  }
  ASSERT_TRUE(tracker->UpdateRoi(Picture(-100, -100).frame, roi));
  EXPECT_EQ(roi.width, 0);
  EXPECT_FALSE(tracker->UpdateRoi({}, roi));
}

}  // namespace
}  // namespace rezaz
