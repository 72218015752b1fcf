// The moving parts of the bench's camera modules, and its ranging sensor. A part named KIND-bench-MODULE acts on the
// module of sensor-bench-MODULE. Their registers are in ../lens_registers.h.
#pragma once

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

// Without power the lens rests at infinity.
class ActuatorModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOn() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
};

class OisModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
};

// The blades snap to the nearest stop; parked or without power they are open.
class ApertureModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
  void WriteRegister(int block, uint32_t offset, uint32_t value) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
};

// Sees the subject of "vendor.camera.sim.subject_diopters".
class RangingModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  uint32_t ReadRegister(int block, uint32_t offset) override ABSL_EXCLUSIVE_LOCKS_REQUIRED(mutex_);
};

}  // namespace imaging_driver
