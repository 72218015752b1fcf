#pragma once

#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

namespace rezaz::z3a {

// Where exposure is to go. What a scene wants should not depend on the exposure, but leaps where one saturates a part
// of the scene, such as all stripes of a fence. Then the wish is now above and now below, for ever, as it is under a
// lamp that flickers, and the picture would pulsate. So an exposure that has just been found too bright, or too dark,
// is a limit, and both limits close in on each other. But a wish that goes further than those before it comes from
// another scene, and is followed at once; so does one that a limit has held back for long without a turn.
class ExposureTarget {
 public:
  // For a frame that had the exposure `measured` and wants `wanted`. All in stops.
  double Find(double measured, double wanted) {
    const bool rests = std::abs(wanted - measured) < kRestingError;
    const bool rises = rests ? rises_ : wanted > measured;
    if (rises != std::exchange(rises_, rises)) followed_frames_ = held_frames_ = 0;
    if (++followed_frames_ > kLongestSwing || held_frames_ > kLongestHold) findings_ = {};
    is_held_ = false;
    if (rests) return wanted;

    const double sign = rises ? 1 : -1;
    Finding& same = findings_[rises];
    Finding& opposite = findings_[!rises];
    if (!same.wanted || sign * (wanted - *same.wanted) > kNewScene) {
      same.wanted = wanted;
      opposite.limit.reset();
    }
    same.wanted = std::lerp(*same.wanted, wanted, kForgetting);
    same.limit = measured;
    if (!opposite.limit || sign * (wanted - *opposite.limit) <= 0) return wanted;

    followed_frames_ = 0;
    ++held_frames_;
    is_held_ = true;
    *opposite.limit += sign * kWidening;
    return std::midpoint(measured, *opposite.limit);
  }

  // Exposure stays while it is nearer than that to the latest target. Between limits it never rests for long, so there
  // it moves in steps that nobody sees.
  double resting_error() const { return is_held_ ? kHeldRestingError : kRestingError; }

 private:
  // Of the frames that were too bright, or too dark.
  struct Finding {
    std::optional<double> wanted;  // about the furthest
    std::optional<double> limit;   // the latest one's own exposure
  };

  // In stops.
  static constexpr double kRestingError = 0.05;
  static constexpr double kHeldRestingError = 0.02;
  static constexpr double kNewScene = 0.1;
  static constexpr double kWidening = 0.004;  // for each frame that wants more, since a scene may change slowly

  static constexpr double kForgetting = 0.25;

  // In frames; the sensor is late by some.
  static constexpr int kLongestSwing = 12;
  static constexpr int kLongestHold = 20;  // the widening limit has passed the leap by then, if there is one

  std::array<Finding, 2> findings_;
  int followed_frames_ = 0;  // since the last turn or limit
  int held_frames_ = 0;      // by a limit, since the last turn
  bool rises_ = false;
  bool is_held_ = false;  // the latest target is between two limits
};

}  // namespace rezaz::z3a
