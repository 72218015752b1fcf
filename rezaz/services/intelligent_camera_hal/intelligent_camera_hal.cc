#include "rezaz/services/intelligent_camera_hal/intelligent_camera_hal.h"

#include <utility>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/services/intelligent_camera_hal/to_session_params.h"

namespace rezaz {
namespace {

using aidl::com::vorivu::android::rezaz::intelligentcamerahal::ErrorCode;
using ndk::ScopedAStatus;

constexpr Property<int32_t> kMaxSessions{"vendor.camera.debug.intelligent_camera_max_sessions", 2,
                                         "how many clients may subscribe; negative: any number"};

ScopedAStatus Refuse(ErrorCode code, const char* message) {
  LOG_EVERY_N_SEC(INFO, 5) << "IntelligentCameraHal: " << message;
  return ScopedAStatus::fromServiceSpecificErrorWithMessage(EnumToValue(code), message);
}

}  // namespace

IntelligentCameraHal::IntelligentCameraHal(std::shared_ptr<IntelligentCameraCoordinator> coordinator)
    : coordinator_(std::move(coordinator)), death_recipient_(AIBinder_DeathRecipient_new(OnBinderDied)) {
  AIBinder_DeathRecipient_setOnUnlinked(death_recipient_.get(), OnBinderUnlinked);
}

ScopedAStatus IntelligentCameraHal::createSession(const SessionParams& params,
                                                  const std::shared_ptr<Callback>& callback) {
  const uid_t caller = AIBinder_getCallingUid();
  const int32_t active_cameras = coordinator_->GetActiveCameraSessionCount();
  if (active_cameras == 0) return Refuse(ErrorCode::NO_ACTIVE_CAMERA, "No active camera session");
  if (active_cameras > 1) return Refuse(ErrorCode::MULTIPLE_ACTIVE_SESSIONS, "Multiple active camera sessions");
  if (callback == nullptr) {
    return ScopedAStatus::fromExceptionCodeWithMessage(EX_NULL_POINTER, "Callback cannot be null");
  }

  AIBinder* const binder = callback->asBinder().get();
  const MutexLock lock(mutex_);
  if (sessions_.contains(binder)) {
    return Refuse(ErrorCode::CALLBACK_ALREADY_REGISTERED, "Callback already registered");
  }
  if (const int32_t limit = kMaxSessions.Get(); limit >= 0 && std::ssize(sessions_) >= limit) {
    return Refuse(ErrorCode::MAX_SESSIONS_REACHED, "Max sessions reached");
  }
  const int64_t number = next_number_++;
  auto session = coordinator_->CreateSession(ToSessionParams(params), callback, [service = WeakSelf(), binder, number] {
    if (const auto self = service.lock()) self->RemoveSession(binder, number);
  });
  if (!session.ok()) {
    LOG_EVERY_N_SEC(ERROR, 5) << "Failed to create coordinator session: " << session.status();
    return session.status().code() == StatusCode::kInvalidArgument
               ? Refuse(ErrorCode::SESSION_NOT_SUPPORTED, "Session configuration not supported")
               : Refuse(ErrorCode::INTERNAL, "Failed to create coordinator session");
  }
  DeathCookie* const cookie = WatchForDeath(binder, number);
  if (cookie == nullptr && !AIBinder_isAlive(binder)) return ScopedAStatus::fromStatus(STATUS_DEAD_OBJECT);
  sessions_[binder] = {number, callback, *std::move(session), caller, cookie};
  return ScopedAStatus::ok();
}

ScopedAStatus IntelligentCameraHal::endSession(const std::shared_ptr<Callback>& callback) {
  const uid_t caller = AIBinder_getCallingUid();
  if (callback == nullptr) return Refuse(ErrorCode::INTERNAL, "Callback cannot be null");
  SessionEntry ended;
  {
    const MutexLock lock(mutex_);
    const auto found = sessions_.find(callback->asBinder().get());
    if (found == sessions_.end()) return Refuse(ErrorCode::SESSION_NOT_FOUND, "Session not found");
    if (found->second.owner_uid != caller) {
      return Refuse(ErrorCode::PERMISSION_DENIED, "Permission denied: calling UID does not match session owner");
    }
    ended = std::move(found->second);
    sessions_.erase(found);
  }
  Release(std::move(ended));
  return ScopedAStatus::ok();
}

IntelligentCameraHal::DeathCookie* IntelligentCameraHal::WatchForDeath(AIBinder* binder, int64_t number) {
  auto cookie = std::make_unique<DeathCookie>(DeathCookie{WeakSelf(), binder, number});
  const binder_status_t result = AIBinder_linkToDeath(binder, death_recipient_.get(), cookie.get());
  if (result == STATUS_OK) return cookie.release();
  LOG(ERROR) << "IntelligentCameraHal: Failed to link to death recipient: " << result;
  return nullptr;
}

void IntelligentCameraHal::OnBinderDied(void* cookie) {
  const auto& [weak_service, binder, number] = *static_cast<DeathCookie*>(cookie);
  const auto service = weak_service.lock();
  if (service == nullptr) return;
  LOG(INFO) << "IntelligentCameraHal: Client process died, cleaning up session";
  service->RemoveSession(binder, number);
}

void IntelligentCameraHal::OnBinderUnlinked(void* cookie) {
  std::unique_ptr<DeathCookie>(static_cast<DeathCookie*>(cookie)).reset();
}

void IntelligentCameraHal::RemoveSession(AIBinder* binder, int64_t number) {
  SessionEntry removed;
  {
    const MutexLock lock(mutex_);
    const auto found = sessions_.find(binder);
    if (found == sessions_.end() || found->second.number != number) return;
    removed = std::move(found->second);
    sessions_.erase(found);
  }
  Release(std::move(removed));
}

void IntelligentCameraHal::Release(SessionEntry entry) {
  if (entry.cookie == nullptr) return;
  AIBinder_unlinkToDeath(entry.callback->asBinder().get(), death_recipient_.get(), entry.cookie);
}

}  // namespace rezaz
