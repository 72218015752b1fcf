/*
 * Keeps the latest skin throttling state inside the callback object, where two sources write it:
 * notifications from the thermal service and the queries of UpdateCurrentSeverity. Connect and
 * UpdateCurrentSeverity run as steps on process_, so a reader just copies the state and at most
 * queues a query. Create queues Connect first, since thermal_ is null until that step has found
 * the service. The death of the service queues Connect again.
 */
#include "rezaz_hwl/session/camera_thermal_manager.h"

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
constexpr Duration kLimit = Seconds(5);  // nobody waits that long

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
  static const std::shared_ptr<CameraThermalManager> manager = Create();
  return *manager;
}

std::shared_ptr<CameraThermalManager> CameraThermalManager::Create() {
  // The private constructor rules out make_shared. Connecting has to wait until the shared_ptr
  // exists, because before that Run finds no owner through weak_from_this and drops the step.
  const std::shared_ptr<CameraThermalManager> manager(new CameraThermalManager);
  manager->Run(&CameraThermalManager::Connect);
  return manager;
}

CameraThermalManager::CameraThermalManager()
    : thermal_callback_(ndk::SharedRefBase::make<ThermalChangedCallback>()),
      death_recipient_(AIBinder_DeathRecipient_new(&OnThermalServiceDied)) {}

CameraThermalManager::~CameraThermalManager() {
  if (thermal_ == nullptr) return;
  // Captures the two pointers instead of this, so the call needs nothing of the ending manager.
  // Run would not work here: in the destructor weak_from_this no longer locks.
  const auto leave = [service = thermal_, callback = thermal_callback_] {
    const auto status = service->unregisterThermalChangedCallback(callback);
    return status.isOk() ? OkStatus() : InternalError("Failed to release thermal callback: " + status.getDescription());
  };
  process_.Tell(leave, /*patience=*/ZeroDuration(), kLimit).IgnoreError();
}

void CameraThermalManager::AwaitService() {
  process_.Ask([] { return OkStatus(); }).IgnoreError();
}

ThermalThrottlingState CameraThermalManager::GetCurrentThrottlingState() {
  ThermalThrottlingState state = thermal_callback_->Get();
  // A state still at the epoch counts as old, and so does one dated 10 s ahead after the clock was
  // set back. The exchange comes second so that a fresh state leaves the flag alone. Of several
  // callers with an old state, one sees false and queues the query; the old state is still what
  // they get.
  if (AbsDuration(Now() - state.update_time) >= kRefreshAge && !is_updating_.exchange(true)) {
    Run(&CameraThermalManager::UpdateCurrentSeverity);
  }
  // Set casts the service's number as it is, so a value past the known range shows up here. For 9
  // the caller gets kNone, while temperature and time stay as reported.
  if (state.severity > ThrottlingSeverity::kShutdown) {
    LOG(WARNING) << "Unknown throttling severity, return ThrottlingSeverity::kNone";
    state.severity = ThrottlingSeverity::kNone;
  }
  return state;
}

void CameraThermalManager::OnThermalServiceDied(void* manager) {
  LOG(ERROR) << "Thermal AIDL service died, trying to reconnect";
  static_cast<CameraThermalManager*>(manager)->Run(&CameraThermalManager::Connect);
}

void CameraThermalManager::Run(void (CameraThermalManager::*step)()) {
  const std::shared_ptr<CameraThermalManager> self = weak_from_this().lock();
  if (self == nullptr) return;  // it is ending
  const auto run = [self, step] {
    (self.get()->*step)();
    return OkStatus();
  };
  process_.Tell(run, /*patience=*/ZeroDuration(), kLimit).IgnoreError();
}

void CameraThermalManager::Connect() {
  const std::string instance = std::string(IThermal::descriptor) + "/default";
  // Asked first, because waitForService would block on a service that the device does not declare.
  if (!AServiceManager_isDeclared(instance.c_str())) {
    LOG(ERROR) << "Thermal AIDL service not declared";
    return;
  }
  const ndk::SpAIBinder binder(AServiceManager_waitForService(instance.c_str()));
  thermal_ = IThermal::fromBinder(binder);
  if (thermal_ == nullptr) {
    LOG(ERROR) << "Cannot get IThermal service!";
    return;
  }
  LOG(INFO) << "IThermal service connected.";
  const auto status =
      thermal_->registerThermalChangedCallbackWithType(thermal_callback_, thermal::TemperatureType::SKIN);
  // A failed registration does not end the step: queries can still refresh the state when a reader
  // finds it old.
  if (!status.isOk()) LOG(ERROR) << "Failed to register thermal callback: " << status.getMessage();
  if (AIBinder_linkToDeath(binder.get(), death_recipient_.get(), this) != STATUS_OK) {
    LOG(ERROR) << "Failed to register AIDL thermal death notification!";
  }
  // Fetches a first reading, since the next notification may be long in coming.
  UpdateCurrentSeverity();
}

void CameraThermalManager::UpdateCurrentSeverity() {
  // Leaves is_updating_ set, so readers queue no further queries until a later Connect finds a
  // service.
  if (thermal_ == nullptr) return;  // nothing to ask again for
  // Cleared before the query so that the return on failure leaves it cleared too, and the next
  // reader with an old state tries again.
  is_updating_ = false;
  std::vector<thermal::Temperature> temperatures;
  const auto status = thermal_->getTemperaturesWithType(thermal::TemperatureType::SKIN, &temperatures);
  if (!status.isOk()) {
    LOG_EVERY_N_SEC(ERROR, 60) << "Failed to update current thermal severity: " << status.getMessage();
    return;
  }
  auto severity = thermal::ThrottlingSeverity::NONE;
  // The two maxima are independent: sensors at 39 with LIGHT and 37 with SEVERE give SEVERE and
  // 39. Without sensors the result is NONE at minus infinity, which Set still stamps with the
  // current time.
  float hottest = -std::numeric_limits<float>::infinity();
  for (const thermal::Temperature& temperature : temperatures) {
    severity = std::max(severity, temperature.throttlingStatus);
    hottest = std::max(hottest, temperature.value);
  }
  thermal_callback_->Set(severity, hottest);
}

}  // namespace rezaz
