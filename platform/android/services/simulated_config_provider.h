// The simulated configuration provider. Its answers are empty until a test gives it one. Thread-safe.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/android/services/camera_services.h"
#include "platform/thread/mutex.h"

namespace platform {

class SimulatedConfigProvider
    : public aidl::com::vorivu::orlex::camera::services::varekconfigprovider::BnRezazConfigProvider {
 public:
  using ConfigUpdate = aidl::com::vorivu::orlex::camera::services::varekconfigprovider::ConfigUpdate;

  void SetAnswer(const std::string& camera_id, const std::string& bytes) {
    updateConfig({{.key = camera_id, .config = {bytes.begin(), bytes.end()}}});
  }

  ndk::ScopedAStatus getConfig(const std::string& cameraId, std::vector<uint8_t>* config) override {
    const MutexLock lock(mutex_);
    const auto found = answers_.find(cameraId);
    *config = found != answers_.end() ? found->second : std::vector<uint8_t>();
    return ndk::ScopedAStatus::ok();
  }

  // The keys are cameras.
  ndk::ScopedAStatus updateConfig(const std::vector<ConfigUpdate>& updates) override {
    const MutexLock lock(mutex_);
    for (const ConfigUpdate& update : updates) answers_[update.key] = update.config;
    return ndk::ScopedAStatus::ok();
  }

 private:
  Mutex mutex_;
  std::map<std::string, std::vector<uint8_t>> answers_ ABSL_GUARDED_BY(mutex_);
};

std::shared_ptr<SimulatedConfigProvider> GetSimulatedConfigProvider();

}  // namespace platform
