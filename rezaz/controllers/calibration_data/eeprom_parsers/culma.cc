#include "rezaz/controllers/calibration_data/eeprom_parsers/culma.h"

#include <fmt/format.h>

#include <sstream>
#include <string>

#include "rezaz/api/log/log.h"
#include "rezaz/api/util/file.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

void LogHardwareChecksum(EepromImage image, const ChecksumSpec& spec) {
  const StatusOr<ChecksumResult> result = CalculateChecksum(image, spec);
  if (!result.ok()) {
    LOG(ERROR) << "Failed to calculate checksum: " << result.status();
  } else if (result->all_0xff) {
    LOG(WARNING) << "All the hardware calibration data in range " << result->covering_range << " are 0xFF";
  } else if (!result->IsGood()) {
    LOG(ERROR) << "Hardware calibration data is corrupted in range " << result->covering_range
               << fmt::format(", calculated checksum 0x{:04X}, stored checksum 0x{:04X}", result->sum,
                              result->checksum);
  }
}

StatusOr<RegisterRuns> ParseCalibrationFile(const std::string& content) {
  RegisterRuns runs;
  std::istringstream lines(content);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream numbers(line);
    uint32_t address = 0;
    if (!(numbers >> std::hex >> address)) continue;
    const auto [run, is_new] = runs.try_emplace(address);
    if (!is_new) return InvalidArgumentError(fmt::format("address 0x{:x} appears twice", address));
    for (int64_t value = 0; numbers >> value;) {
      if (value < 0 || value > 0xFF)
        return InvalidArgumentError(fmt::format("address 0x{:x} has the value {:#x}", address, value));
      run->second.push_back(value);
    }
  }
  return runs;
}

void OverlayCalibrationFile(RegisterRuns& registers) {
  const std::string path = JoinPath("/data/vendor/camera", "culma", "calibration_entries.csv");
  const StatusOr<std::string> content = ReadFile(DevicePath(path));
  if (!content.ok()) return;
  if (const StatusOr<RegisterRuns> runs = ParseCalibrationFile(*content); runs.ok()) {
    registers = MergeRegisterMaps(*runs, registers);
  } else {
    LOG(ERROR) << "Ignoring " << path << ": " << runs.status().message();
  }
}

void ReadRegisters(const CulmaCalibrationLayout& layout, EepromImage image, EepromReader& reader,
                   CulmaCalibration& result) {
  if (layout.checksum) LogHardwareChecksum(image, *layout.checksum);
  RegisterRuns& registers = result.hardware_calibration_registers;
  for (const CulmaRegisterBlockLayout& entry : layout.entries) {
    CHECK(!result.hardware_calibration_registers.contains(entry.destination_offset))
        << "Found duplicate calibration block for the same destination offset " << entry.destination_offset;
    const EepromImage bytes = reader.Bytes(entry.source_offset, entry.size);
    registers[entry.destination_offset].assign(bytes.begin(), bytes.end());
  }
  if (layout.register_overrides) registers = MergeRegisterMaps(*layout.register_overrides, registers);
  if (layout.read_device_calibration_file) OverlayCalibrationFile(registers);
}

float SumOfZones(const CulmaCalibrationLayout& layout, const CulmaOisAxisLayout& axis, EepromReader& reader,
                 int64_t scale) {
  float sum = 0;
  for (const uint64_t offset : axis.zone_offsets) sum += scale * reader.SignedWord(offset) / layout.zone_value_divisor;
  return sum;
}

uint16_t DeriveRawSingleZoneSensitivity(const CulmaCalibrationLayout& layout, const CulmaOisAxisLayout& axis,
                                        EepromReader& reader, int16_t reference_code) {
  const float accumulated_pixel_range = SumOfZones(layout, axis, reader, 1);
  if (layout.step_size_scale == 0 || layout.pixel_size_um == 0 || accumulated_pixel_range == 0) {
    LOG(ERROR) << "Invalid parameters for OIS sensitivity calculation: step_size_scale=" << layout.step_size_scale
               << ", pixel_size_um=" << layout.pixel_size_um << ", accumulated_pixel_range=" << accumulated_pixel_range;
    return 0;
  }
  return static_cast<uint16_t>(
      SaturatingCast<int32_t>(reference_code * 10 * std::ssize(axis.zone_offsets) /
                              (layout.step_size_scale * layout.pixel_size_um * accumulated_pixel_range)));
}

float SingleZonePixelPerDac(const CulmaCalibrationLayout& layout, int16_t raw) {
  const float sensitivity = static_cast<float>(raw) / layout.sensitivity_scale;
  if (sensitivity != 0) return 10 / sensitivity / layout.pixel_size_um;
  LOG(WARNING) << "Invalid derived sensitivity from single zone. Use 1.0 as the pixel/DAC ratio.";
  return 1;
}

float MultiZonePixelPerDac(const CulmaCalibrationLayout& layout, const CulmaOisAxisLayout& axis, EepromReader& reader,
                           int16_t reference_code) {
  const int16_t single_zone =
      layout.overwrite_single_zone_sensitivity ? reference_code : reader.SignedWord(axis.single_zone_offset);
  const float pixels = SumOfZones(layout, axis, reader, layout.sensitivity_scale);
  const float codes = single_zone / layout.step_size_scale * axis.zone_offsets.size();
  if (pixels != 0 && codes != 0) return pixels / codes;
  LOG(WARNING) << "Invalid derived sensitivity from multi zone. Use 1.0 as the pixel/DAC ratio.";
  return 1;
}

}  // namespace

RegisterRuns MergeRegisterMaps(const RegisterRuns& preferred, const RegisterRuns& base) {
  std::map<uint32_t, uint8_t> bytes;
  for (const RegisterRuns* runs : {&preferred, &base}) {
    for (const auto& [first, run] : *runs) {
      for (uint32_t address = first; const uint8_t byte : run) bytes.emplace(address++, byte);
    }
  }
  RegisterRuns merged;
  for (const auto& [address, byte] : bytes) {
    const bool continues = !merged.empty() && merged.rbegin()->first + merged.rbegin()->second.size() == address;
    (continues ? merged.rbegin()->second : merged[address]).push_back(byte);
  }
  return merged;
}

StatusOr<CulmaCalibration> ParseCulmaCalibration(const CulmaCalibrationLayout& layout, EepromImage image) {
  EepromReader reader(image, "Culma");
  CulmaCalibration result;
  if (!layout.entries.empty()) ReadRegisters(layout, image, reader, result);

  auto& [raw_x, raw_y] = result.raw_single_zone_sensitivity;
  raw_x = reader.Word(layout.ois_x.raw_single_zone_offset);
  raw_y = reader.Word(layout.ois_y.raw_single_zone_offset);
  if (layout.overwrite_single_zone_sensitivity) {
    raw_x = DeriveRawSingleZoneSensitivity(layout, layout.ois_x, reader, layout.reference_code_x);
    raw_y = DeriveRawSingleZoneSensitivity(layout, layout.ois_y, reader, layout.reference_code_y);
    LOG(INFO) << "Overwrite ois raw single zone sensitivity: x: " << raw_x << ", y: " << raw_y;
  }
  result.single_zone_pixel_per_dac = {SingleZonePixelPerDac(layout, raw_x), SingleZonePixelPerDac(layout, raw_y)};
  result.multi_zone_pixel_per_dac = {MultiZonePixelPerDac(layout, layout.ois_x, reader, layout.reference_code_x),
                                     MultiZonePixelPerDac(layout, layout.ois_y, reader, layout.reference_code_y)};
  if (const auto& offsets = layout.auxiliary_offsets) {
    result.auxiliary_values = {reader.Word(offsets->first), reader.Word(offsets->second)};
  }
  return reader.Finish(std::move(result));
}

}  // namespace rezaz
