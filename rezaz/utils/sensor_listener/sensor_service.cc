/*
 * Shares one Peer for the sensor service among its users and looks up the sensor manager through
 * it. ConnectToSensorManager() first sees to it that a binder thread can receive events, then
 * searches within the time limit.
 */
#include "rezaz/utils/sensor_listener/sensor_service.h"

#include <string>
#include <thread>

#include "rezaz/api/log/log.h"
#include "rezaz/api/strings/strings.h"

namespace rezaz {

using aidl::android::frameworks::sensorservice::ISensorManager;

std::shared_ptr<Peer> SensorServiceProcess() {
  static Mutex mutex;
  static std::weak_ptr<Peer> shared;
  // Without the lock, two first callers could each make a Peer, and one would not learn of a hang
  // the other has seen.
  const MutexLock lock(mutex);
  std::shared_ptr<Peer> process = shared.lock();
  if (process == nullptr) shared = process = std::make_shared<Peer>("sensor service");
  return process;
}

std::shared_ptr<ISensorManager> ConnectToSensorManager(std::string_view user) {
  if (!ABinderProcess_isThreadPoolStarted()) {
    // Without a binder thread no event would ever arrive.
    std::thread(ABinderProcess_joinThreadPool).detach();
    LOG_EVERY_N_SEC(ERROR, 1) << user << (user.empty() ? "" : " ")
                              << "The user of sensorservice did not start a threadpool.";
  }
  const auto find = []() -> StatusOr<std::shared_ptr<ISensorManager>> {
    const std::string instance = StrCat(ISensorManager::descriptor, "/default");
    // Can block until the service is up, so it runs inside Ask().
    return ISensorManager::fromBinder(ndk::SpAIBinder(AServiceManager_waitForService(instance.c_str())));
  };
  return SensorServiceProcess()->Ask(find, kSensorServiceLimit).value_or(nullptr);
}

}  // namespace rezaz
