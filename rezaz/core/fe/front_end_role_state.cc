#include "rezaz/core/fe/front_end_role_state.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

void FrontEndRoleState::Start(FrontEndRoleContext* context, Allocator* allocator) {
  context_ = context;
  allocator_ = allocator;
}

Status FrontEndRoleState::Stop() {
  power_mode_.Reset();
  update_pending_ = false;
  first_window_ = true;
  FrontEndRoleContext* const context = std::exchange(context_, nullptr);
  if (context == nullptr) return OkStatus();
  const Status status = context->UpdatePowerMode(PowerMode::kStandby, /*frame_number=*/-1, {}, /*incomplete=*/true);
  allocator_->Flush();
  return status;
}

Status FrontEndRoleState::RunWindow(NodeRun& run, const InputPort& dpm_mode, bool incomplete,
                                    absl::FunctionRef<Status()> work) {
  if (const Frame& dpm = *run.GetFrame(dpm_mode); GetPowerModeFromFrame(dpm) != PowerMode::kUndefined) {
    power_mode_.Update(dpm);
    update_info_ = GetPowerModeUpdateInfo(dpm);
    update_pending_ = true;
  }
  if (power_mode_.IsStandby()) {
    RETURN_IF_ERROR(run.Finish());  // first: the standby waits for the sensor, and so for whoever that waits for
    if (const Status status = EnterStandby(run.frame_number(), incomplete); !status.ok()) {
      LOG_EVERY_N_SEC(ERROR, 1) << "The " << label_ << " node failed to enter standby: " << status;
    }
    return OkStatus();
  }
  if (update_pending_) {
    if (const Status status = UpdatePowerMode(run.frame_number(), incomplete); !status.ok()) return run.Finish(status);
    if (incomplete) first_window_ = false;
  }
  const Status outcome = work();
  if (first_window_ && power_mode_.mode() != PowerMode::kUndefined) {
    const Status freed = UpdatePowerMode(run.frame_number(), /*incomplete=*/true);
    if (!freed.ok()) LOG(ERROR) << "The " << label_ << " node failed to free the sensor: " << freed;
    first_window_ = !freed.ok();
  }
  return run.Finish(outcome);
}

bool FrontEndRoleState::IsPowerSaveThrottled(const RequestPayload* request, int64_t frame_number) const {
  return request != nullptr && power_mode_.IsBypassed(ThrottleFeature::kFrontEndPowerSaveMode, frame_number,
                                                      request->request_metadata().get());
}

Status FrontEndRoleState::UpdatePowerMode(int64_t frame_number, bool incomplete) {
  RETURN_IF_ERROR(context_->UpdatePowerMode(power_mode_.mode(), frame_number, update_info_, incomplete));
  update_pending_ = false;
  return OkStatus();
}

Status FrontEndRoleState::EnterStandby(int64_t frame_number, bool incomplete) {
  first_window_ = true;
  if (!update_pending_) return OkStatus();
  RETURN_IF_ERROR(UpdatePowerMode(frame_number, incomplete));
  LOG(INFO) << "Flushing " << label_ << " allocator for standby camera " << CameraIdToString(camera_);
  allocator_->Flush();
  return OkStatus();
}

}  // namespace rezaz
