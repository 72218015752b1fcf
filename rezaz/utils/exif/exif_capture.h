// What the settings and results of a still capture say about it, in the codes of EXIF. For the JPEG compressors.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Looks at metadata that outlives it. An answer is empty when no metadata has it.
class ExifCapture {
 public:
  static constexpr uint32_t kLensDenominator = 10'000;

  struct ExposureTime {
    double seconds;
    uint32_t denominator;  // the finest over which the numerator fits
  };

  // `secondary_result` is asked for what the primary one lacks, and may be null.
  ExifCapture(const CameraMetadata& request, const CameraMetadata& primary_result,
              const CameraMetadata* secondary_result)
      : request_(request), primary_result_(primary_result), secondary_result_(secondary_result) {}

  // These two may also come from the request; their lack is logged.
  std::optional<float> GetFocalLength() const { return GetLensValue(ANDROID_LENS_FOCAL_LENGTH, "focal length"); }
  std::optional<float> GetFNumber() const { return GetLensValue(ANDROID_LENS_APERTURE, "lens aperture"); }

  std::optional<ExposureTime> GetExposureTime() const;
  std::optional<uint16_t> GetIsoSpeedRating() const;
  std::optional<uint16_t> GetWhiteBalance() const;
  uint16_t GetFlash(bool flash_available) const;

 private:
  template <typename T>
  std::optional<T> GetResultEntryData(uint32_t tag) const;
  std::optional<float> GetLensValue(uint32_t tag, const char* name) const;

  const CameraMetadata& request_;
  const CameraMetadata& primary_result_;
  const CameraMetadata* const secondary_result_;
};

struct ExifDevice {
  std::string make = "CAM_YY";
  std::string model = "CAM_XX";
};

// Pictures do not tell which device took them unless it has been told to.
StatusOr<ExifDevice> GetExifDevice();

}  // namespace rezaz
