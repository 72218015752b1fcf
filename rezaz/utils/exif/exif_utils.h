// Builds the EXIF block of one JPEG: setters in any order, then GenerateApp1. Setting a field again replaces it.
// Whole numbers are the codes of the EXIF standard. Photos get the tags that exif_from_metadata.cc sets; the other
// setters have no caller yet. One thread.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"

namespace rezaz {

class ExifUtils {
 public:
  static StatusOr<std::unique_ptr<ExifUtils>> Create();
  virtual ~ExifUtils() = default;

  virtual Status Initialize() = 0;  // starts again; Create has done it once

  // Fractions are written as value * denominator, rounded, over the denominator.
  virtual Status SetAperture(double value, uint32_t denominator) = 0;
  virtual Status SetBrightness(double value, uint32_t denominator) = 0;
  virtual Status SetColorSpace(uint16_t color_space) = 0;
  virtual Status SetComponentsConfiguration(std::string_view components) = 0;
  virtual Status SetCompression(uint16_t compression) = 0;
  virtual Status SetContrast(uint16_t contrast) = 0;
  virtual Status SetDateTime(Time time) = 0;
  virtual Status SetDescription(std::string_view description) = 0;
  virtual Status SetDigitalZoomRatio(double value, uint32_t denominator) = 0;
  virtual Status SetExposureBias(double value, uint32_t denominator) = 0;
  virtual Status SetExposureMode(uint16_t mode) = 0;
  virtual Status SetExposureProgram(uint16_t program) = 0;
  virtual Status SetExposureTime(double seconds, uint32_t denominator) = 0;
  virtual Status SetFlash(uint16_t flash) = 0;
  virtual Status SetFNumber(double value, uint32_t denominator) = 0;
  virtual Status SetFocalLength(double millimeters, uint32_t denominator) = 0;
  virtual Status SetGainControl(uint16_t gain_control) = 0;
  virtual Status SetGpsAltitude(double meters) = 0;
  virtual Status SetGpsLatitude(double degrees) = 0;
  virtual Status SetGpsLongitude(double degrees) = 0;
  virtual Status SetGpsProcessingMethod(std::string_view method) = 0;
  virtual Status SetGpsTimestamp(Time time) = 0;
  virtual Status SetImageHeight(uint32_t height) = 0;
  virtual Status SetImageWidth(uint32_t width) = 0;
  virtual Status SetIsoSpeedRating(uint16_t iso) = 0;
  virtual Status SetLightSource(uint16_t light_source) = 0;
  virtual Status SetMaxAperture(double value, uint32_t denominator) = 0;
  virtual Status SetMeteringMode(uint16_t mode) = 0;
  virtual Status SetOrientation(uint32_t degrees) = 0;
  virtual Status SetResolutionUnit(uint16_t unit) = 0;
  virtual Status SetSaturation(uint16_t saturation) = 0;
  virtual Status SetSceneCaptureType(uint16_t type) = 0;
  virtual Status SetSharpness(uint16_t sharpness) = 0;
  virtual Status SetShutterSpeed(double value, uint32_t denominator) = 0;
  virtual Status SetSubjectDistance(double value, uint32_t denominator) = 0;
  virtual Status SetSubsecTime(Time time) = 0;
  virtual Status SetWhiteBalance(uint16_t white_balance) = 0;
  virtual Status SetXResolution(double value, uint32_t denominator) = 0;
  virtual Status SetYCbCrPositioning(uint16_t positioning) = 0;
  virtual Status SetYResolution(double value, uint32_t denominator) = 0;
  virtual Status SetMake(std::string_view make) = 0;
  virtual Status SetModel(std::string_view model) = 0;
  virtual Status SetMakerNote(std::string_view maker_note) = 0;

  // Fails when the block does not fit a JPEG segment.
  virtual Status GenerateApp1(const uint8_t* thumbnail, uint32_t thumbnail_length) = 0;  // null and 0: none
  virtual const uint8_t* GetApp1Buffer() const = 0;  // good until the next GenerateApp1 or Initialize
  virtual uint32_t GetApp1Length() const = 0;
};

// InvalidArgument unless 0, 90, 180 or 270.
StatusOr<uint32_t> DegreesToExifOrientation(uint32_t degrees);

}  // namespace rezaz
