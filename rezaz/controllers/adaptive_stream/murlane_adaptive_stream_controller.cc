#include "rezaz/controllers/adaptive_stream/murlane_adaptive_stream_controller.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/fence.h"
#include "rezaz/core/data_types/multicam_state.h"
#include "rezaz/murlane/latest_requests.h"
#include "rezaz/murlane/multicam_rendezvous.h"
#include "rezaz/qmis/stretched_timeout.h"

namespace rezaz {
namespace {

using Rendezvous = MulticamRendezvous<uint32_t, AdaptiveStreamInput>;

// What the lead found for each request, until the follower has asked for it. Thread-safe.
class LeadResults {
 public:
  void Put(uint32_t request_id, const Status& status, const AdaptiveStreamOutput& output) {
    const std::shared_ptr<Result> result = results_.FindOrMake(request_id);
    result->output = output;
    result->done.Signal(status);
  }

  // Waits for it.
  StatusOr<AdaptiveStreamOutput> Take(uint32_t request_id) {
    constexpr Duration kLimit = Milliseconds(20);
    const std::shared_ptr<Result> result = results_.FindOrMake(request_id);
    const FenceState state = result->done.WaitForDone(Stretched(kLimit));
    results_.Forget(request_id);
    if (!state) return DeadlineExceededError("Wait for Mur node result timeout");
    if (!state->ok()) return InvalidArgumentError("Wait for Mur node result error");
    return result->output;
  }

 private:
  struct Result {
    SoftwareFence done;
    AdaptiveStreamOutput output;  // written before that
  };

  LatestRequests<Result> results_;
};

// Whether the two sensors are so far apart that waiting for one would hold up the other.
bool IsOutOfStep(const AdaptiveStreamInput& input, const std::optional<MulticamState>& state) {
  if (!input.frame_duration || !input.sync_lag || !input.exposure_difference) return false;
  Duration lag = *input.sync_lag - *input.exposure_difference;
  if (lag < ZeroDuration()) lag = ZeroDuration() - lag;
  if (lag * 2 <= *input.frame_duration) return false;
  // Ordinary until a sensor that has just started falls into step.
  const MulticamState known = state.value_or(MulticamState());
  LOG_EVERY_N_SEC(INFO, 1) << "[multicam sync] large sync lag observed:" << *input.sync_lag
                           << " frame duration:" << *input.frame_duration
                           << " framework request id:" << input.framework_request_id
                           << " lead camera: " << known.lead_camera_id << " current camera: " << known.current_camera_id
                           << " num camera: " << known.num_active_cameras
                           << " exposure diff: " << *input.exposure_difference;
  return true;
}

}  // namespace

struct MurlaneAdaptiveStreamController::Session {
  AdaptiveStreamSession library;
  Rendezvous rendezvous;
  LeadResults lead_results;
};

class MurlaneAdaptiveStreamController::Context : public AdaptiveStreamContext {
 public:
  Context(std::shared_ptr<Session> session, const AdaptiveStreamCamera& camera)
      : session_(std::move(session)), camera_(camera) {}

  Status Process(Allocator& allocator, const AdaptiveStreamInput& input, AdaptiveStreamOutput* output) override;

 private:
  bool HasCompanion(const MulticamState& state) const;

  const std::shared_ptr<Session> session_;
  const AdaptiveStreamCamera camera_;
};

MurlaneAdaptiveStreamController::MurlaneAdaptiveStreamController(const AdaptiveStreamOptions& options)
    : options_(options) {
  LOG(INFO) << "Init with fusion zoom range " << options_.fusion_zoom_range;
}

StatusOr<std::unique_ptr<AdaptiveStreamContext>> MurlaneAdaptiveStreamController::CreateContext(
    const AdaptiveStreamCamera& camera) {
  const MutexLock lock(mutex_);
  std::shared_ptr<Session> session = session_.lock();
  if (session == nullptr) session_ = session = std::make_shared<Session>();
  session->library.AddCamera(camera.number);
  return std::make_unique<Context>(std::move(session), camera);
}

AdaptiveStreamOutput MurlaneAdaptiveStreamController::GetLatestResult() const {
  std::shared_ptr<Session> session;
  {
    const MutexLock lock(mutex_);
    session = session_.lock();
  }
  return session != nullptr ? session->library.GetLatestResult() : AdaptiveStreamOutput();
}

// Whether a camera streams beside this one that has a context too.
bool MurlaneAdaptiveStreamController::Context::HasCompanion(const MulticamState& state) const {
  const uint32_t companion = state.lead_camera_id == camera_.number ? state.first_follower() : state.lead_camera_id;
  return state.num_active_cameras >= 2 && session_->library.synchronises() && session_->library.HasCamera(companion);
}

Status MurlaneAdaptiveStreamController::Context::Process(Allocator& allocator, const AdaptiveStreamInput& input,
                                                         AdaptiveStreamOutput* output) {
  RETURN_IF_ERROR(session_->library.WaitUntilReady());
  if (input.is_frame_dropped) {
    session_->rendezvous.Reset();
    return OkStatus();
  }
  std::optional<MulticamState> state;
  if (input.request != nullptr) {
    if (const auto found = GetMulticamState(*input.request); found.ok()) state = *found;
  }
  const bool may_wait = !IsOutOfStep(input, state) && input.frame_number != 0;
  const bool has_companion = state && HasCompanion(*state);
  std::shared_ptr<const AdaptiveStreamInput> follower;
  if (has_companion) {
    if (!input.frame_duration) return InvalidArgumentError("sensor_frame_duration has no value.");
    const auto meeting =
        session_->rendezvous.Meet({.request_id = input.framework_request_id,
                                   .state = state,
                                   .wait_limit = may_wait ? std::optional(*input.frame_duration * 3) : std::nullopt,
                                   .analyzer = input.analyzer ? &*input.analyzer : nullptr},
                                  camera_.number, input);
    if (!meeting.ok()) {
      LOG(ERROR) << "Multicam sync timeout: request_id = " << input.framework_request_id
                 << ", camera id = " << camera_.number;
      return meeting.status();
    }
    follower = (*meeting)->GetFollower();
  }
  if (input.is_throttled) {
    ClearDecision(*output);
    return OkStatus();
  }

  const bool is_lead = !state || state->lead_camera_id == state->current_camera_id;
  if (!is_lead) {
    if (!has_companion) return OkStatus();
    ASSIGN_OR_RETURN(const AdaptiveStreamOutput result, session_->lead_results.Take(input.framework_request_id));
    output->turn_on_aux = result.turn_on_aux;
    output->upload_primary_aux = result.upload_primary_aux;
    output->face_deblur_triggered = result.face_deblur_triggered;
    return OkStatus();
  }
  const Status status = session_->library.Decide(allocator, input, camera_.active_array_size, follower.get(), output);
  if (has_companion) session_->lead_results.Put(input.framework_request_id, status, *output);
  return status;
}

}  // namespace rezaz
