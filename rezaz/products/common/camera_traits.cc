#include "rezaz/products/common/camera_traits.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/drivers/sensors/common/sensor_mode_choice.h"

namespace rezaz {
namespace {

constexpr Property<bool> kSettingsOverride{"vendor.camera.debug.settings_override_support", false,
                                           "cameras offer that a request's zoom takes effect early"};

namespace tags = rezaz_vendor_tags;
using enum HalPixelFormat;
using rezaz_api::SensorStaticProperties;

constexpr float kDefaultBaseIso = 100.0f;
constexpr int64_t kFrameDurationAt30Fps = 33'333'333;
constexpr float kHighSpeedFps = 120;  // only sessions that ask for it get such a mode
constexpr uint32_t kFullKeyLevel = 2;
constexpr uint8_t kPipelineMaxDepth = 7;
constexpr int32_t kMaxFaceCount = 10;
constexpr int32_t kMaxCurvePoints = 64;

constexpr uint32_t kSessionKeys[] = {
    ANDROID_CONTROL_AE_TARGET_FPS_RANGE,
    ANDROID_CONTROL_SCENE_MODE,
    tags::kVideoBokehRequest,
    tags::kFirstPartyCamera,
    tags::kCameraExtension,
    tags::kEisMode,
    tags::kLookaheadEis,
    tags::kVideoTelephony,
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

bool SupportsSettingsOverride() {
  static const bool supported = kSettingsOverride.Get();
  return supported;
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

void DescribeSensor(const CameraTraits& traits, const Characteristics3A& characteristics_3a,
                    WhiteBalanceEntries white_balance, CameraCharacteristics& camera) {
  camera.module_spec = GetDescriptorModuleSpec(traits.module);
  const SensorOptions options = {
      .test_pattern_modes = {ANDROID_SENSOR_TEST_PATTERN_MODE_OFF, ANDROID_SENSOR_TEST_PATTERN_MODE_SOLID_COLOR,
                             ANDROID_SENSOR_TEST_PATTERN_MODE_COLOR_BARS, ANDROID_SENSOR_TEST_PATTERN_MODE_PN9},
      .white_balance = white_balance,
      .properties = traits.sensor,
      .description = traits.module,
      .color_data = characteristics_3a.awb ? characteristics_3a.awb->color_data : SensorColorData(),
      .base_iso = BaseIso(characteristics_3a),
  };
  BuildSensorCharacteristics(options, &camera);
}

bool IsRaw(HalPixelFormat format) { return format == RAW10 || format == RAW12 || format == RAW16; }

// What the fastest mode does that can fill such a stream, in frames a second; 0 when none can. Raw pictures are not
// scaled. A lens of fewer pixels than that gives all that it has.
float FindFrameRate(const SensorStaticProperties& sensor, HalPixelFormat format, Size size) {
  const bool is_raw = IsRaw(format);
  const Size needed = FitIntoArray(size, sensor.pixel_array_size);
  float fastest = 0;
  for (const auto& [picture, frame_rate] : sensor.pictures) {
    const bool fills = is_raw ? picture == size : picture.width >= needed.width && picture.height >= needed.height;
    if (fills && frame_rate < kHighSpeedFps) fastest = std::max(fastest, frame_rate);
  }
  return fastest;
}

// The same for all lenses, as any of them may lead. Raw pictures are always the main one's.
float FindFrameRate(const CameraTraits& traits, HalPixelFormat format, Size size) {
  float slowest = FindFrameRate(traits.sensor, format, size);
  if (IsRaw(format)) return slowest;
  for (const SensorStaticProperties& sensor : traits.further_sensors)
    slowest = std::min(slowest, FindFrameRate(sensor, format, size));
  return slowest;
}

// Leaves only ranges that end where the sensor's modes do, or before.
void LimitFrameRateRanges(int32_t fastest, std::vector<Range<int32_t>>& ranges) {
  const auto is_kept = [&](const Range<int32_t>& range) { return range.max <= fastest || range.max >= kHighSpeedFps; };
  if (std::ranges::all_of(ranges, is_kept)) return;
  for (Range<int32_t>& range : ranges) {
    if (!is_kept(range)) range = {std::min(range.min, fastest), fastest};
  }
  // Default requests take the first, unless there is one for 30 frames a second.
  std::ranges::sort(ranges,
                    [](const auto& a, const auto& b) { return std::pair(-a.max, a.min) < std::pair(-b.max, b.min); });
  ranges.erase(std::ranges::unique(ranges).begin(), ranges.end());
}

// Promises for each size what the sensors' modes keep, up to the highest rate that applications can ask for.
void DescribeFrameRates(const CameraTraits& traits, CameraCharacteristics& camera) {
  auto& ranges = camera.control.ae_available_target_fps_ranges;
  const auto fastest = static_cast<int32_t>(std::lround(FindFrameRate(traits, {}, {})));  // 29.97 is 30
  if (fastest > 0) LimitFrameRateRanges(fastest, ranges);
  float announced = 0;
  for (const Range<int32_t>& range : ranges) {
    if (range.max < kHighSpeedFps) announced = std::max<float>(announced, range.max);
  }
  if (announced == 0) return;
  for (auto* const streams : {&camera.scaler.available_stream_configurations, &camera.vendor.raw10_configurations1}) {
    for (StreamConfiguration& stream : *streams) {
      const float kept = FindFrameRate(traits, stream.format, stream.size);
      const float frame_rate = kept > 0 ? std::min(kept, announced) : announced;
      stream.min_frame_duration = std::max(stream.min_frame_duration, static_cast<int64_t>(1e9 / frame_rate));
      // One that stalls does so for a frame.
      if (stream.stall_duration > 0) stream.stall_duration = std::max(stream.stall_duration, stream.min_frame_duration);
    }
  }
}

void BuildRequestCharacteristics(const RequestOptions& options, CameraCharacteristics* characteristics) {
  characteristics->request = {
      .available_capabilities = BuildAvailableCapabilities(options.capabilities),
      .available_characteristics_keys =
          BuildAvailableKeys(KeyKind::kCharacteristics, kFullKeyLevel, options.characteristics_keys),
      .available_request_keys = BuildAvailableKeys(KeyKind::kRequest, kFullKeyLevel, options.request_keys),
      .available_result_keys = BuildAvailableKeys(KeyKind::kResult, kFullKeyLevel, options.result_keys),
      .available_session_keys = options.session_keys,
      .max_num_output_streams = {/*raw*/ 1, /*processed*/ 3, /*stalling*/ 2},
      .partial_result_count = GetPartialResultCount(),
      .pipeline_max_depth = kPipelineMaxDepth,
  };
  characteristics->request.available_physical_camera_request_keys = options.physical_camera_request_keys;
  characteristics->request.max_num_input_streams = options.max_num_input_streams;
  // Each camera draws a solid colour, and tells its lens shading to whoever develops a raw picture.
  characteristics->request.available_request_keys.push_back(ANDROID_SENSOR_TEST_PATTERN_DATA);
  for (const uint32_t key : {ANDROID_SENSOR_TEST_PATTERN_DATA, ANDROID_STATISTICS_LENS_SHADING_MAP})
    characteristics->request.available_result_keys.push_back(key);
}

RequestOptions PlainRequestOptions() {
  using enum KeySwitch;
  RequestOptions request = {.capabilities = {.raw = true},
                            .session_keys = {std::begin(kSessionKeys), std::end(kSessionKeys)}};
  request.AddKeys(kDistortionCorrection);
  request.AddKeys(kRotateAndCrop);
  if (SupportsSettingsOverride()) request.AddKeys(kSettingsOverride);
  request.AddFrameKeys(kDynamicProfiling);
  request.AddFrameKeys(kZsl);
  return request;
}

}  // namespace

void RequestOptions::AddFrameKeys(KeySwitch feature) {
  request_keys.push_back(feature);
  result_keys.push_back(feature);
}

void RequestOptions::AddKeys(KeySwitch feature) {
  characteristics_keys.push_back(feature);
  AddFrameKeys(feature);
}

void CameraTraits::SetZoomRange(Range<float> range) {
  control.zoom_ratio_range = range;
  scaler.maximum_digital_zoom = range.max;
}

CameraTraits PlainCameraTraits(const SensorModuleInfo& module, const SensorStaticProperties& sensor) {
  const bool faces_rear = module.module_spec.position == CameraPosition::kRear;
  return {
      .module = module,
      .sensor = sensor,
      .control = {.target_fps_ranges = {{15, 15}, {15, 30}, {30, 30}}, .settings_override = SupportsSettingsOverride()},
      .lens = {.facing = faces_rear ? ANDROID_LENS_FACING_BACK : ANDROID_LENS_FACING_FRONT,
               .intrinsic_calibration = ComputeIntrinsicCalibration(sensor.pixel_array_size, sensor.physical_size_mm[0],
                                                                    module.lens.focal_length),
               .pose_rotation = {1, 0, 0, 0}},
      .scaler = {.stream_configurations = {.maximum_size = sensor.pixel_array_size, .add_maximum_size = true},
                 .rotate_and_crop = true},
      .request = PlainRequestOptions(),
      .vendor = {.face_landmarks = true,
                 .face_attributes = true,
                 .sw_denoise = true,
                 .sw_denoise_default = true,
                 .video_sw_denoise = true,
                 .video_sw_denoise_default = true,
                 .raw10_configurations1 =
                     BuildOutputConfigurations(RawSizes(sensor), HalPixelFormat::RAW10, 0, kFrameDurationAt30Fps)},
  };
}

RangeDescription DescribeFlash(const FlashLed& led) {
  const rezaz_api::FlashDeviceSpec& flash = led.spec;
  // Without steps, the first level is the strongest.
  const auto step = [&](float min, float max) {
    const int32_t steps = flash.max_flash_level - 1;
    return steps > 0 && max > min ? (max - min) / steps : std::numeric_limits<float>::infinity();
  };
  return {.count = flash.num_leds,
          .minimum1 = flash.min_torch_current,
          .maximum1 = flash.max_torch_current,
          .minimum2 = flash.min_strobe_current,
          .step1 = step(flash.min_torch_current, flash.max_torch_current),
          .step2 = step(flash.min_strobe_current, flash.max_strobe_current),
          .maximum2 = led.default_torch_current,
          .maximum3 = flash.max_torch_current,
          .maximum4 = flash.max_torch_current,
          .maximum5 = led.default_torch_current,
          .maximum6 = flash.max_strobe_current,
          .maximum7 = led.default_strobe_current,
          .valid = true};
}

std::unique_ptr<CameraCharacteristics> BuildCameraCharacteristics(const CameraTraits& traits,
                                                                  const Characteristics3A& characteristics_3a,
                                                                  WhiteBalanceEntries white_balance) {
  auto camera = std::make_unique<CameraCharacteristics>();
  DescribeSensor(traits, characteristics_3a, white_balance, *camera);
  camera->lens_infos = {traits.module.lens};
  BuildLensCharacteristics(traits.lens, camera.get());
  BuildScalerCharacteristics(traits.scaler, camera.get());
  camera->jpeg.available_thumbnail_sizes = GetThumbnailSizes();
  camera->jpeg.max_size = static_cast<int32_t>(GetYuv420BufferSize(traits.sensor.pixel_array_size));
  DescribeProcessing(*camera);
  BuildControlCharacteristics(traits.control, camera.get());
  BuildFlashInfoCharacteristics(traits.flash, camera.get());
  BuildRequestCharacteristics(traits.request, camera.get());

  VendorOptions vendor = traits.vendor;
  vendor.flash = traits.flash;
  vendor.white_balance = white_balance;
  vendor.properties = &traits.sensor;
  vendor.base_iso = BaseIso(characteristics_3a);
  BuildVendorCharacteristics(vendor, camera.get());

  camera->logical_multi_camera.default_sensor_module_spec = traits.default_sensor_module_spec;
  Characteristics3A algorithms = characteristics_3a;
  if (traits.module.lens.fixed_focus) algorithms.af.reset();  // they can't move its lens
  UpdateCharacteristics3A(algorithms, camera.get());
  DescribeFrameRates(traits, *camera);
  return camera;
}

}  // namespace rezaz
