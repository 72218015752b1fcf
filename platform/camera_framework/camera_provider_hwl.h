// The camera library as a whole, as the framework sees it: which cameras there are, and their state.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "platform/camera_framework/camera_device_hwl.h"
#include "platform/camera_framework/vendor_tag_manager.h"

namespace android::vorivu_camera_hal {

// Called from any thread, also during `ChangeDeviceState`. They must not call the provider.
struct CameraProviderCallbacks {
  std::function<void(uint32_t camera_id, CameraDeviceStatus)> camera_status;
  std::function<void(uint32_t camera_id, uint32_t physical_camera_id, CameraDeviceStatus)> physical_camera_status;
  std::function<void(uint32_t camera_id, TorchModeStatus)> torch_status;
};

struct CameraIdAndStreamConfiguration {
  uint32_t camera_id = 0;
  StreamConfiguration stream_configuration;
};

// The framework calls `SetCallback`, `TriggerDeferredCallbacks` and `ChangeDeviceState(0)`, in this
// order, before anything else.
class CameraProviderHwl {
 public:
  virtual ~CameraProviderHwl() = default;

  virtual status_t SetCallback(const CameraProviderCallbacks& callbacks) = 0;
  // Reports what happened before there were callbacks.
  virtual status_t TriggerDeferredCallbacks() = 0;
  // How the phone is folded or covered, as bits; 0 is normal.
  virtual status_t ChangeDeviceState(uint64_t device_state) = 0;

  virtual status_t GetVendorTags(std::vector<VendorTagSection>* vendor_tag_sections) = 0;
  virtual status_t GetVisibleCameraIds(std::vector<uint32_t>* camera_ids) = 0;
  virtual bool IsSetTorchModeSupported() = 0;

  // The sets of cameras that may stream at the same time.
  virtual status_t GetConcurrentCameraIdSets(std::vector<std::set<uint32_t>>* camera_ids) = 0;
  virtual status_t CheckConcurrentStreamCombination(const std::vector<CameraIdAndStreamConfiguration>& configs,
                                                    bool* is_supported) = 0;

  // A device must be destroyed before its provider.
  virtual status_t CreateCameraDeviceHwl(uint32_t camera_id, std::unique_ptr<CameraDeviceHwl>* camera_device_hwl) = 0;
  // -ENOSYS from a library without an allocator of its own.
  virtual status_t CreateBufferAllocatorHwl(std::unique_ptr<CameraBufferAllocatorHwl>* allocator_hwl) = 0;

  virtual status_t DumpState(int fd) = 0;
};

}  // namespace android::vorivu_camera_hal
