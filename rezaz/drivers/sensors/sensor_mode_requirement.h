// What a stream configuration asks of a sensor's mode.
#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <vector>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

struct SensorModeRequirement {
  Size size;
  rezaz_api::Range<float> frame_rate_range;
  bool request_binning_mode = false;
  bool request_pd_stream = false;
  bool only_config_logical_cam_stream = false;
  std::optional<CameraId> camera_id;
  bool require_full_fov = false;  // the aspect ratio is the active array's, not that of `size`
  bool is_high_frame_rate = false;
  float crop_margin = 0;  // the fraction of each side that a binning mode may lack
  bool is_sibling_camera_participating = false;
  int32_t sub_image_count = 1;  // images in one frame
  bool is_face_auth = false;
  bool is_video_mode = false;
  bool is_high_resolution_mode = false;
  bool is_vavuzad_enabled = false;
  bool is_dodud_enabled = false;
  bool is_specific_aspect_ratio_video = false;
  bool require_exact_size = false;
  int32_t force_sensor_mode_index = -1;
  bool is_multi_cam_usecase = false;
  int32_t raw_stream_usecase = 0;  // a StreamUseCase
  bool is_high_resolution_standalone_mode = false;
  std::vector<Size> output_sizes = {};  // the mode must have one of these; empty: any
};

std::ostream& operator<<(std::ostream& os, const SensorModeRequirement& requirement);

// Rates that keep the sensor out of a radio's way. A mode switches to its alternative rate when that is among them.
struct SensorLinkRates {
  std::vector<uint32_t> mipi_rates;  // kbit/s, on C-PHY ksym/s
  std::vector<uint32_t> dbr_rates;   // kHz
};

}  // namespace rezaz
