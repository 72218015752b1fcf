#include "rezaz/core/retiming/retiming_node.h"

#include <algorithm>
#include <map>
#include <type_traits>

#include "absl/container/inlined_vector.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/math/size_utils.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/properties/diagnosis_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/multicam/multicam_routing_utils.h"
#include "rezaz/core/retiming/request_settings.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"

namespace rezaz {
namespace {

constexpr size_t kMaxQueuedRequests = 32;

WindowParams Batches(uint32_t size) { return {.size = static_cast<int32_t>(size), .skip = static_cast<int32_t>(size)}; }

SchedulingParams Scheduling(Priority usual, bool elevated) {
  return {.thread_config = {.priority = elevated ? Priority::kRealtime : usual}};
}

// In a batch, a request for a slower rate than the sensor's is followed by frames that nobody asked for.
int64_t GetFrameCount(const GraphRequestParam& param, uint32_t batch_size) {
  return batch_size > 1 ? GetFramesPerRequest(SettingsOf(param)) : 1;
}

std::string MakeLogName(std::string_view node_name, const CameraId& camera) {
  return StrCat(node_name.find("reprocess") != std::string_view::npos ? "Reprocess" : "", CameraIdToString(camera),
                " (hal id: ", camera.GetVorivuCameraHalIdDeprecated(), ")");
}

std::unique_ptr<CommonProfilerAdapter> MakeProfiler() {
  const int32_t mode = kProfilerProcessing.Get();
  if (mode <= 0) return nullptr;
  std::unique_ptr<CommonProfilerAdapter> profiler = CommonProfilerAdapter::Create(mode);
  profiler->SetDumpPrefix("/data/vendor/camera/profiler/");
  profiler->SetProfileName("Retiming-FPS");
  return profiler;
}

// The arguments are those of F after its time domain.
template <typename F, typename... Args>
void Send(OutputPort& port, const std::optional<MulticamState>& state, Args&&... args) {
  if (!state.has_value()) return port.Send(std::make_shared<F>(port.GetTimeDomain(), std::forward<Args>(args)...));
  port.Send(std::make_shared<MulticamRoutableFrame<F>>(/*marker=*/0u, ToFrameMulticamState(*state), std::nullopt,
                                                       port.GetTimeDomain(), std::forward<Args>(args)...));
}

StatusOr<ShutterInfo> ReadShutter(const Frame& frame) {
  ASSIGN_OR_RETURN(const ShutterNotification* notification, frame.GetPayload<ShutterNotification>());
  ASSIGN_OR_RETURN(const int64_t start_of_exposure, notification->GetStartOfExposureTimestamp());
  ASSIGN_OR_RETURN(const int64_t start_of_frame, notification->GetTimestamp());
  return ShutterInfo{start_of_exposure, start_of_frame, notification->frame_duration()};
}

StatusOr<FilledImage> ReadImage(const Frame& frame) {
  ASSIGN_OR_RETURN(const Image* image, frame.GetPayload<Image>());
  FilledImage filled = {{}, image->GetSideband().buffer_metadata};
  for (const std::shared_ptr<Buffer>& buffer : image->buffers()) {
    filled.fds.push_back(buffer->IsFrameworkBuffer() ? buffer->GetFrameworkFd() : buffer->GetFd());
  }
  return filled;
}

}  // namespace

// Frames may keep it alive beyond the node, but only the node's own graph asks for a flush mark.
class RetimingNode::SensorTimeDomain : public TimeDomain {
 public:
  SensorTimeDomain(RetimingNode* node, uint32_t hal_id, bool is_reprocessing)
      : TimeDomain(StrCat("SensorTimeDomainCam", hal_id)),
        node_(node),
        id_(is_reprocessing ? hal_id | kReturnedFrames : hal_id) {}

  uint32_t GetId() const override { return id_; }
  std::pair<int64_t, uint32_t> GetFlushMark(int64_t, uint32_t) override { return node_->FlushCurrentRequests(); }

 private:
  RetimingNode* const node_;
  const uint32_t id_;
};

StatusOr<std::shared_ptr<RetimingNode>> RetimingNode::Make(
    std::string_view name, const GraphConfiguration& graph_configuration, SessionContext* session_context,
    RequestTranslator* request_translator, std::shared_ptr<Allocator> graph_allocator, RetimingNodeOptions options) {
  const PerfTrace trace(0, "RetimingNode::Make");
  if (graph_configuration.camera_ids().size() != 1) {
    return InvalidArgumentErrorBuilder() << "RetimingNode must be made for a single camera only, configuration has: "
                                         << graph_configuration.camera_ids().size();
  }

  struct Constructible : RetimingNode {
    Constructible(std::string_view name, const GraphConfiguration& configuration, SessionContext* session,
                  RequestTranslator* translator, std::shared_ptr<Allocator> allocator, RetimingNodeOptions options)
        : RetimingNode(name, configuration, session, translator, std::move(allocator), std::move(options)) {}
  };
  return std::make_shared<Constructible>(name, graph_configuration, session_context, request_translator,
                                         std::move(graph_allocator), std::move(options));
}

RetimingNode::RetimingNode(std::string_view name, const GraphConfiguration& graph_configuration,
                           SessionContext* session_context, RequestTranslator* request_translator,
                           std::shared_ptr<Allocator> graph_allocator, RetimingNodeOptions options)
    : Node(name, /*instance_parallelizable=*/true),
      graph_configuration_(graph_configuration),
      camera_id_(*graph_configuration.camera_ids().begin()),
      log_name_(MakeLogName(name, camera_id_)),
      session_context_(session_context),
      request_translator_(request_translator),
      graph_allocator_(std::move(graph_allocator)),
      options_(std::move(options)),
      time_domain_(std::make_shared<SensorTimeDomain>(this, hal_id(), options_.is_reprocessing)),
      time_domain_holder_(time_domain_),
      request_output_("request", time_domain_holder_),
      dpm_mode_output_("dpm_mode", FrameTypePattern::ForControlType(DpmFrame::control_type_id()), time_domain_holder_),
      early_metadata_response_input_("early_metadata_response", Batches(options_.response_window)),
      metadata_response_input_("metadata_response", Batches(options_.response_window)),
      shutter_notification_input_("shutter_notification", Batches(options_.response_window)),
      profiler_(MakeProfiler()),
      profiler_label_(StrCat("Retiming FPS (Non-error), Camera ", hal_id())) {
  const uint32_t partial_result_count = session_context_->GetPartialResultCount(camera_id_);
  CHECK(partial_result_count == 1 || partial_result_count == 2)
      << "Unexpected partial_result_count_ value " << partial_result_count << ", only 1 and 2 supported for now";
  has_early_metadata_ = partial_result_count == 2;
  AddGroups();
}

RetimingNode::~RetimingNode() = default;

void RetimingNode::AddGroups() {
  const bool elevated = options_.elevated_scheduling;
  AddInputGroup({}, {&request_output_, &dpm_mode_output_}, Scheduling(Priority::kHigh, elevated));
  if (has_early_metadata_) {
    AddNamedInputGroup("early_metadata", {&early_metadata_response_input_}, {},
                       Scheduling(Priority::kNormal, elevated));
  }
  AddNamedInputGroup("final_metadata", {&metadata_response_input_}, {}, Scheduling(Priority::kHigh, elevated));
  AddNamedInputGroup("shutter_notification", {&shutter_notification_input_}, {},
                     Scheduling(Priority::kNormal, elevated || options_.elevated_shutter_scheduling));

  // By id, so that the groups have the same names in every session.
  const std::map<int32_t, StreamInfo> streams(graph_configuration_.streams().begin(),
                                              graph_configuration_.streams().end());
  for (const auto& [stream_id, stream] : streams) AddStream(stream);
  if (preview_stream_ids_.empty()) preview_stream_ids_ = image_stream_ids_;
}

void RetimingNode::AddStream(const StreamInfo& stream) {
  const int32_t id = stream.stream_id;
  const bool is_raw = IsRawFormat(stream.format);
  if (is_raw && options_.skip_raw_streams) return;
  input_stream_ids_.insert(id);
  if (stream.stream_type == rezaz_api::StreamType::kInput) return;

  FrameTypePattern pattern =
      FrameTypePattern::ForImage(FrameTypePattern::Formats{stream.format}, stream.width, stream.height);
  pattern.AddTransport(BufferTransport::kDmaBuf);
  InputPort& port =
      image_inputs_.emplace_back(StrCat("image_stream_", id), std::move(pattern),
                                 Batches(options_.batched_stream_ids.contains(id) ? options_.batch_size : 1));
  AddInputGroup({&port}, {}, Scheduling(Priority::kHigh, options_.elevated_scheduling));
  stream_id_by_port_[&port] = id;
  image_stream_ids_.insert(id);
  if (IsPreviewUseCase(stream.use_case, stream.usage)) preview_stream_ids_.insert(id);
  if (options_.tolerate_raw_buffer_errors && is_raw &&
      stream.data_space == DataSpace(rezaz_api::CustomDataSpace::kArbitrary)) {
    tolerated_stream_ids_.insert(id);
  }
}

InputProxy RetimingNode::GetInputStreamIndex(int32_t stream_id) {
  const auto it = std::ranges::find_if(
      image_inputs_, [&](const InputPort& port) { return stream_id_by_port_.at(&port) == stream_id; });
  CHECK(it != image_inputs_.end()) << GetInstanceName() << " has no input for stream " << stream_id;
  return {this, &*it};
}

void RetimingNode::CheckCamera(const CameraId& camera) const {
  CHECK_EQ(camera.GetVorivuCameraHalIdDeprecated(), hal_id())
      << GetInstanceName() << " received request for wrong camera";
}

std::pair<int64_t, uint32_t> RetimingNode::FlushCurrentRequests() {
  MutexLock dispatch_lock(dispatch_mutex_);
  while (!new_request_queue_.empty()) {
    DispatchQueuedRequest({.accepted_reason = AcceptedReason::kFlushOccurred}, /*drop=*/false);
  }
  flushing_ = true;
  return inflight_.MarkFlushed().value_or(std::pair(next_frame_number_ - 1, last_framework_request_id_));
}

Status RetimingNode::WaitFlushedRequestsDone(const CameraId& camera) {
  const PerfTrace trace(0, "RetimingNode::WaitFlushedRequestsDone");
  CheckCamera(camera);
  std::optional<ResponseRateWindow::Report> report;
  for (bool drained = false; !drained;) {
    inflight_.WaitUntilEmpty();
    // Requests that are entering as drops right now belong to the flush too.
    MutexLock dispatch_lock(dispatch_mutex_);
    drained = inflight_.size() == 0;
    if (drained) {
      flushing_ = false;
      report = inflight_.CloseResponseRate();
    }
  }
  const PowerMode mode = power_mode_;
  if (report.has_value() && mode != PowerMode::kUndefined && mode != PowerMode::kStandby) {
    LOG(INFO) << log_name_ << ", " << *report;
  }
  return OkStatus();
}

Status RetimingNode::StopImpl() {
  std::deque<InflightRequest> abandoned;  // released after the lock
  MutexLock dispatch_lock(dispatch_mutex_);
  abandoned = inflight_.AbandonAll();
  if (request_translator_ != nullptr) {
    for (const InflightRequest& request : abandoned) {
      request_translator_->EraseRequest(request_output_.GetTimeDomain(), request.frame_number());
    }
  }
  flushing_ = false;
  next_frame_number_ = 0;
  last_framework_request_id_ = UINT32_MAX;
  thermal_severity_ = ThrottlingSeverity::kNone;
  power_mode_ = PowerMode::kUndefined;
  fps_decimation_factor_ = 1;

  has_queued_requests_ = false;
  for (QueuedRequest* queued : std::exchange(new_request_queue_, {})) {
    queued->done.Signal(CancelledError("RetimingNode stopped"));
  }
  return OkStatus();
}

uint64_t RetimingNode::GetInflightRequestCount() { return inflight_.size(); }

std::optional<int64_t> RetimingNode::GetMaxInflightManualExposureTime() { return inflight_.GetLongestManualExposure(); }

std::optional<uint32_t> RetimingNode::GetOldestInflightRequestId() { return inflight_.GetOldestRequestId(); }

bool RetimingNode::HasResponsesBeingSent() { return inflight_.HasResponsesBeingSent(); }

void RetimingNode::DumpInflightRequests(std::ostream& out) {
  out << "Dumping inflight requests for " << GetFullInstanceName() << "\n";
  DumpState(out);
}

void RetimingNode::DumpState(std::ostream& out) { inflight_.Dump(out); }

Status RetimingNode::InjectRequest(std::vector<GraphRequestParam> params) {
  CHECK(!params.empty());
  QueuedRequest queued = {std::move(params), {}};
  {
    MutexLock dispatch_lock(dispatch_mutex_);
    int64_t frame_number = next_frame_number_;
    for (const GraphRequestParam& param : queued.params) {
      CheckCamera(param.physical_camera_id);
      frame_analyzer().RecordRequestReceived(hal_id(), frame_number);
      frame_number += GetFrameCount(param, options_.batch_size);
      const ThrottlingSeverity before = std::exchange(thermal_severity_, param.throttling_state.severity);
      if (before != thermal_severity_) {
        LOG(INFO) << log_name_ << ", Thermal severity changed from  " << EnumToValue(before) << " to "
                  << EnumToValue(thermal_severity_);
      }
    }
    CHECK_LT(new_request_queue_.size(), kMaxQueuedRequests) << "trying to add request to a full queue";
    new_request_queue_.push_back(&queued);
    has_queued_requests_ = true;

    if (flushing_) {
      DispatchQueuedRequest({.accepted_reason = AcceptedReason::kFlushOccurred}, /*drop=*/true);
    } else {
      TryInjectNextRequest({.accepted_reason = AcceptedReason::kReceivedRequest});
    }
  }
  return Fence::WaitWithTimeout(&queued.done, InfiniteDuration());
}

Status RetimingNode::InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) {
  FrameworkAllocator* const allocator = session_context_->GetFrameworkAllocator();
  if (allocator == nullptr) return FailedPreconditionError("Allocator not set");
  if (!input_stream_ids_.contains(buffer.stream_id)) {
    return NotFoundErrorBuilder() << "Couldn't find StreamInfo for stream id(" << buffer.stream_id << ")!";
  }
  return allocator->RegisterImage({frame_number, buffer.stream_id}, buffer,
                                  {"RetimingNode::InjectFreeImageBuffer", frame_number});
}

void RetimingNode::OnRoomForRequest(const RequestAnalyzerRecord& record) {
  if (!has_queued_requests_) return;
  MutexLock dispatch_lock(dispatch_mutex_);
  TryInjectNextRequest(record);
}

void RetimingNode::TryInjectNextRequest(const RequestAnalyzerRecord& record) {
  if (!new_request_queue_.empty() && IsWithinLimits(*new_request_queue_.front())) {
    DispatchQueuedRequest(record, /*drop=*/false);
  }
}

// Only a dispatch raises the counts, so each may be read at its own time.
bool RetimingNode::IsWithinLimits(const QueuedRequest& queued) {
  const uint32_t frontend_limit = session_context_->GetFrontendInflightLimit(camera_id_);
  if (frontend_limit != 0 && !options_.ignore_frontend_inflight_limit && inflight_.GetFrameCount() >= frontend_limit) {
    return false;
  }
  for (const int32_t stream_id : image_stream_ids_) {
    const uint64_t count = std::ranges::count_if(queued.params, [&](const GraphRequestParam& param) {
      return param.requested_output_streams.contains(stream_id);
    });
    if (count == 0) continue;
    if (count + inflight_.GetImageCount(stream_id) > session_context_->GetStreamInflightLimit(stream_id)) {
      LOG_EVERY_N_SEC(INFO, 1) << "Too many inflight requests on stream " << stream_id
                               << " is blocking request injection.";
      return false;
    }
  }
  return true;
}

void RetimingNode::DispatchQueuedRequest(const RequestAnalyzerRecord& record, bool drop) {
  QueuedRequest& queued = *new_request_queue_.front();
  new_request_queue_.pop_front();
  has_queued_requests_ = !new_request_queue_.empty();

  // All before the first frame: a node that reads only the first frame of a batch answers for the whole batch at once.
  absl::InlinedVector<AcceptedRequest, 1> accepted;
  int64_t number = next_frame_number_;
  for (GraphRequestParam& param : queued.params) {
    const int64_t frame_count = GetFrameCount(param, options_.batch_size);
    accepted.push_back(Accept(std::move(param), number, record, drop));
    number += frame_count;
  }
  for (const AcceptedRequest& request : accepted) {
    SendRequest(request, drop);
    SendFillerFrames(GetFrameCount(*request.param, options_.batch_size) - 1, request.multicam_state);
  }
  if (options_.pad_batches) {
    const int64_t batches = DivideRoundUp(next_frame_number_, options_.batch_size);
    SendFillerFrames(batches * options_.batch_size - next_frame_number_, accepted.back().multicam_state);
  }
  queued.done.Signal(OkStatus());
}

RetimingNode::AcceptedRequest RetimingNode::Accept(GraphRequestParam moved_param, int64_t number,
                                                   RequestAnalyzerRecord record, bool drop) {
  using rezaz_api::StreamMode;
  const auto param = std::make_shared<const GraphRequestParam>(std::move(moved_param));
  const CameraMetadata& settings = SettingsOf(*param);
  const StreamMode stream_mode = GetStreamModeOf(*param, settings);
  const std::optional<PowerMode> requested_mode = GetRequestedPowerMode(settings);
  std::optional<MulticamState> state;
  if (const StatusOr<MulticamState> read = GetMulticamState(settings); read.ok()) state = *read;

  InflightRequest request(RequestPayload(param), number, has_early_metadata_, image_stream_ids_);
  request.requested_power_mode = requested_mode;
  request.is_video_preview = stream_mode == StreamMode::kVideoPreview;
  if (drop) request.MarkFlushed();
  record.inflight_requests = static_cast<int32_t>(inflight_.Add(std::move(request)));
  if (request_translator_ != nullptr) {
    request_translator_->StoreRequest(request_output_.GetTimeDomain(), number, param->frame_number);
  }

  record.framework_request_id = param->frame_number;
  record.video_recording = stream_mode == StreamMode::kVideoRecording || stream_mode == StreamMode::kVideoLiveshot;
  record.throttling_severity = EnumToValue(param->throttling_state.severity);
  record.skin_temperature = param->throttling_state.temperature;
  record.capture_intent = settings.GetFirst<uint8_t>(ANDROID_CONTROL_CAPTURE_INTENT);
  record.output_stream_count = static_cast<int32_t>(param->requested_output_streams.size());
  record.leader_camera = state.has_value() ? state->lead_camera_id : MulticamState::kNoCamera;
  record.follower_camera = state.has_value() ? state->first_follower() : MulticamState::kNoCamera;
  if (state.has_value()) record.zoom_ratio = state->zoom_ratio;
  frame_analyzer().RecordRequestAccepted(hal_id(), number, std::move(record));
  return {param, requested_mode, state};
}

void RetimingNode::SendRequest(const AcceptedRequest& request, bool drop) {
  const auto& [param, requested_mode, state] = request;
  const int64_t number = next_frame_number_;
  if (state.has_value()) UpdateDecimation(state->fps_decimation_factor);
  const PowerModeUpdateInfo update_info = ReadPowerModeUpdateInfo(param->frame_number, SettingsOf(*param));
  Send<DpmFrame>(dpm_mode_output_, state, number, UpdatePowerMode(requested_mode, update_info), update_info,
                 state.has_value() ? state->virtual_transitions : VirtualTransitionCameraInfo());
  if (drop) {
    Send<DropPayloadFrame<RequestPayload>>(request_output_, state, number);
  } else {
    Send<InlinePayloadFrame<RequestPayload>>(request_output_, state, false, number, number, RequestPayload(param));
  }
  ++next_frame_number_;
  last_framework_request_id_ = param->frame_number;
}

rezaz_api::StreamMode RetimingNode::GetStreamModeOf(const GraphRequestParam& param, const CameraMetadata& settings) {
  if (param.requested_output_streams != last_streams_.stream_ids) {
    last_streams_ = {param.requested_output_streams, {}, {}};
    for (const int32_t stream_id : param.requested_output_streams) {
      const StreamInfo* const stream = graph_configuration_.FindStream(stream_id);
      if (stream == nullptr) continue;
      last_streams_.use_cases.insert(stream->use_case);
      last_streams_.formats.insert(stream->format);
      last_streams_.usage |= stream->usage;
    }
  }
  return GetStreamMode(last_streams_.use_cases, last_streams_.formats, last_streams_.usage, settings);
}

void RetimingNode::UpdateDecimation(int32_t factor) {
  if (factor == fps_decimation_factor_ || factor < 1) return;  // the bytes may be an application's
  ProcessingGraph* const parent_graph = graph();
  CHECK(parent_graph != nullptr) << "Attempt to call UpdateFrameRate() failed because parent graph unset for "
                                 << GetInstanceName() << "!";
  parent_graph->UpdateFrameRate(request_output_.GetTimeDomain(), factor, next_frame_number_);
  LOG(INFO) << "Updated fps decimation factor from " << fps_decimation_factor_ << " to " << factor
            << " at frame number " << next_frame_number_ << " in " << GetInstanceName();
  fps_decimation_factor_ = factor;
}

// Returns what the frame announces. A request chooses only between standby and running; how frugally is up to the heat.
PowerMode RetimingNode::UpdatePowerMode(std::optional<PowerMode> requested, const PowerModeUpdateInfo& info) {
  // As before; but an application can say so in the first request, and a camera without a mode answers none.
  if (requested == PowerMode::kUndefined && power_mode_ != PowerMode::kUndefined) return PowerMode::kUndefined;
  const PowerMode mode = requested == PowerMode::kStandby ? *requested : GetThermalPowerMode(thermal_severity_);
  const PowerMode before = power_mode_.exchange(mode);
  if (before == mode) return PowerMode::kUndefined;

  if (before == PowerMode::kStandby) inflight_.CloseResponseRate();
  LOG(INFO) << "******** dpm: " << GetInstanceName() << " change DPM mode from " << PowerModeToString(before) << " to "
            << PowerModeToString(mode) << ", is virtual transition: " << int{info.is_virtual_transition}
            << ", framework request id " << info.framework_request_id << ", frame number: " << next_frame_number_;
  return mode;
}

void RetimingNode::SendFillerFrames(int64_t count, const std::optional<MulticamState>& multicam_state) {
  for (int64_t i = 0; i < count; ++i) {
    const int64_t number = next_frame_number_++;
    Send<DropPayloadFrame<RequestPayload>>(request_output_, multicam_state, number);
    Send<DpmFrame>(dpm_mode_output_, multicam_state, number, PowerMode::kUndefined, PowerModeUpdateInfo());
  }
}

Status RetimingNode::ProcessInput(const InputFrameMap& input) {
  CHECK_LE(input.frames.size(), 1u) << "Only expecting 1 input at a time";
  if (input.frames.empty()) return OkStatus();
  const auto& [port, rel_frame_bundle] = *input.frames.begin();
  const size_t batch_size_per_input_port = port->window_params().size;
  CHECK_EQ(rel_frame_bundle.size(), batch_size_per_input_port) << "wrong bundle size on " << *port;
  if (rel_frame_bundle.empty()) return OkStatus();

  if (port == &shutter_notification_input_) {
    for (const RelFrame& entry : rel_frame_bundle) RETURN_IF_ERROR(AcceptShutter(*entry.frame()));
    SendResponses<ShutterResponse>(shutter_delivery_mutex_);
    // Pictures that came before their shutter. Without any, the next shutter need not wait for one being delivered.
    if (inflight_.HasResponse<ImageResponse>()) SendResponses<ImageResponse>(image_delivery_mutex_);
  } else if (port == &metadata_response_input_ || port == &early_metadata_response_input_) {
    const bool early = port == &early_metadata_response_input_;
    for (const RelFrame& entry : rel_frame_bundle) RETURN_IF_ERROR(AcceptMetadata(*entry.frame(), early));
    SendResponses<MetadataResponse>(metadata_delivery_mutex_);
  } else {
    const auto stream = stream_id_by_port_.find(port);
    if (stream == stream_id_by_port_.end()) {
      return NotFoundErrorBuilder() << "No stream ID found for frame "
                                    << FrameToString(*rel_frame_bundle.front().frame()) << " on " << *port;
    }
    if (session_context_->GetFrameworkAllocator() == nullptr) {
      return FailedPreconditionError("Framework allocator not set");
    }
    for (const RelFrame& entry : rel_frame_bundle) RETURN_IF_ERROR(AcceptImage(*entry.frame(), stream->second));
    SendResponses<ImageResponse>(image_delivery_mutex_);
  }
  while (RetireOldestRequest()) OnRoomForRequest({.accepted_reason = AcceptedReason::kRequestRetired});
  return OkStatus();
}

Status RetimingNode::AcceptShutter(const Frame& frame) {
  const int64_t number = frame.GetAbsoluteFrameNumber();
  const auto read = [&]() -> StatusOr<std::optional<ShutterInfo>> {
    if (!frame.IsUsable()) return std::nullopt;
    return ReadShutter(frame);
  };
  ASSIGN_OR_RETURN(const bool has_request, inflight_.AcceptShutter(number, read));
  if (has_request) {
    OnRoomForRequest({.accepted_reason = AcceptedReason::kShutterOccurred, .shutter_frame = number});
  }
  return OkStatus();
}

Status RetimingNode::AcceptMetadata(const Frame& frame, bool early) {
  std::shared_ptr<const CameraMetadata> metadata;
  if (frame.IsUsable()) {
    ASSIGN_OR_RETURN(metadata, frame.AsMetadata());
  }
  inflight_.AcceptMetadata(frame.GetAbsoluteFrameNumber(), early, std::move(metadata));
  return OkStatus();
}

Status RetimingNode::AcceptImage(const Frame& frame, int32_t stream_id) {
  std::optional<FilledImage> image;
  if (frame.IsUsable()) {
    ASSIGN_OR_RETURN(image, ReadImage(frame));
  }
  inflight_.AcceptImage(frame.GetAbsoluteFrameNumber(), stream_id, std::move(image));
  return OkStatus();
}

// When this returns, what the caller queued has reached the session, by this thread or by another.
template <typename Response>
void RetimingNode::SendResponses(Mutex& delivery_mutex) {
  MutexLock delivery_lock(delivery_mutex);
  while (std::optional<Response> response = inflight_.TakeResponse<Response>()) {
    // A refused response counts as sent: there is no better one to come, and every later request waits for this.
    if (const Status status = Report(*response); !status.ok()) {
      LOG(ERROR) << log_name_ << ", The session refused a response to request " << response->request_id << ": "
                 << status;
    }
    inflight_.OnSent(*response);
    if constexpr (std::is_same_v<Response, ImageResponse>) OnImageReturned(*response);
  }
}

Status RetimingNode::Report(ShutterResponse& response) {
  return session_context_->OnShutterNotify(response.request_id, response.shutter, camera_id_);
}

Status RetimingNode::Report(MetadataResponse& response) {
  // The loss of metadata ends the request, and must not overtake a good shutter that is on its way.
  if (response.metadata == nullptr) SendResponses<ShutterResponse>(shutter_delivery_mutex_);
  return session_context_->OnMetadataFrameDone(response.metadata, response.request_id, camera_id_,
                                               response.partial_result, {});
}

Status RetimingNode::Report(ImageResponse& response) {
  if (!response.image.has_value()) {
    session_context_->GetFrameworkAllocator()->UnregisterImage({response.request_id, response.stream_id});
    LOG(INFO) << log_name_ << ", Reporting image frame drop to framework for stream id: " << response.stream_id
              << ", request id: " << response.request_id;
    return session_context_->OnImageFrameDone({}, response.stream_id, response.request_id, std::nullopt);
  }
  for (const int32_t fd : response.image->fds) {
    CHECK_GE(fd, 0) << "Received invalid fd in image for framework request " << response.request_id;
  }
  if (preview_stream_ids_.contains(response.stream_id)) {
    frame_analyzer().RecordPreviewUpdate(hal_id(), response.frame_number);
  }
  return session_context_->OnImageFrameDone(std::move(response.image->fds), response.stream_id, response.request_id,
                                            response.image->buffer_metadata);
}

void RetimingNode::OnImageReturned(const ImageResponse& response) {
  if (!response.image.has_value() || !has_queued_requests_) return;
  OnRoomForRequest({.accepted_reason = AcceptedReason::kImageReturnedToFramework,
                    .returned_streams = {response.stream_id},
                    .returned_image_request = response.request_id});
}

bool RetimingNode::RetireOldestRequest() {
  const std::optional<InflightRequests::Retired> retired = inflight_.RetireOldest();
  if (!retired.has_value()) return false;
  const InflightRequest& request = retired->request;
  if (retired->stays_in_standby) ReleaseMemoryForStandby();
  RecordRetirement(request);
  if (profiler_ != nullptr && retired->was_counted && !request.HadError()) {
    profiler_->BeginInterval(profiler_label_, static_cast<int32_t>(request.frame_number()));
    profiler_->EndInterval(profiler_label_, static_cast<int32_t>(request.frame_number()));
  }
  if (retired->rate_report.has_value()) LOG(INFO) << log_name_ << ", " << *retired->rate_report;
  return true;
}

void RetimingNode::RecordRetirement(const InflightRequest& request) {
  if (request_translator_ != nullptr) {
    request_translator_->EraseRequest(request_output_.GetTimeDomain(), request.frame_number());
  }
  const uint32_t error = EnumToValue(request.GetErrorType(tolerated_stream_ids_));
  frame_analyzer().RecordFrameworkResponse(hal_id(), request.frame_number(), error, request.metadata_sizes);
  if (!request.is_video_preview) return;
  // The filler frames behind the request end with it.
  for (uint32_t filler = 1; filler < options_.response_window; ++filler) {
    frame_analyzer().RecordFrameworkResponse(hal_id(), request.frame_number() + filler, error, {});
  }
}

void RetimingNode::ReleaseMemoryForStandby() {
  if (graph_allocator_ != nullptr) graph_allocator_->Flush();
  // These modes have the largest framework buffers.
  const CameraMode mode = GuessCameraMode(nullptr, graph_configuration_.streams());
  if (mode != CameraMode::kPortrait && mode != CameraMode::kNight && mode != CameraMode::kPhotoMaxResolution) return;
  if (FrameworkAllocator* const allocator = session_context_->GetFrameworkAllocator()) allocator->Flush();
}

}  // namespace rezaz
