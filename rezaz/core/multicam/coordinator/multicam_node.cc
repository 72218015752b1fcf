/*
 * Splits each capture request of a logical camera into requests for the subgraphs of its physical
 * cameras, and tells the merger beforehand what to expect back. A realtime request passes the
 * pacer, is checked by the splitter, and is then injected at once or, in two-stage mode, queued
 * until ProcessInput injects it. Reprocessing requests go straight to a subgraph of their own.
 * request_mutex_ guards the splitter, the profiler and the queued request, which StopImpl drops
 * and StartImpl makes anew. A flush holds new requests back until WaitFlushedRequestsDone has run
 * for every camera.
 */
#include "rezaz/core/multicam/coordinator/multicam_node.h"

#include <algorithm>
#include <cmath>

#include "absl/strings/str_join.h"
#include "rezaz/api/controllers/auto_exposure_controller.h"
#include "rezaz/api/controllers/multicam_3a_controller.h"
#include "rezaz/api/controllers/telemetry_controller.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/adaptive_stream/adaptive_stream_controller.h"
#include "rezaz/controllers/adaptive_stream/multicam_adaptive_stream_controller.h"
#include "rezaz/controllers/device_context.h"
#include "rezaz/controllers/model_specific_data/model_specific_data_controller.h"
#include "rezaz/controllers/multicam/multicam_controller.h"
#include "rezaz/controllers/multicam/zoom_curves.h"
#include "rezaz/controllers/powerhal/powerhal_controller.h"
#include "rezaz/core/multicam/coordinator/reprocessing_request.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/fabric/graph/request_override_tracker.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/utils/camera_mode/session_parameters.h"

namespace rezaz {
namespace {

constexpr Property<bool> kDebugLogging{"vendor.camera.debug.enable_multicam_debug_logging", false,
                                       "logs every request and result of the physical cameras"};
constexpr Property<int32_t> kProfileMode{"vendor.camera.debug.multicam.multicam_profiler_profile_mode", 1,
                                         "bit 0: changes of lead are timed; bit 1: followers falling into step"};
// Being unset differs from being 0: OnGraphFinalize fails on a value below 1 that is set
// explicitly.
constexpr Property<int32_t> kMaxInflight{"vendor.camera.debug.max_num_inflight_request_mulitcam", 0,
                                         "requests of a camera before their shutter, of which 1 is too few to keep up; "
                                         "unset: its front end's limit"};
constexpr Property<float> kDeferRatio{"vendor.camera.debug.multicam.defer_fence_signal_time_ratio", 0.3f,
                                      "share of a frame by which the next request is deferred"};

// The first camera's parameters stand for the whole session. The configuration must name at least
// one camera, because begin() is dereferenced.
const CameraMetadata* GetFirstCameraSessionParams(const GraphConfiguration& configuration) {
  return configuration.GetSessionParams(*configuration.camera_ids().begin());
}

std::vector<HwlStreamInfo> GetConfiguredStreams(const GraphConfiguration& configuration) {
  std::vector<HwlStreamInfo> streams;
  for (const auto& [id, stream] : configuration.streams()) {
    streams.push_back({.stream_id = id,
                       .physical_camera_id = NumberOf(stream.camera_id),
                       .stream_type = stream.stream_type,
                       .use_case = stream.use_case,
                       .usage = stream.usage,
                       .format = stream.format,
                       .width = static_cast<int32_t>(stream.width),
                       .height = static_cast<int32_t>(stream.height),
                       .data_space = stream.data_space,
                       .is_framework_physical_stream = stream.is_framework_physical_stream,
                       .dynamic_range_profile = stream.dynamic_range_profile,
                       .intended_for_max_resolution_mode = stream.intended_for_max_resolution_mode,
                       .group_id = stream.group_id,
                       .framework_stream_flag = stream.concurrent_multi_resolution});
  }
  return streams;
}

// Cameras other than the two front ones get kProportional only if all streams are physical and
// none is grouped. Two physical streams with group_id -1 give kProportional; with group_id 0 on
// one of them the answer is kFov. The front cameras never get kFov; for them the shapes of the
// active regions decide.
RoiTransformationType ChooseRoiTransformation(const LogicalCamera& logical, const std::vector<HwlStreamInfo>& streams) {
  const bool all_physical = std::ranges::all_of(streams, &HwlStreamInfo::is_framework_physical_stream);
  const CameraFov fov = GetCameraFov(logical.default_camera());
  if (fov != CameraFov::kFrontInner && fov != CameraFov::kFrontOuter) {
    const bool grouped = std::ranges::any_of(streams, [](const HwlStreamInfo& stream) { return stream.group_id >= 0; });
    return all_physical && !grouped ? RoiTransformationType::kProportional : RoiTransformationType::kFov;
  }
  // The lambda runs only for existing elements, so front() is not reached on an empty list. Such a
  // list counts as one camera.
  const bool one_camera = all_physical && std::ranges::all_of(streams, [&](const HwlStreamInfo& stream) {
                            return stream.physical_camera_id == streams.front().physical_camera_id;
                          });
  // One model with an adjusted region is enough. This reads logical.models, which must have been
  // built by now.
  const bool shapes_differ = std::ranges::any_of(
      *logical.models, [](const auto& entry) { return entry.second.adjusted_active_region.has_value(); });
  return !one_camera && shapes_differ ? RoiTransformationType::kAdjustedRegion : RoiTransformationType::kProportional;
}

// The steps build on each other: the list of cameras must be complete before the models are made
// from it, and the models must exist before the ROI transformation is chosen.
StatusOr<LogicalCamera> DescribeLogicalCamera(const SessionContext& session, const MulticamNodeOptions& options) {
  ASSIGN_OR_RETURN(const auto model_data, session.GetDeviceContext()->GetController<ModelSpecificDataController>());
  const CameraId& id = session.GetCameraId();
  ASSIGN_OR_RETURN(const Span<const CameraId> listed, model_data->GetPhysicalCameraIds(id));
  if (listed.empty())
    return FailedPreconditionErrorBuilder() << "No physical camera for logical camera " << NumberOf(id);
  LogicalCamera logical = {.id = id,
                           .physical_cameras = {listed.begin(), listed.end()},
                           .partial_result_count = session.GetPartialResultCount(id),
                           .enable_zoom_ratio_recalculation = options.enable_zoom_ratio_recalculation,
                           .enable_debug_logging = kDebugLogging.Get()};
  // Public cameras that are not listed go behind the listed ones, whose order stays: listed {2, 3}
  // and public {3, 4} give {2, 3, 4}. A failed lookup counts as no public cameras.
  for (const CameraId& hidden : model_data->GetPublicPhysicalCameraIds(id).value_or({})) {
    if (std::ranges::count(listed, hidden) == 0) logical.physical_cameras.push_back(hidden);
  }
  const std::vector<HwlStreamInfo> streams = GetConfiguredStreams(*session.GetGraphConfiguration());
  // One stream meant for maximum resolution is enough to set the first of the two resolution
  // options for all the models.
  logical.models = std::make_shared<CameraModelMap>(BuildCameraModelMap(
      logical.physical_cameras, *id.GetCameraCharacteristics(), logical.default_camera(),
      {std::ranges::any_of(streams, &HwlStreamInfo::intended_for_max_resolution_mode), options.max_resolution_mode}));
  logical.roi_transformation_type = ChooseRoiTransformation(logical, streams);
  return logical;
}

template <typename Controller>
AdaptiveStreamSource MakeAdaptiveStreamSource(std::shared_ptr<Controller> controller) {
  // The source shares ownership of the controller, so it can be called for as long as it exists.
  // It asks for the latest result at each call and stores none.
  return [controller = std::move(controller)] {
    const AdaptiveStreamOutput latest = controller->GetLatestResult();
    return AdaptiveStreamWish{.active = latest.turn_on_aux, .flag = latest.turn_on_aux_is_one};
  };
}

// Empty on a device without that feature. The merged controller gets its data through the routing.
AdaptiveStreamSource FindAdaptiveStreamSource(const DeviceContext& device) {
  // The merged controller is taken only if it exists and routing is enabled. Otherwise the single
  // one is tried, even on a device that has both.
  if (auto merged = device.GetController<MulticamAdaptiveStreamController>();
      merged.ok() && IsMulticamRoutingEnabled()) {
    return MakeAdaptiveStreamSource(*std::move(merged));
  }
  if (auto single = device.GetController<AdaptiveStreamController>(); single.ok()) {
    return MakeAdaptiveStreamSource(*std::move(single));
  }
  return nullptr;
}

std::optional<float> GetDeferRatio(const MulticamController& controller, const GraphConfiguration& configuration) {
  constexpr float kTooFastToDefer = 60;
  // The limit is exclusive: a maximum of 60 fps does not defer. At 30 fps a frame lasts 33.3 ms,
  // so the default ratio of 0.3 defers by about 10 ms.
  const bool defers = GetAeTargetFpsRange(GetFirstCameraSessionParams(configuration)).max < kTooFastToDefer &&
                      controller.IsDeferFenceSignalEnabled();
  return defers ? std::optional(kDeferRatio.Get()) : std::nullopt;
}

}  // namespace

// Frames may keep it alive beyond the node, but only the node's own graph asks for a flush mark.
class MulticamNode::MulticamTimeDomain : public TimeDomain {
 public:
  MulticamTimeDomain(MulticamNode* node, uint32_t camera)
      : TimeDomain(StrCat("MulticamTimeDomainCam", camera)), node_(node), camera_(camera) {}

  uint32_t GetId() const override { return camera_; }

  // The graph's flush begins with this, and new requests wait from now on. They go on when the session, which has
  // started the flush, has called WaitFlushedRequestsDone for every camera.
  std::pair<int64_t, uint32_t> GetFlushMark(int64_t frame_number, uint32_t request_number) override {
    // The mark itself is returned unchanged; the call matters here only for its side effect on the
    // node.
    node_->BeginFlush();
    return {frame_number, request_number};
  }

 private:
  MulticamNode* const node_;
  const uint32_t camera_;
};

// The multicam, power and telemetry controllers are required, and Make fails without any one of
// them. A missing adaptive stream controller only leaves its source empty.
StatusOr<std::shared_ptr<MulticamNode>> MulticamNode::Make(std::string_view name, SessionContext* session_context,
                                                           const MulticamNodeOptions& options) {
  const PerfTrace trace(0, "MulticamNode::Make");
  const DeviceContext& device = *session_context->GetDeviceContext();
  Controllers controllers;
  ASSIGN_OR_RETURN(controllers.multicam, device.GetController<MulticamController>());
  ASSIGN_OR_RETURN(controllers.power_throttle, device.GetController<PowerThrottleController>());
  ASSIGN_OR_RETURN(controllers.power_hal, device.GetController<PowerHalController>());
  ASSIGN_OR_RETURN(controllers.telemetry, device.GetController<TelemetryController>());
  // Votes come from the multicam 3A controller if the device has one, otherwise from the auto
  // exposure controller. With neither of them Make fails.
  if (const auto three_a = device.GetController<Multicam3aController>(); three_a.ok()) {
    controllers.three_a_source = std::bind_front(&Multicam3aController::GetMulticamVotes, *three_a);
  } else {
    ASSIGN_OR_RETURN(const auto exposure, device.GetController<AutoExposureController>());
    controllers.three_a_source = std::bind_front(&AutoExposureController::GetAeAuxiliaryConfig, exposure);
  }
  controllers.adaptive_stream_source = FindAdaptiveStreamSource(device);
  // The callback receives the current configuration and returns it with one field changed, so the
  // other settings are kept.
  controllers.power_hal->UpdateSessionConfig([&](PowerHalSessionConfig config) {
    config.multicam_boost_disabled = options.multicam_boost_disabled;
    return config;
  });
  ASSIGN_OR_RETURN(LogicalCamera logical, DescribeLogicalCamera(*session_context, options));

  // Gives make_shared a public constructor to call. As a local struct of a member function it has
  // that function's access to MulticamNode's own constructor.
  struct Constructible : MulticamNode {
    Constructible(std::string_view name, SessionContext* session, LogicalCamera logical, Controllers controllers)
        : MulticamNode(name, session, std::move(logical), std::move(controllers)) {}
  };
  return std::make_shared<Constructible>(name, session_context, std::move(logical), std::move(controllers));
}

// pacer_ and merger_ call each other through lambdas that capture this, so neither may use its
// callback before both are constructed. The pacer's room is the front end limit plus one while
// awaits_override_ is set: a limit of 4 lets 5 requests in. The defer ratio is computed from
// controllers_ and graph_configuration_, which must therefore be initialized before pacer_.
MulticamNode::MulticamNode(std::string_view name, SessionContext* session_context, LogicalCamera logical,
                           Controllers controllers)
    : Node(name),
      logical_(std::move(logical)),
      controllers_(std::move(controllers)),
      graph_configuration_(*session_context->GetGraphConfiguration()),
      internal_stream_manager_(session_context->GetFrameworkAllocator()->GetInternalStreamManager()),
      enable_two_stage_processing_(controllers_.multicam->IsTwoStageProcessingEnabled()),
      time_domain_(std::make_shared<MulticamTimeDomain>(this, NumberOf(logical_.id))),
      request_input_("framework_capture_request_input"),
      request_output_("framework_capture_request_output", time_domain_),
      pacer_([this] { return merger_.HasInflightCapacity(max_fe_inflight_request_number_ + awaits_override_); },
             GetDeferRatio(*controllers_.multicam, graph_configuration_)),
      merger_(session_context, logical_, internal_stream_manager_,
              {.on_room = [this](const ShutterInfo& shutter) { pacer_.OnShutter(shutter); },
               .on_logical_shutter =
                   [this](const ShutterInfo& shutter, int64_t index) {
                     // The sampler exists only while zoom curves are enabled, and not before the
                     // first RefreshMulticamContext.
                     if (zoom_curve_sampler_ != nullptr)
                       zoom_curve_sampler_->OnShutter(shutter.readout_timestamp, index);
                   }}) {
  const SchedulingParams scheduling = {.thread_config = {.priority = Priority::kRealtime}};
  // This group has an output and no input, and the next one an input and no output. Sending a
  // request and receiving it are thus separate steps, which the two-stage mode relies on.
  AddNamedInputGroup("injection", {}, {&request_output_}, scheduling);
  AddNamedInputGroup("logical_request", {&request_input_}, {}, scheduling);
  const auto results = MetadataProcessingOptions::For(logical_.id);
  const std::optional<float> defer_ratio = GetDeferRatio(*controllers_.multicam, graph_configuration_);
  LOG(INFO) << "Create Multicam node for logical camera " << NumberOf(logical_.id) << ", default camera id "
            << NumberOf(logical_.default_camera()) << ", roi transformation type "
            << static_cast<uint32_t>(logical_.roi_transformation_type) << ", enable metadata validation "
            << results.enable_metadata_validation << ", enable zoom ratio recalculation "
            << logical_.enable_zoom_ratio_recalculation << ", enable multicam two stage processing "
            << enable_two_stage_processing_ << ", additional results metadata key available "
            << results.additional_results_key_available << ", enable defer fence signal: " << defer_ratio.has_value()
            << ", fence target time ratio: " << defer_ratio.value_or(0);
}

MulticamNode::~MulticamNode() = default;

Status MulticamNode::OnGraphFinalize() {
  // The limit of the first camera in the map applies to all. The argument of value_or is evaluated
  // even if the property is set, so there must be at least one subgraph in either case.
  const int32_t limit = kMaxInflight.Find().value_or(merger_.GetFrontendInflightLimit(subgraphs_.begin()->first));
  if (limit < 1) return InvalidArgumentErrorBuilder() << " invalid pipeline depth: " << limit;
  max_fe_inflight_request_number_ = limit;
  LOG(INFO) << "Max number of fe inflight request: " << limit;
  // Makes the context ahead of the first start, whose own call then finds it and returns at once.
  return RefreshMulticamContext();
}

// Does nothing while a splitter exists, so it can be called repeatedly. The splitter is set only
// after every step that can fail, so a failed call leaves it null and the next call tries again.
Status MulticamNode::RefreshMulticamContext() {
  MutexLock lock(request_mutex_);
  if (splitter_ != nullptr) return OkStatus();
  ASSIGN_OR_RETURN(const uint32_t session_index, controllers_.multicam->GetSessionIndex(logical_.id));
  // Made before the context, which is given the same profiler as the merger gets below.
  profiler_ = MulticamProfiler::Create(kProfileMode.Get());
  ASSIGN_OR_RETURN(
      std::unique_ptr<MulticamContext> context,
      controllers_.multicam->CreateContext({.logical_camera_id = logical_.id,
                                            .default_camera_id = logical_.default_camera(),
                                            .session_params = GetFirstCameraSessionParams(graph_configuration_),
                                            .streams = GetConfiguredStreams(graph_configuration_),
                                            .three_a_source = controllers_.three_a_source,
                                            .adaptive_stream_source = controllers_.adaptive_stream_source,
                                            .power_throttle_controller = controllers_.power_throttle,
                                            .multicam_profiler = profiler_,
                                            .roi_transformation_type = logical_.roi_transformation_type,
                                            .camera_model_map = logical_.models}));
  LOG(INFO) << "Acquire multicam context for logical camera " << NumberOf(logical_.id);
  // The splitter holds a plain pointer to the sampler. It is null at this point, so no splitter is
  // left with a pointer to the sampler that goes away here.
  zoom_curve_sampler_.reset();
  if (kZoomCurves.Get()) {
    zoom_curve_sampler_ =
        std::make_unique<ZoomCurveSampler>(logical_.ModelOf(logical_.default_camera()).size(),
                                           logical_.id.GetCameraCharacteristics()->control.zoom_ratio_range);
    LOG(INFO) << "ZoomCurveSampler is created for logical camera " << NumberOf(logical_.id);
  }
  splitter_ = std::make_unique<RequestSplitter>(logical_, graph_configuration_, *internal_stream_manager_,
                                                std::move(context), zoom_curve_sampler_.get(), session_index);
  merger_.Reset(profiler_);
  return OkStatus();
}

Status MulticamNode::StartImpl() {
  // Must come before the lock, because RefreshMulticamContext takes request_mutex_ itself. After a
  // stop this is the call that makes a new context.
  RETURN_IF_ERROR(RefreshMulticamContext());
  MutexLock lock(request_mutex_);
  controllers_.multicam->SetPerformanceAnalyzer(logical_.id, performance_analyzer());
  splitter_->context().SetPerformanceAnalyzer(performance_analyzer());
  // Started last, when the splitter and the performance analyzer are in place.
  pacer_.Start();
  return OkStatus();
}

// The pacer stops before request_mutex_ is taken. A request that gets the mutex after this method
// finds no splitter and is cancelled.
Status MulticamNode::StopImpl() {
  pacer_.Stop();
  MutexLock lock(request_mutex_);
  if (profiler_ != nullptr) {
    // The profiler hands over what it measured before the statistics are read from the analyzer.
    // It is released further down, so this is the last chance to report.
    profiler_->ReportToAnalyzer(performance_analyzer());
    if (StatusOr<FmcLogicalStats> stats = performance_analyzer().GetFmcLogicalStats(); stats.ok()) {
      stats->session_id = performance_analyzer().GetSessionId();
      // A failure to send telemetry is only logged, so that the rest of the stop is still carried
      // out.
      if (!controllers_.telemetry->ReportFmcLogicalStats(*stats).ok()) {
        LOG(WARNING) << "Could not transmit FMC logical stats telemetry.";
      }
    }
  }
  controllers_.multicam->SetPerformanceAnalyzer(logical_.id, nullptr);
  // A null splitter is the sign of a stopped node: InjectRequest then cancels, and
  // RefreshMulticamContext makes everything anew.
  splitter_.reset();
  profiler_.reset();
  queued_request_.reset();
  merger_.Reset(nullptr);
  return OkStatus();
}

// Without two-stage processing the request has been injected when this returns. With it, the
// request has been checked and queued, and the call then waits for room. A failed check reaches
// the caller in both modes, while errors of the later injection are only logged.
Status MulticamNode::InjectRequest(std::vector<GraphRequestParam> params) {
  if (params.size() != 1) return InvalidArgumentError("A logical camera takes its requests one at a time");
  const PerfTrace trace(0, [&] { return StrCat("MulticamNode::InjectRequestsPerCamera::", params[0].frame_number); });
  // Copied now because params[0] is moved from below, and the frame number is still needed to make
  // the merger forget the frame after a failure.
  const uint32_t frame_number = params[0].frame_number;
  // Input streams are what marks a request as reprocessing. Such a request does not pass the
  // pacer, so it neither waits for room nor takes part in the pacing.
  if (!params[0].requested_input_streams.empty()) {
    const Status status = InjectReprocessingRequest(std::move(params[0]));
    if (!status.ok()) merger_.Forget(frame_number);
    return status;
  }
  // Entered without request_mutex_, so a request that waits here does not keep ProcessInput or
  // StopImpl from taking it.
  RETURN_IF_ERROR(pacer_.Enter());
  {
    MutexLock lock(request_mutex_);
    if (splitter_ == nullptr) return CancelledError("MulticamNode stopped");
    StatusOr<CheckedRequest> request = splitter_->Check(std::move(params[0]), merger_.GetSessionOpenArgument());
    // A request that failed its check ends here in either mode. OnSplit is called for it too,
    // since WaitFlushedRequestsDone waits in the pacer for requests that have entered to be split.
    if (!request.ok() || !enable_two_stage_processing_) {
      if (request.ok()) {
        Inject(*request);
      } else {
        merger_.Forget(frame_number);
      }
      pacer_.OnSplit();
      return request.status();
    }
    // There is a single slot, and ProcessInput takes the request from it rather than from the
    // payload. OnSplit is left to ProcessInput in this mode.
    queued_request_ = std::make_shared<CheckedRequest>(*std::move(request));
    request_output_.SendPayload(queued_request_->index, queued_request_);
  }
  // Outside the block above, so the mutex is free while this waits. ProcessInput needs it to
  // inject the request that was just queued.
  return pacer_.WaitForRoom();
}

Status MulticamNode::InjectReprocessingRequest(GraphRequestParam param) {
  const uint32_t frame_number = param.frame_number;
  for (auto* const streams : {&param.requested_output_streams, &param.requested_input_streams}) {
    // The exchange empties the set and iterates over its old contents, so the translated ids go
    // into a fresh set and are not visited themselves. An id that cannot be translated fails the
    // whole request.
    for (const int32_t current_id : std::exchange(*streams, {})) {
      ASSIGN_OR_RETURN(const int32_t id, internal_stream_manager_->GetOriginalStreamId(current_id));
      streams->insert(id);
    }
  }
  MutexLock lock(request_mutex_);
  if (splitter_ == nullptr) return CancelledError("MulticamNode stopped");
  ASSIGN_OR_RETURN(ReprocessingRequest request, MakeReprocessingRequest(logical_, graph_configuration_,
                                                                        *internal_stream_manager_, std::move(param)));
  // Copied because the physical request, which holds the id, is moved away before the last use of
  // lead.
  const CameraId lead = request.physical_request.physical_camera_id;
  const auto subgraph = reprocessing_subgraphs_.find(lead);
  if (subgraph == reprocessing_subgraphs_.end()) {
    return NotFoundErrorBuilder() << "No reprocessing subgraph configured for: " << CameraIdToString(lead)
                                  << " unable to inject request for frame: " << frame_number;
  }
  std::vector<GraphRequestParam> physical_requests;
  physical_requests.push_back(std::move(request.physical_request));
  // May replace the settings of the request, so it has to run before the request is injected.
  TrackOverrides(frame_number, physical_requests);
  // The merger must know what to expect before the subgraph can deliver anything. It gives back
  // the buffers that came for this frame before its lead was known.
  for (FreeImageBuffer& buffer : merger_.Expect(std::move(request.expectation))) {
    RETURN_IF_ERROR(InjectFreeImageBufferToCamera(frame_number, std::move(buffer), lead));
  }
  // Unlike in Inject, an error goes back to the caller, and InjectRequest then makes the merger
  // forget the frame.
  return subgraph->second->InjectRequest(std::move(physical_requests));
}

// The second stage of a request. The input only signals that one is waiting, and its contents are
// not read.
Status MulticamNode::ProcessInput(const InputFrameMap&) {
  MutexLock lock(request_mutex_);
  CHECK(queued_request_ != nullptr);
  // The slot is emptied first; the temporary pointer keeps the request alive until Inject returns.
  Inject(*std::exchange(queued_request_, nullptr));
  pacer_.OnSplit();
  return OkStatus();
}

// The request is accepted, so what goes wrong from here on is logged, and the rest is done.
void MulticamNode::Inject(const CheckedRequest& request) {
  // The caller holds request_mutex_. The order matters: overrides are tracked before the settings
  // are sent, and the merger learns what to expect before any camera is given its request.
  const uint32_t frame_number = request.param.frame_number;
  const PerfTrace trace(0, [&] { return StrCat("MulticamNode::ProcessRealtimeRequestLocked::", frame_number); });
  SplitRequest split = splitter_->Split(request);
  Announce(request, split.plan);
  TrackOverrides(frame_number, split.physical_requests);
  // Read by the pacer's check for room. It is set again for each realtime request, so the one
  // extra place lasts only while the latest request overrides the zoom, and only if the graph has
  // a tracker.
  awaits_override_ = graph()->request_override_tracker() != nullptr && request.selection.metadata != nullptr &&
                     request.selection.metadata->GetFirst<int32_t>(ANDROID_CONTROL_SETTINGS_OVERRIDE) ==
                         ANDROID_CONTROL_SETTINGS_OVERRIDE_ZOOM;

  Status status;
  // Buffers that arrived ahead of the request go to its lead now.
  for (FreeImageBuffer& buffer : merger_.Expect(std::move(split.expectation))) {
    KeepFirstError(status, InjectFreeImageBufferToCamera(frame_number, std::move(buffer), split.plan.lead().camera));
  }
  // No camera fills these streams for this frame, so their buffers are reported as dropped to the
  // merger, which learned of the frame just above.
  for (const int32_t stream : split.unserved_streams)
    KeepFirstError(status, merger_.NotifyBufferDropped(stream, frame_number));
  // Each camera gets a call with a list of its own. The parameter is pushed in by move, because an
  // initializer list would copy it. A failure at one camera does not keep the others from getting
  // their requests.
  for (GraphRequestParam& physical : split.physical_requests) {
    if (logical_.enable_debug_logging) {
      LOG(INFO) << "Inject request to subgraph. Frame number: " << frame_number
                << " physical camera: " << NumberOf(physical.physical_camera_id) << " streams: ["
                << absl::StrJoin(physical.requested_output_streams, ", ") << "]";
    }
    RequestInjectionInterface& subgraph = *subgraphs_.at(physical.physical_camera_id);
    std::vector<GraphRequestParam> one;
    one.push_back(std::move(physical));
    // A camera refuses a request only when the graph stops, which also ends the turn that was announced for it.
    KeepFirstError(status, subgraph.InjectRequest(std::move(one)));
  }
  // Names only the first error of the request, at most once a second.
  if (!status.ok()) LOG_EVERY_N_SEC(ERROR, 1) << "Request " << frame_number << " was not injected whole: " << status;
}

// Tells the profiler, the power HAL, the statistics and the subscribers about the plan before any
// camera is given its request.
void MulticamNode::Announce(const CheckedRequest& request, const RequestPlan& plan) {
  const CameraTurn& lead = plan.lead();
  // The tracking call itself stands inside the check, so it must not be removed as a mere
  // assertion. A failure ends the process.
  if (profiler_ != nullptr) CHECK_EQ(profiler_->TrackRequest(request.index, lead.state), OkStatus());
  controllers_.power_hal->OnRequest({.request_metadata = request.selection.metadata.get(),
                                     .thermal_status = static_cast<uint32_t>(request.param.throttling_state.severity),
                                     .frame_number = request.param.frame_number,
                                     .active_camera_count = static_cast<int32_t>(plan.turns.size()),
                                     .camera_id = &lead.camera,
                                     .uclamp_candidate = plan.has_new_lead});

  // Statistics count the widest view of every device alike.
  constexpr float kWidestZoomInStatistics = 0.5f, kSameZoom = 0.001f;
  // If the smallest ratio is 0.6, a zoom of 0.6 is recorded as 0.5, but 0.8 stays 0.8. On a device
  // whose smallest ratio is 1, a zoom of 1 stays 1, because only ratios below 1 are mapped.
  const float zoom = request.selection.zoom_ratio;
  const float least = logical_.id.GetCameraCharacteristics()->control.zoom_ratio_range.min;
  performance_analyzer().RecordZoomRatio(zoom < 1 && std::abs(zoom - least) < kSameZoom ? kWidestZoomInStatistics
                                                                                        : zoom);

  MulticamInfoHub* const hub = graph()->GetMulticamInfoHub();
  if (hub == nullptr || !hub->HasSubscribers()) return;
  MulticamInfo info = {.request_id = request.param.frame_number, .leader = lead.camera};
  // The first turn is skipped because it is the lead's. With turns for 2, 3 and 4, of which 4 does
  // not stream, the leader is 2, the followers are {3} and the others {4}.
  for (const CameraTurn& turn : Span<const CameraTurn>(plan.turns).subspan(1)) {
    (turn.streams() ? info.followers : info.others).insert(turn.camera);
  }
  hub->Publish(info);
}

// Replaces the settings of each request by those that the tracker returns. They are keyed by
// camera, so a camera may occur only once in the list, and the tracker must return an entry for
// each one it was given.
void MulticamNode::TrackOverrides(uint32_t frame_number, std::vector<GraphRequestParam>& requests) {
  RequestOverrideTracker* const tracker = graph()->request_override_tracker().get();
  if (tracker == nullptr) return;
  RequestOverrideTracker::MetadataByCamera settings;
  for (const GraphRequestParam& request : requests) settings[request.physical_camera_id] = request.request_settings;
  settings = tracker->TrackRequest(frame_number, std::move(settings));
  for (GraphRequestParam& request : requests) request.request_settings = settings.at(request.physical_camera_id);
}

// A buffer of a physical stream goes to the camera of that stream, and one of a logical stream to
// the lead of the frame. If the lead is not known yet, the merger keeps the buffer and this
// returns OK; Expect hands it out later.
Status MulticamNode::InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) {
  ASSIGN_OR_RETURN(buffer.stream_id, internal_stream_manager_->GetOriginalStreamId(buffer.stream_id));
  if (const StreamInfo* const physical = graph_configuration_.FindStream(buffer.stream_id)) {
    return subgraphs_.at(physical->camera_id)->InjectFreeImageBuffer(frame_number, std::move(buffer));
  }
  const std::optional<CameraId> lead = merger_.FindLeadOrKeep(frame_number, buffer);
  return lead ? InjectFreeImageBufferToCamera(frame_number, std::move(buffer), *lead) : OkStatus();
}

Status MulticamNode::InjectFreeImageBufferToCamera(uint32_t frame_number, FreeImageBuffer buffer,
                                                   const CameraId& camera) {
  // Expects the original stream id and replaces it by that of the camera's own internal stream. An
  // id that was already replaced must not be passed in.
  ASSIGN_OR_RETURN(buffer.stream_id, internal_stream_manager_->FindInternalStream(buffer.stream_id, camera));
  return subgraphs_.at(camera)->InjectFreeImageBuffer(frame_number, std::move(buffer));
}

// Without request_mutex_, whose holder may wait for a camera that has not been flushed yet.
void MulticamNode::BeginFlush() {
  // The pacer counts cameras: with three subgraphs, new requests wait until EndFlushOfCamera has
  // been called three times.
  pacer_.BeginFlush(subgraphs_.size());
  // The callback tells whether a stream belongs to a camera. The id must be that of a configured
  // stream, because the result of the lookup is dereferenced.
  merger_.NarrowStreamGroupsToLead([&](int32_t stream_id, const CameraId& camera) {
    return graph_configuration_.FindStream(stream_id)->camera_id == camera;
  });
}

Status MulticamNode::WaitFlushedRequestsDone(const CameraId& camera) {
  const auto subgraph = subgraphs_.find(camera);
  // An unknown camera returns before the pacer is touched, so it does not count towards the end of
  // the flush.
  if (subgraph == subgraphs_.end()) {
    return NotFoundErrorBuilder() << "No subgraph configured for: " << CameraIdToString(camera)
                                  << " unable to WaitFlushedRequestsDone";
  }
  // A request that entered before the flush must reach the cameras while they still drop what comes.
  pacer_.WaitUntilSplit();
  const Status status = subgraph->second->WaitFlushedRequestsDone(camera);
  // Called whether or not the wait succeeded; otherwise one failing camera would hold back new
  // requests for good.
  pacer_.EndFlushOfCamera();
  return status;
}

// A camera without a reprocessing subgraph has nothing to wait for, so this is no error here. The
// pacer is not involved, since these requests never entered it.
Status MulticamNode::WaitFlushedReprocessingRequestsDone(const CameraId& camera) {
  const auto subgraph = reprocessing_subgraphs_.find(camera);
  return subgraph != reprocessing_subgraphs_.end() ? subgraph->second->WaitFlushedRequestsDone(camera) : OkStatus();
}

void MulticamNode::DumpInflightRequests(std::ostream& out) {
  for (const auto* const subgraphs : {&subgraphs_, &reprocessing_subgraphs_}) {
    for (const auto& [camera, subgraph] : *subgraphs) subgraph->DumpInflightRequests(out);
  }
}

// Counts requests of physical cameras, reprocessing included: one logical request that is in
// flight on two cameras counts as 2.
uint64_t MulticamNode::GetInflightRequestCount() {
  uint64_t count = 0;
  for (const auto* const subgraphs : {&subgraphs_, &reprocessing_subgraphs_}) {
    for (const auto& [camera, subgraph] : *subgraphs) count += subgraph->GetInflightRequestCount();
  }
  return count;
}

// An empty optional compares less than any value, so cameras without a manual exposure never win:
// none, 20 and 33 give 33. The result is empty if no camera has one. Reprocessing subgraphs are
// left out.
std::optional<int64_t> MulticamNode::GetMaxInflightManualExposureTime() {
  std::optional<int64_t> longest;
  for (const auto& [camera, subgraph] : subgraphs_)
    longest = std::max(longest, subgraph->GetMaxInflightManualExposureTime());
  return longest;
}

std::optional<uint32_t> MulticamNode::GetOldestInflightRequestId() {
  std::optional<uint32_t> oldest;
  for (const auto& [camera, subgraph] : subgraphs_) {
    // Empty answers are skipped, because an empty optional would win every comparison for the
    // minimum. The first id is compared with itself: none, 7 and 5 give 7 and then 5.
    if (const auto id = subgraph->GetOldestInflightRequestId()) oldest = std::min(*id, oldest.value_or(*id));
  }
  return oldest;
}

// Asks the realtime subgraphs only, and stops at the first one that is still sending.
bool MulticamNode::HasResponsesBeingSent() {
  return std::ranges::any_of(subgraphs_, [](const auto& entry) { return entry.second->HasResponsesBeingSent(); });
}

}  // namespace rezaz
