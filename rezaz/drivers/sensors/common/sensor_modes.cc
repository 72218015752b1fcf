#include "rezaz/drivers/sensors/common/sensor_modes.h"

#include <utility>

#include "fmt/format.h"
#include "rezaz/api/status/status_builder.h"

namespace rezaz {

using rezaz_api::SensorModeInfo;
using rezaz_api::SensorTransition;

std::shared_ptr<const ActiveSensorMode> SensorModes::Get() const {
  MutexLock lock(mutex_);
  return current_mode_;
}

Status SensorModes::Change(absl::FunctionRef<void(ActiveSensorMode&)> change) {
  MutexLock lock(mutex_);
  if (current_mode_ == nullptr) return FailedPreconditionError("Sensor mode not set");
  auto changed = std::make_shared<ActiveSensorMode>(*current_mode_);
  change(*changed);
  current_mode_ = std::move(changed);
  return OkStatus();
}

std::shared_ptr<const SensorModeInfo> SensorModes::FindModeInfo(bool is_virtual) const {
  MutexLock lock(mutex_);
  if (is_virtual) return virtual_mode_info_;
  if (current_mode_ == nullptr) return nullptr;
  return {current_mode_, &current_mode_->info};
}

std::shared_ptr<const SensorModeInfo> SensorModes::GetModeInfo(bool is_virtual) const {
  std::shared_ptr<const SensorModeInfo> mode_info = FindModeInfo(is_virtual);
  CHECK(mode_info != nullptr) << (is_virtual ? "Virtual mode info is not set" : "Mode info is not set");
  return mode_info;
}

void SensorModes::SetVirtualDriver(SensorDriver* virtual_driver) {
  CHECK(virtual_driver != nullptr) << setup_.name << " virtual driver is nullptr";
  auto mode_info = std::make_shared<const SensorModeInfo>(virtual_driver->GetModeInfo().value());
  MutexLock lock(mutex_);
  virtual_driver_ = virtual_driver;
  virtual_mode_info_ = std::move(mode_info);
}

SensorDriver* SensorModes::virtual_driver() const {
  MutexLock lock(mutex_);
  return virtual_driver_;
}

void SensorModes::SetTransitionIndex(int32_t index) {
  MutexLock lock(mutex_);
  transition_index_ = index;
}

std::optional<int32_t> SensorModes::GetTransitionIndex() const {
  MutexLock lock(mutex_);
  return transition_index_;
}

void SensorModes::SetCameraId(const CameraId& camera) {
  if (camera.GetCameraCharacteristics() == nullptr) return;
  const bool is_own = camera.GetModuleSpec().instance == setup_.module.module_spec.instance;
  MutexLock lock(mutex_);
  (is_own ? camera_number_ : virtual_camera_number_) = camera.GetVorivuCameraHalIdDeprecated();
}

std::optional<uint32_t> SensorModes::GetCameraIdentity() const {
  MutexLock lock(mutex_);
  return active_virtual_state_.value_or(false) && virtual_camera_number_ ? virtual_camera_number_ : camera_number_;
}

void SensorModes::SetVirtualState(std::optional<bool> is_virtual) {
  MutexLock lock(mutex_);
  active_virtual_state_ = is_virtual;
}

Status SensorModes::Set(std::shared_ptr<const ActiveSensorMode> mode, bool load) {
  is_loaded_ = false;
  if (load) RETURN_IF_ERROR(LoadModeSettings(*mode, /*synchronous=*/false));
  MutexLock lock(mutex_);
  transition_index_ = mode->transition_index;
  current_mode_ = std::move(mode);
  return OkStatus();
}

void SensorModes::Reset() {
  is_loaded_ = false;
  MutexLock lock(mutex_);
  current_mode_ = nullptr;
  transition_index_.reset();
  active_virtual_state_.reset();
}

Status SensorModes::EnsureLoaded(bool synchronous) {
  const auto mode = Get();
  if (mode == nullptr) return FailedPreconditionError("Sensor not configured");
  return is_loaded_ ? OkStatus() : LoadModeSettings(*mode, synchronous);
}

Status SensorModes::LoadModeSettings(const ActiveSensorMode& active, bool synchronous) {
  if (setup_.product->Bypasses("LoadModeSettings")) {
    is_loaded_ = true;
    return OkStatus();
  }
  const PerfTrace trace = setup_.Step("Sensor: Load mode settings ");
  const rezaz_api::SensorMode& mode = active.mode;
  SensorProgram program = bus_.NewProgram();
  program.WriteBurstSettings(mode.settings, setup_.registers, bus_.burst_data_bytes());
  if (active.uses_alternative_mipi_rate) {
    program.Set(mode.alternative_mipi->settings);
    LOG(INFO) << setup_.name << " uses alternative MIPI rate " << active.info.mipi_rate / 1e6
              << LinkRateUnit(setup_.module);
  }
  if (active.uses_alternative_dbr_rate) {
    program.Set(mode.alternative_dbr->settings);
    LOG(INFO) << setup_.name << " uses alternative DBR rate " << active.info.dbr_rate_mhz << " MHz";
  }
  WriteModeId(mode.output.mode_id, program);

  if (synchronous) {
    RETURN_IF_ERROR(bus_.SubmitIoEntries(program));
    LOG(INFO) << setup_.name << " init and mode setting done.";
    if (setup_.setmode_callback) setup_.setmode_callback();
  } else {
    RETURN_IF_ERROR(bus_.SubmitSettings({SensorTransaction::kModeSettings, "set mode", "mode settings"}, program));
  }
  is_loaded_ = true;
  SetVirtualState(mode.virtual_state);
  return OkStatus();
}

void SensorModes::WriteModeId(std::optional<uint8_t> id, SensorProgram& program) const {
  const SensorControlRegisters& registers = setup_.registers;
  if (!id || !registers.mode_id) return;
  LOG(INFO) << setup_.name << " write mode id " << int{*id};
  if (!registers.HasWideRegisters()) return program.Set(registers.mode_id->address, *id);
  program.Set(registers.page_select, registers.mode_id->page);
  program.Set(registers.mode_id->address, *id << 8);
  program.Set(registers.page_select, registers.default_page);
}

bool SensorModes::NeedsTransition(bool to_virtual) const {
  MutexLock lock(mutex_);
  return current_mode_ != nullptr && current_mode_->HasTransitions() && active_virtual_state_ != to_virtual;
}

const SensorTransition* SensorModes::FindTransition(const ActiveSensorMode& active, bool to_virtual) const {
  const std::vector<SensorTransition>& transitions = active.mode.transition_info;
  if (transitions.size() < 2) return nullptr;
  const SensorDriver* const twin = virtual_driver();
  CHECK(!to_virtual || twin != nullptr) << setup_.name << " virtual driver is nullptr";
  const std::optional<int32_t> index = to_virtual ? twin->GetTransitionIndex() : GetTransitionIndex();
  CHECK(index && *index < transitions.size()) << setup_.name << " has no such transition";
  return &transitions[*index];
}

void SensorModes::AppendSwitchToPhysical(const ActiveSensorMode& active, SensorProgram& program) const {
  const rezaz_api::SensorMode& mode = active.mode;
  WriteModeId(mode.output.mode_id, program);
  if (const SensorTransition* transition = FindTransition(active, /*to_virtual=*/false)) {
    program.Set(transition->settings);
  } else if (mode.virtual_transition_setting) {
    program.Set(mode.virtual_transition_setting->to_physical);
  }
  if (active.uses_alternative_mipi_rate) program.Set(mode.alternative_mipi->settings);
  if (active.uses_alternative_dbr_rate) program.Set(mode.alternative_dbr->settings);
}

void SensorModes::AppendSwitchToVirtual(const ActiveSensorMode& active, SensorProgram& program) const {
  const rezaz_api::SensorMode& mode = active.mode;
  const SensorControlRegisters& registers = setup_.registers;
  if (const SensorTransition* transition = FindTransition(active, /*to_virtual=*/true)) {
    if (const auto source = transition->source_mode_index) WriteModeId(setup_.modes[*source].output.mode_id, program);
    program.Set(transition->settings);
  } else {
    if (mode.alternative_output) WriteModeId(mode.alternative_output->mode_id, program);
    if (mode.virtual_transition_setting) program.Set(mode.virtual_transition_setting->to_virtual);
  }
  if (registers.qbc_remosaic && !setup_.debug.qbc_remosaic) {
    LOG(INFO) << setup_.name << " set QBC remosaic mode setting as 0";
    program.Set(*registers.qbc_remosaic, 0);
  }
  if (const auto info = FindModeInfo(/*is_virtual=*/true)) program.Set(info->alternative_mipi_settings);
  if (!active.xtc_enabled) return;
  const auto& xtc = *registers.xtc;
  LOG(INFO) << fmt::format("{} xtc_pos enable mode 0x{:x} xtc enable page 0x{:x} offset 0x{:x}", setup_.name,
                           xtc.enable_value, xtc.enable_page, xtc.enable_offset);
  program.Set(registers.page_select, xtc.enable_page);
  program.Set(xtc.enable_offset, xtc.enable_value);
  program.Set(registers.page_select, registers.default_page);
}

void SensorModes::LoadVirtualTransitionSettings(bool transit_to_virtual, SensorProgram& program) {
  LOG(INFO) << setup_.name << " Load virtual transition settings, transit_to_virtual " << transit_to_virtual;
  if (setup_.registers.transition_prepare) program.Set(*setup_.registers.transition_prepare, 0);
  if (transit_to_virtual) {
    AppendSwitchToVirtual(*Get(), program);
  } else {
    AppendSwitchToPhysical(*Get(), program);
  }
  SetVirtualState(transit_to_virtual);
}

const SensorRegisterSettings* SensorModes::GetPostSwitchSettings(bool transit_to_virtual) const {
  const auto mode = Get();
  const SensorTransition* const transition = FindTransition(*mode, transit_to_virtual);
  if (transition == nullptr || transition->post_switch_settings.empty()) return nullptr;
  // The table's own record, which outlives every ActiveSensorMode.
  const size_t index = transition - mode->mode.transition_info.data();
  return &setup_.modes[mode->info.mode_index].transition_info[index].post_switch_settings;
}

}  // namespace rezaz
