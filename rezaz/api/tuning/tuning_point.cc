#include "rezaz/api/tuning/tuning_point.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using Coordinates = TuningCoordinates;

// How far a coordinate may move before the picture shows it.
struct Threshold {
  std::string_view name;
  float Coordinates::* coordinate;
  float absolute = 0;
  float relative = 0;
};

constexpr Threshold kThresholds[] = {
    {.name = "led_influence", .coordinate = &Coordinates::led_influence, .absolute = 0.01F},
    {.name = "cct", .coordinate = &Coordinates::cct, .relative = 0.01F},
    {.name = "bv", .coordinate = &Coordinates::bv, .absolute = 0.05F},
    {.name = "real_gain", .coordinate = &Coordinates::real_gain, .relative = 0.02F},
    {.name = "exp_ratio", .coordinate = &Coordinates::exp_ratio, .relative = 0.02F},
    {.name = "mired_cct", .coordinate = &Coordinates::mired_cct, .relative = 0.01F},
    {.name = "scaler_ratio", .coordinate = &Coordinates::scaler_ratio, .relative = 0.01F},
    {.name = "pre_scaler_ratio", .coordinate = &Coordinates::pre_scaler_ratio, .relative = 0.01F},
    {.name = "exposure_time_msecs", .coordinate = &Coordinates::exposure_time_msecs, .relative = 0.02F},
    {.name = "drc_gain", .coordinate = &Coordinates::drc_gain, .relative = 0.02F},
    {.name = "dark_boost", .coordinate = &Coordinates::dark_boost, .relative = 0.02F},
    {.name = "portrait_gain", .coordinate = &Coordinates::portrait_gain, .relative = 0.02F},
    {.name = "ltm_digital_gain", .coordinate = &Coordinates::ltm_digital_gain, .relative = 0.02F},
    {.name = "lens_position", .coordinate = &Coordinates::lens_position, .absolute = 0.01F},
    {.name = "zavav_ratio", .coordinate = &Coordinates::zavav_ratio, .relative = 0.02F},
    {.name = "sensor_junction_temperature", .coordinate = &Coordinates::sensor_junction_temperature, .absolute = 1.0F},
    {.name = "device_skin_temperature", .coordinate = &Coordinates::device_skin_temperature, .absolute = 1.0F},
    {.name = "color_checker_scene_confidence",
     .coordinate = &Coordinates::color_checker_scene_confidence,
     .absolute = 0.05F},
    {.name = "amberlyn_value", .coordinate = &Coordinates::amberlyn_value},
    {.name = "inv_scaler_ratio", .coordinate = &Coordinates::inv_scaler_ratio, .relative = 0.01F},
    {.name = "inv_pre_scaler_ratio", .coordinate = &Coordinates::inv_pre_scaler_ratio, .relative = 0.01F},
    {.name = "pyramid_level", .coordinate = &Coordinates::pyramid_level},
    {.name = "snapshot_stage", .coordinate = &Coordinates::snapshot_stage},
};

// Tuning depends on the frame count only while a session starts.
constexpr int32_t kSettledFrameCount = 30;

struct VisibleStep {
  std::string_view name;
  float from;
  float to;
};

std::optional<VisibleStep> FindVisibleStep(const TuningCoordinates& from, const TuningCoordinates& to) {
  for (const Threshold& threshold : kThresholds) {
    const float a = from.*threshold.coordinate;
    const float b = to.*threshold.coordinate;
    const float limit = threshold.absolute + threshold.relative * std::max(std::abs(a), std::abs(b));
    // An infinite value has an infinite limit, so it is within only of itself.
    const bool is_within = a == b || (std::isfinite(limit) && std::abs(a - b) <= limit);
    if (!is_within) return VisibleStep{threshold.name, a, b};
  }
  if (from.frame_count != to.frame_count && std::min(from.frame_count, to.frame_count) < kSettledFrameCount) {
    return VisibleStep{"frame_count", static_cast<float>(from.frame_count), static_cast<float>(to.frame_count)};
  }
  return std::nullopt;
}

}  // namespace

bool TuningCoordinates::IsWithinIqThreshold(const TuningCoordinates& other) const {
  return !FindVisibleStep(*this, other);
}

bool TuningCoordinates::IsWithinIqThresholdWithLog(const TuningCoordinates& other) const {
  const std::optional<VisibleStep> step = FindVisibleStep(*this, other);
  if (step)
    LOG(INFO) << "Tuning coordinate " << step->name << " is beyond its threshold: " << step->from << " vs " << step->to;
  return !step;
}

TuningPoint::TuningPoint() : fence_(std::make_shared<SoftwareFence>()) {}

Status TuningPoint::WaitForDone(Duration timeout) const { return Fence::WaitWithTimeout(GetFence(), timeout); }

SoftwareFence* TuningPoint::GetFence() const { return fence_.get(); }

}  // namespace rezaz
