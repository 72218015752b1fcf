// Stabilises the frames of one camera. Of a logical camera's the lead calls the library, with the follower's data
// beside its own; the follower's own frames are left as they are.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/controllers/eis/eis_session.h"

namespace rezaz {

class MurlaneEisContext : public EisContext {
 public:
  MurlaneEisContext(std::shared_ptr<EisSession> session, const EisCamera& camera, Size mesh_size, bool find_follower);

  Status Process(Allocator& allocator, const EisControllerInput& input, const EisControllerOutput& output) override;
  EisSampleWindows GetSampleQueryWindows(const FrameTiming& timing, std::optional<Duration> gyro_period,
                                         std::optional<Duration> accelerometer_period) override;

 private:
  struct Frame;    // what the steps of one call share
  struct Preview;  // what the library is sent for one

  // The follower's input; null for a camera that works alone, and when the other did not come in time.
  StatusOr<std::shared_ptr<const EisControllerInput>> FindFollower(const Frame& frame);

  Status ProcessVideo(const Frame& frame, const EisControllerOutput& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  Status ProcessPreview(const Frame& frame, Allocator& allocator, const EisControllerOutput& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  void ConvertData(const Frame& frame, Preview& preview) ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  void ConvertFollowerData(const Frame& frame, Preview& preview) ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  Status BindMotionVectors(const Frame& frame, Allocator& allocator, Preview& preview)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  Status BindImages(const Frame& frame, const EisControllerOutput& output, Preview& preview)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);

  const std::shared_ptr<EisSession> session_;
  const EisCamera camera_;
  const Size mesh_size_;
  const bool find_follower_;
  std::array<std::vector<float>, 2> last_meshes_ ABSL_GUARDED_BY(session_->mutex);  // by EisProcessType
};

}  // namespace rezaz
