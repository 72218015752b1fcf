// By how many degrees a request wants its pictures turned: 0, 90, 180 or 270.
#pragma once

#include <cstdint>

#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"

namespace rezaz {

// Both give 0 for a control that is absent or makes no sense.
uint32_t GetRotateAndCropDegrees(const CameraMetadata& request);
uint32_t ReadRotationVendorTag(const CameraMetadata& request);

// InvalidArgument for any other angle.
StatusOr<uint32_t> RotationFromDegrees(int degrees);

// What is left to turn of a picture whose content was turned by `vendor_rotation`, and then perhaps mirrored.
StatusOr<uint32_t> ComputeOutputRotation(int vendor_rotation, uint32_t sensor_orientation, int rotate_and_crop_degrees,
                                         bool is_mirrored);

}  // namespace rezaz
