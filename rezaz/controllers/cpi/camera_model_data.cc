/*
 * Turns the four geometry arrays of a frame's camera model into Android lens metadata.
 */
#include "rezaz/controllers/cpi/camera_model_data.h"

#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {

std::shared_ptr<const CameraMetadata> CameraModelData::GetMetadata() const {
  // Built anew at each call, so callers do not share a container.
  auto metadata = std::make_shared<CameraMetadataImplementation>();
  UpdateMetadataOrDie(ANDROID_LENS_INTRINSIC_CALIBRATION, intrinsic_calibration, metadata.get());
  UpdateMetadataOrDie(ANDROID_LENS_DISTORTION, distortion, metadata.get());
  UpdateMetadataOrDie(ANDROID_LENS_POSE_ROTATION, pose_rotation, metadata.get());
  UpdateMetadataOrDie(ANDROID_LENS_POSE_TRANSLATION, pose_translation, metadata.get());
  return metadata;
}

// Has to name the same tags that GetMetadata sets; a field added there needs its tag here.
absl::flat_hash_set<uint32_t> CameraModelData::GetMetadataTags() const {
  return {ANDROID_LENS_INTRINSIC_CALIBRATION, ANDROID_LENS_DISTORTION, ANDROID_LENS_POSE_ROTATION,
          ANDROID_LENS_POSE_TRANSLATION};
}

}  // namespace rezaz
