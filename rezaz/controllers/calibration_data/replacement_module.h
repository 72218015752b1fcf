// Finds out whether a service has replaced a camera module, and leaves word of it for the rest of the phone.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/controllers/calibration_data/calibration_data_config.h"

namespace rezaz {

// By the configuration's indicator. What is missing or unreadable is logged and counts as no replacement, except the
// file with the factory's serial number: without it, any serial number differs.
bool IsReplacementModule(const CalibrationDataConfig& config, const StatusOr<GeoCalibration>& geo,
                         const StatusOr<std::vector<FatpEntry>>& fatp_entries);

// Writes "true" or "false" into the flag files of a real module that has an indicator. Failures are logged.
void WriteReplacementFlags(const CalibrationDataConfig& config, bool is_replacement);

// Nothing unless the whole text is a decimal number of that type.
template <typename Integer>
std::optional<Integer> ParseFatpNumber(std::string_view text) {
  Integer number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

}  // namespace rezaz
