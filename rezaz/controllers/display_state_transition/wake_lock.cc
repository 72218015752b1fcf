#include "rezaz/controllers/display_state_transition/wake_lock.h"

#include <string>
#include <utility>

#include "platform/android/services/suspend.h"
#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using aidl::android::system::suspend::ISystemSuspend;
using aidl::android::system::suspend::IWakeLock;
using aidl::android::system::suspend::WakeLockType;

class SystemWakeLock : public WakeLock {
 public:
  explicit SystemWakeLock(std::shared_ptr<IWakeLock> wake_lock) : wake_lock_(std::move(wake_lock)) {}
  ~SystemWakeLock() override {
    if (const auto status = wake_lock_->release(); !status.isOk()) {
      LOG(ERROR) << "Failed to release wake lock: " << status.getDescription();
    }
  }

 private:
  const std::shared_ptr<IWakeLock> wake_lock_;
};

}  // namespace

StatusOr<std::unique_ptr<WakeLock>> AcquireWakeLock() {
  const std::string instance = std::string(ISystemSuspend::descriptor) + "/default";
  const auto suspend = ISystemSuspend::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
  if (suspend == nullptr) return InternalError("Failed to acquire suspend service.");
  std::shared_ptr<IWakeLock> wake_lock;
  if (!suspend->acquireWakeLock(WakeLockType::PARTIAL, "rezaz_pre_allocator_lock", &wake_lock).isOk() ||
      wake_lock == nullptr) {
    return InternalError("Failed to acquire pre-allocator wakelock.");
  }
  return std::make_unique<SystemWakeLock>(std::move(wake_lock));
}

}  // namespace rezaz
