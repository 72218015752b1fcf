// The way of a request into the graph: the queue, the in-flight limits, and the frames that stand for it.

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/data_types/dpm.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/memory/framework_allocator.h"

namespace rezaz {
namespace {

constexpr size_t kMaxQueuedRequests = 32;

// Far above any sensor's, so that no application can have frames sent without end.
constexpr int64_t kMaxFramesPerRequest = 64;

const CameraMetadata& SettingsOf(const GraphRequestParam& param) {
  static const CameraMetadataImplementation kNoSettings;
  return param.request_settings != nullptr ? *param.request_settings : kNoSettings;
}

// The tag is the coordinator's, but an application can write it too: what is no mode counts as absent.
std::optional<PowerMode> GetRequestedPowerMode(const CameraMetadata& settings) {
  const std::optional<int32_t> value = settings.GetFirst<int32_t>(rezaz_vendor_tags::kDpmMode);
  if (!value.has_value() || *value < EnumToValue(PowerMode::kUndefined) || *value > EnumToValue(PowerMode::kStandby)) {
    return std::nullopt;
  }
  return static_cast<PowerMode>(*value);
}

PowerMode GetThermalPowerMode(ThrottlingSeverity severity) {
  switch (severity) {
    case ThrottlingSeverity::kNone: return PowerMode::kNormal;
    case ThrottlingSeverity::kLight: return PowerMode::kLowPowerLight;
    case ThrottlingSeverity::kModerate: return PowerMode::kLowPowerUltra;
    default: return PowerMode::kLowPowerExtreme;
  }
}

PowerModeUpdateInfo GetUpdateInfo(uint32_t request_id, const CameraMetadata& settings) {
  using namespace rezaz_vendor_tags;
  return {.mixed_mode = static_cast<int8_t>(settings.GetFirst<uint8_t>(kDpmMixedMode).value_or(0)),
          .framework_request_id = request_id,
          .is_virtual_transition = settings.GetFirst<uint8_t>(kVirtualTransition).value_or(0) != 0,
          .update_ref = settings.GetFirst<int32_t>(kDpmUpdateRef).value_or(-1),
          .previous_update_ref = settings.GetFirst<int32_t>(kDpmPreviousUpdateRef).value_or(-1)};
}

// A high-speed session that only previews asks for [30, 240]: the sensor makes eight frames for each request.
int64_t GetFramesPerRequest(const CameraMetadata& settings) {
  const auto range = settings.GetEntryData<int32_t>(ANDROID_CONTROL_AE_TARGET_FPS_RANGE);
  if (range.size() < 2) return 1;
  const auto [low, high] = std::minmax(range[0], range[1]);
  return low > 0 ? std::min<int64_t>(high / low, kMaxFramesPerRequest) : 1;
}

Frame::MulticamState ToFrameState(const MulticamState& state) {
  Frame::MulticamState frame_state = {state.lead_camera_id, state.first_follower(), state.multicam_frame_number};
  for (const int32_t camera : state.requested_camera_ids) {
    if (camera != -1) frame_state.active_camera_ids.insert(camera);
  }
  return frame_state;
}

// The arguments are those of F after its time domain.
template <typename F, typename... Args>
void Send(OutputPort& port, const std::optional<MulticamState>& state, Args&&... args) {
  if (!state.has_value()) return port.Send(std::make_shared<F>(port.GetTimeDomain(), std::forward<Args>(args)...));
  port.Send(std::make_shared<MulticamRoutableFrame<F>>(/*marker=*/0u, ToFrameState(*state), std::nullopt,
                                                       port.GetTimeDomain(), std::forward<Args>(args)...));
}

}  // namespace

Status RetimingNode::InjectRequest(std::vector<GraphRequestParam> params) {
  CHECK(!params.empty());
  QueuedRequest queued = {std::move(params), {}};
  {
    MutexLock dispatch_lock(dispatch_mutex_);
    int64_t frame_number = next_frame_number_;
    for (const GraphRequestParam& param : queued.params) {
      CheckCamera(param.physical_camera_id);
      performance_analyzer().RecordRequestReceived(hal_id(), frame_number++);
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
  if (frontend_limit != 0 && !options_.ignore_frontend_inflight_limit) {
    MutexLock lock(mutex_);
    if (inflight_frame_count_ >= frontend_limit) return false;
  }
  for (const int32_t stream_id : image_stream_ids_) {
    uint64_t count = std::ranges::count_if(queued.params, [&](const GraphRequestParam& param) {
      return param.requested_output_streams.contains(stream_id);
    });
    if (count == 0) continue;
    {
      MutexLock lock(mutex_);
      count += inflight_count_by_stream_[stream_id];
    }
    if (count > session_context_->GetStreamInflightLimit(stream_id)) {
      LOG_EVERY_N_SEC(WARNING, 1) << "Too many inflight requests on stream " << stream_id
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

  std::optional<MulticamState> multicam_state;
  for (GraphRequestParam& param : queued.params) {
    const int64_t frame_count = options_.batch_size > 1 ? GetFramesPerRequest(SettingsOf(param)) : 1;
    multicam_state = Dispatch(std::move(param), record, drop);
    SendFillerFrames(frame_count - 1, multicam_state);
  }
  if (options_.pad_batches) SendFillerFrames(int64_t{options_.batch_size} - std::ssize(queued.params), multicam_state);
  queued.done.Signal(OkStatus());
}

std::optional<MulticamState> RetimingNode::Dispatch(GraphRequestParam moved_param, RequestAnalyzerRecord record,
                                                    bool drop) {
  using rezaz_api::StreamMode;
  const auto param = std::make_shared<const GraphRequestParam>(std::move(moved_param));
  const CameraMetadata& settings = SettingsOf(*param);
  const int64_t number = next_frame_number_;
  const StreamMode stream_mode = GetStreamModeOf(*param, settings);
  const std::optional<PowerMode> requested_mode = GetRequestedPowerMode(settings);
  std::optional<MulticamState> state;
  if (const StatusOr<MulticamState> read = GetMulticamState(settings); read.ok()) state = *read;

  InflightRequest request(RequestPayload(param), number, has_early_metadata_, image_stream_ids_);
  request.requested_power_mode = requested_mode;
  request.is_video_preview = stream_mode == StreamMode::kVideoPreview;
  if (drop) request.MarkFlushed();
  {
    MutexLock lock(mutex_);
    current_requests_.push_back(std::move(request));
    record.inflight_requests = static_cast<int32_t>(current_requests_.size());
    ++inflight_frame_count_;
    for (const int32_t stream_id : param->requested_output_streams) ++inflight_count_by_stream_[stream_id];
  }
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
  performance_analyzer().RecordRequestAccepted(hal_id(), number, std::move(record));

  if (state.has_value()) UpdateDecimation(state->fps_decimation_factor);
  const PowerModeUpdateInfo update_info = GetUpdateInfo(param->frame_number, settings);
  Send<DpmFrame>(dpm_mode_output_, state, number, UpdatePowerMode(requested_mode, update_info), update_info,
                 state.has_value() ? state->virtual_transitions : VirtualTransitionCameraInfo());
  if (drop) {
    Send<DropPayloadFrame<RequestPayload>>(request_output_, state, number);
  } else {
    Send<InlinePayloadFrame<RequestPayload>>(request_output_, state, false, number, number, RequestPayload(param));
  }
  ++next_frame_number_;
  last_framework_request_id_ = param->frame_number;
  return state;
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

  if (before == PowerMode::kStandby) {
    MutexLock lock(mutex_);
    response_rate_ = {};
  }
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

}  // namespace rezaz
