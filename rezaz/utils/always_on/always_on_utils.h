// For the always-on streaming node: which camera keeps streaming beside the lead, and over which zoom ratios.
#pragma once

#include <cstdint>
#include <ostream>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/sensor/exposure_mode.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

enum class AlwaysOnStreamingMode : uint32_t { kOff = 0, kUltraWideAlwaysOn = 1 };
std::ostream& operator<<(std::ostream& os, AlwaysOnStreamingMode mode);

// NotFound for a mode without such a camera. `ModelData` is the ModelSpecificDataController, which lives in a layer
// that this one cannot include.
template <typename ModelData>
StatusOr<CameraId> GetAlwaysOnPhysicalCameraId(AlwaysOnStreamingMode mode, const ModelData& model_specific_data) {
  if (mode != AlwaysOnStreamingMode::kUltraWideAlwaysOn) {
    return NotFoundErrorBuilder() << "Couldn't find the physical camera id for AlwaysOnStreamingMode " << mode;
  }
  return model_specific_data.GetCameraIdFromModuleSpec(
      {.position = CameraPosition::kRear, .lens_type = LensType::kWide});
}

// From just above the logical camera's lowest zoom ratio to where the tele camera takes over, which the multi-camera
// controller knows. NotFound for a mode without such a camera.
StatusOr<rezaz_api::Range<float>> GetAlwaysOnEnablingZoomRange(AlwaysOnStreamingMode mode,
                                                               float tele_transition_zoom_ratio,
                                                               const CameraId& logical_camera);

bool IsTeleInUltraWideAlwaysOn(LensType lens_type, AlwaysOnStreamingMode mode);

}  // namespace rezaz
