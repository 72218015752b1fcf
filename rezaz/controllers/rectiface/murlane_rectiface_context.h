// Rectifies and stabilises the frames of one camera. Of a logical camera's the lead calls the library, with the
// follower's data beside its own; the follower's frames get the mesh that it had last.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rezaz/controllers/rectiface/rectiface_session.h"

namespace rezaz {

class MurlaneRectifaceContext : public RectifaceContext {
 public:
  // The session has that camera.
  MurlaneRectifaceContext(std::shared_ptr<RectifaceSession> session, uint32_t camera_number)
      : session_(std::move(session)), camera_number_(camera_number) {}

  StatusOr<RectifaceControllerOutput> Process(const RectifaceControllerInput& input) override;
  std::optional<SampleQueryWindow> GetGyroQueryInterval(const FrameTiming& timing,
                                                        std::optional<Duration> gyro_period) override;

 private:
  struct Frame;  // what the steps of one call share
  struct Stage;  // what one of the two nodes is sent

  // The follower's input; null for a camera that works alone, and when the other did not come in time.
  std::shared_ptr<const RectifaceControllerInput> FindFollower(const RectifaceControllerInput& input,
                                                               const std::optional<MulticamState>& state);
  bool ShouldSynchronise(const std::optional<MulticamState>& state);

  Status UpdateTeleStabilization(const RectifaceControllerInput& input) ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  void SendCameraMapping() ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);

  RectifaceControllerOutput RepeatLastMesh(const Frame& frame) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  StatusOr<RectifaceControllerOutput> ProcessLead(Frame& frame) ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  Status Rectify(Frame& frame, std::vector<float>& positions, RectifaceControllerOutput& output)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  StatusOr<PointF> Stabilise(Frame& frame, const std::vector<float>& positions, std::vector<float>& mesh)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);
  void Publish(const Frame& frame, PointF tracked_point, const std::vector<float>& mesh,
               RectifaceControllerOutput& output) const ABSL_EXCLUSIVE_LOCKS_REQUIRED(session_->mutex);

  const std::shared_ptr<RectifaceSession> session_;
  const uint32_t camera_number_;
};

}  // namespace rezaz
