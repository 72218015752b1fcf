#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace rezaz {

// What telemetry reports of a session. The analyzer leaves session_id at 0; whoever sends the record fills it in.
struct CameraSessionStats {
  struct SensorDuration {
    uint32_t duration_ns = 0;
    uint32_t frame_number = 0;
  };

  uint32_t camera_id = 0;
  uint32_t scene_mode = 0;  // as given to SetCameraMode
  uint32_t frames = 0;
  uint32_t expected_frames = 0;
  uint32_t delivered_frames = 0;
  int32_t average_frame_duration_ms = 0;
  std::array<uint32_t, 3> reserved_before_latency = {};
  uint32_t mean_request_to_response_ms = 0;
  std::array<uint32_t, 3> reserved_after_latency = {};
  uint64_t session_id = 0;
  uint32_t mean_sof_to_preview_ms = 0;  // sof: start of frame
  uint32_t stddev_sof_to_preview_ms = 0;
  uint32_t mean_request_to_preview_ms = 0;
  uint32_t stddev_request_to_preview_ms = 0;
  uint32_t first_throttling_severity = 0;
  uint32_t last_throttling_severity = 0;
  std::array<uint32_t, 7> frames_by_throttling_severity = {};
  uint64_t session_random_id = 0;
  uint32_t start_window_frames = 0;
  uint32_t tail_window_frames = 0;
  uint32_t start_window_drops = 0;
  uint32_t tail_window_drops = 0;
  std::optional<bool> camera_flag;
  float first_temperature = 0;  // degrees Celsius
  float last_temperature = 0;
  uint32_t request_to_response_count = 0;
  uint32_t sof_to_preview_count = 0;
  uint32_t request_to_preview_count = 0;
  std::array<std::vector<uint32_t>, 9> metric_samples_us;  // of the metrics 1, 3, 2, 4, 5, 6, 7, 8, 9
  std::optional<SensorDuration> sensor_duration;
  uint32_t warm_up_frames = 0;
  uint32_t rolling_frames = 0;
  uint32_t warm_up_drops = 0;
  uint32_t rolling_drops = 0;
};

// The errors of the ISP in one camera's session, and how it recovered.
struct IspStats {
  uint32_t camera_id = 0;
  uint64_t session_id = 0;
  bool overflow_seen = false;
  int64_t min_crc_error = -1;
  int64_t max_crc_error = -1;
  uint32_t hang_recoveries = 0;
  uint64_t session_random_id = 0;
  uint64_t phy_link_errors = 0;
  uint64_t overflow_errors = 0;
  uint32_t hang_recoveries_after_overflow = 0;
  uint32_t multi_camera_overflows = 0;
  std::vector<uint32_t> backend_hang_recovery_codes;
  std::vector<uint32_t> backend_hang_recovery_counts;
  std::vector<uint32_t> dynamic_boost_codes;
  std::vector<uint32_t> dynamic_boost_counts;
};

struct FmcStats {  // blur refinement and segmentation
  uint64_t session_random_id = 0;
  uint64_t session_id = 0;
  uint32_t camera_id = 0;
  uint32_t processed_blur_refinements = 0;
  uint32_t blur_refinements = 0;
  uint32_t dropped_segmentations = 0;
  uint32_t segmentations = 0;
  uint32_t first_blur_option = 0;
};

struct FmcLogicalStats {  // the logical camera as a whole
  uint64_t session_random_id = 0;
  uint64_t session_id = 0;
  std::array<uint32_t, 5> exact_zoom_counts = {};  // 0.5, 1, 2, 5 and 10
  std::array<uint32_t, 8> zoom_bins = {};
  std::array<uint32_t, 8> half_step_bins = {};
  std::vector<uint32_t> transition_from;
  std::vector<uint32_t> transition_to;
  std::vector<uint32_t> transition_counts;
  std::vector<uint32_t> transition_mean_latencies_us;
  std::vector<float> transition_latency_variances;
  uint32_t profiler_value = 0;
  std::vector<uint32_t> profiler_integers;
  std::vector<float> profiler_floats;
  uint32_t scene_mode = 0;
};

}  // namespace rezaz
