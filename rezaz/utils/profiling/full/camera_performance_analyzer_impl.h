// The analyzer of all but "user" builds: records every frame, node and port of a session, and writes report files that
// show where a frame's time went (docs/debugging.md). It only hands each record to the part that keeps it:
//
//   CameraRecorder   a camera's frames (FrameHistory), drops (DropDetector) and latencies
//   NodeGroupTable   processing calls by input group
//   NodeLifetimes, QueueStatistics, SessionEvents
//   CameraPerformanceAnalyzerLite   everything that telemetry asks for
//
// SessionReporter makes the reports of it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/utils/profiling/full/analyzer_options.h"
#include "rezaz/utils/profiling/full/camera_recorder.h"
#include "rezaz/utils/profiling/full/node_group_table.h"
#include "rezaz/utils/profiling/full/node_lifetimes.h"
#include "rezaz/utils/profiling/full/queue_statistics.h"
#include "rezaz/utils/profiling/full/session_events.h"
#include "rezaz/utils/profiling/full/session_reporter.h"
#include "rezaz/utils/profiling/lite/camera_performance_analyzer_lite.h"

namespace rezaz {

// Routes each record by what it concerns. Records of a frame pass FindRecordingCamera, which drops
// them while stopped_ is set or when no camera has the id, and end in that camera's
// CameraRecorder. Processing calls also update node_groups_, whose keys the frame records point
// to, while queue pushes, node starts and stops and flushes go to their own keepers without a test
// of stopped_. Queries and settings of telemetry go straight to lite_, and the inline methods for
// the graph and allocation tracking go to reporter_.
class CameraPerformanceDataFile;

// Its memory is bounded however long a session runs. Every operation may come from any thread, also while a report is
// written; a camera that the graph does not have is ignored.
class CameraPerformanceAnalyzerImpl final : public CameraPerformanceAnalyzer {
 public:
  // The graph must be finalised. The analyzer keeps none of these.
  CameraPerformanceAnalyzerImpl(const ProcessingGraph& graph, const GraphConfiguration& configuration,
                                const SystemProperties& properties, uint64_t session_id);
  ~CameraPerformanceAnalyzerImpl() override;

  // The graph and its runner.
  Status RecordNodeStart(std::string_view node_name, absl::FunctionRef<Status()> start) override;
  Status RecordNodeStop(std::string_view node_name, absl::FunctionRef<Status()> stop) override;
  // The optional may be empty, so callers must be ready for a node whose start or stop has no
  // duration to give.
  std::optional<Duration> GetNodeStartDuration(std::string_view node_name) const override;
  std::optional<Duration> GetNodeStopDuration(std::string_view node_name) const override;
  // The count goes back to the caller and is not stored, because the group that work yields is
  // known only after it returns. RecordVoluntaryContextSwitches takes such a count later, together
  // with a key.
  std::pair<NodeInputGroupHolder*, int64_t> MeasureVoluntaryContextSwitches(
      absl::FunctionRef<NodeInputGroupHolder*()> work) override;
  void RecordVoluntaryContextSwitches(const NodeInputGroupKeyView& key, uint32_t wake_value, int64_t switches) override;
  void RecordInputGroupReady(const NodeInputGroupKeyView& key, std::string_view last_port, uint32_t reason) override;
  void RecordSerializationStart(const NodeInputGroupKeyView& key) override;
  void RecordSerializationStop(const NodeInputGroupKeyView& key) override;
  void RecordQueuePush(std::string_view queue, QueuePushKind kind, const QueuePushRecord& push) override;
  // The processing itself happens inside this call: work runs exactly once, also while records are
  // stopped, for an unknown camera or without a metric. The caller gets the status of work back,
  // so recording must not skip, repeat or replace it.
  Status RecordProcessInput(const NodeInputGroupKeyView& key, std::optional<uint8_t> metric,
                            absl::FunctionRef<StatusOr<int64_t>()> work) override;
  void RecordNodeProcessTimes(const NodeProcessTimes& times) override;
  // The two groups may belong to different cameras, so each request id is converted for its own
  // camera before anything is stored.
  void RecordNodeInstanceSequencerSignal(const NodeInputGroupKeyView& signalling, uint32_t signalling_request,
                                         uint64_t time, const NodeInputGroupKeyView& waiting,
                                         int64_t waiting_request) override;
  void RecordPortDrop(uint32_t camera, int64_t frame_number, std::string_view node_name, std::string_view port_name,
                      uint64_t port_id, bool dropped) override;
  void RecordPortOutput(uint32_t camera, int64_t frame_number, std::string_view node_name, std::string_view port_name,
                        uint64_t port_id, bool failed) override;
  // Joins the drop and the output of one port, so that the usual case needs one visit to the frame
  // and one clock reading instead of two.
  void RecordPortDropAndOutput(uint32_t camera, int64_t frame_number, std::string_view node_name,
                               std::string_view port_name, uint64_t port_id, bool dropped, bool failed) override;
  // Answering true for every frame leaves the choice to RecordInputPortLatency, which goes through
  // FindRecordingCamera and so drops records of unknown cameras and those that come while stopped_
  // is set.
  bool ShouldRecordInputPortLatency(uint32_t camera, int64_t frame_number) const override { return true; }
  void RecordInputPortLatency(uint32_t camera, int64_t frame_number, uint64_t port_id, int64_t used_slack) override;

  // Steps and events inside a processing call.
  void IncrementNodeCounter(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                            uint64_t value) override;
  void RecordNodeEventTime(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                           int64_t time) override;
  void RecordTimedCall(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name, int64_t start,
                       int64_t end) override;
  void RecordNodeWarning(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name,
                         Duration duration) override;
  void InjectNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number, std::string_view name) override;

  // The way of a frame from its request to its response.
  void RecordRequestReceived(uint32_t camera, int64_t frame_number) override;
  void RecordRequestAccepted(uint32_t camera, int64_t frame_number, RequestAnalyzerRecord request) override;
  void RecordLateConfiguration(uint32_t camera, int64_t frame_number, LateConfigurationStage stage,
                               uint32_t cause) override;
  void RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter, int64_t start_of_exposure,
                          int64_t end_of_exposure, int64_t shutter_time) override;
  void RecordPreviewUpdate(uint32_t camera, int64_t frame_number) override;
  void RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,
                               const MetadataSizes& sizes) override;
  void RecordTuning(uint32_t camera, int64_t frame_number, uint32_t sensor_mode) override;
  // Goes to session_events_ without looking at stopped_, so a flush is handed on even when
  // SetFlushing(true) came first.
  void RecordFlush(FlushRecord flush) override { session_events_.RecordFlush(std::move(flush)); }
  // True makes FindRecordingCamera return null, so frame records of every camera are dropped until
  // stopped_ is false again. Statistics by node group and queue do not look at the flag and go on.
  void SetFlushing(bool flushing) override { stopped_ = flushing; }
  void SetCameraMode(int32_t mode) override;

  // The sensor, the ISP, lenses and multi-camera decisions.
  void RecordSensorDuration(uint32_t camera, int64_t frame_number, int64_t duration_ns) override;
  void RecordSensorStreamState(uint32_t camera, uint32_t state, uint64_t time) override;
  void RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number, IspErrorRecord error) override;
  void RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame_number, IspEventRecord event) override;
  void RecordActuatorData(uint32_t camera, int64_t frame_number, const LensMovementRecord& movement) override;
  // A span only views the caller's samples, here and in the methods with spans below, so whatever
  // outlives the call has to be copied out of it.
  void RecordAutoFocusMetaData(uint32_t camera, int64_t frame_number, Span<const ActuatorSample> samples) override;
  void RecordAutoFocusData(uint32_t camera, int64_t frame_number, Span<const BufferedMotionSample> gyro) override;
  void RecordOisData(uint32_t camera, int64_t frame_number, const LensPositionRecord& position) override;
  void RecordOisSamples(uint32_t camera, int64_t frame_number, Span<const OisSample> samples) override;
  void RecordMulticamData(uint32_t logical_camera, uint32_t framework_request_id, Span<const ActivationVote> votes,
                          const ActivationVotes* stored_votes, Span<const ConsolidatedActivation> activations,
                          const std::optional<MulticamZoomSample>& zoom) override;

  // Reports. A file that cannot be written is logged.
  void SetGraphRepresentation(const std::vector<GraphRepresentation_Node>& nodes,
                              const std::vector<GraphRepresentation_Connection>& connections) override {
    reporter_.AddToGraph(nodes, connections);
  }
  // The shared pointer gives the caller a share in the tracker, which thus stays alive for it even
  // if SetAllocationTracker puts another in its place.
  std::shared_ptr<AllocationTracker> GetAllocationTracker() const override { return reporter_.GetAllocationTracker(); }
  void SetAllocationTracker(std::shared_ptr<AllocationTracker> tracker) override {
    reporter_.SetAllocationTracker(std::move(tracker));
  }
  void AddHashSet(absl::flat_hash_set<uint64_t> values) override { session_events_.AddHashSet(std::move(values)); }
  // The return type is only declared above, which is enough for this declaration; code that calls
  // the method must include the full definition.
  CameraPerformanceDataFile ConvertToProto();
  void DumpGraphRunnerStats(std::ostream& out) override;
  void DumpUnsignaledFrames(uint32_t reason) override;
  void DumpAndReset() override;

  // The lite analyzer's.
  uint64_t GetSessionRandomId() const override { return lite_.GetSessionRandomId(); }
  uint64_t GetSessionId() const override { return lite_.GetSessionId(); }
  void SetSessionId(uint64_t session_id) override { lite_.SetSessionId(session_id); }
  uint32_t GetSceneMode() const override { return lite_.GetSceneMode(); }
  void SetCameraFlag(uint32_t camera, bool flag) override { lite_.SetCameraFlag(camera, flag); }
  void SetDropExemptRequestBase(uint32_t request_id) override { lite_.SetDropExemptRequestBase(request_id); }
  StatusOr<CameraSessionStats> GetCameraSessionStats(uint32_t camera) override {
    return lite_.GetCameraSessionStats(camera);
  }
  StatusOr<IspStats> GetIspStats(uint32_t camera) override { return lite_.GetIspStats(camera); }
  StatusOr<FmcStats> GetFmcStats(uint32_t camera) override { return lite_.GetFmcStats(camera); }
  StatusOr<FmcLogicalStats> GetFmcLogicalStats() override { return lite_.GetFmcLogicalStats(); }
  void RecordBlurRefinement(uint32_t camera, bool processed, bool option) override {
    lite_.RecordBlurRefinement(camera, processed, option);
  }
  void RecordSegmentation(uint32_t camera, bool dropped) override { lite_.RecordSegmentation(camera, dropped); }
  void RecordZoomRatio(float zoom_ratio) override { lite_.RecordZoomRatio(zoom_ratio); }
  void RecordLeadTransitionStats(uint32_t from_camera, uint32_t to_camera, uint32_t count, uint32_t mean_latency_us,
                                 float variance_us2) override {
    lite_.RecordLeadTransitionStats(from_camera, to_camera, count, mean_latency_us, variance_us2);
  }
  void RecordMulticamProfilerSummary(uint32_t lead_vote_count, Span<const uint32_t> frame_counts,
                                     Span<const float> peak_zoom_ratios) override {
    lite_.RecordMulticamProfilerSummary(lead_vote_count, frame_counts, peak_zoom_ratios);
  }
  void ActivateTraceTrigger(std::string_view name) override { lite_.ActivateTraceTrigger(name); }

 private:
  // Compares ids one by one and returns null if none matches: with cameras 0, 2 and 3, a call for
  // 1 looks at all three and gives null. It ignores stopped_, so a record of a frame should come
  // through FindRecordingCamera instead. The recorder stays owned by cameras_.
  CameraRecorder* FindCamera(uint32_t camera) {
    for (const std::unique_ptr<CameraRecorder>& recorder : cameras_) {
      if (recorder->id() == camera) return recorder.get();
    }
    return nullptr;
  }

  // These three are for records of frames, which are not taken while stopped_.
  CameraRecorder* FindRecordingCamera(uint32_t camera) { return stopped_ ? nullptr : FindCamera(camera); }
  // For callbacks that need the camera's PerCameraData as well as the frame, such as the slack
  // statistics of RecordInputPortLatency. If the lookup gives null, the callback is not run and
  // the caller is not told.
  void RecordWithLocks(uint32_t camera, int64_t frame_number, CameraRecorder::FrameRecordCallback callback) {
    if (CameraRecorder* recorder = FindRecordingCamera(camera)) recorder->RecordWithLocks(frame_number, callback);
  }
  // For callbacks that touch only the frame's record. They may capture locals by reference, as
  // RecordProcessInput does, which reads one right after the call. Such a local needs a default,
  // since the callback is not run while stopped or for an unknown camera.
  template <typename Callback>
  void RecordInFrame(uint32_t camera, int64_t frame_number, const Callback& callback) {
    if (CameraRecorder* recorder = FindRecordingCamera(camera)) recorder->RecordInFrame(frame_number, callback);
  }

  void MakeCameraRecorders(const ProcessingGraph& graph);
  // The common end of IncrementNodeCounter, RecordNodeEventTime, RecordTimedCall and
  // RecordNodeWarning, which differ in the kind, value and start that they fill in. The event
  // comes by value so that it can be moved into the recorder.
  void RecordNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number, NodeEvent event);
  // Can fail, so callers must test the result before use, as RecordNodeInstanceSequencerSignal
  // does, which then stores nothing.
  StatusOr<int64_t> FrameNumberFromRequestId(uint32_t request_id, uint32_t camera);
  std::string DescribeAcceptedReason(uint32_t camera, const RequestAnalyzerRecord& request);
  // The pointer to member picks which uint32_t field of FrameCounters is meant, so one function
  // serves any of them.
  void TraceCounter(uint32_t camera, std::string_view name, uint32_t FrameCounters::* counter) const;
  void SampleRandomSession();

  // Const for the analyzer's whole life, so any thread may read it without a lock.
  const AnalyzerOptions options_;
  CameraPerformanceAnalyzerLite lite_;

  std::atomic<bool> stopped_ = false;          // the session is flushed or dumped
  std::atomic<bool> session_resumes_ = false;  // with the lead's latest request, after a pause
  // Each of these atomics is consistent only by itself: a reader may see a new lead_ and still the
  // old session_resumes_, or the reverse.
  std::atomic<uint32_t> lead_ = UINT32_MAX;    // of the latest request, if any

  // Must stay declared before cameras_. Members are destroyed in reverse order, so the frames go
  // first and their pointers to group keys never outlive the groups.
  NodeGroupTable node_groups_;                            // frame records point into it
  // As the vector does not change once it is filled, FindCamera can walk it without a lock, and
  // the raw pointers it returns hold for the analyzer's lifetime.
  std::vector<std::unique_ptr<CameraRecorder>> cameras_;  // by ascending id; fixed
  NodeLifetimes node_lifetimes_;
  QueueStatistics queue_statistics_;
  SessionEvents session_events_;
  SessionReporter reporter_;

  Mutex sampler_mutex_;
  // Each draw changes the generator's state, so even a thread that only wants a number must hold
  // the mutex.
  std::minstd_rand sampler_ ABSL_GUARDED_BY(sampler_mutex_);
};

}  // namespace rezaz
