/*
 * Acquires a partial wake lock from the system's suspend service and releases it when the returned
 * object is destroyed. Both calls go through the one Peer that SuspendService makes on first use:
 * AcquireWakeLock asks it and needs the answer, while the destructor tells it to release.
 */
#include "rezaz/controllers/display_state_transition/wake_lock.h"

#include <string>
#include <utility>

#include "platform/android/services/suspend.h"
#include "rezaz/api/log/log.h"
#include "rezaz/thread/peer.h"

namespace rezaz {
namespace {

using aidl::android::system::suspend::ISystemSuspend;
using aidl::android::system::suspend::IWakeLock;
using aidl::android::system::suspend::WakeLockType;

// Shared by all locks, since each release must follow its acquisition.
Peer& SuspendService() {
  static Peer process("suspend service");
  return process;
}

class SystemWakeLock : public WakeLock {
 public:
  explicit SystemWakeLock(std::shared_ptr<IWakeLock> wake_lock) : wake_lock_(std::move(wake_lock)) {}
  ~SystemWakeLock() override {
    // Holds its own reference to the binder object, so that the release does not depend on this
    // object, which is being destroyed.
    const auto release = [wake_lock = wake_lock_] {
      const auto status = wake_lock->release();
      return status.isOk() ? OkStatus() : InternalError(status.getDescription());
    };
    const Status status = SuspendService().Tell(release, Peer::kLimit, Peer::kLimit);
    // A destructor cannot return the error, so the log is the one place where it shows.
    if (!status.ok()) LOG(ERROR) << "Failed to release wake lock: " << status;
  }

 private:
  const std::shared_ptr<IWakeLock> wake_lock_;
};

StatusOr<std::shared_ptr<IWakeLock>> Acquire() {
  const std::string instance = std::string(ISystemSuspend::descriptor) + "/default";
  // Looks the service up without waiting for it to start. A missing one gives a null binder and
  // ends in the error below.
  const auto suspend = ISystemSuspend::fromBinder(ndk::SpAIBinder(AServiceManager_checkService(instance.c_str())));
  if (suspend == nullptr) return InternalError("Failed to acquire suspend service.");
  std::shared_ptr<IWakeLock> wake_lock;
  // An answer that is fine but brings no lock counts as a refusal too.
  if (!suspend->acquireWakeLock(WakeLockType::PARTIAL, "rezaz_pre_allocator_lock", &wake_lock).isOk() ||
      wake_lock == nullptr) {
    return InternalError("Failed to acquire pre-allocator wakelock.");
  }
  return wake_lock;
}

}  // namespace

// A lock that comes too late ends with the answer that nobody takes.
StatusOr<std::unique_ptr<WakeLock>> AcquireWakeLock() {
  ASSIGN_OR_RETURN(std::shared_ptr<IWakeLock> wake_lock, SuspendService().Ask(Acquire));
  return std::make_unique<SystemWakeLock>(std::move(wake_lock));
}

}  // namespace rezaz
