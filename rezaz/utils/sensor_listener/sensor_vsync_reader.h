// The vsync line of a camera module as the platform's sensor service reports it, on the clock of the motion sensors.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "rezaz/api/status/status.h"

namespace rezaz {

struct SensorVsyncEvent {
  int64_t timestamp_ns = 0;
  uint64_t counter = 0;
};

// The vsync sensor is on for as long as its reader lives. Thread-safe.
class SensorVsyncReader {
 public:
  virtual ~SensorVsyncReader() = default;

  // Called for each event, on the service's thread. An empty one ends the calls, and waits for one that runs.
  virtual Status SetEventProcessor(std::function<void(const SensorVsyncEvent&)> processor) = 0;

  // Among the latest events, if it is less than 10 ms away.
  virtual std::optional<SensorVsyncEvent> FindClosestEvent(int64_t timestamp_ns) = 0;
};

// NotFound when the sensor service has no such sensor, Internal when it fails.
StatusOr<std::shared_ptr<SensorVsyncReader>> CreateBinderSensorVsyncReader(uint8_t cam_vsync_id,
                                                                           uint32_t event_queue_size);

using SensorVsyncReaderFactory =
    std::function<StatusOr<std::shared_ptr<SensorVsyncReader>>(uint8_t cam_vsync_id, uint32_t event_queue_size)>;

}  // namespace rezaz
