// How requests and buffers pass through a CameraDeviceSessionHwlImpl into the graph, and its reports back out.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/android/camera_quor_client.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz_hwl/session/active_camera_device_tracker.h"
#include "rezaz_hwl/session/camera_device_session_hwl_impl.h"
#include "rezaz_hwl/session/camera_thermal_manager.h"

namespace rezaz {

status_t CameraDeviceSessionHwlImpl::SubmitRequest(zch::HwlPipelineRequest& request) {
  return Submit({&request, 1}, /*is_batch=*/false);
}

status_t CameraDeviceSessionHwlImpl::SubmitRequests(std::vector<zch::HwlPipelineRequest>& requests) {
  return Submit(requests, /*is_batch=*/true);
}

status_t CameraDeviceSessionHwlImpl::Submit(std::span<zch::HwlPipelineRequest> requests, bool is_batch) {
  constexpr auto kStage = camera_quor::CameraStage::kSubmitRequest;
  auto& telemetry = camera_quor::CameraQuorClient::GetInstance();
  MutexLock lock(session_mutex_);
  if (!std::exchange(first_request_recorded_, true)) telemetry.RecordCameraStage(camera_id_, kStage);

  for (size_t i = 0; i < requests.size(); ++i) {
    const BatchPosition in_batch = i + 1 == requests.size() ? BatchPosition::kLast : BatchPosition::kMember;
    const status_t status = SubmitRequestLocked(requests[i], is_batch ? in_batch : BatchPosition::kAlone);
    if (status == OK) continue;
    if (i > 0) GetRequestManager()->AbortUninjectedRequests();  // their batch will never be complete
    telemetry.RecordCameraSoftwareError(camera_id_, kStage);
    return status;
  }
  return OK;
}

status_t CameraDeviceSessionHwlImpl::SubmitRequestLocked(zch::HwlPipelineRequest& request, BatchPosition position) {
  PerfTrace trace(0, "SubmitRequestLocked");
  if (!pipelines_built_) {
    LOG(ERROR) << "request_manager_ is not initialized!";
    return -ENODEV;
  }
  const Route route = {GetRequestManager(), request.pipeline_id};
  if (!route.requests->ValidateHwlPipelineRequest(request)) {
    LOG(ERROR) << "ValidateHwlPipelineRequest() failed!";
    LOG(ERROR) << "RequestManager::SubmitRequest() failed!, frame_number: " << request.frame_number
               << ", errno: " << -EINVAL;
    return -EINVAL;
  }

  std::vector<FreeImageBuffer> free_buffers;
  for (const auto* buffers : {&request.output_buffers, &request.input_buffers}) {
    for (const zch::StreamBuffer& buffer : *buffers) {
      if (!HasMemory(buffer)) continue;
      StatusOr<FreeImageBuffer> described = DescribeBuffer(route, request.frame_number, buffer);
      if (!described.ok()) {
        LOG(ERROR) << "Frame " << request.frame_number << " has a bad buffer for stream " << buffer.stream_id << ": "
                   << described.status();
        return -EINVAL;
      }
      free_buffers.push_back(*std::move(described));
    }
  }
  if (!free_buffers.empty() || !buffer_management_enabled_) {
    if (const Status status = session_manager_->InjectFreeImageBuffer(std::move(free_buffers)); !status.ok()) {
      LOG(ERROR) << "Failed to session_manager->InjectFreeImageBuffer(), " << status;
      return -ENODEV;
    }
  }

  route.requests->SubmitRequest(request, position, CameraThermalManager::GetInstance().GetCurrentThrottlingState());
  return position == BatchPosition::kMember ? OK : InjectDueRequests(*route.requests, request);
}

status_t CameraDeviceSessionHwlImpl::InjectDueRequests(RequestManager& requests,
                                                       const zch::HwlPipelineRequest& latest) {
  // Before, so that a flush frees an injection that waits for room; and after, in case one came in between.
  graph_started_ = true;
  const std::vector<CaptureRequestRecord> due = requests.TakeRequestsToInject(latest.pipeline_id);
  if (const Status status = due.empty() ? OkStatus() : session_manager_->InjectRequest(due); !status.ok()) {
    LOG(ERROR) << "Failed to session_manager->InjectRequest(), frame_number: " << latest.frame_number << ", " << status;
    requests.RemoveIntermediateResult(latest.frame_number, latest.pipeline_id);  // the error is its answer
    for (const CaptureRequestRecord& record : due) requests.AbortRequest(record.frame_number, latest.pipeline_id);
    return -ENODEV;
  }
  ActiveCameraDeviceTracker::GetInstance().WaitForCameraAddition();
  graph_started_ = true;
  return OK;
}

StatusOr<FreeImageBuffer> CameraDeviceSessionHwlImpl::DescribeBuffer(const Route& route, uint32_t frame_number,
                                                                     const zch::StreamBuffer& buffer) {
  const auto* hal_streams =
      session_manager_->GetHalStreamInfoMap(route.requests->GetCameraOfPipeline(route.pipeline_id));
  CHECK(hal_streams != nullptr);
  const auto hal_stream = std::ranges::find(*hal_streams, buffer.stream_id, &HalStreamInfo::id);
  const zch::Stream* configured = route.requests->FindStream(route.pipeline_id, buffer.stream_id);
  if (hal_stream == hal_streams->end() || configured == nullptr) {
    return NotFoundErrorBuilder() << "Couldn't find the HalStreamInfo for pipeline ID " << route.pipeline_id
                                  << ", stream ID " << buffer.stream_id;
  }
  return buffer_builder_.BuildFreeImageBuffer(frame_number, buffer, *configured, *hal_stream);
}

status_t CameraDeviceSessionHwlImpl::Flush() {
  PerfTrace trace(0, "Flush");
  LOG(INFO) << "Flush entered, camera_id: " << camera_id_;
  MutexLock lock(flush_mutex_);
  if (!graph_started_.exchange(false)) return OK;
  const std::shared_ptr<RequestManager> requests = GetRequestManager();
  requests->EndVendorBatching();
  session_manager_->Flush();
  requests->AbortIncompleteVendorBatch();
  ActiveCameraDeviceTracker::GetInstance().WaitForCameraAddition();
  return OK;
}

void CameraDeviceSessionHwlImpl::NotifyRepeatingRequestEnd(uint32_t frame_number) {
  session_manager_->NotifyPerformanceAnalyzer(frame_number);
  if (const auto requests = GetRequestManager()) requests->EndVendorBatching();
}

void CameraDeviceSessionHwlImpl::RemoveBuffer(buffer_handle_t buffer) {
  if (buffer == nullptr || buffer->numFds < 1) return;
  if (const auto requests = GetRequestManager()) requests->AddRemovedBuffer(buffer->data[0]);
  session_manager_->RemoveFrameworkBuffer(buffer->data[0]);
}

StatusOr<CameraDeviceSessionHwlImpl::Route> CameraDeviceSessionHwlImpl::RouteByCamera(uint32_t camera_id) const {
  std::shared_ptr<RequestManager> requests = GetRequestManager();
  const auto pipeline_id = requests != nullptr ? requests->FindPipelineOfCamera(camera_id) : std::nullopt;
  if (pipeline_id) return Route{std::move(requests), *pipeline_id};
  return InvalidArgumentErrorBuilder() << "Couldn't find the pipeline id for the camera id(" << camera_id << ")";
}

std::optional<CameraDeviceSessionHwlImpl::Route> CameraDeviceSessionHwlImpl::RouteByStream(int32_t stream_id) const {
  std::shared_ptr<RequestManager> requests = GetRequestManager();
  const auto pipeline_id = requests != nullptr ? requests->FindPipelineOfStream(stream_id) : std::nullopt;
  if (!pipeline_id) return std::nullopt;
  return Route{std::move(requests), *pipeline_id};
}

Status CameraDeviceSessionHwlImpl::OnShutterNotify(uint32_t frame_number, uint32_t camera_id, int64_t soe_timestamp,
                                                   int64_t readout_timestamp,
                                                   const std::vector<StreamGroupState>& stream_groups) {
  PerfTrace trace(0, "OnShutterNotify");
  ASSIGN_OR_RETURN(const Route route, RouteByCamera(camera_id));
  const status_t status =
      route.requests->OnShutterNotify(frame_number, route.pipeline_id, soe_timestamp, readout_timestamp, stream_groups);
  if (status == OK) return OkStatus();
  return StatusFromErrno(status, StrCat("RequestManager::OnShutterNotify() failed!, frame_number: ", frame_number,
                                        ", camera_id: ", camera_id));
}

Status CameraDeviceSessionHwlImpl::OnMetadataFrameDone(bool is_dropped, uint32_t frame_number, uint32_t camera_id,
                                                       std::shared_ptr<const CameraMetadata> metadata,
                                                       uint32_t partial_result,
                                                       const RequestManager::PhysicalMetadata& physical_metadata) {
  PerfTrace trace(0, "OnMetadataFrameDone");
  ASSIGN_OR_RETURN(const Route route, RouteByCamera(camera_id));
  const status_t status = route.requests->OnMetadataFrameDone(frame_number, route.pipeline_id, is_dropped,
                                                              std::move(metadata), partial_result, physical_metadata);
  if (status == OK) return OkStatus();
  return StatusFromErrno(status, StrCat("RequestManager::OnMetadataFrameDone() failed!, frame_number: ", frame_number,
                                        ", camera_id: ", camera_id));
}

Status CameraDeviceSessionHwlImpl::OnImageFrameDone(bool is_dropped, uint32_t frame_number, int32_t stream_id,
                                                    std::vector<int32_t> /*fds*/,
                                                    std::optional<int64_t> buffer_metadata) {
  PerfTrace trace(0, "OnImageFrameDone");
  const std::optional<Route> route = RouteByStream(stream_id);
  if (!route)
    return InvalidArgumentErrorBuilder() << "Couldn't find the pipeline id for the stream id(" << stream_id << ")";
  if (stream_id == jpeg_stream_id_) route->requests->OnSnapshotDone();
  const status_t status = route->requests->OnImageFrameDone(frame_number, route->pipeline_id, is_dropped, stream_id,
                                                            [&](buffer_handle_t buffer) {
                                                              if (buffer_metadata)
                                                                WriteVendorBufferMetadata(buffer, *buffer_metadata);
                                                            });
  if (status == OK) return OkStatus();
  return StatusFromErrno(status, StrCat("RequestManager::OnImageFrameDone() failed!, frame_number: ", frame_number,
                                        ", stream_id: ", stream_id));
}

void CameraDeviceSessionHwlImpl::OnOverridePendingBuffer(uint32_t frame_number, uint32_t camera_id,
                                                         const std::vector<StreamGroupState>& stream_groups,
                                                         bool return_unused_buffers) {
  const StatusOr<Route> route = RouteByCamera(camera_id);
  if (!route.ok()) {
    LOG(ERROR) << route.status().message();
    return;
  }
  route->requests->OverridePendingBuffers(frame_number, route->pipeline_id, stream_groups,
                                          return_unused_buffers ? GetSessionCallbacks().buffer_return : nullptr);
}

Status CameraDeviceSessionHwlImpl::RequestSingleStreamBuffer(int32_t stream_id, uint32_t frame_number) {
  PerfTrace trace(0, "RequestSingleStreamBuffer");
  const std::optional<Route> route = RouteByStream(stream_id);
  if (!route) return InvalidArgumentErrorBuilder() << "Failed to find the pipeline id for the stream " << stream_id;

  const zch::SessionCallbacks callbacks = GetSessionCallbacks();
  CHECK(callbacks.buffer_request != nullptr) << "SetSessionCallbacks comes first";
  std::vector<zch::StreamBuffer> buffers;
  if (callbacks.buffer_request(stream_id, 1, &buffers, frame_number) != OK || buffers.empty()) {
    return ResourceExhaustedErrorBuilder()
           << "Failed to get stream buffer for frame_number: " << frame_number << ", stream_id: " << stream_id;
  }
  zch::StreamBuffer left_over = buffers[0];
  const status_t status = route->requests->SetOutputBuffer(frame_number, route->pipeline_id, left_over);
  // The graph asks only when it has no buffer, so it does not use one that the request held before.
  if (status != OK || HasMemory(left_over)) callbacks.buffer_return({left_over});
  if (status != OK) return StatusFromErrno(status, "Failed to update intermediate result");

  // From here on the buffer goes back with the request's result, filled or not.
  ASSIGN_OR_RETURN(FreeImageBuffer described, DescribeBuffer(*route, frame_number, buffers[0]));
  RETURN_IF_ERROR(session_manager_->InjectFreeImageBuffer({std::move(described)}))
      << "Failed to session_manager->InjectFreeImageBuffer()";
  return OkStatus();
}

}  // namespace rezaz
