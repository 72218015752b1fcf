/*
 * Derives the capture settings of one physical camera from those of the logical camera. The work
 * is done on a copy, so the request passed in stays as it was. Lens values come first, then the
 * focus entries of a camera without autofocus are taken out, and only then are the crop and the
 * regions that are left moved into the camera's pixels. The application's own settings for the
 * camera are copied in last and so replace what the earlier steps wrote.
 */
#include "rezaz/core/multicam/coordinator/physical_settings.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/controllers/multicam/geometry/metadata_regions.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

void DescribeLens(const CameraId& camera, bool suppress_stabilisation, CameraMetadata& settings) {
  const LensDescription& lens = camera.GetCameraCharacteristics()->lens_infos.front();
  UpdateMetadataOrDie(ANDROID_LENS_FOCAL_LENGTH, static_cast<float>(lens.focal_length), &settings);
  // A lens that lists several apertures keeps the one in the request; only a lens without a list
  // has its single value written.
  if (lens.apertures.empty()) UpdateMetadataOrDie(ANDROID_LENS_APERTURE, static_cast<float>(lens.aperture), &settings);
  // Suppression writes OFF even if the request names no mode. A camera without a stabiliser gets
  // OFF only in place of a mode that is already there.
  if (suppress_stabilisation ||
      (!HasOpticalStabilisation(camera) && settings.Exists(ANDROID_LENS_OPTICAL_STABILIZATION_MODE))) {
    UpdateMetadataOrDie(ANDROID_LENS_OPTICAL_STABILIZATION_MODE, uint8_t{ANDROID_LENS_OPTICAL_STABILIZATION_MODE_OFF},
                        &settings);
  }
}

void SwitchFocusOff(CameraMetadata& settings) {
  if (settings.Exists(ANDROID_CONTROL_AF_MODE)) {
    UpdateMetadataOrDie(ANDROID_CONTROL_AF_MODE, uint8_t{ANDROID_CONTROL_AF_MODE_OFF}, &settings);
  }
  // Read before the trigger is erased below. A missing trigger compares unequal to START, so the
  // tag becomes 0.
  const bool triggered = settings.GetFirst<uint8_t>(ANDROID_CONTROL_AF_TRIGGER) == ANDROID_CONTROL_AF_TRIGGER_START;
  UpdateMetadataOrDie(rezaz_vendor_tags::kUnservedAfTrigger, uint8_t{triggered}, &settings);
  settings.Erase(ANDROID_CONTROL_AF_REGIONS);
  settings.Erase(ANDROID_CONTROL_AF_TRIGGER);
  settings.Erase(ANDROID_LENS_FOCUS_DISTANCE);
}

// The request counts in the default camera's pixels, so for that camera nothing moves at a ratio
// of 1 or more.
void MoveCoordinates(const LogicalCamera& logical, const CameraId& camera, float zoom_ratio, CameraMetadata& settings) {
  const Size array = logical.ModelOf(camera).size();
  // Read before the clamp can change it: a default camera asked for 0.6 keeps 0.6 in the tag,
  // whatever ratio the clamped crop yields.
  std::optional<float> asked_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO);
  if (camera != logical.default_camera()) {
    const RoiTransformer transformer = logical.Transformer(logical.default_camera(), camera).Clamped();
    const auto to_camera = [&](const Rect& rect) { return transformer.TransformRect(rect); };
    SetCropRegion(to_camera(*GetCropRegion(settings)), settings);
    CHECK_EQ(UpdateZoomRatioFromCropRegion(array, settings), OkStatus());
    // For another camera the tag is to hold the ratio of the moved crop, so it is read again.
    asked_ratio = settings.GetFirst<float>(ANDROID_CONTROL_ZOOM_RATIO);
    TransformAllMeteringRegions(to_camera, settings);
  } else if (zoom_ratio < 1) {  // it shows its whole view, and no more
    CHECK_EQ(ClampCropAndRegionsToActiveArray(array, settings), OkStatus());
    CHECK_EQ(UpdateZoomRatioFromCropRegion(array, settings), OkStatus());
  }
  if (asked_ratio) UpdateMetadataOrDie(rezaz_vendor_tags::kRequestZoomRatio, *asked_ratio, &settings);
}

}  // namespace

std::shared_ptr<CameraMetadata> BuildPhysicalRequestSettings(const LogicalCamera& logical, const CameraId& camera,
                                                             const CameraMetadata& request, float zoom_ratio,
                                                             const PhysicalSettingsOptions& options) {
  const std::shared_ptr<CameraMetadata> settings = CopyOf(request);
  DescribeLens(camera, options.suppress_stabilisation, *settings);
  if (logical.LacksAutofocus(camera)) SwitchFocusOff(*settings);
  MoveCoordinates(logical, camera, zoom_ratio, *settings);
  if (options.own_settings != nullptr) CHECK_EQ(CopyAllMetadata(*options.own_settings, settings.get()), OkStatus());
  return settings;
}

std::shared_ptr<CameraMetadata> CopyOf(const CameraMetadata& metadata) {
  constexpr size_t kRoomForMore = 16;
  auto copy = std::make_shared<CameraMetadataImplementation>(metadata.GetEntryCount() + kRoomForMore);
  CHECK_EQ(CopyAllMetadata(metadata, copy.get()), OkStatus());
  return copy;
}

bool HasOpticalStabilisation(const CameraId& camera) {
  return std::ranges::count(camera.GetCameraCharacteristics()->lens.info.available_optical_stabilization,
                            ANDROID_LENS_OPTICAL_STABILIZATION_MODE_ON) != 0;
}

}  // namespace rezaz
