// What all contexts of the multi-sensor controller have in common. Each part locks for itself.
#pragma once

#include <memory>

#include "rezaz/drivers/sensors/multisensor/multisensor_coordinator.h"
#include "rezaz/drivers/sensors/multisensor/request_order.h"
#include "rezaz/drivers/sensors/multisensor/sensor_observer_registry.h"
#include "rezaz/drivers/sensors/multisensor/sensor_recovery.h"
#include "rezaz/drivers/sensors/multisensor/streaming_permissions.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {

class DpmBandwidthControllerV1;

struct MultiSensorSharedState {
  // It may pause all sensors from within any call, so none is made with a lock held.
  const std::shared_ptr<DpmBandwidthControllerV1> dpm_bandwidth_controller;

  // Each of the three may be null.
  const std::shared_ptr<PerCameraBarrierImpl> sensor_start_barrier;
  const std::shared_ptr<PerCameraBarrierImpl> sensor_stop_barrier;
  std::shared_ptr<PerCameraBarrierImpl> sensor_streaming_barrier;

  StreamingPermissions permissions;
  SensorRecovery recovery{sensor_start_barrier.get(), sensor_stop_barrier.get()};
  MultisensorCoordinator coordinator;
  RequestOrder request_order;
  SensorObserverRegistry observers;
};

}  // namespace rezaz
