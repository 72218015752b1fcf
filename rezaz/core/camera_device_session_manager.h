// One open camera, as the hardware layer drives it: SetObserver; then, per configuration, ConfigureStreamsByCamera for
// each pipeline, BuildGraph, StartProcessingGraph, requests and buffers, StopProcessingGraph, DestroyGraph.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "rezaz/api/algo/data_types/stream_types.h"
#include "rezaz/api/camera/camera_id.h"
#include "rezaz/api/camera/default_request_settings.h"
#include "rezaz/api/camera/session_setting_combination.h"
#include "rezaz/api/metadata/camera_metadata.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/thread_pool.h"
#include "rezaz/controllers/powerhal/power_hal_session_config.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/memory/free_image_buffer.h"

namespace rezaz {

class CameraPowerHal;
class GrallocProxy;

// Const members may be called from any thread. Cameras are named by their framework id.
class CameraDeviceSessionManager {
 public:
  virtual ~CameraDeviceSessionManager() = default;

  // All three outlive the session manager. A null provider: the framework's buffers come with the requests.
  virtual Status SetObserver(FrameDoneObserver* observer, GrallocProxy* gralloc_proxy,
                             StreamBufferProvider* buffer_provider) = 0;

  // What the camera is. The pointers live as long as the manager.
  virtual const CameraMetadata* GetSessionCameraCharacteristics() const = 0;
  virtual std::vector<uint32_t> GetPhysicalCameraIds() const = 0;
  // Null for an unknown camera.
  virtual const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const = 0;
  virtual bool ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const = 0;
  virtual StatusOr<CameraPosition> GetCameraPosition(uint32_t camera_id) const = 0;
  virtual StatusOr<LensType> GetCameraLensType(uint32_t camera_id) const = 0;
  // Null for a template that the camera does not offer.
  virtual std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate type) const = 0;
  // The combinations of session settings that the camera refuses; null: none.
  virtual const std::vector<std::shared_ptr<const SessionSettingCombination>>* FindModelCameraRecord() const = 0;
  virtual uint32_t GetMaxConcurrentCameraDevices() const = 0;
  virtual int32_t GetStreamBufferPrefetchSize() const = 0;

  // Gives implementation-defined streams their real format, in `streams` too. The parameters may be null.
  virtual Status ConfigureStreamsByCamera(uint32_t camera_id, std::shared_ptr<const CameraMetadata> session_params,
                                          rezaz_api::StreamConfigurationMode operation_mode, uint64_t log_id,
                                          bool physical_streams_grouped, std::vector<HwlStreamInfo>& streams,
                                          const PowerHalSessionConfig& power_hints) = 0;
  // The cameras that these streams need.
  virtual absl::flat_hash_set<CameraId> ConfigureMulticamController(const CameraMetadata* session_params,
                                                                    const std::vector<HwlStreamInfo>& streams) = 0;
  // Null for a camera that is not configured.
  virtual const std::vector<HalStreamInfo>* GetHalStreamInfoMap(uint32_t camera_id) const = 0;

  // An empty name asks for the graph that suits the streams.
  virtual Status BuildGraph(const std::string& requested_graph) = 0;
  virtual Status StartProcessingGraph() = 0;
  // Some nodes still start, and take their share of the hardware, when that has returned.
  virtual void AwaitNodeStarts() = 0;
  // An error when a remote camera, which opens in the background, has refused. Not while other cameras wait.
  virtual Status AwaitRemoteCamera() = 0;
  virtual Status StopProcessingGraph(bool flush) = 0;
  virtual Status DestroyGraph() = 0;
  // Drops what a build or start that failed has left.
  virtual void ReleaseGraphResources() = 0;

  // Waits until the requests have entered the graph.
  virtual Status InjectRequest(const std::vector<CaptureRequestRecord>& requests) = 0;
  virtual Status InjectFreeImageBuffer(std::vector<FreeImageBuffer> buffers) = 0;
  // Forgets a buffer that the framework is about to free. Also called when there is no graph.
  virtual void RemoveFrameworkBuffer(int32_t fd) = 0;
  // Names the last frame of a repeating request.
  virtual void NotifyPerformanceAnalyzer(uint32_t frame_number) = 0;
  // A flush or stop follows, and what is lost from now on is no fault to report. For whoever refuses buffers before.
  virtual void AnnounceFlush() = 0;
  // Returns when every open request has been answered.
  virtual void Flush() = 0;

  virtual StatusOr<ThreadPool*> GetThreadPool() const = 0;
  // Null on a device without a power service.
  virtual std::shared_ptr<CameraPowerHal> GetPowerHintProvider() const = 0;
  virtual void SetPowerHintFlag(bool fixed_frame_rate) = 0;
  virtual void DumpGraphState(int fd) const = 0;
};

}  // namespace rezaz
