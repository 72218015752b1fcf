// Starts the cameras of the device and keeps what they share. Made by the library's entry point.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "rezaz/api/properties/system_properties.h"
#include "rezaz/controllers/display_state_transition/display_state_transition_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/controllers/spectral/ambient_light_controller.h"
#include "rezaz/core/camera_provider_manager.h"
#include "rezaz/core/provider_manager/camera_probe.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"
#include "rezaz/services/image_processing_hal/manager/image_processing_hal_manager.h"
#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal_manager.h"

namespace rezaz {

class CameraProviderManagerImpl : public CameraProviderManager {
 public:
  // Starts every camera once. The two service managers may be null; without a device context one is built for the
  // device name. Null, with the reason logged, when start-up fails. The process reads its properties through the proxy
  // as long as the manager lives.
  static std::unique_ptr<CameraProviderManager> Create(
      const std::string& device_name, std::unique_ptr<SystemPropertyProxy> property_proxy,
      std::unique_ptr<ImageProcessingHalManager> image_processing_hal_manager,
      std::unique_ptr<IntelligentCameraHalManager> intelligent_camera_hal_manager,
      std::shared_ptr<DeviceContext> device_context);

  std::vector<uint32_t> GetVisibleCameraIds() const override;
  std::vector<std::set<uint32_t>> GetConcurrentCameraIdSets() const override;
  bool IsSetTorchModeSupported() const override;
  std::unique_ptr<CameraDeviceManager> CreateCameraDeviceManager(uint32_t camera_id) override;
  Status SetObserver(DeviceStatusObserver* observer) override;
  void TriggerDeferredCallbacks() override;
  void NotifyDeviceStateChange(uint64_t device_state) override;
  void DumpState(int fd) const override;

 private:
  // Takes the proxy back from the process before it goes.
  struct UninstallProxy {
    void operator()(SystemPropertyProxy* proxy) const;
  };

  CameraProviderManagerImpl() = default;

  // Start-up, in its order.
  Status Initialize(const std::string& device_name);
  Status CreatePersistentThreadPools();
  Status SampleAmbientLightWhileDisplayIsOn();
  Status ProbeCameras();
  void ListenToProxyCameras();
  void StartServices();
  void AvoidRadioInterference();

  bool MayStreamTogether(const CameraId& front, const CameraId& rear) const;
  Span<const CameraId> GetPhysicalCameras(const CameraId& logical) const;
  bool IsAbsent(const CameraId& camera) const;

  // Nothing changes after start-up but the observer and the ambient-light context.
  std::unique_ptr<SystemPropertyProxy, UninstallProxy> property_proxy_;
  std::unique_ptr<ImageProcessingHalManager> image_processing_hal_manager_;
  std::unique_ptr<IntelligentCameraHalManager> intelligent_camera_hal_manager_;
  std::shared_ptr<DeviceContext> device_context_;
  std::shared_ptr<ModelSpecificDataController> model_data_;
  std::shared_ptr<ProxyCameraController> proxy_camera_controller_;  // may be null
  std::shared_ptr<PreferredFrequencyProvider> interference_avoidance_manager_;
  std::unique_ptr<AmbientLightContext> ambient_light_context_;  // used by the display's monitor thread alone
  std::unique_ptr<StateTransitionOperationHandle> start_sampling_registration_;
  std::unique_ptr<StateTransitionOperationHandle> stop_sampling_registration_;
  bool is_fatp_enable_ = false;
  CameraStatusMap camera_status_map_;
  DeviceStatusObserver* device_status_observer_ = nullptr;
};

}  // namespace rezaz
