#include "platform/algorithms/z3a/exposure_loop.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rezaz::z3a {
namespace {

// What is washed out is mostly brighter than it looks, so exposure goes down by this many times what it surely has to.
// With more it would often go too far.
constexpr double kStride = 2;

// In stops.
constexpr double kMaxStep = 1;  // for each frame, since the sensor answers some frames later
constexpr double kRestingError = 0.05;
constexpr double kConvergedError = 0.15;  // wider, so that noise does not make the state flutter
constexpr double kFlicker = 0.5;  // a frame that wants to go further shows no lamp between two flashes, but new light
constexpr double kNewExposure = 0.3;
constexpr double kNewMean = 0.5;
constexpr double kNewContrast = 0.2;

constexpr double kCalm = 0.2;       // of what makes a view new
constexpr int kMostPatience = 240;  // frames

}  // namespace

bool ExposureLoop::View::IsLike(const View& other, double share) const {
  return std::abs(mean_level - other.mean_level) < share * kNewMean &&
         std::abs(contrast - other.contrast) < share * kNewContrast;
}

bool ExposureLoop::Wish::is_open() const { return most - least > kConvergedError; }

// Under a lamp that flickers, each frame wants another exposure, so the middle one of the latest counts.
UsualExposure ExposureLoop::Follow(const UsualExposure& usual, double frame_total, const MeterReading& frame,
                                   const Limits& limits) {
  // In stops and without the compensation, like all here but `measured`.
  const double compensation = usual.is_found ? limits.compensation : UsualExposure::Waiting(limits.compensation);
  const auto reachable = [&](double exposure) {
    return std::log2(limits.program.Clamp(std::exp2(exposure + compensation), limits.fps)) - compensation;
  };
  const double current = reachable(std::log2(usual.total));
  const double measured = std::log2(frame_total);
  const double least = measured + frame.least_shortfall;
  const double most = measured + frame.most_shortfall;
  const double exposed = measured - compensation;
  std::ranges::rotate(latest_, latest_.begin() + 1);
  latest_.back() = {.least = least,
                    .most = most,
                    .error = reachable(std::clamp(exposed, least, most)) - exposed,
                    .view = {std::log2(frame.mean_level), std::log2(frame.contrast)}};

  std::array<Wish, 3> sorted = latest_;
  std::ranges::sort(sorted, {}, &Wish::error);
  const bool is_content = std::abs(sorted[1].error) < kConvergedError && std::abs(latest_.back().error) < kFlicker;

  const auto nearest = [&](const Wish& wish) { return std::clamp(current, wish.least, wish.most); };
  std::ranges::sort(sorted, {}, nearest);
  const bool may_flicker = std::abs(nearest(latest_.back()) - current) < kFlicker;
  const Wish& wish = may_flicker ? sorted[1] : latest_.back();
  const double next = std::clamp(std::lerp(current, nearest(wish), kStride), wish.least, wish.most);
  const bool rests = std::abs(reachable(next) - current) < kRestingError;

  UsualExposure result = usual;
  if (!rests) result.total = std::exp2(current + std::clamp(next - current, -kMaxStep, kMaxStep));
  const bool is_current = std::abs(exposed - current) < kConvergedError;  // else exposure has gone on meanwhile
  if (compensation > 0) {
    result.is_found = IsStillFound(wish, measured, rests, is_current);
  } else {
    // Such a frame tells whether its exposure is right.
    result.is_found = limits.compensation <= 0 || (is_current && is_content && rests);
    if (result.is_found && !usual.is_found) NoticeFound(current);
    reference_.reset();
    has_moved_ = false;
    calm_frames_ = 0;
  }
  has_arrived_ = is_content && ((usual.is_found && result.is_found) || limits.compensation <= 0);
  return result;
}

void ExposureLoop::NoticeFound(double exposure) {
  const bool is_new = std::abs(std::exchange(last_found_, exposure) - exposure) > kNewExposure;
  patience_ = is_new ? kLeastPatience : std::min(2 * patience_, kMostPatience);
}

// A washed-out frame does not tell the usual exposure, but it is still what was found before, as long as neither
// exposure nor the view has changed. It is looked for anew only when all is calm, since the picture gets darker for
// that, and the more seldom the more often it was the same.
bool ExposureLoop::IsStillFound(const Wish& wish, double measured, bool rests, bool is_current) {
  const bool is_same_view = IsSameView(measured);
  has_moved_ = !rests || (has_moved_ && wish.is_open());
  const View& view = latest_.back().view;
  calm_frames_ = rests && is_current && view.IsLike(calm_view_, kCalm) ? calm_frames_ + 1 : 0;
  if (calm_frames_ == 0) calm_view_ = view;
  return calm_frames_ < patience_ || !wish.is_open() || (is_same_view && !has_moved_);
}

// Another exposure shows the same view in another way, so it begins anew from a frame before that was still like it.
bool ExposureLoop::IsSameView(double measured) {
  const auto is_like = [&](const Wish& wish) { return wish.view.IsLike(reference_->view); };
  if (!reference_ || (std::abs(measured - reference_->measured) > kConvergedError && is_like(latest_[1])))
    reference_ = {measured, latest_.back().view};
  return std::ranges::any_of(latest_, is_like);
}

}  // namespace rezaz::z3a
