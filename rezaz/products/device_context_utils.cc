#include "rezaz/products/device_context_utils.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <map>
#include <tuple>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using rezaz_api::StreamType;

constexpr Property<bool> kHalTouchRoiTracking{"vendor.camera.debug.enable_hal_touch_roi_tracking", true,
                                              "a touched subject is tracked, where the product can"};
constexpr Property<bool> kSwDenoise{
    "vendor.camera.debug.enable_sw_denoise", false,
    "cameras announce denoising in software, where the product can; unset: as the product has it"};
constexpr Property<bool> kRaw16VerticalPdStreams{
    "vendor.camera.debug.advertise_raw16_vertical_pd_streams", false,
    "cameras offer the vertical phase-detection image as a RAW16 stream, where the product can"};

constexpr int kCustomSceneModeCount = 6;
constexpr Range<int32_t> kAeCompensationRange = {-24, 24};
constexpr Rational kAeCompensationStep = {1, 6};
constexpr Range<int32_t> kDefaultPostRawSensitivityBoostRange = {100, 1599};
constexpr Size kShadingMapSize = {33, 25};
constexpr int32_t kBlackLevelWithoutBayerPattern = 64;

constexpr int64_t kVendorUseCases = ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VENDOR_START;
constexpr int64_t kOptionalUseCases[] = {kVendorUseCases, kVendorUseCases + 1,
                                         ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_CROPPED_RAW, kVendorUseCases + 2};

constexpr std::pair<bool CapabilityOptions::*, uint8_t> kOptionalCapabilities[] = {
    {&CapabilityOptions::raw, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_RAW},
    {&CapabilityOptions::high_speed, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_CONSTRAINED_HIGH_SPEED_VIDEO},
    {&CapabilityOptions::logical_multi_camera, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_LOGICAL_MULTI_CAMERA},
    {&CapabilityOptions::secure_image, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_SECURE_IMAGE_DATA},
    {&CapabilityOptions::ten_bit, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_DYNAMIC_RANGE_TEN_BIT},
    {&CapabilityOptions::private_reprocessing, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_PRIVATE_REPROCESSING},
    {&CapabilityOptions::offline_processing, ANDROID_REQUEST_AVAILABLE_CAPABILITIES_OFFLINE_PROCESSING},
};

// Which of the sensor's four black levels belongs to each pixel of the pattern, by ColorFilterArrangement.
constexpr std::array<size_t, 4> kBlackLevelOrders[] = {{2, 3, 1, 0}, {3, 2, 0, 1}, {1, 0, 2, 3}, {0, 1, 3, 2}};

template <typename T>
void AppendIf(bool condition, std::vector<T>& list, std::initializer_list<std::type_identity_t<T>> values) {
  if (condition) list.insert(list.end(), values);
}

void BuildExposureControl(const ControlOptions& options, CameraCharacteristics::Control& control) {
  control.ae_available_antibanding_modes = {ANDROID_CONTROL_AE_ANTIBANDING_MODE_AUTO};
  control.ae_available_ae_modes = {ANDROID_CONTROL_AE_MODE_OFF, ANDROID_CONTROL_AE_MODE_ON};
  AppendIf(options.flash_modes, control.ae_available_ae_modes,
           {ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH, ANDROID_CONTROL_AE_MODE_ON_ALWAYS_FLASH});
  AppendIf(options.low_light_boost, control.ae_available_ae_modes,
           {ANDROID_CONTROL_AE_MODE_ON_LOW_LIGHT_BOOST_BRIGHTNESS_PRIORITY});
  control.ae_available_target_fps_ranges = options.target_fps_ranges;
  control.ae_compensation_range = kAeCompensationRange;
  control.ae_compensation_step = kAeCompensationStep;
  control.ae_lock_available = true;
  control.max_regions_ae = 1;
  control.post_raw_sensitivity_boost_range =
      options.post_raw_sensitivity_boost_range.value_or(kDefaultPostRawSensitivityBoostRange);
  control.low_light_boost_info_luminance_range = options.low_light_boost_luminance_range;
}

std::vector<uint8_t> SceneModes() {
  std::vector<uint8_t> modes = {ANDROID_CONTROL_SCENE_MODE_DISABLED, ANDROID_CONTROL_SCENE_MODE_FACE_PRIORITY,
                                ANDROID_CONTROL_SCENE_MODE_NIGHT, ANDROID_CONTROL_SCENE_MODE_PORTRAIT};
  for (int i = 0; i < kCustomSceneModeCount; ++i) modes.push_back(ANDROID_CONTROL_SCENE_MODE_DEVICE_CUSTOM_START + i);
  return modes;
}

std::vector<int64_t> StreamUseCases(const ScalerOptions& options) {
  std::vector<int64_t> use_cases = {ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_DEFAULT,
                                    ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_PREVIEW,
                                    ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_STILL_CAPTURE,
                                    ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VIDEO_RECORD,
                                    ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_PREVIEW_VIDEO_STILL,
                                    ANDROID_SCALER_AVAILABLE_STREAM_USE_CASES_VIDEO_CALL};
  for (size_t i = 0; i < options.stream_use_cases.size(); ++i)
    AppendIf(options.stream_use_cases[i], use_cases, {kOptionalUseCases[i]});
  return use_cases;
}

std::vector<RecommendedStreamConfiguration> RecommendedStreams(const ScalerOptions::StreamsByUseCase& wanted,
                                                               Span<const StreamConfiguration> available) {
  std::map<std::tuple<int32_t, int32_t, HalPixelFormat>, uint32_t> use_cases;
  for (const auto& [use_case, streams] : wanted) {
    const uint32_t bit = 1u << (use_case % 32);
    for (const auto& [size, format] : streams) {
      const auto matches = [&](const StreamConfiguration& stream) {
        return stream.size == size && stream.format == format;
      };
      if (std::ranges::any_of(available, matches)) {
        use_cases[{size.width, size.height, format}] |= bit;
        continue;
      }
      LOG(WARNING) << "Cannot find recommended stream config: {size: {" << size.width << ", " << size.height
                   << "}, format: " << FormatToString(format) << ", type: 1, use_case: " << std::hex << bit
                   << "} in the available stream configs";
    }
  }
  std::vector<RecommendedStreamConfiguration> recommended;
  for (const auto& [stream, bits] : use_cases) {
    const auto [width, height, format] = stream;
    recommended.push_back({{width, height}, format, StreamType::kOutput, bits});
  }
  return recommended;
}

std::vector<HalPixelFormat> ReprocessedFormatsOf(HalPixelFormat input) {
  using enum HalPixelFormat;
  if (input == YCBCR_420_888) return {BLOB};
  if (input != RAW10 && input != RAW16 && input != IMPLEMENTATION_DEFINED) {
    LOG(FATAL) << "Unknown mapping for input format " << FormatToString(input) << " to output format!";
  }
  return {YCBCR_420_888, BLOB};
}

// For each input stream its format, the number of output formats, and those.
std::vector<int32_t> InputOutputFormatsMap(Span<const StreamConfiguration> available) {
  std::vector<int32_t> map;
  for (const StreamConfiguration& stream : available) {
    if (stream.direction != StreamType::kInput) continue;
    const std::vector<HalPixelFormat> outputs = ReprocessedFormatsOf(stream.format);
    map.push_back(static_cast<int32_t>(stream.format));
    map.push_back(static_cast<int32_t>(outputs.size()));
    for (HalPixelFormat output : outputs) map.push_back(static_cast<int32_t>(output));
  }
  return map;
}

std::vector<int32_t> BlackLevelPattern(const std::array<double, 4>& levels, ColorFilterArrangement arrangement) {
  std::vector<int32_t> pattern(levels.size(), kBlackLevelWithoutBayerPattern);
  const auto order = static_cast<size_t>(arrangement);
  if (order >= std::size(kBlackLevelOrders)) return pattern;
  std::ranges::transform(kBlackLevelOrders[order], pattern.begin(),
                         [&](size_t i) { return SaturatingCast<int32_t>(levels[i]); });
  return pattern;
}

void BuildSensorColors(const SensorOptions& options, CameraCharacteristics::Sensor& sensor) {
  sensor.reference_illuminant1 = ANDROID_SENSOR_REFERENCE_ILLUMINANT1_STANDARD_A;
  sensor.reference_illuminant2 = ANDROID_SENSOR_REFERENCE_ILLUMINANT1_D65;
  sensor.calibration_transform1 = ComputeCalibrationTransform1(options.white_balance);
  sensor.calibration_transform2 = ComputeCalibrationTransform2(options.white_balance);
  sensor.color_transform1 = ComputeColorTransform1(options.color_data);
  sensor.color_transform2 = ComputeColorTransform2(options.color_data);
  sensor.forward_matrix1 = ComputeForwardMatrix1(sensor.color_transform1);
  sensor.forward_matrix2 = ComputeForwardMatrix2(sensor.color_transform2);
  sensor.info.color_filter_arrangement = options.description.color_filter_arrangement;
  sensor.black_level_pattern = BlackLevelPattern(options.properties.black_levels, sensor.info.color_filter_arrangement);
  sensor.info.white_level = SaturatingCast<int32_t>(options.properties.white_level);
}

void BuildSensorGeometry(const SensorOptions& options, CameraCharacteristics::Sensor& sensor) {
  const Size size = options.properties.pixel_array_size;
  auto& info = sensor.info;
  sensor.orientation = RotationToDegrees(options.description.orientation);
  info.physical_size = {options.properties.physical_size_mm[0], options.properties.physical_size_mm[1]};
  info.pixel_array_size = size;
  info.active_array_size = info.pre_correction_active_array_size = Rect(0, 0, size.width, size.height);

  const std::optional<Size>& unbinned = options.properties.max_resolution_pixel_array_size;
  if (!options.has_maximum_resolution_mode || !unbinned) return;
  info.pixel_array_size_maximum_resolution = unbinned;
  info.active_array_size_maximum_resolution = Rect(0, 0, unbinned->width, unbinned->height);
  info.pre_correction_active_array_size_maximum_resolution = info.active_array_size_maximum_resolution;
  if (size.area() > 0) info.binning_factor = {unbinned->width / size.width, unbinned->height / size.height};
}

bool IsHalTouchRoiTrackingAllowed() {
  const bool allowed = kHalTouchRoiTracking.Get();
  LOG(INFO) << "hal_touch_roi_tracking_enabled: " << (allowed ? "ENABLED" : "DISABLED");
  return allowed;
}

// The values of the lists are described with their tags.
void BuildVendorFeatures(const VendorOptions& options, CameraCharacteristics::Vendor& vendor) {
  if (options.face_landmarks) vendor.available_face_landmarks = GetModes1To6();
  if (options.face_attributes) vendor.available_face_attributes = {0, 1};
  if (options.pet_kinds) vendor.available_pet_kinds = {0, 1, 2};
  if (options.subject_classes) vendor.available_subject_classes = {1, 2};
  if (options.subject_parts) vendor.available_subject_parts = {1};
  if (options.linked_classes) vendor.available_linked_classes = {0, 1, 2};
  if (options.zoom_curve_types) vendor.available_zoom_curve_types = {0, 1};
  vendor.sw_denoise_enabled = options.sw_denoise && kSwDenoise.Find().value_or(options.sw_denoise_default);
  vendor.video_sw_denoise_enabled =
      options.video_sw_denoise && kEnableVideoSwDenoise.Find().value_or(options.video_sw_denoise_default);
  vendor.hal_touch_roi_tracking = IsHalTouchRoiTrackingAllowed() && options.hal_touch_roi_tracking;
  vendor.max_vendor_flash_level = GetRangeSpan(options.flash);
  vendor.tag0bb = options.tag0bb;
  vendor.tag141 = options.tag141;
}

// Of the camera's streams. The front end halves the sensor's picture at least, and small streams get a binned one where
// the sensor has that.
std::vector<Size> FrontEndYuvSizes(const rezaz_api::SensorStaticProperties& sensor,
                                   Span<const StreamConfiguration> streams) {
  const Size picture = sensor.binned_size.area() > 0 ? sensor.binned_size : sensor.pixel_array_size;
  std::vector<Size> sizes;
  std::ranges::copy_if(GetFrontEndYuvSizes(), std::back_inserter(sizes), [&](Size size) {
    const bool is_stream = std::ranges::any_of(streams, [&](const StreamConfiguration& stream) {
      return stream.format == HalPixelFormat::YCBCR_420_888 && stream.size == size;
    });
    return is_stream && 2 * size.width <= picture.width && 2 * size.height <= picture.height;
  });
  return sizes;
}

void BuildVendorCalibration(const VendorOptions& options, CameraCharacteristics::Vendor& vendor) {
  if (options.calibration) {
    vendor.calibration_vector = options.calibration->vector;
    vendor.calibration_optical_center = options.calibration->optical_center;
    vendor.calibration_normalization = options.calibration->normalization;
    vendor.calibration_active_rectangle = options.calibration->active_rectangle;
    vendor.calibration_valid_rectangle = options.calibration->valid_rectangle;
  }
  vendor.white_balance_entry_count = CountWhiteBalanceCalibrationData(options.white_balance);
  vendor.white_balance_gains1 = GetWhiteBalanceFirstGains(options.white_balance);
  vendor.white_balance_gains2 = GetWhiteBalanceSecondGains(options.white_balance);
  vendor.white_balance_gain3 =
      options.white_balance.empty() ? 0 : GetWhiteBalanceAverageThirdGain(options.white_balance);

  vendor.base_iso = options.base_iso;
  if (options.properties == nullptr) return;
  const float lowest = ScaleTiming1(*options.properties, options.base_iso);
  const float highest = ScaleTiming4(*options.properties, options.base_iso);
  vendor.sensitivity_limits = {std::min(lowest, highest), std::max(lowest, highest)};
  vendor.sensitivity_value = ScaleTiming5(*options.properties, options.base_iso);
}

}  // namespace

const ModuleSpec& GetDescriptorModuleSpec(const SensorModuleInfo& camera_module_descriptor) {
  if (camera_module_descriptor.color_filter_arrangement == ColorFilterArrangement::kNir) {
    CHECK_EQ(camera_module_descriptor.module_spec.spectrum, LightSpectrum::kInfrared);
  }
  return camera_module_descriptor.module_spec;
}

void BuildControlCharacteristics(const ControlOptions& options, CameraCharacteristics* characteristics) {
  CameraCharacteristics::Control& control = characteristics->control = {};
  BuildExposureControl(options, control);

  control.af_available_af_modes = {ANDROID_CONTROL_AF_MODE_OFF};
  AppendIf(options.af_modes, control.af_available_af_modes,
           {ANDROID_CONTROL_AF_MODE_AUTO, ANDROID_CONTROL_AF_MODE_MACRO, ANDROID_CONTROL_AF_MODE_CONTINUOUS_VIDEO,
            ANDROID_CONTROL_AF_MODE_CONTINUOUS_PICTURE, ANDROID_CONTROL_AF_MODE_EDOF});
  control.max_regions_af = options.af_region_count;
  control.awb_available_awb_modes = {ANDROID_CONTROL_AWB_MODE_OFF, ANDROID_CONTROL_AWB_MODE_AUTO};
  control.awb_lock_available = true;

  control.available_effects = {ANDROID_CONTROL_EFFECT_MODE_OFF};
  control.available_modes = {ANDROID_CONTROL_MODE_OFF, ANDROID_CONTROL_MODE_AUTO, ANDROID_CONTROL_MODE_USE_SCENE_MODE};
  control.available_scene_modes = SceneModes();
  AppendIf(options.settings_override, control.available_settings_overrides,
           {ANDROID_CONTROL_SETTINGS_OVERRIDE_OFF, ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM});
  control.available_video_stabilization_modes = {ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_OFF,
                                                 ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_ON,
                                                 ANDROID_CONTROL_VIDEO_STABILIZATION_MODE_PREVIEW_STABILIZATION};
  control.zoom_ratio_range = options.zoom_ratio_range;
  control.available_high_speed_video_configurations = options.high_speed_video_configurations;
  control.available_extended_scene_mode_max_sizes = options.extended_scene_mode_max_sizes;
  control.available_extended_scene_mode_zoom_ratio_ranges = options.extended_scene_mode_zoom_ratio_ranges;
}

void BuildFlashInfoCharacteristics(const RangeDescription& flash, CameraCharacteristics* characteristics) {
  characteristics->flash = {
      .info = {.available = GetRangeValid(flash) != 0,
               .strength_maximum_level = GetRangeStepCount1(flash),
               .strength_default_level = GetRangeStepCount2(flash)},
      .single_strength_default_level = GetRangeStepCount3(flash),
      .single_strength_max_level = GetRangeStepCount4(flash),
      .torch_strength_default_level = GetRangeStepCount5(flash),
      .torch_strength_max_level = GetRangeStepCount6(flash),
  };
}

void BuildLensCharacteristics(const LensOptions& options, CameraCharacteristics* characteristics) {
  CameraCharacteristics::Lens& lens = characteristics->lens;
  lens.distortion.assign(options.distortion.begin(), options.distortion.end());
  lens.facing = options.facing;
  lens.info.available_filter_densities = {0.0f};
  lens.info.available_optical_stabilization = {ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF};
  AppendIf(options.has_ois, lens.info.available_optical_stabilization, {ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON});
  lens.info.focus_distance_calibration = ANDROID_LENS_INFO_FOCUS_DISTANCE_CALIBRATION_APPROXIMATE;
  lens.info.hyperfocal_distance = options.hyperfocal_distance;
  lens.info.minimum_focus_distance = options.minimum_focus_distance;
  lens.info.shading_map_size = kShadingMapSize;
  lens.intrinsic_calibration = options.intrinsic_calibration;
  lens.intrinsic_calibration_maximum_resolution = options.intrinsic_calibration_maximum_resolution;
  lens.pose_reference = options.pose_reference;
  lens.pose_rotation.assign(options.pose_rotation.begin(), options.pose_rotation.end());
  lens.pose_translation.assign(options.pose_translation.begin(), options.pose_translation.end());
  if (options.pose_reference == ANDROID_LENS_POSE_REFERENCE_UNDEFINED) std::ranges::fill(lens.pose_translation, 0.0f);
  characteristics->distortion_correction.available_modes = {ANDROID_DISTORTION_CORRECTION_MODE_OFF,
                                                            ANDROID_DISTORTION_CORRECTION_MODE_FAST};
}

std::vector<Size> GetThumbnailSizes() {
  return {
      {0, 0},     {176, 144}, {240, 144}, {256, 144}, {240, 160}, {256, 154}, {246, 184},
      {240, 240}, {320, 216}, {320, 228}, {320, 232}, {320, 240}, {408, 308},
  };
}

std::vector<uint8_t> BuildAvailableCapabilities(const CapabilityOptions& options) {
  std::vector<uint8_t> capabilities = {ANDROID_REQUEST_AVAILABLE_CAPABILITIES_BACKWARD_COMPATIBLE,
                                       ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MANUAL_SENSOR,
                                       ANDROID_REQUEST_AVAILABLE_CAPABILITIES_READ_SENSOR_SETTINGS,
                                       ANDROID_REQUEST_AVAILABLE_CAPABILITIES_MANUAL_POST_PROCESSING,
                                       ANDROID_REQUEST_AVAILABLE_CAPABILITIES_BURST_CAPTURE,
                                       ANDROID_REQUEST_AVAILABLE_CAPABILITIES_STREAM_USE_CASE};
  for (const auto& [option, capability] : kOptionalCapabilities) AppendIf(options.*option, capabilities, {capability});
  return capabilities;
}

void BuildScalerCharacteristics(const ScalerOptions& options, CameraCharacteristics* characteristics) {
  CameraCharacteristics::Scaler& scaler = characteristics->scaler = {};
  scaler.available_max_digital_zoom = options.maximum_digital_zoom;
  scaler.cropping_type = ANDROID_SCALER_CROPPING_TYPE_CENTER_ONLY;
  AppendIf(options.rotate_and_crop, scaler.available_rotate_and_crop_modes,
           {ANDROID_SCALER_ROTATE_AND_CROP_NONE, ANDROID_SCALER_ROTATE_AND_CROP_90, ANDROID_SCALER_ROTATE_AND_CROP_270,
            ANDROID_SCALER_ROTATE_AND_CROP_AUTO});
  scaler.available_stream_use_cases = StreamUseCases(options);
  scaler.default_secure_image_size = options.default_secure_image_size.value_or(Size());

  const auto& streams = scaler.available_stream_configurations =
      BuildAvailableStreamConfigurations(options.stream_configurations);
  scaler.available_stream_configurations_maximum_resolution =
      BuildMaximumResolutionStreamConfigurations(options.maximum_resolution);
  scaler.reprocessing_stream_configurations =
      BuildReprocessingStreamConfigurations(options.reprocessing_configurations);
  scaler.physical_camera_multi_resolution_stream_configurations = BuildPhysicalMultiResolutionStreamConfigurations(
      streams, scaler.available_stream_configurations_maximum_resolution, options.multi_resolution);
  if (options.recommended)
    scaler.available_recommended_stream_configurations = RecommendedStreams(*options.recommended, streams);
  if (options.reprocessing) scaler.available_input_output_formats_map = InputOutputFormatsMap(streams);
}

void BuildSensorCharacteristics(const SensorOptions& options, CameraCharacteristics* characteristics) {
  const rezaz_api::SensorStaticProperties& properties = options.properties;
  CameraCharacteristics::Sensor& sensor = characteristics->sensor = {};
  BuildSensorColors(options, sensor);
  BuildSensorGeometry(options, sensor);

  sensor.available_test_pattern_modes = options.test_pattern_modes;
  AppendIf(options.test_pattern_modes.empty(), sensor.available_test_pattern_modes,
           {ANDROID_SENSOR_TEST_PATTERN_MODE_OFF, ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR,
            ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS, ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS_FADE_TO_GRAY,
            ANDROID_SENSOR_TEST_PATTERN_MODE_PN9});
  sensor.info.timestamp_source = options.timestamps_from_isp ? ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_UNKNOWN
                                                             : ANDROID_SENSOR_INFO_TIMESTAMP_SOURCE_REALTIME;
  sensor.readout_timestamp = ANDROID_SENSOR_READOUT_TIMESTAMP_NOT_SUPPORTED;
  sensor.info.exposure_time_range = properties.settings_range.exposure_time_ns;
  sensor.info.max_frame_duration = properties.settings_range.exposure_time_ns.max;
  sensor.info.sensitivity_range = {SaturatingCast<int32_t>(std::round(ScaleTiming1(properties, options.base_iso))),
                                   SaturatingCast<int32_t>(ScaleTiming2(properties, options.base_iso))};
  sensor.max_analog_sensitivity = SaturatingCast<int32_t>(ScaleTiming3(properties, options.base_iso));
}

void BuildVendorCharacteristics(const VendorOptions& options, CameraCharacteristics* characteristics) {
  CameraCharacteristics::Vendor& vendor = characteristics->vendor = {};
  BuildVendorFeatures(options, vendor);
  BuildVendorCalibration(options, vendor);

  vendor.raw10_configurations1 = options.raw10_configurations1;
  vendor.raw10_configurations2 = options.raw10_configurations2;
  vendor.tag15d = options.tag15d;
  if (options.properties != nullptr) {
    vendor.front_end_yuv_sizes =
        FrontEndYuvSizes(*options.properties, characteristics->scaler.available_stream_configurations);
  }
  if (kRaw16VerticalPdStreams.Get()) {
    vendor.raw16_vertical_pd_configurations = options.raw16_vertical_pd_configurations;
  }
}

}  // namespace rezaz
