// The driver contexts of one camera: which of them each role needs, in which order they come and go, and the lock that
// keeps them in place while a frame or a flush uses them.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <shared_mutex>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/controllers/front_end/camera_interface_controller.h"
#include "rezaz/controllers/front_end/front_end_stats_controller.h"
#include "rezaz/controllers/front_end/raw_preprocessor_controller.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_arbiter.h"
#include "rezaz/silo/hardware/socs/ruz/controllers/front_end/front_end_drivers.h"

namespace rezaz {

class CameraHardware final : public FrontEndUnit {
 public:
  // Null for what is not held.
  struct Contexts {
    CsiContext* camera_interface_csi = nullptr;  // the three are one context, acquired for each role that needs it
    CsiContext* raw_preprocessing_csi = nullptr;
    CsiContext* stats_csi = nullptr;
    RuzPdpProcessingContext* raw_preprocessing_pdp = nullptr;  // one of the two: of the role that came first
    RuzPdpProcessingContext* stats_pdp = nullptr;
    RuzIppProcessingContext* ipp = nullptr;
    Z3aaContext* z3aa = nullptr;
    std::unique_ptr<StreamInterfaceContext> stream_interface;  // stays through a standby

    RuzPdpProcessingContext* pdp() const {
      return raw_preprocessing_pdp != nullptr ? raw_preprocessing_pdp : stats_pdp;
    }
  };

  // None is released while it lives.
  class ABSL_SCOPED_LOCKABLE Use {
   public:
    explicit Use(const CameraHardware& hardware) ABSL_SHARED_LOCK_FUNCTION(hardware.mutex_) : hardware_(hardware) {
      hardware_.mutex_.lock_shared();
    }
    ~Use() ABSL_UNLOCK_FUNCTION() { hardware_.mutex_.unlock_shared(); }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    const Contexts* operator->() const { return &hardware_.contexts_; }

   private:
    const CameraHardware& hardware_;
  };

  // The drivers outlive this. They call `on_hang` on their event threads.
  CameraHardware(const FrontEndDrivers& drivers, const CameraId& camera, std::function<void()> on_hang,
                 bool recovery_enabled);

  const CameraId& camera() const { return camera_; }
  PowerMode GetInitialMode(PowerMode requested) const;

  // Under the arbiter's mutex.
  void Describe(const FrontEndStatsRequirements& requirements) { stats_requirements_ = requirements; }
  void Describe(const RawPreprocessorRequirements& requirements) { raw_requirements_ = requirements; }
  void Describe(const CameraInterfaceRequirements& requirements) { camera_interface_requirements_ = requirements; }

  // From any thread.
  bool IsPowered() const { return power_mode_ != PowerMode::kStandby; }
  Status Flush(bool long_exposure);

  // From the statistics role, for every frame. False while the engine rests.
  StatusOr<bool> SetStatisticsPowerSave(const Use& use, bool power_save, int64_t frame_number);

  // For a recovery.
  int64_t GetSofCount() const;
  Status FlushReceiverAndPreprocessor(const Use& use, bool long_exposure);
  void WaitUntilUnused() const { const MutexLock lock(mutex_); }

  uint32_t source_id() const override { return camera_.GetVorivuCameraHalIdDeprecated(); }
  int32_t pdp_channel() const override { return pdp_channel_; }
  int32_t csi_link() const override;
  Status AcquireDriverContexts() override;
  Status UpdateDriverPowerModes(PowerMode mode, int64_t frame_number, bool incomplete) override;
  Status WaitForSensorStop() override;
  Status ReleaseDriverContexts(bool all) override;
  void TakeKeptContextsOf(FrontEndUnit& sibling) override;
  Status BlockSensorStart() override;
  void UnblockSensorStart(const Status& outcome) override;

 private:
  template <typename Requirements>
  Requirements MakeRequirements(const FrontEndRequirements& role) const;
  CsiRequirements MakeCsiRequirements(const FrontEndRequirements& role, uint32_t usage) const;
  Z3aaRequirements MakeZ3aaRequirements(const FrontEndStatsRequirements& stats, int32_t channel) const;

  Status UpdateStatisticsPowerMode(PowerMode mode, int64_t frame_number, bool incomplete);

  // What they got before a failure stays in contexts_.
  Status AcquireStatsDriverContexts(const FrontEndStatsRequirements& stats) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status AcquireRawDriverContexts(const RawPreprocessorRequirements& raw) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status AcquireCameraInterfaceCsiContext(const CameraInterfaceRequirements& camif)
      ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  // Unless the camera has one, into `slot`. Gives its channel.
  StatusOr<int32_t> AcquirePdpContext(const FrontEndRequirements& role, FrontEndRoutingConfig routing,
                                      RuzPdpProcessingContext*& slot) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  const FrontEndDrivers& drivers_;
  const CameraId camera_;
  const std::function<void()> on_hang_;
  const bool recovery_enabled_;
  const bool z3aa_processing_enabled_;
  const bool z3aa_dynamic_acquire_;

  // Guarded by the arbiter's mutex.
  std::optional<FrontEndStatsRequirements> stats_requirements_;
  std::optional<RawPreprocessorRequirements> raw_requirements_;
  std::optional<CameraInterfaceRequirements> camera_interface_requirements_;
  int32_t pdp_channel_;
  std::shared_ptr<PerCameraBarrier::BlockerToken> sensor_start_blocker_;
  // From the sensor's stop until the contexts are released: what the sensor is told for one of its frames would be lost
  // with the receiver that counts them.
  std::shared_ptr<PerCameraBarrierImpl::ExclusiveBlockerToken> sensor_rest_;

  // Changed under both mutexes, so either is enough to read. This one is taken second, and never held while a standby
  // waits for frames or for the sensor.
  mutable SharedMutex mutex_;
  Contexts contexts_;

  std::atomic<PowerMode> power_mode_ = PowerMode::kStandby;  // of the drivers
  std::atomic<bool> statistics_power_save_ = false;
};

}  // namespace rezaz
