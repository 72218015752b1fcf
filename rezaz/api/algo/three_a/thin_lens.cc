/*
 * Applies the thin lens equation, in which the reciprocal of the focal length is the sum of the
 * reciprocal object and image distances, to turn dioptres into a share of the lens's travel and
 * back.
 */
#include "rezaz/api/algo/three_a/thin_lens.h"

#include <algorithm>
#include <cmath>

#include "rezaz/api/camera/camera_characteristics.h"

namespace rezaz {
namespace {

double FocalLengthM(const ThinLens& lens) { return lens.focal_length_mm / 1000.0; }

// How far the lens moves, in metres, between infinity and the closest focus.
double TravelM(const ThinLens& lens) {
  const double focal_length = FocalLengthM(lens);
  // With the default lens this is 1 / (250 - 20) - 0.004, about 0.35 mm.
  return 1 / (1 / focal_length - 1.0 / lens.min_focus_distance_m) - focal_length;
}

}  // namespace

std::optional<ThinLens> ThinLens::Of(const CameraCharacteristics* camera) {
  if (camera == nullptr || camera->lens_infos.empty()) return ThinLens();
  const float closest_diopters = camera->lens.info.minimum_focus_distance;
  // A closest focus of 0 dioptres marks a fixed-focus lens.
  if (closest_diopters <= 0) return std::nullopt;
  const ThinLens lens = {static_cast<float>(camera->lens_infos[0].focal_length), 1 / closest_diopters};
  return lens.IsValid() ? lens : ThinLens();
}

bool ThinLens::IsValid() const {
  // Checked before TravelM, so that its divisor is positive.
  return focal_length_mm > 0 && std::isfinite(min_focus_distance_m) && min_focus_distance_m > FocalLengthM(*this) &&
         TravelM(*this) > 0;
}

float ThinLens::PositionOf(float focus_distance_diopters) const {
  const double focal_length = FocalLengthM(*this);
  const double image_diopters = 1 / focal_length - focus_distance_diopters;
  // An object at or inside the focal length forms no real image; the negated test also catches
  // NaN.
  if (!(image_diopters > 0)) return kInfinityLensPosition;
  // With the default lens, 10 dioptres give 1 - 0.167 / 0.348, about 0.52.
  const double position = 1 - (1 / image_diopters - focal_length) / TravelM(*this);
  return static_cast<float>(std::clamp<double>(position, kClosestLensPosition, kInfinityLensPosition));
}

float ThinLens::FocusDistanceOf(float position) const {
  const double focal_length = FocalLengthM(*this);
  const double image_distance = focal_length + (1.0 - position) * TravelM(*this);
  return static_cast<float>(1 / focal_length - 1 / image_distance);
}

}  // namespace rezaz
