#include "rezaz/drivers/tof/tof_driver_proxy.h"

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/thread_schedule.h"

namespace rezaz {
namespace {

constexpr Duration kOldestFreshResult = Seconds(6);

bool FacesFront(const CameraId& camera) {
  using enum CameraPosition;
  const CameraPosition position = camera.GetModuleSpec().position;
  return position == kFront || position == kFrontInner || position == kFrontOuter;
}

}  // namespace

class TofDriverProxy::Context : public TofContext {
 public:
  Context(TofDriverProxy& proxy, const TofContextOptions& options) : proxy_(proxy), options_(options) {}
  ~Context() override { proxy_.Release(options_, paused_); }

  std::shared_ptr<RangingResults> GetRangingResults() override { return proxy_.GetRangingResults(); }
  Status SetTofConfig(const LdafParams& params) override {
    return proxy_.Configure(params, options_.is_configuration_owner, paused_);
  }

 private:
  TofDriverProxy& proxy_;
  const TofContextOptions options_;
  bool paused_ = false;  // under the proxy's lock
};

TofDriverProxy::~TofDriverProxy() {
  if (power_thread_.joinable()) power_thread_.join();
}

void TofDriverProxy::NotifyCaptureSessionOpen(const CameraId& camera, uint64_t) {
  RunOnPowerThread(camera, "TofPowerUp", &TofDriverProxy::BringUp);
}

void TofDriverProxy::NotifyCaptureSessionClose(const CameraId& camera) {
  RunOnPowerThread(camera, "TofPowerDown", &TofDriverProxy::BringDown);
}

void TofDriverProxy::RunOnPowerThread(const CameraId& camera, const char* name,
                                      void (TofDriverProxy::*work)(const CameraId&)) {
  if (FacesFront(camera)) return;
  MutexLock lock(thread_mutex_);
  if (power_thread_.joinable()) power_thread_.join();
  power_thread_ = std::thread([this, camera, name, work] {
    ApplyThreadSchedule({.name = name});
    (this->*work)(camera);
  });
}

void TofDriverProxy::BringUp(const CameraId& camera) {
  {
    MutexLock lock(stats_mutex_);
    stats_ = {};
  }
  if (const Status status = PowerUp(); !status.ok()) {
    LOG(ERROR) << "fail to power up ToF " << status;
    return;
  }
  powering_sessions_.insert(camera);
  if (const Status status = Initialize(); !status.ok()) {
    LOG(ERROR) << "fail to init ToF " << status;
    return;
  }
  initialized_sessions_.insert(camera);
}

// Undoes only what the session's opening achieved: the rest belongs to other users.
void TofDriverProxy::BringDown(const CameraId& camera) {
  if (initialized_sessions_.extract(camera)) {
    if (const Status status = Uninitialize(); !status.ok()) LOG(ERROR) << "fail to uninit ToF " << status;
  }
  if (powering_sessions_.extract(camera)) {
    if (const Status status = PowerDown(); !status.ok()) LOG(ERROR) << "fail to power down ToF " << status;
  }
  MutexLock lock(stats_mutex_);
  LOG(INFO) << GetName() << " get ranging results age: " << stats_.result_age;
  LOG(INFO) << "total empty get ranging results events: " << stats_.empty_results << ".";
  LOG(INFO) << "total old get ranging results events: " << stats_.old_results << ".";
}

Status TofDriverProxy::PowerUp() {
  MutexLock lock(mutex_);
  if (!powered_) RETURN_IF_ERROR(driver_->PowerUp());
  powered_ = true;
  ++power_users_;
  return OkStatus();
}

// A sensor that refuses to go down is still up for the next user, who then tries again.
Status TofDriverProxy::PowerDown() {
  MutexLock lock(mutex_);
  power_users_ = std::max(power_users_ - 1, 0);
  if (!powered_ || power_users_ > 0) return OkStatus();
  RETURN_IF_ERROR(driver_->PowerDown());
  powered_ = false;
  return OkStatus();
}

Status TofDriverProxy::Initialize() {
  MutexLock lock(mutex_);
  if (clients_ == 0) RETURN_IF_ERROR(driver_->Init());
  ++clients_;
  return OkStatus();
}

Status TofDriverProxy::Uninitialize() {
  MutexLock lock(mutex_);
  if (clients_ == 0 || --clients_ > 0) return OkStatus();
  ranging_ = false;
  return driver_->Uninit();
}

StatusOr<std::shared_ptr<TofContext>> TofDriverProxy::AcquireContext(TofContextOptions options) {
  MutexLock thread_lock(thread_mutex_);
  if (power_thread_.joinable()) power_thread_.join();
  MutexLock lock(mutex_);
  if (clients_ == 0) return InternalError("attempt to acquire context with no clients");
  ++contexts_;
  if (const Status status = UpdateRanging(); !status.ok()) {
    --contexts_;
    return status;
  }
  CountAppUsage(options, +1);
  configuration_owners_ += options.is_configuration_owner;
  return std::make_shared<Context>(*this, options);
}

void TofDriverProxy::Release(const TofContextOptions& options, bool paused) {
  MutexLock lock(mutex_);
  configuration_owners_ -= options.is_configuration_owner;
  CountAppUsage(options, -1);
  pausing_contexts_ -= paused;
  --contexts_;
  if (const Status status = UpdateRanging(); !status.ok()) {
    LOG(WARNING) << (contexts_ > 0 ? "failed to unpause tof" : "failed to disable tof") << status;
  }
}

void TofDriverProxy::CountAppUsage(const TofContextOptions& options, int32_t step) {
  const bool acquires = step > 0;
  const auto count = [&](int32_t& users, const TofAppUsage& usage, std::string_view what) {
    if ((users += step) != (acquires ? 1 : 0)) return;
    if (const Status status = driver_->SetAppUsage(usage); !status.ok()) {
      LOG(WARNING) << (acquires ? "failed to acquire " : "failed to release ") << what << " app usage: " << status;
    }
  };
  if (options.third_party_app_usage) count(third_party_app_users_, {.third_party_app_usage = acquires}, "3p");
  if (options.ranging_distance_experimental_app_usage) {
    count(experimental_app_users_, {.ranging_distance_experimental_app_usage = acquires},
          "ranging distance experimental");
  }
}

Status TofDriverProxy::UpdateRanging() {
  const bool wanted = clients_ > 0 && contexts_ > 0 && pausing_contexts_ == 0;
  if (wanted == ranging_) return OkStatus();
  RETURN_IF_ERROR(wanted ? driver_->StartRanging() : driver_->StopRanging());
  ranging_ = wanted;
  return OkStatus();
}

Status TofDriverProxy::Configure(const LdafParams& params, bool is_owner, bool& paused) {
  MutexLock lock(mutex_);
  if (!is_owner && configuration_owners_ > 0) {
    return ResourceExhaustedError("unable to configure tof as configuration owner exists");
  }
  if (params.pause_ranging) {
    LOG(INFO) << "pause ranging requested: " << *params.pause_ranging;
    pausing_contexts_ += *params.pause_ranging - std::exchange(paused, *params.pause_ranging);
    if (!UpdateRanging().ok()) LOG(WARNING) << "call to pause ranging failed. requested pause state: " << paused;
  }
  if (params.zone_config) return driver_->Configure(params);
  return params.pause_ranging ? OkStatus() : InvalidArgumentError("empty ldaf parameters");
}

std::shared_ptr<RangingResults> TofDriverProxy::GetRangingResults() {
  std::shared_ptr<RangingResults> results = driver_->GetRangingResults();
  MutexLock lock(stats_mutex_);
  if (results->capture_time == 0) {
    ++stats_.empty_results;
    return results;
  }
  const int64_t age_ns = GetCurrentBootTimeNanos() - results->capture_time;
  stats_.result_age.Add(Nanoseconds(age_ns));
  if (Nanoseconds(age_ns) > kOldestFreshResult) {
    LOG_EVERY_N_SEC(WARNING, 5) << "range results provided aren't fresh. age: " << age_ns << " ns.";
    ++stats_.old_results;
  }
  return results;
}

}  // namespace rezaz
