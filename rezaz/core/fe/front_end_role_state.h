// Leads a node's role in the front end through the power modes. The sensor waits for the first window of every role,
// so this also tells the front end when that window is lost.
//
//   NodeRun run(*this, inputs, request_);
//   return role_.RunWindow(run, dpm_mode_, incomplete, [&] {
//     RETURN_IF_ERROR(context_->Process(...));
//     role_.OnWindowProgrammed();
//     ...
//   });
#pragma once

#include <memory>
#include <string_view>

#include "absl/functional/function_ref.h"
#include "rezaz/api/memory/allocator.h"
#include "rezaz/controllers/front_end/front_end_role.h"
#include "rezaz/core/data_types/request_payload.h"
#include "rezaz/core/node_utils/effective_power_mode.h"
#include "rezaz/fabric/node/node_run.h"

namespace rezaz {

// A member of its node. Not thread-safe.
class FrontEndRoleState {
 public:
  // `label` is a literal, for the log. The throttle may be null.
  FrontEndRoleState(std::string_view label, const CameraId& camera, std::shared_ptr<PowerThrottleController> throttle)
      : label_(label), camera_(camera), power_mode_(camera, std::move(throttle)) {}

  // Both stay valid until Stop. The allocator is emptied in every standby.
  void Start(FrontEndRoleContext* context, Allocator* allocator);
  Status Stop();

  // Applies the window's power mode, runs `work` unless that is standby, and finishes the run. A failure of either is
  // a log line and drops; an update that failed is repeated with the next window. `incomplete`: an input is missing.
  Status RunWindow(NodeRun& run, const InputPort& dpm_mode, bool incomplete, absl::FunctionRef<Status()> work);

  // The rest is for `work`.

  void OnWindowProgrammed() { first_window_ = false; }

  // Since the role left standby. That window must be programmed even when nobody wants its results.
  bool IsFirstWindow() const { return first_window_; }

  bool IsPowerSaveThrottled(const RequestPayload* request, int64_t frame_number) const;
  const EffectivePowerMode& power_mode() const { return power_mode_; }

 private:
  Status UpdatePowerMode(int64_t frame_number, bool incomplete);
  Status EnterStandby(int64_t frame_number, bool incomplete);

  const std::string_view label_;
  const CameraId camera_;
  EffectivePowerMode power_mode_;
  FrontEndRoleContext* context_ = nullptr;
  Allocator* allocator_ = nullptr;

  PowerModeUpdateInfo update_info_;  // that came with the mode
  bool update_pending_ = false;
  bool first_window_ = true;
};

}  // namespace rezaz
