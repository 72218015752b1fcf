#include "rezaz/controllers/multicam/geometry/metadata_regions.h"

#include <algorithm>
#include <vector>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/multicam/camera_fov.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

namespace tags = rezaz_vendor_tags;

int32_t Tamed(int32_t coordinate) {
  constexpr int32_t kFarthest = 1 << 24;
  return std::clamp(coordinate, -kFarthest, kFarthest);
}

// A group begins with left, top, right and bottom.
void TransformGroups(Tag<int32_t> tag, size_t group_size, RectMap map, CameraMetadata& metadata) {
  const auto entry = metadata.GetEntryData(tag);
  std::vector<int32_t> values(entry.begin(), entry.end() - entry.size() % group_size);
  if (values.empty()) return;
  for (size_t first = 0; first < values.size(); first += group_size) {
    int32_t* const v = &values[first];
    if (std::count(v, v + 4, 0) == 4) continue;  // stands for no region
    const Rect mapped = map({Tamed(std::min(v[0], v[2])), Tamed(std::min(v[1], v[3])), Tamed(std::max(v[0], v[2])),
                             Tamed(std::max(v[1], v[3]))});
    std::ranges::copy(std::array{mapped.left(), mapped.top(), mapped.right(), mapped.bottom()}, v);
  }
  UpdateMetadataOrDie(tag, values, &metadata);
}

}  // namespace

StatusOr<Rect> GetCropRegion(const CameraMetadata& metadata) {
  const auto crop = metadata.GetEntryData<int32_t>(ANDROID_SCALER_CROP_REGION);
  if (crop.size() < 4) return UnknownError("Can't get crop regoin from metadata");
  return Rect(Tamed(crop[0]), Tamed(crop[1]), Tamed(crop[0]) + Tamed(crop[2]), Tamed(crop[1]) + Tamed(crop[3]));
}

void SetCropRegion(const Rect& crop, CameraMetadata& metadata) {
  const Rect tamed(Tamed(crop.left()), Tamed(crop.top()), Tamed(crop.right()), Tamed(crop.bottom()));
  UpdateMetadataOrDie(ANDROID_SCALER_CROP_REGION, std::array{tamed.left(), tamed.top(), tamed.width(), tamed.height()},
                      &metadata);
}

float ComputeZoomRatio(Size active_array, Size crop) {
  return std::min(static_cast<float>(active_array.width) / std::max(crop.width, 1),
                  static_cast<float>(active_array.height) / std::max(crop.height, 1));
}

Status UpdateZoomRatioFromCropRegion(Size active_array, CameraMetadata& metadata) {
  ASSIGN_OR_RETURN(const Rect crop, GetCropRegion(metadata));
  return UpdateMetadata(ANDROID_CONTROL_ZOOM_RATIO, ComputeZoomRatio(active_array, {crop.width(), crop.height()}),
                        &metadata);
}

void TransformMeteringRegions(Tag<int32_t> tag, RectMap map, CameraMetadata& metadata) {
  constexpr size_t kCornersAndWeight = 5;
  TransformGroups(tag, kCornersAndWeight, map, metadata);
}

void TransformAllMeteringRegions(RectMap map, CameraMetadata& metadata) {
  constexpr Tag<int32_t> kTags[] = {ANDROID_CONTROL_AF_REGIONS, ANDROID_CONTROL_AE_REGIONS,
                                    ANDROID_CONTROL_AWB_REGIONS};
  for (const Tag<int32_t> tag : kTags) TransformMeteringRegions(tag, map, metadata);
}

void TransformSubjectRectangles(RectMap map, CameraMetadata& metadata) {
  constexpr Tag<int32_t> kTags[] = {ANDROID_STATISTICS_FACE_RECTANGLES, tags::kUncoveredFaceRectangles,
                                    tags::kPetRectangles, tags::kSubjectPartRectangles};
  for (const Tag<int32_t> tag : kTags) TransformGroups(tag, 4, map, metadata);
}

Status ClampCropAndRegionsToActiveArray(Size active_array, CameraMetadata& metadata) {
  const auto fit = [&](const Rect& rect) {
    const int32_t left = std::clamp(rect.left(), 0, active_array.width);
    const int32_t top = std::clamp(rect.top(), 0, active_array.height);
    return Rect(left, top, std::min(active_array.width, left + std::max(rect.width(), 0)),
                std::min(active_array.height, top + std::max(rect.height(), 0)));
  };
  ASSIGN_OR_RETURN(const Rect crop, GetCropRegion(metadata));
  SetCropRegion(fit(crop), metadata);
  TransformAllMeteringRegions(fit, metadata);
  return OkStatus();
}

StatusOr<PointF> GetMeshWarpOffset(const CameraMetadata& result, const CameraModel& model) {
  const uint32_t camera = NumberOf(model.camera_id);
  const auto size = result.GetEntryData<int32_t>(tags::kMeshWarpSize);
  if (size.empty()) return UnknownErrorBuilder() << " get mesh warp size failed. camera " << camera;
  if (size.size() == 1) return InvalidArgumentErrorBuilder() << " get invalid mesh warp size: 1. camera " << camera;
  const auto mesh = result.GetEntryData<float>(tags::kMeshWarpData);
  const int64_t points = int64_t{size[0]} * size[1];
  if (points < 1 || std::ssize(mesh) <= points) {
    return UnknownErrorBuilder() << " get mesh warp data failed. camera " << camera;
  }
  const Size array = model.size();
  const auto& full = model.active_array_size_max_resolution;
  const float binning = full ? std::max(1, full->width() / array.width) : 1;
  // The mesh says for each place of the picture whence it comes, or how far from there. x and y of its middle:
  PointF displacement = {mesh[points - 1] / binning, mesh[points] / binning};
  if (result.GetFirst<uint8_t>(tags::kMeshWarpIsDelta).value_or(1) == 0)
    displacement = {displacement.x - array.width * 0.5f, displacement.y - array.height * 0.5f};
  return PointF{-displacement.x, -displacement.y};
}

void RemoveMeshWarpTags(CameraMetadata& result) {
  constexpr int32_t kMeshWanted = 1;
  if (result.GetFirst<int32_t>(tags::kMeshWarpMode).value_or(kMeshWanted) == kMeshWanted) return;
  result.Erase(tags::kMeshWarpSize);
  result.Erase(tags::kMeshWarpData);
}

}  // namespace rezaz
