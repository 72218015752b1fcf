/*
 * Serves the sensor's temperature from a cached reading and refreshes that over the bus.
 * ReadSensorTemp returns the cache as it was on entry, and when it is too old also submits a read
 * that it does not wait for. The end of that read arrives at OnEvent, which decodes the register
 * value and replaces the cache, so a caller sees the result of its own request on a later call at
 * the earliest. The mutex guards just the cached reading and is not held while a transaction is
 * submitted.
 */
#include "rezaz/drivers/sensors/common/sensor_temperature.h"

#include <cmath>

#include "rezaz/api/properties/system_properties.h"

namespace rezaz {

StatusOr<float> SensorTemperature::ReadSensorTemp(int64_t frame_count) {
  const SensorControlRegisters& registers = setup_.registers;
  if (!registers.temperature || frame_count < registers.temperature_start_frame) {
    return UnavailableError("ReadSensorTemp is not ready");
  }
  const std::optional<Reading> reading = [this] {
    MutexLock lock(temperature_mutex_);
    return last_temperature_;
  }();
  // Without a reading the age is infinite, which exceeds any finite sample period, so the first
  // call past the start frame already asks for one.
  const Duration age = reading ? Nanoseconds(GetCurrentBootTimeNanos() - reading->time_ns) : InfiniteDuration();
  if (age > setup_.debug.temperature_sample_period) {
    SensorProgram program = bus_.NewProgram();
    program.SetEmitSuccessEventId(SuccessEvent(SensorTransaction::kTemperature))
        .SetEmitErrorEventId(ErrorEvent(SensorTransaction::kTemperature))
        .Read(0, {"sensor", "SENSOR_TEMP", static_cast<uint32_t>(*registers.temperature)});
    // A failed submit is just logged: an older reading is still returned below.
    if (const Status status = program.Submit(&bus_.client()).status; !status.ok()) {
      LOG(WARNING) << setup_.name << " transaction submit failed " << status;
    }
  }
  if (!reading) return UnavailableError("ReadSensorTemp not available");
  if (setup_.debug.temperature_logging) {
    LOG_EVERY_N_SEC(INFO, 1) << setup_.name << " ReadSensorTemp: " << reading->value
                             << ", time_since_temp_readout: " << age;
  }
  if (setup_.debug.factory_test_mode &&
      !SystemProperties::GetInstance()
           .Set("vendor.camera.debug.sensor_temperature_value", StrCat(reading->value))
           .ok()) {
    LOG(WARNING) << setup_.name << ": Failed to set sensor temperature property";
  }
  return reading->value;
}

void SensorTemperature::OnEvent(const QmisEvent& event) {
  const StatusOr<TransactionResponse> response = QmisClient::ParseTransactionResponse(event);
  if (event.id.Has(QMIS_EVENT_ERROR)) {
    LOG(WARNING) << setup_.name << ": Transaction IO error event observed, error code"
                 << (response.ok() ? StrCat(": ,", response->error_code) : ".");
    return;
  }
  if (!response.ok()) {
    LOG(WARNING) << setup_.name << ": read sensor temperature failed, " << response.status();
    return;
  }
  if (response->results.empty()) return;
  const uint64_t raw = response->results[0].Value() & 0xFFFF;
  const int fraction_bits = setup_.registers.HasWideRegisters() ? setup_.registers.temperature_fraction_bits : 0;
  // The low fraction_bits bits are the fraction, the byte above them the signed whole degrees.
  // With 8 bits, 0x1980 gives 25 + 128/256 = 25.5 and 0xFF80 gives -1 + 0.5 = -0.5. With 0 bits
  // the mask is 0 and the low byte alone counts.
  const float fraction = std::ldexp(static_cast<float>(raw & ((uint64_t{1} << fraction_bits) - 1)), -fraction_bits);
  MutexLock lock(temperature_mutex_);
  // Events may be handled out of order; one that is not newer than the cache must not set it back.
  if (last_temperature_ && last_temperature_->time_ns >= event.timestamp_ns) return;
  last_temperature_ = {static_cast<int8_t>(raw >> fraction_bits) + fraction, event.timestamp_ns};
}

void SensorTemperature::Forget() {
  MutexLock lock(temperature_mutex_);
  last_temperature_.reset();
}

}  // namespace rezaz
