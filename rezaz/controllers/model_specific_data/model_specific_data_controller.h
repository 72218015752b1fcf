// Tells which cameras the device has and all that is fixed about them. The managers, the graph builders and many nodes
// ask it.
//
// What it hands out by pointer, span or reference stays valid and unchanged as long as the controller lives, also for
// a remote camera that has gone. Thread-safe.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "platform/camera_framework/hal_types.h"
#include "rezaz/api/camera/camera_characteristics.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/camera/session_setting_combination.h"
#include "rezaz/api/controllers/controller.h"
#include "rezaz/api/controllers/controller_id.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

struct HwlStreamInfo;
using ResourceCost = android::vorivu_camera_hal::CameraResourceCost;

// A video for which the sensor bins.
struct SensorModeEntry {
  Size largest_output_size;
  Range<float> target_fps;
  LensType lens_type = LensType::kNormal;
  CameraPosition position = CameraPosition::kRear;

  friend bool operator==(const SensorModeEntry&, const SensorModeEntry&) = default;
};

struct ReadAheadFile {
  bool default_pin = false;
  std::string path;
};

class ModelSpecificDataController : public Controller {
 public:
  static constexpr ControllerId kControllerId = ControllerId::kModelSpecificData;
  using IdPairs = absl::flat_hash_map<uint32_t, uint32_t>;
  using SessionSettingCombinations = std::vector<std::shared_ptr<const SessionSettingCombination>>;

  // The cameras that the framework sees, in its order.
  virtual std::vector<CameraId> GetCameraIds() const = 0;
  virtual bool HasRearLogicalCamera() const = 0;
  virtual bool IsLogicalCamera(const CameraId& camera) const = 0;

  // The cameras behind one that the framework sees, the default one first; empty for a single camera. InvalidArgument
  // for any other camera.
  virtual StatusOr<Span<const CameraId>> GetPhysicalCameraIds(const CameraId& camera) const = 0;

  // The first of them; fails for a single camera too.
  StatusOr<CameraId> GetDefaultPhysicalCameraId(const CameraId& logical) const;

  // Further cameras behind it, which applications do not see, whatever the name says; InvalidArgument when the model
  // lists none.
  virtual StatusOr<Span<const CameraId>> GetPublicPhysicalCameraIds(const CameraId& camera) const = 0;

  // Whether `other` is in one of the two lists of `camera`.
  virtual bool IsPhysicalCameraOf(const CameraId& camera, const CameraId& other) const = 0;

  // Both lists of every camera, by its framework number.
  virtual StatusOr<absl::flat_hash_map<uint32_t, std::vector<CameraId>>> GetPhysicalCameraIdMap() const = 0;

  // Whether two cameras behind `logical` may stream at the same time.
  virtual bool ArePhysicalCamerasCompatible(const CameraId& logical, const CameraId& first,
                                            const CameraId& second) const = 0;

  // Remote cameras; FailedPrecondition on a device without them.
  virtual StatusOr<CameraId> AddProxyCamera(uint32_t proxy_camera_id,
                                            std::unique_ptr<CameraCharacteristics> characteristics) = 0;
  virtual Status RemoveProxyCamera(uint32_t proxy_camera_id) = 0;
  virtual StatusOr<CameraId> GetCameraIdFromProxyCameraId(uint32_t proxy_camera_id) const = 0;

  // InvalidArgument for an unknown camera or template; never null.
  virtual StatusOr<const CameraCharacteristics*> GetCameraCharacteristics(const CameraId& camera) const = 0;
  virtual StatusOr<const DefaultRequestSettings*> GetDefaultRequest(const CameraId& camera,
                                                                    RequestTemplate request_template) const = 0;
  virtual StatusOr<const ResourceCost*> GetResourceCost(const CameraId& camera) const = 0;

  // These find physical cameras too; NotFound when there is none.
  virtual StatusOr<CameraId> GetCameraIdFromZchCameraId(uint32_t framework_id) const = 0;
  virtual StatusOr<CameraId> GetCameraIdFromZchCameraId(int32_t framework_id) const = 0;
  virtual StatusOr<CameraId> GetCameraIdFromInternalId(uint32_t internal_id) const = 0;
  virtual StatusOr<CameraId> GetCameraIdFromModuleSpec(const ModuleSpec& module) const = 0;

  // See FindUnsupportedSettings() and FindZoomLimits().
  virtual StatusOr<const SessionSettingCombinations*> FindFirstCameraRecord(const CameraId& camera) const = 0;
  virtual StatusOr<const std::vector<ZoomLimitedCombination>*> FindSecondCameraRecord(const CameraId& camera) const = 0;

  // Chooses the colour space of an implementation-defined stream. `session_params` may be null.
  virtual void UpdateStreamColorSpace(const CameraId& camera, HwlStreamInfo* stream,
                                      const CameraMetadata* session_params) const = 0;

  // The framework numbers of the cameras whose graphs are kept between sessions.
  virtual absl::flat_hash_set<uint32_t> GetCameraIdsForGraphRecycling() const = 0;

  virtual const IdPairs& GetCameraIdPairs() const = 0;                                // see GetPreallocationCounts()
  virtual const IdPairs& GetCameraIdSet() const = 0;                                  // nobody reads it
  virtual std::optional<uint32_t> GetCameraNumber(const CameraId& camera) const = 0;  // see GetWarpMeshMargin()
  virtual bool HasSensorModeEntry(const SensorModeEntry& entry) const = 0;            // see BinsForVideo()
  virtual Span<const uint32_t> GetSupportedMipiFrequencies(const CameraId& camera) const = 0;
  virtual std::vector<ReadAheadFile> GetReadAheadFiles() const = 0;
  virtual int32_t GetPaKillDuringLaunchLevel() const = 0;

  virtual bool UsesVideoFormatVariants() const = 0;
  virtual bool ClosePhysicalCamerasInParallel() const = 0;
  virtual bool IsRadioExtDisabled() const = 0;
  virtual bool GetFirstModelFlag() const = 0;   // see StartsNodesAsynchronously()
  virtual bool GetSecondModelFlag() const = 0;  // see FrontRunsSeveralCameras()
  virtual bool GetThirdModelFlag() const = 0;   // see HasExtraParticipants()
  virtual bool GetFourthModelFlag() const = 0;  // see ChecksGraphicsBufferFlags()

  // What callers use in place of the operations above whose names do not say what they answer.

  // The combinations of session settings that the camera does not support; null when it supports all.
  auto FindUnsupportedSettings(const CameraId& camera) const { return FindFirstCameraRecord(camera); }
  // The combinations of session settings that limit the camera's zoom; null when none does.
  auto FindZoomLimits(const CameraId& camera) const { return FindSecondCameraRecord(camera); }
  // How many buffers are allocated before the first frame, by the ControllerId of the block that fills them.
  const IdPairs& GetPreallocationCounts() const { return GetCameraIdPairs(); }
  // In pixels.
  uint32_t GetWarpMeshMargin(const CameraId& camera) const { return GetCameraNumber(camera).value_or(0); }
  bool BinsForVideo(const SensorModeEntry& video) const { return HasSensorModeEntry(video); }
  // In every processing graph.
  bool StartsNodesAsynchronously() const { return GetFirstModelFlag(); }
  // A logical camera on the front may run several cameras at once.
  bool FrontRunsSeveralCameras() const { return GetSecondModelFlag(); }
  // More cameras take part in a session of a logical camera than its zoom needs.
  bool HasExtraParticipants() const { return GetThirdModelFlag(); }
  // Sessions refuse graphics buffers that neither another process nor the GPU may use.
  bool ChecksGraphicsBufferFlags() const { return GetFourthModelFlag(); }
};

}  // namespace rezaz
