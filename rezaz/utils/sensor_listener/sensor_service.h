// The process of the phone's sensor service, which may stop answering: all of its calls are made here.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "platform/android/services/sensors.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Lives while somebody holds it, and with it the knowledge that the service hangs.
std::shared_ptr<Peer> SensorServiceProcess();

// Long, since no camera waits for its sensors, and would do without them for the whole session.
constexpr Duration kSensorServiceLimit = Seconds(5);

// Null when the service does not exist, or does not answer. `user` names the caller in the log.
std::shared_ptr<aidl::android::frameworks::sensorservice::ISensorManager> ConnectToSensorManager(std::string_view user);

inline Status ToStatus(const ndk::ScopedAStatus& result) {
  return result.isOk() ? OkStatus() : InternalError(result.getDescription());
}

// What the call puts into its argument. It owns all else that it uses.
//
//   AskSensorService<SensorInfo>([=](SensorInfo* sensor) { return manager->getDefaultSensor(type, sensor); })
template <typename Answer>
StatusOr<Answer> AskSensorService(std::function<ndk::ScopedAStatus(Answer*)> call) {
  return SensorServiceProcess()->Ask(
      [call = std::move(call)]() -> StatusOr<Answer> {
        Answer answer{};
        const Status status = ToStatus(call(&answer));
        if (!status.ok()) return status;
        return answer;
      },
      kSensorServiceLimit);
}

}  // namespace rezaz
