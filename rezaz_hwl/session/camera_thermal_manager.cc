#include "rezaz_hwl/session/camera_thermal_manager.h"

#include <pthread.h>

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/enum.h"

namespace rezaz {
namespace {

namespace thermal = aidl::android::hardware::thermal;

constexpr Duration kRefreshAge = Seconds(10);
constexpr std::string_view kThreadName = "ThermalManagerThread";
constexpr size_t kMaxThreadNameLength = 15;

}  // namespace

class CameraThermalManager::ThermalChangedCallback : public thermal::BnThermalChangedCallback {
 public:
  ndk::ScopedAStatus notifyThrottling(const thermal::Temperature& temperature) override {
    if (temperature.type == thermal::TemperatureType::SKIN) {
      LOG(INFO) << "notifyThrottling with ThermalType: " << EnumToValue(temperature.type)
                << ", name: " << temperature.name << ", value: " << temperature.value
                << ", throttlingStatus: " << EnumToValue(temperature.throttlingStatus);
      Set(temperature.throttlingStatus, temperature.value);
    }
    return ndk::ScopedAStatus::ok();
  }

  // Both enumerations count from none to shutdown.
  void Set(thermal::ThrottlingSeverity severity, float temperature) {
    MutexLock lock(mutex_);
    state_ = {static_cast<ThrottlingSeverity>(severity), temperature, Now()};
  }

  ThermalThrottlingState Get() const {
    MutexLock lock(mutex_);
    return state_;
  }

 private:
  mutable Mutex mutex_;
  ThermalThrottlingState state_ ABSL_GUARDED_BY(mutex_);
};

CameraThermalManager& CameraThermalManager::GetInstance() {
  static CameraThermalManager manager;
  return manager;
}

CameraThermalManager::CameraThermalManager()
    : thermal_callback_(ndk::SharedRefBase::make<ThermalChangedCallback>()),
      death_recipient_(AIBinder_DeathRecipient_new(&OnThermalServiceDied)) {
  Connect();
}

CameraThermalManager::~CameraThermalManager() {
  death_recipient_.reset();  // waits for a reconnection that is under way
  {
    MutexLock lock(mutex_);
    stop_requested_ = true;
  }
  thread_condition_.Signal();
  if (monitor_thread_.joinable()) monitor_thread_.join();
  if (thermal_ == nullptr) return;
  if (const auto status = thermal_->unregisterThermalChangedCallback(thermal_callback_); !status.isOk()) {
    LOG(ERROR) << "Failed to release thermal callback: " << status.getMessage();
  }
}

ThermalThrottlingState CameraThermalManager::GetCurrentThrottlingState() {
  ThermalThrottlingState state = thermal_callback_->Get();
  if (AbsDuration(Now() - state.update_time) >= kRefreshAge) {
    MutexLock lock(mutex_);
    refresh_requested_ = true;
    thread_condition_.Signal();
  }
  if (state.severity > ThrottlingSeverity::kShutdown) {
    LOG(WARNING) << "Unknown throttling severity, return ThrottlingSeverity::kNone";
    state.severity = ThrottlingSeverity::kNone;
  }
  return state;
}

void CameraThermalManager::OnThermalServiceDied(void* manager) {
  LOG(ERROR) << "Thermal AIDL service died, trying to reconnect";
  static_cast<CameraThermalManager*>(manager)->Connect();
}

void CameraThermalManager::Connect() {
  const std::string instance = std::string(IThermal::descriptor) + "/default";
  if (!AServiceManager_isDeclared(instance.c_str())) {
    LOG(ERROR) << "Thermal AIDL service not declared";
    return;
  }
  const ndk::SpAIBinder binder(AServiceManager_waitForService(instance.c_str()));
  const std::shared_ptr<IThermal> service = IThermal::fromBinder(binder);
  if (service == nullptr) {
    LOG(ERROR) << "Cannot get IThermal service!";
    return;
  }
  LOG(INFO) << "IThermal service connected.";
  {
    MutexLock lock(mutex_);
    thermal_ = service;
    if (!monitor_thread_.joinable()) monitor_thread_ = std::thread([this] { RunMonitor(); });
  }

  const auto status =
      service->registerThermalChangedCallbackWithType(thermal_callback_, thermal::TemperatureType::SKIN);
  if (!status.isOk()) LOG(ERROR) << "Failed to register thermal callback: " << status.getMessage();
  if (AIBinder_linkToDeath(binder.get(), death_link_, this) != STATUS_OK) {
    LOG(ERROR) << "Failed to register AIDL thermal death notification!";
  }
  UpdateCurrentSeverity();
}

std::shared_ptr<CameraThermalManager::IThermal> CameraThermalManager::GetService() {
  MutexLock lock(mutex_);
  return thermal_;
}

void CameraThermalManager::UpdateCurrentSeverity() {
  std::vector<thermal::Temperature> temperatures;
  const auto status = GetService()->getTemperaturesWithType(thermal::TemperatureType::SKIN, &temperatures);
  if (!status.isOk()) {
    LOG_EVERY_N_SEC(ERROR, 60) << "Failed to update current thermal severity: " << status.getMessage();
    return;
  }
  auto severity = thermal::ThrottlingSeverity::NONE;
  float hottest = -std::numeric_limits<float>::infinity();
  for (const thermal::Temperature& temperature : temperatures) {
    severity = std::max(severity, temperature.throttlingStatus);
    hottest = std::max(hottest, temperature.value);
  }
  thermal_callback_->Set(severity, hottest);
}

void CameraThermalManager::RunMonitor() {
  pthread_setname_np(pthread_self(), std::string(kThreadName.substr(0, kMaxThreadNameLength)).c_str());
  while (true) {
    {
      MutexLock lock(mutex_);
      while (!stop_requested_ && !refresh_requested_) thread_condition_.Wait(mutex_);
      if (stop_requested_) return;
      refresh_requested_ = false;
    }
    UpdateCurrentSeverity();
  }
}

}  // namespace rezaz
