/*
 * Looks up what a capture's metadata says and converts it to the units and codes of EXIF. Values
 * come from the primary result, else from the secondary one, and for the lens at last from the
 * request. The make and model of the device come from system properties, and only when a property
 * allows it.
 */
#include "rezaz/utils/exif/exif_capture.h"

#include <algorithm>
#include <limits>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {
namespace {

constexpr Property<bool> kRevealMakeAndModel{"persist.vendor.camera.exif_reveal_make_model", false,
                                             "pictures tell which device took them"};

constexpr uint32_t kNanosPerSecond = 1'000'000'000;
constexpr uint32_t kMicrosPerSecond = 1'000'000;
enum ExifFlash : uint16_t { kFlashDidNotFire = 0, kFlashFired = 1, kNoFlashFunction = 32 };
enum ExifWhiteBalance : uint16_t { kAutoWhiteBalance = 0, kManualWhiteBalance = 1 };

}  // namespace

template <typename T>
std::optional<T> ExifCapture::GetResultEntryData(uint32_t tag) const {
  const std::optional<T> value = primary_result_.GetFirst<T>(tag);
  // What counts is whether an entry is present, so a 0 in the primary result is an answer and the
  // secondary one is not asked.
  return value || secondary_result_ == nullptr ? value : secondary_result_->GetFirst<T>(tag);
}

std::optional<float> ExifCapture::GetLensValue(uint32_t tag, const char* name) const {
  std::optional<float> value = GetResultEntryData<float>(tag);
  // The request tells what was asked for, not what was used, so it comes last.
  if (!value) value = request_.GetFirst<float>(tag);
  if (!value) LOG(ERROR) << "Fail in getting " << name << " from neither result metadata nor request metadata";
  return value;
}

std::optional<ExifCapture::ExposureTime> ExifCapture::GetExposureTime() const {
  const auto ns = GetResultEntryData<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
  if (!ns) return std::nullopt;
  // The numerator has 32 bits. Up to 4'294'967'295 ns, about 4.29 s, nanoseconds fit; 16 s would
  // not, and becomes 16'000'000 over 1'000'000.
  return ExposureTime{static_cast<double>(*ns) / kNanosPerSecond,
                      *ns <= std::numeric_limits<uint32_t>::max() ? kNanosPerSecond : kMicrosPerSecond};
}

std::optional<uint16_t> ExifCapture::GetIsoSpeedRating() const {
  const auto sensitivity = GetResultEntryData<int32_t>(ANDROID_SENSOR_SENSITIVITY);
  if (!sensitivity) return std::nullopt;
  // The boost is in percent, and 100, used when it is missing, changes nothing. In 64 bits the
  // product cannot overflow: 400 at 150 gives 600. The result is cut to 16 bits, so 70'000 becomes
  // 65'535.
  const int64_t percent = GetResultEntryData<int32_t>(ANDROID_CONTROL_POST_RAW_SENSITIVITY_BOOST).value_or(100);
  return std::clamp<int64_t>(*sensitivity * percent / 100, 0, std::numeric_limits<uint16_t>::max());
}

std::optional<uint16_t> ExifCapture::GetWhiteBalance() const {
  const auto mode = GetResultEntryData<uint8_t>(ANDROID_CONTROL_AWB_MODE);
  if (!mode) return std::nullopt;
  // Only AUTO counts as automatic; OFF and the presets, such as daylight, are manual.
  return *mode == ANDROID_CONTROL_AWB_MODE_AUTO ? kAutoWhiteBalance : kManualWhiteBalance;
}

uint16_t ExifCapture::GetFlash(bool flash_available) const {
  if (!flash_available) return kNoFlashFunction;
  const auto state = GetResultEntryData<uint8_t>(ANDROID_FLASH_STATE);
  // A missing state equals neither value and so reads as not fired.
  return state == ANDROID_FLASH_STATE_FIRED || state == ANDROID_FLASH_STATE_PARTIAL ? kFlashFired : kFlashDidNotFire;
}

StatusOr<ExifDevice> GetExifDevice() {
  ExifDevice device;
  // When not allowed, the defaults of ExifDevice are returned. Once allowed, a property that
  // cannot be read is an error and does not fall back to them.
  if (!kRevealMakeAndModel.Get()) return device;
  const SystemProperties& properties = SystemProperties::GetInstance();
  ASSIGN_OR_RETURN(device.make, properties.Get("ro.product.product.manufacturer"),
                   "Failed to get make from system properties");
  ASSIGN_OR_RETURN(device.model, properties.Get("ro.product.product.model"),
                   "Failed to get model from system properties");
  return device;
}

}  // namespace rezaz
