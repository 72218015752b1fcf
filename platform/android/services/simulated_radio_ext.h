// The simulated modem's extension, which prefers no frequency until a test says so. Thread-safe.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "platform/android/services/radio_ext.h"
#include "platform/thread/mutex.h"

namespace platform {

class SimulatedRadioExt : public vendor::vorivu::radioext::V1_5::IRadioExt {
 public:
  using FrequencyCallback = vendor::vorivu::radioext::FrequencyCallback;

  void SetPreferred(int32_t camera_id, int32_t type, std::vector<uint32_t> frequencies) {
    const MutexLock lock(mutex_);
    preferred_[{camera_id, type}] = std::move(frequencies);
  }

  android::hardware::Return<void> getPreferredCameraFreq(int32_t camera_id, FrequencyCallback callback) override {
    return getPreferredCameraFreq_1_5(camera_id, 0, std::move(callback));
  }

  android::hardware::Return<void> getPreferredCameraFreq_1_5(int32_t camera_id, int32_t type,
                                                             FrequencyCallback callback) override {
    const MutexLock lock(mutex_);
    const auto found = preferred_.find({camera_id, type});
    callback(found != preferred_.end() ? found->second : std::vector<uint32_t>());
    return android::hardware::Void();
  }

 private:
  Mutex mutex_;
  std::map<std::pair<int32_t, int32_t>, std::vector<uint32_t>> preferred_ ABSL_GUARDED_BY(mutex_);
};

// A fresh one in place of whatever was there. The first is there from the start.
android::sp<SimulatedRadioExt> RegisterSimulatedRadioExt();

}  // namespace platform
