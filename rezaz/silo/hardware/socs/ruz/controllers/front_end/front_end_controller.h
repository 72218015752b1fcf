// The controller of the chip's front end: the CSI receiver, the phase-detection processor, the raw pre-processor and
// the statistics engine. It is registered under its three interfaces, through which the three front-end nodes of a
// camera get their roles in one context.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_context.h"

namespace rezaz {

// One per device; it outlives its contexts. Thread-safe. Locks nest as: this one's, the arbiter's, a camera's.
class RuzFrontEndController final : public FrontEndStatsController,
                                    public RawPreprocessorController,
                                    public CameraInterfaceController {
 public:
  // `notify_sensors` pauses and resumes them for a recovery. A debug property overrides `recovery_enabled`.
  RuzFrontEndController(FrontEndDrivers drivers, SensorNotificationFunc notify_sensors, bool recovery_enabled);
  ~RuzFrontEndController() override;

  std::string GetName() const override { return std::string(kFrontEndControllerName); }

  StatusOr<std::shared_ptr<FrontEndStatsContext>> AcquireStatsContext(
      const FrontEndStatsRequirements& requirements) override;
  StatusOr<std::shared_ptr<RawPreprocessorContext>> AcquireRawContext(
      const RawPreprocessorRequirements& requirements) override;
  StatusOr<std::shared_ptr<CameraInterfaceContext>> AcquireCameraInterfaceContext(
      const CameraInterfaceRequirements& requirements) override;

  Size GetScalerOutputSize(Size input, YuvOutputUse use) const override;
  int GetYuvOutputIndex(YuvOutputUse use, const YuvOutputRouting& routing) const override;
  ScalerSpec GetScalerSpec() const override { return {.supported_scale_ratio = {0.5F, 1}, .alignment = {4, 4}}; }
  std::unique_ptr<CropCoordinator> CreateCropCoordinator(
      Size sensor_output_size, Deferrable<Size>& rgb_scaler_output_size,
      std::array<Deferrable<Size>, kMaxNumberOfYuvOutputPorts>& general_scaler_output_sizes) const override;
  void DumpEventHistory(std::ostream& out) const override;

 private:
  template <typename Role, typename Requirements>
  StatusOr<std::shared_ptr<Role>> AcquireRole(const Requirements& requirements);
  StatusOr<std::shared_ptr<RuzFrontEndContext>> GetOrCreateContext(const FrontEndRequirements& requirements);
  void DestroyContext(std::unique_ptr<RuzFrontEndContext> context);
  void SetMiscountCallback(const std::function<void()>& callback);

  // They keep the blocks powered while any camera has a context, so that a standby does not switch them off.
  Status AcquirePowerUpContexts() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  bool ReleasePowerUpContexts() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const FrontEndDrivers drivers_;
  FrontEndArbiter arbiter_;
  FrontEndRecovery recovery_;

  Mutex mutex_;  // no context's last reference is dropped under it
  absl::flat_hash_map<uint32_t, std::weak_ptr<RuzFrontEndContext>> contexts_ ABSL_GUARDED_BY(mutex_);  // by binding
  int context_count_ ABSL_GUARDED_BY(mutex_) = 0;  // with those that are being destroyed
  std::vector<std::function<Status()>> power_up_releases_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
