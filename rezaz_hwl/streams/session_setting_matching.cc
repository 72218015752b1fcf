#include "rezaz_hwl/streams/session_setting_matching.h"

#include <algorithm>
#include <cstdint>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/enum.h"
#include "rezaz_hwl/conversion/type_conversions.h"

namespace rezaz {
namespace {

Status UnsupportedConstraint(ConstraintType type) {
  return InvalidArgumentErrorBuilder() << "The combination contains unsupported ConstraintType " << EnumToValue(type);
}

// Whether the search ends here: with an error, or with this answer.
bool Decides(const StatusOr<bool>& match, bool answer) { return !match.ok() || *match == answer; }

StatusOr<bool> MatchFpsRange(const zch::HalCameraMetadata* session_params, const ValueCondition& condition) {
  if (session_params == nullptr) return false;
  const auto range = session_params->Get<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (range.size() < 2) return InvalidArgumentError("Can not find input fps setting when matching fps condition.");
  if (condition.constraint_type != ConstraintType::kLargerThan) return UnsupportedConstraint(condition.constraint_type);
  return !condition.values.empty() && range[0] > condition.values[0];
}

StatusOr<bool> MatchStabilization(const zch::HalCameraMetadata* session_params, int32_t wanted) {
  if (session_params == nullptr) return false;
  const auto mode = session_params->Get<uint8_t>(ANDROID_CONTROL_VIDEO_STABILIZATION_MODE);
  if (mode.empty()) return InvalidArgumentError("Can not find input video stabilization mode.");
  return mode[0] == wanted;
}

StatusOr<bool> MatchSize(int64_t width, int64_t height, const ValueCondition& condition) {
  const std::vector<int32_t>& values = condition.values;
  const bool covers_first = values.size() >= 2 && width >= values[0] && height >= values[1];
  switch (condition.constraint_type) {
    case ConstraintType::kLargerThan: return covers_first && (width > values[0] || height > values[1]);
    case ConstraintType::kLargerThanOrEqualTo: return covers_first;
    case ConstraintType::kOneOf:
      for (size_t i = 0; i + 1 < values.size(); i += 2) {
        if (width == values[i] && height == values[i + 1]) return true;
      }
      return false;
  }
  return UnsupportedConstraint(condition.constraint_type);
}

StatusOr<bool> MatchStream(const zch::Stream& stream, const StreamConfigCondition& condition) {
  if (condition.data_space) {
    DataSpace data_space;
    ConvertDataSpaceFromZch(stream.data_space, &data_space);
    if (data_space != *condition.data_space) return false;
  }
  if (condition.size_range) {
    StatusOr<bool> match = MatchSize(stream.width, stream.height, *condition.size_range);
    if (Decides(match, false)) return match;
  }
  if (condition.pixel_formats) {
    HalPixelFormat format;
    if (ConvertPixelFormatFromZch(stream.format, &format) != OK) {
      return InvalidArgumentErrorBuilder()
             << "Failed to convert stream pixel format to hal pixel format " << EnumToValue(stream.format);
    }
    if (std::ranges::count(*condition.pixel_formats, format) == 0) return false;
  }
  if (!condition.dynamic_range_profile) return true;
  rezaz_api::DynamicRangeProfile profile{};
  ConvertDynamicRangeProfileFromZch(stream.dynamic_profile, &profile);
  return static_cast<int32_t>(profile) == *condition.dynamic_range_profile;
}

StatusOr<bool> MatchAnyStream(const std::vector<zch::Stream>& streams, const StreamConfigCondition& condition) {
  for (const zch::Stream& stream : streams) {
    StatusOr<bool> match = MatchStream(stream, condition);
    if (Decides(match, true)) return match;
  }
  return false;
}

StatusOr<bool> Match(const std::vector<zch::Stream>& streams, const zch::HalCameraMetadata* session_params,
                     const SessionSettingCombination& combination) {
  if (combination.fps_range) {
    StatusOr<bool> match = MatchFpsRange(session_params, *combination.fps_range);
    if (Decides(match, false)) return match;
  }
  if (combination.video_stabilization_mode) {
    StatusOr<bool> match = MatchStabilization(session_params, *combination.video_stabilization_mode);
    if (Decides(match, false)) return match;
  }
  if (!combination.stream_configs) return true;
  for (const StreamConfigCondition& condition : *combination.stream_configs) {
    StatusOr<bool> match = MatchAnyStream(streams, condition);
    if (Decides(match, false)) return match;
  }
  return true;
}

}  // namespace

StatusOr<bool> MatchSessionSettingCombination(const zch::StreamConfiguration& config,
                                              const SessionSettingCombination& combination) {
  return Match(config.streams, config.session_params.get(), combination);
}

bool MatchesUnsupportedCombination(const zch::StreamConfiguration& config,
                                   const std::vector<std::shared_ptr<const SessionSettingCombination>>* combinations) {
  if (combinations == nullptr || combinations->empty()) {
    LOG(INFO) << "no combination";
    return false;
  }
  for (const auto& combination : *combinations) {
    if (combination == nullptr || !MatchSessionSettingCombination(config, *combination).value_or(false)) continue;
    LOG(INFO) << "unsupported combination matched " << *combination;
    return true;
  }
  return false;
}

StatusOr<SessionZoom> InitializeSessionCharacteristics(const CameraMetadata* characteristics) {
  if (characteristics == nullptr) return InternalError("CameraCharacteristics is invalid.");
  const auto range = characteristics->GetEntryData<float>(ANDROID_CONTROL_ZOOM_RATIO_RANGE);
  if (range.size() < 2) {
    return InternalError(
        "InitializeSessionCharacteristics: get ANDROID_CONTROL_ZOOM_RATIO_RANGE from static camera characteristics "
        "failed.");
  }
  const auto digital_zoom = characteristics->GetEntryData<float>(ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM);
  if (digital_zoom.empty()) {
    return InternalError(
        "InitializeSessionCharacteristics: get ANDROID_SCALER_AVAILABLE_MAX_DIGITAL_ZOOM from static camera "
        "characteristics failed.");
  }
  return SessionZoom{std::min(range[0], range[1]), std::max(range[0], range[1]), digital_zoom[0]};
}

bool LimitSessionZoom(const zch::StreamConfiguration& config, const std::vector<ZoomLimitedCombination>& combinations,
                      SessionZoom* zoom) {
  // The others keep to their own cameras, however far this one zooms.
  std::vector<zch::Stream> streams = config.streams;
  std::erase_if(streams, [](const zch::Stream& stream) { return stream.is_physical_camera_stream; });
  for (const ZoomLimitedCombination& limit : combinations) {
    if (limit.combination == nullptr ||
        !Match(streams, config.session_params.get(), *limit.combination).value_or(false)) {
      continue;
    }
    LOG(INFO) << "combination " << *limit.combination << " with limited zoom ratio" << " is matched.";
    const float low = std::max(zoom->min_ratio, limit.min_zoom_ratio);
    const float high = std::min(zoom->max_ratio, limit.max_zoom_ratio);
    if (high < low) {
      LOG(ERROR) << "The two ranges have no intersection.";
      return false;
    }
    *zoom = {.min_ratio = low, .max_ratio = high, .max_digital_zoom = high};
  }
  return true;
}

}  // namespace rezaz
