// An open camera as the framework drives it. It checks and converts what the framework asks for, hands that to the
// camera's session manager, and passes the graph's reports back through its RequestManager.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "platform/camera_framework/camera_device_session_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/memory/gralloc_proxy_impl.h"
#include "rezaz_hwl/session/framework_reporter.h"
#include "rezaz_hwl/session/request_manager.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

class CameraDeviceSessionHwlImpl final : public zch::CameraDeviceSessionHwl {
 public:
  using ClosedCallback = std::function<void(CameraDeviceSessionHwlImpl*)>;
  using MetadataHolder = std::unique_ptr<zch::HalCameraMetadata>;

  // Null, with the reason logged, on failure. `on_session_closed` may be empty; the destructor calls it, also for a
  // session that could not be initialised.
  static std::unique_ptr<CameraDeviceSessionHwlImpl> Create(uint32_t camera_id,
                                                            std::unique_ptr<CameraDeviceSessionManager> session_manager,
                                                            ClosedCallback on_session_closed,
                                                            std::function<uint64_t()> device_state_getter);
  ~CameraDeviceSessionHwlImpl() override;

  // For the device.
  // Without the session's mutex, since a dump is needed most when a submission hangs with it.
  void DumpState(int fd) const { session_manager_->DumpGraphState(fd); }
  void ForgetDevice() { on_session_closed_ = nullptr; }
  // Lets go of `camera` when all of the session has gone.
  void Hold(std::shared_ptr<const void> camera) { held_camera_ = std::move(camera); }

  // zch::CameraDeviceSessionHwl
  void SetSessionCallbacks(const zch::SessionCallbacks& callbacks) override;
  uint32_t GetCameraId() const override;
  status_t GetCameraCharacteristics(MetadataHolder* characteristics) const override;
  std::vector<uint32_t> GetPhysicalCameraIds() const override;
  status_t GetPhysicalCameraCharacteristics(uint32_t physical_camera_id,
                                            MetadataHolder* characteristics) const override;
  bool CanStreamSimultaneously(uint32_t first_camera_id, uint32_t second_camera_id) const override;
  uint32_t GetMaxActiveCameraDevices() const override;
  status_t ConstructDefaultRequestSettings(zch::RequestTemplate type, MetadataHolder* default_settings) override;
  bool IsStreamConfigurationSupported(const zch::StreamConfiguration& config) const override;
  status_t IsReconfigurationRequired(const zch::HalCameraMetadata* old_session,
                                     const zch::HalCameraMetadata* new_session,
                                     bool* reconfiguration_required) const override;
  status_t PrepareConfigureStreams(const zch::StreamConfiguration& config) override;
  status_t ConfigurePipeline(uint32_t physical_camera_id, const zch::HwlPipelineCallback& pipeline_callback,
                             const zch::StreamConfiguration& request_config,
                             const zch::StreamConfiguration& overall_config, uint32_t* pipeline_id) override;
  // Only starts the build, whose result the next GetConfiguredHalStream gives.
  status_t BuildPipelines() override;
  status_t GetConfiguredHalStream(uint32_t pipeline_id, std::vector<zch::HalStream>* hal_streams) override;
  status_t PreparePipeline(uint32_t pipeline_id) override;
  // Requests that are still open end with errors.
  void DestroyPipelines() override;
  std::set<int32_t> GetHalManagedStreamIds(const zch::StreamConfiguration& config) const override;
  int32_t GetStreamBufferPrefetchSize() const override;
  void RemoveBuffer(buffer_handle_t buffer) override;
  // The buffers of a refused request stay the caller's. In a batch, the requests before a refused one end with errors.
  status_t SubmitRequest(zch::HwlPipelineRequest& request) override;
  status_t SubmitRequests(std::vector<zch::HwlPipelineRequest>& requests) override;
  status_t Flush() override;
  void NotifyRepeatingRequestEnd(uint32_t frame_number) override;
  status_t CheckResultMetadata(zch::HalCameraMetadata* metadata) const override;
  std::unique_ptr<zch::ZoomRatioMapperHwl> CreateZoomRatioMapperHwl() override;
  // This camera keeps no session data.
  status_t SetSessionData(uint32_t key, uint64_t value) override;
  status_t GetSessionData(uint32_t key, uint64_t* value) const override;
  std::unique_ptr<vorivu::camera_common::Profiler> GetProfiler(uint32_t camera_id, int32_t option) override;

 private:
  // What the pipeline that was configured last says about the whole session.
  struct Configuration {
    zch::StreamConfigurationMode overall_operation_mode = zch::StreamConfigurationMode::kNormal;
    bool vendor_batch_mode = false;     // single requests are collected into batches
    bool configure_as_logical = false;  // otherwise a logical camera runs as its first physical one
    bool physical_streams_grouped = false;
    bool is_first_party = false;
    size_t batch_size = 1;
  };

  CameraDeviceSessionHwlImpl(uint32_t camera_id, std::unique_ptr<CameraDeviceSessionManager> session_manager,
                             ClosedCallback on_session_closed, std::function<uint64_t()> device_state_getter);
  status_t Initialize();

  bool AcceptsFrontCameraStreams(const zch::StreamConfiguration& overall_config) const;
  Configuration DeriveConfiguration(const zch::StreamConfiguration& request_config,
                                    const zch::StreamConfiguration& overall_config) const;
  status_t BuildPipelinesLocked() ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_mutex_);
  // The result of the build that nobody has asked for yet, or 0. Not under the session mutex.
  status_t AwaitBuild();
  status_t WaitAndStopRezazGraphs();
  // Also ends the requests that are still open.
  status_t StopAndRemoveCamera();
  void FlushGraph(std::shared_ptr<RequestManager> requests);
  // Until the graph has done its part of the latest flush. A request that came before would be dropped.
  void AwaitGraphFlush() const;

  status_t Submit(std::span<zch::HwlPipelineRequest> requests, bool is_batch);
  status_t SubmitRequestLocked(zch::HwlPipelineRequest& request, BatchPosition position)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_mutex_);
  // How the framework learns that the latest request has failed: from the call that brought it, or from results with
  // errors, as for the requests before it.
  enum class LatestFailure { kReturned, kReported };
  status_t InjectDueRequests(RequestManager& requests, uint32_t pipeline_id, LatestFailure latest_failure);
  Configuration GetConfiguration() const;

  std::shared_ptr<const void> held_camera_;  // goes last
  const uint32_t camera_id_;
  const std::function<uint64_t()> device_state_getter_;
  const bool buffer_management_enabled_;
  const bool force_crash_on_debug_tags_;
  bool is_front_camera_ = false;
  bool is_logical_camera_ = false;
  ClosedCallback on_session_closed_;

  // Serialises configuration, the build, submissions and destruction. The graph's threads never
  // take it.
  Mutex session_mutex_;
  std::vector<PipelineRecord> pipelines_ ABSL_GUARDED_BY(session_mutex_);
  std::future<status_t> build_result_ ABSL_GUARDED_BY(session_mutex_);
  bool pipelines_built_ ABSL_GUARDED_BY(session_mutex_) = false;
  bool first_request_recorded_ ABSL_GUARDED_BY(session_mutex_) = false;

  // Lets one flush or destruction of the pipelines run at a time. Taken after session_mutex_, which a flush does not
  // need, so that it can free a submission that waits for room in the graph.
  Mutex flush_mutex_;
  std::atomic<bool> graph_started_ = false;  // the graph may have something to flush

  // A flush returns when all requests have ended for the framework, while the graph may still be busy with them.
  mutable Mutex graph_flush_mutex_;
  std::shared_future<void> graph_flush_ ABSL_GUARDED_BY(graph_flush_mutex_);

  mutable Mutex configuration_mutex_;  // nothing is called under it
  Configuration configuration_ ABSL_GUARDED_BY(configuration_mutex_);

  FrameworkReporter reporter_;
  GrallocProxyImpl gralloc_proxy_;
  const std::unique_ptr<CameraDeviceSessionManager> session_manager_;  // goes first: it may still use all of the above
};

// What the framework gets from a device or session for a profiling option; null unless it asks for latencies.
std::unique_ptr<vorivu::camera_common::Profiler> MakeLatencyProfiler(int32_t option);

// Whether the graph fetches the framework's buffers when it needs them, instead of getting them with each request.
bool IsBufferManagementEnabled();

}  // namespace rezaz
