#include "rezaz/core/retiming/request_settings.h"

#include <algorithm>

#include "platform/android/metadata/camera_metadata_tags.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

// Far above any sensor's, so that no application can have frames sent without end.
constexpr int64_t kMaxFramesPerRequest = 64;

}  // namespace

const CameraMetadata& SettingsOf(const GraphRequestParam& param) {
  static const CameraMetadataImplementation kNoSettings;
  return param.request_settings != nullptr ? *param.request_settings : kNoSettings;
}

std::optional<PowerMode> GetRequestedPowerMode(const CameraMetadata& settings) {
  const std::optional<int32_t> value = settings.GetFirst<int32_t>(rezaz_vendor_tags::kDpmMode);
  if (!value.has_value() || *value < EnumToValue(PowerMode::kUndefined) || *value > EnumToValue(PowerMode::kStandby)) {
    return std::nullopt;
  }
  return static_cast<PowerMode>(*value);
}

PowerMode GetThermalPowerMode(ThrottlingSeverity severity) {
  switch (severity) {
    case ThrottlingSeverity::kNone: return PowerMode::kNormal;
    case ThrottlingSeverity::kLight: return PowerMode::kLowPowerLight;
    case ThrottlingSeverity::kModerate: return PowerMode::kLowPowerUltra;
    default: return PowerMode::kLowPowerExtreme;
  }
}

PowerModeUpdateInfo ReadPowerModeUpdateInfo(uint32_t request_id, const CameraMetadata& settings) {
  using namespace rezaz_vendor_tags;
  return {.mixed_mode = static_cast<int8_t>(settings.GetFirst<uint8_t>(kDpmMixedMode).value_or(0)),
          .framework_request_id = request_id,
          .is_virtual_transition = settings.GetFirst<uint8_t>(kVirtualTransition).value_or(0) != 0,
          .update_ref = settings.GetFirst<int32_t>(kDpmUpdateRef).value_or(-1),
          .previous_update_ref = settings.GetFirst<int32_t>(kDpmPreviousUpdateRef).value_or(-1)};
}

int64_t GetFramesPerRequest(const CameraMetadata& settings) {
  const auto range = settings.GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (range.size() < 2) return 1;
  const auto [low, high] = std::minmax(range[0], range[1]);
  return low > 0 ? std::min<int64_t>(high / low, kMaxFramesPerRequest) : 1;
}

}  // namespace rezaz
