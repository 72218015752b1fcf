/*
 * Converts the white balance gains and colour matrix of a frame into the types the platform's tags
 * hold, fixed-denominator fractions among them, and stores them with the given state.
 */
#include "rezaz/api/algo/three_a/white_balance_metadata.h"

#include <algorithm>
#include <array>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

constexpr int32_t kNeutralDenominator = 1024;
constexpr int32_t kTransformDenominator = 256;

template <typename T, size_t N>
void Set(CameraMetadata& metadata, uint32_t tag, const std::array<T, N>& values) {
  // The element type of the array selects the metadata type, so it must be the one the tag
  // expects.
  metadata.InsertOrUpdate(tag, CameraMetadata::Entry<T>(N, values.data()), kMetadataTypeOf<T>);
}

camera_metadata_rational Reciprocal(float gain) {
  // The neutral point is what grey looks like before the gains, hence the inverse: a gain of 2
  // gives 512/1024.
  return {SaturatingCast<int32_t>(kNeutralDenominator / gain), kNeutralDenominator};
}

}  // namespace

void WriteWhiteBalanceMetadata(const WhiteBalanceConfig& gains,
                               const rezaz_api::ColorCorrectionTransformParams& transform, uint8_t awb_state,
                               CameraMetadata& metadata) {
  std::array<camera_metadata_rational, 9> matrix;
  std::ranges::transform(transform.matrix, matrix.begin(), [](float value) {
    // Coefficients become 256ths: 1.5 is stored as 384/256.
    return camera_metadata_rational{SaturatingCast<int32_t>(kTransformDenominator * value), kTransformDenominator};
  });
  Set(metadata, ANDROID_COLOR_CORRECTION_GAINS, std::array{gains.r, gains.g_even, gains.g_odd, gains.b});
  Set(metadata, ANDROID_SENSOR_NEUTRAL_COLOR_POINT,
      std::array{Reciprocal(gains.r), Reciprocal(gains.g_even), Reciprocal(gains.b)});
  Set(metadata, ANDROID_COLOR_CORRECTION_TRANSFORM, matrix);
  Set(metadata, ANDROID_CONTROL_AWB_STATE, std::array{awb_state});
}

}  // namespace rezaz
