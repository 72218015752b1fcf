#include "rezaz/silo/hardware/socs/ruz/controllers/jpeg/hw_jpeg_exif_builder.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>

#include "fmt/format.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/utils/exif/exif_capture.h"
#include "rezaz/utils/exif/exif_from_metadata.h"

namespace rezaz {
namespace {

constexpr size_t kSubSecondDigits = 5;

HwJpegRational ToRational(double value, uint32_t denominator) {
  return {SaturatingRound<uint32_t>(value * denominator), denominator};
}

// Empty when it does not have the usual length.
std::string FormatTime(const tm& time, const char* format, size_t length) {
  std::string text(length + 1, '\0');
  text.resize(std::strftime(text.data(), text.size(), format, &time) == length ? length : 0);
  return text;
}

void SetTime(Time time, HwJpegExif& exif) {
  const time_t seconds = ToTimeT(time);
  if (tm local{}; localtime_r(&seconds, &local) != nullptr) exif.date_time = FormatTime(local, "%Y:%m:%d %H:%M:%S", 19);
  exif.sub_sec_time = fmt::format("{:06}", ToUnixMicros(time) % 1'000'000).substr(0, kSubSecondDigits);
}

void SetCapture(const ExifCapture& capture, bool flash_available, HwJpegExif& exif) {
  if (const auto length = capture.GetFocalLength())
    exif.focal_length = ToRational(*length, ExifCapture::kLensDenominator);
  if (const auto f_number = capture.GetFNumber()) exif.f_number = ToRational(*f_number, ExifCapture::kLensDenominator);
  if (const auto time = capture.GetExposureTime()) exif.exposure_time = ToRational(time->seconds, time->denominator);
  exif.iso_speed_ratings = capture.GetIsoSpeedRating().value_or(0);
  exif.flash = capture.GetFlash(flash_available);
  exif.white_balance = capture.GetWhiteBalance().value_or(0);
}

// Degrees, minutes and seconds. Rounded before it is split, so that the seconds never reach 60.
std::array<HwJpegRational, 3> SplitAngle(double degrees) {
  constexpr uint32_t kPerSecond = 1000;
  constexpr uint32_t kPerMinute = 60 * kPerSecond;
  constexpr uint32_t kPerDegree = 60 * kPerMinute;
  const auto angle = SaturatingRound<uint32_t>(std::abs(degrees) * kPerDegree);
  return {{{angle / kPerDegree, 1}, {angle % kPerDegree / kPerMinute, 1}, {angle % kPerMinute, kPerSecond}}};
}

Status SetGps(const CameraMetadata& request, HwJpegExif& exif) {
  const auto position = request.GetEntryData<double>(ANDROID_JPEG_GPS_COORDINATES);
  if (position.empty()) return OkStatus();
  if (position.size() < 3) {
    return NotFoundErrorBuilder() << "Gps coordinates in metadata has only: " << position.size()
                                  << " entries, less than the expected 3";
  }
  const double latitude = position[0], longitude = position[1], altitude = position[2];
  exif.has_gps = std::abs(latitude) <= 90 && std::abs(longitude) <= 360 &&
                 std::abs(altitude) <= std::numeric_limits<uint32_t>::max();
  if (!exif.has_gps) {
    LOG(WARNING) << "Leaving out the position " << latitude << ", " << longitude << ", " << altitude;
    return OkStatus();
  }
  exif.latitude = SplitAngle(latitude);
  exif.latitude_ref = latitude < 0 ? "S" : "N";
  exif.longitude = SplitAngle(longitude);
  exif.longitude_ref = longitude < 0 ? "W" : "E";
  exif.altitude = ToRational(std::abs(altitude), 1);
  exif.altitude_ref = altitude < 0;

  const auto method = request.GetEntryData<uint8_t>(ANDROID_JPEG_GPS_PROCESSING_METHOD);
  exif.gps_processing_method.assign(method.begin(), std::ranges::find(method, 0));
  const std::optional<time_t> seconds = request.GetFirst<int64_t>(ANDROID_JPEG_GPS_TIMESTAMP);
  if (tm utc{}; seconds && gmtime_r(&*seconds, &utc) != nullptr) {
    exif.gps_time_stamp = {ToRational(utc.tm_hour, 1), ToRational(utc.tm_min, 1), ToRational(utc.tm_sec, 1)};
    exif.gps_date_stamp = FormatTime(utc, "%Y:%m:%d", 10);
  }
  return OkStatus();
}

}  // namespace

StatusOr<HwJpegExif> BuildHwJpegExif(Size image_size, const JpegCompressionOptions& options, Time capture_time) {
  HwJpegExif exif = {.image_width = static_cast<uint32_t>(image_size.width),
                     .image_height = static_cast<uint32_t>(image_size.height),
                     .has_thumbnail = options.thumbnail != nullptr};
  if (!options.exif_metadata) {
    if (exif.has_thumbnail) return exif;
    return InvalidArgumentError("metadata is null");
  }
  const JpegCompressionOptions::ExifMetadata& source = *options.exif_metadata;
  const CameraMetadata& request = *source.request_metadata;
  ASSIGN_OR_RETURN(const ExifDevice device, GetExifDevice());
  exif.make = device.make;
  exif.model = device.model;
  SetTime(capture_time, exif);
  SetCapture({request, *source.result_metadata, source.early_metadata}, source.flash_available, exif);
  if (const auto degrees = request.GetFirst<int32_t>(ANDROID_JPEG_ORIENTATION)) {
    exif.orientation = DegreesToExifOrientation(*degrees).value_or(0);
    if (exif.orientation == 0) LOG(WARNING) << "invalid orientation";
  }
  RETURN_IF_ERROR(SetGps(request, exif));
  if (source.add_maker_note) exif.maker_note = BuildExifMakerNote(request, *source.result_metadata);
  return exif;
}

}  // namespace rezaz
