#include "platform/algorithms/z3a/exposure_program.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/util/saturating_cast.h"

namespace rezaz::z3a {
namespace {

constexpr double kMsPerSecond = 1e3;
constexpr double kNsPerMs = 1e6;
constexpr double kMostGainOfShortFrames = 8;

using Limits = rezaz_api::Range<double>;

// The lower limit holds where the two cross.
double Limit(double value, Limits limits) { return std::max(limits.min, std::min(value, limits.max)); }

Limits TotalGains(Limits analog, Limits digital) {
  return {std::max(analog.min * digital.min, 1.0), analog.max * digital.max};
}

}  // namespace

ExposureProgram::ExposureProgram(const AeRequirements& session) {
  const rezaz_api::SensorModeInfo& mode = *session.sensor_mode;
  gains_ = TotalGains(mode.analog_gain_range, mode.digital_gain_range);
  blanking_time_ = ToDoubleMilliseconds(mode.line_time) * mode.max_integration_time_margin;
  exposure_count_ = std::max(mode.exposure_count, 1U);
  if (mode.requested_fps_range.min > 0)
    default_fps_range_ = {mode.requested_fps_range.min, mode.requested_fps_range.max};
  if (session.sensor_properties == nullptr) return;

  const rezaz_api::SensorSettingsRange& range = session.sensor_properties->settings_range;
  gains_ = TotalGains(range.analog_gain, range.digital_gain);
  if (range.exposure_time_ns.min > 0) times_.min = range.exposure_time_ns.min / kNsPerMs;
  if (range.exposure_time_ns.max > 0) times_.max = range.exposure_time_ns.max / kNsPerMs;
}

double ExposureProgram::Clamp(double total, FpsRange fps) const {
  return Limit(total, {times_.min * gains_.min, LongestTime(fps.min) * gains_.max});
}

ExposureConfig ExposureProgram::Split(double total, FpsRange fps, std::optional<int32_t> mains_hz) const {
  double time = Limit(total / gains_.min, {times_.min, LongestTime(fps.max)});
  const double most_gain = Limit(kMostGainOfShortFrames, gains_);
  if (total > time * most_gain) time = std::min(total / most_gain, LongestTime(fps.min));
  if (mains_hz > 0) {
    const double period = kMsPerSecond / (2 * *mains_hz);  // lamps light up twice in each cycle
    const double whole_periods = std::floor(time / period + 1e-6) * period;
    if (whole_periods * gains_.max >= total) time = whole_periods;
  }
  return MakeConfig(time, Limit(total / time, gains_), std::max(ShortestFrame(time), kMsPerSecond / fps.max));
}

ExposureConfig ExposureProgram::Manual(double time, double gain, double frame_time) const {
  time = Limit(time, times_);
  ExposureConfig config = MakeConfig(time, Limit(gain, gains_), std::max(ShortestFrame(time), frame_time));
  config.exposure_control_mode = 1;
  return config;
}

double ExposureProgram::LongestTime(double fps) const {
  return Limit((kMsPerSecond / fps - blanking_time_) / exposure_count_, times_);
}

// All exposures of a frame are alike.
ExposureConfig ExposureProgram::MakeConfig(double time, double gain, double frame_time) const {
  ExposureConfig config = {.exposure_time_ns = SaturatingRound<int64_t>(time * kNsPerMs),
                           .total_gain = static_cast<float>(gain),
                           .frame_time_ns = SaturatingRound<int64_t>(frame_time * kNsPerMs)};
  if (exposure_count_ > 1) {
    config.second_exposure_time_ns = config.exposure_time_ns;
    config.second_total_gain = config.total_gain;
  }
  if (exposure_count_ > 2) {
    config.third_exposure_time_ns = config.exposure_time_ns;
    config.third_total_gain = config.total_gain;
  }
  return config;
}

}  // namespace rezaz::z3a
