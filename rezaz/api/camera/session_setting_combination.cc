#include "rezaz/api/camera/session_setting_combination.h"

#include <fmt/format.h>

#include <ostream>
#include <string>
#include <string_view>
#include <utility>

#include "rezaz/api/image/data_space_to_string.h"
#include "rezaz/api/strings/printable.h"

namespace rezaz {
namespace {

std::string_view ConstraintTypeName(ConstraintType type) {
  switch (type) {
    case ConstraintType::kLargerThan: return "LargerThan ";
    case ConstraintType::kLargerThanOrEqualTo: return "kLargerThanOrEqualTo";
    case ConstraintType::kOneOf: return "OneOf ";
  }
  return "InvalidType ";
}

std::string_view DynamicRangeProfileName(int32_t profile) {
  switch (static_cast<rezaz_api::DynamicRangeProfile>(profile)) {
    case rezaz_api::DynamicRangeProfile::kStandard: return "Standard";
    case rezaz_api::DynamicRangeProfile::kHlg10: return "Hlg10";
  }
  return "Invalid";
}

std::string ToString(const StreamConfigCondition& condition) {
  std::string text;
  if (condition.size_range) {
    const std::vector<int32_t>& values = condition.size_range->values;
    text += fmt::format("size range [{}, ", ConstraintTypeName(condition.size_range->constraint_type));
    for (size_t i = 0; i + 1 < values.size(); i += 2) text += fmt::format("{}x{} ", values[i], values[i + 1]);
    text += "], ";
  }
  if (condition.dynamic_range_profile) {
    text += fmt::format("dynamic range profile [{}], ", DynamicRangeProfileName(*condition.dynamic_range_profile));
  }
  if (condition.pixel_formats) {
    text += "pixel formats [ ";
    for (HalPixelFormat format : *condition.pixel_formats) text += fmt::format("{} ", static_cast<uint32_t>(format));
    text += "], ";
  }
  if (condition.data_space) text += fmt::format("data space[standard {}]", DataSpaceToString(*condition.data_space));
  return text;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const SessionSettingCombination& combination) {
  std::vector<std::pair<std::string, std::string>> fields;
  if (const auto& fps = combination.fps_range) {
    fields.emplace_back("FPS RANGE",
                        fmt::format("{} {}", ConstraintTypeName(fps->constraint_type), fmt::join(fps->values, "")));
  }
  if (combination.video_stabilization_mode) {
    fields.emplace_back("VIDEO STABILIZATION MODE", std::to_string(*combination.video_stabilization_mode));
  }
  if (combination.stream_configs) {
    for (const StreamConfigCondition& condition : *combination.stream_configs) {
      fields.emplace_back("STREAM CONFIG", ToString(condition));
    }
  }
  return out << BuildRezazDebugStrWithStrings("SessionSettingCombination", fields);
}

}  // namespace rezaz
