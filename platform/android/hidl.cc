#include "platform/android/hidl.h"

#include <map>

#include "platform/android/binder.h"
#include "platform/android/services/simulated_radio_ext.h"
#include "platform/thread/mutex.h"

namespace platform {
namespace {

struct Subscription {
  std::string interface;
  std::string instance;  // empty: all
  HidlNotification callback;
};

std::vector<std::string> RadioInterfaces() {
  return {vendor::vorivu::radioext::V1_3::IRadioExt::descriptor, vendor::vorivu::radioext::V1_5::IRadioExt::descriptor};
}

struct Registry {
  static Registry& Get() {
    static auto& registry = *new Registry;  // notifications are held until the process ends
    return registry;
  }

  Registry() {
    const HidlObject radio = android::sp<SimulatedRadioExt>::make();
    for (const std::string& interface : RadioInterfaces()) services[{interface, "default"}] = radio;
  }

  Mutex mutex;
  // By interface and instance.
  std::map<std::pair<std::string, std::string>, HidlObject> services ABSL_GUARDED_BY(mutex);
  std::vector<Subscription> subscriptions ABSL_GUARDED_BY(mutex);
};

void NotifyIfWanted(const Subscription& subscription, const std::string& interface, const std::string& instance,
                    bool preexisting) {
  if (subscription.interface != interface) return;
  if (!subscription.instance.empty() && subscription.instance != instance) return;
  RunOnBinderThread(
      [=, callback = subscription.callback] { callback->onRegistration(interface, instance, preexisting); });
}

}  // namespace

void RegisterHidlService(const std::vector<std::string>& interfaces, const std::string& instance, HidlObject service) {
  Registry& registry = Registry::Get();
  std::vector<HidlObject> replaced;  // end outside the lock
  MutexLock lock(registry.mutex);
  for (const std::string& interface : interfaces) {
    if (auto old = registry.services.extract({interface, instance})) replaced.push_back(std::move(old.mapped()));
    if (!service) continue;
    registry.services[{interface, instance}] = service;
    for (const Subscription& subscription : registry.subscriptions) {
      NotifyIfWanted(subscription, interface, instance, /*preexisting=*/false);
    }
  }
}

HidlObject GetHidlService(const std::string& interface, const std::string& instance) {
  Registry& registry = Registry::Get();
  MutexLock lock(registry.mutex);
  const auto found = registry.services.find({interface, instance});
  return found == registry.services.end() ? nullptr : found->second;
}

bool RegisterHidlNotification(const std::string& interface, const std::string& instance, HidlNotification callback) {
  if (!callback) return false;
  Registry& registry = Registry::Get();
  MutexLock lock(registry.mutex);
  registry.subscriptions.push_back({interface, instance, std::move(callback)});
  for (const auto& [name, service] : registry.services) {
    NotifyIfWanted(registry.subscriptions.back(), name.first, name.second, /*preexisting=*/true);
  }
  return true;
}

android::sp<SimulatedRadioExt> RegisterSimulatedRadioExt() {
  const auto radio = android::sp<SimulatedRadioExt>::make();
  RegisterHidlService(RadioInterfaces(), "default", radio);
  return radio;
}

}  // namespace platform
