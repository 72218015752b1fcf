/*
 * Formats whole seconds as local time and appends the remainder as milliseconds, padded to three
 * digits.
 */
#include "rezaz/utils/timestamp_string.h"

#include <fmt/chrono.h>

#include <ctime>

namespace rezaz {

std::string GetTimestampString(Time time) {
  const time_t seconds = ToTimeT(time);
  tm local{};
  localtime_r(&seconds, &local);
  return fmt::format("{:%Y%m%d_%H%M%S}_{:03}", local, ToInt64Milliseconds(time - FromTimeT(seconds)));
}

}  // namespace rezaz
