// What the coordinator node asks of a MulticamContext for each request, and what it is told.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "rezaz/api/camera/camera_id.h"

namespace rezaz {

class CameraMetadata;

using ZoomRange = std::pair<float, float>;  // from the first, to before the second

struct MulticamContextRequest {
  uint32_t framework_request_id = 0;
  float zoom_ratio = 1;
  std::shared_ptr<const CameraMetadata> metadata;
  std::set<CameraId> requested_physical_cameras;  // that have streams of their own in the request
  uint32_t thermal_severity = 0;                  // 0 to 3
  uint64_t device_state = 0;
  std::optional<int32_t> requested_stream_group_id;
  std::optional<float> original_zoom_ratio;  // the application's, where a zoom curve replaced it
};

// Bits that say why a follower streams.
enum FollowerReason : uint32_t {
  kFollowsForTransition = 1,
  kFollowsForNode = 2,
  kFollowsAlwaysOn = 4,
  kFollowsForBlending = 8,
};

struct ActiveCameraInfo {
  // Nobody wants its pictures.
  bool is_always_on_only() const { return follower_reasons == kFollowsAlwaysOn && !is_requested; }

  uint32_t fps_decimation_factor = 1;  // it gets one request of so many
  uint32_t follower_reasons = 0;       // 0 for the lead
  bool is_requested = false;           // by the application, which names streams of this camera
};

struct MulticamConsolidatedResult {
  uint32_t framework_request_id = UINT32_MAX;
  uint32_t lead_camera_id = 0;
  std::map<uint32_t, ActiveCameraInfo> active_cameras;  // by number, the lead among them
  float zoom_ratio = 1;
  bool adaptive_stream_flag = false;
};

// The application announces that the zoom ratio will run to a target.
struct ToggleZoomRequest {
  uint8_t enable = 0;  // only 1 asks for it
  float target_zoom_ratio = 1;
};
ToggleZoomRequest GetToggleZoomRequest(const CameraMetadata& settings);

// The application takes the frames of a picture, during which the cameras should not change.
bool IsRequestingCapture(const CameraMetadata& settings);

// 0 off, 1 run, 2 default result.
uint8_t GetAdaptiveStreamRequest(const CameraMetadata& settings);

// A follower that is not needed at once gets one request of so many, at most of 2. At a lower rate its exposure would
// follow from the frame just before, too late for the next one, and its lead, which waits for it, would lose pictures.
uint32_t LimitFollowerDecimation(int32_t wanted);
uint32_t GetFollowerDecimation();

}  // namespace rezaz
