#include "platform/algorithms/z3a/exposure_loop.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

// What is washed out is mostly brighter than it looks, so exposure goes for this many times what it surely has to do.
constexpr double kStride = 4;

// Of the way there, in each frame. The sensor answers some frames later, and where two exposures want each other,
// larger steps would lead to and fro.
constexpr double kStep = 0.5;

// In stops.
constexpr double kMaxStep = 1;  // as far as exposure goes in a frame, or by a guess
constexpr double kRestingError = 0.05;
constexpr double kConvergedError = 0.15;  // wider, so that noise does not make the state flutter
constexpr double kFlicker = 0.5;  // a frame that wants to go further shows no lamp between two flashes, but new light

// How much of the compensation each frame takes back or returns, in stops. Whoever walks through a picture that it
// washes out darkens it for a moment; with smaller steps by less, but for longer.
constexpr double kTakenBack = 0.2;
constexpr double kReturned = 0.3;

}  // namespace

// Under a lamp that flickers, each frame wants another exposure, so the middle one of the latest counts.
UsualExposure ExposureLoop::Follow(const UsualExposure& usual, double frame_total, const MeterReading& frame,
                                   const Limits& limits) {
  // In stops and without the compensation, like all here but `measured`.
  const double compensation = usual.Applicable(limits.compensation);
  const auto reachable = [&](double exposure) {
    return std::log2(limits.program.Clamp(std::exp2(exposure + compensation), limits.fps)) - compensation;
  };
  const double current = reachable(std::log2(usual.total));
  const double measured = std::log2(frame_total);
  const double least = measured + frame.least_shortfall;
  const double most = measured + frame.most_shortfall;
  const double exposed = measured - compensation;
  std::ranges::rotate(latest_, latest_.begin() + 1);
  latest_.back() = {.least = least, .most = most, .error = reachable(std::clamp(exposed, least, most)) - exposed};

  std::array<Wish, 3> sorted = latest_;
  std::ranges::sort(sorted, {}, &Wish::error);
  const bool is_content = std::abs(sorted[1].error) < kConvergedError && std::abs(latest_.back().error) < kFlicker;
  const bool is_darkest = most < reachable(-std::numeric_limits<double>::infinity());  // and still washed out
  has_arrived_ = is_content && (compensation > limits.compensation - kConvergedError || is_darkest);

  const auto nearest = [&](const Wish& wish) { return std::clamp(current, wish.least, wish.most); };
  std::ranges::sort(sorted, {}, nearest);
  const bool may_flicker = std::abs(nearest(latest_.back()) - current) < kFlicker;
  const Wish& wish = may_flicker ? sorted[1] : latest_.back();
  const double next = std::clamp(std::lerp(current, nearest(wish), kStride), wish.least, wish.most);
  const bool rests = std::abs(reachable(next) - current) < kRestingError;

  UsualExposure result = usual;
  result.most_compensation = frame.is_clear ? usual.most_compensation + kReturned
                                            : std::max(usual.Applicable(limits.compensation) - kTakenBack, 0.0);
  // Far from what a new scene needs there is no picture to keep steady, and each frame leads there at one stroke.
  const double sure = nearest(wish);
  const double step = is_far_ ? std::clamp(next, sure - kMaxStep, sure + kMaxStep) - current
                              : std::clamp(kStep * (next - current), -kMaxStep, kMaxStep);
  if (!rests) result.total = std::exp2(current + step);
  is_far_ = is_far_ && std::abs(latest_.back().error) > kMaxStep;
  return result;
}

}  // namespace rezaz::z3a
