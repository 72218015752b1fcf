#include "rezaz/core/raw_to_yuv/raw_to_yuv_metadata.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/metadata/camera_metadata_utils.h"

namespace rezaz {
namespace {

struct ModeControl {
  Tag<uint8_t> tag;
  std::string_view name;
  std::array<uint8_t, 4> values;  // by ProcessingMode
  ProcessingMode RawToYuvRequestSettings::* mode;
};

constexpr ModeControl kModeControls[] = {
    {ANDROID_EDGE_MODE,
     "ANDROID_EDGE_MODE",
     {ANDROID_EDGE_MODE_OFF, ANDROID_EDGE_MODE_FAST, ANDROID_EDGE_MODE_HIGH_QUALITY,
      ANDROID_EDGE_MODE_ZERO_SHUTTER_LAG},
     &RawToYuvRequestSettings::edge_mode},
    {ANDROID_NOISE_REDUCTION_MODE,
     "ANDROID_NOISE_REDUCTION_MODE",
     {ANDROID_NOISE_REDUCTION_MODE_OFF, ANDROID_NOISE_REDUCTION_MODE_FAST, ANDROID_NOISE_REDUCTION_MODE_HIGH_QUALITY,
      ANDROID_NOISE_REDUCTION_MODE_ZERO_SHUTTER_LAG},
     &RawToYuvRequestSettings::noise_reduction_mode},
};

struct CurveControl {
  Tag<float> tag;
  std::vector<PointF> TonemapCurveData::* points;
};

constexpr CurveControl kCurveControls[] = {{ANDROID_TONEMAP_CURVE_RED, &TonemapCurveData::red},
                                           {ANDROID_TONEMAP_CURVE_GREEN, &TonemapCurveData::green},
                                           {ANDROID_TONEMAP_CURVE_BLUE, &TonemapCurveData::blue}};

StatusOr<uint8_t> ReadMode(const CameraMetadata& request, Tag<uint8_t> tag, std::string_view name) {
  if (const std::optional<uint8_t> value = request.GetFirst(tag)) return *value;
  return InvalidArgumentErrorBuilder() << name << " does not exist in the request";
}

Status UnsupportedError(std::string_view name, int value) {
  return InvalidArgumentErrorBuilder() << name << " " << value << " is not supported";
}

StatusOr<std::vector<PointF>> ReadTonemapCurve(const CameraMetadata& request, Tag<float> tag) {
  ASSIGN_OR_RETURN(const auto values, GetMetadataEntryValue(tag, request),
                   "ANDROID_TONEMAP_CURVE_ " << uint32_t{tag} << " does not exist in the request");
  std::vector<PointF> points;
  for (size_t i = 0; i + 1 < values.size(); i += 2) points.push_back({values[i], values[i + 1]});
  return points;
}

}  // namespace

StatusOr<RawToYuvRequestSettings> ReadRawToYuvRequestSettings(const CameraMetadata& request) {
  RawToYuvRequestSettings settings;
  for (const ModeControl& control : kModeControls) {
    ASSIGN_OR_RETURN(const uint8_t value, ReadMode(request, control.tag, control.name));
    const auto known = std::ranges::find(control.values, value);
    if (known == control.values.end()) return UnsupportedError(control.name, value);
    settings.*control.mode = static_cast<ProcessingMode>(known - control.values.begin());
  }
  ASSIGN_OR_RETURN(const uint8_t tonemap, ReadMode(request, ANDROID_TONEMAP_MODE, "ANDROID_TONEMAP_MODE"));
  if (tonemap > ANDROID_TONEMAP_MODE_HIGH_QUALITY) return UnsupportedError("ANDROID_TONEMAP_MODE", tonemap);
  settings.tonemap.mode = static_cast<TonemapMode>(tonemap);
  if (settings.tonemap.mode != TonemapMode::kContrastCurve) return settings;
  for (const CurveControl& control : kCurveControls) {
    ASSIGN_OR_RETURN(settings.tonemap.curve.*control.points, ReadTonemapCurve(request, control.tag));
  }
  return settings;
}

void WriteRawToYuvResultSettings(const RawToYuvRequestSettings& settings, const std::optional<Rect>& crop_region,
                                 CameraMetadata& result) {
  for (const ModeControl& control : kModeControls) {
    UpdateMetadataOrDie(control.tag, control.values[EnumToValue(settings.*control.mode)], &result);
  }
  UpdateMetadataOrDie(ANDROID_TONEMAP_MODE, static_cast<uint8_t>(settings.tonemap.mode), &result);
  std::vector<float> values;
  for (const CurveControl& control : kCurveControls) {
    values.clear();
    for (const PointF& point : settings.tonemap.curve.*control.points) values.insert(values.end(), {point.x, point.y});
    UpdateMetadataOrDie(control.tag, values, &result);
  }
  if (crop_region.has_value()) {
    CHECK_EQ(UpdateMetadataRect(rezaz_vendor_tags::kRawToYuvCropRegion, *crop_region, &result), OkStatus());
  }
}

}  // namespace rezaz
