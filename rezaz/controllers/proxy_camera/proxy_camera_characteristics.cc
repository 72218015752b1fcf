/*
 * Builds the static description under which a remote camera appears as a local one. A few
 * properties are taken from the remote camera; the rest are fixed values that promise little, such
 * as one frame rate and processing modes that are all off. The sensor part is filled first,
 * because the largest JPEG size is computed from it. The result belongs to the caller and is built
 * anew on each call.
 */
#include "rezaz/controllers/proxy_camera/proxy_camera_characteristics.h"

#include <cstdint>
#include <vector>

#include "rezaz/metadata/camera_characteristics_utils.h"
#include "rezaz/metadata/white_balance_characteristics.h"
#include "rezaz/products/device_context_utils.h"

namespace rezaz {
namespace {

constexpr float kMaxZoom = 10;
constexpr int32_t kFrameRate = 30;
// 1'000'000'000 / 30, rounded down. It has to change together with kFrameRate.
constexpr int64_t kMinFrameDuration = 33'333'333;  // ns, as the next two
constexpr Range<int64_t> kExposureTimes = {100'000, 101'000};
constexpr int64_t kMaxFrameDuration = 1'000'000'000;
constexpr uint32_t kKeyLevel = 2;
constexpr Size kShadingMapSize = {33, 25};

// Every YUV size of the remote camera can be had in three formats, which are made on this side.
std::vector<StreamConfiguration> MakeStreams(const CameraCharacteristics& remote) {
  using enum HalPixelFormat;
  // A remote camera with two YUV sizes gets six entries here. Its streams in other formats are
  // skipped, and without a YUV stream the list stays empty.
  std::vector<StreamConfiguration> streams;
  for (const StreamConfiguration& stream : remote.scaler.available_stream_configurations) {
    if (stream.format != YCBCR_420_888) continue;
    for (const HalPixelFormat format : {IMPLEMENTATION_DEFINED, YCBCR_420_888, BLOB}) {
      streams.push_back({.format = format, .size = stream.size, .min_frame_duration = kMinFrameDuration});
    }
  }
  return streams;
}

CameraCharacteristics::Sensor MakeSensor(const CameraCharacteristics::Sensor& remote) {
  // Only the size of the array is kept, and its corner moves to the origin. An array from (8, 8)
  // to (4008, 3008) becomes (0, 0) to (4000, 3000), so coordinates on this side start at zero.
  const Rect& array = remote.info.active_array_size;
  const Size size = {array.width(), array.height()};
  return {
      .calibration_transform1 = kIdentityMatrix,
      .calibration_transform2 = kIdentityMatrix,
      .color_transform1 = kDefaultColorTransform1,
      .color_transform2 = kDefaultColorTransform2,
      .forward_matrix1 = kDefaultForwardMatrix,
      .forward_matrix2 = kDefaultForwardMatrix,
      .max_analog_sensitivity = 100,
      .orientation = remote.orientation,
      .info = {.timestamp_source = ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_REALTIME,
               .max_frame_duration = kMaxFrameDuration,
               .exposure_time_range = kExposureTimes,
               .physical_size = SizeF(size.width, size.height),
               .pixel_array_size = size,
               .active_array_size = Rect(0, 0, size.width, size.height),
               .pre_correction_active_array_size = Rect(0, 0, size.width, size.height),
               .sensitivity_range = {100, 800}},
  };
}

}  // namespace

std::unique_ptr<CameraCharacteristics> MakeProxyCameraCharacteristics(const CameraCharacteristics& remote) {
  auto camera = std::make_unique<CameraCharacteristics>();
  camera->module_spec.position = CameraPosition::kRemote;
  camera->lens_infos = {LensDescription()};
  camera->sensor = MakeSensor(remote.sensor);
  BuildControlCharacteristics({.target_fps_ranges = {{kFrameRate, kFrameRate}}, .zoom_ratio_range = {1, kMaxZoom}},
                              camera.get());

  // With the off mode as the only choice in each list, applications are not offered processing
  // settings for these pictures.
  camera->color_correction.available_aberration_modes = {ANDROID_COLOR_CORRECTION_ABERRATION_MODE_OFF};
  camera->edge.available_edge_modes = {ANDROID_EDGE_MODE_OFF};
  camera->noise_reduction.available_noise_reduction_modes = {ANDROID_NOISE_REDUCTION_MODE_OFF};
  camera->shading.available_modes = {ANDROID_SHADING_MODE_OFF};
  camera->info.supported_hardware_level = ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_LEGACY;
  camera->statistics.info.available_face_detect_modes = GetFaceDetectModes();
  camera->sync.max_latency = ANDROID_SYNC_MAX_LATENCY_PER_FRAME_CONTROL;

  camera->jpeg.available_thumbnail_sizes = GetThumbnailSizes();
  // An uncompressed 4:2:0 picture serves as the limit for a JPEG: at 12 bits a pixel, 4000 x 3000
  // pixels take about 18 million bytes. The sensor must be set by now, or the size would be
  // computed from an empty array.
  camera->jpeg.max_size = static_cast<int32_t>(GetYuv420BufferSize(camera->sensor.info.pixel_array_size));
  camera->lens.facing = remote.lens.facing;
  camera->lens.info.available_optical_stabilization = {ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF};
  camera->lens.info.shading_map_size = kShadingMapSize;
  camera->request = {
      .available_capabilities = BuildAvailableCapabilities({}),
      .available_characteristics_keys = BuildAvailableKeys(KeyKind::kCharacteristics, kKeyLevel, {}),
      .available_request_keys = BuildAvailableKeys(KeyKind::kRequest, kKeyLevel, {}),
      .available_result_keys = BuildAvailableKeys(KeyKind::kResult, kKeyLevel, {}),
      .partial_result_count = 1,
      .pipeline_max_depth = 7,
  };
  // The same limit as the end of the zoom ratio range above, so that both ways to zoom reach
  // equally far.
  camera->scaler.available_max_digital_zoom = kMaxZoom;
  camera->scaler.available_stream_configurations = MakeStreams(remote);
  camera->scaler.available_stream_use_cases = {0, 1, 2, 3, 4, 5};  // default to video call
  return camera;
}

}  // namespace rezaz
