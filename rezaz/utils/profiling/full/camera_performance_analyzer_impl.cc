// Set-up, and the timeline of each frame. See also ..._nodes.cc and ..._reports.cc.
#include "rezaz/utils/profiling/full/camera_performance_analyzer_impl.h"

#include <algorithm>
#include <optional>
#include <set>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/camera_performance_data.pb.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/node/node_input_group_holder.h"
#include "rezaz/utils/profiling/full/graph_description.h"

namespace rezaz {
namespace {

constexpr uint32_t kQueuedRecordsPerPort = 16;
constexpr uint32_t kQueuedEventsPerGroup = 64;
constexpr double kRandomSessionProbability = 5e-6;  // for each response

// The lite analyzer counts these; they belong to no frame.
constexpr std::string_view kSessionIspEvents[] = {"isp_be_hang_recovery", "isp_be_dynamic_boost", "isp_hang_recovery"};

// A track event with the camera and frame as arguments, which a viewer can query; without the tracing SDK, a section
// with both in its name.
class RequestReceivedTrace {
 public:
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

  const bool is_track_event_;
  std::optional<PerfTrace> section_;
};

}  // namespace

CameraPerformanceAnalyzerImpl::CameraPerformanceAnalyzerImpl(const ProcessingGraph& graph,
                                                             const GraphConfiguration& configuration,
                                                             SystemProperties& properties, uint64_t session_id)
    : properties_(properties),
      options_(AnalyzerOptions::Read(properties)),
      lite_(graph, configuration, session_id),
      node_groups_(graph, options_),
      node_lifetimes_(graph),
      queue_statistics_(options_.queue_sample_capacity),
      memory_metrics_(options_.memory_metrics ? MemoryMetricsTracker::Make() : nullptr),
      graph_(std::make_unique<GraphRepresentation>(DescribeGraph(graph))),
      sampler_(ToUnixSeconds(Now())) {
  LOG(INFO) << "[CPA] Highest camera id: " << graph.GetHighestCameraId();
  LOG(INFO) << (options_.always_on_recording
                    ? "[CPA] CameraPerformanceAnalyzer will record as many frames as will fit in its ring buffer."
                    : "[CPA] CameraPerformanceAnalyzer will only record frames near drops.");
  MakeCameraRecorders(graph);
  LogReportSuffix();
}

CameraPerformanceAnalyzerImpl::~CameraPerformanceAnalyzerImpl() = default;

void CameraPerformanceAnalyzerImpl::MakeCameraRecorders(const ProcessingGraph& graph) {
  const int64_t start_time = GetCurrentBootTimeNanos();
  const std::set<uint32_t> ids(graph.GetCameraIds().begin(), graph.GetCameraIds().end());
  CameraRecorder::QueueCapacities capacities;
  if (options_.lockless_payload_timing) {
    for (const std::shared_ptr<NodeInputGroupHolder>& holder : graph.GetInputGroupHolders()) {
      capacities.payload_timing += kQueuedRecordsPerPort * holder->group().output_ports.size();
    }
    LOG(INFO) << "Reserving lockless payload queues for " << ids.size() << " cameras with " << capacities.payload_timing
              << " ports each.";
  }
  if (options_.lockless_node_profiling) {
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
  for (const std::unique_ptr<CameraRecorder>& camera : cameras_) {
    camera->WithFramesAndData([mode](FrameHistory& frames, PerCameraData&) { frames.SetCameraMode(mode); });
  }
}

void CameraPerformanceAnalyzerImpl::RecordRequestReceived(uint32_t camera, int64_t frame_number) {
  lite_.RecordRequestReceived(camera, frame_number);
  const RequestReceivedTrace trace(camera, frame_number);
  const int64_t now = GetCurrentBootTimeNanos();
  RecordInFrame(camera, frame_number, [now](FrameRecord& frame) { frame.request_received_time = now; });
}

void CameraPerformanceAnalyzerImpl::RecordRequestAccepted(uint32_t camera, int64_t frame_number,
                                                          RequestAnalyzerRecord request) {
  lite_.RecordRequestAccepted(camera, frame_number, request);
  session_events_.RecordRequest(request.framework_request_id, request.throttling_severity);
  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) return;
  recorder->WithData([&](PerCameraData& data) { data.FrameOfRequest(request.framework_request_id) = frame_number; });

  const PerfTrace trace(5, [&] {
    return StrCat("CPA: RecordRequestAccepted for frame ", frame_number, " for Camera ", camera, " (",
                  DescribeAcceptedReason(camera, request), ")");
  });
  const int64_t now = GetCurrentBootTimeNanos();
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions&) {
    frame.request_accepted_time = now;
    frame.request = std::move(request);
    return data.drops.OnRequestAccepted(frame);
  });
}

std::string CameraPerformanceAnalyzerImpl::DescribeAcceptedReason(uint32_t camera,
                                                                  const RequestAnalyzerRecord& request) {
  switch (request.accepted_reason) {
    case AcceptedReason::kReceivedRequest: return "ReceivedRequest";
    case AcceptedReason::kShutterOccurred: return StrCat("ShutterOccurred for frame ", request.shutter_frame);
    case AcceptedReason::kImageReturnedToFramework:
      return StrCat("ImageReturnedToFramework for frame ",
                    FrameNumberFromRequestId(request.returned_image_request, camera).value_or(-1));
    case AcceptedReason::kFlushOccurred: return "FlushOccurred";
    default: return "Unknown";
  }
}

StatusOr<int64_t> CameraPerformanceAnalyzerImpl::FrameNumberFromRequestId(uint32_t request_id, uint32_t camera) {
  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) {
    return FailedPreconditionErrorBuilder() << "[CPA] FrameNumberFromRequestId called with "
                                            << "invalid camera id " << camera;
  }
  const std::optional<int64_t> frame_number =
      recorder->WithData([&](PerCameraData& data) { return data.FrameOfRequest(request_id); });
  if (frame_number.has_value()) return *frame_number;
  return InternalError(StrCat("[CPA] Failed to lookup frame number for request ", request_id, " on camera ", camera));
}

void CameraPerformanceAnalyzerImpl::RecordLateConfiguration(uint32_t camera, int64_t frame_number,
                                                            LateConfigurationStage stage, uint32_t cause) {
  if (stage == LateConfigurationStage::kNone) return;
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    return !lite_.IsDropExempt(frame.request.framework_request_id) &&
           data.drops.OnLateConfiguration(frame, stage, cause, post);
  });
}

void CameraPerformanceAnalyzerImpl::RecordStartOfFrame(uint32_t camera, int64_t frame_number, int64_t event_counter,
                                                       int64_t start_of_exposure, int64_t end_of_exposure,
                                                       int64_t shutter_time) {
  const PerfTrace trace(5, [&] { return StrCat("CPA: Record Start of Frame ", frame_number, " for Camera ", camera); });
  for (const std::unique_ptr<CameraRecorder>& recorder : cameras_) recorder->PersistLocklessQueues();
  lite_.RecordStartOfFrame(camera, frame_number, event_counter, start_of_exposure, end_of_exposure, shutter_time);
  TraceCounter(camera, "_num_requests", &FrameCounters::frames);
  TraceCounter(camera, "_num_sensor_drops", &FrameCounters::sensor_drops);

  CameraRecorder* recorder = FindCamera(camera);
  if (recorder == nullptr) return;
  for (const uint32_t peer : lite_.GetSensorPeers(camera)) {
    FindCamera(peer)->WithData([](PerCameraData& data) { data.drops.ForgetEventCounter(); });
  }
  bool is_recorded = false;
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    is_recorded = true;
    frame.start_of_exposure_time = start_of_exposure;
    frame.end_of_exposure_time = end_of_exposure;
    frame.shutter_time = shutter_time;
    return data.drops.OnStartOfFrame(frame, event_counter, lite_.IsDropExempt(frame.request.framework_request_id),
                                     post);
  });
  if (is_recorded) return;
  recorder->WithData([&](PerCameraData& data) { data.drops.SkipStartOfFrame(frame_number, event_counter); });
}

void CameraPerformanceAnalyzerImpl::RecordPreviewUpdate(uint32_t camera, int64_t frame_number) {
  lite_.RecordPreviewUpdate(camera, frame_number);
  const int64_t now = GetCurrentBootTimeNanos();
  RecordInFrame(camera, frame_number,
                [now](FrameRecord& frame) { frame.preview_update_time = std::max(frame.preview_update_time, now); });
}

void CameraPerformanceAnalyzerImpl::RecordFrameworkResponse(uint32_t camera, int64_t frame_number, uint32_t reason,
                                                            const MetadataSizes& sizes) {
  const PerfTrace trace(5, [&] { return StrCat("CPA: Record Framework Response for Camera ", camera); });
  lite_.RecordFrameworkResponse(camera, frame_number, reason, sizes);
  TraceCounter(camera, "_num_framework_drops", &FrameCounters::framework_drops);
  if (CameraRecorder* recorder = FindCamera(camera)) recorder->PersistLocklessQueues();

  const int64_t now = GetCurrentBootTimeNanos();
  RecordWithLocks(camera, frame_number, [&](FrameRecord& frame, PerCameraData& data, PostActions& post) {
    frame.framework_response_time = now;
    frame.metadata_sizes = sizes;
    const bool retain = data.drops.OnFrameworkResponse(frame, reason, post);
    data.AddResponse(frame);
    if (!data.drops.saw_frequent_drops()) post.Add([this] { SampleRandomSession(); });
    return retain;
  });
}

void CameraPerformanceAnalyzerImpl::TraceCounter(uint32_t camera, std::string_view name,
                                                 uint32_t FrameCounters::* counter) const {
  if (!IsCameraTraceOn()) return;
  const std::optional<FrameCounters> counters = lite_.GetCounters(camera);
  SetTraceCounter(StrCat("cam_", camera, name), counters.has_value() ? int64_t{*counters.*counter} : -1);
}

// Traces of sessions without trouble, to compare the others with.
void CameraPerformanceAnalyzerImpl::SampleRandomSession() {
  {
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
    return false;
  });
}

void CameraPerformanceAnalyzerImpl::RecordSensorStreamState(uint32_t camera, uint32_t state, uint64_t time) {
  if (CameraRecorder* recorder = FindCamera(camera)) {
    recorder->WithData([&](PerCameraData& data) { data.AddSensorStreamEvent({state, time}); });
  }
}

void CameraPerformanceAnalyzerImpl::RecordIspEntity(uint32_t camera, std::string_view entity, int64_t frame_number,
                                                    IspErrorRecord error) {
  if (!options_.isp_profiling) return;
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
    recorder->multicam().Record(framework_request_id, votes, stored_votes, activations, zoom);
  }
}

}  // namespace rezaz
