// The controller of the ranging sensor. It counts who wants the sensor powered, initialised, ranging or paused, and
// tells the driver only of the first and the last. Sessions of rear cameras bring it up and down on a thread.
#pragma once

#include <memory>
#include <set>
#include <thread>

#include "rezaz/api/controllers/capture_session_observer.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/tof/tof_driver.h"
#include "rezaz/utils/duration_statistics/duration_statistics.h"

namespace rezaz {

// Outlives its contexts. Thread-safe.
class TofDriverProxy : public TofController, public CaptureSessionObserver {
 public:
  explicit TofDriverProxy(std::unique_ptr<TofDriver> driver) : driver_(std::move(driver)) {}
  ~TofDriverProxy() override;

  std::string GetName() const override { return driver_->GetName(); }
  void NotifyCaptureSessionOpen(const CameraId& camera, uint64_t device_state) override;
  void NotifyCaptureSessionClose(const CameraId& camera) override;

  Status PowerUp() override;
  Status Initialize() override;
  StatusOr<std::shared_ptr<TofContext>> AcquireContext(TofContextOptions options) override;
  Status Uninitialize() override;
  Status PowerDown() override;
  TofSensorKind GetRangingCapability() const override { return driver_->GetRangingCapability(); }
  bool IsPowerThrottleApplicable() const override { return driver_->IsPowerThrottleApplicable(); }
  Status SetRangingMode(TofRangingMode mode) override { return driver_->SetRangingMode(mode); }
  Status SetRangingRateLimit(std::optional<int32_t> limit) override { return driver_->SetRangingRateLimit(limit); }

 private:
  class Context;

  void RunOnPowerThread(const CameraId& camera, const char* name, void (TofDriverProxy::*work)(const CameraId&));
  void BringUp(const CameraId& camera);
  void BringDown(const CameraId& camera);

  void Release(const TofContextOptions& options, bool paused);
  void CountAppUsage(const TofContextOptions& options, int32_t step) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status UpdateRanging() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  Status Configure(const LdafParams& params, bool is_owner, bool& paused);
  std::shared_ptr<RangingResults> GetRangingResults();

  const std::unique_ptr<TofDriver> driver_;

  Mutex thread_mutex_;  // taken before the others
  std::thread power_thread_ ABSL_GUARDED_BY(thread_mutex_);
  std::multiset<CameraId> powering_sessions_;     // of the power threads, which run one after another
  std::multiset<CameraId> initialized_sessions_;  // of the power threads

  Mutex mutex_;  // held for the calls of the driver that the counts cause
  int32_t power_users_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t clients_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t contexts_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t pausing_contexts_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t configuration_owners_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t third_party_app_users_ ABSL_GUARDED_BY(mutex_) = 0;
  int32_t experimental_app_users_ ABSL_GUARDED_BY(mutex_) = 0;
  bool powered_ ABSL_GUARDED_BY(mutex_) = false;
  bool ranging_ ABSL_GUARDED_BY(mutex_) = false;

  struct ResultStatistics {
    uint32_t empty_results = 0;
    uint32_t old_results = 0;
    DurationStatistics result_age;
  };
  Mutex stats_mutex_;
  ResultStatistics stats_ ABSL_GUARDED_BY(stats_mutex_);
};

}  // namespace rezaz
