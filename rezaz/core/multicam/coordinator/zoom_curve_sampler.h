// Runs a zoom for the application: it names a target and a duration, and each request gets the ratio that a curve has
// at the time of its frame. Thread-safe.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/thread/mutex.h"

namespace rezaz {

// From 0 to 1 as `t` goes from 0 to 1. Type 1 starts gently; any other leaps.
float EvaluateZoomCurve(uint8_t curve_type, float t);

class ZoomCurveSampler {
 public:
  ZoomCurveSampler(Size active_array, rezaz_api::Range<float> zoom_ratio_range);

  // Frames are numbered as the requests; times are in ns.
  void OnShutter(int64_t sof, int64_t frame_number);

  // Where it changes the ratio, it scales crop and regions to match, and gives the ratio that was there.
  std::optional<float> SampleZoomRatio(int64_t frame_number, CameraMetadata& settings);

 private:
  struct Curve {
    int64_t start_time;
    int64_t duration;
    float start_zoom_ratio, target_zoom_ratio;
    float last_zoom_ratio;  // that a request got
  };

  std::optional<float> Sample(int64_t frame_number, const CameraMetadata& settings, float own_ratio);

  const Size active_array_;
  const rezaz_api::Range<float> zoom_ratio_range_;

  Mutex mutex_;
  std::deque<int64_t> frame_intervals_ ABSL_GUARDED_BY(mutex_);
  int64_t last_sof_ ABSL_GUARDED_BY(mutex_) = 0;
  int64_t last_frame_number_ ABSL_GUARDED_BY(mutex_) = -1;
  std::optional<Curve> curve_ ABSL_GUARDED_BY(mutex_);
  bool capture_latched_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace rezaz
