#include "platform/algorithms/z3a/contrast_search.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

// Of the lens's way.
constexpr float kFirstStep = 0.03F;   // a subject has mostly moved by little, and who records a video sees the search
constexpr float kLongestStep = 0.1F;  // about as wide as a peak
constexpr float kClose = 0.035F;      // between neighbours, where the picture is as sharp in the middle

constexpr double kPeakRatio = 1.1;     // more than noise mostly makes
constexpr int kFreshMeasurements = 2;  // the subject may have moved since older ones

// What remains at least of the contrast if the subject is the same: at the same place, and at a close one.
constexpr double kSameContrast = 0.85;
constexpr double kCloseContrast = 0.5;

}  // namespace

ContrastSearch::ContrastSearch(float start, float reach) : start_(start), reach_(reach), position_(start) {}

void ContrastSearch::Advance(double contrast) {
  Remember(contrast);
  found_peak() ? GoOnBesideTheBest() : GoOnAcrossTheReach();
}

bool ContrastSearch::found_peak() const {
  return !seen_.empty() && Best()->contrast > kPeakRatio * std::ranges::min(seen_, {}, &Sight::contrast).contrast;
}

ContrastSearch::Sights::const_iterator ContrastSearch::Best() const {
  return std::ranges::max_element(seen_, {}, &Sight::contrast);
}

void ContrastSearch::Remember(double contrast) {
  const auto has_changed = [&](const Sight& sight) {
    const float distance = std::abs(sight.position - position_);
    const double least = distance == 0 ? kSameContrast : distance <= kClose ? kCloseContrast : 0;
    return std::min(contrast, sight.contrast) < least * std::max(contrast, sight.contrast);
  };
  if (std::ranges::any_of(seen_, has_changed)) {
    seen_.clear();
    start_ = position_;
  }
  std::erase_if(seen_, [&](const Sight& sight) { return sight.position == position_; });
  seen_.insert(std::ranges::lower_bound(seen_, position_, {}, &Sight::position),
               {position_, contrast, ++measurements_});
}

// First towards the middle, so that the shorter way comes last.
void ContrastSearch::GoOnAcrossTheReach() {
  const float nearest = seen_.front().position;
  const float farthest = seen_.back().position;
  const float nearest_end = std::max(start_ - reach_, 0.0F);
  const float farthest_end = std::min(start_ + reach_, 1.0F);
  const bool can_come_nearer = nearest > nearest_end;
  const bool can_go_farther = farthest < farthest_end;
  if (!can_come_nearer && !can_go_farther) return End();
  const bool prefers_nearer = seen_.size() == 1 ? position_ > 0.5F : position_ == nearest;
  const bool comes_nearer = can_come_nearer && (prefers_nearer || !can_go_farther);
  position_ = comes_nearer ? StepNearer(nearest, nearest_end) : StepFarther(farthest, farthest_end);
}

float ContrastSearch::StepFrom(float position) const {
  return std::min(reach_ / 2, position == start_ ? kFirstStep : kLongestStep);
}

// They leave no short step before the end.
float ContrastSearch::StepNearer(float from, float end) const {
  return from - 1.5F * StepFrom(from) < end ? end : from - StepFrom(from);
}
float ContrastSearch::StepFarther(float from, float end) const {
  return from + 1.5F * StepFrom(from) > end ? end : from + StepFrom(from);
}

void ContrastSearch::GoOnBesideTheBest() {
  const auto best = Best();
  const float place = best->position;
  const bool is_nearest = best == seen_.begin();
  const bool is_farthest = best + 1 == seen_.end();
  if (is_nearest && place > 0) {
    position_ = StepNearer(place, 0);
    return;
  }
  if (is_farthest && place < 1) {
    position_ = StepFarther(place, 1);
    return;
  }
  const float gap_before = is_nearest ? 0 : place - (best - 1)->position;
  const float gap_after = is_farthest ? 0 : (best + 1)->position - place;
  const int last = position_ == place ? measurements_ : measurements_ + 1;  // the best is measured last
  const auto is_old = [&](const Sight& neighbour) { return last - neighbour.number > kFreshMeasurements; };
  if (std::max(gap_before, gap_after) > kClose) {
    position_ = gap_before > gap_after ? place - gap_before / 2 : place + gap_after / 2;
  } else if (!is_nearest && is_old(*(best - 1))) {
    position_ = (best - 1)->position;
  } else if (!is_farthest && is_old(*(best + 1))) {
    position_ = (best + 1)->position;
  } else if (position_ == place) {
    End();
  } else {
    position_ = place;
  }
}

void ContrastSearch::End() {
  position_ = result();
  done_ = true;
}

}  // namespace rezaz::z3a
