/*
 * Answers thermal, power, statistics and suspend calls from memory, and lets host programs steer
 * those answers and read back what clients did. One object serves both sides: clients reach it as
 * a binder, host programs through its control interface or a function at the end.
 * MakeSimulatedServices builds a whole set, makes it the current one and returns its binders with
 * their names, while the getters look up the current set at each call. A pointer kept across a
 * reset therefore still belongs to the old set.
 */
#include "platform/android/services/simulated_services.h"

#include <algorithm>

#include "platform/android/binder_internal.h"
#include "platform/android/recent_calls.h"
#include "platform/android/services/default_services.h"
#include "platform/android/services/sensor_service.h"
#include "platform/android/services/simulated_config_provider.h"
#include "platform/android/services/simulated_eco.h"
#include "platform/thread/mutex.h"

namespace platform {
namespace {

namespace power = aidl::android::hardware::power;
namespace stats = aidl::android::frameworks::stats;
namespace suspend = aidl::android::system::suspend;
namespace thermal = aidl::android::hardware::thermal;
using aidl::vorivu::hardware::power::extension::orlex::BnPowerExt;
using ndk::ScopedAStatus;

// Holds one temperature, of the skin, and the callbacks that wait for its changes; mutex_ guards
// both.
class ThermalService : public thermal::BnThermal, public SimulatedThermal {
 public:
  using Callback = std::shared_ptr<thermal::IThermalChangedCallback>;

  void SetSkin(float celsius, thermal::ThrottlingSeverity severity) override {
    MutexLock lock(mutex_);
    skin_.value = celsius;
    skin_.throttlingStatus = severity;
    for (const auto& [callback, type] : callbacks_) {
      if (type != skin_.type) continue;
      // Delivery is put off to the binder thread, as IsRegistered takes mutex_, which is held
      // here. Each task keeps the service alive and carries its own copy of the reading, so quick
      // calls with 45 and 50 report both values, not 50 twice.
      RunOnBinderThread([self = ref<ThermalService>(), callback, skin = skin_] {
        // Asked again at delivery: a callback that was unregistered after SetSkin queued this
        // hears nothing.
        if (self->IsRegistered(callback)) callback->notifyThrottling(skin);
      });
    }
  }

  ScopedAStatus getTemperaturesWithType(thermal::TemperatureType type,
                                        std::vector<thermal::Temperature>* temperatures) override {
    MutexLock lock(mutex_);
    // One copy for the type of skin_, else an empty list, which still counts as success.
    temperatures->assign(type == skin_.type ? 1 : 0, skin_);
    return ScopedAStatus::ok();
  }

  ScopedAStatus registerThermalChangedCallbackWithType(const Callback& callback,
                                                       thermal::TemperatureType type) override {
    MutexLock lock(mutex_);
    // A null callback and one already present are refused. The map is keyed by the callback alone,
    // so the same one can't be added for a second type, and its first type stays.
    const bool added = callback != nullptr && callbacks_.emplace(callback, type).second;
    return ScopedAStatus::fromExceptionCode(added ? EX_NONE : EX_ILLEGAL_ARGUMENT);
  }

  ScopedAStatus unregisterThermalChangedCallback(const Callback& callback) override {
    MutexLock lock(mutex_);
    return ScopedAStatus::fromExceptionCode(callbacks_.erase(callback) > 0 ? EX_NONE : EX_ILLEGAL_ARGUMENT);
  }

 private:
  bool IsRegistered(const Callback& callback) {
    MutexLock lock(mutex_);
    return callbacks_.contains(callback);
  }

  Mutex mutex_;
  thermal::Temperature skin_ ABSL_GUARDED_BY(mutex_) = {thermal::TemperatureType::SKIN, "VIRTUAL-SKIN", 25,
                                                        thermal::ThrottlingSeverity::NONE};
  std::map<Callback, thermal::TemperatureType> callbacks_ ABSL_GUARDED_BY(mutex_);
};

class PowerExtension : public BnPowerExt, public SimulatedPower {
 public:
  void SetUnsupported(std::set<std::string> modes_and_boosts) override {
    MutexLock lock(mutex_);
    unsupported_ = std::move(modes_and_boosts);
  }

  std::map<std::string, bool> Modes() const override {
    MutexLock lock(mutex_);
    return modes_;
  }

  std::vector<BoostCall> TakeBoosts() override { return boosts_.Take(); }
  std::vector<PowerHint> TakeHints() override { return hints_.Take(); }

  ScopedAStatus setMode(const std::string& mode, bool enabled) override {
    // A refused call leaves no trace in hints_ or modes_.
    if (!Supports(mode)) return ScopedAStatus::fromExceptionCode(EX_UNSUPPORTED_OPERATION);
    hints_.Add({mode, enabled});
    MutexLock lock(mutex_);
    modes_[mode] = enabled;
    return ScopedAStatus::ok();
  }

  ScopedAStatus setBoost(const std::string& boost, int32_t durationMs) override {
    if (!Supports(boost)) return ScopedAStatus::fromExceptionCode(EX_UNSUPPORTED_OPERATION);
    boosts_.Add({boost, durationMs});
    // Goes to hints_ as well, where boosts and modes stand together in the order of the calls.
    hints_.Add({boost, durationMs});
    return ScopedAStatus::ok();
  }

  ScopedAStatus isModeSupported(const std::string& mode, bool* supported) override {
    *supported = Supports(mode);
    return ScopedAStatus::ok();
  }

  ScopedAStatus isBoostSupported(const std::string& boost, bool* supported) override {
    return isModeSupported(boost, supported);
  }

 private:
  // Locks mutex_ for itself, so setMode asks before it takes the lock.
  bool Supports(const std::string& name) const {
    MutexLock lock(mutex_);
    return !unsupported_.contains(name);
  }

  RecentCalls<BoostCall> boosts_;
  RecentCalls<PowerHint> hints_;
  mutable Mutex mutex_;
  std::set<std::string> unsupported_ ABSL_GUARDED_BY(mutex_);
  std::map<std::string, bool> modes_ ABSL_GUARDED_BY(mutex_);
};

class StatsService : public stats::BnStats {
 public:
  ScopedAStatus reportVendorAtom(const stats::VendorAtom& atom) override {
    atoms_.Add(atom);
    return ScopedAStatus::ok();
  }

  std::vector<stats::VendorAtom> Take() { return atoms_.Take(); }

 private:
  RecentCalls<stats::VendorAtom> atoms_;
};

// Hands out wake locks but keeps only weak references to them, so that dropping the last client
// pointer ends a lock just as release does.
class SuspendService : public suspend::BnSystemSuspend {
 public:
  ScopedAStatus acquireWakeLock(suspend::WakeLockType /*type*/, const std::string& debugName,
                                std::shared_ptr<suspend::IWakeLock>* wakeLock) override {
    auto acquired = make<WakeLock>(debugName);
    MutexLock lock(mutex_);
    // Clears out the locks whose objects are gone; otherwise the list would grow with each
    // acquisition.
    std::erase_if(locks_, [](const std::weak_ptr<WakeLock>& old) { return old.expired(); });
    locks_.push_back(acquired);
    *wakeLock = std::move(acquired);
    return ScopedAStatus::ok();
  }

  std::vector<std::string> Held() {
    std::vector<std::string> names;
    MutexLock lock(mutex_);
    for (const std::weak_ptr<WakeLock>& weak : locks_) {
      // Both ways to end are checked: an object that is gone gives null here, and one that was
      // released but is still referenced has `held` false.
      if (const auto wake_lock = weak.lock(); wake_lock && wake_lock->held) names.push_back(wake_lock->name);
    }
    return names;
  }

 private:
  struct WakeLock : suspend::BnWakeLock {
    explicit WakeLock(std::string name) : name(std::move(name)) {}

    ScopedAStatus release() override {
      held = false;
      return ScopedAStatus::ok();
    }

    const std::string name;
    // Atomic, as release writes it without the service's mutex_ while Held may be reading it.
    std::atomic<bool> held = true;
  };

  Mutex mutex_;
  std::vector<std::weak_ptr<WakeLock>> locks_ ABSL_GUARDED_BY(mutex_);
};

// One generation of services, made together and replaced together. power_extension isn't
// registered under a name: clients get it from the binder of `power`.
struct Services {
  std::shared_ptr<SensorService> sensors = std::make_shared<SensorService>();
  std::shared_ptr<ThermalService> thermal = std::make_shared<ThermalService>();
  std::shared_ptr<power::IPower> power = std::make_shared<power::BnPower>();
  std::shared_ptr<PowerExtension> power_extension = std::make_shared<PowerExtension>();
  std::shared_ptr<StatsService> stats = std::make_shared<StatsService>();
  std::shared_ptr<SuspendService> suspend = std::make_shared<SuspendService>();
  std::shared_ptr<SimulatedEco> eco = std::make_shared<SimulatedEco>();
  std::shared_ptr<SimulatedConfigProvider> config = std::make_shared<SimulatedConfigProvider>();
};

// The set that the service manager was given last.
class CurrentServices {
 public:
  static std::shared_ptr<Services> Get() {
    // Must come before the lock: making the first set ends in Set, which takes mutex_ too.
    AServiceManager_isDeclared("");  // the service manager's first call makes the first set
    MutexLock lock(mutex_);
    return Slot();
  }

  static void Set(std::shared_ptr<Services> services) {
    MutexLock lock(mutex_);
    // After the swap the parameter holds the old set, which is let go only after the lock, a
    // local, is released.
    Slot().swap(services);
  }

 private:
  static std::shared_ptr<Services>& Slot() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_) {
    static auto& services = *new std::shared_ptr<Services>;  // lives as long as the service manager
    return services;
  }

  static inline Mutex mutex_;
};

// Names a service by its interface, such as "android.hardware.thermal.IThermal/default" for
// ThermalService.
template <typename Service>
internal::NamedService DefaultInstance(const std::shared_ptr<Service>& service) {
  return {std::string(Service::descriptor) + "/default", service->asBinder()};
}

}  // namespace

std::vector<internal::NamedService> internal::MakeSimulatedServices() {
  const auto services = std::make_shared<Services>();
  // Attached before the binders are returned, so no client gets `power` without its extension.
  AIBinder_setExtension(services->power->asBinder().get(), services->power_extension->asBinder().get());
  CurrentServices::Set(services);
  return {DefaultInstance(services->sensors),
          DefaultInstance(services->thermal),
          DefaultInstance(services->power),
          DefaultInstance(services->stats),
          DefaultInstance(services->suspend),
          DefaultInstance(services->config),
          {"media.ecoservice", services->eco->asBinder()}};
}

std::shared_ptr<SimulatedSensors> GetSimulatedSensors() { return CurrentServices::Get()->sensors; }

std::shared_ptr<SimulatedThermal> GetSimulatedThermal() { return CurrentServices::Get()->thermal; }

// Returns the extension, since that is the object which records modes and boosts.
std::shared_ptr<SimulatedPower> GetSimulatedPower() { return CurrentServices::Get()->power_extension; }

std::shared_ptr<SimulatedEco> GetSimulatedEco() { return CurrentServices::Get()->eco; }

std::shared_ptr<SimulatedConfigProvider> GetSimulatedConfigProvider() { return CurrentServices::Get()->config; }

std::vector<stats::VendorAtom> TakeStatsAtoms() { return CurrentServices::Get()->stats->Take(); }

std::vector<std::string> HeldWakeLocks() { return CurrentServices::Get()->suspend->Held(); }

void ResetServices() { internal::ResetServiceManager(); }

}  // namespace platform
