// The power service. Its extension, which takes modes and boosts, is found with AIBinder_getExtension on the binder of
// IPower::descriptor + "/default".
#pragma once

#include <cstdint>
#include <string>

#include "platform/android/binder.h"

namespace aidl::android::hardware::power {

class IPower : public ndk::Interface<IPower> {
 public:
  static constexpr char descriptor[] = "android.hardware.power.IPower";
};

using BnPower = IPower;
}  // namespace aidl::android::hardware::power

namespace aidl::vorivu::hardware::power::extension::orlex {

class IPowerExt : public ndk::Interface<IPowerExt> {
 public:
  static constexpr char descriptor[] = "vorivu.hardware.power.extension.orlex.IPowerExt";

  virtual ndk::ScopedAStatus setMode(const std::string& mode, bool enabled) = 0;
  virtual ndk::ScopedAStatus isModeSupported(const std::string& mode, bool* supported) = 0;
  virtual ndk::ScopedAStatus setBoost(const std::string& boost, int32_t durationMs) = 0;  // negative: cancel
  virtual ndk::ScopedAStatus isBoostSupported(const std::string& boost, bool* supported) = 0;
};

using BnPowerExt = IPowerExt;
}  // namespace aidl::vorivu::hardware::power::extension::orlex
