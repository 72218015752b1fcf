// The registry of services and the device's manifest. A service that loses its registration may end, and call back
// here while it does, so references are always dropped outside the lock.

#include <map>
#include <set>

#include "platform/android/binder.h"
#include "platform/android/binder_internal.h"
#include "platform/android/services/default_services.h"
#include "platform/thread/mutex.h"

namespace {

using Registrations = std::map<std::string, ndk::SpAIBinder, std::less<>>;

struct ServiceManager {
  static ServiceManager& Get() {
    static auto& manager = *new ServiceManager;  // services may be looked up while the process ends
    return manager;
  }

  ServiceManager() { Reset(); }

  void Reset() {
    Registrations services;
    for (auto& [instance, binder] : platform::internal::MakeSimulatedServices()) services[instance] = binder;
    platform::MutexLock lock(mutex);
    registered.swap(services);
    declared.clear();
    for (const auto& [instance, binder] : registered) declared.insert(instance);
    changed.SignalAll();
  }

  // A new reference or null.
  AIBinder* Find(const char* instance) ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex) {
    const auto found = registered.find(instance);
    if (found == registered.end()) return nullptr;
    AIBinder_incStrong(found->second.get());
    return found->second.get();
  }

  platform::Mutex mutex;  // taken before the mutex of a binder
  platform::CondVar changed;
  Registrations registered ABSL_GUARDED_BY(mutex);
  std::set<std::string, std::less<>> declared ABSL_GUARDED_BY(mutex);
};

}  // namespace

binder_exception_t AServiceManager_addService(AIBinder* binder, const char* instance) {
  if (binder == nullptr || instance == nullptr) return EX_ILLEGAL_ARGUMENT;
  ServiceManager& manager = ServiceManager::Get();
  ndk::SpAIBinder reference = platform::internal::NewReference(binder);
  platform::MutexLock lock(manager.mutex);
  std::swap(manager.registered[instance], reference);
  manager.changed.SignalAll();
  return EX_NONE;
}

AIBinder* AServiceManager_checkService(const char* instance) {
  if (instance == nullptr) return nullptr;
  ServiceManager& manager = ServiceManager::Get();
  platform::MutexLock lock(manager.mutex);
  return manager.Find(instance);
}

AIBinder* AServiceManager_waitForService(const char* instance) {
  if (instance == nullptr) return nullptr;
  ServiceManager& manager = ServiceManager::Get();
  platform::MutexLock lock(manager.mutex);
  while (!manager.registered.contains(instance) && manager.declared.contains(instance)) {
    manager.changed.Wait(manager.mutex);
  }
  return manager.Find(instance);
}

bool AServiceManager_isDeclared(const char* instance) {
  if (instance == nullptr) return false;
  ServiceManager& manager = ServiceManager::Get();
  platform::MutexLock lock(manager.mutex);
  return manager.declared.contains(instance);
}

namespace platform {

void DeclareService(const std::string& instance) {
  ServiceManager& manager = ServiceManager::Get();
  platform::MutexLock lock(manager.mutex);
  manager.declared.insert(instance);
}

void RemoveService(const std::string& instance) {
  ServiceManager& manager = ServiceManager::Get();
  Registrations::node_type removed;
  platform::MutexLock lock(manager.mutex);
  removed = manager.registered.extract(instance);
  manager.declared.erase(instance);
  manager.changed.SignalAll();
}

void internal::Unregister(AIBinder* binder) {
  ServiceManager& manager = ServiceManager::Get();
  const ndk::SpAIBinder reference = NewReference(binder);
  platform::MutexLock lock(manager.mutex);
  std::erase_if(manager.registered, [&](const auto& entry) { return entry.second == reference; });
}

void internal::ResetServiceManager() { ServiceManager::Get().Reset(); }

}  // namespace platform
