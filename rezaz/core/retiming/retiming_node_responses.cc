// The way of a response out of the graph, and the end of its request. The inputs are synchronous, so every frame that
// arrives here is done.

#include <algorithm>
#include <type_traits>

#include "rezaz/api/log/log.h"
#include "rezaz/api/memory/image.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/controllers/request_translator/request_translator.h"
#include "rezaz/core/retiming/retiming_node.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/utils/camera_mode/guess_camera_mode.h"

namespace rezaz {
namespace {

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

Status RetimingNode::ProcessInput(const InputFrameMap& input) {
  CHECK_LE(input.frames.size(), 1u) << "Only expecting 1 input at a time";
  if (input.frames.empty()) return OkStatus();
  const auto& [port, rel_frame_bundle] = *input.frames.begin();
  const size_t batch_size_per_input_port = port->window_params().size;
  CHECK_EQ(rel_frame_bundle.size(), batch_size_per_input_port) << "wrong bundle size on " << *port;
  if (rel_frame_bundle.empty()) return OkStatus();

  if (port == &shutter_notification_input_) {
    for (const RelFrame& entry : rel_frame_bundle) RETURN_IF_ERROR(AcceptShutter(*entry.frame()));
    SendResponses(shutters_);
  } else if (port == &metadata_response_input_ || port == &early_metadata_response_input_) {
    const bool early = port == &early_metadata_response_input_;
    for (const RelFrame& entry : rel_frame_bundle) RETURN_IF_ERROR(AcceptMetadata(*entry.frame(), early));
    SendResponses(metadata_);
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
    SendResponses(images_);
  }
  while (RetireOldestRequest()) OnRoomForRequest({.accepted_reason = AcceptedReason::kRequestRetired});
  return OkStatus();
}

InflightRequest* RetimingNode::FindRequest(int64_t frame_number) {
  const auto it = std::ranges::lower_bound(current_requests_, frame_number, {}, &InflightRequest::frame_number);
  return it != current_requests_.end() && it->frame_number() == frame_number ? &*it : nullptr;
}

Status RetimingNode::AcceptShutter(const Frame& frame) {
  {
    MutexLock lock(mutex_);
    InflightRequest* const request = FindRequest(frame.GetAbsoluteFrameNumber());
    if (request == nullptr) return OkStatus();
    std::optional<ShutterInfo> shutter;
    if (frame.IsUsable() && !request->flushed()) {  // no other needs to have its times
      ASSIGN_OR_RETURN(shutter, ReadShutter(frame));
    }
    request->AcceptShutter(std::move(shutter), shutters_.responses);
    --inflight_frame_count_;
  }
  OnRoomForRequest(
      {.accepted_reason = AcceptedReason::kShutterOccurred, .shutter_frame = frame.GetAbsoluteFrameNumber()});
  return OkStatus();
}

Status RetimingNode::AcceptMetadata(const Frame& frame, bool early) {
  std::shared_ptr<const CameraMetadata> metadata;
  if (frame.IsUsable()) {
    ASSIGN_OR_RETURN(metadata, frame.AsMetadata());
  }
  MutexLock lock(mutex_);
  InflightRequest* const request = FindRequest(frame.GetAbsoluteFrameNumber());
  if (request == nullptr) return OkStatus();
  if (early) {
    request->AcceptEarlyMetadata(metadata, metadata_.responses);
  } else {
    request->AcceptFinalMetadata(metadata, metadata_.responses);
  }
  return OkStatus();
}

Status RetimingNode::AcceptImage(const Frame& frame, int32_t stream_id) {
  std::optional<FilledImage> image;
  if (frame.IsUsable()) {
    ASSIGN_OR_RETURN(image, ReadImage(frame));
  }
  MutexLock lock(mutex_);
  InflightRequest* const request = FindRequest(frame.GetAbsoluteFrameNumber());
  if (request != nullptr) request->AcceptImage(stream_id, std::move(image), images_.responses);
  return OkStatus();
}

// When this returns, what the caller queued has reached the session, by this thread or by another.
template <typename Response>
void RetimingNode::SendResponses(DeliveryQueue<Response>& queue) {
  constexpr bool kImages = std::is_same_v<Response, ImageResponse>;
  MutexLock delivery_lock(queue.delivery_mutex);
  while (true) {
    std::optional<Response> response;
    {
      MutexLock lock(mutex_);
      if (queue.responses.empty()) return;
      response = std::move(queue.responses.front());
      queue.responses.pop_front();
    }
    // A refused response counts as sent: there is no better one to come, and every later request waits for this.
    if (const Status status = Report(*response); !status.ok()) {
      LOG(ERROR) << log_name_ << ", The session refused a response to request " << response->request_id << ": "
                 << status;
    }
    {
      MutexLock lock(mutex_);
      response->state->stage = ResponseState::Stage::kSent;
      if constexpr (kImages) --inflight_count_by_stream_[response->stream_id];
    }
    if constexpr (kImages) OnImageReturned(*response);
  }
}

Status RetimingNode::Report(ShutterResponse& response) {
  return session_context_->OnShutterNotify(response.request_id, response.shutter, camera_id_);
}

Status RetimingNode::Report(MetadataResponse& response) {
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
    performance_analyzer().RecordPreviewUpdate(hal_id(), response.frame_number);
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
  const auto asks_for_normal = [](const InflightRequest& request) {
    return request.requested_power_mode == PowerMode::kNormal;
  };
  std::optional<InflightRequest> request;
  std::optional<ResponseRateWindow::Report> rate_report;
  bool counted = false;
  bool stays_in_standby = false;
  {
    MutexLock lock(mutex_);
    if (current_requests_.empty() || !current_requests_.front().IsComplete()) return false;
    request = std::move(current_requests_.front());
    current_requests_.pop_front();
    counted = response_rate_.is_open();
    rate_report = response_rate_.Count(request->HadError(), GetCurrentBootTimeNanos());
    stays_in_standby = request->requested_power_mode == PowerMode::kStandby &&
                       std::ranges::none_of(current_requests_, asks_for_normal);
    if (current_requests_.empty()) requests_retired_.SignalAll();
  }

  if (stays_in_standby) ReleaseMemoryForStandby();
  RecordRetirement(*request);
  if (profiler_ != nullptr && counted && !request->HadError()) {
    profiler_->BeginInterval(profiler_label_, static_cast<int32_t>(request->frame_number()));
    profiler_->EndInterval(profiler_label_, static_cast<int32_t>(request->frame_number()));
  }
  if (rate_report.has_value()) LOG(INFO) << log_name_ << ", " << *rate_report;
  return true;
}

void RetimingNode::RecordRetirement(const InflightRequest& request) {
  if (request_translator_ != nullptr) {
    request_translator_->EraseRequest(request_output_.GetTimeDomain(), request.frame_number());
  }
  const uint32_t error = EnumToValue(request.GetErrorType(tolerated_stream_ids_));
  performance_analyzer().RecordFrameworkResponse(hal_id(), request.frame_number(), error, request.metadata_sizes);
  if (!request.is_video_preview) return;
  // The filler frames behind the request end with it.
  for (uint32_t filler = 1; filler < options_.response_window; ++filler) {
    performance_analyzer().RecordFrameworkResponse(hal_id(), request.frame_number() + filler, error, {});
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
