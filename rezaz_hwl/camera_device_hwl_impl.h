// One camera as the framework sees it, open or not. It answers queries from the camera's device manager, drives the
// torch, and opens sessions within a budget that all cameras of the process share. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/camera_framework/camera_provider_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/camera_device_manager.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

class CameraDeviceSessionHwlImpl;

class CameraDeviceHwlImpl final : public zch::CameraDeviceHwl, public TorchStatusObserver {
 public:
  using MetadataHolder = std::unique_ptr<zch::HalCameraMetadata>;

  // Null, with the reason logged, on failure.
  static std::unique_ptr<CameraDeviceHwlImpl> Create(uint32_t camera_id,
                                                     std::unique_ptr<CameraDeviceManager> device_manager,
                                                     zch::CameraProviderCallbacks provider_callbacks,
                                                     std::function<uint64_t()> device_state_getter);
  // Sessions that are still open stop counting against the budget.
  ~CameraDeviceHwlImpl() override;

  uint32_t GetCameraId() const override;
  status_t GetResourceCost(zch::CameraResourceCost* cost) const override;
  status_t GetCameraCharacteristics(MetadataHolder* characteristics) const override;
  // The zoom that is left under this configuration; -ENOSYS for one that is not supported.
  status_t GetSessionCharacteristics(const zch::StreamConfiguration& session_config,
                                     MetadataHolder* characteristics) const override;
  std::vector<uint32_t> GetPhysicalCameraIds() const override { return device_manager_->GetPhysicalCameraIds(); }
  status_t GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                            MetadataHolder* characteristics) const override;
  status_t ConstructDefaultRequestSettings(zch::RequestTemplate type, MetadataHolder* default_settings) override;
  bool IsStreamCombinationSupported(const zch::StreamConfiguration& stream_config,
                                    bool check_session_settings) const override;

  // The strength operations answer -EBADMSG while the torch is not available.
  status_t SetTorchMode(zch::TorchMode mode) override;
  status_t TurnOnTorchWithStrengthLevel(int32_t strength_level) override;
  status_t GetTorchStrengthLevel(int32_t* strength_level) const override;
  int32_t OnTorchStatusChanged(RezazTorchModeStatus status) override;

  // Switches the torch off. -EBUSY when this camera is open, -EUSERS when the open cameras leave no room for it.
  status_t CreateCameraDeviceSessionHwlImpl(zch::CameraBufferAllocatorHwl* buffer_allocator,
                                            std::unique_ptr<zch::CameraDeviceSessionHwl>* session) override;

  status_t DumpState(int fd) override;
  std::unique_ptr<vorivu::camera_common::Profiler> GetProfiler(uint32_t camera_id, int32_t option) override;
  bool ReservedQuery() const override { return device_manager_->ReservedQuery(); }

 private:
  CameraDeviceHwlImpl(uint32_t camera_id, std::unique_ptr<CameraDeviceManager> device_manager,
                      zch::CameraProviderCallbacks provider_callbacks, std::function<uint64_t()> device_state_getter);

  bool CanPhysicalStreamsRunTogether(const zch::StreamConfiguration& config) const;
  status_t OpenSession(std::unique_ptr<zch::CameraDeviceSessionHwl>* session);
  void OnSessionClosed(CameraDeviceSessionHwlImpl* session);
  void ReleaseCostOf(const CameraDeviceSessionHwlImpl* session) const;
  // Switches the torch and reports `status` as its new state.
  status_t SwitchTorch(rezaz_api::TorchMode mode, RezazTorchModeStatus status, std::string_view operation);

  const uint32_t camera_id_;
  const zch::CameraProviderCallbacks provider_callbacks_;
  const std::function<uint64_t()> device_state_getter_;
  bool is_front_camera_ = false;
  bool is_logical_camera_ = false;

  Mutex sessions_mutex_;  // taken before a session's own mutex
  std::vector<CameraDeviceSessionHwlImpl*> sessions_ ABSL_GUARDED_BY(sessions_mutex_);

  const std::unique_ptr<CameraDeviceManager> device_manager_;  // goes first: it may still report the torch
};

}  // namespace rezaz
