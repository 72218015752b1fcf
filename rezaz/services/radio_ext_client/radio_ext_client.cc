/*
 * Keeps a connection to the modem's RadioExt service and asks it for a camera's preferred
 * frequencies, over version 1.5 if the service has it and 1.3 otherwise. Both service pointers are
 * guarded by the mutex: a query copies them, releases the lock and only then calls the modem. A
 * call that fails outright drops the connection, and a later registration notice makes it anew
 * through Connect.
 */
#include "rezaz/services/radio_ext_client/radio_ext_client.h"

#include "rezaz/api/log/log.h"

namespace rezaz {
namespace {

using android::hardware::Return;
namespace V1_3 = vendor::vorivu::radioext::V1_3;
namespace V1_5 = vendor::vorivu::radioext::V1_5;

constexpr int32_t kInvalidId = -1;

// The modem's numbers of the cameras, which differ between the versions of its interface.
struct RadioCamera {
  std::string_view name;
  int32_t id_1_5;
  int32_t id_1_3;
};
constexpr RadioCamera kCameras[] = {
    {"Rear", 0, 0},        {"RearWide", 1, 1},     {"RearTele", 2, 2},
    {"Front", 3, 3},       {"FrontInner", 4, -1},  {"FrontOuter", 5, -1},
    {"RearVirtual", 0, 0}, {"FrontVirtual", 3, 3}, {"RearVirtualTele", -1, 2},
};

// The member pointer picks the column of the table. "FrontInner" gives 4 with id_1_5, but its row
// holds -1 for id_1_3, so that search ends in the warning. The caller still sends the -1 to the
// modem.
int32_t FindRadioId(std::string_view name, int32_t RadioCamera::* id) {
  for (const RadioCamera& camera : kCameras) {
    if (camera.name == name && camera.*id != kInvalidId) return camera.*id;
  }
  LOG(WARNING) << "Invalid camera name: " << name;
  return kInvalidId;
}

}  // namespace

// RefBase calls this when the first strong pointer is taken. Only from then on can `this` be
// handed out as a counted reference, which the registration needs.
void RadioExtClient::onFirstRef() {
  const MutexLock lock(mutex_);
  Connect();
  const bool registered = radio_ext_1_5_   ? V1_5::IRadioExt::registerForNotifications("", this)
                          : radio_ext_1_3_ ? V1_3::IRadioExt::registerForNotifications("", this)
                                           : false;
  if (!registered) LOG(WARNING) << "Failed to register for RadioExt notifications.";
}

void RadioExtClient::Connect() {
  radio_ext_1_3_ = V1_3::IRadioExt::getService("default");
  // Cleared before the early return, so that a failed connection leaves both pointers null.
  // Version 1.5 is only ever a cast of the 1.3 pointer, so it is never set alone.
  radio_ext_1_5_ = nullptr;
  if (!radio_ext_1_3_) {
    LOG(WARNING) << "Could not connect to RadioExt HAL, opening the camera may interfere with cellular network "
                    "reception.";
    return;
  }
  radio_ext_1_5_ = V1_5::IRadioExt::castFrom(radio_ext_1_3_);
  LOG(INFO) << "Create RadioExt v1." << (radio_ext_1_5_ ? 5 : 3) << " client success.";
}

Return<void> RadioExtClient::onRegistration(const std::string& /*fqName*/, const std::string& /*name*/,
                                            bool preexisting) {
  // A service that was there before the registration has already been fetched by onFirstRef.
  if (preexisting) return android::hardware::Void();
  const MutexLock lock(mutex_);
  LOG(INFO) << "Attempting a reconnection with RadioExtService.";
  Connect();
  return android::hardware::Void();
}

std::vector<uint32_t> RadioExtClient::GetPreferredCameraFreq(std::string_view camera_name, RadioClock clock) {
  MutexLock lock(mutex_);
  // The copies hold strong references, so the service objects outlive the unlocked call even if
  // another thread replaces the members.
  const auto radio_ext_1_3 = radio_ext_1_3_;
  const auto radio_ext_1_5 = radio_ext_1_5_;
  lock.unlock();
  // The 1.3 call has no parameter for the clock, so with that version any clock but kMipi is
  // answered with nothing.
  if (!radio_ext_1_5 && (!radio_ext_1_3 || clock != RadioClock::kMipi)) return {};

  const int32_t id = FindRadioId(camera_name, radio_ext_1_5 ? &RadioCamera::id_1_5 : &RadioCamera::id_1_3);
  // Captures by value and keeps the result inside, so the call does not depend on this function's
  // stack.
  const StatusOr<std::vector<uint32_t>> answer = modem_.Ask([=]() -> StatusOr<std::vector<uint32_t>> {
    std::vector<uint32_t> frequencies;
    const auto take = [&](const std::vector<uint32_t>& preferred) { frequencies = preferred; };
    const Return<void> result = radio_ext_1_5
                                    ? radio_ext_1_5->getPreferredCameraFreq_1_5(id, static_cast<int32_t>(clock), take)
                                    : radio_ext_1_3->getPreferredCameraFreq(id, take);
    if (!result.isOk()) return InternalError(result.description());
    return frequencies;
  });
  if (answer.ok()) return *answer;
  LOG(WARNING) << "get preferred camera freq transaction failed.";
  const bool hangs = answer.status().code() == StatusCode::kUnavailable;  // then it may come to
  lock.lock();
  // The lock was free during the call, so onRegistration may have connected anew meanwhile. The
  // comparison keeps such a newer connection from being thrown away. A modem that merely hangs
  // keeps its connection as well.
  if (!hangs && radio_ext_1_3_ == radio_ext_1_3) radio_ext_1_3_ = radio_ext_1_5_ = nullptr;
  return {};
}

}  // namespace rezaz
