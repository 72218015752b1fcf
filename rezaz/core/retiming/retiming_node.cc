#include "rezaz/core/retiming/retiming_node.h"

#include <algorithm>
#include <csignal>
#include <map>

#include "rezaz/api/log/log.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/data_types/dpm.h"

namespace rezaz {
namespace {

WindowParams Batches(uint32_t size) { return {.size = static_cast<int32_t>(size), .skip = static_cast<int32_t>(size)}; }

SchedulingParams Scheduling(Priority usual, bool elevated) {
  return {.thread_config = {.priority = elevated ? Priority::kRealtime : usual}};
}

std::string MakeLogName(std::string_view node_name, const CameraId& camera) {
  return StrCat(node_name.find("reprocess") != std::string_view::npos ? "Reprocess" : "", CameraIdToString(camera),
                " (hal id: ", camera.GetVorivuCameraHalIdDeprecated(), ")");
}

std::unique_ptr<CommonProfilerAdapter> MakeProfiler() {
  const int32_t mode = GetIntProperty("vendor.camera.debug.profiler.processing", 0);
  if (mode <= 0) return nullptr;
  std::unique_ptr<CommonProfilerAdapter> profiler = CommonProfilerAdapter::Create(mode);
  profiler->SetDumpPrefix("/data/vendor/camera/profiler/");
  profiler->SetProfileName("Retiming-FPS");
  return profiler;
}

}  // namespace

// Frames may keep it alive beyond the node, but only the node's own graph asks for a flush mark.
class RetimingNode::SensorTimeDomain : public TimeDomain {
 public:
  SensorTimeDomain(RetimingNode* node, uint32_t hal_id)
      : TimeDomain(StrCat("SensorTimeDomainCam", hal_id)), node_(node), hal_id_(hal_id) {}

  uint32_t GetId() const override { return hal_id_; }
  std::pair<int64_t, uint32_t> GetFlushMark(int64_t, uint32_t) override { return node_->FlushCurrentRequests(); }

 private:
  RetimingNode* const node_;
  const uint32_t hal_id_;
};

StatusOr<std::shared_ptr<RetimingNode>> RetimingNode::Make(
    std::string_view name, const GraphConfiguration& graph_configuration, SessionContext* session_context,
    RequestTranslator* request_translator, std::shared_ptr<Allocator> graph_allocator, RetimingNodeOptions options) {
  const PerfTrace trace(0, "RetimingNode::Make");
  if (graph_configuration.camera_ids().size() != 1) {
    return InvalidArgumentErrorBuilder() << "RetimingNode must be made for a single camera only, configuration has: "
                                         << graph_configuration.camera_ids().size();
  }
  // A reader of state dumps may close its pipe at any time.
  std::signal(SIGPIPE, SIG_IGN);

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
      time_domain_(std::make_shared<SensorTimeDomain>(this, hal_id())),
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
  MutexLock lock(mutex_);
  for (InflightRequest& request : current_requests_) request.MarkFlushed();
  if (current_requests_.empty()) return {next_frame_number_ - 1, last_framework_request_id_};
  return {current_requests_.front().frame_number(), current_requests_.front().request().request_id()};
}

Status RetimingNode::WaitFlushedRequestsDone(const CameraId& camera) {
  const PerfTrace trace(0, "RetimingNode::WaitFlushedRequestsDone");
  CheckCamera(camera);
  std::optional<ResponseRateWindow::Report> report;
  for (bool drained = false; !drained;) {
    {
      MutexLock lock(mutex_);
      while (!current_requests_.empty()) requests_retired_.Wait(mutex_);
    }
    // Requests that are entering as drops right now belong to the flush too.
    MutexLock dispatch_lock(dispatch_mutex_);
    MutexLock lock(mutex_);
    drained = current_requests_.empty();
    if (drained) {
      flushing_ = false;
      report = response_rate_.Close(GetCurrentBootTimeNanos());
    }
  }
  const PowerMode mode = power_mode_;
  if (report.has_value() && mode != PowerMode::kUndefined && mode != PowerMode::kStandby) {
    LOG(INFO) << log_name_ << ", " << *report;
  }
  return OkStatus();
}

Status RetimingNode::StopImpl() {
  std::deque<InflightRequest> abandoned;  // released after the locks
  MutexLock dispatch_lock(dispatch_mutex_);
  {
    MutexLock lock(mutex_);
    abandoned.swap(current_requests_);
    shutters_.responses.clear();
    metadata_.responses.clear();
    images_.responses.clear();
    inflight_frame_count_ = 0;
    inflight_count_by_stream_.clear();
    response_rate_ = {};
  }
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
  requests_retired_.SignalAll();
  return OkStatus();
}

uint64_t RetimingNode::GetInflightRequestCount() {
  MutexLock lock(mutex_);
  return current_requests_.size();
}

std::optional<int64_t> RetimingNode::GetMaxInflightManualExposureTime() {
  std::optional<int64_t> longest;
  MutexLock lock(mutex_);
  for (const InflightRequest& request : current_requests_) {
    const CameraMetadata* const settings = request.request().request_metadata().get();
    if (settings == nullptr) continue;
    const auto ae_mode = settings->GetEntryData<uint8_t>(ANDROID_CONTROL_AE_MODE);
    const auto exposure_time = settings->GetEntryData<int64_t>(ANDROID_SENSOR_EXPOSURE_TIME);
    if (ae_mode.empty() || ae_mode[0] != ANDROID_CONTROL_AE_MODE_OFF || exposure_time.empty()) continue;
    longest = std::max(longest.value_or(INT64_MIN), exposure_time[0]);
  }
  return longest;
}

std::optional<uint32_t> RetimingNode::GetOldestInflightRequestId() {
  MutexLock lock(mutex_);
  if (current_requests_.empty()) return std::nullopt;
  return current_requests_.front().request().request_id();
}

bool RetimingNode::HasResponsesBeingSent() {
  MutexLock lock(mutex_);
  return std::ranges::any_of(current_requests_, &InflightRequest::HasResponsesBeingSent);
}

void RetimingNode::DumpInflightRequests(std::ostream& out) {
  out << "Dumping inflight requests for " << GetFullInstanceName() << "\n";
  DumpState(out);
}

void RetimingNode::DumpState(std::ostream& out) {
  // A copy: the stream may be a pipe that nobody reads.
  const std::deque<InflightRequest> requests = [&] {
    MutexLock lock(mutex_);
    return current_requests_;
  }();
  if (requests.empty()) {
    out << "-- No pending requests --\n";
    return;
  }
  const auto dump_all = [&](void (InflightRequest::*dump)(std::ostream&) const) {
    for (const InflightRequest& request : requests) {
      out << " Request frame absolute frame number: " << request.frame_number() << "\n";
      (request.*dump)(out);
      out << "\n";
    }
  };
  out << "-- Metadata Response states for current requests --\n";
  dump_all(&InflightRequest::DumpMetadataStates);
  out << "-- Image Response states for current requests --\n";
  dump_all(&InflightRequest::DumpImageStates);
  out << "-- Current request framework request ids --\n";
  for (const InflightRequest& request : requests) out << " - " << request.request().request_id() << "\n";
}

}  // namespace rezaz
