// Where the requests of a logical camera enter its graph. For each it has the cameras chosen, gives every camera that
// streams or stops a request of its own, and has the results merged. With two-stage processing a worker does that, and
// the caller waits until there is room for the next. Thread-safe, with one caller of InjectRequest at a time.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/core/multicam/coordinator/request_pacer.h"
#include "rezaz/core/multicam/coordinator/request_splitter.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/node/node.h"
#include "rezaz/fabric/ports/port_proxy.h"

namespace rezaz {

class AutoExposureController;
class MulticamController;
class PowerHalController;
class TelemetryController;

struct MulticamNodeOptions {
  bool max_resolution_mode = false;              // regions count in the full-resolution arrays
  bool enable_zoom_ratio_recalculation = false;  // results take their zoom ratio from their crop
  bool multicam_boost_disabled = false;
};

class MulticamNode : public Node, public RequestInjectionInterface {
 public:
  // The session is configured for a logical camera.
  static StatusOr<std::shared_ptr<MulticamNode>> Make(std::string_view name, SessionContext* session_context,
                                                      const MulticamNodeOptions& options);
  ~MulticamNode() override;

  // What the subgraphs of the cameras are built with. Before the graph is finalised, each is added.
  SessionContext* session_for_cameras() { return &merger_; }
  void AddCamera(const CameraId& camera, RequestInjectionInterface* injector) { subgraphs_[camera] = injector; }
  void AddReprocessingCamera(const CameraId& camera, RequestInjectionInterface* injector) {
    reprocessing_subgraphs_[camera] = injector;
  }

  // To be connected to each other.
  InputProxy framework_capture_request_input() { return {this, &request_input_}; }
  OutputProxy framework_capture_request_output() { return {this, &request_output_}; }

  // For a stopped graph that is to serve another session.
  void SetSessionContext(SessionContext* session_context) { merger_.SetTarget(session_context); }
  Status RefreshMulticamContext();

  // One request. Cancelled when the node stops meanwhile.
  Status InjectRequest(std::vector<GraphRequestParam> params) override;
  Status InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) override;
  Status WaitFlushedRequestsDone(const CameraId& camera) override;
  Status WaitFlushedReprocessingRequestsDone(const CameraId& camera) override;

  void DumpInflightRequests(std::ostream& out) override;
  uint64_t GetInflightRequestCount() override;
  std::optional<int64_t> GetMaxInflightManualExposureTime() override;
  std::optional<uint32_t> GetOldestInflightRequestId() override;
  bool HasResponsesBeingSent() override;

  std::string GetClassName() const override { return "MulticamNode"; }
  bool IsSourceNode() const override { return true; }
  Status OnGraphFinalize() override;
  Status ProcessInput(const InputFrameMap& inputs) override;

 private:
  class MulticamTimeDomain;

  struct Controllers {
    std::shared_ptr<MulticamController> multicam;
    std::shared_ptr<PowerHalController> power_hal;
    std::shared_ptr<PowerThrottleController> power_throttle;
    std::shared_ptr<TelemetryController> telemetry;
    std::function<MulticamVotes(uint32_t logical_camera)> three_a_source;
    AdaptiveStreamSource adaptive_stream_source;  // may be empty
  };

  MulticamNode(std::string_view name, SessionContext* session_context, LogicalCamera logical, Controllers controllers);

  Status StartImpl() override;
  Status StopImpl() override;

  void BeginFlush();
  Status InjectReprocessingRequest(GraphRequestParam param);
  void Inject(const CheckedRequest& request) ABSL_EXCLUSIVE_LOCKS_REQUIRED(request_mutex_);
  void Announce(const CheckedRequest& request, const RequestPlan& plan) ABSL_EXCLUSIVE_LOCKS_REQUIRED(request_mutex_);
  void TrackOverrides(uint32_t frame_number, std::vector<GraphRequestParam>& requests);
  Status InjectFreeImageBufferToCamera(uint32_t frame_number, FreeImageBuffer buffer, const CameraId& camera);

  const LogicalCamera logical_;
  const Controllers controllers_;
  const GraphConfiguration graph_configuration_;
  const std::shared_ptr<InternalStreamManager> internal_stream_manager_;
  const bool enable_two_stage_processing_;

  TimeDomainHolder time_domain_;
  TypedInputPort<CheckedRequest> request_input_;
  TypedOutputPort<CheckedRequest> request_output_;

  // Fixed once the graph is finalised.
  std::map<CameraId, RequestInjectionInterface*> subgraphs_;
  std::map<CameraId, RequestInjectionInterface*> reprocessing_subgraphs_;  // of the cameras whose frames may come back
  uint32_t max_fe_inflight_request_number_ = 0;

  // The latest request takes the zoom of the next, which must then come before a sensor has room for the latest.
  std::atomic<bool> awaits_override_ = false;

  std::unique_ptr<ZoomCurveSampler> zoom_curve_sampler_;  // may be null; replaced while the graph is stopped
  RequestPacer pacer_;
  ResultMerger merger_;

  // Held while a request is split and injected, which may wait for a camera. Taken before the locks of the two above.
  Mutex request_mutex_;
  std::unique_ptr<RequestSplitter> splitter_ ABSL_GUARDED_BY(request_mutex_);  // null after a stop
  std::shared_ptr<MulticamProfiler> profiler_ ABSL_GUARDED_BY(request_mutex_);
  std::shared_ptr<CheckedRequest> queued_request_ ABSL_GUARDED_BY(request_mutex_);  // outlives a flush of its frame
};

}  // namespace rezaz
