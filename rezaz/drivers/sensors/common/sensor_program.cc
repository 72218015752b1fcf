#include "rezaz/drivers/sensors/common/sensor_program.h"

#include <algorithm>
#include <utility>

namespace rezaz {
namespace {

constexpr int32_t kBlock = 0;

RegisterRef SensorRegister(std::string_view name, uint64_t address) {
  return {.block = "sensor", .name = name, .offset = static_cast<uint32_t>(address), .keep_for_debug = false};
}

}  // namespace

void SensorProgram::Set(uint64_t address, uint64_t value, std::string_view name) {
  if (address == kNoRegister) {
    Wait(Microseconds(static_cast<int64_t>(value)));
  } else {
    Write(kBlock, SensorRegister(name, address), value);
  }
}

void SensorProgram::Set(std::span<const SensorRegisterSetting> settings) {
  for (const auto& [address, value] : settings) Set(address, value);
}

void SensorProgram::WriteBurstSettings(std::span<const SensorRegisterSetting> settings,
                                       const SensorControlRegisters& registers, int32_t burst_data_bytes) {
  if (!registers.supports_burst || registers.burst_data == kNoRegister) return Set(settings);
  const size_t longest_run = std::max(burst_data_bytes / 2, 1);  // a value takes two bytes
  while (!settings.empty()) {
    size_t run = 0;
    while (run < std::min(settings.size(), longest_run) && settings[run].address == registers.burst_data) ++run;
    if (run < 2) {
      run = 1;
      Set(settings.first(run));
    } else {
      std::vector<uint8_t>& bytes = burst_buffers_.emplace_back();
      for (const auto& setting : settings.first(run)) {
        bytes.insert(bytes.end(), {static_cast<uint8_t>(setting.value >> 8), static_cast<uint8_t>(setting.value)});
      }
      WriteBytes(kBlock, SensorRegister("burst", registers.burst_data), bytes.size(), bytes.data(),
                 /*fixed_address=*/true);
    }
    settings = settings.subspan(run);
  }
}

void SensorProgram::AppendBurstWrite(std::string_view name, uint64_t address, std::vector<uint8_t> bytes,
                                     int32_t burst_data_bytes) {
  CHECK_GT(burst_data_bytes, 0);
  const std::vector<uint8_t>& kept = burst_buffers_.emplace_back(std::move(bytes));
  for (size_t first = 0; first < kept.size(); first += burst_data_bytes) {
    WriteBytes(kBlock, SensorRegister(name, address + first), std::min<size_t>(kept.size() - first, burst_data_bytes),
               &kept[first]);
  }
}

}  // namespace rezaz
