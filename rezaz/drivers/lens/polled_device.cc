#include "rezaz/drivers/lens/polled_device.h"

#include "rezaz/api/log/log.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/thread/thread_schedule.h"
#include "rezaz/qmis/qmis_client.h"

namespace rezaz {

PolledDevice::PolledDevice(std::unique_ptr<QmisClient> client, uint32_t polled_register)
    : client_(std::move(client)), polled_register_(polled_register) {}

PolledDevice::~PolledDevice() { PowerDown().IgnoreError(); }

const std::string& PolledDevice::name() const { return client_->GetDeviceName(); }

Status PolledDevice::PowerUp() {
  MutexLock lock(control_mutex_);
  if (!powered_) RETURN_IF_ERROR(client_->DeviceEnable());
  powered_ = true;
  return OkStatus();
}

Status PolledDevice::PowerDown() {
  StopPolling();
  MutexLock lock(control_mutex_);
  if (std::exchange(powered_, false)) client_->DeviceDisable();
  return OkStatus();
}

StatusOr<uint32_t> PolledDevice::Read(uint32_t offset) {
  ASSIGN_OR_RETURN(const uint64_t value, client_->RegisterRead(0, offset));
  return static_cast<uint32_t>(value);
}

Status PolledDevice::Write(uint32_t offset, uint32_t value) { return client_->RegisterWrite(0, offset, value); }

void PolledDevice::StartPolling(Duration period) {
  MutexLock control(control_mutex_);
  if (!powered_) return;
  {
    MutexLock lock(mutex_);
    period_ = period;
  }
  if (thread_.joinable()) return;
  listener_.on_polling(true);
  thread_ = std::thread([this] { Poll(); });
}

void PolledDevice::StopPolling() {
  MutexLock control(control_mutex_);
  if (!thread_.joinable()) return;
  {
    MutexLock lock(mutex_);
    period_.reset();
  }
  stopped_.Signal();
  thread_.join();
  listener_.on_polling(false);
}

void PolledDevice::Poll() {
  ApplyThreadSchedule({.name = name()});
  do {
    const StatusOr<uint32_t> value = Read(polled_register_);
    listener_.on_polling(value.ok());
    if (value.ok()) {
      listener_.on_value(GetCurrentBootTimeNanos(), *value);
    } else {
      LOG_EVERY_N_SEC(WARNING, 5) << name() << " cannot be sampled: " << value.status();
    }
  } while (WaitForNextPoll());
}

bool PolledDevice::WaitForNextPoll() {
  MutexLock lock(mutex_);
  const auto stopped = [this] {
    mutex_.AssertHeld();
    return !period_.has_value();
  };
  return !stopped_.WaitFor(mutex_, period_.value_or(ZeroDuration()), stopped);
}

}  // namespace rezaz
