#include "platform/imaging_driver/models/lens.h"
#include "platform/imaging_driver/job_thread.h"

#include <algorithm>
#include <cmath>

#include "platform/android/simulated_world.h"
#include "platform/imaging_driver/lens_registers.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {
namespace {

CameraModule& ModuleOf(DeviceHost& host) {
  const std::string& name = host.description().name;
  return host.machine().module("sensor" + name.substr(name.find('-')));
}

}  // namespace

void ActuatorModel::PowerOn() { WriteRegister(0, actuator_registers::kCode, actuator_registers::kInfinityCode); }

void ActuatorModel::PowerOff() { ModuleOf(host()).SetFocus(0); }

uint32_t ActuatorModel::ReadRegister(int block, uint32_t offset) {
  constexpr uint32_t kCoilCelsius = 35;
  return offset == actuator_registers::kTemperature ? kCoilCelsius : DeviceModel::ReadRegister(block, offset);
}

void ActuatorModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  using namespace actuator_registers;
  if (offset == kCode) {
    value = std::min<uint32_t>(value, kLargestCode);
    CameraModule& module = ModuleOf(host());
    module.SetFocus(
        module.spec().FocusAfter((static_cast<float>(value) - kInfinityCode) / (kMacroCode - kInfinityCode)));
  }
  DeviceModel::WriteRegister(block, offset, value);
}

void OisModel::PowerOff() { ModuleOf(host()).SetStabilising(false); }

uint32_t OisModel::ReadRegister(int block, uint32_t offset) {
  const CameraModule& module = ModuleOf(host());
  if (offset != ois_registers::kPosition || !module.lens().stabilising) return DeviceModel::ReadRegister(block, offset);
  const ImageShift shift = OisOffset(ShakeShift(module.spec().FocalLengthInPixels(), BootTime()));
  const auto code = [](double pixels) -> uint32_t {
    return static_cast<uint16_t>(std::lround(pixels * ois_registers::kCodesPerPixel));
  };
  return code(shift.x) | code(shift.y) << 16;
}

void OisModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  constexpr uint32_t kMovie = 1, kStill = 2;
  if (offset == ois_registers::kMode) ModuleOf(host()).SetStabilising(value == kMovie || value == kStill);
  if (offset != ois_registers::kPosition) DeviceModel::WriteRegister(block, offset, value);
}

void ApertureModel::PowerOff() { ModuleOf(host()).SetFNumber(aperture_registers::kStops[0].f_number); }

void ApertureModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  using namespace aperture_registers;
  if (offset == kCode) {
    const auto distance = [&](const Stop& stop) { return std::abs(stop.opening_code - int64_t{value}); };
    ModuleOf(host()).SetFNumber(std::ranges::min(kStops, {}, distance).f_number);
  }
  DeviceModel::WriteRegister(block, offset, value);
}

uint32_t RangingModel::ReadRegister(int block, uint32_t offset) {
  using namespace ranging_registers;
  constexpr float kReachDiopters = 0.1F;
  if (offset != kDistance) return DeviceModel::ReadRegister(block, offset);
  if (DeviceModel::ReadRegister(block, kRanging) == 0) return 0;
  return std::lround(1000 / std::max(platform::SimProperty("subject_diopters", 2), kReachDiopters));
}

}  // namespace imaging_driver
