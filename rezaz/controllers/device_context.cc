/*
 * Keeps one map from an identifier and an optional camera to a controller, and answers lookups and
 * listings from it. A lookup for a camera widens to the whole-device entry, while a whole-device
 * lookup stays exact. No lock guards the map, so AddController has to be finished before other
 * threads start to read. Session notices are handed on together with the context itself.
 */
#include "rezaz/controllers/device_context.h"

#include "rezaz/api/log/log.h"
#include "rezaz/controllers/capture_session_notification.h"

namespace rezaz {

StatusOr<std::shared_ptr<Controller>> DeviceContext::GetController(ControllerId id) const {
  const auto found = controllers_.find(RegistryKey{id, std::nullopt});
  if (found == controllers_.end()) return NotFoundError("Failed to find controller by type");
  return found->second;
}

StatusOr<std::shared_ptr<Controller>> DeviceContext::GetController(ControllerId id, const CameraId& camera) const {
  auto found = controllers_.find(RegistryKey{id, camera});
  // An entry for the camera wins, even one that holds null. With entries {14, none} and {14,
  // front}, front gets its own and wide gets the first.
  if (found == controllers_.end()) found = controllers_.find(RegistryKey{id, std::nullopt});
  if (found != controllers_.end()) return found->second;
  return NotFoundErrorBuilder() << "Failed to find controller by type and camera id(" << CameraIdToString(camera)
                                << ")";
}

absl::flat_hash_set<std::shared_ptr<Controller>> DeviceContext::GetAllControllers() const {
  absl::flat_hash_set<std::shared_ptr<Controller>> all;
  for (const auto& [key, controller] : controllers_) {
    if (controller != nullptr) all.insert(controller);
  }
  return all;
}

std::vector<DeviceContext::ControllerName> DeviceContext::GetControllerNames() const {
  std::vector<ControllerName> names;
  for (const auto& [key, controller] : controllers_) {
    // One entry for each key: a controller shared by two cameras is named twice, where
    // GetAllControllers holds it once.
    if (controller != nullptr) names.push_back({key.id, controller->GetName()});
  }
  return names;
}

StatusOr<uint32_t> DeviceContext::GetAmberlynDeviceIdentifier() const {
  return UnimplementedError("GetAmberlynDeviceIdentifier");
}

Status DeviceContext::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) {
  return NotifyOfOpenedSession(*this, camera, device_state);
}

Status DeviceContext::NotifyCaptureSessionClose(const CameraId& camera) { return NotifyOfClosedSession(*this, camera); }

void DeviceContext::DumpState(std::ostream& /*out*/) const { LOG(INFO) << "Unimplemented."; }

void DeviceContext::AddController(const RegistryKey& key, std::shared_ptr<Controller> controller) {
  // A taken key leaves the old entry as it is. The map gets a copy of the pointer, so the message
  // below can still name the refused controller.
  if (controllers_.try_emplace(key, controller).second) return;
  LOG(FATAL) << "Duplicate controller " << (controller != nullptr ? controller->GetName() : "null") << " ("
             << (key.camera ? "camera: " + CameraIdToString(*key.camera) + ", " : "") << "ID: " << key.id << ")";
}

}  // namespace rezaz
