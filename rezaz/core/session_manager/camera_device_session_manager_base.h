// All of a session that does not depend on the kind of camera: towards the hardware layer its session manager, towards
// the graph its context. Subclasses configure the streams and choose the graph.
#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/session_context.h"
#include "rezaz/core/session_manager/camera_queries.h"
#include "rezaz/core/session_manager/hal_stream_infos.h"
#include "rezaz/core/session_manager/session_graph.h"

namespace rezaz {

class MulticamController;

// What a device manager gives to a session.
struct SessionSetup {
  CameraId camera_id;
  std::shared_ptr<DeviceContext> device_context;
  CharacteristicsMap camera_characteristics;
  std::function<uint64_t()> device_state_getter = nullptr;  // may be empty
  bool is_sole_session = true;
  std::shared_ptr<PreferredFrequencyProvider> preferred_frequency_provider = nullptr;  // may be null
};

class CameraDeviceSessionManagerBase : public CameraDeviceSessionManager, public SessionContext {
 public:
  // Makes a session of that class and tells the device that it opens. When the device refuses, all is taken back.
  template <typename Session>
  static StatusOr<std::unique_ptr<Session>> Open(SessionSetup setup) {
    ASSIGN_OR_RETURN(SessionControllers controllers, FindControllers(setup.device_context.get()));
    auto session = std::make_unique<Session>(std::move(setup), std::move(controllers));
    RETURN_IF_ERROR(session->OpenCaptureSession());
    return session;
  }

  CameraDeviceSessionManagerBase(SessionSetup setup, SessionControllers controllers);
  // Stops and drops a graph that is left, and tells the device that the session closes.
  ~CameraDeviceSessionManagerBase() override;

  // For the hardware layer.
  Status SetObserver(FrameDoneObserver* observer, GrallocProxy* gralloc_proxy,
                     StreamBufferProvider* buffer_provider) override;
  const CameraMetadata* GetSessionCameraCharacteristics() const override;
  std::vector<uint32_t> GetPhysicalCameraIds() const override;
  const CameraMetadata* GetPhysicalCameraCharacteristics(uint32_t physical_camera_id) const override;
  bool ArePhysicalCamerasCompatible(uint32_t first, uint32_t second) const override;
  StatusOr<CameraPosition> GetCameraPosition(uint32_t camera_id) const override;
  StatusOr<LensType> GetCameraLensType(uint32_t camera_id) const override;
  std::unique_ptr<CameraMetadata> ConstructDefaultRequestSettings(RequestTemplate type) const override;
  const std::vector<std::shared_ptr<const SessionSettingCombination>>* FindModelCameraRecord() const override;
  uint32_t GetMaxConcurrentCameraDevices() const override;
  absl::flat_hash_set<CameraId> ConfigureMulticamController(const CameraMetadata* session_params,
                                                            const std::vector<HwlStreamInfo>& streams) override;
  const std::vector<HalStreamInfo>* GetHalStreamInfoMap(uint32_t camera_id) const override;
  Status BuildGraph(const std::string& requested_graph) override;
  Status StartProcessingGraph() override { return graph_.Start(); }
  void AwaitNodeStarts() override { graph_.AwaitNodeStarts(); }
  Status AwaitRemoteCamera() override { return OkStatus(); }
  Status StopProcessingGraph(bool flush) override { return graph_.Stop(flush); }
  Status DestroyGraph() override { return graph_.Destroy(); }
  void ReleaseGraphResources() override { graph_.Release(); }
  Status InjectRequest(const std::vector<CaptureRequestRecord>& requests) override;
  Status InjectFreeImageBuffer(std::vector<FreeImageBuffer> buffers) override;
  void RemoveFrameworkBuffer(int32_t fd) override { graph_.RemoveFrameworkBuffer(fd); }
  void NotifyPerformanceAnalyzer(uint32_t frame_number) override { graph_.NotifyPerformanceAnalyzer(frame_number); }
  void AnnounceFlush() override { graph_.AnnounceFlush(); }
  void Flush() override { graph_.Flush(); }
  std::shared_ptr<CameraPowerHal> GetPowerHintProvider() const override;
  void SetPowerHintFlag(bool fixed_frame_rate) override;
  void DumpGraphState(int fd) const override { graph_.Dump(fd); }

  // For both.
  StatusOr<ThreadPool*> GetThreadPool() const override;
  int32_t GetStreamBufferPrefetchSize() const override;

  // For the graph.
  Status OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera_id) override;
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                             const CameraId& camera_id, uint32_t partial_result,
                             const PhysicalMetadata& physical_metadata) override;
  Status OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id, uint32_t frame_number,
                          std::optional<int64_t> buffer_metadata) override;
  void OnFrameError(uint32_t frame_number, uint32_t camera_id, const std::vector<StreamGroupState>& stream_groups,
                    bool return_unused_buffers) override;
  void UpdateHalMaxBuffers(const CameraId& camera_id,
                           const absl::flat_hash_map<int32_t, int32_t>& stream_max_buffer_map) override;
  void UpdateHalStreamUsage(const CameraId& camera_id,
                            const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) override;
  void UpdateHalPixelFormat(const CameraId& camera_id, int32_t stream_id, HalPixelFormat format) override;
  void LimitStreamInflightRequests(const absl::flat_hash_map<int32_t, uint32_t>& limits) override;
  void LimitFrontendInflightRequests(const CameraId& camera_id, uint32_t limit) override;
  uint32_t GetStreamInflightLimit(int32_t stream_id) const override;
  uint32_t GetFrontendInflightLimit(const CameraId& camera_id) const override;
  DeviceContext* GetDeviceContext() const override { return device_context_.get(); }
  GraphConfiguration* GetGraphConfiguration() const override { return built_.graph_configuration.get(); }
  std::shared_ptr<Allocator> GetGraphAllocator() const override;
  FrameworkAllocator* GetFrameworkAllocator() const override { return built_.allocators.framework.get(); }
  const CameraId& GetCameraId() const override { return camera_id_; }
  uint32_t GetPartialResultCount(const CameraId& camera_id) const override;
  uint64_t GetSessionOpenArgument() const override { return device_state_getter_ ? device_state_getter_() : 0; }
  bool IsSoleOpenSession() const override { return is_sole_session_; }
  std::shared_ptr<InternalCameraIdMap> GetInternalCameraIdMap() const override { return built_.internal_camera_id_map; }

 protected:
  // What the hardware layer says of a configuration, beside its camera and its streams.
  struct ConfigurationParams {
    std::shared_ptr<const CameraMetadata> session_params;  // may be null
    rezaz_api::StreamConfigurationMode operation_mode;
    bool physical_streams_grouped;
  };

  // Makes the graph with graph_.Choose. The allocators exist.
  virtual Status InitProcessingGraph(const std::string& requested_graph) = 0;

  // AlreadyExists with a graph.
  Status CheckConfigurable() const;
  // Makes the graph configuration and the two maps of streams and cameras, unless they exist.
  void PrepareConfiguration();
  // Adds one camera's streams to the graph configuration and records its HAL streams.
  Status AddCameraStreamConfiguration(uint32_t camera_id, const ConfigurationParams& params,
                                      std::vector<HwlStreamInfo>& streams, bool configured_for_logical_camera);
  // Gives implementation-defined streams their real format, in `streams` too.
  std::vector<HalStreamInfo> BuildHalStreamInfos(const CameraMetadata* session_params,
                                                 std::vector<HwlStreamInfo>& streams) const;
  // The remote camera that the parameters put in the place of this framework camera.
  static std::optional<uint32_t> GetRemappingTarget(const CameraMetadata* session_params, uint32_t camera_id);
  // Fatal without one.
  std::shared_ptr<MulticamController> GetMulticamController() const;

  const CameraId camera_id_;
  const std::shared_ptr<DeviceContext> device_context_;
  const SessionControllers controllers_;
  const std::shared_ptr<PreferredFrequencyProvider> preferred_frequency_provider_;  // may be null

  SessionGraph graph_;
  GraphCachedData& built_ = graph_.data();
  bool is_remapping_active_ = false;  // this session runs as one of a proxy camera

 private:
  // Opening and closing.
  static StatusOr<SessionControllers> FindControllers(const DeviceContext* device_context);
  Status OpenCaptureSession();
  Status AwaitDevice(std::future<Status> answer, std::string_view operation, std::string_view timeout_trigger) const;
  StatusOr<ModuleSpec> GetModuleSpec(uint32_t camera_id) const;
  // Null when the device has none.
  template <typename T>
  std::shared_ptr<T> FindController() const {
    return device_context_->GetController<T>().value_or(nullptr);
  }

  // Streams.
  Status RegisterProxyCameraCharacteristics(uint32_t proxy_camera_id);
  std::vector<HalStreamInfo>& GetHalStreamInfos(const CameraId& camera_id);
  // The streams of the session's camera, each with the id under which this physical camera serves it. Empty unless the
  // streams were shared out.
  std::vector<std::pair<HalStreamInfo*, int32_t>> GetLogicalStreamsServedBy(const CameraId& camera_id);

  // Requests.
  bool RequestsUltraHdrPhoto(const CameraId& camera, const absl::flat_hash_set<int32_t>& stream_ids) const;
  StatusOr<GraphRequestParam> ToGraphRequest(const CaptureRequestRecord& request) const;

  const CharacteristicsMap camera_characteristics_;
  CharacteristicsMap proxy_camera_characteristics_;  // of remote cameras that have taken this one's place
  const CameraQueries queries_;
  const std::function<uint64_t()> device_state_getter_;
  const bool is_sole_session_;
  const bool log_requests_;
  const std::optional<uint64_t> session_id_;  // of the thread pool; none when the camera's pool persists
  bool is_open_ = false;                      // the device has accepted the session

  FrameDoneObserver* observer_ = nullptr;

  Mutex stream_report_mutex_;  // the subgraphs of a logical camera are built side by side, and may share streams
  Mutex image_done_mutex_;
  absl::flat_hash_map<int32_t, uint32_t> last_frame_numbers_ ABSL_GUARDED_BY(image_done_mutex_);  // by stream
};

}  // namespace rezaz
