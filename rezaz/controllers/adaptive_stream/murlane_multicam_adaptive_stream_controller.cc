#include "rezaz/controllers/adaptive_stream/murlane_multicam_adaptive_stream_controller.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/core/data_types/multicam_state.h"

namespace rezaz {
namespace {

// Whether the camera that follows by the lead's request is one of the session's.
bool IsFollowerKnown(const AdaptiveStreamInput& lead, const AdaptiveStreamSession& session) {
  if (lead.request == nullptr || !session.synchronises()) return false;
  const StatusOr<MulticamState> state = GetMulticamState(*lead.request);
  return state.ok() && session.HasCamera(state->first_follower());
}

}  // namespace

MurlaneMulticamAdaptiveStreamController::MurlaneMulticamAdaptiveStreamController(const AdaptiveStreamOptions& options)
    : options_(options) {
  LOG(INFO) << "Init with fusion zoom range " << options_.fusion_zoom_range;
}

Status MurlaneMulticamAdaptiveStreamController::Configure(const std::vector<AdaptiveStreamCamera>& cameras) {
  auto session = std::make_shared<AdaptiveStreamSession>();
  const MutexLock lock(mutex_);
  for (const AdaptiveStreamCamera& camera : cameras) {
    session->AddCamera(camera.number);
    active_array_sizes_.try_emplace(camera.number, camera.active_array_size);
  }
  session_.swap(session);
  return OkStatus();
}

Status MurlaneMulticamAdaptiveStreamController::Reset() {
  std::shared_ptr<AdaptiveStreamSession> session;
  {
    const MutexLock lock(mutex_);
    session.swap(session_);
  }
  if (session == nullptr) return OkStatus();
  if (const Status status = session->WaitUntilReady(); !status.ok()) {
    LOG(ERROR) << "MakeMurNode returned error: " << status;
  }
  return OkStatus();
}

std::shared_ptr<AdaptiveStreamSession> MurlaneMulticamAdaptiveStreamController::GetSession() const {
  const MutexLock lock(mutex_);
  return session_;
}

AdaptiveStreamOutput MurlaneMulticamAdaptiveStreamController::GetLatestResult() const {
  const std::shared_ptr<AdaptiveStreamSession> session = GetSession();
  return session != nullptr ? session->GetLatestResult() : AdaptiveStreamOutput();
}

Status MurlaneMulticamAdaptiveStreamController::Process(Allocator& allocator, const AdaptiveStreamInput& lead,
                                                        const AdaptiveStreamInput* follower,
                                                        AdaptiveStreamOutput* output) {
  const std::shared_ptr<AdaptiveStreamSession> session = GetSession();
  if (session == nullptr) return UnavailableError("Mur node not available.");
  RETURN_IF_ERROR(session->WaitUntilReady());
  if (lead.is_frame_dropped || (follower != nullptr && follower->is_frame_dropped)) return OkStatus();
  if (lead.is_throttled) {
    ClearDecision(*output);
    return OkStatus();
  }
  std::optional<Size> active_array_size;
  {
    const MutexLock lock(mutex_);
    const auto found = active_array_sizes_.find(lead.camera_number);
    if (found != active_array_sizes_.end()) active_array_size = found->second;
  }
  return session->Decide(allocator, lead, active_array_size,
                         follower != nullptr && IsFollowerKnown(lead, *session) ? follower : nullptr, output);
}

}  // namespace rezaz
