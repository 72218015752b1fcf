// The front end of one camera, shared by the contexts of its roles, and what those have in common.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/camera_hardware.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_recovery.h"

namespace rezaz {

inline constexpr std::string_view kFrontEndControllerName = "ruz-front-end-controller";

// The controller, which owns what is referred to, outlives it.
class RuzFrontEndContext {
 public:
  RuzFrontEndContext(const FrontEndDrivers& drivers, FrontEndArbiter& arbiter, FrontEndRecovery& recovery,
                     const CameraId& camera);
  ~RuzFrontEndContext() { arbiter_.Remove(hardware_); }

  const FrontEndDrivers& drivers() const { return drivers_; }
  FrontEndArbiter& arbiter() const { return arbiter_; }
  const FrontEndRecovery& recovery() const { return recovery_; }
  CameraHardware& hardware() { return hardware_; }

  // Runs `work` on the driver contexts unless a recovery forbids that window. What fails because one has begun
  // meanwhile is Aborted too.
  Status ProgramWindow(std::string_view role, const SensorTarget& target, int64_t frame_number,
                       absl::FunctionRef<Status(const CameraHardware::Use&)> work);

  // Empty when the drivers are to take the next frame instead.
  std::optional<int64_t> GetTargetFrame(const SensorTarget& target) const;

  Status RunPdp(RuzPdpProcessingContext* context, int64_t frame_number) const;

  // Never null.
  StatusOr<std::shared_ptr<TuningBundle>> Interpolate(const std::shared_ptr<const TuningPoint>& point,
                                                      std::span<const std::string_view> block_names) const;

 private:
  const FrontEndDrivers& drivers_;
  FrontEndArbiter& arbiter_;
  const FrontEndRecovery& recovery_;
  const bool process_frame_number_;
  CameraHardware hardware_;
};

// The base of a role's context.
template <typename Interface, FrontEndRole kThisRole>
class RuzFrontEndRole : public Interface {
 public:
  static constexpr FrontEndRole kRole = kThisRole;

  explicit RuzFrontEndRole(std::shared_ptr<RuzFrontEndContext> context) : context_(std::move(context)) {}

  Status UpdatePowerMode(PowerMode mode, int64_t frame_number, const PowerModeUpdateInfo& info, bool incomplete) final {
    return context_->arbiter().UpdatePowerMode(context_->hardware(), kRole, mode, frame_number, info, incomplete);
  }

 protected:
  const FrontEndDrivers& drivers() const { return context_->drivers(); }

  const std::shared_ptr<RuzFrontEndContext> context_;
};

inline Status InStandbyError() { return FailedPreconditionError("The front end is in standby"); }

}  // namespace rezaz
