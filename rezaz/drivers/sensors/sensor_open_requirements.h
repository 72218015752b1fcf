// What the one who opens a camera's sensor wants of it.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

// Members without a comment choose the mode: see SensorModeRequirement.
struct SensorOpenRequirements {
  std::optional<CameraId> camera_id;  // must be set
  Size size;
  rezaz_api::Range<float> frame_rate_range;
  bool request_binning_mode = false;
  bool request_pd_stream = false;
  bool only_config_logical_cam_stream = false;
  bool require_full_fov = false;
  bool is_high_frame_rate = false;
  float crop_margin = 0;
  bool is_sibling_camera_participating = false;  // both cameras of a virtual pair are opened, the physical one first
  int32_t sub_image_count = 1;
  bool secure_session = false;  // for the clock votes
  bool power_up_only = false;   // no mode is set and no stream is started
  bool is_face_auth = false;
  bool is_video_mode = false;
  bool open_suspended = false;                  // a module that can be suspended is, while the camera stands by
  bool settings_loaded_in_early_stage = false;  // the opening of the session has loaded the one-time settings
  bool is_high_resolution_mode = false;
  bool is_vavuzad_enabled = false;
  bool is_dodud_enabled = false;
  bool override_sensor_sync_mode = false;  // the sync role of each frame's settings stands, whichever camera leads
  bool is_specific_aspect_ratio_video = false;
  bool require_exact_size = false;
  bool is_multi_cam_usecase = false;
  int32_t raw_stream_usecase = 0;
  // The front end says afterwards which frame got a request's settings, and only then are its shutters queued.
  bool setting_effective_frame_override_enabled = false;
};

}  // namespace rezaz
