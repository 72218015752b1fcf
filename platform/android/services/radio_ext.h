// The modem's extension, which names the camera link frequencies that disturb the radio least.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/android/hidl.h"

namespace vendor::vorivu::radioext {

// Runs during the call, unless that fails.
using FrequencyCallback = std::function<void(const ::android::hardware::hidl_vec<uint32_t>& frequencies)>;
using NotificationPointer = ::android::sp<::android::hidl::manager::V1_0::IServiceNotification>;

namespace V1_3 {

class IRadioExt : public ::android::hidl::base::V1_0::IBase {
 public:
  static constexpr char descriptor[] = "vendor.vorivu.radioext@1.3::IRadioExt";

  // Null at once when the service is absent.
  static ::android::sp<IRadioExt> getService(const std::string& instance = "default", bool get_stub = false);
  static bool registerForNotifications(const std::string& instance, const NotificationPointer& notification);
  virtual ::android::hardware::Return<void> getPreferredCameraFreq(int32_t camera_id, FrequencyCallback callback) = 0;
};

}  // namespace V1_3

namespace V1_5 {

class IRadioExt : public V1_3::IRadioExt {
 public:
  static constexpr char descriptor[] = "vendor.vorivu.radioext@1.5::IRadioExt";

  // Null for a service that has only version 1.3.
  static ::android::hardware::Return<::android::sp<IRadioExt>> castFrom(const ::android::sp<V1_3::IRadioExt>& parent,
                                                                        bool emit_error = false);
  static bool registerForNotifications(const std::string& instance, const NotificationPointer& notification);
  virtual ::android::hardware::Return<void> getPreferredCameraFreq_1_5(int32_t camera_id, int32_t type,
                                                                       FrequencyCallback callback) = 0;
};

}  // namespace V1_5

}  // namespace vendor::vorivu::radioext
