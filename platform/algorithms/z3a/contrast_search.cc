#include "platform/algorithms/z3a/contrast_search.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

constexpr float kLastStep = 0.01F;
constexpr float kAtEnd = 0.001F;
constexpr int kMaxSteps = 60;

// Far from the peak the curve is flat, and noise must not pass for a drop there.
constexpr double kDropRatio = 0.98;
constexpr double kPeakRatio = 1.05;

}  // namespace

ContrastSearch::ContrastSearch(float start, float first_step)
    : start_(start), position_(start), step_(start > 0.5F ? -first_step : first_step), best_position_(start) {}

void ContrastSearch::Advance(double contrast) {
  if (contrast > best_) {
    best_ = contrast;
    best_position_ = position_;
  }
  worst_ = std::min(worst_, contrast);
  const bool at_near_end = position_ < kAtEnd;
  const bool at_far_end = position_ > 1 - kAtEnd;
  saw_near_end_ |= at_near_end;
  saw_far_end_ |= at_far_end;

  if (contrast < best_since_turn_ * kDropRatio || (step_ < 0 ? at_near_end : at_far_end)) {
    step_ /= -2;
    best_since_turn_ = 0;
  }
  best_since_turn_ = std::max(best_since_turn_, contrast);

  const bool is_flat = saw_near_end_ && saw_far_end_ && !found_peak();
  done_ = std::abs(step_) < kLastStep || is_flat || ++steps_taken_ > kMaxSteps;
  if (done_) {
    position_ = found_peak() ? best_position_ : start_;
  } else {
    position_ = std::clamp(position_ + step_, 0.0F, 1.0F);
  }
}

bool ContrastSearch::found_peak() const { return best_ > worst_ * kPeakRatio; }

}  // namespace rezaz::z3a
