// The platform's sensors that give one number at a time, as the motion-sensor controller sees them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "rezaz/api/status/status.h"
#include "rezaz/api/thread/thread_schedule.h"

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
using MinSchedulerPolicy = SchedulerPolicy;

// The sensor is on for as long as its reader lives. Thread-safe.
class EnvironmentSensorReader {
 public:
  virtual ~EnvironmentSensorReader() = default;

  // None before the first event.
  virtual std::optional<EnvironmentSensorSample> GetLatestSample() = 0;

  // The newest ones, oldest first.
  virtual std::vector<EnvironmentSensorSample> GetRecentSamples(size_t max_count) = 0;
};

// Keeps the latest `queue_size` samples. NotFound when the phone has no such sensor, Internal when the service fails.
StatusOr<std::shared_ptr<EnvironmentSensorReader>> CreateEnvironmentSensorReader(
    EnvironmentSensorType type, int32_t sampling_period_us, int32_t queue_size,
    std::optional<MinSchedulerPolicy> min_scheduler_policy = std::nullopt);

}  // namespace rezaz
