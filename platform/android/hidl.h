// The older kind of service interface, within one process like binder.h: a call is a virtual call. Thread-safe.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/android/ref_base.h"

namespace android::hardware {

using hidl_string = std::string;
template <typename T>
using hidl_vec = std::vector<T>;

// A result, or the description of a failed transaction.
template <typename T>
class Return {
 public:
  Return(T value) : value_(std::move(value)) {}
  static Return Failed(std::string description) {
    Return r{T{}};
    r.error_ = std::move(description);
    return r;
  }
  bool isOk() const { return error_.empty(); }
  const std::string& description() const { return error_; }
  operator T() const { return value_; }

 private:
  T value_;
  std::string error_;  // not empty when the transaction failed
};

template <>
class Return<void> {
 public:
  static Return Failed(std::string description) {
    Return r;
    r.error_ = std::move(description);
    return r;
  }
  bool isOk() const { return error_.empty(); }
  const std::string& description() const { return error_; }

 private:
  std::string error_;
};

inline Return<void> Void() { return {}; }

}  // namespace android::hardware

namespace android::hidl::base::V1_0 {
class IBase : public RefBase {};
}  // namespace android::hidl::base::V1_0

namespace android::hidl::manager::V1_0 {

class IServiceNotification : public base::V1_0::IBase {
 public:
  virtual hardware::Return<void> onRegistration(const hardware::hidl_string& fqName, const hardware::hidl_string& name,
                                                bool preexisting) = 0;
};

}  // namespace android::hidl::manager::V1_0

namespace platform {
using HidlObject = android::sp<android::hidl::base::V1_0::IBase>;
using HidlNotification = android::sp<android::hidl::manager::V1_0::IServiceNotification>;
// Registers under every interface name given, for example of version 1.5 and of 1.3; null removes.
void RegisterHidlService(const std::vector<std::string>& interfaces, const std::string& instance, HidlObject service);
HidlObject GetHidlService(const std::string& interface, const std::string& instance);
// The callback runs on the binder thread, once for each service already present and for each later one, and is held
// until the process ends. An empty instance means every instance.
bool RegisterHidlNotification(const std::string& interface, const std::string& instance, HidlNotification callback);
}  // namespace platform
