// Answers every question of the model data from tables. A product derives from it and fills the tables in its
// constructor; they never change afterwards, so there is no lock.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "absl/functional/function_ref.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {

// Keeps what a product knows about its cameras in protected fields and serves the interface's
// lookups from them. Callers that hold a framework, internal or proxy number, or a module spec,
// turn it into a CameraId first, and that id is the key of the per-camera maps. A derived
// constructor has to fill characteristics_ before it calls ValidateLogicalCameraMap, since that
// call compares the camera lists with the characteristics. Getters that return a reference give
// access to the field itself, so the result lives no longer than the controller.
class ModelSpecificDataControllerBase : public ModelSpecificDataController {
 public:
  std::string GetName() const override { return name_; }

  std::vector<CameraId> GetCameraIds() const override { return camera_ids_; }
  bool HasRearLogicalCamera() const override;
  bool IsLogicalCamera(const CameraId& camera) const override;
  StatusOr<Span<const CameraId>> GetPhysicalCameraIds(const CameraId& camera) const override;
  StatusOr<Span<const CameraId>> GetPublicPhysicalCameraIds(const CameraId& camera) const override;
  bool IsPhysicalCameraOf(const CameraId& camera, const CameraId& other) const override;
  // Keyed by framework id. The list joins the physical cameras with the public ones, and a camera
  // with neither keeps an empty list: normal and wide plus a public tele behind camera 0 give {0:
  // normal, wide, tele}.
  StatusOr<absl::flat_hash_map<uint32_t, std::vector<CameraId>>> GetPhysicalCameraIdMap() const override;
  bool ArePhysicalCamerasCompatible(const CameraId& logical, const CameraId& first,
                                    const CameraId& second) const override;

  StatusOr<CameraId> AddProxyCamera(uint32_t proxy_camera_id,
                                    std::unique_ptr<CameraCharacteristics> characteristics) override;
  Status RemoveProxyCamera(uint32_t proxy_camera_id) override;
  StatusOr<CameraId> GetCameraIdFromProxyCameraId(uint32_t proxy_camera_id) const override;

  StatusOr<const CameraCharacteristics*> GetCameraCharacteristics(const CameraId& camera) const override;
  StatusOr<const DefaultRequestSettings*> GetDefaultRequest(const CameraId& camera,
                                                            RequestTemplate request_template) const override;
  StatusOr<const ResourceCost*> GetResourceCost(const CameraId& camera) const override;

  StatusOr<CameraId> GetCameraIdFromZchCameraId(uint32_t framework_id) const override;
  // A negative number matches no camera; -1 is reported as 4294967295, its unsigned form.
  StatusOr<CameraId> GetCameraIdFromZchCameraId(int32_t framework_id) const override;
  StatusOr<CameraId> GetCameraIdFromInternalId(uint32_t internal_id) const override;
  StatusOr<CameraId> GetCameraIdFromModuleSpec(const ModuleSpec& module) const override;

  // A known camera without a record yields OK with a null pointer, so callers must test the
  // pointer as well as the status.
  StatusOr<const SessionSettingCombinations*> FindFirstCameraRecord(const CameraId& camera) const override;
  StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord(const CameraId& camera) const override;
  void UpdateStreamColorSpace(const CameraId& camera, HwlStreamInfo* stream,
                              const CameraMetadata* session_params) const override;
  absl::flat_hash_set<uint32_t> GetCameraIdsForGraphRecycling() const override;

  const IdPairs& GetCameraIdPairs() const override { return preallocation_counts_; }
  const IdPairs& GetCameraIdSet() const override { return camera_id_set_; }
  std::optional<uint32_t> GetCameraNumber(const CameraId& camera) const override;
  bool HasSensorModeEntry(const SensorModeEntry& entry) const override;
  // Empty unless a product overrides it; there is no table behind it.
  Span<const uint32_t> GetSupportedMipiFrequencies(const CameraId& camera) const override { return {}; }
  std::vector<ReadAheadFile> GetReadAheadFiles() const override { return {}; }
  int32_t GetPaKillDuringLaunchLevel() const override;

  // The answers fixed to false here have no field, so a product that differs must override the
  // function. The four model flags after them are switched by setting a protected field instead.
  bool UsesVideoFormatVariants() const override { return false; }
  bool ClosePhysicalCamerasInParallel() const override { return false; }
  bool IsRadioExtDisabled() const override { return false; }
  bool GetFirstModelFlag() const override { return starts_nodes_asynchronously_; }
  bool GetSecondModelFlag() const override { return front_runs_several_cameras_; }
  bool GetThirdModelFlag() const override { return has_extra_participants_; }
  bool GetFourthModelFlag() const override { return checks_graphics_buffer_flags_; }

 protected:
  template <typename Value>
  using PerCamera = absl::flat_hash_map<CameraId, Value>;
  using LogicalCameraMap = PerCamera<std::vector<CameraId>>;

  // Installs the physical cameras of every camera that the framework sees. Fatal when the first of a list is not the
  // default sensor in the characteristics of its logical camera.
  void ValidateLogicalCameraMap(LogicalCameraMap map);

  std::string name_;
  std::vector<CameraId> camera_ids_;
  // A single camera that the framework sees needs a key with an empty list: a camera without a key
  // is refused as an invalid logical id, while an empty list means that nothing is behind it.
  LogicalCameraMap physical_cameras_;
  LogicalCameraMap public_physical_cameras_;
  PerCamera<absl::flat_hash_set<CameraId>> exclusions_;  // the cameras that must not stream beside the key
  // The pointer keeps each record at one address while the hash map grows and moves its slots.
  // That matters because a CameraId can be built around the address of its record.
  PerCamera<std::unique_ptr<CameraCharacteristics>> characteristics_;
  PerCamera<DefaultRequestMap> default_requests_;
  PerCamera<ResourceCost> resource_costs_;
  PerCamera<SessionSettingCombinations> unsupported_settings_;
  PerCamera<std::vector<ZoomLimitedCombination>> zoom_limits_;
  // Framework ids, not internal ones.
  absl::flat_hash_set<uint32_t> graph_recycling_ids_;
  IdPairs preallocation_counts_;
  IdPairs camera_id_set_;
  PerCamera<uint32_t> warp_mesh_margins_;
  std::vector<SensorModeEntry> binned_videos_;
  bool starts_nodes_asynchronously_ = false;
  bool front_runs_several_cameras_ = false;
  bool has_extra_participants_ = false;
  bool checks_graphics_buffer_flags_ = false;

 private:
  // Among all cameras, logical and physical.
  std::optional<CameraId> FindCamera(absl::FunctionRef<bool(const CameraId&)> matches) const;
};

}  // namespace rezaz
