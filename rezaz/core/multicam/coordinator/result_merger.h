// Plays the session for the subgraphs of the physical cameras, and gives the real one the shutter, the metadata and the
// images of each logical request, once. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/multicam/selection/multicam_profiler.h"
#include "rezaz/core/forwarding_session_context.h"
#include "rezaz/core/multicam/coordinator/multicam_metadata_processor.h"
#include "rezaz/memory/free_image_buffer.h"
#include "rezaz/utils/internal_stream_manager/internal_stream_manager.h"

namespace rezaz {

class ResultMerger : public ForwardingSessionContext {
 public:
  // What a request that is about to be injected will bring.
  struct Expectation {
    int64_t multicam_frame_number = 0;  // not of a reprocessing request, which has no place among the others
    MulticamMetadataProcessor::Request metadata;
    std::set<CameraId> shutters;
    std::set<int32_t> streams;                    // as the cameras number them
    std::vector<StreamGroupState> stream_groups;  // where several streams of a group may deliver
  };

  // Called without a lock.
  struct Listeners {
    std::function<void(const ShutterInfo&)> on_room;  // a camera has one shutter less to come
    std::function<void(const ShutterInfo&, int64_t multicam_frame_number)> on_logical_shutter;
  };

  ResultMerger(SessionContext* session, const LogicalCamera& logical, std::shared_ptr<InternalStreamManager> streams,
               Listeners listeners);

  // While the graph is stopped. Forgets all requests; the profiler may be null.
  void Reset(std::shared_ptr<MulticamProfiler> profiler);
  using ForwardingSessionContext::SetTarget;

  // In the order of the requests. Gives the free buffers that came before the request.
  std::vector<FreeImageBuffer> Expect(Expectation expectation);

  // For a request that was refused. Its free buffers go too.
  void Forget(uint32_t frame_number);

  // The lead of that request; while there is none, the buffer is kept for Expect.
  std::optional<CameraId> FindLeadOrKeep(uint32_t frame_number, const FreeImageBuffer& buffer);

  // For a stream of the request that no camera fills.
  Status NotifyBufferDropped(int32_t stream_id, uint32_t frame_number);

  // Whether every camera has fewer shutters to come than that.
  bool HasInflightCapacity(uint32_t limit) const;

  // Of a group of streams, flushed requests will return only the lead's.
  void NarrowStreamGroupsToLead(const std::function<bool(int32_t stream_id, const CameraId&)>& is_stream_of);

  Status OnShutterNotify(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera_id) override;
  Status OnMetadataFrameDone(std::shared_ptr<const CameraMetadata>& metadata, uint32_t frame_number,
                             const CameraId& camera_id, uint32_t partial_result,
                             const PhysicalMetadata& physical_metadata) override;
  Status OnImageFrameDone(std::vector<int32_t> fds, int32_t stream_id, uint32_t frame_number,
                          std::optional<int64_t> buffer_metadata) override;

 private:
  enum class Outcome { kPending, kDelivered, kLost };

  struct Image {
    int32_t stream_id;
    std::vector<int32_t> fds;  // none: lost
    std::optional<int64_t> buffer_metadata;
  };

  struct ResultTracker {
    uint32_t frame_number;
    int64_t multicam_frame_number;
    CameraId lead;
    bool is_reprocessing;
    std::set<CameraId> shutters;  // still to come
    std::set<int32_t> streams;    // still to come
    std::vector<StreamGroupState> stream_groups;
    std::unique_ptr<MulticamMetadataProcessor> processor;  // used under delivery_mutex_
    std::set<int32_t> withdrawn_streams = {};              // the session has taken their buffers back
    std::optional<ShutterInfo> lead_shutter = {};          // until those of earlier requests are decided
    std::vector<Image> early_images = {};                  // until the shutter is, as a lost request has no pictures
    Outcome shutter = Outcome::kPending;
    Outcome metadata = Outcome::kPending;
  };
  using Trackers = std::map<int64_t, ResultTracker>;  // by multi-camera frame number, then the reprocessed frames

  ResultTracker* Find(uint32_t frame_number) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Trackers::iterator FindDueShutter() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void EraseCompleteTrackers() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool TakeShutter(uint32_t frame_number, const ShutterInfo& shutter, const CameraId& camera);
  Status SendShutters() ABSL_EXCLUSIVE_LOCKS_REQUIRED(delivery_mutex_);
  std::optional<ShutterInfo> DecideShutter(ResultTracker& tracker)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_, delivery_mutex_);
  static void DropIfLost(const ResultTracker& tracker, Image& image);
  Status SendImage(uint32_t frame_number, Image image);
  void Profile(const ResultTracker& tracker, const CameraId& camera, const CameraMetadata* metadata)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<int32_t> ToFrameworkStream(int32_t stream_id) const;
  std::vector<StreamGroupState> ToFrameworkStreams(std::vector<StreamGroupState> stream_groups) const;

  const LogicalCamera& logical_;
  const MetadataProcessingOptions options_;
  const std::shared_ptr<InternalStreamManager> internal_stream_manager_;
  const Listeners listeners_;

  // Held while shutters and metadata go to the session, so that they arrive as they were decided. Taken before mutex_.
  Mutex delivery_mutex_;
  int64_t last_shutter_timestamp_ ABSL_GUARDED_BY(delivery_mutex_) = 0;

  mutable Mutex mutex_;
  Trackers trackers_ ABSL_GUARDED_BY(mutex_);
  std::map<uint32_t, std::vector<FreeImageBuffer>> pending_free_buffers_ ABSL_GUARDED_BY(mutex_);
  CameraId current_lead_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<MulticamProfiler> profiler_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
