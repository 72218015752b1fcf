// The temperature of a sensor, read in the background so that no frame waits for the bus. Thread-safe.
#pragma once

#include <cstdint>
#include <optional>

#include "rezaz/api/thread/mutex.h"
#include "rezaz/drivers/sensors/common/sensor_bus.h"

namespace rezaz {

class SensorTemperature {
 public:
  SensorTemperature(const SensorSetup& setup, SensorBus& bus) : setup_(setup), bus_(bus) {}

  // The last reading, in degrees Celsius; asks for another when that is old. Unavailable before the first.
  StatusOr<float> ReadSensorTemp(int64_t frame_count);

  // The end of such a transaction, either way.
  void OnEvent(const QmisEvent& event);
  void Forget();

 private:
  struct Reading {
    float value = 0;
    int64_t time_ns = 0;
  };

  const SensorSetup& setup_;
  SensorBus& bus_;
  Mutex temperature_mutex_;
  std::optional<Reading> last_temperature_ ABSL_GUARDED_BY(temperature_mutex_);
};

}  // namespace rezaz
