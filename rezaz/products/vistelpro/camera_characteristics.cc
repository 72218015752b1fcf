#include "rezaz/products/vistelpro/camera_characteristics.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/products/vistelpro/camera_modules.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::SensorStaticProperties;

constexpr float kDefaultBaseIso = 100.0f;
constexpr float kDefaultRearMaxDigitalZoom = 5.0f;
constexpr int64_t kFrameDurationAt30Fps = 33'333'333;
constexpr uint32_t kFullKeyLevel = 2;
constexpr uint8_t kPipelineMaxDepth = 7;
constexpr int32_t kMaxFaceCount = 10;
constexpr int32_t kMaxCurvePoints = 64;

// In a car both cameras are mounted upright and look outside, ahead.
constexpr int32_t kCarOrientation = 0;
constexpr uint8_t kAutomotiveLensFacingExteriorFront = 1;

constexpr Size kThumbnailSizes[] = {
    {0, 0},     {176, 144}, {240, 144}, {256, 144}, {240, 160}, {256, 154}, {246, 184},
    {240, 240}, {320, 216}, {320, 228}, {320, 232}, {320, 240}, {408, 308},
};

constexpr uint32_t kSessionKeys[] = {
    ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
    ANDROID_CONTROL_SCENE_MODE,
    tags::kVideoBokehRequest,
    tags::kFirstPartyCamera,
    tags::kCameraExtension,
    tags::kEisMode,
    tags::kLookaheadEis,
    tags::kTag05c,
    tags::kAdaptiveStreamRequest,
    tags::kSensorNodeOption,
    tags::kCamDataDumpMode,
    tags::kCamDataDumpBitMap,
    tags::kCamDataDumpLimit,
    tags::kCamDataDumpIntent,
    tags::kGlimwickCameraId,
    tags::kProxyOption,
    tags::kProxyMirrorMode,
    tags::kSessionHint1,
    tags::kSessionHint2,
    tags::kSessionHint3,
};

// In what the two cameras differ.
struct CameraTraits {
  ModuleSpec module;
  int32_t orientation;
  uint8_t lens_facing;
  std::vector<Range<int32_t>> fps_ranges;
  Range<float> zoom_ratio_range;
};

bool SupportsSettingsOverride() {
  static const bool supported = GetBoolProperty("vendor.camera.debug.settings_override_support", false);
  return supported;
}

Range<float> RearZoomRatioRange() {
  static const float zoom = SystemProperties::GetInstance()
                                .GetAs<float>("vendor.camera.debug.rear_camera_max_digital_zoom")
                                .value_or(kDefaultRearMaxDigitalZoom);
  if (std::isnan(zoom)) return {1.0f, 1.0f};
  return {std::min(zoom, 1.0f), std::max(zoom, 1.0f)};
}

float BaseIso(const Characteristics3A& characteristics_3a) {
  if (!characteristics_3a.ae) return kDefaultBaseIso;
  CHECK(characteristics_3a.ae->physical_camera.has_value())
      << "This is a physical camera. PhysicalCameraData is required.";
  return characteristics_3a.ae->physical_camera->base_iso;
}

std::vector<Size> RawSizes(const SensorStaticProperties& sensor) {
  std::vector<Size> sizes = {sensor.pixel_array_size};
  if (sensor.max_resolution_pixel_array_size) sizes.push_back(*sensor.max_resolution_pixel_array_size);
  return sizes;
}

void DescribeProcessing(CameraCharacteristics& camera) {
  camera.info.supported_hardware_level = ANDROID_INFO_SUPPORTED_HARDWARE_LEVEL_FULL;
  camera.sync.max_latency = ANDROID_SYNC_MAX_LATENCY_PER_FRAME_CONTROL;
  camera.color_correction.available_aberration_modes = {ANDROID_COLOR_CORRECTION_ABERRATION_MODE_OFF};
  camera.edge.available_edge_modes = GetEdgeModes(/*zsl=*/false);
  camera.hot_pixel.available_hot_pixel_modes = GetModesOffFastHighQuality();
  camera.noise_reduction.available_noise_reduction_modes = GetNoiseReductionModes(/*zsl=*/false);
  camera.shading.available_modes = GetModesOffFastHighQuality();
  camera.tonemap.available_tone_map_modes = {ANDROID_TONEMAP_MODE_CONTRAST_CURVE, ANDROID_TONEMAP_MODE_FAST,
                                             ANDROID_TONEMAP_MODE_HIGH_QUALITY};
  camera.tonemap.max_curve_points = kMaxCurvePoints;
  camera.statistics.info = {
      .available_face_detect_modes = GetFaceDetectModes(),
      .available_hot_pixel_map_modes = {ANDROID_STATISTICS_HOT_PIXEL_MAP_MODE_OFF},
      .available_lens_shading_map_modes = GetModesOffOn(),
      .available_ois_data_modes = {ANDROID_STATISTICS_OIS_DATA_MODE_OFF},
      .max_face_count = kMaxFaceCount,
  };
}

void DescribeLens(const CameraTraits& traits, const SensorStaticProperties& sensor, CameraCharacteristics& camera) {
  camera.lens_infos = {vistelpro::kLens};
  const LensOptions lens = {
      .facing = traits.lens_facing,
      .intrinsic_calibration = ComputeIntrinsicCalibration(sensor.pixel_array_size, sensor.physical_size_mm[0],
                                                           vistelpro::kLens.focal_length),
      .pose_rotation = {1, 0, 0, 0},
  };
  BuildLensCharacteristics(lens, &camera);
  if (IsCarProduct()) camera.automotive.lens.facing = {kAutomotiveLensFacingExteriorFront};
}

void DescribeStreams(const CameraTraits& traits, const SensorStaticProperties& sensor, CameraCharacteristics& camera) {
  const ScalerOptions scaler = {
      .maximum_digital_zoom = traits.zoom_ratio_range.max,
      .stream_configurations = {.maximum_size = sensor.pixel_array_size, .min_frame_duration = kFrameDurationAt30Fps},
      .rotate_and_crop = true,
  };
  BuildScalerCharacteristics(scaler, &camera);
  camera.jpeg.available_thumbnail_sizes.assign(std::begin(kThumbnailSizes), std::end(kThumbnailSizes));
  camera.jpeg.max_size = static_cast<int32_t>(GetYuv420BufferSize(sensor.pixel_array_size));
}

void DescribeSensor(const CameraTraits& traits, const SensorStaticProperties& sensor,
                    const Characteristics3A& characteristics_3a, WhiteBalanceEntries white_balance,
                    CameraCharacteristics& camera) {
  const SensorModuleInfo description = {
      .module_spec = traits.module,
      .orientation = IsCarProduct() ? kCarOrientation : traits.orientation,
      .color_filter_arrangement = vistelpro::kColorFilterArrangement,
  };
  camera.module_spec = GetDescriptorModuleSpec(description);
  const SensorOptions options = {
      .test_pattern_modes = {ANDROID_SENSOR_TEST_PATTERN_MODE_OFF, ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR,
                             ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS, ANDROID_SENSOR_TEST_PATTERN_MODE_PN9},
      .white_balance = white_balance,
      .properties = sensor,
      .description = description,
      .color_data = characteristics_3a.awb ? characteristics_3a.awb->color_data : SensorColorData(),
      .base_iso = BaseIso(characteristics_3a),
  };
  BuildSensorCharacteristics(options, &camera);
}

VendorOptions VendorFeatures(const SensorStaticProperties& sensor, float base_iso, WhiteBalanceEntries white_balance) {
  return {
      .face_landmarks = true,
      .face_attributes = true,
      .sw_denoise = true,
      .sw_denoise_default = true,
      .video_sw_denoise = true,
      .video_sw_denoise_default = true,
      .white_balance = white_balance,
      .properties = &sensor,
      .base_iso = base_iso,
      .raw10_configurations1 = BuildOutputConfigurations(RawSizes(sensor), HalPixelFormat::RAW10, kFrameDurationAt30Fps,
                                                         kFrameDurationAt30Fps),
  };
}

std::unique_ptr<CameraCharacteristics> BuildCharacteristics(const CameraTraits& traits,
                                                            const SensorStaticProperties& sensor,
                                                            const Characteristics3A& characteristics_3a,
                                                            WhiteBalanceEntries white_balance) {
  auto camera = std::make_unique<CameraCharacteristics>();
  DescribeSensor(traits, sensor, characteristics_3a, white_balance, *camera);
  DescribeLens(traits, sensor, *camera);
  DescribeStreams(traits, sensor, *camera);
  DescribeProcessing(*camera);
  BuildControlCharacteristics({.target_fps_ranges = traits.fps_ranges,
                               .zoom_ratio_range = traits.zoom_ratio_range,
                               .settings_override = SupportsSettingsOverride()},
                              camera.get());
  BuildFlashInfoCharacteristics(/*flash=*/{}, camera.get());
  BuildRequestCharacteristics(IsCarProduct(), {.raw = true}, camera.get());
  BuildVendorCharacteristics(VendorFeatures(sensor, BaseIso(characteristics_3a), white_balance), camera.get());
  camera->logical_multi_camera.default_sensor_module_spec = vistelpro::kRearModule;
  UpdateCharacteristics3A(characteristics_3a, camera.get());
  return camera;
}

}  // namespace

std::unique_ptr<CameraCharacteristics> BuildRearCameraCharacteristics(const SensorStaticProperties& sensor_properties,
                                                                      const Characteristics3A& characteristics_3a,
                                                                      WhiteBalanceEntries white_balance) {
  const CameraTraits rear = {
      .module = vistelpro::kRearModule,
      .orientation = vistelpro::kRearOrientation,
      .lens_facing = ANDROID_LENS_FACING_BACK,
      .fps_ranges = {{15, 15}, {15, 30}, {30, 30}},
      .zoom_ratio_range = RearZoomRatioRange(),
  };
  return BuildCharacteristics(rear, sensor_properties, characteristics_3a, white_balance);
}

std::unique_ptr<CameraCharacteristics> BuildFrontCameraCharacteristics(const SensorStaticProperties& sensor_properties,
                                                                       const Characteristics3A& characteristics_3a,
                                                                       WhiteBalanceEntries white_balance) {
  const CameraTraits front = {
      .module = vistelpro::kFrontModule,
      .orientation = vistelpro::kFrontOrientation,
      .lens_facing = ANDROID_LENS_FACING_FRONT,
      .fps_ranges = {{15, 15}, {15, 24}, {15, 30}, {30, 30}},
      .zoom_ratio_range = {1.0f, 1.0f},
  };
  return BuildCharacteristics(front, sensor_properties, characteristics_3a, white_balance);
}

void BuildRequestCharacteristics(bool is_car_product, const CapabilityOptions& options,
                                 CameraCharacteristics* characteristics) {
  using enum KeySwitch;
  std::vector<KeySwitch> shared = {kDistortionCorrection, kRotateAndCrop};
  if (SupportsSettingsOverride()) shared.push_back(kSettingsOverride);
  if (is_car_product) shared.push_back(kAutomotive);
  std::vector<KeySwitch> per_frame = shared;
  per_frame.insert(per_frame.end(), {kDynamicProfiling, kZsl});

  characteristics->request = {
      .available_capabilities = BuildAvailableCapabilities(options),
      .available_characteristics_keys = BuildAvailableKeys(KeyKind::kCharacteristics, kFullKeyLevel, shared),
      .available_request_keys = BuildAvailableKeys(KeyKind::kRequest, kFullKeyLevel, per_frame),
      .available_result_keys = BuildAvailableKeys(KeyKind::kResult, kFullKeyLevel, per_frame),
      .available_session_keys = {std::begin(kSessionKeys), std::end(kSessionKeys)},
      .max_num_output_streams = {/*raw*/ 1, /*processed*/ 3, /*stalling*/ 2},
      .partial_result_count = GetPartialResultCount(),
      .pipeline_max_depth = kPipelineMaxDepth,
  };
}

bool IsCarProduct() {
  static const bool is_car =
      SystemProperties::GetInstance().Get("ro.product.name", "").find("_car") != std::string::npos;
  return is_car;
}

}  // namespace rezaz
