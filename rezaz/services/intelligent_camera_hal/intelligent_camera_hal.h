// The intelligent-camera service. Any process that the system lets call it may subscribe, while exactly one camera
// session is active; a subscription is known by its callback, and belongs to the user id of the process that made it.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <memory>

#include "platform/android/services/intelligent_camera.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/services/intelligent_camera_coordinator/intelligent_camera_coordinator.h"
#include "rezaz/services/intelligent_camera_coordinator/intelligent_camera_coordinator_session.h"

namespace rezaz {

class IntelligentCameraHal : public aidl::com::vorivu::android::rezaz::intelligentcamerahal::BnIntelligentCameraHal {
 public:
  using SessionParams = aidl::com::vorivu::android::rezaz::intelligentcamerahal::SessionParams;
  using Callback = aidl::com::vorivu::android::rezaz::intelligentcamerahal::IIntelligentCameraCallback;

  explicit IntelligentCameraHal(std::shared_ptr<IntelligentCameraCoordinator> coordinator);

  // A subscription also ends with its client, and after an error.
  ndk::ScopedAStatus createSession(const SessionParams& params, const std::shared_ptr<Callback>& callback) override;
  ndk::ScopedAStatus endSession(const std::shared_ptr<Callback>& callback) override;

 private:
  // What a death notice brings. Deleted when the notice is unlinked.
  struct DeathCookie {
    std::weak_ptr<IntelligentCameraHal> service;
    AIBinder* binder;
    int64_t number;
  };

  struct SessionEntry {
    int64_t number = 0;  // tells it from a later session of the same callback
    std::shared_ptr<Callback> callback;
    std::shared_ptr<IntelligentCameraCoordinatorSession> session;
    uid_t owner_uid = 0;
    DeathCookie* cookie = nullptr;  // null when the client's death could not be watched
  };

  static void OnBinderDied(void* cookie);
  static void OnBinderUnlinked(void* cookie);

  std::weak_ptr<IntelligentCameraHal> WeakSelf() { return ref<IntelligentCameraHal>(); }
  DeathCookie* WatchForDeath(AIBinder* binder, int64_t number);
  void RemoveSession(AIBinder* binder, int64_t number);
  void Release(SessionEntry entry);

  const std::shared_ptr<IntelligentCameraCoordinator> coordinator_;

  // Held while a session is made, but not while one ends or a client is called.
  Mutex mutex_;
  std::map<AIBinder*, SessionEntry> sessions_ ABSL_GUARDED_BY(mutex_);
  int64_t next_number_ ABSL_GUARDED_BY(mutex_) = 0;
  const ndk::ScopedAIBinder_DeathRecipient death_recipient_;  // goes first, and ends all notices
};

}  // namespace rezaz
