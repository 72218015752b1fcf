// What the system's configuration provider asks of one camera for the application that uses it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <ostream>

#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

struct AppConfigHints {
  std::optional<PowerMode> power_mode_hint = {};

  // The provider's own numbers; 0 is no wish.
  uint32_t binning_hint = 0;   // below 3
  uint32_t use_case_hint = 0;  // below 4

  friend bool operator==(const AppConfigHints&, const AppConfigHints&) = default;
};

// By the number of a camera, logical or physical.
using AppConfigHintMap = std::map<uint32_t, AppConfigHints>;

inline std::ostream& operator<<(std::ostream& out, const AppConfigHints& hints) {
  return out << "{Power Mode Hint: " << static_cast<int32_t>(hints.power_mode_hint.value_or(PowerMode::kUndefined))
             << ", Binning Hint: " << hints.binning_hint << ", UseCaseHint: " << hints.use_case_hint << "}";
}

}  // namespace rezaz
