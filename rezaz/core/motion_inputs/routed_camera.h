// For nodes that work with the frames of two cameras of a logical camera: the lead's and that of its follower.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/math/geometry.h"
#include "rezaz/controllers/actuator/actuator_controller.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// What the node of a follower's camera tells that of the lead's. Its frames come by themselves.
struct RoutedCamera {
  CameraId camera_id;
  Size active_array_size;
  Rect sensor_mode_crop;                         // of the active array
  uint32_t ois_unit = 0;                         // of the stabiliser's samples: 0 pixels, 1 degrees
  std::shared_ptr<ActuatorController> actuator;  // null for a fixed lens
  bool is_bypassed = false;                      // to save power
  std::optional<Rect> crop_region;               // active-array pixels that its request asks for
};

// For one payload of the node's own camera, or for those of both cameras in a node that is routed.
template <typename T>
InputPort MakeCameraPort(bool is_routed, const std::string& name) {
  return is_routed ? MakeMulticamInputPort<T>("multicam_" + name) : InputPort(name, FrameTypePattern::For<T>());
}

// None without a coordinator.
inline std::optional<MulticamState> FindMulticamState(const RequestPayload& request) {
  const StatusOr<MulticamState> state = GetMulticamState(*request.request_metadata());
  return state.ok() ? std::optional(*state) : std::nullopt;
}

// The payload of one camera. A port that is no multi-camera port has only its own camera's. Null for a drop.
template <typename T>
std::shared_ptr<T> GetOf(MulticamRole role, const InputPort& port, const NodeRun& run) {
  if (!port.frame_type_pattern().IsMulticamPattern()) return run.GetShared<T>(port);
  const auto* const cameras = run.Get<MulticamFrameBundle>(port);
  const auto index = static_cast<size_t>(role);
  if (cameras == nullptr || index >= cameras->size()) return nullptr;
  const Frame& frame = *(*cameras)[index].frame();
  return frame.IsUsable() ? frame.GetSharedPayload<T>().value_or(nullptr) : nullptr;
}

}  // namespace rezaz
