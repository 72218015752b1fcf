// What the nodes of the adaptive stream tell their controller of a frame, and what it answers.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/algo/data_types/face_detect_data.h"
#include "rezaz/api/image/alignment_map.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/profiling/node_performance_analyzer.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

struct AdaptiveStreamCamera {
  uint32_t number = 0;
  Size active_array_size;
};

// One camera's part of a request. What a frame does not have stays absent or null.
struct AdaptiveStreamInput {
  uint32_t camera_number = 0;
  uint32_t framework_request_id = 0;
  int64_t frame_number = -1;                      // the camera's own
  std::shared_ptr<const CameraMetadata> request;  // its settings
  bool is_frame_dropped = false;                  // then the rest says nothing
  bool is_throttled = false;
  uint32_t always_on = 0;  // the request wants the second camera whatever the picture shows

  std::optional<Duration> exposure_time;
  std::optional<Duration> frame_duration;
  std::optional<Duration> sync_lag;
  std::optional<Duration> exposure_difference;
  float analog_gain = 0;
  float digital_gain = 0;
  float isp_gain = 0;
  std::optional<float> brightness;

  std::shared_ptr<const Image> yuv_image;
  Rect yuv_crop;  // what it shows, in pixels of the active array
  std::shared_ptr<const Image> segmentation_mask;
  std::shared_ptr<const AlignmentMap> alignment_map;
  std::shared_ptr<const rezaz_api::FaceDetectData> faces;
  std::optional<int32_t> aux_camera_signal;  // what focus asks of the other cameras

  std::optional<NodePerformanceAnalyzer> analyzer;
};

struct AdaptiveStreamOutput {
  bool turn_on_aux = false;         // the second camera should stream
  bool turn_on_aux_is_one = false;  // and the cameras are told so with their requests
  uint8_t upload_primary_aux = 0;
  uint32_t face_deblur_triggered = 0;
  std::vector<uint8_t> fusion_deblur_log;
};

// Over which zoom ratios a second camera is kept ready.
struct AlwaysOnStreamingConfig {
  bool uw_always_on_streaming = false;
  rezaz_api::Range<float> uw_zoom_range = {1, 2};
  rezaz_api::Range<int32_t> uw_fps_range;
  bool tele_always_on_streaming = false;
  rezaz_api::Range<float> fusion_zoom_range;  // in which the tele can help the wide
  int32_t tele_fps = 0;
};

}  // namespace rezaz
