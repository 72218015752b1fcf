/*
 * Files what a running camera graph reports about requests, sensor, nodes, ports and lenses into
 * records of single frames, and judges from them which frames were dropped. A call typically
 * informs the lite analyzer, finds the camera's recorder and changes the frame's record in a
 * callback, whose result tells whether the frame is to be retained. Timing that concerns a node as
 * a whole goes to the recorder of its input group instead. Accepting a request links its id to a
 * frame number, which later look-ups by request id rely on. DumpAndReset ends a session: it writes
 * the reports first and empties the recorders afterwards.
 */
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"

#include <sched.h>

#include <algorithm>
#include <map>
#include <optional>
#include <set>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"
#include "rezaz/utils/profiling/analyzer_properties.h"
#include "rezaz/utils/profiling/camera_performance_analyzer_utils.h"
#include "rezaz/utils/profiling/full/drop_summary.h"
#include "rezaz/utils/profiling/full/graph_runner_stats.h"
#include "rezaz/utils/profiling/full/thread_usage.h"

namespace rezaz {
namespace {

constexpr uint32_t kQueuedRecordsPerPort = 16;
constexpr uint32_t kQueuedEventsPerGroup = 64;
// Takes the place of a core number in calls whose times are handed in afterwards, when the core
// that ran them can no longer be asked for.
constexpr int32_t kCpuOfCallerTimedWork = 99;
// Also the index of "watchdog" in kPrefixOfReason, so the two must change together.
constexpr uint32_t kWatchdogReason = 0;
constexpr std::string_view kPrefixOfReason[] = {"watchdog", "fatal-error"};
// One response in 200000 on average. A single camera at 30 frames per second reaches that number
// in a little under two hours.
constexpr double kRandomSessionProbability = 5e-6;  // for each response

// Whether an application has so few requests in flight that frames pass between them. A sensor exposes one while it has
// the next one's settings and the one before is processed. Of several lenses, each has only its own requests, and few
// when it takes over: there only a request without any other tells of the application.
bool SetsThePace(const RequestAnalyzerRecord& request) {
  constexpr int32_t kSteadyStream = 3;
  const bool has_neighbours = request.leader_camera != UINT32_MAX;
  // Without a leader, 2 requests in flight give true and 3 give false. With a leader, 1 gives true
  // and 2 already give false.
  return request.inflight_requests < (has_neighbours ? 2 : kSteadyStream);
}

// The lite analyzer counts these; they belong to no frame. No driver sends them yet.
constexpr std::string_view kSessionIspEvents[] = {"isp_be_hang_recovery", "isp_be_dynamic_boost", "isp_hang_recovery"};

// A track event with the camera and frame as arguments, which a viewer can query; without the tracing SDK, a section
// with both in its name.
class RequestReceivedTrace {
 public:
  // Picks one of the two forms of trace for the whole life of the object. Both conditions must
  // hold for a track event; otherwise the section is made, which ends by itself when section_ is
  // destroyed.
  RequestReceivedTrace(uint32_t camera, int64_t frame_number)
      : is_track_event_(PerfTrace::IsOn(kLevel) && InternalNativeScopedTrace::IsOn()) {
    if (is_track_event_) {
      TRACE_EVENT_BEGIN("camera", "CPA: RecordRequestReceived", "camera_id", camera, "frame_number", frame_number);
    } else {
      section_.emplace(kLevel, [&] {
        return StrCat("CPA: RecordRequestReceived for frame ", frame_number, " for Camera ", camera);
      });
    }
  }
  ~RequestReceivedTrace() {
    if (is_track_event_) InternalNativeScopedTrace::End();
  }

 private:
  static constexpr int kLevel = 5;

  // Remembered from construction, so that the destructor ends a track event exactly if one was
  // begun, even when tracing is switched on or off in between.
  const bool is_track_event_;
  std::optional<PerfTrace> section_;
};

}  // namespace

CameraPerformanceAnalyzerImpl::CameraPerformanceAnalyzerImpl(const ProcessingGraph& graph,
                                                             const GraphConfiguration& configuration,
                                                             const SystemProperties& properties, uint64_t session_id)
    : options_(AnalyzerOptions::Read(properties)),
      lite_(graph, configuration, session_id),
      node_groups_(graph, options_),
      node_lifetimes_(graph),
      queue_statistics_(options_.queue_sample_capacity),
      reporter_(graph, options_,
                {.lite = lite_,
                 .node_groups = node_groups_,
                 .cameras = cameras_,
                 .node_lifetimes = node_lifetimes_,
                 .queue_statistics = queue_statistics_,
                 .session_events = session_events_}),
      sampler_(ToUnixSeconds(Now())) {
  LOG(INFO) << "[CPA] Highest camera id: " << graph.GetHighestCameraId();
  LOG(INFO) << (options_.always_on_recording
                    ? "[CPA] CameraPerformanceAnalyzer will record as many frames as will fit in its ring buffer."
                    : "[CPA] CameraPerformanceAnalyzer will only record frames near drops.");
  // The reporter was given cameras_ while it was still empty. The recorders that it reports on
  // come into being only here.
  MakeCameraRecorders(graph);
  reporter_.LogSuffix();
}

CameraPerformanceAnalyzerImpl::~CameraPerformanceAnalyzerImpl() = default;

// Makes one recorder for each camera of the graph. The queue capacities are worked out once and
// are the same for all cameras; a capacity whose switch is off keeps its default.
void CameraPerformanceAnalyzerImpl::MakeCameraRecorders(const ProcessingGraph& graph) {
  const int64_t start_time = GetCurrentBootTimeNanos();
  // The set drops repeated ids, which would otherwise give a camera two recorders, and puts the
  // recorders in ascending order of id.
  const std::set<uint32_t> ids(graph.GetCameraIds().begin(), graph.GetCameraIds().end());
  CameraRecorder::QueueCapacities capacities;
  if (options_.lockless_payload_timing) {
    for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
      // Each camera's queue is sized for the output ports of the whole graph, not just its own.
      // Two groups with 2 and 3 output ports give 16 * 5 = 80 records for each camera.
      capacities.payload_timing += kQueuedRecordsPerPort * holder->group().output_ports.size();
    }
    LOG(INFO) << "Reserving lockless payload queues for " << ids.size() << " cameras with " << capacities.payload_timing
              << " ports each.";
  }
  if (options_.lockless_node_profiling) {
    // Counted by input groups, not ports: a graph with 10 groups gives 640 events for each camera.
    capacities.events = kQueuedEventsPerGroup * graph.GetInputGroupHolders().size();
    LOG(INFO) << "Reserving lockless event queues for " << ids.size() << " cameras with " << capacities.events
              << " event records each.";
  }
  for (const uint32_t id : ids) cameras_.push_back(std::make_unique<CameraRecorder>(id, options_, capacities));
  if (options_.lockless_node_profiling) {
    LOG(INFO) << "[CPA] Generated lockless node profiling data in "
              << ToDoubleMilliseconds(Nanoseconds(GetCurrentBootTimeNanos() - start_time)) << "ms.";
  }
}

void CameraPerformanceAnalyzerImpl::SetCameraMode(int32_t mode) {
  lite_.SetCameraMode(mode);
  // The call names no camera, so the mode goes to the frame history of each of them.
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
    camera->WithFramesAndData([mode](FrameHistory& frames, PerCameraData&) { frames.SetCameraMode(mode); });
  }
}

void CameraPerformanceAnalyzerImpl::RecordRequestReceived(uint32_t camera, int64_t frame_number) {
  lite_.RecordRequestReceived(camera, frame_number);
  const RequestReceivedTrace trace(camera, frame_number);
  // Read before the frame's record is sought, so that the time spent on reaching the record does
  // not shift the time of arrival.
  const int64_t now = GetCurrentBootTimeNanos();
  RecordInFrame(camera, frame_number, [now](FrameRecord& frame) { frame.request_received_time = now; });
}

// Links the request to its frame, works out whether the request ends a pause of the session, and
// then lets the drop logic judge the frame with that knowledge. For a camera without a recorder,
// the lite analyzer and the session events still learn of the request.
void CameraPerformanceAnalyzerImpl::RecordRequestAccepted(uint32_t camera, int64_t frame_number,
                                                          RequestAnalyzerRecord request) {
  lite_.RecordRequestAccepted(camera, frame_number, request);
  session_events_.RecordRequest(request.framework_request_id, request.throttling_severity);
  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) return;
  // Stored apart from the frame's record and ahead of it, so that FrameNumberFromRequestId finds
  // the number even if the callback further down does not run because the frame has no record.
  recorder->WithData([&](PerCameraData& data) { data.FrameOfRequest(request.framework_request_id) = frame_number; });

  const PerfTrace trace(5, [&] {
    return StrCat("CPA: RecordRequestAccepted for frame ", frame_number, " for Camera ", camera, " (",
                  DescribeAcceptedReason(camera, request), ")");
  });
  // A pause is that of the whole session, and the lead gets each request first. A camera whose pictures nobody awaits
  // may still be busy with the request before. A new lead has no other request, though the session streams on.
  if (Leads(request, camera)) {
    // The exchange stores the new lead and yields the old one in a single step. If camera 0 led
    // and camera 2 now sends its only request, lead_before is 0 and this is no resumption. The
    // next lone request of camera 2 finds itself as the lead before and counts as one.
    const uint32_t lead_before = lead_.exchange(camera);
    session_resumes_ = (lead_before == camera || lead_before == UINT32_MAX) && ResumesFromIdle(request, camera);
  }
  // A camera that does not lead finds in session_resumes_ what the latest request of a lead has
  // left there. This is why the lead must get each request first.
  const bool follows_pause = SetsThePace(request) || session_resumes_;
  const int64_t now = GetCurrentBootTimeNanos();
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.request_accepted_time = now;
    // The request is moved from here, so whatever else needs it has to come earlier, as the
    // computation of follows_pause does. The frame must hold it before OnRequestAccepted looks at
    // the frame.
    frame.request = std::move(request);
    return data.drops.OnRequestAccepted(frame, follows_pause);
  });
}

// Words the reason for the trace of RecordRequestAccepted. Where an image was returned, its
// request id is translated into a frame number of the same camera.
std::string CameraPerformanceAnalyzerImpl::DescribeAcceptedReason(uint32_t camera,
                                                                  const RequestAnalyzerRecord& request) {
  switch (request.accepted_reason) {
    case AcceptedReason::kReceivedRequest: return "ReceivedRequest";
    case AcceptedReason::kShutterOccurred: return StrCat("ShutterOccurred for frame ", request.shutter_frame);
    case AcceptedReason::kImageReturnedToFramework:
      // A request that is not known on this camera shows as frame -1; a trace is no reason to
      // fail.
      return StrCat("ImageReturnedToFramework for frame ",
                    FrameNumberFromRequestId(request.returned_image_request, camera).value_or(-1));
    case AcceptedReason::kFlushOccurred: return "FlushOccurred";
    default: return "Unknown";
  }
}

// Looks up the number that RecordRequestAccepted stored for this camera. The two failures can be
// told apart: an unknown camera gives a failed precondition, and a request without an entry gives
// an internal error.
StatusOr<int64_t> CameraPerformanceAnalyzerImpl::FrameNumberFromRequestId(uint32_t request_id, uint32_t camera) {
  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) {
    return FailedPreconditionErrorBuilder() << "[CPA] FrameNumberFromRequestId called with "
                                            << "invalid camera id " << camera;
  }
  // The lambda returns a copy of the entry, so nothing in the camera's data is touched after
  // WithData has returned.
  const std::optional<int64_t> frame_number =
      recorder->WithData([&](PerCameraData& data) { return data.FrameOfRequest(request_id); });
  if (frame_number.has_value()) return *frame_number;
  return InternalError(StrCat("[CPA] Failed to lookup frame number for request ", request_id, " on camera ", camera));
}

void CameraPerformanceAnalyzerImpl::RecordLateConfiguration(uint32_t camera, int64_t frame_number,
                                                            LateConfigurationStage stage, uint32_t cause) {
  // Leaves before the locks are taken, as a configuration that was not late has nothing to record.
  if (stage == LateConfigurationStage::kNone) return;
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    // The exemption is tested first. An exempt request never reaches OnLateConfiguration, and its
    // frame is not retained on this account.
    return !lite_.IsDropExempt(frame.request.framework_request_id) &&
           data.drops.OnLateConfiguration(frame, stage, cause, post);
  });
}

// Stores the times of a frame's start and lets the drop logic compare its counter with the one
// before. The effects on other cameras are kept out of the callback: those that share the sensor
// are told before it, and all others learn afterwards that a neighbour has started.
void CameraPerformanceAnalyzerImpl::RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter,
                                                       int64_t start_of_exposure, int64_t end_of_exposure,
                                                       int64_t shutter_time) {
  const PerfTrace trace(5, [&] { return StrCat("CPA: Record Start of Frame ", frame_number, " for Camera ", camera); });
  // Takes in the queued records of all cameras, not just this one, so that a camera which gets no
  // starts of its own does not let its queue fill up.
  for (const std::unique_ptr<CameraRecorder>& recorder : cameras_) recorder->PersistLocklessQueues();
  lite_.RecordStartOfFrame(camera, frame_number, event_counter, start_of_exposure, end_of_exposure, shutter_time);
  // Must follow the call to lite_, since TraceCounter reads the counters that lite_ keeps. Placed
  // earlier, the trace would lag by one start.
  TraceCounter(camera, "_num_requests", &FrameCounters::frames);
  TraceCounter(camera, "_num_sensor_drops", &FrameCounters::sensor_drops);

  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) return;
  // Cameras on one sensor share its counter. If cameras 0 and 1 do so, frames of camera 0 advance
  // the counter that camera 1 saw last, and camera 1 would later take them for drops of its own.
  // So its remembered counter is discarded.
  for (const uint32_t peer : lite_.GetSensorPeers(camera)) {
    FindCamera(peer)->WithData([](PerCameraData& data) { data.drops.ForgetEventCounter(); });
  }
  // Both stay false if there is no record of the frame, as the callback is then not run. They
  // carry its outcome to the steps that follow.
  bool is_recorded = false, has_started = false;
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    is_recorded = true;
    frame.start_of_exposure_time = start_of_exposure;
    frame.end_of_exposure_time = end_of_exposure;
    frame.shutter_time = shutter_time;
    // Unlike in RecordLateConfiguration, an exempt request is not held back here. The drop logic
    // gets the exemption as an argument and so still sees the event counter.
    const bool retain =
        data.drops.OnStartOfFrame(frame, event_counter, lite_.IsDropExempt(frame.request.framework_request_id), post);
    has_started = frame.has_started;
    return retain;
  });
  if (has_started) {
    // Done after the callback has returned, so that the locks of this camera are not held while
    // the data of another are entered.
    for (const std::unique_ptr<CameraRecorder>& other : cameras_) {
      if (other.get() != recorder) other->WithData([](PerCameraData& data) { data.drops.OnNeighbourStarted(); });
    }
  }
  if (is_recorded) return;
  // Even without a record, the drop logic is given the number and counter of this start, so that
  // the sensor's count does not pass by unnoticed.
  recorder->WithData([&](PerCameraData& data) { data.drops.SkipStartOfFrame(frame_number, event_counter); });
}

void CameraPerformanceAnalyzerImpl::RecordPreviewUpdate(uint32_t camera, int64_t frame_number) {
  lite_.RecordPreviewUpdate(camera, frame_number);
  const int64_t now = GetCurrentBootTimeNanos();
  // Several updates may come for one frame, and the latest counts. Updates stamped 100 and then
  // 90, from threads that overtook each other, leave 100.
  RecordInFrame(camera, frame_number,
                [now](FrameRecord& frame) { frame.preview_update_time = std::max(frame.preview_update_time, now); });
}

// Closes the frame with the time, the metadata sizes and the reason of the response, and lets the
// drop logic decide whether it was a drop.
void CameraPerformanceAnalyzerImpl::RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,
                                                            const MetadataSizes& sizes) {
  const PerfTrace trace(5, [&] { return StrCat("CPA: Record Framework Response for Camera ", camera); });
  lite_.RecordFrameworkResponse(camera, frame_number, reason, sizes);
  TraceCounter(camera, "_num_framework_drops", &FrameCounters::framework_drops);
  // Queued records of this camera are taken in before the frame is judged below, so that they are
  // not missing from it.
  if (CameraRecorder* recorder = FindCamera(camera)) recorder->PersistLocklessQueues();

  const int64_t now = GetCurrentBootTimeNanos();
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    // The time and sizes are set before the frame is passed to the drop logic and to AddResponse,
    // which both receive the whole record.
    frame.framework_response_time = now;
    frame.metadata_sizes = sizes;
    const bool retain = data.drops.OnFrameworkResponse(frame, reason, post);
    data.AddResponse(frame);
    // Asked after OnFrameworkResponse, so that trouble which this very response reveals already
    // rules the session out. The sampling is left to a post action, because it takes a mutex of
    // its own and may set off a trace.
    if (!data.drops.saw_frequent_drops()) post.Add([this] { SampleRandomSession(); });
    return retain;
  });
}

void CameraPerformanceAnalyzerImpl::TraceCounter(uint32_t camera, std::string_view name,
                                                 uint32_t FrameCounters::* counter) const {
  if (!IsCameraTraceOn()) return;
  const std::optional<FrameCounters> counters = lite_.GetCounters(camera);
  // The unary star binds more tightly than .*, so this reads the chosen member of the counters
  // inside the optional. A camera without counters shows as -1, which a real count, being
  // unsigned, cannot be.
  SetTraceCounter(StrCat("cam_", camera, name), counters.has_value() ? int64_t{*counters.*counter} : -1);
}

// Traces of sessions without trouble, to compare the others with.
void CameraPerformanceAnalyzerImpl::SampleRandomSession() {
  {
    // Responses of several cameras may draw from the one generator at once. The lock covers just
    // the draw and is released before the trigger is activated.
    MutexLock lock(sampler_mutex_);
    if (!std::bernoulli_distribution(kRandomSessionProbability)(sampler_)) return;
  }
  ActivateTraceTrigger("android.hardware.camera.random-camera-sessions");
}

void CameraPerformanceAnalyzerImpl::RecordTuning(uint32_t camera, int64_t frame_number, uint32_t sensor_mode) {
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) { frame.sensor_mode = sensor_mode; });
}

void CameraPerformanceAnalyzerImpl::RecordSensorDuration(uint32_t camera, int64_t frame_number, int64_t duration_ns) {
  lite_.RecordSensorDuration(camera, frame_number, duration_ns);
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.sensor_duration = duration_ns;
    data.sensor_durations.Add(duration_ns);
    // A duration by itself is no reason to retain the frame. It is also added to the camera's own
    // statistics, which do not depend on the frame being retained.
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::RecordSensorStreamState(uint32_t camera, uint32_t state, uint64_t time) {
  if (CameraRecorder* recorder = FindCamera(camera)) {
    // A change of the stream state comes without a frame number, so it is kept with the camera.
    recorder->WithData([&](PerCameraData& data) { data.AddSensorStreamEvent({state, time}); });
  }
}

void CameraPerformanceAnalyzerImpl::RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number,
                                                    IspErrorRecord error) {
  // Tested before lite_ is called, so with the switch off neither analyzer gets errors or events
  // of the image signal processor.
  if (!options_.isp_profiling) return;
  // The lite analyzer has to be served first, as the error is moved into the frame's record below.
  lite_.RecordIspEntity(camera, entity, frame_number, error);
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.isp_errors.Add({data.GetIspEntity(entity), std::move(error)});
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::RecordIspEvent(uint32_t camera, std::string_view entity, int64_t frame_number,
                                                   IspEventRecord event) {
  if (!options_.isp_profiling) return;
  lite_.RecordIspEvent(camera, entity, frame_number, event);
  // Stands after the call to lite_, which must still count such an event, and before the search
  // for a frame. An "isp_hang_recovery" ends here.
  if (std::ranges::find(kSessionIspEvents, event.name) != std::end(kSessionIspEvents)) return;
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.isp_events.Add({data.GetIspEntity(entity), std::move(event)});
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::RecordActuatorData(uint32_t camera, int64_t frame_number,
                                                       const LensMovementRecord& movement) {
  if (!options_.lens_profiling) return;
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) { frame.lens_movement = movement; });
}

void CameraPerformanceAnalyzerImpl::RecordAutoFocusMetaData(uint32_t camera, int64_t frame_number,
                                                            Span<const ActuatorSample> samples) {
  if (!options_.lens_profiling) return;
  // The samples are copied, because the span's memory belongs to the caller. An earlier call for
  // the same frame is replaced, not extended: 3 samples followed by 2 leave 2.
  RecordInFrame(camera, frame_number,
                [&](FrameRecord& frame) { frame.actuator_samples.assign(samples.begin(), samples.end()); });
}

void CameraPerformanceAnalyzerImpl::RecordAutoFocusData(uint32_t camera, int64_t frame_number,
                                                        Span<const BufferedMotionSample> gyro) {
  if (!options_.lens_profiling) return;
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) { frame.gyro_samples.assign(gyro.begin(), gyro.end()); });
}

void CameraPerformanceAnalyzerImpl::RecordOisData(uint32_t camera, int64_t frame_number,
                                                  const LensPositionRecord& position) {
  if (!options_.lens_profiling) return;
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) { frame.lens_position = position; });
}

void CameraPerformanceAnalyzerImpl::RecordOisSamples(uint32_t camera, int64_t frame_number,
                                                     Span<const OisSample> samples) {
  if (!options_.lens_profiling) return;
  RecordInFrame(camera, frame_number,
                [&](FrameRecord& frame) { frame.ois_samples.assign(samples.begin(), samples.end()); });
}

void CameraPerformanceAnalyzerImpl::RecordMulticamData(uint32_t logical_camera, uint32_t framework_request_id,
                                                       Span<const ActivationVote> votes,
                                                       const ActivationVotes* stored_votes,
                                                       Span<const ConsolidatedActivation> activations,
                                                       const std::optional<MulticamZoomSample>& zoom) {
  if (CameraRecorder* recorder = FindCamera(logical_camera)) {
    // Keyed by the framework's request id and not by a frame number, so the data are taken whether
    // or not a frame is on record.
    recorder->multicam().Record(framework_request_id, votes, stored_votes, activations, zoom);
  }
}

// Hands over the work itself, not a time, so that node_lifetimes_ can surround it with its
// measurement. GetNodeStartDuration reads the same step back by the node's name.
Status CameraPerformanceAnalyzerImpl::RecordNodeStart(std::string_view node_name, absl::FunctionRef<Status()> start) {
  return node_lifetimes_.Record(node_name, NodeLifetimes::Step::kStart, start);
}

Status CameraPerformanceAnalyzerImpl::RecordNodeStop(std::string_view node_name, absl::FunctionRef<Status()> stop) {
  return node_lifetimes_.Record(node_name, NodeLifetimes::Step::kStop, stop);
}

std::optional<Duration> CameraPerformanceAnalyzerImpl::GetNodeStartDuration(std::string_view node_name) const {
  return node_lifetimes_.GetDuration(node_name, NodeLifetimes::Step::kStart);
}

std::optional<Duration> CameraPerformanceAnalyzerImpl::GetNodeStopDuration(std::string_view node_name) const {
  return node_lifetimes_.GetDuration(node_name, NodeLifetimes::Step::kStop);
}

// Counts how often the calling thread gave up its core during the work, as the difference of two
// readings: 120 before and 123 after give 3. The work must therefore run on this thread. Nothing
// is recorded here, since the group is known only from the holder that the work returns.
std::pair<NodeInputGroupHolder*, int64_t> CameraPerformanceAnalyzerImpl::MeasureVoluntaryContextSwitches(
    absl::FunctionRef<NodeInputGroupHolder*()> work) {
  const int64_t before = GetThreadUsage(GetCurrentBootTimeNanos()).voluntary_switches;
  NodeInputGroupHolder* holder = work();
  return {holder, GetThreadUsage(GetCurrentBootTimeNanos()).voluntary_switches - before};
}

void CameraPerformanceAnalyzerImpl::RecordVoluntaryContextSwitches(const NodeInputGroupKeyView& key,
                                                                   uint32_t wake_value, int64_t switches) {
  // Without a switch the thread did not have to wait, so there is no wait to record.
  if (switches > 0) node_groups_.Get(key).RecordWait(wake_value);
}

void CameraPerformanceAnalyzerImpl::RecordInputGroupReady(const NodeInputGroupKeyView& key, std::string_view last_port,
                                                          uint32_t reason) {
  // No frame is named here, so the moment is kept with the input group. RecordProcessInput reaches
  // the same recorder through the same key.
  node_groups_.Get(key).RecordReady(last_port);
}

void CameraPerformanceAnalyzerImpl::RecordSerializationStart(const NodeInputGroupKeyView& key) {
  node_groups_.Get(key).RecordSerializationStart();
}

void CameraPerformanceAnalyzerImpl::RecordSerializationStop(const NodeInputGroupKeyView& key) {
  node_groups_.Get(key).RecordSerializationStop();
}

void CameraPerformanceAnalyzerImpl::RecordQueuePush(std::string_view queue, QueuePushKind kind,
                                                    const QueuePushRecord& push) {
  queue_statistics_.RecordPush(queue, kind, push);
}

// Runs the work, measures it and files the call twice: with its input group, and with the frame
// that the work turns out to have handled. The caller gets the status of the work unchanged.
Status CameraPerformanceAnalyzerImpl::RecordProcessInput(const NodeInputGroupKeyView& key,
                                                         std::optional<uint8_t> metric,
                                                         absl::FunctionRef<StatusOr<int64_t>()> work) {
  const int64_t start_time = GetCurrentBootTimeNanos();
  const ThreadUsage usage_before = GetThreadUsage(start_time);
  const StatusOr<int64_t> frame_number = work();
  // Read before the thread's usage is asked for again, so that this second reading does not
  // lengthen the measured call.
  const int64_t end_time = GetCurrentBootTimeNanos();

  NodeGroupRecorder& group = node_groups_.Get(key);
  NodeTimingEntry call = group.RecordCall(start_time, end_time, GetThreadUsage(end_time) - usage_before);
  // The core on which the thread is now. If the thread was moved during the work, an earlier core
  // is not seen.
  call.cpu = sched_getcpu();
  // Work that failed or names a negative frame still counts for its group, but there is no frame
  // to file it with.
  if (frame_number.ok() && *frame_number >= 0) {
    // Remains 0 if the frame has no record or was never accepted, and then no delay is noted
    // below. For a frame accepted at 100 ms whose work starts at 112 ms, the group gets 12 ms.
    int64_t accepted_time = 0;
    RecordInFrame(key.camera_id, *frame_number, [&](FrameRecord& frame) {
      frame.node_calls.Add(call);
      accepted_time = frame.request_accepted_time;
    });
    if (accepted_time > 0) group.RecordStartAfterAcceptance(start_time - accepted_time);
  }
  // Failed work is sampled as well, for the time was spent all the same.
  if (metric.has_value()) lite_.RecordMetricSample(key, *metric, Nanoseconds(end_time - start_time));
  return frame_number.status();
}

// Files a call that its caller has timed. In contrast to RecordProcessInput, it goes to the frame
// alone and is not passed to the group's RecordCall.
void CameraPerformanceAnalyzerImpl::RecordNodeProcessTimes(const NodeProcessTimes& times) {
  if (times.frame_number < 0) return;
  // The frame keeps a pointer to the key, so it must not point into the caller's view, which may
  // end with this call. Intern supplies a key that node_groups_ holds. Work ready at 100 and
  // started at 130 has a queue latency of 30.
  const NodeTimingEntry call = {.key = &node_groups_.Intern(times.key).key(),
                                .start_time = times.start_time,
                                .end_time = times.end_time,
                                .queue_latency = times.start_time - times.ready_time,
                                .cpu = kCpuOfCallerTimedWork};
  RecordInFrame(times.key.camera_id, times.frame_number, [&](FrameRecord& frame) { frame.node_calls.Add(call); });
}

void CameraPerformanceAnalyzerImpl::RecordNodeInstanceSequencerSignal(const NodeInputGroupKeyView& signalling,
                                                                      uint32_t signalling_request, uint64_t time,
                                                                      const NodeInputGroupKeyView& waiting,
                                                                      int64_t waiting_request) {
  // Cameras number their frames separately, so each request is translated with the camera of its
  // own group. One request may be frame 12 on one camera and frame 9 on another.
  const StatusOr<int64_t> signalling_frame = FrameNumberFromRequestId(signalling_request, signalling.camera_id);
  const StatusOr<int64_t> waiting_frame = FrameNumberFromRequestId(waiting_request, waiting.camera_id);
  if (!signalling_frame.ok() || !waiting_frame.ok()) {
    const auto failure = [](const StatusOr<int64_t>& frame) { return frame.ok() ? "" : frame.status().ToString(); };
    // The waiting camera's request may not have entered its graph yet.
    LOG(INFO) << "Skipping RecordNodeInstanceSequencerSignal. Unable to convert to "
              << "frame number: " << failure(signalling_frame) << " " << failure(waiting_frame);
    return;
  }
  const FrameRecord::SequencerSignal signal = {.signalling_group = &node_groups_.Intern(signalling).key(),
                                               .time = time,
                                               .waiting_group = &node_groups_.Intern(waiting).key(),
                                               .waiting_frame = *waiting_frame};
  // The signal is filed with the frame that gave it. The waiting frame appears in it as a number
  // and needs no record of its own.
  RecordInFrame(signalling.camera_id, *signalling_frame,
                [&](FrameRecord& frame) { frame.sequencer_signals.Add(signal); });
}

void CameraPerformanceAnalyzerImpl::RecordPortDrop(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                                   std::string_view port_name, uint64_t port_id, bool dropped) {
  if (node_name.empty()) {
    // Logged once in 5 seconds at most, as a port may drop at every frame. The drop itself is
    // recorded below regardless.
    LOG_EVERY_N_SEC(WARNING, 5) << "[CPA] port: " << port_name
                                << "is recorded as dropped, but with no associated node. Please associate this port "
                                   "with a node, or do not generate any output on this port if it is actually intended "
                                   "to be disabled.";
  }
  if (CameraRecorder* recorder = FindRecordingCamera(camera)) {
    recorder->RecordPortDrop(frame_number, {port_id, GetCurrentBootTimeNanos(), dropped});
  }
}

void CameraPerformanceAnalyzerImpl::RecordPortOutput(uint32_t camera, int64_t frame_number, std::string_view node_name,
                                                     std::string_view port_name, uint64_t port_id, bool failed) {
  if (CameraRecorder* recorder = FindRecordingCamera(camera)) {
    recorder->RecordPortOutput(frame_number, {port_id, GetCurrentBootTimeNanos(), failed});
  }
}

void CameraPerformanceAnalyzerImpl::RecordPortDropAndOutput(uint32_t camera, int64_t frame_number,
                                                            std::string_view node_name, std::string_view port_name,
                                                            uint64_t port_id, bool dropped, bool failed) {
  // Handles just the plain case itself. With lockless queues, or without a node name, the base
  // class's version takes over.
  if (options_.lockless_payload_timing || node_name.empty()) {
    return CameraPerformanceAnalyzer::RecordPortDropAndOutput(camera, frame_number, node_name, port_name, port_id,
                                                              dropped, failed);
  }
  // One time and one visit to the frame serve both records, so the send and the output of a port
  // carry the same time.
  const int64_t now = GetCurrentBootTimeNanos();
  RecordInFrame(camera, frame_number, [&](FrameRecord& frame) {
    frame.port_sends.Add({port_id, now, dropped});
    frame.port_outputs.Add({port_id, now, failed});
  });
}

void CameraPerformanceAnalyzerImpl::RecordInputPortLatency(uint32_t camera, int64_t frame_number, uint64_t port_id,
                                                           int64_t used_slack) {
  // The slack is kept twice: with the frame, to explain this one, and by port with the camera, to
  // sum up all of its frames.
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.input_port_latencies.Add({port_id, used_slack});
    data.input_port_slack[port_id].Add(used_slack);
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::IncrementNodeCounter(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                         std::string_view name, uint64_t value) {
  RecordNodeEvent(key, frame_number,
                  {.name = std::string(name), .kind = NodeEvent::Kind::kCounter, .value = static_cast<int64_t>(value)});
  if (IsCameraTraceOn()) SetTraceCounter(StrCat(key.node_name, ":", key.group_name, "::", name), frame_number);
}

void CameraPerformanceAnalyzerImpl::RecordNodeEventTime(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                        std::string_view name, int64_t time) {
  RecordNodeEvent(key, frame_number, {.name = std::string(name), .kind = NodeEvent::Kind::kEventTime, .value = time});
}

void CameraPerformanceAnalyzerImpl::RecordTimedCall(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    std::string_view name, int64_t start, int64_t end) {
  RecordNodeEvent(
      key, frame_number,
      {.name = std::string(name), .kind = NodeEvent::Kind::kDuration, .value = end - start, .start = start});
}

void CameraPerformanceAnalyzerImpl::RecordNodeWarning(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                      std::string_view name, Duration duration) {
  // The same kind of event as in RecordTimedCall, but with the start left at its default, since
  // the caller gives only a length.
  RecordNodeEvent(
      key, frame_number,
      {.name = std::string(name), .kind = NodeEvent::Kind::kDuration, .value = ToInt64Nanoseconds(duration)});
}

void CameraPerformanceAnalyzerImpl::InjectNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    std::string_view name) {
  // An event without a time of its own gets the moment of the call.
  RecordNodeEventTime(key, frame_number, name, GetCurrentBootTimeNanos());
}

void CameraPerformanceAnalyzerImpl::RecordNodeEvent(const NodeInputGroupKeyView& key, int64_t frame_number,
                                                    NodeEvent event) {
  if (CameraRecorder* recorder = FindRecordingCamera(key.camera_id)) {
    recorder->RecordNodeEvent(frame_number, node_groups_.Get(key), std::move(event));
  } else if (!options_.lockless_node_profiling) {
    // With no recorder to take it, the event is lost, but its name is still counted for the group.
    // Lockless profiling leaves out this count too.
    node_groups_.Get(key).CountName(event.name);
  }
}

CameraPerformanceDataFile CameraPerformanceAnalyzerImpl::ConvertToProto() { return reporter_.ConvertToProto(); }

void CameraPerformanceAnalyzerImpl::DumpGraphRunnerStats(std::ostream& out) {
  WriteGraphRunnerStats(node_groups_.GetStats(), out);
}

// Logs the frames that still wait for a signal, and outside of user builds also writes both
// reports. It resets nothing, so the session can go on.
void CameraPerformanceAnalyzerImpl::DumpUnsignaledFrames(uint32_t reason) {
  // Set before the report is written, and kept until DumpAndReset clears it, so that a later
  // report of the same session has it too.
  if (reason == kWatchdogReason) reporter_.SetWatchdogFired(true);
  LOG(ERROR) << "============= Begin dumping unsignaled frames =============";
  reporter_.LogUnsignaledFrames();
  LOG(ERROR) << "============= Done dumping unsignaled frames ==============";
  if (options_.user_build) return;

  // Reason 1 gives "fatal-error". Reasons beyond the table, from 2 on, write the report with an
  // empty prefix.
  reporter_.WriteProtoToDisk(reason < std::size(kPrefixOfReason) ? kPrefixOfReason[reason] : "");
  if (const Status status = reporter_.WriteMulticamProtoToDisk(); !status.ok()) {
    LOG(ERROR) << "[CPA] Not able to write Multicam CPA to disk: " << status;
  }
}

// Ends a session: sums up the drops, writes the reports that are due, and then clears the
// recorders for the next session. The analyzer itself lives on with its options and recorders.
void CameraPerformanceAnalyzerImpl::DumpAndReset() {
  // Stays set until the last line, so that it spans both the reading of the records and their
  // reset.
  stopped_ = true;
  LOG(INFO) << "[CPA] Dump and reset";
  std::map<uint32_t, ScopeDropStatistics> drops;
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
    // The sums are taken now because the reset below clears the recorders that they come from.
    drops[camera->id()] = camera->WithData([](PerCameraData& data) { return data.drops.segments().Sum(); });
  }
  // Logs the summaries and also yields the verdict that decides on a report below.
  const bool high_drop_rate = LogDropSummaries(drops);

  const bool write_to_disk = kWritePerformanceReports.Get();
  // The property comes first: if it is set and the drop rate is high as well, one report is
  // written, named after the end of the session.
  if (write_to_disk) {
    LOG(INFO) << "[CPA] Saving output due to session end";
    reporter_.WriteProtoToDisk("session-ended");
  } else if (high_drop_rate && !options_.user_build) {
    LOG(WARNING) << "[CPA] Saving output due to high drop rate";
    reporter_.WriteProtoToDisk("high-drop-rate");
  }
  // Does not depend on the drop rate. A session without drops on a userdebug build writes no
  // performance report unless asked to, but does write this one.
  if (write_to_disk || !options_.user_build) {
    const Status status = reporter_.WriteMulticamProtoToDisk();
    if (!status.ok()) LOG(ERROR) << "[CPA] Not able to write multicam proto to disk: " << status;
  }

  // Must come after the reports, which are made from these recorders.
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) camera->Reset();
  session_events_.Reset();
  lite_.DumpAndReset();
  // Cleared after the last report of the session, so that the next one does not start with the
  // watchdog mark of this one.
  reporter_.SetWatchdogFired(false);
  reporter_.LogSuffix();
  LOG(INFO) << "[CPA] Dump and reset completed";
  stopped_ = false;
}

}  // namespace rezaz
