/*
 * Turns calibration data into register writes for the sensor. Set stores the data and drops a part
 * that cannot be used; LoadCalibrationData gathers the rest into one program and submits it, and a
 * flag keeps later calls from writing again until OnRegistersLost clears it. Set leaves that flag
 * alone, so data that arrives after a load waits for the next one. ReadBack reads the same
 * registers for the log, while GetHotPixelMap answers from the provider built in Set.
 */
#include "rezaz/drivers/sensors/common/sensor_calibration.h"

#include <utility>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

void SensorCalibration::Set(CalibrationData data) {
  data_ = std::move(data);
  // A table of exactly burst_data_bytes() is kept, and one byte more drops it. AppendQsc then
  // finds no data and writes the disable value.
  if (registers_.qsc_registers && data_.qsc && std::ssize(data_.qsc->data) > bus_.burst_data_bytes()) {
    LOG(ERROR) << setup_.name << " burst size limited exceed " << bus_.burst_data_bytes() << " by a QSC table of "
               << data_.qsc->data.size() << " bytes";
    data_.qsc.reset();
  }
  // Cleared before the early return, or data without a static list would leave the map of the
  // previous data in use.
  hot_pixels_.reset();
  if (!data_.static_dpc) return;
  if (auto provider = SensorHotPixelMapProvider::Create(*data_.static_dpc); provider.ok()) {
    hot_pixels_ = *std::move(provider);
  } else {
    LOG(ERROR) << setup_.name << " " << provider.status();
    // Also keeps AppendStaticDpc from writing a list that the provider refused.
    data_.static_dpc.reset();
  }
}

// Packs each value high byte first: 300 is 0x012C and becomes 0x01, 0x2C for 16-bit registers, and
// just 0x2C for 8-bit ones. A float holds every 16-bit whole number exactly, so byte lists pass
// through the loop variable unchanged.
template <typename Values>
void SensorCalibration::AppendBurstWrite(std::string_view name, uint64_t address, const Values& values,
                                         SensorProgram& program) const {
  std::vector<uint8_t> bytes;
  for (const float exact : values) {
    const auto value = SaturatingCast<uint16_t>(exact);
    if (registers_.HasWideRegisters()) bytes.push_back(value >> 8);
    bytes.push_back(value & 0xFF);
  }
  program.AppendBurstWrite(name, address, std::move(bytes), bus_.burst_data_bytes());
}

void SensorCalibration::AppendPdaf(SensorProgram& program) const {
  for (const size_t page : {0, 1}) {
    const auto& gains = page == 0 ? data_.pdaf->left_gain_map : data_.pdaf->right_gain_map;
    uint64_t address = (*registers_.lrc_bases)[page];
    if (registers_.supports_burst && setup_.debug.pdaf_calibration_burst) {
      AppendBurstWrite("Pdaf", address, gains, program);
      continue;
    }
    for (const float gain : gains) {
      const auto value = SaturatingCast<uint16_t>(gain);
      LOG(VERBOSE) << fmt::format("LRC page = {}, offset = 0x{:x} , value = {}", page, address, value);
      // Each gain takes one address, whatever the register width: the gain at index 2 goes to base
      // + 2.
      program.Set(address++, value, "Pdaf");
    }
  }
}

void SensorCalibration::AppendQsc(SensorProgram& program) const {
  const bool on = setup_.debug.qsc_enabled && data_.qsc;
  if (on) {
    LOG(INFO) << setup_.name << " apply qsc calibration data";
    program.AppendBurstWrite("qsc_table", registers_.qsc_registers->qsc_table, data_.qsc->data,
                             bus_.burst_data_bytes());
  } else if (setup_.debug.qsc_enabled) {
    LOG(WARNING) << setup_.name << " QSC data is not provided, disabling QSC";
  }
  // Written in every case, so a correction left on is switched off when the table is missing or
  // the property forbids it. It follows the table, so that the sensor is not told to use one that
  // has yet to come.
  AppendQscEnable(on, program);
}

void SensorCalibration::AppendQscEnable(bool on, SensorProgram& program) const {
  const SensorControlRegisters::Qsc& qsc = *registers_.qsc_registers;
  LOG(INFO) << setup_.name << (on ? " enable qsc calibration" : " disable qsc calibration");
  program.Set(qsc.qsc_enable, on ? qsc.enable_value : qsc.disable_value, "qsc_enable");
}

void SensorCalibration::AppendStaticDpc(SensorProgram& program) const {
  program.Set(registers_.static_dpc->static_dpc_pixel_count, data_.static_dpc->pixel_count, "static_dpc_pixel_count");
  uint64_t address = registers_.static_dpc->data;
  if (registers_.supports_burst) return AppendBurstWrite("Dpc", address, data_.static_dpc->data, program);
  for (const uint8_t byte : data_.static_dpc->data) program.Set(address++, byte, "Dpc");
}

Status SensorCalibration::LoadCalibrationData(bool wait_for_completion) {
  if (calibration_loaded_) {
    LOG(INFO) << setup_.name << " Calibration data has been set already";  // by its twin
    return OkStatus();
  }
  const PerfTrace trace = setup_.Step("Sensor: Load calibration data ");
  SensorProgram program = bus_.NewProgram();
  if (registers_.lrc_bases && data_.pdaf) AppendPdaf(program);
  // Needs no check of data_.qsc, since AppendQsc has a disable value to write even without a
  // table.
  if (registers_.qsc_registers) AppendQsc(program);
  if (registers_.static_dpc && data_.static_dpc) AppendStaticDpc(program);
  if (!program.empty() && wait_for_completion) {
    RETURN_IF_ERROR(bus_.SubmitIoEntries(program));
    LOG(INFO) << setup_.name << " load calibration data success.";
  } else if (!program.empty()) {
    RETURN_IF_ERROR(bus_.SubmitSettings(
        {SensorTransaction::kCalibration, "load calibration data", "load calibration data"}, program));
  }
  // Reached only when no submission failed, so a refused one is tried again by the next call. An
  // empty program counts as loaded too. Without waiting, the flag means submitted, not completed.
  calibration_loaded_ = true;
  return OkStatus();
}

void SensorCalibration::ReadBackQsc() const {
  if (!registers_.qsc_registers) {
    LOG(WARNING) << setup_.name << " Registers for QSC calibrations are not provided";
  } else if (!bus_.ReadRegisters(registers_.qsc_registers->qsc_table, data_.qsc->data.size()).ok()) {
    LOG(WARNING) << setup_.name << " read QSC calibration registers error";
  }
}

void SensorCalibration::ReadBack() const {
  if (!setup_.debug.calibration_log || !calibration_loaded_) return;
  const auto dump = [this](std::string_view title, uint64_t address, size_t count, std::string_view failure) {
    LOG(INFO) << setup_.name << title;
    if (const Status status = bus_.ReadRegisters(address, count); !status.ok()) {
      LOG(WARNING) << setup_.name << failure << status;
    }
  };
  if (setup_.debug.qsc_enabled && data_.qsc) ReadBackQsc();
  if (registers_.lrc_bases && data_.pdaf) {
    const auto [left, right] = *registers_.lrc_bases;
    dump(" dump left pdaf gain data..", left, data_.pdaf->left_gain_map.size(),
         " failed to read left pdaf gain data: ");
    dump(" dump right pdaf gain data..", right, data_.pdaf->right_gain_map.size(),
         " failed to read right pdaf gain data: ");
  }
  if (registers_.static_dpc && data_.static_dpc) {
    const size_t size = data_.static_dpc->data.size();
    dump(" dump static dpc count: ", registers_.static_dpc->static_dpc_pixel_count, 1, " failed to read dpc count: ");
    dump(StrCat(" dump static dpc data, size: ", size), registers_.static_dpc->data, size,
         " failed to read dpc data: ");
  }
}

std::optional<std::vector<int32_t>> SensorCalibration::GetHotPixelMap(const rezaz_api::SensorModeInfo& mode) {
  if (!hot_pixels_) return std::nullopt;
  const Size size = mode.output.image.size;
  // A factor of 0 becomes 1, which keeps the divisions below defined. With a factor of 2, a crop
  // offset of (9, 6) becomes (4, 3): the division drops the remainder, and the x factor serves
  // both axes.
  HotPixelMapOptions options = {std::max(mode.binning_factor.x, 1), size.width, size.height};
  if (mode.crop_offset != Point()) {
    options.crop_offset = {mode.crop_offset.x / options.binning_factor, mode.crop_offset.y / options.binning_factor};
  }
  StatusOr<std::vector<int32_t>> map = hot_pixels_->GetHotPixelMap(options);
  if (map.ok()) return *std::move(map);
  LOG_EVERY_N_SEC(WARNING, 5) << setup_.name << " " << map.status();
  return std::nullopt;
}

}  // namespace rezaz
