#include "platform/algorithms/z3a/contrast_search.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rezaz::z3a {
namespace {

constexpr float kCoarseStep = 0.1F;
constexpr float kLastStep = 0.01F;
constexpr float kAtEnd = 0.001F;
constexpr int kMostSteps = 45;    // a subject that keeps changing is never found
constexpr int kFarthestPeak = 5;  // steps from a turn; one that is farther has moved, or noise had passed for a drop

// Far from the peak the curve is flat, and noise must not pass for a drop there.
constexpr double kDropRatio = 0.98;

}  // namespace

ContrastSearch::ContrastSearch(float start, float reach)
    : start_(start),
      reach_(reach),
      near_end_(std::max(start - reach, 0.0F)),
      far_end_(std::min(start + reach, 1.0F)),
      position_(start),
      step_(std::copysign(std::min(reach / 2, kCoarseStep), 0.5F - start)) {}

void ContrastSearch::Advance(double contrast) {
  if (IsOfAnotherSubject(contrast)) {
    const int steps = steps_;
    *this = ContrastSearch(position_);
    steps_ = steps;
  }
  last_ = {position_, contrast};
  const bool rises = contrast * kDropRatio > best_.contrast;
  if (contrast > best_.contrast) best_ = last_;
  highest_ = std::max(highest_, contrast);
  worst_ = std::min(worst_, contrast);
  const bool drops = found_peak() && contrast < best_.contrast * kDropRatio;

  // A peak at the end of the reach lies beyond it.
  if (found_peak() && best().position == position_) {
    if (position_ < near_end_ + kAtEnd) near_end_ = std::max(near_end_ - reach_, 0.0F);
    if (position_ > far_end_ - kAtEnd) far_end_ = std::min(far_end_ + reach_, 1.0F);
  }
  const bool at_near_end = position_ < near_end_ + kAtEnd;
  const bool at_far_end = position_ > far_end_ - kAtEnd;
  saw_near_end_ |= at_near_end;
  saw_far_end_ |= at_far_end;

  ++steps_;
  if (drops || (step_ < 0 ? at_near_end : at_far_end)) {
    step_ /= found_peak() ? -2 : -1;
    best_before_turn_ = std::exchange(best_, Sight());
    rising_steps_ = level_steps_ = 0;
  } else if (!rises) {
    ++level_steps_;
  } else if (level_steps_ = 0; ++rising_steps_ > kFarthestPeak) {
    step_ = std::clamp(2 * step_, -kCoarseStep, kCoarseStep);
  }

  const bool is_flat = found_peak() ? level_steps_ > kFarthestPeak : saw_near_end_ && saw_far_end_;
  done_ = std::abs(step_) < kLastStep || is_flat || steps_ > kMostSteps;
  if (done_) {
    position_ = found_peak() ? best().position : start_;
  } else {
    position_ = std::clamp(position_ + step_, near_end_, far_end_);
  }
}

// Between neighbouring places the contrast of one changes by no more than a third, and within a tenth of the way by
// less than four times.
bool ContrastSearch::IsOfAnotherSubject(double contrast) const {
  const double most = 1.3 + 250 * std::pow(position_ - last_.position, 2);
  return last_.contrast > 0 && std::max(contrast, last_.contrast) > most * std::min(contrast, last_.contrast);
}

}  // namespace rezaz::z3a
