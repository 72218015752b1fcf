// The way from a session's graph back to the framework: passes the graph's reports to the request manager of the
// pipelines that run, and fetches the framework's buffers when the graph needs them.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "platform/camera_framework/camera_device_session_hwl.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/camera_device_session_manager.h"
#include "rezaz/core/data_types/hwl_types.h"
#include "rezaz/memory/free_image_buffer.h"
#include "rezaz_hwl/session/free_image_buffer_builder.h"
#include "rezaz_hwl/session/request_manager.h"
#include "rezaz_hwl/zch.h"

namespace rezaz {

// Thread-safe.
class FrameworkReporter final : public FrameDoneObserver, public StreamBufferProvider {
 public:
  // A request manager, and the pipeline in it that a report is meant for.
  struct Route {
    std::shared_ptr<RequestManager> requests;
    uint32_t pipeline_id;
  };

  // For the graph of this session manager, which ends before the reporter does.
  explicit FrameworkReporter(CameraDeviceSessionManager& session_manager) : session_manager_(session_manager) {}

  void SetSessionCallbacks(const zch::SessionCallbacks& callbacks);
  void SetRequestManager(std::shared_ptr<RequestManager> requests);
  std::shared_ptr<RequestManager> GetRequestManager() const;  // of the latest build; null before the first

  void SetJpegStream(int32_t stream_id) { jpeg_stream_id_ = stream_id; }
  void ForgetStreams();  // stream ids are about to get a new meaning

  // While the graph is being flushed it gets no more buffers: the application may hold them all, and each would be
  // awaited in turn for a picture that nobody wants.
  void SetFlushing(bool is_flushing) { is_flushing_ = is_flushing; }

  // A framework buffer as the graph's allocator knows it.
  StatusOr<FreeImageBuffer> DescribeBuffer(const Route& route, uint32_t frame_number, const zch::StreamBuffer& buffer);

  // For the graph.
  Status OnShutterNotify(uint32_t frame_number, uint32_t camera_id, int64_t soe_timestamp, int64_t readout_timestamp,
                         const std::vector<StreamGroupState>& stream_groups) override;
  Status OnMetadataFrameDone(bool is_dropped, uint32_t frame_number, uint32_t camera_id,
                             std::shared_ptr<const CameraMetadata> metadata, uint32_t partial_result,
                             const RequestManager::PhysicalMetadata& physical_metadata) override;
  Status OnImageFrameDone(bool is_dropped, uint32_t frame_number, int32_t stream_id, std::vector<int32_t> fds,
                          std::optional<int64_t> buffer_metadata) override;
  void OnOverridePendingBuffer(uint32_t frame_number, uint32_t camera_id,
                               const std::vector<StreamGroupState>& stream_groups, bool return_unused_buffers) override;
  Status RequestSingleStreamBuffer(int32_t stream_id, uint32_t frame_number) override;

 private:
  zch::SessionCallbacks GetSessionCallbacks() const;
  StatusOr<Route> RouteByCamera(uint32_t camera_id) const;
  std::optional<Route> RouteByStream(int32_t stream_id) const;

  CameraDeviceSessionManager& session_manager_;
  FreeImageBufferBuilder buffer_builder_;
  std::atomic<int32_t> jpeg_stream_id_ = -1;
  std::atomic<bool> is_flushing_ = false;

  mutable Mutex mutex_;  // nothing is called under it
  std::shared_ptr<RequestManager> request_manager_ ABSL_GUARDED_BY(mutex_);
  zch::SessionCallbacks session_callbacks_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
