// Where the requests of one camera enter its graph and where all their results come back. The framework counts
// requests, the graph counts frames; the node translates in both directions.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/data_types/shutter_notification.h"
#include "rezaz/core/retiming/inflight_request.h"
#include "rezaz/core/retiming/inflight_requests.h"
#include "rezaz/core/session_context.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"
#include "rezaz/metadata/shared_metadata_source.h"

namespace rezaz {

class CommonProfilerAdapter;
class RequestTranslator;

struct RetimingNodeOptions {
  uint32_t batch_size = 1;                               // requests that arrive together
  uint32_t response_window = 1;                          // frames that shutter and metadata producers answer together
  absl::flat_hash_set<int32_t> batched_stream_ids = {};  // images of these streams come batch_size at a time
  bool skip_raw_streams = false;                         // another node answers for them
  bool tolerate_raw_buffer_errors = false;               // in performance records
  bool elevated_scheduling = false;                      // all groups run at realtime priority
  bool pad_batches = false;                              // a short batch is filled up with dropped frames
  bool ignore_frontend_inflight_limit = false;
  bool elevated_shutter_scheduling = false;
  bool is_reprocessing = false;  // its frames come back; performance records are of those that the camera takes
};

// Lets a request in when the session's in-flight limits allow it, numbers its frames and announces their power mode.
// Reports every response to the session exactly once, as a result or as an error, and retires requests oldest first.
// A flush of the graph reaches the node through its time domain. Thread-safe.
class RetimingNode : public Node, public RequestInjectionInterface {
 public:
  // InvalidArgument unless the configuration holds exactly one camera. The session context outlives the node, as does
  // the translator, which may be null. The allocator is flushed when the camera goes to standby.
  static StatusOr<std::shared_ptr<RetimingNode>> Make(std::string_view name,
                                                      const GraphConfiguration& graph_configuration,
                                                      SessionContext* session_context,
                                                      RequestTranslator* request_translator,
                                                      std::shared_ptr<Allocator> graph_allocator,
                                                      RetimingNodeOptions options = {});
  ~RetimingNode() override;

  OutputProxy request() { return {this, &request_output_}; }    // RequestPayload
  OutputProxy dpm_mode() { return {this, &dpm_mode_output_}; }  // DpmFrame
  InputProxy shutter_notification() { return {this, &shutter_notification_input_}; }
  InputProxy metadata_response() { return {this, &metadata_response_input_}; }

  // Disabled for a camera without partial results.
  InputProxy early_metadata_response() { return {this, &early_metadata_response_input_, has_early_metadata_}; }

  // The input for the images of an output stream, not its index; fatal for any other id.
  InputProxy GetInputStreamIndex(int32_t stream_id);

  // Blocks until all the requests have entered the graph; Cancelled when the node is stopped before. During a flush
  // they enter at once, as drops.
  Status InjectRequest(std::vector<GraphRequestParam> params) override;

  // NotFound for a stream that is not this node's.
  Status InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) override;

  // Blocks until no request is left, or the node is stopped, and ends the flush.
  Status WaitFlushedRequestsDone(const CameraId& camera) override;
  Status WaitFlushedReprocessingRequestsDone(const CameraId&) override { return OkStatus(); }

  uint64_t GetInflightRequestCount() override;
  std::optional<int64_t> GetMaxInflightManualExposureTime() override;
  std::optional<uint32_t> GetOldestInflightRequestId() override;
  bool HasResponsesBeingSent() override;
  void DumpInflightRequests(std::ostream& out) override;

  std::string GetClassName() const override { return "RetimingNode"; }
  bool IsSourceNode() const override { return true; }
  Status ProcessInput(const InputFrameMap& inputs) override;
  void DumpState(std::ostream& out) override;

 private:
  class SensorTimeDomain;

  // What one InjectRequest brought. It lives on the stack of that call.
  struct QueuedRequest {
    std::vector<GraphRequestParam> params;
    SoftwareFence done;
  };

  struct AcceptedRequest {
    std::shared_ptr<const GraphRequestParam> param;
    std::optional<PowerMode> requested_power_mode;
    std::optional<MulticamState> multicam_state;
  };

  // What the stream mode needs to know of the streams of a request; they seldom change from one to the next.
  struct StreamSummary {
    absl::flat_hash_set<int32_t> stream_ids;
    absl::flat_hash_set<rezaz_api::StreamUseCase> use_cases;
    absl::flat_hash_set<HalPixelFormat> formats;
    uint64_t usage = 0;
  };

  RetimingNode(std::string_view name, const GraphConfiguration& graph_configuration, SessionContext* session_context,
               RequestTranslator* request_translator, std::shared_ptr<Allocator> graph_allocator,
               RetimingNodeOptions options);
  void AddGroups();
  void AddStream(const StreamInfo& stream);
  Status StopImpl() override;
  void CheckCamera(const CameraId& camera) const;
  uint32_t hal_id() const { return camera_id_.GetVorivuCameraHalIdDeprecated(); }
  CpaHandle frame_analyzer() const { return options_.is_reprocessing ? CpaHandle() : performance_analyzer(); }

  // Lets in what is queued and marks all requests as flushed. Returns the frame number and the id of the oldest.
  std::pair<int64_t, uint32_t> FlushCurrentRequests();

  // The way in.
  void OnRoomForRequest(const RequestAnalyzerRecord& record);
  // Lets in one at most.
  void TryInjectNextRequest(const RequestAnalyzerRecord& record) ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  bool IsWithinLimits(const QueuedRequest& queued) ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  void DispatchQueuedRequest(const RequestAnalyzerRecord& record, bool drop)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  // From now on responses to the frame are the request's.
  AcceptedRequest Accept(GraphRequestParam param, int64_t number, RequestAnalyzerRecord record, bool drop)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  void SendRequest(const AcceptedRequest& request, bool drop) ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  rezaz_api::StreamMode GetStreamModeOf(const GraphRequestParam& param, const CameraMetadata& settings)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  void UpdateDecimation(int32_t factor) ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  PowerMode UpdatePowerMode(std::optional<PowerMode> requested, const PowerModeUpdateInfo& info)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);
  void SendFillerFrames(int64_t count, const std::optional<MulticamState>& multicam_state)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(dispatch_mutex_);

  // The way out.
  Status AcceptShutter(const Frame& frame);
  Status AcceptMetadata(const Frame& frame, bool early);
  Status AcceptImage(const Frame& frame, int32_t stream_id);
  template <typename Response>
  void SendResponses(Mutex& delivery_mutex);
  Status Report(ShutterResponse& response);
  Status Report(MetadataResponse& response);
  Status Report(ImageResponse& response);
  void OnImageReturned(const ImageResponse& response);
  bool RetireOldestRequest();  // false: it is not complete
  void RecordRetirement(const InflightRequest& request);
  void ReleaseMemoryForStandby();

  const GraphConfiguration graph_configuration_;
  const CameraId camera_id_;
  const std::string log_name_;
  SessionContext* const session_context_;
  RequestTranslator* const request_translator_;
  const std::shared_ptr<Allocator> graph_allocator_;
  const RetimingNodeOptions options_;
  const std::shared_ptr<SensorTimeDomain> time_domain_;

  // Fixed once the node is made.
  TimeDomainHolder time_domain_holder_;
  TypedOutputPort<RequestPayload> request_output_;
  OutputPort dpm_mode_output_;
  TypedInputPort<Metadata> early_metadata_response_input_;
  TypedInputPort<Metadata> metadata_response_input_;
  TypedInputPort<ShutterNotification> shutter_notification_input_;
  std::deque<InputPort> image_inputs_;
  absl::flat_hash_map<const InputPort*, int32_t> stream_id_by_port_;
  absl::flat_hash_set<int32_t> input_stream_ids_;  // that the node takes buffers for
  absl::flat_hash_set<int32_t> image_stream_ids_;  // that it has an input for
  absl::flat_hash_set<int32_t> preview_stream_ids_;
  absl::flat_hash_set<int32_t> tolerated_stream_ids_;  // whose lost images are no frame drops
  bool has_early_metadata_ = false;
  std::unique_ptr<CommonProfilerAdapter> profiler_;  // may be null
  std::string profiler_label_;

  InflightRequests inflight_;

  // Also for sending on the outputs. Taken before the lock of inflight_.
  Mutex dispatch_mutex_;
  std::deque<QueuedRequest*> new_request_queue_ ABSL_GUARDED_BY(dispatch_mutex_);
  std::atomic<bool> has_queued_requests_ = false;  // spares the workers this lock
  int64_t next_frame_number_ ABSL_GUARDED_BY(dispatch_mutex_) = 0;
  uint32_t last_framework_request_id_ ABSL_GUARDED_BY(dispatch_mutex_) = UINT32_MAX;
  ThrottlingSeverity thermal_severity_ ABSL_GUARDED_BY(dispatch_mutex_) = ThrottlingSeverity::kNone;
  std::atomic<PowerMode> power_mode_ = PowerMode::kUndefined;  // read without the lock
  int32_t fps_decimation_factor_ ABSL_GUARDED_BY(dispatch_mutex_) = 1;
  bool flushing_ ABSL_GUARDED_BY(dispatch_mutex_) = false;
  StreamSummary last_streams_ ABSL_GUARDED_BY(dispatch_mutex_);

  // Each is held while responses of a kind go to the session, so that they arrive in the order of their decision.
  Mutex shutter_delivery_mutex_;
  Mutex metadata_delivery_mutex_;
  Mutex image_delivery_mutex_;
};

}  // namespace rezaz
