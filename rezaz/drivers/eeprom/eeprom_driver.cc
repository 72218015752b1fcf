#include "rezaz/drivers/eeprom/eeprom_driver.h"

#include <algorithm>
#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

EepromDriver::EepromDriver(std::unique_ptr<QmisClient> client, Duration settle_time)
    : client_(std::move(client)), settle_time_(settle_time) {}

EepromDriver::~EepromDriver() = default;

Status EepromDriver::PowerUp() {
  if (is_powered_up_) return OkStatus();
  RETURN_IF_ERROR(client_->DeviceEnable());
  ready_time_ = Now() + settle_time_;
  is_powered_up_ = true;
  return OkStatus();
}

Status EepromDriver::PowerDown() {
  if (std::exchange(is_powered_up_, false)) client_->DeviceDisable();
  return OkStatus();
}

// No longer than the settle time, should the clock have been set back.
void EepromDriver::WaitUntilSettled() const { SleepFor(std::min(ready_time_ - Now(), settle_time_)); }

}  // namespace rezaz
