// Which sensors a product has beside gyroscope and gravity, and how their samples are delivered.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/utils/sensor_listener/one_shot_sensor_reader.h"

namespace rezaz {

using FreefallReaderFactory = std::function<StatusOr<std::shared_ptr<OneShotSensorReader>>()>;

struct MotionSensorControllerOptions {
  bool accelerometer_supported = false;
  bool environment_supported = false;  // the device's orientation
  bool freefall_supported = false;

  // The least for the threads that deliver.
  std::optional<SchedulerPolicy> gyroscope_scheduling;
  std::optional<SchedulerPolicy> gravity_scheduling;
  std::optional<SchedulerPolicy> accelerometer_scheduling;
  std::optional<SchedulerPolicy> orientation_scheduling;

  FreefallReaderFactory freefall_reader_factory;  // empty: the sensor service's
};

}  // namespace rezaz
