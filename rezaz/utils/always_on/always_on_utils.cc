#include "rezaz/utils/always_on/always_on_utils.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& os, AlwaysOnStreamingMode mode) {
  if (mode == AlwaysOnStreamingMode::kOff) return os << "Off";
  if (mode == AlwaysOnStreamingMode::kUltraWideAlwaysOn) return os << "UW always on";
  return os << "Unknown always on mode " << EnumToValue(mode);
}

StatusOr<rezaz_api::Range<float>> GetAlwaysOnEnablingZoomRange(AlwaysOnStreamingMode mode,
                                                               float tele_transition_zoom_ratio,
                                                               const CameraId& logical_camera) {
  if (mode != AlwaysOnStreamingMode::kUltraWideAlwaysOn) {
    return NotFoundErrorBuilder() << "Couldn't find enabling zoom range for AlwaysOnStreamingMode " << mode;
  }
  constexpr float kZoomMargin = 0.01f;
  const CameraCharacteristics* characteristics = logical_camera.GetCameraCharacteristics();
  CHECK(characteristics != nullptr);
  const float widest = characteristics->control.zoom_ratio_range.min + kZoomMargin;
  return rezaz_api::Range<float>{std::min(widest, tele_transition_zoom_ratio),
                                 std::max(widest, tele_transition_zoom_ratio)};
}

bool IsTeleInUltraWideAlwaysOn(LensType lens_type, AlwaysOnStreamingMode mode) {
  return lens_type == LensType::kTele && mode == AlwaysOnStreamingMode::kUltraWideAlwaysOn;
}

}  // namespace rezaz
