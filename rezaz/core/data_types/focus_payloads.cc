/*
 * Describes an actuator position for debugging, naming the hall position only when there is one,
 * so that a missing reading cannot pass for 0.
 */
#include "rezaz/core/data_types/focus_payloads.h"

#include <utility>
#include <vector>

#include "rezaz/api/strings/strings.h"

namespace rezaz {

std::string ActuatorPosition::DebugStr() const {
  std::vector<std::pair<std::string, std::string>> fields = {{"value", StrCat(value)}};
  if (hall_position.has_value()) fields.emplace_back("hall_position", StrCat(*hall_position));
  return BuildRezazDebugStrWithStrings("ActuatorPosition", fields);
}

}  // namespace rezaz
