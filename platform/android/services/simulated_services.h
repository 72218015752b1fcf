// Controls of the simulated sensor, thermal, power, statistics and suspend services, for host programs and tests.
// These, and those of simulated_eco.h and simulated_config_provider.h, are declared and registered before the service
// manager answers its first call; a test replaces one with AServiceManager_addService or takes it away with
// RemoveService. Thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "platform/android/services/power.h"
#include "platform/android/services/sensors.h"
#include "platform/android/services/stats.h"
#include "platform/android/services/suspend.h"
#include "platform/android/services/thermal.h"

namespace platform {

// Starts with accelerometer, gyroscope, gravity, device orientation, light, proximity and free fall. While one of the
// first three is in use, a thread reports a phone that is held flat, with the shake of simulated_world.h.
class SimulatedSensors {  // behind an ISensorManager
 public:
  virtual ~SimulatedSensors() = default;
  // Takes the place of one with the same handle.
  virtual void AddSensor(aidl::android::hardware::sensors::SensorInfo sensor) = 0;
  // Reaches direct channels on the caller's thread, event queues on the binder thread.
  virtual void Push(const aidl::android::hardware::sensors::Event& event) = 0;
  virtual bool IsEnabled(int32_t sensor_handle) const = 0;
  // From now on a motion sensor that is in use reports nothing by itself, until it is enabled again.
  virtual void Silence(aidl::android::hardware::sensors::SensorType type) = 0;
};

// Starts at 25 °C without throttling. Callbacks run on the binder thread.
class SimulatedThermal {  // behind an IThermal
 public:
  virtual ~SimulatedThermal() = default;
  virtual void SetSkin(float celsius, aidl::android::hardware::thermal::ThrottlingSeverity severity) = 0;
};

struct BoostCall {
  std::string boost;
  int32_t duration_ms;
};

struct PowerHint {
  std::string name;                           // of a mode or a boost
  std::variant<bool, int32_t> mode_or_boost;  // on or off, or milliseconds
};

class SimulatedPower {  // behind an IPower with an IPowerExt
 public:
  virtual ~SimulatedPower() = default;
  // These names answer false to the queries and EX_UNSUPPORTED_OPERATION to the calls.
  virtual void SetUnsupported(std::set<std::string> modes_and_boosts) = 0;
  virtual std::map<std::string, bool> Modes() const = 0;  // the latest setMode of every mode
  virtual std::vector<BoostCall> TakeBoosts() = 0;
  virtual std::vector<PowerHint> TakeHints() = 0;  // the modes and boosts in their order
};

std::shared_ptr<SimulatedSensors> GetSimulatedSensors();
std::shared_ptr<SimulatedThermal> GetSimulatedThermal();
std::shared_ptr<SimulatedPower> GetSimulatedPower();
std::vector<aidl::android::frameworks::stats::VendorAtom> TakeStatsAtoms();
std::vector<std::string> HeldWakeLocks();
void ResetServices();  // drops every registration and declaration and starts over with fresh simulated services

}  // namespace platform
