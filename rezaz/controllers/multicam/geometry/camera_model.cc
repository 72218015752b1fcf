#include "rezaz/controllers/multicam/geometry/camera_model.h"

#include <algorithm>

#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/util/saturating_cast.h"
#include "rezaz/controllers/multicam/camera_fov.h"

namespace rezaz {
namespace {

std::optional<RegionOfInterest> CutToShape(const Rect& array, const Rect& shape) {
  const float wanted = static_cast<float>(shape.width()) / shape.height();
  const float own = static_cast<float>(array.width()) / array.height();
  if (own == wanted) return std::nullopt;
  const int32_t width = own > wanted ? SaturatingRound<int32_t>(wanted * array.height()) : array.width();
  const int32_t height = own > wanted ? array.height() : SaturatingRound<int32_t>(array.width() / wanted);
  const int32_t left = SaturatingRound<int32_t>((array.width() - width) / 2.0f);
  const int32_t top = SaturatingRound<int32_t>((array.height() - height) / 2.0f);
  return RegionOfInterest({array.width(), array.height()}, {left, top, left + width, top + height});
}

PointF PixelPitch(const CameraModel& model) {
  return {model.physical_size.width / model.size().width, model.physical_size.height / model.size().height};
}

CameraModel ModelOf(const CameraId& camera, MaxResolutionUse max_resolution) {
  const CameraCharacteristics& record = *camera.GetCameraCharacteristics();
  const LensDescription& lens = record.lens_infos.front();
  CameraModel model;
  model.camera_id = camera;
  model.active_array_size = record.sensor.info.active_array_size;
  model.focal_length = static_cast<float>(lens.focal_length);
  model.physical_size = record.sensor.info.physical_size;
  model.sensor_width_over_focal_length = static_cast<float>(model.physical_size.width / lens.focal_length);
  model.pixel_pitch = PixelPitch(model);
  model.af_supported = !lens.fixed_focus;
  if (!max_resolution.has_stream) return model;
  model.active_array_size_max_resolution = record.sensor.info.active_array_size_maximum_resolution;
  if (max_resolution.whole_session) {
    CHECK(model.active_array_size_max_resolution.has_value())
        << "camera  " << CameraIdToString(camera)
        << " in max_resolution mode but does not find active_array_size_max_resolution";
    model.active_array_size = *model.active_array_size_max_resolution;
  }
  return model;
}

// At full resolution a virtual camera shows the whole sensor of its real one.
void ShareSensorWithRealCamera(CameraModel& twin, CameraModelMap& models) {
  const auto sibling = std::ranges::find_if(
      models, [&](const auto& other) { return AreSiblings(other.first, twin.camera_id) && !IsVirtual(other.first); });
  CameraModel& real = sibling == models.end() ? twin : sibling->second;
  twin.physical_size = real.physical_size;
  twin.pixel_pitch = PixelPitch(twin);
  if (real.active_array_size_max_resolution) return;
  CHECK(twin.active_array_size_max_resolution.has_value())
      << "Virtual camera should have active_array_size_max_resolution field under max_resolution mode";
  real.active_array_size_max_resolution = twin.active_array_size_max_resolution;
}

FovMappingParams MappingBetween(const CameraModel& from, const CameraModel& to) {
  const PointF scale = {(to.focal_length / to.pixel_pitch.x) / (from.focal_length / from.pixel_pitch.x),
                        (to.focal_length / to.pixel_pitch.y) / (from.focal_length / from.pixel_pitch.y)};
  const auto half = [](float difference) { return SaturatingCast<int32_t>(difference / 2); };
  const Size a = from.size(), b = to.size();
  return {.scale = scale,
          .offset = {half(b.width - a.width * scale.x), half(b.height - a.height * scale.y)},
          .inverse_offset = {half(a.width - b.width / scale.x), half(a.height - b.height / scale.y)},
          .source_camera_id = NumberOf(from.camera_id),
          .target_camera_id = NumberOf(to.camera_id)};
}

}  // namespace

CameraModelMap BuildCameraModelMap(Span<const CameraId> cameras, const CameraCharacteristics& logical,
                                   const CameraId& default_camera, MaxResolutionUse max_resolution) {
  CameraModelMap models;
  for (const CameraId& camera : cameras) {
    CameraModel& model = models[camera] = ModelOf(camera, max_resolution);
    if (camera == default_camera) continue;
    model.adjusted_active_region = CutToShape(camera.GetCameraCharacteristics()->sensor.info.active_array_size,
                                              logical.sensor.info.active_array_size);
  }
  for (auto& [camera, model] : models) {
    if (max_resolution.has_stream && IsVirtual(camera) && camera.GetModuleSpec().position == CameraPosition::kRear) {
      ShareSensorWithRealCamera(model, models);
    }
  }
  for (auto& [camera, model] : models) {
    for (const auto& [other, other_model] : models) {
      model.camera_fov_mapping_to_others[other] = MappingBetween(model, other_model);
    }
  }
  return models;
}

}  // namespace rezaz
