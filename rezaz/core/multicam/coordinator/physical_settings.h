// The settings of one physical camera, from those that the application gave the logical one.
#pragma once

#include <memory>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/core/multicam/coordinator/logical_camera.h"

namespace rezaz {

struct PhysicalSettingsOptions {
  const CameraMetadata* own_settings = nullptr;  // what the application says for this camera; they have the last word
  bool suppress_stabilisation = false;
};

// Moves crop, zoom and regions into the camera's own pixels, and leaves out what its lens cannot do. The request has a
// crop region.
std::shared_ptr<CameraMetadata> BuildPhysicalRequestSettings(const LogicalCamera& logical, const CameraId& camera,
                                                             const CameraMetadata& request, float zoom_ratio,
                                                             const PhysicalSettingsOptions& options = {});

// One that can be changed.
std::shared_ptr<CameraMetadata> CopyOf(const CameraMetadata& metadata);

bool HasOpticalStabilisation(const CameraId& camera);

}  // namespace rezaz
