#include "rezaz/controllers/simple_3a/simple_cdaf_algorithm.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "absl/numeric/int128.h"
#include "rezaz/api/algo/three_a/thin_lens.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

constexpr float kStep = 0.05F;
constexpr size_t kPositionsPerSweep = 21;
constexpr int32_t kSettlingFrames = 2;  // until the statistics show a move of the lens
constexpr int32_t kLongestMove = 8;     // frames until the lens reports its new position, which it may never reach

std::optional<int64_t> FocusValueOf(const rezaz_api::CdafCommonStatistics& stats) {
  constexpr size_t kHorizontalHighBand = 0;
  constexpr size_t kVerticalHighBand = 2;
  if (stats.GetNumRegions() == 0) return std::nullopt;
  const rezaz_api::CdafStatsV1 region = stats.GetCdafStatsV1(0);
  return static_cast<int64_t>(region.values[kHorizontalHighBand] + region.values[kVerticalHighBand]);
}

// Truncated toward zero, and without overflow.
int64_t Average(int64_t a, int64_t b) { return static_cast<int64_t>((absl::int128(a) + b) / 2); }

}  // namespace

bool SimpleCdafAlgorithm::IsInFocus(const rezaz_api::CdafCommonStatistics& stats) const {
  if (!peak_focus_value_) return false;
  const std::optional<int64_t> focus_value = FocusValueOf(stats);
  return focus_value && *focus_value >= *peak_focus_value_;
}

float SimpleCdafAlgorithm::StartSweep() {
  peak_focus_value_.reset();
  measurements_.clear();
  measurements_.reserve(kPositionsPerSweep);
  return MoveTo(kClosestLensPosition);
}

float SimpleCdafAlgorithm::MoveTo(float position) {
  frames_to_skip_ = kSettlingFrames;
  frames_to_arrive_ = kLongestMove;
  return target_ = position;
}

float SimpleCdafAlgorithm::ProcessFrame(const rezaz_api::CdafCommonStatistics& stats, float lens_position) {
  if (!sweeping_) {
    sweeping_ = true;
    return StartSweep();
  }
  // The lens moves only when the frame before the one that asks for it has been taken. Until then it reports where it
  // was, and must not be sent back there.
  if (std::abs(lens_position - target_) > kStep / 2 && frames_to_arrive_ > 0) {
    --frames_to_arrive_;
    return target_;
  }
  if (frames_to_skip_ > 0) {
    --frames_to_skip_;
    return lens_position;
  }

  if (const std::optional<int64_t> focus_value = FocusValueOf(stats)) {
    measurements_.push_back({lens_position, *focus_value});
  } else {
    LOG_EVERY_N_SEC(WARNING, 1) << "SimpleCdafAlgorithm: Received bad CDAF data.";
  }

  const float next = lens_position + kStep;
  if (next > kInfinityLensPosition) return FinishSweep();
  return MoveTo(next);
}

float SimpleCdafAlgorithm::FinishSweep() {
  sweeping_ = false;
  if (measurements_.empty()) return kInfinityLensPosition;

  // The bar lies halfway down to the better neighbour, so that noise at the peak does not start a new sweep.
  const auto best = std::ranges::max_element(measurements_, {}, &Measurement::focus_value);
  std::optional<int64_t> neighbour;
  if (best != measurements_.begin()) neighbour = std::prev(best)->focus_value;
  if (std::next(best) != measurements_.end()) {
    neighbour = std::max(neighbour, std::optional(std::next(best)->focus_value));
  }
  peak_focus_value_ = Average(best->focus_value, neighbour.value_or(best->focus_value));
  return best->position;
}

void SimpleCdafAlgorithm::Reset() {
  measurements_.clear();
  peak_focus_value_.reset();
  sweeping_ = false;
}

}  // namespace rezaz
