#include "platform/android/services/simulated_eco.h"

namespace platform {
namespace {

using ndk::ScopedAStatus;

ScopedAStatus StatusOfService(const std::shared_ptr<ndk::ICInterface>& service) {
  const bool alive = service != nullptr && AIBinder_isAlive(service->asBinder().get());
  return ScopedAStatus::fromStatus(alive ? STATUS_OK : STATUS_DEAD_OBJECT);
}

}  // namespace

void SimulatedEcoSession::Push(const ECOData& info) {
  const MutexLock lock(mutex_);
  for (const Listener& listener : listeners_) RunOnBinderThread([listener, info] { listener->onNewInfo(info); });
}

size_t SimulatedEcoSession::listener_count() const {
  const MutexLock lock(mutex_);
  return listeners_.size();
}

ScopedAStatus SimulatedEcoSession::addInfoListener(const Listener& listener, const ECOData& /*config*/, bool* added) {
  const MutexLock lock(mutex_);
  *added = listener != nullptr && listeners_.insert(listener).second;
  return StatusOfService(service_.lock());
}

ScopedAStatus SimulatedEcoSession::removeInfoListener(const Listener& listener, bool* removed) {
  const MutexLock lock(mutex_);
  *removed = listeners_.erase(listener) > 0;
  return StatusOfService(service_.lock());
}

ScopedAStatus SimulatedEcoSession::Answer(int32_t value, int32_t* result) const {
  *result = value;
  return StatusOfService(service_.lock());
}

std::shared_ptr<SimulatedEcoSession> SimulatedEco::AddSession(int32_t width, int32_t height) {
  auto session = make<SimulatedEcoSession>(ref<SimulatedEco>(), width, height);
  const MutexLock lock(mutex_);
  sessions_.push_back(session->asBinder());
  return session;
}

ScopedAStatus SimulatedEco::getSessions(std::vector<ndk::SpAIBinder>* sessions) {
  const MutexLock lock(mutex_);
  *sessions = sessions_;
  return StatusOfService(ref<SimulatedEco>());
}

}  // namespace platform
