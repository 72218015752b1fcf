// One camera that the framework sees: answers what it is, owns its torch and opens its sessions. Made by the provider
// manager.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

#include "rezaz/api/controllers/external_task_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/spectral/ambient_light_controller.h"
#include "rezaz/core/camera_device_manager.h"
#include "rezaz/core/device_manager/torch.h"
#include "rezaz/core/session_manager/camera_queries.h"
#include "rezaz/services/camera_interference_avoidance/preferred_frequency_provider.h"

namespace rezaz {

// Thread-safe. Its sessions do not depend on it.
class CameraDeviceManagerImpl : public CameraDeviceManager {
 public:
  // The frequency provider may be null.
  static StatusOr<std::unique_ptr<CameraDeviceManager>> Create(
      uint32_t camera_id, std::shared_ptr<DeviceContext> device_context,
      std::shared_ptr<PreferredFrequencyProvider> preferred_frequency_provider);

  // What Create gathers.
  struct Parts {
    CameraId camera_id;
    std::shared_ptr<DeviceContext> device_context;
    std::shared_ptr<ModelSpecificDataController> model_data;
    std::shared_ptr<ExternalTaskController> external_tasks;
    std::shared_ptr<AmbientLightController> ambient_light;                     // may be null
    std::shared_ptr<FlashController> flash;                                    // null: no torch
    std::shared_ptr<TofController> tof;                                        // may be null
    std::shared_ptr<PreferredFrequencyProvider> preferred_frequency_provider;  // may be null
    CharacteristicsMap static_metadata;
    CameraResourceCost resource_cost;
    uint32_t max_torch_strength_level = 0;
    uint32_t default_torch_strength_level = 0;
  };
  explicit CameraDeviceManagerImpl(Parts parts);
  // Switches the torch off if this camera has switched it on, and tells the observers, its own too.
  ~CameraDeviceManagerImpl() override;

  Status SetObserver(TorchStatusObserver* observer) override;

  const CameraMetadata* GetCameraCharacteristics() const override {
    return queries_.GetCharacteristics(parts_.camera_id);
  }
  std::vector<uint32_t> GetPhysicalCameraIds() const override { return queries_.GetPhysicalCameraIds(); }
  const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const override {
    return queries_.GetPhysicalCameraCharacteristics(physical_camera_id);
  }
  const CameraResourceCost* GetResourceCost() const override { return &parts_.resource_cost; }
  StatusOr<CameraPosition> GetModulePosition(uint32_t camera_id) const override;
  bool ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const override {
    return queries_.ArePhysicalCamerasCompatible(first, second);
  }
  std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate type) const override {
    return queries_.ConstructDefaultRequestSettings(type);
  }
  StatusOr<const std::vector<std::shared_ptr<const SessionSettingCombination>>*> FindFirstCameraRecord()
      const override {
    return parts_.model_data->FindUnsupportedSettings(parts_.camera_id);
  }
  StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord() const override {
    return parts_.model_data->FindZoomLimits(parts_.camera_id);
  }

  Status SetTorchMode(rezaz_api::TorchMode mode) override;
  Status TurnOnTorchWithStrengthLevel(uint32_t level) override;
  Status NotifyTorchStatus(RezazTorchModeStatus status) override;
  void NotifyTorchState(int32_t level) override;
  RezazTorchModeStatus GetTorchStatus() const override { return torch_->status(); }
  uint32_t GetTorchStrengthLevel() const override { return torch_->GetStrengthLevel(); }
  uint32_t GetMaxTorchStrengthLevel() const override { return parts_.max_torch_strength_level; }
  void DumpTorchHistory(int fd) const override;

  std::unique_ptr<CameraDeviceSessionManager> CreateSession(std::function<uint64_t()> device_state_getter,
                                                            bool is_sole_session) override;
  void SubmitExternalTask(ExternalTask&& task) override;

 private:
  Status SwitchTorchOn(std::optional<uint32_t> level);

  const Parts parts_;
  const CameraQueries queries_;
  const std::shared_ptr<Torch> torch_;  // shared with the other cameras of the flash; none: not available
  TorchStatusObserver* torch_status_observer_ = nullptr;
};

}  // namespace rezaz
