// All cameras of the device, as the hardware layer asks for them. One per process, made while the library starts.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

class CameraDeviceManager;

class CameraProviderManager {
 public:
  virtual ~CameraProviderManager() = default;

  virtual std::vector<uint32_t> GetVisibleCameraIds() const = 0;
  // The sets of cameras that may stream at the same time.
  virtual std::vector<std::set<uint32_t>> GetConcurrentCameraIdSets() const = 0;
  virtual bool IsSetTorchModeSupported() const = 0;

  // Null, with the reason logged, on failure.
  virtual std::unique_ptr<CameraDeviceManager> CreateCameraDeviceManager(uint32_t camera_id) = 0;

  // The observer outlives the manager, and must be set before the next two calls.
  virtual Status SetObserver(DeviceStatusObserver* observer) = 0;
  // Reports the cameras that are absent, and adds remote ones.
  virtual void TriggerDeferredCallbacks() = 0;
  virtual void NotifyDeviceStateChange(uint64_t device_state) = 0;

  virtual void DumpState(int fd) const = 0;
};

}  // namespace rezaz
