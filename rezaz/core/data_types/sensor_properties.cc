#include "rezaz/core/data_types/sensor_properties.h"

#include <array>
#include <string_view>
#include <vector>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/core/data_types/distortion_coefficients.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;
using rezaz_api::CsiDataType;

constexpr size_t kMostEntries = 21;

template <typename T>
void Insert(CameraMetadata& metadata, uint32_t tag, const std::vector<T>& values) {
  metadata.InsertOrUpdate(tag, CameraMetadata::Entry<T>(values.size(), values.data()), kNoMetadataType);
}

template <typename T>
void Insert(CameraMetadata& metadata, uint32_t tag, T value) {
  metadata.InsertOrUpdate(tag, CameraMetadata::Entry<T>(1, &value), kNoMetadataType);
}

std::vector<int32_t> OriginAndSize(const Rect& rect) { return {rect.left(), rect.top(), rect.width(), rect.height()}; }

void PrintFurtherExposure(std::ostream& os, std::string_view label, const SensorRegisterExposure& exposure) {
  os << ", " << label << " analog_gain: " << exposure.analog_gain;
  os << ", " << label << " digital_gain: " << exposure.digital_gain;
  os << ", " << label << " coarse_integration_time: " << exposure.coarse_integration_time;
  os << ", " << label << " fine_integration_time: " << exposure.fine_integration_time;
  os << ", " << label << " coarse_integration_time_lshift: " << exposure.coarse_integration_time_lshift;
}

}  // namespace

std::ostream& operator<<(std::ostream& os, const SensorExposureSet& set) {
  if (set.exposures.empty()) return os << "{exposure set not inited}";
  const SensorRegisterExposure& first = set.exposures.GetFirstExposure();
  os << "{exposure frame count: " << set.exposures.size() << ", analog_gain: " << first.analog_gain
     << ", digital_gain: " << first.digital_gain << ", frame_length: " << set.frame_length
     << ", frame_length_line_lshift: " << set.frame_length_line_lshift
     << ", coarse_integration_time: " << first.coarse_integration_time
     << ", fine_integration_time: " << first.fine_integration_time
     << ", coarse_integration_time_lshift: " << first.coarse_integration_time_lshift;
  if (set.exposures.size() == 2) PrintFurtherExposure(os, "long", set.exposures.GetLastExposure());
  if (set.exposures.size() == 3) PrintFurtherExposure(os, "mid", set.exposures.GetMiddleExposure());
  if (!set.strobe_settings.empty()) {
    os << ", strobe settings: [";
    for (const auto& [address, value] : set.strobe_settings) os << " (addr: " << address << ", value: " << value << ")";
    os << "]";
  }
  return os << "}";
}

void SensorProperties::SetCalibration(const LensDistortionCalibration& record) {
  if (!calibration) calibration.emplace();
  const auto coefficients = GetDistortionCoefficients(record);
  calibration->coefficients.assign(coefficients.begin(), coefficients.end());
  const auto corners = [](const Rect& r) { return std::vector<int32_t>{r.left(), r.top(), r.right(), r.bottom()}; };
  calibration->optical_center = {record.optical_center.x, record.optical_center.y};
  calibration->normalization = {record.normalization.x, record.normalization.y};
  calibration->active_rectangle = corners(record.active_rectangle);
  calibration->valid_rectangle = corners(record.valid_rectangle);
}

std::shared_ptr<const CameraMetadata> SensorProperties::GetMetadata() const {
  auto metadata = std::make_shared<CameraMetadataImplementation>(kMostEntries);
  CameraMetadata& out = *metadata;
  const double sensitivity = analog_gain * digital_gain * base_iso;
  Insert(out, ANDROID_SENSOR_EXPOSURE_TIME, ToInt64Nanoseconds(exposure_time));
  if (raw_crop_region) Insert(out, ANDROID_SCALER_RAW_CROP_REGION, OriginAndSize(*raw_crop_region));
  Insert(out, ANDROID_SENSOR_SENSITIVITY, SaturatingRound<int32_t>(sensitivity));
  Insert(out, ANDROID_SENSOR_ROLLING_SHUTTER_SKEW, ToInt64Nanoseconds(rolling_shutter_skew));
  Insert(out, ANDROID_SENSOR_NOISE_PROFILE, noise_profile);
  Insert(out, ANDROID_SENSOR_GREEN_SPLIT, green_split);
  Insert(out, tags::kSensorTemperature, SaturatingCast<int32_t>(temperature.value_or(0)));
  Insert(out, tags::kExactSensorTemperature, temperature.value_or(0));
  Insert(out, tags::kExactSensitivity, static_cast<float>(sensitivity));
  Insert(out, ANDROID_SENSOR_PIXEL_MODE, pixel_mode);
  Insert(out, tags::kAnalogGain, static_cast<float>(analog_gain));
  Insert(out, tags::kDigitalGain, static_cast<float>(digital_gain));
  if (calibration) {
    Insert(out, tags::kCalibrationVector, calibration->coefficients);
    Insert(out, tags::kCalibrationOpticalCenter, calibration->optical_center);
    Insert(out, tags::kCalibrationNormalization, calibration->normalization);
    Insert(out, tags::kCalibrationActiveRectangle, calibration->active_rectangle);
    Insert(out, tags::kCalibrationValidRectangle, calibration->valid_rectangle);
  }
  Insert(out, tags::kActivatedSensorCapability, uint8_t{activated_capabilities.dodud});
  if (hot_pixel_map) Insert(out, ANDROID_STATISTICS_HOT_PIXEL_MAP, *hot_pixel_map);
  if (publish_flash) Insert(out, tags::kFlashFired, uint8_t{flash_status == 1});
  if (publish_capabilities) {
    Insert(out, tags::kActivatedSensorCapabilities, SerializeActivatedSensorCapabilities(activated_capabilities));
  }
  return metadata;
}

absl::flat_hash_set<uint32_t> SensorProperties::GetMetadataTags() const {
  absl::flat_hash_set<uint32_t> result = {ANDROID_SENSOR_EXPOSURE_TIME,
                                          ANDROID_SENSOR_SENSITIVITY,
                                          ANDROID_SENSOR_ROLLING_SHUTTER_SKEW,
                                          ANDROID_SENSOR_NOISE_PROFILE,
                                          ANDROID_SENSOR_GREEN_SPLIT,
                                          ANDROID_STATISTICS_HOT_PIXEL_MAP,
                                          tags::kSensorTemperature,
                                          tags::kExactSensorTemperature,
                                          tags::kExactSensitivity,
                                          tags::kAnalogGain,
                                          tags::kDigitalGain};
  if (calibration) {
    result.insert({tags::kCalibrationVector, tags::kCalibrationOpticalCenter, tags::kCalibrationNormalization,
                   tags::kCalibrationActiveRectangle, tags::kCalibrationValidRectangle});
  }
  return result;
}

StatusOr<HalPixelFormat> CsiDataTypeToHalPixelFormat(CsiDataType type) {
  switch (type) {
    case CsiDataType::kEmbedded8: return HalPixelFormat::BLOB;
    case CsiDataType::kRgb888: return HalPixelFormat::RGB_888;
    case CsiDataType::kRaw10:
    case CsiDataType::kUserDefined7: return HalPixelFormat::RAW10;
    case CsiDataType::kRaw12: return HalPixelFormat::RAW12;
    case CsiDataType::kRaw14:
    case CsiDataType::kRaw16: return HalPixelFormat::RAW16;
    default:
      return UnimplementedErrorBuilder() << "Unsupported CsiDataType: " << type << ", unable to get HalPixelFormat.";
  }
}

}  // namespace rezaz
