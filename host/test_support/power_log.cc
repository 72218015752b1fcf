/*
 * Turns what the simulated power service was asked for into text, and remembers for each name
 * whether the latest hint left it on.
 */
#include "host/test_support/power_log.h"

#include <climits>

namespace host {

std::vector<std::string> PowerLog::TakeHints() {
  std::vector<std::string> hints;
  for (const auto& [name, hint] : platform::GetSimulatedPower()->TakeHints()) {
    if (const bool* const enabled = std::get_if<bool>(&hint)) {
      is_on_[name] = *enabled;
      hints.push_back(name + (*enabled ? " on" : " off"));
    } else {
      const int32_t milliseconds = std::get<int32_t>(hint);
      // Only a boost of INT_MAX has no end; 1000 ends by itself and -1 cancels, so both count as
      // off.
      is_on_[name] = milliseconds == INT_MAX;
      hints.push_back(name + " " + std::to_string(milliseconds));
    }
  }
  return hints;
}

std::vector<std::string> PowerLog::StillOn() const {
  std::vector<std::string> names;
  for (const auto& [name, on] : is_on_) {
    if (on) names.push_back(name);
  }
  return names;
}

}  // namespace host
