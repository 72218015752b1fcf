/*
 * Reads the two rotation controls of a request and works out the turn that an output still needs.
 * Readers fall back to 0, while the functions that take plain angles report an unsupported one as
 * an error.
 */
#include "rezaz/core/scaler_request/rotation.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

uint32_t GetRotateAndCropDegrees(const CameraMetadata& request) {
  const int quarter_turns = request.GetFirst<uint8_t>(ANDROID_SCALER_ROTATE_AND_CROP).value_or(0);
  // The values below AUTO count quarter turns, so 2 gives 180.
  if (quarter_turns < ANDROID_SCALER_ROTATE_AND_CROP_AUTO) return quarter_turns * 90;
  if (quarter_turns == ANDROID_SCALER_ROTATE_AND_CROP_AUTO) return 0;  // the templates' value: nobody chose a rotation
  LOG_EVERY_N_SEC(ERROR, 1) << "Unexpected rotate_and_crop metadata " << quarter_turns;
  return 0;
}

uint32_t ReadRotationVendorTag(const CameraMetadata& request) {
  const int32_t degrees = request.GetFirst<int32_t>(rezaz_vendor_tags::kContentRotation).value_or(0);
  // 450 becomes 90, but -90 stays negative, is refused and gives 0.
  return RotationFromDegrees(degrees % 360).value_or(0);
}

StatusOr<uint32_t> RotationFromDegrees(int degrees) {
  if (degrees >= 0 && degrees < 360 && degrees % 90 == 0) return static_cast<uint32_t>(degrees);
  return InvalidArgumentErrorBuilder() << "rotation degrees " << degrees << " is not supported";
}

StatusOr<uint32_t> ComputeOutputRotation(int vendor_rotation, uint32_t sensor_orientation, int rotate_and_crop_degrees,
                                         bool is_mirrored) {
  constexpr int64_t kFourTurns = 4 * 360;  // keeps the sum positive
  // Mirroring reverses the content's turn, and a crop turn of 90 or 270 adds a half turn. With
  // vendor 90, sensor 90 and crop 90, mirrored: -90 - 180 - 90 - 90 + 1440 = 990, which leaves
  // 270.
  const int64_t content =
      is_mirrored ? -int64_t{vendor_rotation} - 2 * (rotate_and_crop_degrees % 180) : vendor_rotation;
  return RotationFromDegrees((content - sensor_orientation - rotate_and_crop_degrees + kFourTurns) % 360);
}

}  // namespace rezaz
