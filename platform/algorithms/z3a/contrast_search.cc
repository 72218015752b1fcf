#include "platform/algorithms/z3a/contrast_search.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

constexpr float kCoarseStep = 0.1F;
constexpr float kLastStep = 0.01F;
constexpr float kAtEnd = 0.001F;
constexpr int kMaxSteps = 30;
constexpr int kFarthestPeak = 5;  // steps from a turn; one that is farther has moved, or noise had passed for a drop

// Far from the peak the curve is flat, and noise must not pass for a drop there.
constexpr double kDropRatio = 0.98;
constexpr double kPeakRatio = 1.1;

}  // namespace

ContrastSearch::ContrastSearch(float start, float reach)
    : start_(start),
      near_end_(std::max(start - reach, 0.0F)),
      far_end_(std::min(start + reach, 1.0F)),
      position_(start),
      first_step_(std::min(reach / 2, kCoarseStep)),
      step_(start > 0.5F ? -first_step_ : first_step_),
      best_position_(start) {}

void ContrastSearch::Advance(double contrast) {
  if (contrast > best_) {
    best_ = contrast;
    best_position_ = position_;
  }
  worst_ = std::min(worst_, contrast);
  const bool at_near_end = position_ < near_end_ + kAtEnd;
  const bool at_far_end = position_ > far_end_ - kAtEnd;
  saw_near_end_ |= at_near_end;
  saw_far_end_ |= at_far_end;

  const bool drops = contrast < best_since_turn_ * kDropRatio;
  if (drops || (step_ < 0 ? at_near_end : at_far_end)) {
    step_ /= drops || found_peak() ? -2 : -1;
    best_since_turn_ = 0;
    steps_since_turn_ = 0;
  } else if (++steps_since_turn_ > kFarthestPeak) {
    step_ = std::clamp(2 * step_, -first_step_, first_step_);
  }
  best_since_turn_ = std::max(best_since_turn_, contrast);

  const bool is_flat = saw_near_end_ && saw_far_end_ && !found_peak();
  done_ = std::abs(step_) < kLastStep || is_flat || ++steps_taken_ > kMaxSteps;
  if (done_) {
    position_ = found_peak() ? best_position_ : start_;
  } else {
    position_ = std::clamp(position_ + step_, near_end_, far_end_);
  }
}

bool ContrastSearch::found_peak() const { return best_ > worst_ * kPeakRatio; }

}  // namespace rezaz::z3a
