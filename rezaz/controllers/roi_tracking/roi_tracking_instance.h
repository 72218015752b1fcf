#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/algorithms/roi_tracking/roi_tracker.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/roi_tracking/roi_tracking_controller.h"

namespace rezaz {

struct RoiTrackingSettings {
  static RoiTrackingSettings FromProperties();

  bool log = false;
  bool log_keys = false;  // only starts, results and drops
  bool use_crop_ratio = true;
  bool dump_images = false;      // at a start and when the lens changes
  bool dump_all_images = false;  // at every update too
  bool transfer_to_new_lens = true;
  int32_t allowed_application_drops = 3;  // in a row
  int32_t allowed_other_drops = 3;
};

// One tracker, and whose it is. Thread-safe; the calls wait for one another, and so for the tracker.
class RoiTrackingInstance {
 public:
  using Request = rezaz_api::RoiTrackingRequest;
  using Initiator = rezaz_api::RoiTrackingInitiator;

  // A null tracker finds nothing.
  RoiTrackingInstance(std::string_view name, std::unique_ptr<RoiTracker> tracker, const RoiTrackingSettings& settings)
      : name_(name), settings_(settings), tracker_(std::move(tracker)) {}

  Status Process(const RoiTrackingContextOptions& options, const RoiTrackingInput& input, RoiTrackingOutputs& outputs);
  void NotifyFrameDrop(const CameraId& camera, Initiator initiator);
  void EndSession(const CameraId& camera);

 private:
  // Who has the tracker, from a start to a stop.
  struct Session {
    CameraId camera;
    Initiator initiator = Initiator::kUnknown;
    int32_t drops = 0;  // in a row
    uint32_t roi_id = 0;
    int64_t last_update_time = 0;        // of the image, in ns; 0: none yet
    std::optional<RectF> last_roi = {};  // active-array pixels where the subject was last seen, even if it is lost now
  };

  // One frame's work, on its way from step to step.
  struct Frame {
    const RoiTrackingContextOptions& options;
    const RoiTrackingInput& input;
    RoiTrackingOutputs& outputs;
    const TrackerTiming previous_timing;  // of the frame before; a start may show the tracker two images of one frame
    Request request = Request::kIdle;
    std::optional<TrackingRoi> start;  // where to start
  };

  Status TakeTracker(const Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void FollowToNewLens(const CameraId& old_camera, Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool ComesTooSoon(const Frame& frame) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Status Start(const Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Update(const Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Hold(const Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  // Shows the tracker an image, and publishes where it finds the region.
  Status Track(const Frame& frame, const std::shared_ptr<Image>& image, int64_t frame_number, RoiTrackingResult result)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  StatusOr<TrackerRoi> Show(const Frame& frame, const Image& image, std::optional<TrackerRoi> start)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  TrackerFrame DescribeFrame(const Frame& frame, const Image& image) const;
  RoiTrackingResult MakeResult(const Frame& frame, Request request) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Publish(const Frame& frame, RoiTrackingResult result) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void Dump(const std::shared_ptr<Image>& image, std::string_view tag, int64_t frame_number) const;

  const std::string_view name_;
  const RoiTrackingSettings settings_;

  Mutex mutex_;
  const std::unique_ptr<RoiTracker> tracker_ ABSL_PT_GUARDED_BY(mutex_);
  std::optional<Session> session_ ABSL_GUARDED_BY(mutex_);
  std::vector<RoiTrackingResult> last_results_ ABSL_GUARDED_BY(mutex_);
  std::shared_ptr<Image> last_image_ ABSL_GUARDED_BY(mutex_);  // kept for dumps only
  TrackerTiming last_timing_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
