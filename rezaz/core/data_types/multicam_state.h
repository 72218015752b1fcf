// What the request of one camera tells about the other cameras of its session. The multi-camera coordinator writes it:
//
//   UpdateMetadata(rezaz_vendor_tags::kMulticamState, state.bytes(), &request);
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <type_traits>

#include "rezaz/api/math/geometry.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/power_mode.h"

namespace rezaz {

// How a point of one camera's active array maps to another's: point * scale + offset, and back by
// point / scale + inverse_offset. Nothing in this program goes back, or reads the ids.
struct FovMappingParams {
  PointF scale{1, 1};
  Point offset;
  Point inverse_offset;
  uint32_t source_camera_id = UINT32_MAX, target_camera_id = UINT32_MAX;
};

// Travels as the bytes of a vendor tag, which is why padding has names. Cameras are numbers; flags are 0 or 1.
// has_previous_lead_camera, is_current_camera_active, enable_st_lpm and participant_fov_mask are filled for algorithms,
// which get the whole record; nothing in this program reads them.
struct MulticamState {
  static constexpr uint32_t kNoCamera = UINT32_MAX;
  struct Follower {
    uint32_t camera_id = kNoCamera;
    uint32_t reasons = 0;
  };

  int32_t current_camera_fov = 0;
  uint32_t current_camera_id = 0;  // the camera whose request this is
  uint32_t reserved_1 = 0;
  int32_t lead_camera_fov = 0;
  uint32_t lead_camera_id = 0;
  uint32_t previous_lead_camera_id = 0;
  uint8_t has_previous_lead_camera = 0;
  uint8_t padding_1[3] = {};
  uint32_t logical_camera_id = 0;
  float zoom_ratio = 1;
  uint8_t is_current_camera_active = 0;
  uint8_t adaptive_stream_flag = 0;
  uint8_t enable_framesync = 0;
  uint8_t enable_st_lpm = 0;
  uint8_t is_switching = 0;
  uint8_t is_other_camera_switching = 0;
  uint8_t padding_2[2] = {};
  uint32_t num_active_cameras = 0;
  uint32_t num_followers = 0;  // at most 2
  std::array<Follower, 2> followers;
  uint32_t participant_fov_mask = 0;    // bit n: field of view n
  FovMappingParams default_to_current;  // from the default camera to this one
  uint8_t is_lead_camera_switch = 0;
  uint8_t padding_3[3] = {};
  uint32_t reserved_2 = 0;
  std::array<int32_t, 10> requested_camera_ids = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
  uint32_t multicam_frame_number = 0;
  int32_t fps_decimation_factor = 1;
  uint64_t decimated_cameras = 0;  // bit n: camera n skips this request
  VirtualTransitionCameraInfo virtual_transitions;

  uint32_t first_follower() const { return num_followers > 0 ? followers[0].camera_id : kNoCamera; }
  std::span<const uint8_t> bytes() const { return {reinterpret_cast<const uint8_t*>(this), sizeof(*this)}; }
};
static_assert(sizeof(MulticamState) == 192 && std::is_trivially_copyable_v<MulticamState>);

// InvalidArgument when the tag is absent or malformed: without a coordinator the bytes come from the application.
StatusOr<MulticamState> GetMulticamState(const CameraMetadata& request);

}  // namespace rezaz
