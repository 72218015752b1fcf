#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_driver.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/trace/trace.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_event_dispatcher.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_link.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_vote.h"

namespace rezaz {
namespace {

bool IsFrontCamera(const std::optional<CameraId>& camera) {
  using enum CameraPosition;
  if (!camera) return false;
  const CameraPosition position = camera->GetModuleSpec().position;
  return position == kFront || position == kFrontInner || position == kFrontOuter;
}

int64_t CountFrames(std::span<const int64_t> absolute_frame_numbers) {
  return std::max<int64_t>(absolute_frame_numbers.size(), 1);
}

}  // namespace

CsiDriver::CsiDriver(std::unique_ptr<QmisClientWithEventThread> client, std::shared_ptr<DpmBandwidthController> dpm,
                     ChipRevision chip_revision, SecureOperationController* secure_operation_controller,
                     bool force_process_frame_number)
    : dpm_(std::move(dpm)),
      secure_operation_controller_(secure_operation_controller),
      device_(std::make_unique<CsiDevice>(std::move(client),
                                          CsiSettings::FromProperties(chip_revision, force_process_frame_number))),
      blockers_(std::make_unique<CsiSensorBlockers>()),
      dispatcher_(std::make_unique<CsiEventDispatcher>(device_.get(), dpm_.get())),
      power_(
          "csi", [this] { return PowerUpLocked(); },
          [this] {
            mutex_.AssertHeld();
            hang_recovery_in_progress_ = false;
            dispatcher_->ForgetHangCallback();
            return device_->PowerDown();
          }),
      voter_(dpm_, &device_->client()) {
  CHECK(dpm_ != nullptr);
}

CsiDriver::~CsiDriver() {
  const MutexLock lock(mutex_);
  while (!bindings_.empty()) DestroyContext(*bindings_.back().context).IgnoreError();
}

void CsiDriver::SetMiscountCallback(const std::function<void()>& callback) {
  dispatcher_->SetMiscountCallback(callback);
}

Status CsiDriver::PowerUpLocked() {
  dispatcher_->OnPowerUp();
  return device_->PowerUp([this](const QmisEvent& event) { return dispatcher_->HandleEvent(event); });
}

// ---- Acquisition and release

StatusOr<CsiContext*> CsiDriver::AcquireProcessingContext(const CsiRequirements& requirements) {
  WaitForOtherContexts(requirements);
  const MutexLock lock(mutex_);
  // A context that is on its way out may hold what this one needs.
  while (std::ranges::count(bindings_, 0, &Binding::ref_count) != 0) context_destroyed_.Wait(mutex_);

  Binding* const binding = FindBinding(requirements);
  if (binding == nullptr) return CreateContext(requirements);
  LOG(INFO) << "CSI: using the existing context " << binding->context.get() << " for binding "
            << requirements.binding_id;
  RETURN_IF_ERROR(ExtendContext(*binding->context, requirements));
  ++binding->ref_count;
  return binding->context.get();
}

CsiDriver::Binding* CsiDriver::FindBinding(const CsiRequirements& requirements) {
  if (requirements.power_up_only) return nullptr;
  const auto found = std::ranges::find_if(
      bindings_, [&](const Binding& binding) { return binding.context->binding_id() == requirements.binding_id; });
  return found == bindings_.end() ? nullptr : &*found;
}

// A camera that goes to standby gives up its bandwidth before a new one takes any.
void CsiDriver::WaitForOtherContexts(const CsiRequirements& requirements) {
  std::vector<std::shared_ptr<CsiContext>> others;
  {
    const MutexLock lock(mutex_);
    if (FindBinding(requirements) != nullptr) return;
    for (const Binding& binding : bindings_) others.push_back(binding.context);
  }
  for (const std::shared_ptr<CsiContext>& other : others) other->WaitForStandby();
}

StatusOr<CsiContext*> CsiDriver::CreateContext(const CsiRequirements& requirements) {
  ASSIGN_OR_RETURN(PowerHold power, power_.Hold());
  const auto context = std::make_shared<CsiContext>(
      requirements.power_up_only ? std::nullopt : std::optional(requirements.binding_id), device_.get(),
      blockers_.get(), dpm_.get(), [this](const EventId& missed) { return dispatcher_->HandleHangDetected(missed); });
  bindings_.push_back({.context = context, .power = std::move(power)});
  dispatcher_->Add(context.get());
  LOG(INFO) << "CSI: created new context " << context.get() << " for binding " << requirements.binding_id;

  if (const Status status = ExtendContext(*context, requirements); !status.ok()) {
    DestroyContext(*context).IgnoreError();
    return status;
  }
  return context.get();
}

Status CsiDriver::ExtendContext(CsiContext& context, const CsiRequirements& requirements) {
  CsiResourceSet taken;
  for (const Binding& binding : bindings_) taken |= binding.context->routing().acquired_resources;
  const CsiRouting before = context.routing();
  ASSIGN_OR_RETURN(const CsiRouting routing,
                   ExtendRouting(before, requirements, taken, device_->settings().max_ebuf_cameras));
  if (context.started() && routing.usage != before.usage)
    return FailedPreconditionError("CSI: cannot add usage to a context whose link runs");
  LOG(INFO) << "Trying to initialize context with these resource assignments: " << routing.ToString();

  const auto set_routing = [&](const CsiRouting& to) {
    return dispatcher_->Exclusively([&] {
      context.SetRouting(to);
      return OkStatus();
    });
  };
  RETURN_IF_ERROR(set_routing(routing));
  Status status = SetUpContext(context, requirements);
  // Last, so that no failure leaves the sensor blocked.
  if (status.ok() && routing.HasLink() && !before.HasLink()) status = blockers_->BlockStart(routing);
  if (!status.ok()) {
    RETURN_IF_ERROR(set_routing(before));
    UpdateDpmVote().IgnoreError();
    return status;
  }
  dispatcher_->AdoptHangCallback(requirements.hang_notification_callback, requirements.enable_front_end_recovery);
  LOG(INFO) << "CSI" << routing.csis_link << ": Acquire processing context done.";
  return OkStatus();
}

Status CsiDriver::SetUpContext(CsiContext& context, const CsiRequirements& requirements) {
  if (hang_recovery_in_progress_) RETURN_IF_ERROR(PowerUpLocked());  // the reset has switched the block off
  if (requirements.power_up_only) return OkStatus();
  RETURN_IF_ERROR(ConfigureWdmaInput(device_->client(), context.routing()));
  if (context.routing().HasLink()) {
    if (device_->settings().front_camera_disables_ebuf && IsFrontCamera(requirements.camera_id)) device_->DisableEbuf();
    RETURN_IF_ERROR(device_->ConfigureEbuf());
  }
  RETURN_IF_ERROR(UpdateDpmVote());
  return SecureContext(context, requirements);
}

Status CsiDriver::SecureContext(CsiContext& context, const CsiRequirements& requirements) {
  if (requirements.secure_operation_mode == SecureMode::kNonSecure || context.IsSecure()) return OkStatus();
  const int32_t link = context.routing().csis_link;
  if (secure_operation_controller_ == nullptr) {
    return FailedPreconditionErrorBuilder()
           << "CSI" << link << ": Requested secure operation mode but secure operation manager is unset";
  }
  if (!requirements.camera_id) {
    return FailedPreconditionErrorBuilder()
           << "CSI" << link << ": Unable to get SecureSessionToken due to missing camera_id";
  }
  ASSIGN_OR_RETURN(SecureSession session,
                   secure_operation_controller_->RequestSecureSession(requirements.secure_operation_mode,
                                                                      IspSubipId::kCsis, requirements.camera_id));
  context.SetSecureSession(std::move(session));
  return OkStatus();
}

Status CsiDriver::ReleaseProcessingContext(CsiContext* context) {
  CHECK(context != nullptr);
  const PerfTrace trace(0, "CsiDriver-ReleaseContextLocked");
  {
    const MutexLock lock(mutex_);
    RETURN_IF_ERROR(CheckContext(context));
    Binding& binding = *std::ranges::find(bindings_, context, [](const Binding& b) { return b.context.get(); });
    if (--binding.ref_count > 0) return OkStatus();
  }
  const Status drained = context->Drain();
  const MutexLock lock(mutex_);
  const Status destroyed = DestroyContext(*context);
  return drained.ok() ? destroyed : drained;
}

Status CsiDriver::DestroyContext(CsiContext& context) {
  const Status stopped = dispatcher_->Exclusively([&] { return context.Release(); });
  dispatcher_->Remove(&context);
  context.SetSecureSession({});
  LOG(INFO) << " Successfully cleaned up CSI context " << &context;

  const auto binding = std::ranges::find(bindings_, &context, [](const Binding& b) { return b.context.get(); });
  PowerHold power = std::move(binding->power);
  bindings_.erase(binding);
  context_destroyed_.SignalAll();
  const Status voted = UpdateDpmVote();
  const Status powered_down = power.Release();
  RETURN_IF_ERROR(stopped);
  RETURN_IF_ERROR(voted);
  return powered_down;
}

Status CsiDriver::CheckContext(const CsiContext* context) const {
  if (context == nullptr) return InvalidArgumentError("NULL context");
  for (const Binding& binding : bindings_) {
    if (binding.context.get() == context && binding.ref_count > 0) return OkStatus();
  }
  return InvalidArgumentErrorBuilder() << "Processing context does not belong to " << GetName()
                                       << " or context has not been acquired yet";
}

// ---- Frames

Status CsiDriver::CheckCanProcess(const CsiContext* context) const {
  RETURN_IF_ERROR(CheckContext(context));
  return hang_recovery_in_progress_ ? AbortedError("[Hang Recovery] CSI is being reset") : OkStatus();
}

StatusOr<int64_t> CsiDriver::Process(CsiContext* context, std::span<const int64_t> absolute_frame_numbers,
                                     int64_t target_frame, Duration target_frame_time, const CsiOutputImages& outputs) {
  const PerfTrace trace(0, "CsiDriver-Process");
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckCanProcess(context));
  return context->ProcessCsisWdma(CountFrames(absolute_frame_numbers), target_frame, target_frame_time, outputs);
}

StatusOr<int64_t> CsiDriver::ProcessZslWdma(CsiContext* context, const CsiOutputImages::Images& processed_raw_images,
                                            std::span<const int64_t> absolute_frame_numbers, int64_t target_frame,
                                            Duration target_frame_time) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckCanProcess(context));
  return context->ProcessZslWdma(CountFrames(absolute_frame_numbers), target_frame, target_frame_time,
                                 processed_raw_images);
}

Status CsiDriver::Flush(CsiContext* context, bool long_exposure) {
  const MutexLock lock(mutex_);
  RETURN_IF_ERROR(CheckContext(context));
  return context->Flush(long_exposure);
}

Status CsiDriver::UpdatePowerMode(CsiContext* context, PowerMode mode, int64_t frame_number, bool incomplete_request) {
  {
    const MutexLock lock(mutex_);
    RETURN_IF_ERROR(CheckContext(context));
  }
  if (mode < PowerMode::kNormal || mode > PowerMode::kStandby)
    return InvalidArgumentErrorBuilder() << "Invalid power mode " << static_cast<int>(mode);
  // A standby is repeated when its batches have not ended in time. The sensor may stop only after them.
  if (!incomplete_request && mode == context->power_mode() && mode != PowerMode::kStandby) return OkStatus();
  // The sensor may start, or has frames for what is programmed, though some DMA will have no first batch.
  if (mode == PowerMode::kStandby ? context->started() : incomplete_request) {
    const MutexLock lock(mutex_);
    if (!hang_recovery_in_progress_) RETURN_IF_ERROR(context->PassFrames());
  }
  RETURN_IF_ERROR(context->SetPowerMode(mode, frame_number, incomplete_request));
  const MutexLock lock(mutex_);
  return UpdateDpmVote();
}

Status CsiDriver::UpdateDpmVote() {
  CsiVote vote;
  for (const Binding& binding : bindings_) vote.Add(binding.context->routing(), binding.context->power_mode());
  if (vote.Get() != voter_.last()) vote.Log();
  RETURN_IF_ERROR(voter_.Vote(vote.Get()));

  if (!device_->settings().bw_limiter_enable || hang_recovery_in_progress_) return OkStatus();
  ASSIGN_OR_RETURN(const int64_t clock, dpm_->GetClockRate(ClockFamily::kCam));
  for (const Binding& binding : bindings_) {
    for (CsiWdmaDriver* wdma : binding.context->wdmas()) RETURN_IF_ERROR(wdma->ConfigureDmaBwLimiter(clock));
  }
  return OkStatus();
}

// ---- Hang recovery

Status CsiDriver::Reset() {
  LOG(INFO) << "[Hang Recovery] Reset CSI HW";
  const MutexLock lock(mutex_);
  if (std::exchange(hang_recovery_in_progress_, true))
    return FailedPreconditionError("Cannot reset HW while hang recovery is already in progress");
  for (const Binding& binding : bindings_) {
    CsiContext& context = *binding.context;
    if (context.routing().usage == 0) continue;
    RETURN_IF_ERROR(dispatcher_->Exclusively([&] { return context.ResetHw(); }))
        << "Camera ID(" << context.routing().GetCameraText() << ") Reset CSI failed.";
  }
  return device_->PowerDown();
}

Status CsiDriver::Reconfig(const std::shared_ptr<PerCameraBarrier>& recovery_barrier) {
  const MutexLock lock(mutex_);
  if (!hang_recovery_in_progress_)
    return FailedPreconditionError("Cannot recover HW without initiating hang recovery first");
  LOG(INFO) << "[Hang Recovery] Reconfig CSI HW";
  if (!bindings_.empty()) {
    RETURN_IF_ERROR(PowerUpLocked());
    RETURN_IF_ERROR(device_->ConfigureEbuf());
  }
  for (const Binding& binding : bindings_) {
    CsiContext& context = *binding.context;
    if (context.routing().usage == 0 || binding.ref_count == 0) continue;
    RETURN_IF_ERROR(dispatcher_->Exclusively([&] { return context.ReconfigHw(*recovery_barrier); }))
        << "Camera ID(" << context.routing().GetCameraText() << ") Reconfig CSI failed.";
  }
  hang_recovery_in_progress_ = false;
  return UpdateDpmVote();
}

int CsiDriver::GetMaxLinks() const { return device_->settings().max_ebuf_cameras; }

bool CsiDriver::HasRecoveryBlocker() const {
  const MutexLock lock(mutex_);
  return std::ranges::any_of(bindings_, [](const Binding& binding) { return binding.context->HasRecoveryBlocker(); });
}

FrameEvent CsiDriver::GetLatestStart(const CsiContext* context) const {
  const MutexLock lock(mutex_);
  const Status status = CheckContext(context);
  CHECK(status.ok()) << "Can't find csi context";
  return context->GetLatestStart();
}

void CsiDriver::DumpEventHistory(std::ostream& out) const { dispatcher_->DumpEventHistory(out); }

}  // namespace rezaz
