// A kernel transaction in a sensor's terms: lists of addresses and values, among which kNoRegister waits.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "rezaz/drivers/sensors/common/sensor_control_registers.h"
#include "rezaz/qmis/transaction_builder.h"

namespace rezaz {

// Keeps the bytes of its burst writes, so it has to live until it is submitted.
class SensorProgram : public TransactionBuilder {
 public:
  using TransactionBuilder::TransactionBuilder;

  void Set(uint64_t address, uint64_t value, std::string_view name = "setting");
  void Set(std::span<const SensorRegisterSetting> settings);

  // The same, but runs of writes to the sensor's burst data register go as one entry, where it allows that.
  void WriteBurstSettings(std::span<const SensorRegisterSetting> settings, const SensorControlRegisters& registers,
                          int32_t burst_data_bytes);

  // To consecutive addresses, in entries of at most `burst_data_bytes`.
  void AppendBurstWrite(std::string_view name, uint64_t address, std::vector<uint8_t> bytes, int32_t burst_data_bytes);

 private:
  std::vector<std::vector<uint8_t>> burst_buffers_;
};

}  // namespace rezaz
