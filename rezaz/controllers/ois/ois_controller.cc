/*
 * Writes stabiliser modes and their angle limits as text for logs; a number outside the known
 * modes is printed as such instead of reading past the name table.
 */
#include "rezaz/controllers/ois/ois_controller.h"

#include <ostream>

namespace rezaz {

std::ostream& operator<<(std::ostream& out, OisMode mode) {
  constexpr const char* kNames[] = {"Off", "Movie", "Still", "Standby"};
  const auto number = static_cast<uint32_t>(mode);
  return number < std::size(kNames) ? out << kNames[number] : out << "Unknown OIS operation mode: " << number << ".";
}

std::ostream& operator<<(std::ostream& out, const OisModeConfig& config) {
  out << config.mode;
  // Tests whether a limit is present, not its value: kSmall is 0 and is still printed.
  if (!config.movie_angle_limit) return out;
  if (config.movie_angle_limit == MovieAngleLimit::kSmall) return out << " - Small";
  return out << (config.movie_angle_limit == MovieAngleLimit::kMedium ? " - Medium" : " - Large");
}

}  // namespace rezaz
