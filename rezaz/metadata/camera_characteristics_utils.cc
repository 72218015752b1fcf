#include "rezaz/metadata/camera_characteristics_utils.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "absl/algorithm/container.h"
#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/feature_properties.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using rezaz_api::SensorStaticProperties;

constexpr Property<int32_t> kPartialResultCount{"persist.vendor.camera.partial_result_count", 2,
                                                "in how many parts a result comes, 1 or 2"};

// The platform numbers these alike for every tag that has them.
constexpr uint8_t kOff = 0;
constexpr uint8_t kOn = 1;
constexpr uint8_t kFast = 1;
constexpr uint8_t kHighQuality = 2;

bool IsUsable(const RangeDescription& range) { return range.valid && range.count >= 1; }

int32_t LevelOf(const RangeDescription& range, float current, float minimum, float step) {
  return IsUsable(range) ? SaturatingCast<int32_t>(std::round((current - minimum) / step) + 1) : 0;
}

double VendorMaxAnalogGain(const SensorStaticProperties& properties) {
  return properties.settings_range.vendor_tag_max_analog_gain.value_or(properties.settings_range.analog_gain.max);
}

}  // namespace

bool SupportsReprocessing(const CameraCharacteristics& characteristics) {
  const auto is_raw_input = [](const StreamConfiguration& configuration) {
    return configuration.format == HalPixelFormat::RAW10 && configuration.direction == rezaz_api::StreamType::kInput;
  };
  return std::ranges::any_of(characteristics.scaler.reprocessing_stream_configurations, is_raw_input) ||
         absl::c_linear_search(characteristics.request.available_capabilities,
                               ANDROID_REQUEST_AVAILABLE_CAPABILITIES_PRIVATE_REPROCESSING);
}

bool OffersRaw(const CameraCharacteristics& characteristics, rezaz_api::StreamType direction, Size size) {
  return std::ranges::any_of(
      characteristics.scaler.available_stream_configurations, [&](const StreamConfiguration& offered) {
        return IsRawFormat(offered.format) && offered.direction == direction && offered.size == size;
      });
}

bool IsFrontFacing(const CameraMetadata& characteristics) {
  const auto facing = characteristics.GetEntryData<uint8_t>(ANDROID_LENS_FACING);
  return !facing.empty() && facing[0] == ANDROID_LENS_FACING_FRONT;
}

std::optional<int32_t> GetGlimwickTagValue(const CameraMetadata* session_params) {
  if (session_params == nullptr) return std::nullopt;
  const auto camera = session_params->GetEntryData<int32_t>(rezaz_vendor_tags::kGlimwickCameraId);
  return camera.size() == 1 ? std::optional(camera[0]) : std::nullopt;
}

int32_t RotationToDegrees(int32_t rotation) {
  static constexpr int32_t kDegrees[] = {0, 270, 180, 90};
  CHECK(rotation >= 0 && rotation < std::ssize(kDegrees)) << "Unknown orientation code " << rotation;
  return kDegrees[rotation];
}

uint8_t ToColorFilterArrangement(ColorFilterArrangement value) {
  static constexpr uint8_t kPlatformValues[] = {
      ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_BGGR, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GBRG,
      ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_GRBG, ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGGB,
      ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_RGB,  ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_MONO,
      ANDROID_SENSOR_INFO_COLOR_FILTER_ARRANGEMENT_NIR};
  const auto index = static_cast<size_t>(value);
  CHECK_LT(index, std::size(kPlatformValues)) << "Unknown color filter arrangement";
  return kPlatformValues[index];
}

std::vector<uint8_t> GetFaceDetectModes() {
  if (!kEnableFaceDetection.Get()) return {kOff};
  return {kOff, ANDROID_STATISTICS_FACE_DETECT_MODE_SIMPLE, ANDROID_STATISTICS_FACE_DETECT_MODE_FULL};
}

std::vector<uint8_t> GetModes1To6() { return {1, 2, 3, 4, 5, 6}; }
std::vector<uint8_t> GetModesOffFastHighQuality() { return {kOff, kFast, kHighQuality}; }
std::vector<uint8_t> GetModesOffOn() { return {kOff, kOn}; }
std::vector<uint8_t> GetModesFastHighQuality() { return {kFast, kHighQuality}; }
std::vector<uint8_t> GetModesFast() { return {kFast}; }

std::vector<uint8_t> GetEdgeModes(bool zsl) {
  std::vector<uint8_t> modes = GetModesOffFastHighQuality();
  if (zsl) modes.push_back(ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG);
  return modes;
}

std::vector<uint8_t> GetNoiseReductionModes(bool zsl) {
  std::vector<uint8_t> modes = GetModesOffFastHighQuality();
  if (zsl) modes.push_back(ANDROID_NOISE_REDUCTION_MODE_ZERO_SHUTTER_LAG);
  return modes;
}

int32_t GetPartialResultCount() {
  const int32_t count = kPartialResultCount.Get();
  if (count == 1 || count == 2) return count;
  LOG(WARNING) << "Ignoring a partial result count of " << count << ": results come in one part or two";
  return kPartialResultCount.default_value;
}

uint64_t GetYuv420BufferSize(Size size) {
  return SaturatingCast<uint64_t>(static_cast<double>(size.width) * size.height * 1.5);
}

std::vector<float> ComputeIntrinsicCalibration(Size pixel_array_size, float physical_width, double focal_length) {
  const auto width = static_cast<float>(pixel_array_size.width);
  const auto height = static_cast<float>(pixel_array_size.height);
  const auto focal_pixels = static_cast<float>(focal_length / (physical_width / width));
  return {focal_pixels, focal_pixels, width * 0.5f, height * 0.5f, 0.0f};
}

std::vector<StreamConfiguration> BuildOutputConfigurations(Span<const Size> sizes, HalPixelFormat format,
                                                           int64_t min_frame_duration, int64_t stall_duration) {
  std::vector<StreamConfiguration> configurations;
  for (const Size& size : sizes) {
    configurations.push_back({format, size, rezaz_api::StreamType::kOutput, min_frame_duration, stall_duration});
  }
  return configurations;
}

int32_t GetRangeValid(const RangeDescription& range) { return IsUsable(range) ? 1 : 0; }
int32_t GetRangeStepCount1(const RangeDescription& range) {
  return LevelOf(range, range.maximum3, range.minimum1, range.step1);
}
int32_t GetRangeStepCount2(const RangeDescription& range) {
  return LevelOf(range, range.maximum2, range.minimum1, range.step1);
}
int32_t GetRangeStepCount3(const RangeDescription& range) {
  return LevelOf(range, range.maximum7, range.minimum2, range.step2);
}
int32_t GetRangeStepCount4(const RangeDescription& range) {
  return LevelOf(range, range.maximum6, range.minimum2, range.step2);
}
int32_t GetRangeStepCount5(const RangeDescription& range) {
  return LevelOf(range, range.maximum5, range.minimum1, range.step1);
}
int32_t GetRangeStepCount6(const RangeDescription& range) {
  return LevelOf(range, range.maximum4, range.minimum1, range.step1);
}

int32_t GetRangeSpan(const RangeDescription& range) {
  return IsUsable(range) ? SaturatingCast<int32_t>((range.maximum1 - range.minimum1) / range.step1) : 0;
}

float ScaleTiming1(const SensorStaticProperties& properties, float base_iso) {
  return static_cast<float>(properties.settings_range.analog_gain.min * properties.settings_range.digital_gain.min *
                            base_iso);
}

float ScaleTiming2(const SensorStaticProperties& properties, float base_iso) {
  return static_cast<float>(properties.settings_range.analog_gain.max * properties.settings_range.digital_gain.max *
                            base_iso);
}

float ScaleTiming3(const SensorStaticProperties& properties, float base_iso) {
  return static_cast<float>(properties.settings_range.analog_gain.max * base_iso);
}

float ScaleTiming4(const SensorStaticProperties& properties, float base_iso) {
  return static_cast<float>(VendorMaxAnalogGain(properties) * properties.settings_range.digital_gain.max * base_iso);
}

float ScaleTiming5(const SensorStaticProperties& properties, float base_iso) {
  return static_cast<float>(VendorMaxAnalogGain(properties) * base_iso);
}

}  // namespace rezaz
