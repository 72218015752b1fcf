#include "rezaz/core/node_utils/tonemap_settings.h"

#include <optional>
#include <vector>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

struct CurveControl {
  Tag<float> tag;
  std::vector<PointF> TonemapCurveData::* points;
};

constexpr CurveControl kCurveControls[] = {{ANDROID_TONEMAP_CURVE_RED, &TonemapCurveData::red},
                                           {ANDROID_TONEMAP_CURVE_GREEN, &TonemapCurveData::green},
                                           {ANDROID_TONEMAP_CURVE_BLUE, &TonemapCurveData::blue}};

StatusOr<std::vector<PointF>> ReadTonemapCurve(const CameraMetadata& request, Tag<float> tag) {
  ASSIGN_OR_RETURN(const auto values, GetMetadataEntryValue(tag, request),
                   "ANDROID_TONEMAP_CURVE_ " << uint32_t{tag} << " does not exist in the request");
  std::vector<PointF> points;
  for (size_t i = 0; i + 1 < values.size(); i += 2) points.push_back({values[i], values[i + 1]});
  return points;
}

}  // namespace

StatusOr<TonemapConfig> ReadTonemapSettings(const CameraMetadata& request) {
  const std::optional<uint8_t> mode = request.GetFirst<uint8_t>(ANDROID_TONEMAP_MODE);
  if (!mode) return InvalidArgumentError("ANDROID_TONEMAP_MODE does not exist in the request");
  if (*mode > ANDROID_TONEMAP_MODE_HIGH_QUALITY) {
    return InvalidArgumentErrorBuilder() << "ANDROID_TONEMAP_MODE " << int{*mode} << " is not supported";
  }
  TonemapConfig tonemap = {.mode = static_cast<TonemapMode>(*mode)};
  if (tonemap.mode != TonemapMode::kContrastCurve) return tonemap;
  for (const CurveControl& control : kCurveControls) {
    ASSIGN_OR_RETURN(tonemap.curve.*control.points, ReadTonemapCurve(request, control.tag));
  }
  return tonemap;
}

void WriteTonemapSettings(const TonemapConfig& tonemap, CameraMetadata& result) {
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, static_cast<uint8_t>(tonemap.mode), &result);
  std::vector<float> values;
  for (const CurveControl& control : kCurveControls) {
    const std::vector<PointF>& points = tonemap.curve.*control.points;
    values.resize(2 * points.size());
    for (size_t i = 0; i < points.size(); ++i) {
      values[2 * i] = points[i].x;
      values[2 * i + 1] = points[i].y;
    }
    UpdateMetadataOrDie(control.tag, values, &result);
  }
}

}  // namespace rezaz
