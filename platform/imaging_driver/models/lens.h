// The moving parts of the bench's camera modules, and its ranging sensor. A part named KIND-bench-MODULE acts on the
// module of sensor-bench-MODULE. Their registers are in ../lens_registers.h.
#pragma once

#include "platform/imaging_driver/device_model.h"

namespace imaging_driver {

// Without power the lens rests at infinity.
class ActuatorModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOn() override;
  void PowerOff() override;
  uint32_t ReadRegister(int block, uint32_t offset) override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;
};

class OisModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override;
  uint32_t ReadRegister(int block, uint32_t offset) override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;
};

// The blades snap to the nearest stop; parked or without power they are open.
class ApertureModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  void PowerOff() override;
  void WriteRegister(int block, uint32_t offset, uint32_t value) override;
};

// Sees the subject of "vendor.camera.sim.subject_diopters".
class RangingModel : public DeviceModel {
 public:
  using DeviceModel::DeviceModel;

  uint32_t ReadRegister(int block, uint32_t offset) override;
};

}  // namespace imaging_driver
