#pragma once

#include <cstdint>
#include <optional>
#include <ostream>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"

namespace rezaz {

enum class ActivationVoteClientId : uint32_t {  // who votes
  kInvalid = 0,
  kAdaptiveStream = 1,
  kVideoBokeh = 2,
  kSystemProperty = 3,
  kPlatformRestriction = 4,
  kThermalThrottling = 5,
  kToggleZoom = 6,
  k3A = 7,
  k3ARestriction = 8,
  kFovTransition = 9,
  kFrameworkRequest = 10,
  kAlwaysOn = 11,
  kMulticamContext = 12,
  kMacroMode = 13,
  kDeviceState = 14,
  kMaxResolution = 15,
  kFluxscope = 16,
  kPortraitBlur = 17,
  kBlending = 18,
};

enum class ActivationCameraRole : int32_t { kLead = 0, kFollower = 1, kNonLead = 2, kOn = 3, kOff = 4 };

std::ostream& operator<<(std::ostream& out, ActivationVoteClientId client);
std::ostream& operator<<(std::ostream& out, ActivationCameraRole role);

// What one client wants of one physical camera.
struct ActivationVote {
  uint32_t camera_id = UINT32_MAX;
  ActivationVoteClientId client_id = ActivationVoteClientId::kInvalid;
  uint32_t framework_request_id = 0;
  bool invalidate = false;  // withdraws the client's vote on this camera
  ActivationCameraRole role = ActivationCameraRole::kLead;
  std::optional<std::pair<float, float>> zoom_range;  // counts while first <= zoom ratio < second
  std::optional<uint32_t> fps_decimation_factor;

  friend bool operator==(const ActivationVote& a, const ActivationVote& b);  // whatever the request
};
std::ostream& operator<<(std::ostream& out, const ActivationVote& vote);

// The stored votes of one logical camera, by client and camera.
using ActivationVotes = absl::flat_hash_map<ActivationVoteClientId, absl::flat_hash_map<uint32_t, ActivationVote>>;

// What the votes on one camera came to.
struct ConsolidatedActivation {
  uint32_t framework_request_id = 0;
  uint32_t camera_id = 0;
  bool is_follower = false;
  uint32_t fps_decimation_factor = 1;
  absl::flat_hash_set<ActivationVoteClientId> clients;
};

}  // namespace rezaz
