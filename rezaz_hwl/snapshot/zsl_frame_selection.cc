/*
 * Picks the input frame a still picture is made from. The request is checked first, on its own: it
 * must rule out the flash and carry the tags that the comparison needs. Then one pass over the
 * frames keeps the newest that matches, and computes when its exposure ended. Absent tags are
 * handled as empty optionals throughout, and the order of the checks is what makes later
 * dereferences valid.
 */
#include "rezaz_hwl/snapshot/zsl_frame_selection.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "rezaz/api/metadata/tag.h"
#include "rezaz/api/metadata/vendor_tags.h"

namespace rezaz {
namespace {

// Relative to the requested value, not absolute.
constexpr float kZoomTolerance = 0.05F;
constexpr size_t kRectValues = 4;

// Metadata that is null holds no tag.
template <typename T>
std::optional<T> FirstValue(const zch::HalCameraMetadata* metadata, Tag<T> tag) {
  const std::span<const T> values = metadata != nullptr ? metadata->Get<T>(tag) : std::span<const T>();
  return values.empty() ? std::nullopt : std::optional(values[0]);
}

// True also guarantees that `settings` is not null, which SelectZslFrame() relies on when it
// dereferences them.
bool CanBeServed(const zch::HalCameraMetadata* settings) {
  // An empty optional compares less than any value, so a request without a flash mode passes.
  if (FirstValue<uint8_t>(settings, ANDROID_FLASH_MODE) > ANDROID_FLASH_MODE_OFF) {
    LOG(INFO) << "does not support request with flash";
    return false;
  }
  const std::optional<uint8_t> ae_mode = FirstValue<uint8_t>(settings, ANDROID_CONTROL_AE_MODE);
  // The flash modes form one unbroken range, from 2 to 5. An absent mode fails the first
  // comparison and passes as well.
  if (ae_mode >= ANDROID_CONTROL_AE_MODE_ON_AUTO_FLASH && ae_mode <= ANDROID_CONTROL_AE_MODE_ON_EXTERNAL_FLASH) {
    LOG(INFO) << "does not support ae mode with possible flash: " << int{*ae_mode};
    return false;
  }
  if (settings == nullptr || settings->Get<int32_t>(ANDROID_SCALER_CROP_REGION).size() != kRectValues) {
    LOG(ERROR) << "failed to get the crop region from the request setting";
    return false;
  }
  if (!FirstValue<uint8_t>(settings, ANDROID_CONTROL_AE_LOCK)) {
    LOG(ERROR) << "failed to get the ae lock status from the request setting";
    return false;
  }
  return true;
}

// For a wanted 2.0 the frame may have about 1.9 to 2.1; for a wanted 0 it must have exactly 0.
// `wanted` must not be negative, or nothing would be near it.
bool IsNear(float wanted, float actual) { return std::abs(wanted - actual) <= kZoomTolerance * wanted; }

bool HasSameZoom(const zch::HalCameraMetadata& settings, const zch::HalCameraMetadata& frame) {
  // A zoom ratio in the request decides alone; the crop regions count only without one. In the
  // frame the vendor tag goes before the standard one, and a frame with neither does not match.
  if (const std::optional<float> wanted = FirstValue<float>(&settings, ANDROID_CONTROL_ZOOM_RATIO)) {
    std::optional<float> actual = FirstValue<float>(&frame, rezaz_vendor_tags::kRequestZoomRatio);
    if (!actual) actual = FirstValue<float>(&frame, ANDROID_CONTROL_ZOOM_RATIO);
    return actual && IsNear(*wanted, *actual);
  }
  // Keeps the tolerance from turning negative. Converting before std::abs matters for INT32_MIN,
  // whose magnitude does not fit an int32_t.
  const auto magnitude = [](int32_t value) { return std::abs(static_cast<float>(value)); };
  // Regions of different length are unequal, so a frame with a short or absent crop fails. A width
  // of 3900 passes for a wanted 4000, as 100 is within 200.
  return std::ranges::equal(settings.Get<int32_t>(ANDROID_SCALER_CROP_REGION),
                            frame.Get<int32_t>(ANDROID_SCALER_CROP_REGION), IsNear, magnitude, magnitude);
}

bool Matches(const zch::HalCameraMetadata& settings, const zch::HalCameraMetadata& frame) {
  // A frame that does not report its flash state is turned down, and so is one that lacks the
  // lock, since the request is known to have it.
  const std::optional<uint8_t> flash = FirstValue<uint8_t>(&frame, ANDROID_FLASH_STATE);
  return (flash == ANDROID_FLASH_STATE_UNAVAILABLE || flash == ANDROID_FLASH_STATE_READY) &&
         FirstValue<uint8_t>(&frame, ANDROID_CONTROL_AE_LOCK) ==
             FirstValue<uint8_t>(&settings, ANDROID_CONTROL_AE_LOCK) &&
         HasSameZoom(settings, frame);
}

}  // namespace

std::optional<ZslFrame> SelectZslFrame(const zch::CaptureRequest& request) {
  if (request.input_buffers.size() != request.input_buffer_metadata.size()) {
    LOG(ERROR) << "input buffer size " << request.input_buffers.size()
               << " is mismatch with input buffer metadata size " << request.input_buffer_metadata.size();
    return std::nullopt;
  }
  if (!CanBeServed(request.settings.get())) return std::nullopt;

  std::optional<ZslFrame> chosen;
  for (size_t i = 0; i < request.input_buffers.size(); ++i) {
    const zch::HalCameraMetadata* frame = request.input_buffer_metadata[i].get();
    const std::optional<int64_t> timestamp = FirstValue<int64_t>(frame, ANDROID_SENSOR_TIMESTAMP);
    const std::optional<int64_t> exposure_time = FirstValue<int64_t>(frame, ANDROID_SENSOR_EXPOSURE_TIME);
    // Skipping frames without a time stamp also skips null metadata, so `*frame` below is valid.
    // With `<`, a later frame of equal time replaces the earlier one.
    if (!timestamp || !exposure_time || (chosen && *timestamp < chosen->timestamp)) continue;
    int64_t end_of_exposure;
    // An exposure so long that its end does not fit an int64_t rules the frame out.
    if (__builtin_add_overflow(*timestamp, *exposure_time, &end_of_exposure)) continue;
    // Only a matching frame raises the bar, so a newer one that does not fit cannot hide an older
    // one that does.
    if (Matches(*request.settings, *frame)) chosen = {i, *timestamp, end_of_exposure};
  }
  return chosen;
}

}  // namespace rezaz
