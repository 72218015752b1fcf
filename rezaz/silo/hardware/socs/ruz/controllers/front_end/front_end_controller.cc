/*
 * Gives the front-end nodes their roles and lets the roles with one binding id share a context. A
 * request finds or creates the context, registers the role with the arbiter and wraps both in the
 * role's object. The first context brings the power-up contexts of the four drivers with it, and
 * the end of the last one releases them. Miscounts that the CSI and IPP drivers report are passed
 * on to the recovery.
 */
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_controller.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/silo/hardware/socs/common/drivers/z3aa_scaler_chain/z3aa_lmp_crop_coordinator.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/camera_interface_role.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/raw_preprocessor_role.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_frame.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/statistics_role.h"

namespace rezaz {
namespace {

constexpr Property<bool> kEnableFrontEndRecovery{
    "vendor.camera.debug.enable_front_end_recovery", false,
    "the front end is reset when it hangs; the product decides when it is unset"};

constexpr uint32_t kPowerUpBindingId = 10000;

template <typename Requirements>
Requirements MakePowerUpRequirements() {
  Requirements requirements;
  requirements.power_up_only = true;
  // Only some requirement types have a binding id; the test at compile time lets one template
  // serve them all.
  if constexpr (requires { requirements.binding_id; }) requirements.binding_id = kPowerUpBindingId;
  return requirements;
}

// A camera that came when the receiver has no link left would lose its frames instead of waiting for one.
int CountSlots(const FrontEndDrivers& drivers) {
  // Checked here and not in the constructor's body, because the arbiter is built from this count
  // before the body runs. With two links, for example, the arbiter gets two slots instead of
  // three.
  CHECK(drivers.csi != nullptr);
  return std::min(FrontEndArbiter::kSlots, drivers.csi->GetMaxLinks());
}

}  // namespace

RuzFrontEndController::RuzFrontEndController(FrontEndDrivers drivers, SensorNotificationFunc notify_sensors,
                                             bool recovery_enabled)
    : drivers_(std::move(drivers)),
      arbiter_(CountSlots(drivers_)),
      recovery_(drivers_, arbiter_, std::move(notify_sensors),
                kEnableFrontEndRecovery.Find().value_or(recovery_enabled)) {
  CHECK(drivers_.ipp != nullptr);
  CHECK(drivers_.z3aa != nullptr);
  CHECK(drivers_.pdp != nullptr);
  // Comes last, since a miscount may start a recovery at once and that needs the finished members.
  SetMiscountCallback([this] { recovery_.OnMiscount(); });
}

// The CSI driver is shared and may outlive the controller, so it must not keep a callback that
// points here.
RuzFrontEndController::~RuzFrontEndController() { SetMiscountCallback(nullptr); }

void RuzFrontEndController::SetMiscountCallback(const std::function<void()>& callback) {
  drivers_.csi->SetMiscountCallback(callback);
  drivers_.ipp->SetMiscountCallback(callback);
}

template <typename Role, typename Requirements>
StatusOr<std::shared_ptr<Role>> RuzFrontEndController::AcquireRole(const Requirements& requirements) {
  // If the arbiter then refuses the role, this reference is dropped on return. A context that no
  // other role uses is destroyed with it, and the power-up contexts go too if it was the only one.
  ASSIGN_OR_RETURN(std::shared_ptr<RuzFrontEndContext> context, GetOrCreateContext(requirements));
  CameraHardware& hardware = context->hardware();
  RETURN_IF_ERROR(arbiter_.AddRole(hardware, Role::kRole, hardware.GetInitialMode(requirements.power_mode),
                                   [&] { hardware.Describe(requirements); }));
  return std::make_shared<Role>(std::move(context), requirements);
}

StatusOr<std::shared_ptr<FrontEndStatsContext>> RuzFrontEndController::AcquireStatsContext(
    const FrontEndStatsRequirements& requirements) {
  CHECK(!(requirements.yuv_routing.autocal_node_enabled && requirements.yuv_routing.framework_stream_id.has_value()))
      << "Auto calibration and FE framework YUV output cannot be enabled at the same time.";
  ASSIGN_OR_RETURN(auto role, AcquireRole<StatisticsRole>(requirements));
  return role;
}

StatusOr<std::shared_ptr<RawPreprocessorContext>> RuzFrontEndController::AcquireRawContext(
    const RawPreprocessorRequirements& requirements) {
  ASSIGN_OR_RETURN(auto role, AcquireRole<RawPreprocessorRole>(requirements));
  return role;
}

StatusOr<std::shared_ptr<CameraInterfaceContext>> RuzFrontEndController::AcquireCameraInterfaceContext(
    const CameraInterfaceRequirements& requirements) {
  ASSIGN_OR_RETURN(auto role, AcquireRole<CameraInterfaceRole>(requirements));
  return role;
}

StatusOr<std::shared_ptr<RuzFrontEndContext>> RuzFrontEndController::GetOrCreateContext(
    const FrontEndRequirements& requirements) {
  MutexLock lock(mutex_);
  // A new id gets an empty entry, which locks to null just like an expired one. The reference
  // stays valid down to the assignment because nothing else is inserted while the lock is held.
  std::weak_ptr<RuzFrontEndContext>& entry = contexts_[requirements.binding_id()];
  if (std::shared_ptr<RuzFrontEndContext> context = entry.lock()) return context;
  if (context_count_ == 0) {
    if (const Status status = AcquirePowerUpContexts(); !status.ok()) {
      // Gives back what was acquired before the failure. The count is still 0, so the next request
      // tries the whole power-up again.
      ReleasePowerUpContexts();
      return status;
    }
  }
  ++context_count_;
  // The deleter leads the last reference to DestroyContext, which takes the mutex; dropping that
  // reference with the mutex held would deadlock.
  std::shared_ptr<RuzFrontEndContext> context(
      std::make_unique<RuzFrontEndContext>(drivers_, arbiter_, recovery_, requirements.camera_id).release(),
      [this](RuzFrontEndContext* unused) { DestroyContext(std::unique_ptr<RuzFrontEndContext>(unused)); });
  entry = context;
  return context;
}

// Its entry in the registry expires by itself, and may be a new context's already.
void RuzFrontEndController::DestroyContext(std::unique_ptr<RuzFrontEndContext> context) {
  // The camera leaves the arbiter and its hardware is gone before the count falls, so the blocks
  // stay powered until then. If a new context has come meanwhile, the count goes from 2 to 1 and
  // the power-up contexts stay.
  context.reset();
  MutexLock lock(mutex_);
  if (--context_count_ > 0) return;
  recovery_.ResetCounts();
  if (ReleasePowerUpContexts()) LOG(INFO) << "dpm: successfully released powered up driver contexts.";
}

Status RuzFrontEndController::AcquirePowerUpContexts() {
  RuzIppDriver* const ipp = drivers_.ipp.get();
  ASSIGN_OR_RETURN(auto* const ipp_context, ipp->AcquirePowerUpOnlyContext());
  // Each release is noted right after its acquisition. If the CSI driver fails, for instance, the
  // list holds those of IPP and PDP and nothing else.
  power_up_releases_.push_back([=] { return ipp->ReleasePowerUpOnlyContext(ipp_context); });
  const auto acquire = [this](auto* driver, const auto& requirements) -> Status {
    // Clang's thread-safety analysis looks at a lambda apart from the method around it, so the
    // lock has to be asserted again for the guarded list.
    mutex_.AssertHeld();
    ASSIGN_OR_RETURN(auto* const context, driver->AcquireProcessingContext(requirements));
    power_up_releases_.push_back([=] { return driver->ReleaseProcessingContext(context); });
    return OkStatus();
  };
  RETURN_IF_ERROR(acquire(drivers_.pdp.get(), MakePowerUpRequirements<PdpRequirements>()));
  RETURN_IF_ERROR(acquire(drivers_.csi.get(), MakePowerUpRequirements<CsiRequirements>()));
  RETURN_IF_ERROR(acquire(drivers_.z3aa.get(), MakePowerUpRequirements<Z3aaRequirements>()));
  LOG(INFO) << "dpm: successfully acquired power-up contexts!";
  return OkStatus();
}

bool RuzFrontEndController::ReleasePowerUpContexts() {
  bool released = true;
  // Releases in the reverse order of acquisition: Z3AA, CSI, PDP, IPP. A release that fails is
  // logged and dropped like the others, so it neither stops the rest nor is tried again.
  for (; !power_up_releases_.empty(); power_up_releases_.pop_back()) {
    if (const Status status = power_up_releases_.back()(); !status.ok()) {
      LOG(ERROR) << "Error when cleaning up context: " << status;
      released = false;
    }
  }
  return released;
}

Size RuzFrontEndController::GetScalerOutputSize(Size input, YuvOutputUse) const {
  // The use makes no difference here: equal inputs give equal sizes for all outputs.
  return GetGeneralScalerOutputSize(input);
}

int RuzFrontEndController::GetYuvOutputIndex(YuvOutputUse use, const YuvOutputRouting& routing) const {
  return GetYuvOutputPortIndex(use, routing);
}

std::unique_ptr<CropCoordinator> RuzFrontEndController::CreateCropCoordinator(
    Size sensor_output_size, Deferrable<Size>& rgb_scaler_output_size,
    std::array<Deferrable<Size>, kMaxNumberOfYuvOutputPorts>& general_scaler_output_sizes) const {
  return std::make_unique<Z3aaLmpCropCoordinator>(sensor_output_size, rgb_scaler_output_size,
                                                  general_scaler_output_sizes,
                                                  /*use_dds_crop=*/false);
}

void RuzFrontEndController::DumpEventHistory(std::ostream& out) const {
  drivers_.csi->DumpEventHistory(out);
  drivers_.z3aa->DumpState(out);
}

}  // namespace rezaz
