/*
 * Copies a capture's size, time, lens, position, orientation, exposure, lighting and device into
 * an ExifUtils, one group after another. ExifCapture does the lookups in the results; position and
 * orientation are read from the request directly. Each group skips what is missing and hands the
 * first failure up, which ends the filling. A protobuf with camera ids and zoom state may be added
 * as the maker note.
 */
#include "rezaz/utils/exif/exif_from_metadata.h"

#include <algorithm>
#include <optional>

#include "rezaz/api/algo/proto/exif_maker_note.pb.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/utils/exif/exif_capture.h"

namespace rezaz {
namespace {

Status SetLens(const ExifCapture& capture, ExifUtils& exif) {
  if (const auto millimeters = capture.GetFocalLength()) {
    RETURN_IF_ERROR(exif.SetFocalLength(*millimeters, ExifCapture::kLensDenominator));
  }
  const auto f_number = capture.GetFNumber();
  return f_number ? exif.SetFNumber(*f_number, ExifCapture::kLensDenominator) : OkStatus();
}

// Position, method and time are independent: each may be missing without holding up the others.
Status SetGps(const CameraMetadata& request, ExifUtils& exif) {
  if (const auto position = request.GetEntryData<double>(ANDROID_JPEG_GPS_COORDINATES); !position.empty()) {
    // Tested before anything is written, so a short entry leaves no half position behind. The
    // values are latitude, longitude and altitude, in that order.
    if (position.size() < 3) {
      return NotFoundErrorBuilder() << "Gps coordinates in metadata has only: " << position.size()
                                    << " entries, less than the expected 3";
    }
    RETURN_IF_ERROR(exif.SetGpsLatitude(position[0]));
    RETURN_IF_ERROR(exif.SetGpsLongitude(position[1]));
    RETURN_IF_ERROR(exif.SetGpsAltitude(position[2]));
  }
  if (const auto method = request.GetEntryData<uint8_t>(ANDROID_JPEG_GPS_PROCESSING_METHOD); !method.empty()) {
    // Stops at the first zero byte, so that a C string's terminator and padding stay out of the
    // tag; without a zero all bytes are taken.
    RETURN_IF_ERROR(exif.SetGpsProcessingMethod(std::string(method.begin(), std::ranges::find(method, 0))));
  }
  const auto seconds = request.GetFirst<int64_t>(ANDROID_JPEG_GPS_TIMESTAMP);
  return seconds ? exif.SetGpsTimestamp(FromUnixSeconds(*seconds)) : OkStatus();
}

Status SetExposure(const ExifCapture& capture, ExifUtils& exif) {
  if (const auto time = capture.GetExposureTime())
    RETURN_IF_ERROR(exif.SetExposureTime(time->seconds, time->denominator));
  const auto iso = capture.GetIsoSpeedRating();
  return iso ? exif.SetIsoSpeedRating(*iso) : OkStatus();
}

Status SetLighting(const ExifCapture& capture, bool flash_available, ExifUtils& exif) {
  // Written for every capture, even without flash metadata, as GetFlash always has an answer.
  RETURN_IF_ERROR(exif.SetFlash(capture.GetFlash(flash_available)));
  const auto white_balance = capture.GetWhiteBalance();
  return white_balance ? exif.SetWhiteBalance(*white_balance) : OkStatus();
}

// Both tags are written even when the device is not to be revealed, then with the defaults of
// ExifDevice.
Status SetMakeAndModel(ExifUtils& exif) {
  ASSIGN_OR_RETURN(const ExifDevice device, GetExifDevice());
  RETURN_IF_ERROR(exif.SetMake(device.make));
  return exif.SetModel(device.model);
}

}  // namespace

Status SetExifFromMetadata(ExifUtils* exif_utils, const CameraMetadata& request, const CameraMetadata* secondary_result,
                           const CameraMetadata& primary_result, Time capture_time, uint32_t width, uint32_t height,
                           bool add_maker_note, bool flash_available) {
  CHECK(exif_utils != nullptr);
  ExifUtils& exif = *exif_utils;
  // Keeps only references to the metadata, which outlives this call. The secondary result comes
  // last here but before the primary one in this function's parameters.
  const ExifCapture capture(request, primary_result, secondary_result);
  RETURN_IF_ERROR(exif.SetImageWidth(width));
  RETURN_IF_ERROR(exif.SetImageHeight(height));
  // One time goes into two tags: the first holds the date down to the second, the other the
  // fraction, such as "005000" for 5 ms.
  RETURN_IF_ERROR(exif.SetDateTime(capture_time));
  RETURN_IF_ERROR(exif.SetSubsecTime(capture_time));
  RETURN_IF_ERROR(SetLens(capture, exif));
  RETURN_IF_ERROR(SetGps(request, exif));
  // In degrees, which ExifUtils turns into the EXIF code: 270 becomes 8, while 45 is refused and
  // ends the filling.
  if (const auto degrees = request.GetFirst<int32_t>(ANDROID_JPEG_ORIENTATION)) {
    RETURN_IF_ERROR(exif.SetOrientation(*degrees));
  }
  RETURN_IF_ERROR(SetExposure(capture, exif));
  RETURN_IF_ERROR(SetLighting(capture, flash_available, exif));
  RETURN_IF_ERROR(SetMakeAndModel(exif));
  return add_maker_note ? exif.SetMakerNote(BuildExifMakerNote(request, primary_result)) : OkStatus();
}

// The mutable_ accessor creates the inner message, so it is called only when there is a value to
// store. Otherwise a note with nothing in it would no longer serialise to an empty string.
std::string BuildExifMakerNote(const CameraMetadata& request, const CameraMetadata& primary_result) {
  rezaz_api::ExifMakerNote note;
  // A request without a usable multi-camera state is no error; the ids are just left out.
  if (const StatusOr<MulticamState> state = GetMulticamState(request); state.ok()) {
    note.mutable_multi_camera_debug_data()->set_current_camera_id(state->lead_camera_id);
    // Without a follower the signed id comes out as -1.
    note.mutable_multi_camera_debug_data()->set_follower_camera_id(static_cast<int32_t>(state->first_follower()));
  }
  if (const auto value = primary_result.GetFirst<int32_t>(rezaz_vendor_tags::kMulticamDebugValue)) {
    note.mutable_multi_camera_debug_data()->set_zoom_state(*value);
  }
  return note.SerializeAsString();
}

}  // namespace rezaz
