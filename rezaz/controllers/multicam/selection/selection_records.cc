#include "rezaz/controllers/multicam/selection/selection_records.h"

#include <algorithm>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/properties/property.h"

namespace rezaz {
namespace {

constexpr Property<int32_t> kFollowerDecimation{"vendor.camera.debug.multicam.follower_decimation", 1,
                                                "a forced follower gets one request of so many, 1 or 2"};

}  // namespace

ToggleZoomRequest GetToggleZoomRequest(const CameraMetadata& settings) {
  const uint8_t enable = settings.GetFirst<uint8_t>(rezaz_vendor_tags::kToggleZoomRequest).value_or(0);
  if (enable == 0) return {};
  return {enable, settings.GetFirst<float>(rezaz_vendor_tags::kToggleZoomTarget).value_or(1)};
}

bool IsRequestingCapture(const CameraMetadata& settings) {
  constexpr uint8_t kTakesCaptureFrames = 3;
  return settings.GetFirst<uint8_t>(rezaz_vendor_tags::kCaptureState) == kTakesCaptureFrames;
}

uint8_t GetAdaptiveStreamRequest(const CameraMetadata& settings) {
  const auto request = settings.GetEntryData<uint8_t>(rezaz_vendor_tags::kAdaptiveStreamRequest);
  return request.size() == 1 ? request[0] : 0;
}

uint32_t LimitFollowerDecimation(int32_t wanted) { return std::clamp(wanted, 1, 2); }

uint32_t GetFollowerDecimation() { return LimitFollowerDecimation(kFollowerDecimation.Get()); }

}  // namespace rezaz
