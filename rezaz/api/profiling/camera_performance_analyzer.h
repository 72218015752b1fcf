#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/functional/function_ref.h"
#include "rezaz/api/algo/data_types/activation_vote.h"
#include "rezaz/api/algo/data_types/actuator_types.h"
#include "rezaz/api/algo/data_types/common.h"
#include "rezaz/api/motion/motion_samples.h"
#include "rezaz/api/profiling/node_input_group_key.h"
#include "rezaz/api/profiling/session_stats.h"
#include "rezaz/api/status/status.h"
#include "rezaz/api/time/time.h"
#include "rezaz/api/util/containers.h"

namespace rezaz {

class AllocationTracker;
class GraphConfiguration;
class GraphRepresentation_Connection;
class GraphRepresentation_Node;
class NodeInputGroupHolder;
class ProcessingGraph;

enum class AcceptedReason : uint32_t {  // what let a request into the graph
  kRequestRetired = 0,
  kReceivedRequest = 1,
  kShutterOccurred = 2,
  kImageReturnedToFramework = 3,
  kFlushOccurred = 4,
};

// One request at the moment it enters the graph.
struct RequestAnalyzerRecord {
  uint32_t framework_request_id = 0;
  bool video_recording = false;
  uint32_t throttling_severity = 0;  // 0 to 6
  float skin_temperature = 0;        // degrees Celsius
  int32_t inflight_requests = 0;     // this one included; 1: the first after a pause
  uint32_t leader_camera = UINT32_MAX;
  uint32_t follower_camera = UINT32_MAX;
  std::optional<uint8_t> capture_intent = {};
  int32_t output_stream_count = 0;
  float zoom_ratio = 1;
  AcceptedReason accepted_reason = AcceptedReason::kRequestRetired;
  absl::flat_hash_set<int32_t> returned_streams = {};  // with kImageReturnedToFramework
  int64_t returned_image_request = -1;                 // with kImageReturnedToFramework
  int64_t shutter_frame = -1;                          // with kShutterOccurred
};

struct MetadataSizes {  // bytes
  int32_t settings = 0;
  int32_t early_metadata = 0;
  int32_t final_metadata = 0;
};

enum class LateConfigurationStage : uint32_t {  // who configured a frame too late
  kNone = 0,
  kSensor = 1,
  kRawPreprocessor = 2,
  kCameraInterface = 3,
  kStatistics = 4,
  kFrontEndController = 5,
};

struct NodeProcessTimes {  // boot clock, ns
  NodeInputGroupKeyView key;
  int64_t frame_number = -1;
  int64_t start_time = 0;
  int64_t end_time = 0;
  int64_t ready_time = 0;
};

enum class QueuePushKind : uint32_t { kOwnThread = 0, kWakeThreadMode = 1, kWoken = 2, kDeferred = 4 };

struct QueuePushRecord {  // the analyzer copies the texts
  std::string_view node_name;
  std::string_view group_name;
  std::string_view label;
  uint64_t deferred_size = 0;      // before the push, as the thread counts
  uint64_t thread_queue_size = 0;  // after the push; 0 when deferred
  uint64_t active_threads = 0;
  uint64_t waiting_threads = 0;
};

struct FlushRecord {
  uint32_t intent = 0;
  int64_t start_time = 0;  // boot clock, ns
  int64_t end_time = 0;
  std::vector<std::pair<uint32_t, uint32_t>> marks;  // camera, low half of the frame number
};

struct IspErrorRecord {
  std::string text;
  int64_t time = 0;  // boot clock, ns
  int64_t value = 0;
};

struct IspEventRecord {
  std::string name;
  std::optional<int64_t> time = {};  // boot clock, ns
  int32_t code = 0;
};

struct LensMovementRecord {
  int64_t start_time = 0;  // boot clock, ns
  int64_t end_time = 0;
  float target_position = 0;
  std::optional<uint32_t> dac_code = {};
};

struct LensPositionRecord {
  int64_t time = 0;  // boot clock, ns
  std::optional<uint32_t> raw_position = {};
};

struct MulticamZoomSample {
  uint32_t framework_request_id = 0;
  float zoom_ratio = 1;
  uint32_t raw_3a_overwrite = 0;
  std::optional<float> original_zoom_ratio = {};
};

// Is told what happens to every frame, node and port of a session's graph, and answers telemetry's questions about it.
// The bodies here record nothing and run the work they are given; analyzers override what they record. Thread-safe.
// Cameras are named by number, times are boot-clock nanoseconds.
// Nothing in this program calls SetGraphRepresentation, RecordNodeProcessTimes, GetAllocationTracker or
// RecordIspEntity.
class CameraPerformanceAnalyzer {
 public:
  // Never null. Which analyzer: build type, experiment flag and properties.
  static std::unique_ptr<CameraPerformanceAnalyzer> Create(const ProcessingGraph& graph,
                                                           const GraphConfiguration& configuration,
                                                           uint64_t session_id);
  virtual ~CameraPerformanceAnalyzer() = 0;

  virtual uint64_t GetSessionRandomId() const { return 0; }  // drawn anew for each session
  virtual uint64_t GetSessionId() const { return 0; }        // as given to Create
  virtual void SetSessionId(uint64_t session_id) {}

  // The graph and its runner.
  virtual Status RecordNodeStart(std::string_view node_name, absl::FunctionRef<Status()> start) { return start(); }
  virtual Status RecordNodeStop(std::string_view node_name, absl::FunctionRef<Status()> stop) { return stop(); }
  virtual std::pair<NodeInputGroupHolder*, int64_t> MeasureVoluntaryContextSwitches(
      absl::FunctionRef<NodeInputGroupHolder*()> work) {
    return {work(), 0};
  }
  virtual void RecordVoluntaryContextSwitches(const NodeInputGroupKeyView& key, uint32_t wake_value, int64_t switches) {
  }
  virtual void RecordInputGroupReady(const NodeInputGroupKeyView& key, std::string_view last_port, uint32_t reason) {}
  virtual void RecordSerializationStart(const NodeInputGroupKeyView& key) {}
  virtual void RecordSerializationStop(const NodeInputGroupKeyView& key) {}
  virtual void RecordQueuePush(std::string_view queue, QueuePushKind kind, const QueuePushRecord& push) {}
  virtual void AddHashSet(absl::flat_hash_set<uint64_t> values) {}  // allocations: size, count in the high half
  // The work returns the number of the frame that it processed.
  virtual Status RecordProcessInput(const NodeInputGroupKeyView& key, std::optional<uint8_t> metric,
                                    absl::FunctionRef<StatusOr<int64_t>()> work) {
    return work().status();
  }
  virtual void SetGraphRepresentation(const std::vector<GraphRepresentation_Node>& nodes,  // added to what Create saw
                                      const std::vector<GraphRepresentation_Connection>& connections) {}
  virtual void RecordNodeProcessTimes(const NodeProcessTimes& times) {}

  // Steps and events inside a processing call.
  virtual void IncrementNodeCounter(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                                    uint64_t value) {}
  virtual void RecordNodeEventTime(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                                   int64_t time) {}
  virtual void RecordTimedCall(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                               int64_t start, int64_t end) {}
  virtual void RecordNodeWarning(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                                 Duration duration) {}
  virtual void InjectNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name) {}

  // The way of a frame from its request to its response.
  virtual void RecordRequestReceived(uint32_t camera, int64_t frame_number) {}
  virtual void RecordRequestAccepted(uint32_t camera, int64_t frame_number, RequestAnalyzerRecord request) {}
  virtual void RecordLateConfiguration(uint32_t camera, int64_t frame_number, LateConfigurationStage stage,
                                       uint32_t cause) {}
  virtual void RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter,
                                  int64_t start_of_exposure, int64_t end_of_exposure, int64_t shutter_time) {}
  virtual void RecordPreviewUpdate(uint32_t camera, int64_t frame_number) {}
  virtual void RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,  // 0 none, 4 flushed
                                       const MetadataSizes& sizes) {}
  virtual void RecordTuning(uint32_t camera, int64_t frame_number, uint32_t sensor_mode) {}
  virtual void RecordPortDrop(uint32_t camera, int64_t frame_number, std::string_view node_name,
                              std::string_view port_name, uint64_t port_id, bool dropped) {}
  virtual void RecordPortOutput(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                std::string_view port_name, uint64_t port_id, bool failed) {}
  // Both at once, for a frame that is done when it is sent.
  virtual void RecordPortDropAndOutput(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                       std::string_view port_name, uint64_t port_id, bool dropped, bool failed) {
    RecordPortDrop(camera, frame_number, node_name, port_name, port_id, dropped);
    RecordPortOutput(camera, frame_number, node_name, port_name, port_id, failed);
  }
  virtual void RecordFlush(FlushRecord flush) {}
  virtual void SetFlushing(bool flushing) {}             // nothing is recorded of frames meanwhile
  virtual void DumpUnsignaledFrames(uint32_t reason) {}  // 0 watchdog, 1 fatal error
  virtual void SetCameraMode(int32_t mode) {}
  virtual uint32_t GetSceneMode() const { return 0; }  // telemetry's code of the camera mode
  virtual void SetCameraFlag(uint32_t camera, bool flag) {}
  virtual void SetDropExemptRequestBase(uint32_t request_id) {}  // request_id + 2 is not looked at for drops
  virtual void RecordSensorDuration(uint32_t camera, int64_t frame_number, int64_t duration_ns) {}
  virtual void RecordNodeInstanceSequencerSignal(const NodeInputGroupKeyView& signalling, uint32_t signalling_request,
                                                 uint64_t time, const NodeInputGroupKeyView& waiting,
                                                 int64_t waiting_request) {}
  virtual void RecordInputPortLatency(uint32_t camera, int64_t frame_number, uint64_t port_id, int64_t used_slack) {}
  virtual bool ShouldRecordInputPortLatency(uint32_t camera, int64_t frame_number) const { return false; }
  virtual void DumpGraphRunnerStats(std::ostream& out) {}

  // For telemetry.
  virtual StatusOr<CameraSessionStats> GetCameraSessionStats(uint32_t camera) { return CameraSessionStats(); }
  virtual StatusOr<IspStats> GetIspStats(uint32_t camera) { return IspStats(); }
  virtual StatusOr<FmcStats> GetFmcStats(uint32_t camera) { return FmcStats(); }
  virtual StatusOr<FmcLogicalStats> GetFmcLogicalStats() { return FmcLogicalStats(); }

  // The ISP, features, memory, lenses and multi-camera decisions.
  virtual void RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number, IspErrorRecord error) {}
  virtual void RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame_number, IspEventRecord event) {}
  virtual void RecordBlurRefinement(uint32_t camera, bool processed, bool option) {}
  virtual void RecordZoomRatio(float zoom_ratio) {}
  virtual void RecordLeadTransitionStats(uint32_t from_camera, uint32_t to_camera, uint32_t count,
                                         uint32_t mean_latency_us, float variance_us2) {}
  virtual void RecordMulticamProfilerSummary(uint32_t lead_vote_count, Span<const uint32_t> frame_counts,
                                             Span<const float> peak_zoom_ratios) {}
  virtual void RecordSegmentation(uint32_t camera, bool dropped) {}
  virtual std::shared_ptr<AllocationTracker> GetAllocationTracker() const { return nullptr; }
  virtual void SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) {}
  virtual void RecordActuatorData(uint32_t camera, int64_t frame_number, const LensMovementRecord& movement) {}
  virtual void RecordAutoFocusMetaData(uint32_t camera, int64_t frame_number, Span<const ActuatorSample> samples) {}
  virtual void RecordAutoFocusData(uint32_t camera, int64_t frame_number, Span<const BufferedMotionSample> gyro) {}
  virtual void RecordOisData(uint32_t camera, int64_t frame_number, const LensPositionRecord& position) {}
  virtual void RecordOisSamples(uint32_t camera, int64_t frame_number, Span<const OisSample> samples) {}
  virtual void ActivateTraceTrigger(std::string_view name) {}
  virtual void RecordMulticamData(uint32_t logical_camera, uint32_t framework_request_id,
                                  Span<const ActivationVote> votes, const ActivationVotes* stored_votes,  // may be null
                                  Span<const ConsolidatedActivation> activations,
                                  const std::optional<MulticamZoomSample>& zoom) {}
  virtual void RecordSensorStreamState(uint32_t camera, uint32_t state, uint64_t time) {}  // 0 on, 1 off

  // How long a start or stop took, or has taken so far; empty: not known.
  virtual std::optional<Duration> GetNodeStartDuration(std::string_view node_name) const { return std::nullopt; }
  virtual std::optional<Duration> GetNodeStopDuration(std::string_view node_name) const { return std::nullopt; }

  virtual void DumpAndReset() {}  // writes the session's report
};

inline CameraPerformanceAnalyzer::~CameraPerformanceAnalyzer() = default;

// Used when profiling is switched off.
class NoOpPerformanceAnalyzer : public CameraPerformanceAnalyzer {};

// How components hold the session's analyzer, which may be missing. Valid until the graph is destroyed.
// Operations are the analyzer's; without one they do nothing, run the work they are given, or answer that there is
// none.
class CpaHandle {
 public:
  CpaHandle(CameraPerformanceAnalyzer* analyzer = nullptr) : analyzer_(analyzer) {}
  explicit operator bool() const { return analyzer_ != nullptr; }

  uint64_t GetSessionRandomId() const {
    if (analyzer_ == nullptr) return 0;
    return analyzer_->GetSessionRandomId();
  }
  uint64_t GetSessionId() const {
    if (analyzer_ == nullptr) return 0;
    return analyzer_->GetSessionId();
  }
  Status RecordNodeStart(std::string_view node_name, absl::FunctionRef<Status()> start) const {
    if (analyzer_ == nullptr) return start();
    return analyzer_->RecordNodeStart(node_name, start);
  }
  Status RecordNodeStop(std::string_view node_name, absl::FunctionRef<Status()> stop) const {
    if (analyzer_ == nullptr) return stop();
    return analyzer_->RecordNodeStop(node_name, stop);
  }
  std::pair<NodeInputGroupHolder*, int64_t> MeasureVoluntaryContextSwitches(
      absl::FunctionRef<NodeInputGroupHolder*()> work) const {
    if (analyzer_ == nullptr) return {work(), 0};
    return analyzer_->MeasureVoluntaryContextSwitches(work);
  }
  void RecordVoluntaryContextSwitches(const NodeInputGroupKeyView& key, uint32_t wake_value, int64_t switches) const {
    if (analyzer_ != nullptr) analyzer_->RecordVoluntaryContextSwitches(key, wake_value, switches);
  }
  void RecordInputGroupReady(const NodeInputGroupKeyView& key, std::string_view last_port, uint32_t reason) const {
    if (analyzer_ != nullptr) analyzer_->RecordInputGroupReady(key, last_port, reason);
  }
  void RecordSerializationStart(const NodeInputGroupKeyView& key) const {
    if (analyzer_ != nullptr) analyzer_->RecordSerializationStart(key);
  }
  void RecordSerializationStop(const NodeInputGroupKeyView& key) const {
    if (analyzer_ != nullptr) analyzer_->RecordSerializationStop(key);
  }
  void RecordQueuePush(std::string_view queue, QueuePushKind kind, const QueuePushRecord& push) const {
    if (analyzer_ != nullptr) analyzer_->RecordQueuePush(queue, kind, push);
  }
  Status RecordProcessInput(const NodeInputGroupKeyView& key, std::optional<uint8_t> metric,
                            absl::FunctionRef<StatusOr<int64_t>()> work) const {
    if (analyzer_ == nullptr) return work().status();
    return analyzer_->RecordProcessInput(key, metric, work);
  }
  void IncrementNodeCounter(const NodeInputGroupKeyView& key, int64_t frame, std::string_view name,
                            uint64_t value) const {
    if (analyzer_ != nullptr) analyzer_->IncrementNodeCounter(key, frame, name, value);
  }
  void RecordTimedCall(const NodeInputGroupKeyView& key, int64_t frame, std::string_view name, int64_t start,
                       int64_t end) const {
    if (analyzer_ != nullptr) analyzer_->RecordTimedCall(key, frame, name, start, end);
  }
  void RecordNodeWarning(const NodeInputGroupKeyView& key, int64_t frame, std::string_view name,
                         Duration duration) const {
    if (analyzer_ != nullptr) analyzer_->RecordNodeWarning(key, frame, name, duration);
  }
  void InjectNodeEvent(const NodeInputGroupKeyView& key, int64_t frame, std::string_view name) const {
    if (analyzer_ != nullptr) analyzer_->InjectNodeEvent(key, frame, name);
  }
  void RecordRequestReceived(uint32_t camera, int64_t frame) const {
    if (analyzer_ != nullptr) analyzer_->RecordRequestReceived(camera, frame);
  }
  void RecordRequestAccepted(uint32_t camera, int64_t frame, RequestAnalyzerRecord request) const {
    if (analyzer_ != nullptr) analyzer_->RecordRequestAccepted(camera, frame, std::move(request));
  }
  void RecordLateConfiguration(uint32_t camera, int64_t frame, LateConfigurationStage stage, uint32_t cause) const {
    if (analyzer_ != nullptr) analyzer_->RecordLateConfiguration(camera, frame, stage, cause);
  }
  void RecordStartOfFrame(uint32_t camera, int64_t frame, int64_t event_counter, int64_t start_of_exposure,
                          int64_t end_of_exposure, int64_t shutter_time) const {
    if (analyzer_ != nullptr)
      analyzer_->RecordStartOfFrame(camera, frame, event_counter, start_of_exposure, end_of_exposure, shutter_time);
  }
  void RecordPreviewUpdate(uint32_t camera, int64_t frame) const {
    if (analyzer_ != nullptr) analyzer_->RecordPreviewUpdate(camera, frame);
  }
  void RecordFrameworkResponse(uint32_t camera, int64_t frame, uint32_t reason, const MetadataSizes& sizes) const {
    if (analyzer_ != nullptr) analyzer_->RecordFrameworkResponse(camera, frame, reason, sizes);
  }
  void RecordTuning(uint32_t camera, int64_t frame, uint32_t sensor_mode) const {
    if (analyzer_ != nullptr) analyzer_->RecordTuning(camera, frame, sensor_mode);
  }
  void RecordPortDrop(uint32_t camera, int64_t frame, std::string_view node_name, std::string_view port_name,
                      uint64_t port_id, bool dropped) const {
    if (analyzer_ != nullptr) analyzer_->RecordPortDrop(camera, frame, node_name, port_name, port_id, dropped);
  }
  void RecordPortOutput(uint32_t camera, int64_t frame, std::string_view node_name, std::string_view port_name,
                        uint64_t port_id, bool failed) const {
    if (analyzer_ != nullptr) analyzer_->RecordPortOutput(camera, frame, node_name, port_name, port_id, failed);
  }
  void RecordPortDropAndOutput(uint32_t camera, int64_t frame, std::string_view node_name, std::string_view port_name,
                               uint64_t port_id, bool dropped, bool failed) const {
    if (analyzer_ == nullptr) return;
    analyzer_->RecordPortDropAndOutput(camera, frame, node_name, port_name, port_id, dropped, failed);
  }
  void RecordFlush(FlushRecord flush) const {
    if (analyzer_ != nullptr) analyzer_->RecordFlush(std::move(flush));
  }
  void DumpUnsignaledFrames(uint32_t reason) const {
    if (analyzer_ != nullptr) analyzer_->DumpUnsignaledFrames(reason);
  }
  void SetCameraFlag(uint32_t camera, bool flag) const {
    if (analyzer_ != nullptr) analyzer_->SetCameraFlag(camera, flag);
  }
  void RecordSensorDuration(uint32_t camera, int64_t frame, int64_t duration_ns) const {
    if (analyzer_ != nullptr) analyzer_->RecordSensorDuration(camera, frame, duration_ns);
  }
  void RecordNodeInstanceSequencerSignal(const NodeInputGroupKeyView& signalling, uint32_t signalling_request,
                                         uint64_t time, const NodeInputGroupKeyView& waiting,
                                         int64_t waiting_request) const {
    if (analyzer_ != nullptr)
      analyzer_->RecordNodeInstanceSequencerSignal(signalling, signalling_request, time, waiting, waiting_request);
  }
  void RecordInputPortLatency(uint32_t camera, int64_t frame, uint64_t port_id, int64_t used_slack) const {
    if (analyzer_ != nullptr) analyzer_->RecordInputPortLatency(camera, frame, port_id, used_slack);
  }
  bool ShouldRecordInputPortLatency(uint32_t camera, int64_t frame) const {
    if (analyzer_ == nullptr) return false;
    return analyzer_->ShouldRecordInputPortLatency(camera, frame);
  }
  void DumpGraphRunnerStats(std::ostream& out) const {
    if (analyzer_ != nullptr) analyzer_->DumpGraphRunnerStats(out);
  }
  StatusOr<CameraSessionStats> GetCameraSessionStats(uint32_t camera) const {
    if (analyzer_ == nullptr) return NoAnalyzerError();
    return analyzer_->GetCameraSessionStats(camera);
  }
  StatusOr<IspStats> GetIspStats(uint32_t camera) const {
    if (analyzer_ == nullptr) return NoAnalyzerError();
    return analyzer_->GetIspStats(camera);
  }
  StatusOr<FmcStats> GetFmcStats(uint32_t camera) const {
    if (analyzer_ == nullptr) return NoAnalyzerError();
    return analyzer_->GetFmcStats(camera);
  }
  StatusOr<FmcLogicalStats> GetFmcLogicalStats() const {
    if (analyzer_ == nullptr) return NoAnalyzerError();
    return analyzer_->GetFmcLogicalStats();
  }
  void RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame, IspEventRecord event) const {
    if (analyzer_ != nullptr) analyzer_->RecordIspEvent(camera, entity, frame, std::move(event));
  }
  void RecordBlurRefinement(uint32_t camera, bool processed, bool option) const {
    if (analyzer_ != nullptr) analyzer_->RecordBlurRefinement(camera, processed, option);
  }
  void RecordZoomRatio(float zoom_ratio) const {
    if (analyzer_ != nullptr) analyzer_->RecordZoomRatio(zoom_ratio);
  }
  void RecordLeadTransitionStats(uint32_t from_camera, uint32_t to_camera, uint32_t count, uint32_t mean_latency_us,
                                 float variance_us2) const {
    if (analyzer_ != nullptr)
      analyzer_->RecordLeadTransitionStats(from_camera, to_camera, count, mean_latency_us, variance_us2);
  }
  void RecordMulticamProfilerSummary(uint32_t lead_vote_count, Span<const uint32_t> frame_counts,
                                     Span<const float> peak_zoom_ratios) const {
    if (analyzer_ != nullptr) analyzer_->RecordMulticamProfilerSummary(lead_vote_count, frame_counts, peak_zoom_ratios);
  }
  void RecordSegmentation(uint32_t camera, bool dropped) const {
    if (analyzer_ != nullptr) analyzer_->RecordSegmentation(camera, dropped);
  }
  void RecordActuatorData(uint32_t camera, int64_t frame, const LensMovementRecord& movement) const {
    if (analyzer_ != nullptr) analyzer_->RecordActuatorData(camera, frame, movement);
  }
  void RecordAutoFocusMetaData(uint32_t camera, int64_t frame, Span<const ActuatorSample> samples) const {
    if (analyzer_ != nullptr) analyzer_->RecordAutoFocusMetaData(camera, frame, samples);
  }
  void RecordAutoFocusData(uint32_t camera, int64_t frame, Span<const BufferedMotionSample> gyro) const {
    if (analyzer_ != nullptr) analyzer_->RecordAutoFocusData(camera, frame, gyro);
  }
  void RecordOisData(uint32_t camera, int64_t frame, const LensPositionRecord& position) const {
    if (analyzer_ != nullptr) analyzer_->RecordOisData(camera, frame, position);
  }
  void RecordOisSamples(uint32_t camera, int64_t frame, Span<const OisSample> samples) const {
    if (analyzer_ != nullptr) analyzer_->RecordOisSamples(camera, frame, samples);
  }
  void ActivateTraceTrigger(std::string_view name) const {
    if (analyzer_ != nullptr) analyzer_->ActivateTraceTrigger(name);
  }
  void RecordMulticamData(uint32_t logical_camera, uint32_t framework_request_id, Span<const ActivationVote> votes,
                          const ActivationVotes* stored_votes, Span<const ConsolidatedActivation> activations,
                          const std::optional<MulticamZoomSample>& zoom) const {
    if (analyzer_ != nullptr)
      analyzer_->RecordMulticamData(logical_camera, framework_request_id, votes, stored_votes, activations, zoom);
  }
  void RecordSensorStreamState(uint32_t camera, uint32_t state, uint64_t time) const {
    if (analyzer_ != nullptr) analyzer_->RecordSensorStreamState(camera, state, time);
  }
  std::optional<Duration> GetNodeStartDuration(std::string_view node_name) const {
    if (analyzer_ == nullptr) return std::nullopt;
    return analyzer_->GetNodeStartDuration(node_name);
  }
  std::optional<Duration> GetNodeStopDuration(std::string_view node_name) const {
    if (analyzer_ == nullptr) return std::nullopt;
    return analyzer_->GetNodeStopDuration(node_name);
  }

 private:
  static Status NoAnalyzerError() { return InternalError("No performance analyzer"); }

  CameraPerformanceAnalyzer* analyzer_;
};

}  // namespace rezaz
