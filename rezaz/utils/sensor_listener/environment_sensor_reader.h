// The platform's sensors that give one number at a time, as the motion-sensor controller sees them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace rezaz {

enum class EnvironmentSensorType : int32_t { kDeviceOrientation = 0, kLight = 1, kProximity = 2 };

constexpr std::string_view EnvironmentSensorTypeToString(EnvironmentSensorType type) {
  switch (type) {
    case EnvironmentSensorType::kDeviceOrientation: return "device_orientation";
    case EnvironmentSensorType::kLight: return "light";
    case EnvironmentSensorType::kProximity: return "proximity";
  }
  return "unknown";
}

struct EnvironmentSensorSample {
  int64_t timestamp_ns = 0;     // the sensor service's
  float value = 0;              // device orientation: 0 to 3
  int64_t receive_time_ns = 0;  // boot clock
};

// The least with which the sensor service's callbacks run.
struct MinSchedulerPolicy {
  int32_t policy = 0;
  int32_t priority = 0;
};

// The sensor is on for as long as its reader lives. Thread-safe.
class EnvironmentSensorReader {
 public:
  virtual ~EnvironmentSensorReader() = default;

  // None before the first event.
  virtual std::optional<EnvironmentSensorSample> GetLatestSample() = 0;

  // The newest ones, oldest first.
  virtual std::vector<EnvironmentSensorSample> GetRecentSamples(size_t max_count) = 0;
};

}  // namespace rezaz
