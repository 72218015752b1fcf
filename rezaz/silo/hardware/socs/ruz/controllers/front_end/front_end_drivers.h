// The drivers and services that the front ends of all cameras work with.
#pragma once

#include <memory>

#include "rezaz/api/controllers/tuning_controller.h"
#include "rezaz/api/util/chip_revision.h"
#include "rezaz/controllers/stream_interface/stream_interface_controller.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/csi/csi_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/ipp/ipp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/pdp/pdp_driver.h"
#include "rezaz/silo/hardware/socs/ruz/drivers/z3aa/driver/z3aa_driver.h"
#include "rezaz/utils/per_camera_barrier/per_camera_barrier_impl.h"

namespace rezaz {

struct FrontEndDrivers {
  std::unique_ptr<RuzIppDriver> ipp;
  std::unique_ptr<Z3aaDriver> z3aa;
  std::shared_ptr<CsiDriver> csi;
  std::shared_ptr<RuzPdpDriver> pdp;

  // Each may be null. Without tuning, no frame may bring a tuning point.
  std::shared_ptr<TuningController> tuning;
  std::shared_ptr<StreamInterfaceController> stream_interface;
  std::shared_ptr<PerCameraBarrier> sensor_start_barrier;
  std::shared_ptr<PerCameraBarrier> sensor_stop_barrier;

  // The other way round: a sensor holds a blocker on it while it streams.
  std::shared_ptr<PerCameraBarrierImpl> sensor_streaming_barrier = std::make_shared<PerCameraBarrierImpl>();

  ChipRevision chip_revision = ChipRevision::kRuzProA0;
  bool large_sensor = false;  // the rear one needs the channel with the long line buffers
};

}  // namespace rezaz
