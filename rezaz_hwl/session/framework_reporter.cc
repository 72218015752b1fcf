/*
 * Finds the pipeline that a report of the graph belongs to, by camera or by stream id, and calls
 * the request manager with it, turning error numbers into Status. In the other direction it
 * obtains a buffer from the framework, gives it to the request and then injects its description
 * into the graph. The request manager and the callbacks are copied under the mutex and used after
 * it is released. SetSessionCallbacks has to precede the first buffer request, and reports fail
 * with InvalidArgument until a request manager is set.
 */
#include "rezaz_hwl/session/framework_reporter.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/trace/trace.h"

namespace rezaz {

void FrameworkReporter::SetSessionCallbacks(const zch::SessionCallbacks& callbacks) {
  MutexLock lock(mutex_);
  session_callbacks_ = callbacks;
}

// Returns a copy, so that the caller can call into the framework without holding the mutex.
zch::SessionCallbacks FrameworkReporter::GetSessionCallbacks() const {
  MutexLock lock(mutex_);
  return session_callbacks_;
}

void FrameworkReporter::SetRequestManager(std::shared_ptr<RequestManager> requests) {
  MutexLock lock(mutex_);
  // After the swap the parameter holds the old manager. Parameters outlive the function's locals,
  // so the lock is released before the old manager can be destroyed.
  request_manager_.swap(requests);  // the old one goes after the lock
}

std::shared_ptr<RequestManager> FrameworkReporter::GetRequestManager() const {
  MutexLock lock(mutex_);
  return request_manager_;
}

void FrameworkReporter::ForgetStreams() {
  buffer_builder_.ForgetLayouts();
  // Back to the initial value, so that the old JPEG id cannot match a new stream that reuses the
  // number.
  jpeg_stream_id_ = -1;
}

// Joins two views of one stream id: the HAL's, which carries the override format and data space,
// and the framework's configuration from the request manager. The builder needs both, so if either
// is absent the answer is NotFound.
StatusOr<FreeImageBuffer> FrameworkReporter::DescribeBuffer(const Route& route, uint32_t frame_number,
                                                            const zch::StreamBuffer& buffer) {
  const auto* hal_streams =
      session_manager_.GetHalStreamInfoMap(route.requests->GetCameraOfPipeline(route.pipeline_id));
  // The camera of a routed pipeline must be known to the session manager; otherwise the process
  // stops here.
  CHECK(hal_streams != nullptr);
  const auto hal_stream = std::ranges::find(*hal_streams, buffer.stream_id, &HalStreamInfo::id);
  const zch::Stream* configured = route.requests->FindStream(route.pipeline_id, buffer.stream_id);
  if (hal_stream == hal_streams->end() || configured == nullptr) {
    return NotFoundErrorBuilder() << "Couldn't find the HalStreamInfo for pipeline ID " << route.pipeline_id
                                  << ", stream ID " << buffer.stream_id;
  }
  return buffer_builder_.BuildFreeImageBuffer(frame_number, buffer, *configured, *hal_stream);
}

// The returned route shares ownership of the request manager, so a report in progress keeps its
// manager even if SetRequestManager installs another meanwhile. No manager and an unknown camera
// give the same error.
StatusOr<FrameworkReporter::Route> FrameworkReporter::RouteByCamera(uint32_t camera_id) const {
  std::shared_ptr<RequestManager> requests = GetRequestManager();
  const auto pipeline_id = requests != nullptr ? requests->FindPipelineOfCamera(camera_id) : std::nullopt;
  if (pipeline_id) return Route{std::move(requests), *pipeline_id};
  return InvalidArgumentErrorBuilder() << "Couldn't find the pipeline id for the camera id(" << camera_id << ")";
}

// Returns an optional instead of a Status, as its two callers word their errors differently.
std::optional<FrameworkReporter::Route> FrameworkReporter::RouteByStream(int32_t stream_id) const {
  std::shared_ptr<RequestManager> requests = GetRequestManager();
  const auto pipeline_id = requests != nullptr ? requests->FindPipelineOfStream(stream_id) : std::nullopt;
  if (!pipeline_id) return std::nullopt;
  return Route{std::move(requests), *pipeline_id};
}

Status FrameworkReporter::OnShutterNotify(uint32_t frame_number, uint32_t camera_id, int64_t soe_timestamp,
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

Status FrameworkReporter::OnMetadataFrameDone(bool is_dropped, uint32_t frame_number, uint32_t camera_id,
                                              std::shared_ptr<const CameraMetadata> metadata, uint32_t partial_result,
                                              const RequestManager::PhysicalMetadata& physical_metadata) {
  PerfTrace trace(0, "OnMetadataFrameDone");
  ASSIGN_OR_RETURN(const Route route, RouteByCamera(camera_id));
  const status_t status = route.requests->OnMetadataFrameDone(frame_number, route.pipeline_id, is_dropped,
                                                              std::move(metadata), partial_result, physical_metadata);
  if (status == OK) return OkStatus();
  return StatusFromErrno(status, StrCat("RequestManager::OnMetadataFrameDone() failed!, frame_number: ", frame_number,
                                        ", camera_id: ", camera_id));
}

Status FrameworkReporter::OnImageFrameDone(bool is_dropped, uint32_t frame_number, int32_t stream_id,
                                           std::vector<int32_t> /*fds*/, std::optional<int64_t> buffer_metadata) {
  PerfTrace trace(0, "OnImageFrameDone");
  const std::optional<Route> route = RouteByStream(stream_id);
  if (!route)
    return InvalidArgumentErrorBuilder() << "Couldn't find the pipeline id for the stream id(" << stream_id << ")";
  // Told before the image itself is reported, and for a dropped snapshot as well, since is_dropped
  // plays no part in the test.
  if (stream_id == jpeg_stream_id_) route->requests->OnSnapshotDone();
  // The reporter knows the image by its ids alone, so the request manager supplies the handle
  // through this callback. Without buffer_metadata nothing is written.
  const status_t status = route->requests->OnImageFrameDone(frame_number, route->pipeline_id, is_dropped, stream_id,
                                                            [&](buffer_handle_t buffer) {
                                                              if (buffer_metadata)
                                                                WriteVendorBufferMetadata(buffer, *buffer_metadata);
                                                            });
  if (status == OK) return OkStatus();
  return StatusFromErrno(status, StrCat("RequestManager::OnImageFrameDone() failed!, frame_number: ", frame_number,
                                        ", stream_id: ", stream_id));
}

void FrameworkReporter::OnOverridePendingBuffer(uint32_t frame_number, uint32_t camera_id,
                                                const std::vector<StreamGroupState>& stream_groups,
                                                bool return_unused_buffers) {
  const StatusOr<Route> route = RouteByCamera(camera_id);
  // There is no status to return, so a camera without a pipeline is logged and the override
  // dropped.
  if (!route.ok()) {
    LOG(ERROR) << route.status().message();
    return;
  }
  // A null callback tells the request manager that unused buffers are not to be returned by this
  // call.
  route->requests->OverridePendingBuffers(frame_number, route->pipeline_id, stream_groups,
                                          return_unused_buffers ? GetSessionCallbacks().buffer_return : nullptr);
}

Status FrameworkReporter::RequestSingleStreamBuffer(int32_t stream_id, uint32_t frame_number) {
  PerfTrace trace(0, "RequestSingleStreamBuffer");
  // Checked before the framework is asked, as that call may wait for a buffer.
  if (is_flushing_) return AbortedError("The request is being flushed");
  const std::optional<Route> route = RouteByStream(stream_id);
  if (!route) return InvalidArgumentErrorBuilder() << "Failed to find the pipeline id for the stream " << stream_id;

  const zch::SessionCallbacks callbacks = GetSessionCallbacks();
  CHECK(callbacks.buffer_request != nullptr) << "SetSessionCallbacks comes first";
  std::vector<zch::StreamBuffer> buffers;
  // Asks for one buffer. An OK answer with an empty list counts as a failure too, which keeps
  // buffers[0] below valid.
  if (callbacks.buffer_request(stream_id, 1, &buffers, frame_number) != OK || buffers.empty()) {
    return ResourceExhaustedErrorBuilder()
           << "Failed to get stream buffer for frame_number: " << frame_number << ", stream_id: " << stream_id;
  }
  // A copy, because SetOutputBuffer may change its argument. After success it can hold the buffer
  // that the request had before, which is returned to the framework; buffers[0] remains the new
  // one for DescribeBuffer.
  zch::StreamBuffer left_over = buffers[0];
  const status_t status = route->requests->SetOutputBuffer(frame_number, route->pipeline_id, left_over);
  // The graph asks only when it has no buffer, so it does not use one that the request held before.
  if (status != OK || HasMemory(left_over)) callbacks.buffer_return({left_over});
  // A flush can begin after the check at the top. Mapping this error to Aborted gives the graph
  // the same answer in both cases.
  if (status == -ECANCELED) return AbortedError("The request has been flushed");
  if (status != OK) return StatusFromErrno(status, "Failed to update intermediate result");

  // From here on the buffer goes back with the request's result, filled or not.
  ASSIGN_OR_RETURN(FreeImageBuffer described, DescribeBuffer(*route, frame_number, buffers[0]));
  // On this path the graph receives the buffer by injection; the returned Status says only whether
  // that worked.
  RETURN_IF_ERROR(session_manager_.InjectFreeImageBuffer({std::move(described)}))
      << "Failed to session_manager->InjectFreeImageBuffer()";
  return OkStatus();
}

}  // namespace rezaz
