// Where managers, graph builders and nodes find their controllers.
//
//   ASSIGN_OR_RETURN(auto tuning, context.GetController<TuningController>(), "MyNode needs tuning");
//   auto flash = context.GetController<FlashController>().value_or(nullptr);  // works without
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

// The registry of a device's controllers. Filled while the device is set up, then only read, from any thread. A lookup
// builds strings when it fails: look up when a node is made, never per frame.
class DeviceContext {
 public:
  struct RegistryKey {
    ControllerId id{};
    std::optional<CameraId> camera;  // none: for the whole device

    friend bool operator==(const RegistryKey&, const RegistryKey&) = default;
    template <typename H>
    friend H AbslHashValue(H state, const RegistryKey& key) {
      return H::combine(std::move(state), key.id, key.camera.has_value(), key.camera.value_or(CameraId()));
    }
  };

  struct ControllerName {
    ControllerId id;
    std::string name;
  };

  DeviceContext() = default;
  DeviceContext(const DeviceContext&) = delete;
  DeviceContext& operator=(const DeviceContext&) = delete;
  virtual ~DeviceContext() = default;

  // The controller of the whole device; NotFound also when only cameras have one.
  template <std::derived_from<Controller> T>
  StatusOr<std::shared_ptr<T>> GetController() const {
    ASSIGN_OR_RETURN(std::shared_ptr<Controller> found, GetController(T::kControllerId),
                     "Controller with ID: " << T::kControllerId << " not present in device_context");
    return std::static_pointer_cast<T>(std::move(found));
  }

  // The controller registered for the camera, else the one of the whole device.
  template <std::derived_from<Controller> T>
  StatusOr<std::shared_ptr<T>> GetController(const CameraId& camera) const {
    ASSIGN_OR_RETURN(std::shared_ptr<Controller> found, GetController(T::kControllerId, camera),
                     "Controller with ID: " << T::kControllerId << " for camera: " << CameraIdToString(camera)
                                            << " not present in device_context");
    return std::static_pointer_cast<T>(std::move(found));
  }

  virtual StatusOr<std::shared_ptr<Controller>> GetController(ControllerId id) const;
  virtual StatusOr<std::shared_ptr<Controller>> GetController(ControllerId id, const CameraId& camera) const;

  // Each controller once, and one name for each key. The proxy camera's entry may be null; both leave it out then.
  virtual absl::flat_hash_set<std::shared_ptr<Controller>> GetAllControllers() const;
  virtual std::vector<ControllerName> GetControllerNames() const;

  // Unimplemented on a device without a variable aperture.
  virtual StatusOr<uint32_t> GetAmberlynDeviceIdentifier() const;

  // Tell the controllers that keep state for a session; `camera` is the one that the framework opened, physical or
  // logical. A missing controller that is required ends either with NotFound, and nothing is taken back. A close powers
  // the cameras down on the external-task pool, and returns only when that is over, however it ends.
  virtual Status NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state);
  virtual Status NotifyCaptureSessionClose(const CameraId& camera);

  virtual void DumpState(std::ostream& out) const;

  // Only while the device is set up; fatal for a key that is taken. Name the interface that users look up, since
  // lookups cast without a check: AddController<FlashController>(proxy).
  template <std::derived_from<Controller> T>
  void AddController(std::type_identity_t<std::shared_ptr<T>> controller,
                     std::optional<CameraId> camera = std::nullopt) {
    AddController(RegistryKey{T::kControllerId, std::move(camera)}, std::move(controller));
  }
  void AddController(const RegistryKey& key, std::shared_ptr<Controller> controller);

 private:
  absl::flat_hash_map<RegistryKey, std::shared_ptr<Controller>> controllers_;
};

}  // namespace rezaz
