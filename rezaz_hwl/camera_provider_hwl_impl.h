// The camera library as a whole, as the framework sees it. It prepares the process, answers what concerns all cameras,
// makes their devices, and keeps the state of the phone (folded or not) for them. One per process.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "platform/camera_framework/camera_provider_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/camera_provider_manager.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

class CameraProviderHwlImpl final : public zch::CameraProviderHwl, public DeviceStatusObserver {
 public:
  // Starts the cameras of the named hardware; null when that fails.
  using ManagerFactory = std::function<std::unique_ptr<CameraProviderManager>(const std::string& hardware_name)>;

  // Installs the logger and registers the vendor tags before it makes the manager. Null, with the reason logged, when
  // the camera cannot start.
  static std::unique_ptr<CameraProviderHwlImpl> Create(const ManagerFactory& make_manager);

  status_t SetCallback(const zch::CameraProviderCallbacks& callbacks) override;
  status_t TriggerDeferredCallbacks() override;
  status_t ChangeDeviceState(uint64_t device_state) override;

  // Appends.
  status_t GetVendorTags(std::vector<zch::VendorTagSection>* vendor_tag_sections) override;
  status_t GetVisibleCameraIds(std::vector<uint32_t>* camera_ids) override;
  bool IsSetTorchModeSupported() override;
  status_t GetConcurrentCameraIdSets(std::vector<std::set<uint32_t>>* camera_ids) override;
  // Looks at the cameras only; each device judges its own streams.
  status_t CheckConcurrentStreamCombination(const std::vector<zch::CameraIdAndStreamConfiguration>& configs,
                                            bool* is_supported) override;
  status_t CreateCameraDeviceHwl(uint32_t camera_id, std::unique_ptr<zch::CameraDeviceHwl>* camera_device_hwl) override;
  status_t CreateBufferAllocatorHwl(std::unique_ptr<zch::CameraBufferAllocatorHwl>* allocator_hwl) override;
  status_t DumpState(int fd) override;

  void OnDeviceStatusChanged(uint32_t camera_id, rezaz_api::CameraDeviceStatus status) override;
  void OnPhysicalDeviceStatusChanged(uint32_t logical_camera_id, uint32_t physical_camera_id,
                                     rezaz_api::CameraDeviceStatus status) override;

 private:
  CameraProviderHwlImpl(std::vector<zch::VendorTagSection> vendor_tag_sections,
                        std::unique_ptr<CameraProviderManager> provider_manager);

  static std::unique_ptr<CameraProviderHwlImpl> StartUp(const ManagerFactory& make_manager);
  uint64_t GetDeviceState() const;

  zch::CameraProviderCallbacks provider_callbacks_;  // set once, before anything is reported
  const std::vector<zch::VendorTagSection> vendor_tag_sections_;
  const std::vector<std::set<uint32_t>> concurrent_camera_id_sets_;
  const bool force_device_state_enabled_;

  mutable Mutex device_state_mutex_;  // held while the manager hears of a change
  uint64_t device_state_ ABSL_GUARDED_BY(device_state_mutex_) = 0;

  const std::unique_ptr<CameraProviderManager> provider_manager_;  // goes first: it may still report cameras
};

}  // namespace rezaz
