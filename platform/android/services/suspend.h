// The service whose wake locks keep the phone awake. Its instance is ISystemSuspend::descriptor + "/default".
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/android/binder.h"

namespace aidl::android::system::suspend {

enum class WakeLockType : int32_t { PARTIAL = 0 };

// Held until it is released or goes.
class IWakeLock : public ndk::Interface<IWakeLock> {
 public:
  static constexpr char descriptor[] = "android.system.suspend.IWakeLock";

  virtual ndk::ScopedAStatus release() = 0;
};

class ISystemSuspend : public ndk::Interface<ISystemSuspend> {
 public:
  static constexpr char descriptor[] = "android.system.suspend.ISystemSuspend";

  virtual ndk::ScopedAStatus acquireWakeLock(WakeLockType type, const std::string& debugName,
                                             std::shared_ptr<IWakeLock>* wakeLock) = 0;
};

using BnWakeLock = IWakeLock;
using BnSystemSuspend = ISystemSuspend;

}  // namespace aidl::android::system::suspend
