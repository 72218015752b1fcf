/*
 * Prints activation votes and their enums for people to read, and compares votes. The printer of a
 * vote relies on those of the two enums, which look names up by number and print the bare number
 * when it has no name.
 */
#include "rezaz/api/algo/data_types/activation_vote.h"

#include <iterator>
#include <string_view>

#include "rezaz/api/util/enum.h"

namespace rezaz {

std::ostream& operator<<(std::ostream& out, ActivationVoteClientId client) {
  // Must follow the order of the enum without gaps, and a new client needs its name here. Number 0
  // is the invalid client and has no entry, so kVideoBokeh, 2, is found at index 1.
  static constexpr std::string_view kNamesFromOne[] = {"AdaptiveStream",
                                                       "VideoBokeh",
                                                       "SystemProperty",
                                                       "PlatformRestriction",
                                                       "ThermalThrottling",
                                                       "ToggleZoom",
                                                       "3A",
                                                       "3ARestriction",
                                                       "FovTransition",
                                                       "FrameworkRequest",
                                                       "AlwaysOn",
                                                       "MulticamContext",
                                                       "MacroMode",
                                                       "DeviceState",
                                                       "MaxResolution",
                                                       "Fluxscope",
                                                       "PortraitBlur",
                                                       "Blending"};
  const uint32_t number = EnumToValue(client);
  // With 18 names, 0 and anything from 19 up are refused before the lookup.
  if (number == 0 || number > std::size(kNamesFromOne)) return out << "Invalid ActivationVoteClientId " << number;
  return out << kNamesFromOne[number - 1];
}

std::ostream& operator<<(std::ostream& out, ActivationCameraRole role) {
  static constexpr std::string_view kNames[] = {"Lead", "Follower", "NonLead", "On", "Off"};
  // Signed like the enum, so the check below catches negative numbers as well; std::ssize keeps
  // that comparison signed.
  const int32_t number = EnumToValue(role);
  if (number < 0 || number >= std::ssize(kNames)) return out << "Unknown ActivationCameraRole " << number;
  return out << kNames[number];
}

// Leaves out framework_request_id, so a vote repeated unchanged by a later request equals the
// earlier one. An unset optional equals only another unset one, and zoom bounds must match
// exactly.
bool operator==(const ActivationVote& a, const ActivationVote& b) {
  return a.camera_id == b.camera_id && a.client_id == b.client_id && a.invalidate == b.invalidate && a.role == b.role &&
         a.zoom_range == b.zoom_range && a.fps_decimation_factor == b.fps_decimation_factor;
}

std::ostream& operator<<(std::ostream& out, const ActivationVote& vote) {
  // The braces print the flag as 0 or 1 even if the stream has boolalpha set.
  out << "camera_id: " << vote.camera_id << ", client_id: " << vote.client_id
      << ", framework_request_id: " << vote.framework_request_id << ", invalidate: " << int{vote.invalidate}
      << ", role: " << vote.role;
  // The closing parenthesis shows that the upper bound is excluded. Optional fields appear only
  // when set.
  if (vote.zoom_range) out << ", zoom_range: [" << vote.zoom_range->first << ", " << vote.zoom_range->second << ")";
  if (vote.fps_decimation_factor) out << ", fps_decimation_factor: " << *vote.fps_decimation_factor;
  return out;
}

}  // namespace rezaz
