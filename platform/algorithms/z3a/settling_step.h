#pragma once

#include <algorithm>
#include <cmath>
#include <utility>

namespace rezaz::z3a {

// How far exposure moves towards what the scene wants. What it wants should not depend on the exposure, but leaps where
// one saturates a part of the scene, such as all stripes of a fence. Then the wish is now above and now below, for
// ever, and the picture would pulsate: with each turn the steps become smaller, until nobody sees them. An error that
// is clearly larger than those at the turns comes from another scene.
class SettlingStep {
 public:
  // Both in stops.
  double Take(double error) {
    const bool rises = error > 0;
    const bool turns = rises != std::exchange(rises_, rises);
    steps_since_turn_ = turns ? 0 : steps_since_turn_ + 1;
    if (divisor_ >= kKnownDivisor && IsOfNewScene(error)) {
      divisor_ = kLeastDivisor;
      swing_ = 0;
    } else if (turns) {
      divisor_ = std::min(2 * divisor_, kMostDivisor);
      swing_ = std::max(swing_, std::abs(error));
    } else if (steps_since_turn_ > kLongestSwing) {
      divisor_ = std::max(divisor_ / 2, kLeastDivisor);
    }
    return error / divisor_;
  }

  // It has arrived at a leap, where it stays.
  bool has_settled(double error) const { return divisor_ >= kSettledDivisor && !IsOfNewScene(error); }

 private:
  static constexpr int kLeastDivisor = 2;
  static constexpr int kKnownDivisor = 8;  // there has been a turn on either side of the leap
  static constexpr int kSettledDivisor = 16;
  static constexpr int kMostDivisor = 256;
  static constexpr int kLongestSwing = 12;  // frames; the sensor is late by some

  bool IsOfNewScene(double error) const { return std::abs(error) > 1.25 * swing_ + 0.1; }

  int divisor_ = kLeastDivisor;
  int steps_since_turn_ = 0;
  double swing_ = 0;  // the largest error at a turn
  bool rises_ = false;
};

}  // namespace rezaz::z3a
