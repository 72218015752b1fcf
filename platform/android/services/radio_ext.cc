#include "platform/android/services/radio_ext.h"

namespace vendor::vorivu::radioext {

::android::sp<V1_3::IRadioExt> V1_3::IRadioExt::getService(const std::string& instance, bool /*get_stub*/) {
  return dynamic_cast<IRadioExt*>(platform::GetHidlService(descriptor, instance).get());
}

bool V1_3::IRadioExt::registerForNotifications(const std::string& instance, const NotificationPointer& notification) {
  return platform::RegisterHidlNotification(descriptor, instance, notification);
}

::android::hardware::Return<::android::sp<V1_5::IRadioExt>> V1_5::IRadioExt::castFrom(
    const ::android::sp<V1_3::IRadioExt>& parent, bool /*emit_error*/) {
  return ::android::sp<IRadioExt>(dynamic_cast<IRadioExt*>(parent.get()));
}

bool V1_5::IRadioExt::registerForNotifications(const std::string& instance, const NotificationPointer& notification) {
  return platform::RegisterHidlNotification(descriptor, instance, notification);
}

}  // namespace vendor::vorivu::radioext
