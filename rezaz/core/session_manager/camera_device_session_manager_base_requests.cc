// Requests and buffers on their way into a session's graph, results on their way out, and the flush.
#include <pthread.h>

#include <thread>
#include <utility>

#include "absl/strings/str_join.h"
#include "rezaz/api/log/log.h"
#include "rezaz/api/metadata/camera_metadata_implementation.h"
#include "rezaz/api/metadata/vendor_tags.h"
#include "rezaz/api/profiling/camera_performance_analyzer.h"
#include "rezaz/api/profiling/common_profiler_adapter.h"
#include "rezaz/api/strings/strings.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/core/session_manager/camera_device_session_manager_base.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/graph_configuration.h"
#include "rezaz/fabric/graph/graph_runner.h"
#include "rezaz/fabric/graph/processing_graph.h"
#include "rezaz/memory/framework_allocator.h"
#include "rezaz/metadata/camera_characteristics_utils.h"

namespace rezaz {
namespace {

// Requests and free buffers are checked, translated to the graph's camera ids and handed to the
// entry point of the built graph; without a graph they are refused. Results come back through the
// On methods, which tell a drop from a real result and pass both to the observer, so the observer
// has to be set before the graph delivers anything. Flush empties the graph under graph_mutex_ and
// leaves the framework allocator's flush running in framework_flush_. The next free buffers wait
// for that future before they enter the graph.
constexpr uint32_t kCameraModeTracePeriod = 100;  // requests; a trace that begins late shows the mode, too
constexpr int kFlushTraceLevel = 5;
constexpr Duration kFlushBoost = Milliseconds(200);
constexpr Duration kFlushReportTimeout = Seconds(2);
constexpr Duration kFlushAbortTimeout = Seconds(3);  // from the report

// Missing settings, a missing tag and a zero all count as no. The test for an empty entry has to
// come first, because entry[0] does not exist then.
bool RequestsProfiling(const CameraMetadata* settings) {
  if (settings == nullptr) return false;
  const auto entry = settings->GetEntryData<uint8_t>(rezaz_vendor_tags::kDynamicProfiling);
  return !entry.empty() && entry[0] != 0;
}

// The framework would wait for ever for a flush that hangs; a new process serves it better.
void SelfDestruct(std::future<void> done, GraphRunner* runner) {
  pthread_setname_np(pthread_self(), "SelfDestruct");
  // A flush that ends in time sets the promise, which wakes this thread at once, so a normal flush
  // does not wait out the two seconds.
  if (done.wait_for(ToChronoNanoseconds(kFlushReportTimeout)) == std::future_status::ready) return;
  LOG(WARNING) << "Flush took longer than " << FormatDuration(kFlushReportTimeout);
  runner->GenerateGraphStateReport("Flush took longer than expected", /*from_crash=*/false);
  // The second wait starts only when the report is written. A flush that stays stuck therefore
  // ends the process after 2 + 3 = 5 seconds plus the time that the report took.
  if (done.wait_for(ToChronoNanoseconds(kFlushAbortTimeout)) == std::future_status::ready) return;
  LOG(FATAL) << "Timed out while trying to flush processing graph";
}

}  // namespace

// An empty batch is a programming error and fatal, while a missing graph is an ordinary failure
// that the caller gets back.
Status CameraDeviceSessionManagerBase::InjectRequest(const std::vector<CaptureRequestRecord>& params) {
  CHECK(!params.empty());
  if (built_.graph == nullptr) return FailedPreconditionError("Graph is uninitialized");

  // The whole batch is translated before anything is injected. If the third of four records names
  // an unknown camera, the first two do not reach the graph either.
  std::vector<GraphRequestParam> requests;
  requests.reserve(params.size());
  for (const CaptureRequestRecord& record : params) {
    ASSIGN_OR_RETURN(requests.emplace_back(), ToGraphRequest(record));
  }
  RETURN_IF_ERROR(built_.graph->GetRequestInjector()->InjectRequest(std::move(requests)));

  if (built_.processing_profiler != nullptr) {
    // The first record decides for the whole batch. A first record without settings switches
    // profiling off.
    const bool enabled = RequestsProfiling(params.front().settings.get());
    LOG(VERBOSE) << "Dynamic Profiling: " << enabled << " in frame_number: " << params.front().frame_number;
    built_.processing_profiler->SetEnabled(enabled);
  }
  // Reached only when the injector has taken the batch, so refused requests are not recorded.
  built_.graph_runner->RecordRequestInjection();
  return OkStatus();
}

// Needs a graph configuration, since the camera is looked up there. It changes nothing in the
// session, so a failure halfway leaves nothing to undo.
StatusOr<GraphRequestParam> CameraDeviceSessionManagerBase::ToGraphRequest(const CaptureRequestRecord& request) const {
  const ModelSpecificDataController& model_data = *controllers_.model_data;
  ASSIGN_OR_RETURN(const CameraId camera, model_data.GetCameraIdFromZchCameraId(request.camera_id));
  if (log_requests_) {
    LOG(INFO) << "Injecting request for camera: " << CameraIdToString(camera)
              << ", request id: " << request.frame_number << ", requested streams: ["
              << absl::StrJoin(request.output_stream_ids, ", ") << "]";
  }
  // Written for frames 0, 100, 200 and so on, not for each request.
  if (request.frame_number % kCameraModeTracePeriod == 0) SetTraceCounter("camera_mode_enum", analyzer_camera_mode_);
  // The session's own camera is accepted even if the configuration does not list it; another
  // camera must have streams in the configuration.
  if (camera != camera_id_ && !built_.graph_configuration->camera_ids().contains(camera)) {
    return InvalidArgumentErrorBuilder() << "Unknown camera ID(" << CameraIdToString(camera) << ")!";
  }

  GraphRequestParam param = {.frame_number = request.frame_number,
                             .physical_camera_id = camera,
                             .requested_output_streams = request.output_stream_ids,
                             .requested_input_streams = request.input_stream_ids,
                             .request_settings = request.settings,
                             .throttling_state = request.throttling_state,
                             .removed_buffer_fds = request.removed_buffer_fds};
  // The per-camera settings are keyed by the framework's numbers and have to be keyed by CameraId
  // for the graph. One number that cannot be translated fails the whole request.
  for (const auto& [physical_id, settings] : request.physical_settings) {
    ASSIGN_OR_RETURN(const CameraId physical, model_data.GetCameraIdFromZchCameraId(physical_id));
    param.physical_camera_settings[physical] = settings;
  }
  return param;
}

// Buffers go in one by one, unlike requests. When one fails, those before it are already in the
// graph and those after it are not injected.
Status CameraDeviceSessionManagerBase::InjectFreeImageBuffer(std::vector<FreeImageBuffer> buffers) {
  if (built_.graph == nullptr) return FailedPreconditionError("Graph is uninitialized");
  // A flush returns while the framework allocator may still be flushing in the background. Waiting
  // here keeps new buffers from entering the graph in the middle of that.
  AwaitFrameworkFlush();
  for (FreeImageBuffer& buffer : buffers) {
    // Copied out because the buffer is moved in the same call that passes its frame number, and
    // C++ does not fix the order in which arguments are evaluated.
    const uint32_t frame_number = buffer.frame_number;
    if (log_requests_) {
      LOG(INFO) << "Injecting 1 free image buffer for stream id: " << buffer.stream_id
                << ", request id: " << frame_number;
    }
    // The graph of a logical camera knows the framework's streams by other ids.
    if (!built_.graph_configuration->configured_for_logical_camera &&
        !built_.graph_configuration->HasStream(buffer.stream_id)) {
      return InvalidArgumentErrorBuilder() << "Unknown stream ID(" << buffer.stream_id << ")!";
    }
    RETURN_IF_ERROR(built_.graph->GetRequestInjector()->InjectFreeImageBuffer(frame_number, std::move(buffer)));
  }
  return OkStatus();
}

void CameraDeviceSessionManagerBase::RemoveFrameworkBuffer(int32_t fd) {
  std::shared_ptr<FrameworkAllocator> allocator;
  {
    // The lock covers only the copy of the pointer. The copy keeps the allocator alive for the
    // calls below even if the session drops its own reference meanwhile.
    MutexLock lock(inspection_mutex_);
    allocator = built_.allocators.framework;
  }
  // The framework names every buffer that it frees, also those that no request used or that a flush has let go.
  if (allocator != nullptr && allocator->IsCached(fd)) allocator->RemoveBuffer({&fd, 1});
}

// A dropped shutter takes the same way as a real one; beyond the log, nothing is treated
// differently here. An error of the observer goes back to the graph with the frame and camera
// added.
Status CameraDeviceSessionManagerBase::OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter,
                                                       const CameraId& camera_id) {
  if (log_requests_) {
    LOG(INFO) << "Shutter notification received for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number << ", is drop: " << std::boolalpha << shutter.IsDrop();
  }
  if (shutter.IsDrop()) {
    LOG(INFO) << "Reporting shutter notification drop for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number;
  }
  RETURN_IF_ERROR(observer_->OnShutterNotify(frame_number, camera_id.GetVorivuCameraHalIdDeprecated(),
                                             shutter.soe_timestamp, shutter.readout_timestamp, shutter.stream_groups))
      << "FrameDoneObserver::OnShutterNotify() failed!, request_id: " << frame_number
      << " physical_camera_id: " << CameraIdToString(camera_id);
  return OkStatus();
}

Status CameraDeviceSessionManagerBase::OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata,
                                                           uint32_t frame_number, const CameraId& camera_id,
                                                           uint32_t partial_result,
                                                           const PhysicalMetadata& physical_metadata) {
  // Has to be read before the pointer is filled below, or a drop would be reported as a real
  // result.
  const bool is_drop = metadata == nullptr;
  if (log_requests_) {
    LOG(INFO) << "Metadata frame done for camera: " << CameraIdToString(camera_id) << ", request id: " << frame_number
              << ", partial result count: " << partial_result << ", is drop: " << std::boolalpha << is_drop;
  }
  if (is_drop) {
    LOG(INFO) << "Reporting metadata frame drop for camera: " << CameraIdToString(camera_id)
              << ", request id: " << frame_number << ", partial result count: " << partial_result;
    // The observer gets an empty object with the drop flag, not a null pointer. As metadata is a
    // reference, the caller's pointer is replaced too.
    metadata = std::make_shared<CameraMetadataImplementation>();
  }
  absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>> by_framework_id;
  for (const auto& [camera, result] : physical_metadata) {
    // If two cameras had the same framework number, the first result would be kept and the later
    // one ignored.
    by_framework_id.try_emplace(camera.GetVorivuCameraHalIdDeprecated(), result);
  }
  RETURN_IF_ERROR(observer_->OnMetadataFrameDone(is_drop, frame_number, camera_id.GetVorivuCameraHalIdDeprecated(),
                                                 metadata, partial_result, by_framework_id))
      << "FrameDoneObserver::OnMetadataFrameDone() failed!, request_id: " << frame_number
      << " physical_camera_id: " << CameraIdToString(camera_id);
  return OkStatus();
}

Status CameraDeviceSessionManagerBase::OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id,
                                                        uint32_t frame_number, std::optional<int64_t> buffer_metadata) {
  // No file descriptors means a drop. This is read before fds is moved to the observer, after
  // which its size says nothing.
  const bool is_drop = fds.empty();
  if (log_requests_) {
    LOG(INFO) << "Image frame done for stream id: " << stream_id << ", request id: " << frame_number
              << ", is drop: " << std::boolalpha << is_drop;
  }
  // Refused before the frame number is recorded, so an invalid id leaves no entry in the map.
  if (stream_id < 0) return InternalError("Framework stream ID is invalid");

  std::optional<uint32_t> previous;
  if (!is_drop) {
    // The lock ends with this block, so the observer is not called with the mutex held. Drops are
    // not recorded and cannot cause the warning below.
    MutexLock lock(image_done_mutex_);
    const auto [last, is_first] = last_frame_numbers_.try_emplace(stream_id, frame_number);
    // The newest arrival replaces the entry even if its number is lower. After frames 7 and 5 the
    // entry is 5, so a following 6 passes without a warning.
    if (!is_first) previous = std::exchange(last->second, frame_number);
  }
  // Around a change of lead, two cameras fill one stream and either may finish first.
  const bool is_logical =
      built_.graph_configuration != nullptr && built_.graph_configuration->configured_for_logical_camera;
  // An empty optional compares as less than a number, so the first image of a stream does not
  // warn. Equal numbers do: 7 after 7 is reported like 5 after 7. It is only a warning, and the
  // image is still delivered.
  if (previous >= frame_number && !is_logical) {
    LOG(WARNING) << "Current request ID: " << frame_number << ", is not greater than previous: " << *previous
                 << " for stream ID: " << stream_id;
  }
  RETURN_IF_ERROR(observer_->OnImageFrameDone(is_drop, frame_number, stream_id, std::move(fds), buffer_metadata))
      << "FrameDoneObserver::OnImageFrameDone() failed!, request_id: " << frame_number << " stream_id: " << stream_id;
  return OkStatus();
}

void CameraDeviceSessionManagerBase::OnFrameError(uint32_t frame_number, uint32_t camera_id,
                                                  const std::vector<StreamGroupState>& stream_groups,
                                                  bool return_unused_buffers) {
  observer_->OnOverridePendingBuffer(frame_number, camera_id, stream_groups, return_unused_buffers);
}

// The order matters: first the runner is flushed, then each camera's requests are waited for, and
// only then the framework allocator is flushed. The mutex is held throughout, so graph and runner
// stay in place for code that takes the same lock. Failed waits are logged and do not stop the
// flush.
void CameraDeviceSessionManagerBase::Flush() {
  PerfTrace trace(kFlushTraceLevel, "CameraDeviceSessionManagerBase::Flush");
  MutexLock lock(graph_mutex_);
  if (built_.graph == nullptr) {
    LOG(WARNING) << "Flush skipped as graph is uninitialized";
    return;
  }
  // Set only after the check for a graph, so the early return cannot leave the analyzer in the
  // flushing state.
  built_.performance_analyzer->SetFlushing(true);
  if (controllers_.power_hal) controllers_.power_hal->SetBoost(BoostMode::kLaunch, kFlushBoost);
  LOG(INFO) << "Attempting to flush graph:" << built_.graph->GetInstanceName();

  FlushRunnerUnderWatchdog();
  for (const CameraId& camera : built_.graph_configuration->camera_ids()) WaitForFlushedRequests(camera);
  {
    MutexLock flush_lock(framework_flush_mutex_);
    // A valid future means that no free buffers have come in since the last allocator flush was
    // started, so that one is left to serve. Assigning over it would also block, because the last
    // future of std::async waits for its task.
    if (!framework_flush_.valid()) {
      // The future must be kept in a member: dropped here, its destructor would wait for the task
      // and make it synchronous. The task holds its own reference to the allocator, so it can
      // outlast the graph.
      framework_flush_ =
          std::async(std::launch::async, [allocator = built_.allocators.framework] { allocator->Flush(); });
    }
  }
  LOG(INFO) << "Finished flushing graph:" << built_.graph->GetInstanceName();
  built_.performance_analyzer->SetFlushing(false);
}

void CameraDeviceSessionManagerBase::FlushRunnerUnderWatchdog() {
  std::promise<void> done;
  // Declared after the promise, so it is destroyed first: the jthread joins while promise and
  // runner still exist. An early return added before set_value would make that join wait until the
  // watchdog ends the process.
  const std::jthread watchdog(SelfDestruct, done.get_future(), built_.graph_runner.get());
  built_.graph_runner->Flush(FlushIntent::kFlushCurrent);
  done.set_value();
}

// Both waits are tried even if the first one fails, and each failure gets its own report.
void CameraDeviceSessionManagerBase::WaitForFlushedRequests(const CameraId& camera_id) {
  FrameworkEntryPoint& entry_point = *built_.graph->GetRequestInjector();
  if (const Status status = entry_point.WaitFlushedRequestsDone(camera_id); !status.ok()) {
    LogFlushFailure(camera_id, status, "generic subgraph");
  }
  const StatusOr<const CameraCharacteristics*> record = controllers_.model_data->GetCameraCharacteristics(camera_id);
  // Only a camera that supports reprocessing is waited for a second time. One whose
  // characteristics cannot be found is treated as if it had no such support.
  if (!record.ok() || !SupportsReprocessing(**record)) return;
  if (const Status status = entry_point.WaitFlushedReprocessingRequestsDone(camera_id); !status.ok()) {
    LogFlushFailure(camera_id, status, "reprocessing subgraph");
  }
}

void CameraDeviceSessionManagerBase::LogFlushFailure(const CameraId& camera_id, const Status& status,
                                                     std::string_view subgraph) {
  LOG(ERROR) << "WaitFlushedRequestsDone() for " << CameraIdToString(camera_id) << " from " << subgraph << " failed; "
             << status;
  // The report carries the configuration and the status but not the subgraph, which is only in the
  // log line above.
  built_.graph_runner->GenerateGraphStateReport(
      StrCat("CameraDeviceSessionManagerBase::Flush pending request failed\n - Graph Configuration: ",
             built_.graph_configuration->DebugStr(), "\n", status.ToString()),
      /*from_crash=*/false);
}

// Calling get() blocks until the task is done and leaves the future invalid, which lets the next
// Flush start a new task. The mutex is held meanwhile, so a second caller waits as well. Without a
// pending flush this returns at once.
void CameraDeviceSessionManagerBase::AwaitFrameworkFlush() {
  MutexLock lock(framework_flush_mutex_);
  if (framework_flush_.valid()) framework_flush_.get();
}

}  // namespace rezaz
