#include "rezaz/core/raw_to_yuv/raw_to_yuv_metadata.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/core/node_utils/tonemap_settings.h"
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

StatusOr<uint8_t> ReadMode(const CameraMetadata& request, Tag<uint8_t> tag, std::string_view name) {
  if (const std::optional<uint8_t> value = request.GetFirst(tag)) return *value;
  return InvalidArgumentErrorBuilder() << name << " does not exist in the request";
}

Status UnsupportedError(std::string_view name, int value) {
  return InvalidArgumentErrorBuilder() << name << " " << value << " is not supported";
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
  ASSIGN_OR_RETURN(settings.tonemap, ReadTonemapSettings(request));
  return settings;
}

void WriteRawToYuvResultSettings(const RawToYuvRequestSettings& settings, const std::optional<Rect>& crop_region,
                                 CameraMetadata& result) {
  for (const ModeControl& control : kModeControls) {
    UpdateMetadataOrDie(control.tag, control.values[EnumToValue(settings.*control.mode)], &result);
  }
  WriteTonemapSettings(settings.tonemap, result);
  if (crop_region.has_value()) {
    CHECK_EQ(UpdateMetadataRect(rezaz_vendor_tags::kRawToYuvCropRegion, *crop_region, &result), OkStatus());
  }
}

}  // namespace rezaz
