// Keeps every capture request of a session from its submission until all of its results have reached the framework,
// and turns what the graph reports into the framework's messages and results. One per build of the pipelines.
//
// A request's life, and what can end it early:
//
//   waiting       from SubmitRequest() until TakeRequestsToInject() finds its batch complete.
//                 AbortUninjectedRequests(), AbortIncompleteVendorBatch()
//   in the graph  from OnInjected() until the last of its results is reported.
//                 AbandonRequestsWithoutBuffers(), which ignores what the graph still reports
//   either        AbortRequest(), AbortAllRequests()
//
// Ended early, it answers with errors whatever the framework still awaits.
//
// Submissions come one at a time; everything else may come from any thread. The framework is called without a lock,
// on the thread that reports.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "platform/camera_framework/camera_device_session_hwl.h"
#include "rezaz/api/thread/blocking_queue.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/powerhal/camera_powerhal.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/metadata/native_camera_metadata.h"
#include "rezaz_hwl/session/intermediate_result.h"
#include "rezaz_hwl/session/result_batcher.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// One configured pipeline. Its id is its position in the session's list.
struct PipelineRecord {
  uint32_t camera_id = 0;
  zch::HwlPipelineCallback callback;
  std::vector<zch::Stream> streams;
};

// Whether the buffer comes with its memory, and is not merely named for the graph to fetch later.
inline bool HasMemory(const zch::StreamBuffer& buffer) { return buffer.buffer != nullptr && buffer.buffer->numFds > 0; }

class RequestManager {
 public:
  using PhysicalMetadata = absl::flat_hash_map<uint32_t, std::shared_ptr<const CameraMetadata>>;

  struct Options {
    uint32_t partial_result_count = 1;
    size_t batch_size = 1;
    size_t effective_batch_size = 1;    // results that go out together; 1 unless the session is a high-speed one
    bool configure_as_logical = false;  // the graph itself merges the settings into the results
    bool force_crash_on_debug_tags = false;
    std::vector<uint32_t> missing_settings;  // that the camera does not have, so that no result may repeat them
    std::shared_ptr<CameraPowerHal> camera_power_hal;  // may be null
  };

  RequestManager(std::vector<PipelineRecord> pipelines, Options options);

  // The first pipeline of the camera, or with the stream.
  std::optional<uint32_t> FindPipelineOfCamera(uint32_t camera_id) const;
  std::optional<uint32_t> FindPipelineOfStream(int32_t stream_id) const;
  uint32_t GetCameraOfPipeline(uint32_t pipeline_id) const { return pipelines_.at(pipeline_id).record.camera_id; }
  // Null when the pipeline has no such stream.
  const zch::Stream* FindStream(uint32_t pipeline_id, int32_t stream_id) const;

  // Logs why the request cannot be served. Frame numbers have to ascend.
  bool ValidateHwlPipelineRequest(const zch::HwlPipelineRequest& request) const;
  // Records a request that has passed validation and takes its settings over.
  void SubmitRequest(zch::HwlPipelineRequest& request, BatchPosition position,
                     const ThermalThrottlingState& throttling_state);
  // The requests that are due to enter the graph; none while a vendor batch is incomplete.
  std::vector<CaptureRequestRecord> TakeRequestsToInject(uint32_t pipeline_id);
  // Forgets a request whose submission is answered with an error, so that its buffers are the caller's again.
  void RemoveIntermediateResult(uint32_t frame_number, uint32_t pipeline_id);
  // The next request tells the graph that this buffer is gone.
  void AddRemovedBuffer(int32_t fd) { removed_buffer_fds_.Push(fd); }
  // The graph has accepted them.
  void OnInjected(const std::vector<CaptureRequestRecord>& requests, uint32_t pipeline_id);
  // From now on single requests enter the graph one by one, which fills each up to a batch. Until the pipelines are
  // built anew, with another manager.
  void EndVendorBatching() { vendor_batch_active_ = false; }

  // These end accepted requests that the graph will never answer, with errors for whatever the framework still awaits.
  void AbortRequest(uint32_t frame_number, uint32_t pipeline_id);
  void AbortUninjectedRequests();
  void AbortIncompleteVendorBatch();
  void AbortAllRequests();  // only while no graph runs

  // A flush does not wait for pictures that nobody wants: it ends the requests in the graph that have no buffers yet,
  // and awaits the answers to the others. What the graph still reports of the abandoned ones is ignored until
  // EndFlush(), for when it has ended them too. That ends the wait in any case.
  void BeginFlush();
  void AbandonRequestsWithoutBuffers();
  void AwaitAnswers();
  void EndFlush();

  // What the graph reports. -EINVAL for a pipeline, frame or stream that awaits nothing.
  status_t OnShutterNotify(uint32_t frame_number, uint32_t pipeline_id, int64_t soe_timestamp,
                           int64_t readout_timestamp, const std::vector<StreamGroupState>& stream_groups);
  status_t OnMetadataFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped,
                               std::shared_ptr<const CameraMetadata> metadata, uint32_t partial_result,
                               const PhysicalMetadata& physical_metadata);
  // `finish` sees a buffer that has memory just before the framework does.
  status_t OnImageFrameDone(uint32_t frame_number, uint32_t pipeline_id, bool is_dropped, int32_t stream_id,
                            const std::function<void(buffer_handle_t)>& finish);
  // Ends the power boost that a snapshot's request began.
  void OnSnapshotDone();

  // The request also awaits the named streams from now on. `return_unused`, unless empty, gets the buffers of the
  // grouped streams that are not named.
  void OverridePendingBuffers(uint32_t frame_number, uint32_t pipeline_id,
                              const std::vector<StreamGroupState>& stream_groups,
                              const std::function<void(const std::vector<zch::StreamBuffer>&)>& return_unused);
  // Files a buffer that was fetched for a pending request, in exchange for the one it had, which is usually empty.
  // -ECANCELED for an abandoned request, -EINVAL without one, -ENOSYS when the buffer does not fit.
  status_t SetOutputBuffer(uint32_t frame_number, uint32_t pipeline_id, zch::StreamBuffer& buffer);

 private:
  struct Pipeline {
    Pipeline(PipelineRecord pipeline_record, size_t effective_batch_size)
        : record(std::move(pipeline_record)), batcher(record.callback, effective_batch_size) {}

    const PipelineRecord record;
    std::optional<int32_t> batch_video_stream_id;

    // Only submissions touch these.
    std::shared_ptr<const NativeCameraMetadata> latest_settings;
    std::optional<uint32_t> latest_frame_number;

    ResultBatcher batcher;

    Mutex mutex;
    std::vector<CaptureRequestRecord> pending_requests ABSL_GUARDED_BY(mutex);
  };

  bool HasRequestsInGraph() const;
  bool IsValidPipeline(uint32_t pipeline_id) const;
  bool NamesEachGroupOnce(const zch::HwlPipelineRequest& request) const;
  StreamKey GetStreamKey(int32_t stream_id) const;
  std::shared_ptr<IntermediateResult> FindIntermediateResult(uint32_t frame_number, uint32_t pipeline_id) const;
  // Logs when there is none.
  std::shared_ptr<IntermediateResult> GetIntermediateResult(uint32_t frame_number, uint32_t pipeline_id) const;
  void CountResultAndComplete(IntermediateResult& request);
  void ReportAborted(IntermediateResult& request, std::unique_ptr<zch::HwlPipelineResult> result,
                     bool shutter_reported);
  bool IsAbandoned(uint32_t frame_number, uint32_t pipeline_id) const ABSL_SHARED_LOCKS_REQUIRED(reports_mutex_) {
    return !abandoned_.empty() && abandoned_.contains({frame_number, pipeline_id});
  }

  void PrepareSettings(zch::HalCameraMetadata& settings, uint32_t camera_id);
  CaptureRequestRecord MakeRecord(zch::HwlPipelineRequest& request, const ThermalThrottlingState& throttling_state);

  void NotifyError(uint32_t pipeline_id, uint32_t frame_number, int32_t stream_id, zch::ErrorCode code) const;
  void ReportLostMetadata(IntermediateResult& request, zch::ErrorCode code);
  std::unique_ptr<zch::HwlPipelineResult> MakeResult(const IntermediateResult& request) const;
  // Null when the conversion fails.
  std::unique_ptr<zch::HwlPipelineResult> MakeMetadataResult(const IntermediateResult& request,
                                                             const CameraMetadata& metadata, uint32_t partial_result,
                                                             const PhysicalMetadata& physical_metadata) const;

  const Options options_;
  std::deque<Pipeline> pipelines_;  // fixed
  absl::flat_hash_map<uint32_t, uint32_t> camera_pipeline_ids_;
  absl::flat_hash_map<int32_t, uint32_t> stream_pipeline_ids_;
  absl::flat_hash_map<int32_t, int32_t> stream_group_ids_;
  bool ignore_stream_groups_ = false;  // several streams of a group may deliver for one frame

  std::atomic<bool> vendor_batch_active_;
  std::atomic<bool> shot_boost_pending_ = false;
  BlockingQueue<int32_t> removed_buffer_fds_;

  // Shared while a report of the graph goes to the framework, so that none is cut in two when its request is abandoned.
  // Taken first.
  mutable SharedMutex reports_mutex_;
  absl::flat_hash_set<std::pair<uint32_t, uint32_t>> abandoned_ ABSL_GUARDED_BY(reports_mutex_);  // frame, pipeline

  mutable SharedMutex intermediate_results_mutex_;
  // By frame and pipeline.
  absl::flat_hash_map<std::pair<uint32_t, uint32_t>, std::shared_ptr<IntermediateResult>> intermediate_results_
      ABSL_GUARDED_BY(intermediate_results_mutex_);

  Mutex flush_mutex_;  // taken before intermediate_results_mutex_
  CondVar answered_;
  bool flushing_ ABSL_GUARDED_BY(flush_mutex_) = false;
};

}  // namespace rezaz
