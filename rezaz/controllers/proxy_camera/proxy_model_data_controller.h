// The model data of a device that also has remote cameras, which come and go: answers for those, and leaves all else to
// the product's own.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/proxy_camera/proxy_camera_controller.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {

// The framework's number of a remote camera is the remote side's.
class ProxyModelDataController : public ModelSpecificDataController {
 public:
  ProxyModelDataController(std::shared_ptr<ModelSpecificDataController> model_data,
                           std::shared_ptr<ProxyCameraController> proxy_controller);

  std::string GetName() const override { return model_data_->GetName() + "+ProxyCameras"; }

  // Remote cameras.
  StatusOr<CameraId> AddProxyCamera(uint32_t proxy_camera_id,
                                    std::unique_ptr<CameraCharacteristics> characteristics) override;
  // Sessions may still use the camera, so its record stays; it also serves the camera when that comes back unchanged.
  Status RemoveProxyCamera(uint32_t proxy_camera_id) override;
  StatusOr<CameraId> GetCameraIdFromProxyCameraId(uint32_t proxy_camera_id) const override;

  // These answer for both kinds. The first and the last two ask the remote side whether the camera is still there.
  StatusOr<Span<const CameraId>> GetPhysicalCameraIds(const CameraId& camera) const override;
  bool IsLogicalCamera(const CameraId& camera) const override;
  bool IsPhysicalCameraOf(const CameraId& camera, const CameraId& other) const override;
  StatusOr<const CameraCharacteristics*> GetCameraCharacteristics(const CameraId& camera) const override;
  StatusOr<CameraId> GetCameraIdFromZchCameraId(uint32_t framework_id) const override;
  StatusOr<CameraId> GetCameraIdFromZchCameraId(int32_t framework_id) const override;
  std::optional<uint32_t> GetCameraNumber(const CameraId& camera) const override;
  void UpdateStreamColorSpace(const CameraId& camera, HwlStreamInfo* stream,
                              const CameraMetadata* session_params) const override;
  StatusOr<const DefaultRequestSettings*> GetDefaultRequest(const CameraId& camera,
                                                            RequestTemplate request_template) const override;
  StatusOr<const ResourceCost*> GetResourceCost(const CameraId& camera) const override;

  // The product's answers.
  std::vector<CameraId> GetCameraIds() const override { return model_data_->GetCameraIds(); }
  bool HasRearLogicalCamera() const override { return model_data_->HasRearLogicalCamera(); }
  StatusOr<Span<const CameraId>> GetPublicPhysicalCameraIds(const CameraId& camera) const override {
    return model_data_->GetPublicPhysicalCameraIds(camera);
  }
  StatusOr<absl::flat_hash_map<uint32_t, std::vector<CameraId>>> GetPhysicalCameraIdMap() const override {
    return model_data_->GetPhysicalCameraIdMap();
  }
  bool ArePhysicalCamerasCompatible(const CameraId& logical, const CameraId& first,
                                    const CameraId& second) const override {
    return model_data_->ArePhysicalCamerasCompatible(logical, first, second);
  }
  StatusOr<CameraId> GetCameraIdFromInternalId(uint32_t internal_id) const override {
    return model_data_->GetCameraIdFromInternalId(internal_id);
  }
  StatusOr<CameraId> GetCameraIdFromModuleSpec(const ModuleSpec& module) const override {
    return model_data_->GetCameraIdFromModuleSpec(module);
  }
  StatusOr<const SessionSettingCombinations*> FindFirstCameraRecord(const CameraId& camera) const override {
    return model_data_->FindFirstCameraRecord(camera);
  }
  StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord(const CameraId& camera) const override {
    return model_data_->FindSecondCameraRecord(camera);
  }
  absl::flat_hash_set<uint32_t> GetCameraIdsForGraphRecycling() const override {
    return model_data_->GetCameraIdsForGraphRecycling();
  }
  const IdPairs& GetCameraIdPairs() const override { return model_data_->GetCameraIdPairs(); }
  const IdPairs& GetCameraIdSet() const override { return model_data_->GetCameraIdSet(); }
  bool HasSensorModeEntry(const SensorModeEntry& entry) const override {
    return model_data_->HasSensorModeEntry(entry);
  }
  Span<const uint32_t> GetSupportedMipiFrequencies(const CameraId& camera) const override {
    return model_data_->GetSupportedMipiFrequencies(camera);
  }
  std::vector<ReadAheadFile> GetReadAheadFiles() const override { return model_data_->GetReadAheadFiles(); }
  int32_t GetPaKillDuringLaunchLevel() const override { return model_data_->GetPaKillDuringLaunchLevel(); }
  bool UsesVideoFormatVariants() const override { return model_data_->UsesVideoFormatVariants(); }
  bool ClosePhysicalCamerasInParallel() const override { return model_data_->ClosePhysicalCamerasInParallel(); }
  bool IsRadioExtDisabled() const override { return model_data_->IsRadioExtDisabled(); }
  bool GetFirstModelFlag() const override { return model_data_->GetFirstModelFlag(); }
  bool GetSecondModelFlag() const override { return model_data_->GetSecondModelFlag(); }
  bool GetThirdModelFlag() const override { return model_data_->GetThirdModelFlag(); }
  bool GetFourthModelFlag() const override { return model_data_->GetFourthModelFlag(); }

 private:
  struct ProxyCamera {
    CameraId id;
    std::string static_metadata;  // as text
    std::unique_ptr<const CameraCharacteristics> characteristics;
    DefaultRequestMap default_requests;
    bool present = true;
  };

  Status CheckExists(ProxyCameraId camera) const;
  const ProxyCamera* FindPresent(ProxyCameraId camera) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<const ProxyCamera*> FindRecord(const CameraId& camera) const;

  const std::shared_ptr<ModelSpecificDataController> model_data_;
  const std::shared_ptr<ProxyCameraController> proxy_controller_;

  mutable Mutex mutex_;
  std::vector<std::unique_ptr<ProxyCamera>> proxy_cameras_ ABSL_GUARDED_BY(mutex_);  // only `present` ever changes
};

}  // namespace rezaz
