// The thermal service, which reports temperatures and throttling. Its instance is IThermal::descriptor + "/default".
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/android/binder.h"

namespace aidl::android::hardware::thermal {

enum class TemperatureType : int32_t { SKIN = 3 };  // holds the other kinds as well
// Ascends from 0 to 6, so a higher value means heavier throttling.
enum class ThrottlingSeverity : int32_t { NONE, LIGHT, MODERATE, SEVERE, CRITICAL, EMERGENCY, SHUTDOWN };

struct Temperature {
  // Starts as 0, which is not SKIN: whoever fills a Temperature has to set it.
  TemperatureType type{};
  std::string name;
  float value = 0;
  // Starts as NONE, the enumerator with value 0.
  ThrottlingSeverity throttlingStatus{};
};

class IThermalChangedCallback : public ndk::Interface<IThermalChangedCallback> {
 public:
  static constexpr char descriptor[] = "android.hardware.thermal.IThermalChangedCallback";

  // Gets a whole reading, so the receiver needn't ask the service for the value.
  virtual ndk::ScopedAStatus notifyThrottling(const Temperature& temperature) = 0;
};

class IThermal : public ndk::Interface<IThermal> {
 public:
  static constexpr char descriptor[] = "android.hardware.thermal.IThermal";

  virtual ndk::ScopedAStatus getTemperaturesWithType(TemperatureType type, std::vector<Temperature>* temperatures) = 0;
  virtual ndk::ScopedAStatus registerThermalChangedCallbackWithType(
      const std::shared_ptr<IThermalChangedCallback>& callback, TemperatureType type) = 0;
  // Needs the pointer that was registered, as ThermalService finds the callback by it.
  virtual ndk::ScopedAStatus unregisterThermalChangedCallback(
      const std::shared_ptr<IThermalChangedCallback>& callback) = 0;
};

using BnThermalChangedCallback = IThermalChangedCallback;
using BnThermal = IThermal;

}  // namespace aidl::android::hardware::thermal
