#include "rezaz/utils/exif/exif_from_metadata.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "rezaz/api/algo/proto/exif_maker_note.pb.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

constexpr uint32_t kLensDenominator = 10'000;
constexpr uint32_t kNanosPerSecond = 1'000'000'000;
constexpr uint32_t kMicrosPerSecond = 1'000'000;
enum ExifFlash : uint16_t { kFlashDidNotFire = 0, kFlashFired = 1, kNoFlashFunction = 32 };
enum ExifWhiteBalance : uint16_t { kAutoWhiteBalance = 0, kManualWhiteBalance = 1 };

struct Capture {
  template <typename T>
  std::optional<T> GetResultEntryData(uint32_t tag) const {
    const std::optional<T> value = primary_result.GetFirst<T>(tag);
    return value || secondary_result == nullptr ? value : secondary_result->GetFirst<T>(tag);
  }

  std::optional<float> GetLensValue(uint32_t tag, const char* name) const {
    std::optional<float> value = GetResultEntryData<float>(tag);
    if (!value) value = request.GetFirst<float>(tag);
    if (!value) LOG(ERROR) << "Fail in getting " << name << " from neither result metadata nor request metadata";
    return value;
  }

  const CameraMetadata& request;
  const CameraMetadata& primary_result;
  const CameraMetadata* secondary_result;
};

Status SetLens(const Capture& capture, ExifUtils& exif) {
  if (const auto millimeters = capture.GetLensValue(ANDROID_LENS_FOCAL_LENGTH, "focal length")) {
    RETURN_IF_ERROR(exif.SetFocalLength(*millimeters, kLensDenominator));
  }
  const auto f_number = capture.GetLensValue(ANDROID_LENS_APERTURE, "lens aperture");
  return f_number ? exif.SetFNumber(*f_number, kLensDenominator) : OkStatus();
}

Status SetGps(const CameraMetadata& request, ExifUtils& exif) {
  if (const auto position = request.GetEntryData<double>(ANDROID_JPEG_GPS_COORDINATES); !position.empty()) {
    if (position.size() < 3) {
      return NotFoundErrorBuilder() << "Gps coordinates in metadata has only: " << position.size()
                                    << " entries, less than the expected 3";
    }
    RETURN_IF_ERROR(exif.SetGpsLatitude(position[0]));
    RETURN_IF_ERROR(exif.SetGpsLongitude(position[1]));
    RETURN_IF_ERROR(exif.SetGpsAltitude(position[2]));
  }
  if (const auto method = request.GetEntryData<uint8_t>(ANDROID_JPEG_GPS_PROCESSING_METHOD); !method.empty()) {
    RETURN_IF_ERROR(exif.SetGpsProcessingMethod(std::string(method.begin(), std::ranges::find(method, 0))));
  }
  const auto seconds = request.GetFirst<int64_t>(ANDROID_JPEG_GPS_TIMESTAMP);
  return seconds ? exif.SetGpsTimestamp(FromUnixSeconds(*seconds)) : OkStatus();
}

Status SetExposure(const Capture& capture, ExifUtils& exif) {
  if (const auto ns = capture.GetResultEntryData<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME)) {
    // The numerator holds only about four seconds of nanoseconds.
    const uint32_t denominator = *ns <= std::numeric_limits<uint32_t>::max() ? kNanosPerSecond : kMicrosPerSecond;
    RETURN_IF_ERROR(exif.SetExposureTime(static_cast<double>(*ns) / kNanosPerSecond, denominator));
  }
  const auto sensitivity = capture.GetResultEntryData<int32_t>(ANDROID_SENSOR_SENSITIVITY);
  if (!sensitivity) return OkStatus();
  const int64_t percent = capture.GetResultEntryData<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST).value_or(100);
  const int64_t iso = std::clamp<int64_t>(*sensitivity * percent / 100, 0, std::numeric_limits<uint16_t>::max());
  return exif.SetIsoSpeedRating(static_cast<uint16_t>(iso));
}

Status SetLighting(const Capture& capture, bool flash_available, ExifUtils& exif) {
  const auto state = capture.GetResultEntryData<uint8_t>(ANDROID_FLASH_STATE);
  const bool fired = state == ANDROID_FLASH_STATE_FIRED || state == ANDROID_FLASH_STATE_PARTIAL;
  RETURN_IF_ERROR(exif.SetFlash(!flash_available ? kNoFlashFunction : fired ? kFlashFired : kFlashDidNotFire));

  const auto awb_mode = capture.GetResultEntryData<uint8_t>(ANDROID_CONTROL_AWB_MODE);
  if (!awb_mode) return OkStatus();
  return exif.SetWhiteBalance(*awb_mode == ANDROID_CONTROL_AWB_MODE_AUTO ? kAutoWhiteBalance : kManualWhiteBalance);
}

// Pictures do not tell which device took them unless it has been told to.
Status SetMakeAndModel(ExifUtils& exif) {
  std::string make = "CAM_YY";
  std::string model = "CAM_XX";
  if (GetBoolProperty("persist.vendor.camera.exif_reveal_make_model", false)) {
    const SystemProperties& properties = SystemProperties::GetInstance();
    ASSIGN_OR_RETURN(make, properties.Get("ro.product.product.manufacturer"),
                     "Failed to get make from system properties");
    ASSIGN_OR_RETURN(model, properties.Get("ro.product.product.model"), "Failed to get model from system properties");
  }
  RETURN_IF_ERROR(exif.SetMake(make));
  return exif.SetModel(model);
}

}  // namespace

Status SetExifFromMetadata(ExifUtils* exif_utils, const CameraMetadata& request, const CameraMetadata* secondary_result,
                           const CameraMetadata& primary_result, Time capture_time, uint32_t width, uint32_t height,
                           bool add_maker_note, bool flash_available) {
  CHECK(exif_utils != nullptr);
  ExifUtils& exif = *exif_utils;
  const Capture capture = {request, primary_result, secondary_result};
  RETURN_IF_ERROR(exif.SetImageWidth(width));
  RETURN_IF_ERROR(exif.SetImageHeight(height));
  RETURN_IF_ERROR(exif.SetDateTime(capture_time));
  RETURN_IF_ERROR(exif.SetSubsecTime(capture_time));
  RETURN_IF_ERROR(SetLens(capture, exif));
  RETURN_IF_ERROR(SetGps(request, exif));
  if (const auto degrees = request.GetFirst<int32_t>(ANDROID_JPEG_ORIENTATION)) {
    RETURN_IF_ERROR(exif.SetOrientation(*degrees));
  }
  RETURN_IF_ERROR(SetExposure(capture, exif));
  RETURN_IF_ERROR(SetLighting(capture, flash_available, exif));
  RETURN_IF_ERROR(SetMakeAndModel(exif));
  return add_maker_note ? exif.SetMakerNote(BuildExifMakerNote(request, primary_result)) : OkStatus();
}

std::string BuildExifMakerNote(const CameraMetadata& request, const CameraMetadata& primary_result) {
  rezaz_api::ExifMakerNote note;
  if (const StatusOr<MulticamState> state = GetMulticamState(request); state.ok()) {
    note.mutable_multi_camera_debug_data()->set_current_camera_id(state->lead_camera_id);
    note.mutable_multi_camera_debug_data()->set_follower_camera_id(static_cast<int32_t>(state->first_follower()));
  }
  if (const auto value = primary_result.GetFirst<int32_t>(rezaz_vendor_tags::kMulticamDebugValue)) {
    note.mutable_multi_camera_debug_data()->set_zoom_state(*value);
  }
  return note.SerializeAsString();
}

}  // namespace rezaz
