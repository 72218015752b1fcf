// An open camera as the framework drives it: pipelines are configured, take requests and answer.
//
// The order of calls: `SetSessionCallbacks`; then, for each configuration,
// `PrepareConfigureStreams`, `ConfigurePipeline` per pipeline, `BuildPipelines`,
// `GetConfiguredHalStream` and `PreparePipeline` per pipeline, requests, `DestroyPipelines`.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "platform/android/profiler.h"
#include "platform/camera_framework/hal_types.h"
#include "platform/camera_framework/zoom_ratio_mapper.h"

namespace android::vorivu_camera_hal {

struct HwlPipelineRequest {
  uint32_t pipeline_id = 0;
  uint32_t frame_number = 0;
  std::unique_ptr<HalCameraMetadata> settings;  // taken over by the session; null: the latest ones
  std::vector<StreamBuffer> input_buffers;
  std::vector<StreamBuffer> output_buffers;
  PhysicalMetadata physical_camera_settings;  // taken over by the session
};

struct HwlPipelineResult {
  uint32_t camera_id = 0;
  uint32_t pipeline_id = 0;
  uint32_t frame_number = 0;
  std::unique_ptr<HalCameraMetadata> result_metadata;
  std::vector<StreamBuffer> input_buffers;
  std::vector<StreamBuffer> output_buffers;
  PhysicalMetadata physical_camera_results;
  uint32_t partial_result = 0;
};

// All five are set. They are called from graph threads, concurrently and without locks, and must
// not submit requests.
struct HwlPipelineCallback {
  std::function<void(std::unique_ptr<HwlPipelineResult>)> process_pipeline_result;
  std::function<void(std::vector<std::unique_ptr<HwlPipelineResult>>)> process_pipeline_batch_result;
  std::function<void(uint32_t pipeline_id, const NotifyMessage&)> notify;
  NotifyBatchFunc notify_batch;
  NotifyOverridePendingBufferFunc notify_override_pending_buffer;
};

class CameraDeviceSessionHwl {
 public:
  virtual ~CameraDeviceSessionHwl() = default;

  virtual void SetSessionCallbacks(const SessionCallbacks& callbacks) = 0;

  // What the camera is.
  virtual uint32_t GetCameraId() const = 0;
  virtual status_t GetCameraCharacteristics(std::unique_ptr<HalCameraMetadata>* characteristics) const = 0;
  virtual std::vector<uint32_t> GetPhysicalCameraIds() const = 0;
  virtual status_t GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                                    std::unique_ptr<HalCameraMetadata>* characteristics) const = 0;
  virtual bool CanStreamSimultaneously(uint32_t first_camera_id, uint32_t second_camera_id) const = 0;
  virtual uint32_t GetMaxActiveCameraDevices() const = 0;
  virtual status_t ConstructDefaultRequestSettings(RequestTemplate type,
                                                   std::unique_ptr<HalCameraMetadata>* default_settings) = 0;

  // Configuration.
  virtual bool IsStreamConfigurationSupported(const StreamConfiguration& config) const = 0;
  virtual status_t IsReconfigurationRequired(const HalCameraMetadata* old_session, const HalCameraMetadata* new_session,
                                             bool* reconfiguration_required) const = 0;
  virtual status_t PrepareConfigureStreams(const StreamConfiguration& config) = 0;
  virtual status_t ConfigurePipeline(uint32_t physical_camera_id, const HwlPipelineCallback& pipeline_callback,
                                     const StreamConfiguration& request_config,
                                     const StreamConfiguration& overall_config, uint32_t* pipeline_id) = 0;
  virtual status_t BuildPipelines() = 0;
  // Waits for the build and appends to `*hal_streams`.
  virtual status_t GetConfiguredHalStream(uint32_t pipeline_id, std::vector<HalStream>* hal_streams) = 0;
  virtual status_t PreparePipeline(uint32_t pipeline_id) = 0;
  virtual void DestroyPipelines() = 0;

  // When the characteristics hold android.info.supportedBufferManagementVersion, a request names
  // these streams with an empty `StreamBuffer`, and the library fetches the buffer through
  // `SessionCallbacks` when it needs it. All other buffers come with the request.
  virtual std::set<int32_t> GetHalManagedStreamIds(const StreamConfiguration& config) const = 0;
  virtual int32_t GetStreamBufferPrefetchSize() const = 0;
  // For every buffer that the framework is about to free.
  virtual void RemoveBuffer(buffer_handle_t buffer) = 0;

  // Block until the request, or the one batch, has entered the graph.
  virtual status_t SubmitRequest(HwlPipelineRequest& request) = 0;
  virtual status_t SubmitRequests(std::vector<HwlPipelineRequest>& requests) = 0;
  // Blocks until every open request is answered. Never from a callback, which it would wait for.
  virtual status_t Flush() = 0;
  // Names the last frame of a repeating request, so that the gap after it is not taken for a drop.
  virtual void NotifyRepeatingRequestEnd(uint32_t frame_number) = 0;

  // Sees, and may change, result metadata on its way to the application.
  virtual status_t CheckResultMetadata(HalCameraMetadata* metadata) const = 0;
  // May be null.
  virtual std::unique_ptr<ZoomRatioMapperHwl> CreateZoomRatioMapperHwl() = 0;

  virtual status_t SetSessionData(uint32_t key, uint64_t value) = 0;
  virtual status_t GetSessionData(uint32_t key, uint64_t* value) const = 0;
  virtual std::unique_ptr<vorivu::camera_common::Profiler> GetProfiler(uint32_t camera_id, int32_t option) = 0;

  // Kept free by the framework, which never calls them.
  virtual status_t Reserved10() { return OK; }
  virtual std::unique_ptr<HalCameraMetadata> Reserved24() { return nullptr; }
};

}  // namespace android::vorivu_camera_hal
