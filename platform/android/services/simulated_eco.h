// The simulated encoder-statistics service. It starts without sessions; a test plays the encoder. Thread-safe. Once the
// service's binder is killed, it and its sessions answer as dead objects.
#pragma once

#include <atomic>
#include <memory>
#include <set>
#include <vector>

#include "platform/android/services/eco.h"
#include "platform/thread/mutex.h"

namespace platform {

class SimulatedEcoSession : public aidl::android::media::eco::BnECOSession {
 public:
  using ECOData = aidl::android::media::eco::ECOData;
  using Listener = std::shared_ptr<aidl::android::media::eco::IECOServiceInfoListener>;

  SimulatedEcoSession(std::weak_ptr<ndk::ICInterface> service, int32_t width, int32_t height)
      : service_(std::move(service)), width_(width), height_(height) {}

  void Push(const ECOData& info);  // reaches the listeners on the binder thread
  void SetProviders(int32_t count) { providers_ = count; }
  size_t listener_count() const;

  ndk::ScopedAStatus addInfoListener(const Listener& listener, const ECOData& config, bool* added) override;
  ndk::ScopedAStatus removeInfoListener(const Listener& listener, bool* removed) override;
  ndk::ScopedAStatus getWidth(int32_t* width) override { return Answer(width_, width); }
  ndk::ScopedAStatus getHeight(int32_t* height) override { return Answer(height_, height); }
  ndk::ScopedAStatus getNumOfProviders(int32_t* count) override { return Answer(providers_, count); }

 private:
  ndk::ScopedAStatus Answer(int32_t value, int32_t* result) const;

  const std::weak_ptr<ndk::ICInterface> service_;
  const int32_t width_;
  const int32_t height_;
  std::atomic<int32_t> providers_ = 1;
  mutable Mutex mutex_;
  std::set<Listener> listeners_ ABSL_GUARDED_BY(mutex_);
};

class SimulatedEco : public aidl::android::media::eco::BnECOService {
 public:
  std::shared_ptr<SimulatedEcoSession> AddSession(int32_t width, int32_t height);  // with one provider

  ndk::ScopedAStatus getSessions(std::vector<ndk::SpAIBinder>* sessions) override;

 private:
  Mutex mutex_;
  std::vector<ndk::SpAIBinder> sessions_ ABSL_GUARDED_BY(mutex_);
};

std::shared_ptr<SimulatedEco> GetSimulatedEco();

}  // namespace platform
