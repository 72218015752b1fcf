// Asks the modem's extension which clock frequencies of a camera disturb cellular reception least. Used by the
// interference-avoidance manager.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/android/services/radio_ext.h"
#include "rezaz/api/thread/mutex.h"
#include "rezaz/thread/peer.h"

namespace rezaz {

// Connects when it is made, and again whenever the service registers anew. Made with android::sp; the platform keeps a
// reference until the process ends. Thread-safe.
class RadioExtClient : public android::hidl::manager::V1_0::IServiceNotification {
 public:
  enum class RadioClock : int32_t { kMipi = 0, kDbr = 1, kOther = -1 };

  // The camera's name is that of CameraIdToString. Empty when the modem has no preference, or does not answer soon.
  std::vector<uint32_t> GetPreferredCameraFreq(std::string_view camera_name, RadioClock clock);

  android::hardware::Return<void> onRegistration(const std::string& fqName, const std::string& name,
                                                 bool preexisting) override;

 protected:
  void onFirstRef() override;

 private:
  void Connect() ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);

  Peer modem_{"modem's extension"};
  Mutex mutex_;  // not held during a call of the modem
  android::sp<vendor::vorivu::radioext::V1_3::IRadioExt> radio_ext_1_3_ ABSL_GUARDED_BY(mutex_);
  android::sp<vendor::vorivu::radioext::V1_5::IRadioExt> radio_ext_1_5_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace rezaz
