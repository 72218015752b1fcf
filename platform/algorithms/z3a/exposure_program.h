#pragma once

#include <cstdint>
#include <optional>

#include "platform/algorithms/z3a/algo_records.h"

namespace rezaz::z3a {

// Splits a total exposure into time and gain inside what the sensor mode can do. Gain adds noise, so the time comes
// first; but frames get longer only where the noise would be worse than the blur of what moves. Times are in ms, and a
// total exposure is time times gain.
class ExposureProgram {
 public:
  using FpsRange = rezaz_api::Range<double>;

  // The session must have a sensor mode.
  explicit ExposureProgram(const AeRequirements& session);

  // For requests that name none.
  FpsRange default_fps_range() const { return default_fps_range_; }

  // The nearest total exposure that Split can reach.
  double Clamp(double total, FpsRange fps) const;

  // With a mains frequency the time is a whole number of the light's periods, where gain can make up for that.
  ExposureConfig Split(double total, FpsRange fps, std::optional<int32_t> mains_hz) const;

  // The application's values, as far as the sensor has them.
  ExposureConfig Manual(double time, double gain, double frame_time) const;

 private:
  double LongestTime(double fps) const;  // in a frame of that rate
  double ShortestFrame(double time) const { return time * exposure_count_ + blanking_time_; }
  ExposureConfig MakeConfig(double time, double gain, double frame_time) const;

  rezaz_api::Range<double> times_{0.01, 1000};
  rezaz_api::Range<double> gains_;
  FpsRange default_fps_range_{30, 30};
  double blanking_time_;  // of a frame, in which the sensor cannot expose
  uint32_t exposure_count_;
};

}  // namespace rezaz::z3a
