// The settings that a camera proposes to an application for each kind of request.

#pragma once

#include <cstdint>
#include <vector>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/sensor/exposure_mode.h"

namespace rezaz {

enum class RequestTemplate : uint32_t {
  kPreview = 1,
  kStillCapture = 2,
  kVideoRecord = 3,
  kVideoSnapshot = 4,
  kZeroShutterLag = 5,
  kManual = 6,
};

// The default values of a camera's request keys for one template. Members bear the names of the tags that they feed.
struct DefaultRequestSettings {
  struct {
    uint8_t lock = 0;
  } black_level;
  struct {
    uint8_t aberration_mode = 0;
    uint8_t mode = 0;
  } color_correction;
  struct {
    uint8_t ae_antibanding_mode = 0;
    int32_t ae_exposure_compensation = 0;
    uint8_t ae_lock = 0;
    uint8_t ae_mode = 0;
    uint8_t ae_precapture_trigger = 0;
    std::vector<int32_t> ae_regions;
    rezaz_api::Range<int32_t> ae_target_fps_range{0, 0};
    uint8_t af_mode = 0;
    std::vector<int32_t> af_regions;
    uint8_t af_trigger = 0;
    uint8_t awb_lock = 0;
    uint8_t awb_mode = 0;
    uint8_t capture_intent = 0;
    uint8_t effect_mode = 0;
    uint8_t mode = 0;
    int32_t post_raw_sensitivity_boost = 0;
    uint8_t scene_mode = 0;
    int32_t settings_override = 0;
    uint8_t video_stabilization_mode = 0;
    float zoom_ratio = 1.0f;
    uint8_t enable_zsl = 0;
    uint8_t extended_scene_mode = 0;
  } control;
  struct {
    uint8_t mode = 0;
  } flash, hot_pixel;
  struct {
    int32_t orientation = 0;
    uint8_t quality = 95;
    uint8_t thumbnail_quality = 95;
    Size thumbnail_size;
  } jpeg;
  struct {
    float aperture = 0;
    float filter_density = 0;
    float focal_length = 0;
    float focus_distance = 0;
    uint8_t optical_stabilization_mode = 0;
  } lens;
  struct {
    uint8_t mode = 0;
  } noise_reduction;
  struct {
    Rect crop_region;  // active-array pixels
    uint8_t rotate_and_crop = 4;
  } scaler;
  struct {
    int64_t exposure_time = 10'000'000;   // ns
    int64_t frame_duration = 33'000'000;  // ns
    int32_t sensitivity = 100;
    int32_t test_pattern_mode = 0;
  } sensor;
  struct {
    uint8_t face_detect_mode = 0;
    uint8_t hot_pixel_map_mode = 0;
    uint8_t lens_shading_map_mode = 0;
    uint8_t ois_data_mode = 0;
  } statistics;
  struct {
    uint8_t mode = 0;
  } edge, shading;
  struct {
    uint8_t mode = 0;
    std::vector<PointF> curve_blue;   // input, output
    std::vector<PointF> curve_green;  // input, output
    std::vector<PointF> curve_red;    // input, output
  } tonemap;
  struct {
    uint8_t mode = 1;
  } distortion_correction;
  struct {
    uint8_t additional_results = 0;
  } logical_multi_camera;
};

}  // namespace rezaz
