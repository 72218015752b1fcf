#include "rezaz/drivers/sensors/common/sensor_calibration.h"

#include <utility>

#include "rezaz/api/status/status_builder.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {

void SensorCalibration::Set(SensorCalibrationData data) {
  data_ = std::move(data);
  if (registers_.qsc_registers && data_.qsc && std::ssize(data_.qsc->data) > bus_.burst_data_bytes()) {
    LOG(ERROR) << setup_.name << " QSC table of " << data_.qsc->data.size() << " bytes: burst size limited exceed "
               << bus_.burst_data_bytes();
    data_.qsc.reset();
  }
  hot_pixels_.reset();
  if (!data_.static_dpc) return;
  if (auto provider = SensorHotPixelMapProvider::Create(*data_.static_dpc); provider.ok()) {
    hot_pixels_ = *std::move(provider);
  } else {
    LOG(ERROR) << setup_.name << " " << provider.status();
    data_.static_dpc.reset();
  }
}

template <typename Values>
void SensorCalibration::AppendValues(std::string_view name, uint64_t address, const Values& values, bool burst,
                                     SensorProgram& program) const {
  std::vector<uint8_t> bytes;
  for (const float exact : values) {
    const auto value = SaturatingCast<uint16_t>(exact);
    if (!burst) {
      program.Set(address++, value, name);
      continue;
    }
    if (registers_.HasWideRegisters()) bytes.push_back(value >> 8);
    bytes.push_back(value & 0xFF);
  }
  if (burst) program.AppendBurstWrite(name, address, std::move(bytes), bus_.burst_data_bytes());
}

void SensorCalibration::AppendQsc(SensorProgram& program) const {
  const SensorControlRegisters::Qsc& qsc = *registers_.qsc_registers;
  const bool on = setup_.debug.qsc_enabled && data_.qsc;
  if (on) {
    LOG(INFO) << setup_.name << " apply qsc calibration data";
    program.AppendBurstWrite("qsc_table", qsc.qsc_table, data_.qsc->data, bus_.burst_data_bytes());
  } else if (setup_.debug.qsc_enabled) {
    LOG(WARNING) << setup_.name << " QSC data is not provided, disabling QSC";
  }
  LOG(INFO) << setup_.name << (on ? " enable qsc calibration" : " disable qsc calibration");
  program.Set(qsc.qsc_enable, on ? qsc.enable_value : qsc.disable_value, "qsc_enable");
}

Status SensorCalibration::LoadCalibrationData(bool wait_for_completion) {
  if (is_loaded_) {
    LOG(WARNING) << setup_.name << " Calibration data has been set already";
    return OkStatus();
  }
  const PerfTrace trace = setup_.Step("Sensor: Load calibration data ");
  SensorProgram program = bus_.NewProgram();
  if (registers_.lrc_bases && data_.pdaf) {
    const bool burst = registers_.supports_burst && setup_.debug.pdaf_calibration_burst;
    AppendValues("Pdaf", (*registers_.lrc_bases)[0], data_.pdaf->left_gain_map, burst, program);
    AppendValues("Pdaf", (*registers_.lrc_bases)[1], data_.pdaf->right_gain_map, burst, program);
  }
  if (registers_.qsc_registers) AppendQsc(program);
  if (registers_.static_dpc && data_.static_dpc) {
    program.Set(registers_.static_dpc->static_dpc_pixel_count, data_.static_dpc->pixel_count, "static_dpc_pixel_count");
    AppendValues("Dpc", registers_.static_dpc->data, data_.static_dpc->data, registers_.supports_burst, program);
  }
  if (!program.empty() && wait_for_completion) {
    RETURN_IF_ERROR(bus_.SubmitAndWait(SensorTransaction::kOther, program));
    LOG(INFO) << setup_.name << " load calibration data success.";
  } else if (!program.empty()) {
    RETURN_IF_ERROR(bus_.SubmitSettings({SensorTransaction::kCalibration, "load calibration data"}, program));
  }
  is_loaded_ = true;
  return OkStatus();
}

void SensorCalibration::ReadBack() const {
  if (!setup_.debug.calibration_log || !is_loaded_) return;
  const auto dump = [this](std::string_view what, uint64_t address, size_t count) {
    LOG(INFO) << setup_.name << " dump " << what << ", size: " << count;
    if (const Status status = bus_.ReadRegisters(address, count); !status.ok()) {
      LOG(WARNING) << setup_.name << " failed to read " << what << ": " << status;
    }
  };
  if (registers_.qsc_registers && setup_.debug.qsc_enabled && data_.qsc) {
    dump("QSC calibration registers", registers_.qsc_registers->qsc_table, data_.qsc->data.size());
  }
  if (registers_.lrc_bases && data_.pdaf) {
    dump("left pdaf gain data", (*registers_.lrc_bases)[0], data_.pdaf->left_gain_map.size());
    dump("right pdaf gain data", (*registers_.lrc_bases)[1], data_.pdaf->right_gain_map.size());
  }
  if (registers_.static_dpc && data_.static_dpc) {
    dump("static dpc count", registers_.static_dpc->static_dpc_pixel_count, 1);
    dump("static dpc data", registers_.static_dpc->data, data_.static_dpc->data.size());
  }
}

std::optional<std::vector<int32_t>> SensorCalibration::GetHotPixelMap(const rezaz_api::SensorModeInfo& mode) {
  if (!hot_pixels_) return std::nullopt;
  HotPixelMapOptions options = {std::max(mode.binning_factor.x, 1), mode.output.image.size};
  if (mode.crop_offset != Point()) {
    options.crop_offset = {mode.crop_offset.x / options.binning_factor, mode.crop_offset.y / options.binning_factor};
  }
  StatusOr<std::vector<int32_t>> map = hot_pixels_->GetHotPixelMap(options);
  if (map.ok()) return *std::move(map);
  LOG_EVERY_N_SEC(WARNING, 5) << setup_.name << " " << map.status();
  return std::nullopt;
}

}  // namespace rezaz
