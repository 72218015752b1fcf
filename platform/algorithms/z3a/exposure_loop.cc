#include "platform/algorithms/z3a/exposure_loop.h"

#include <algorithm>
#include <cmath>

namespace rezaz::z3a {
namespace {

constexpr double kSpeed = 0.6;  // the part of the way that each frame brings

// In stops.
constexpr double kMaxStep = 1;
constexpr double kRestingError = 0.05;
constexpr double kNewScene = 1;
constexpr double kConvergedError = 0.15;  // wider, so that noise does not make the state flutter

}  // namespace

// Under a lamp that flickers, each frame wants another exposure: that changes nothing until some in a row want more, or
// less, or one wants much.
double ExposureLoop::Follow(double total, const Frame& frame, const Limits& limits) {
  // In stops and without the compensation, like all here.
  const auto reachable = [&](double exposure) {
    return std::log2(limits.program.Clamp(std::exp2(exposure + limits.compensation), limits.fps)) - limits.compensation;
  };
  const double current = reachable(std::log2(total));
  const double measured = std::log2(frame.total) - limits.compensation;
  const double wanted = measured + frame.shortfall;
  std::ranges::rotate(latest_wanted_, latest_wanted_.begin() + 1);
  latest_wanted_.back() = wanted;
  const auto [least, most] = std::ranges::minmax(latest_wanted_);
  const bool is_flicker = least <= current && current <= most && std::abs(wanted - current) < kNewScene;
  const double error = is_flicker ? 0 : wanted - current;
  has_arrived_ = std::abs(reachable(current + error) - measured) < kConvergedError &&
                 std::abs(reachable(wanted) - measured) < kNewScene / 2;
  return std::abs(error) < kRestingError ? total : std::exp2(current + std::clamp(kSpeed * error, -kMaxStep, kMaxStep));
}

}  // namespace rezaz::z3a
