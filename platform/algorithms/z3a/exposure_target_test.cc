#include "platform/algorithms/z3a/exposure_target.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <functional>

namespace rezaz::z3a {
namespace {

// What a scene wants of a frame that has that exposure. Both in stops.
using Scene = std::function<double(int frame, double exposure)>;

// Exposure as the sensor has it: each frame is measured when the next ones are under way.
class Loop {
 public:
  double Run(const Scene& scene, int frames) {
    for (int i = 0; i < frames; ++i) {
      const double measured = under_way_.front();
      under_way_.pop_front();
      const double error = target_.Find(measured, scene(frame_++, measured)) - exposure_;
      if (std::abs(error) >= target_.resting_error()) exposure_ += std::clamp(error / 2, -1.0, 1.0);
      under_way_.push_back(exposure_);
    }
    return exposure_;
  }

 private:
  ExposureTarget target_;
  double exposure_ = 0;
  std::deque<double> under_way_ = {0, 0, 0, 0};
  int frame_ = 0;
};

// The light goes up and down, also soon and the same way again.
TEST(ExposureTargetTest, EveryStepOfTheLightIsFollowedAtOnce) {
  const auto steady = [](int, double) { return 0; };
  const auto flickers = [](int frame, double) { return frame % 2 == 0 ? 0.3 : -0.3; };
  const auto leaps = [](int, double exposure) { return exposure < 0 ? 0.6 : -0.2; };
  for (const Scene& scene : {Scene(steady), Scene(flickers), Scene(leaps)}) {
    Loop loop;
    loop.Run(scene, 60);
    for (const double light : {3.0, 0.0, -2.0, -4.0, -3.0, 0.0, 0.4}) {
      const auto lit = [&](int frame, double exposure) { return light + scene(frame, exposure - light); };
      loop.Run(lit, 20);
      EXPECT_NEAR(loop.Run(lit, 10), light, 0.15);
    }
  }
}

// What was too bright or too dark just before says nothing about the light now.
TEST(ExposureTargetTest, LightThatChangesAgainBeforeExposureHasSettledIsFollowed) {
  for (const int frames : {3, 6, 9, 12}) {
    for (const double last : {1.0, 2.0, 0.0}) {
      Loop loop;
      for (const double light : {2.0, -1.0}) loop.Run([&](int, double) { return light; }, frames);
      EXPECT_NEAR(loop.Run([&](int, double) { return last; }, 30), last, 0.1) << frames << " frames, then " << last;
    }
  }
}

TEST(ExposureTargetTest, ThePictureStandsStillWhereTheWishLeaps) {
  for (const double leap : {0.2, 0.3, 0.8, 1.5}) {
    const auto scene = [&](int, double exposure) { return exposure < 0 ? 0.7 * leap : -0.3 * leap; };
    Loop loop;
    const double settled = loop.Run(scene, 40);
    for (int i = 0; i < 100; ++i) EXPECT_NEAR(loop.Run(scene, 1), settled, 0.025);
  }
}

}  // namespace
}  // namespace rezaz::z3a
