// Stands between a session and its graph when a remote camera takes the place of the session's own. The graph sees the
// streams of one camera, the session's; and a request for streams of physical cameras still gets a result for each of
// them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <ostream>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/core/data_types/graph_request.h"
#include "rezaz/core/forwarding_session_context.h"
#include "rezaz/fabric/graph/framework_entry_point.h"
#include "rezaz/fabric/graph/graph_configuration.h"

namespace rezaz {

// Requests go on to the entry point, which the builder of the graph sets, and results to the session. Thread-safe.
class RemappingRequestProcessor : public ForwardingSessionContext, public FrameworkEntryPoint {
 public:
  // The session outlives the processor.
  static StatusOr<std::unique_ptr<RemappingRequestProcessor>> Create(SessionContext* session);
  RemappingRequestProcessor(SessionContext* session, const GraphConfiguration& graph_configuration)
      : ForwardingSessionContext(session), graph_configuration_(graph_configuration) {}

  // Until then every request is refused. Not owned.
  void SetEntryPoint(FrameworkEntryPoint* entry_point) { entry_point_ = entry_point; }

  // With the session's streams as those of its one camera.
  GraphConfiguration* GetGraphConfiguration() const override { return &graph_configuration_; }

  Status InjectRequest(std::vector<GraphRequestParam> params) override;
  Status InjectFreeImageBuffer(uint32_t frame_number, FreeImageBuffer buffer) override;
  Status WaitFlushedRequestsDone(const CameraId&) override;
  Status WaitFlushedReprocessingRequestsDone(const CameraId&) override;
  void DumpInflightRequests(std::ostream& out) override;
  uint64_t GetInflightRequestCount() override;
  std::optional<int64_t> GetMaxInflightManualExposureTime() override;
  std::optional<uint32_t> GetOldestInflightRequestId() override;
  bool HasResponsesBeingSent() override;

  Status OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId&) override;
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                             const CameraId& camera_id, uint32_t partial_result,
                             const PhysicalMetadata& physical_metadata) override;
  void UpdateHalMaxBuffers(const CameraId&, const absl::flat_hash_map<int32_t, int32_t>& max_buffers) override;
  void UpdateHalStreamUsage(const CameraId&, const absl::flat_hash_map<int32_t, uint64_t>& usage_to_add) override;
  void UpdateHalPixelFormat(const CameraId&, int32_t stream_id, HalPixelFormat format) override;

 private:
  struct PendingResult {
    absl::flat_hash_set<CameraId> physical_cameras;
    std::shared_ptr<const CameraMetadata> early;  // what came of it so far, if anybody else wants it
  };

  bool is_remapping() const { return graph_configuration_.proxy_camera.has_value(); }
  Status CheckEntryPoint() const;
  StatusOr<absl::flat_hash_set<CameraId>> GetPhysicalCameras(const GraphRequestParam& request) const;
  Status NotePhysicalCameras(const std::vector<GraphRequestParam>& params);
  void Forget(const std::vector<uint32_t>& frame_numbers);
  Status CompletePhysicalMetadata(const std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                                  bool is_final, PhysicalMetadata& physical_metadata);

  mutable GraphConfiguration graph_configuration_;
  FrameworkEntryPoint* entry_point_ = nullptr;

  Mutex mutex_;
  // By the number of a request whose final result is still to come.
  absl::flat_hash_map<uint32_t, PendingResult> pending_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
