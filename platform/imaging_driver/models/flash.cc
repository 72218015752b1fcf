/*
 * Turns writes of the mode register into LED current for the machine, and ends a pulse by a timed
 * job unless another mode change came first.
 */
#include "platform/imaging_driver/models/flash.h"

#include "platform/imaging_driver/flash_registers.h"
#include "platform/imaging_driver/machine.h"

namespace imaging_driver {

using namespace flash_registers;

void FlashModel::PowerOff() { SetMode(kOff); }

void FlashModel::WriteRegister(int block, uint32_t offset, uint32_t value) {
  if (offset != kMode) return DeviceModel::WriteRegister(block, offset, value);
  SetMode(value);
  if (value != kPulse) return;
  Pacer& pacer = host().machine().pacer();
  // The job holds the count as it stood after this pulse began, so a second pulse is not cut short
  // by the first one's end.
  pacer.RunAt(pacer.Now() + kPulseLength, [this, pulse = mode_changes_] {
    const platform::MutexLock lock(mutex_);
    if (pulse == mode_changes_) SetMode(kOff);
  });
}

void FlashModel::SetMode(uint32_t mode) {
  ++mode_changes_;
  RegisterBank& registers = host().bank(0);
  registers.Set(kMode, mode);
  host().machine().SetFlashMilliamps(mode == kPulse || mode == kTorch ? registers.Get(kMicroamps) / 1000.0F : 0);
}

}  // namespace imaging_driver
