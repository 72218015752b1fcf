// One public camera, open or not: its description, its torch, and its sessions. The hardware layer's device owns it.
// Cameras are named by their framework id.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "platform/camera_framework/hal_types.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/camera/module_spec.h"
#include "rezaz/api/camera/session_setting_combination.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/sensor/flash_device_spec.h"
#include "rezaz/api/status/status.h"
#include "rezaz/core/data_types/hwl_types.h"

namespace rezaz {

class CameraDeviceSessionManager;
struct ExternalTask;

using android::vorivu_camera_hal::CameraResourceCost;

class CameraDeviceManager {
 public:
  virtual ~CameraDeviceManager() = default;

  // The observer outlives the manager.
  virtual Status SetObserver(TorchStatusObserver* observer) = 0;

  // What the camera is. The pointers live as long as the manager.
  virtual const CameraMetadata* GetCameraCharacteristics() const = 0;
  // Empty for a single camera.
  virtual std::vector<uint32_t> GetPhysicalCameraIds() const = 0;
  // Null for an unknown camera.
  virtual const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const = 0;
  virtual const CameraResourceCost* GetResourceCost() const = 0;
  virtual StatusOr<CameraPosition> GetModulePosition(uint32_t camera_id) const = 0;
  // Whether the two can stream at the same time.
  virtual bool ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const = 0;
  // Null for a template that the camera does not offer.
  virtual std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate type) const = 0;
  // See FindUnsupportedSettings() and FindZoomLimits(), which callers use.
  virtual StatusOr<const std::vector<std::shared_ptr<const SessionSettingCombination>>*> FindFirstCameraRecord()
      const = 0;
  virtual StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord() const = 0;
  // The combinations of session settings that the camera refuses; null: none.
  auto FindUnsupportedSettings() const { return FindFirstCameraRecord(); }
  // Those that limit its zoom; null: none.
  auto FindZoomLimits() const { return FindSecondCameraRecord(); }

  // The torch. The caller reports each successful switch with the two Notify calls.
  virtual Status SetTorchMode(rezaz_api::TorchMode mode) = 0;
  // From 1 to GetMaxTorchStrengthLevel().
  virtual Status TurnOnTorchWithStrengthLevel(uint32_t level) = 0;
  virtual Status NotifyTorchStatus(RezazTorchModeStatus status) = 0;
  // Level 0 is off.
  virtual void NotifyTorchState(int32_t level) = 0;
  virtual RezazTorchModeStatus GetTorchStatus() const = 0;
  virtual uint32_t GetTorchStrengthLevel() const = 0;
  virtual uint32_t GetMaxTorchStrengthLevel() const = 0;
  virtual void DumpTorchHistory(int fd) const = 0;

  // Null, with the reason logged, on failure. `is_sole_session`: no camera is open in the process.
  virtual std::unique_ptr<CameraDeviceSessionManager> CreateSession(std::function<uint64_t()> device_state_getter,
                                                                    bool is_sole_session) = 0;

  virtual void SubmitExternalTask(ExternalTask&& task) = 0;
  virtual bool ReservedQuery() const { return false; }  // for the framework, which does not ask yet
};

}  // namespace rezaz
