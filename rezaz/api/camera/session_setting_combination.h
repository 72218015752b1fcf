// Combinations of session settings and streams that a camera cannot serve, or only in a part of its zoom range. The
// model data lists them; the hardware layer matches a stream configuration against them.

#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <vector>

#include "rezaz/api/image/data_space.h"
#include "rezaz/api/image/hal_pixel_format.h"

namespace rezaz {

enum class ConstraintType : int32_t { kLargerThan = 0, kLargerThanOrEqualTo = 1, kOneOf = 2 };

struct ValueCondition {
  ConstraintType constraint_type = ConstraintType::kLargerThan;
  std::vector<int32_t> values;  // sizes: width and height in turn
};

struct StreamConfigCondition {
  std::optional<ValueCondition> size_range;
  std::optional<std::vector<HalPixelFormat>> pixel_formats;
  std::optional<DataSpace> data_space;
  std::optional<int32_t> dynamic_range_profile;
};

// An absent part always matches.
struct SessionSettingCombination {
  std::optional<ValueCondition> fps_range;
  std::optional<int32_t> video_stabilization_mode;
  std::optional<std::vector<StreamConfigCondition>> stream_configs;
};

struct ZoomLimitedCombination {  // served, but only in this zoom range
  std::shared_ptr<const SessionSettingCombination> combination;
  float min_zoom_ratio = 1;
  float max_zoom_ratio = 1;
};

std::ostream& operator<<(std::ostream& out, const SessionSettingCombination& combination);

}  // namespace rezaz
