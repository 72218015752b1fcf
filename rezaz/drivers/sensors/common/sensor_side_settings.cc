#include "rezaz/drivers/sensors/common/sensor_side_settings.h"

#include <algorithm>
#include <fstream>

#include "absl/container/inlined_vector.h"
#include "fmt/format.h"
#include "rezaz/api/properties/property.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/util/enum.h"
#include "rezaz/api/util/file.h"
#include "rezaz/api/util/saturating_cast.h"

namespace rezaz {
namespace {

using rezaz_api::PdafDodudType;

constexpr Property<int32_t> kForcedMergerSelect{
    "vendor.camera.debug.force_v2_dodud", 0,
    "what the dodud merger selects with enable_dodud_v2s, 0 or 1; 2: in turns, frame by frame"};

constexpr size_t kMaxPdWindows = 8;
constexpr uint32_t kShortExposure = 0;
constexpr uint32_t kLongExposure = 2;
constexpr int32_t kSolidColorPattern = 1;
constexpr int32_t kBlackPattern = 5;  // a solid colour of zeros
constexpr uint32_t kSeveralImages = rezaz_api::kPostProcessZavav | rezaz_api::kPostProcessDodud |
                                    rezaz_api::kPostProcessVavuzad | rezaz_api::kPostProcessMultiframeHdr;
constexpr uint32_t kWaitInFile = 0xFFFFFFFF;
constexpr std::string_view kTestSettingsDirectory = "/data/vendor/camera/sensor_test_settings/";
constexpr Property<uint32_t> kEnableDpc{"vendor.camera.debug.enable_sensor_dpc", 0,
                                        "in factory tests (persist.vendor.camera.fatp.enable), 1 or 0 switches the "
                                        "sensor's correction of defects at the next frame, which clears the property"};

// Notes `value` as written; false when it was already.
template <typename Written, typename T>
bool Changes(Written& written, const T& value) {
  if (written == value) return false;
  written = value;
  return true;
}

int32_t GetForcedMergerSelect(int64_t frame_number) {
  constexpr int32_t kAlternate = 2;
  const int32_t forced = kForcedMergerSelect.Get();
  return forced == kAlternate ? frame_number & 1 : forced == 1;
}

std::string VavuzadTypeName(uint8_t type) {
  constexpr std::string_view kNames[] = {"Invalid pdaf gain Vavuzad selection", "Low pdaf gain Vavuzad selection",
                                         "High pdaf gain Vavuzad selection"};
  return type < std::size(kNames) ? std::string(kNames[type]) : StrCat(int{type});
}

const SensorRegisterSettings* FindPdSelection(std::span<const SensorControlRegisters::PdSelection> selections,
                                              uint8_t type) {
  const auto found = std::ranges::find(selections, type, &SensorControlRegisters::PdSelection::type);
  return found == selections.end() ? nullptr : &found->settings;
}

}  // namespace

void SensorSideSettings::AppendBeforeExposure(const Frame& frame, SensorProgram& program) const {
  const rezaz_api::SensorPerFrameSettings& settings = frame.settings;
  if (settings.remosaic_white_balance_gains) {
    ApplyWhiteBalanceGains(*settings.remosaic_white_balance_gains, registers_.remosaic_white_balance,
                           rezaz_api::kPostProcessRemosaicWhiteBalance, program);
  }
  if (frame.is_remosaic && frame.xtc_enabled && settings.lens_position) {
    ApplyXtcLensPosition(*settings.lens_position, program);
  }
  if ((frame.mode.post_process & rezaz_api::kPostProcessWhiteBalance) != 0 && settings.white_balance_gains) {
    ApplyWhiteBalanceGains(*settings.white_balance_gains, registers_.white_balance, rezaz_api::kPostProcessWhiteBalance,
                           program);
  }
}

void SensorSideSettings::AppendAfterExposure(const Frame& frame, SensorProgram& program) {
  const rezaz_api::SensorPerFrameSettings& settings = frame.settings;
  const SensorDebugOptions& debug = setup_.debug;
  if (!frame.is_streaming) Forget();  // this list alone must restore the sensor after a resume
  AppendPhaseDetection(frame, program);

  const int32_t pattern = debug.forced_test_pattern != -1 ? debug.forced_test_pattern : settings.test_pattern_mode;
  const auto data = pattern == kBlackPattern ? std::array<int32_t, 4>{} : settings.test_pattern_data;
  if (registers_.test_pattern.data && Changes(written_.test_pattern_data, data)) BuildFourValueSettings(data, program);
  if (registers_.test_pattern.mode != kNoRegister && Changes(written_.test_pattern_mode, pattern)) {
    AppendStreamControl(pattern, frame.mode, program);
  }

  if (registers_.frames_per_request && Changes(written_.frames_per_request, settings.decimation_factor)) {
    program.Set(*registers_.frames_per_request, std::max(settings.decimation_factor, 1) - 1);
  }
  if (debug.factory_test_mode && registers_.dpc_enable) AppendDpcEnable(program);
  if (debug.test_settings_enabled) AddTestSettings(frame.is_remosaic, program);
}

void SensorSideSettings::ApplyWhiteBalanceGains(const rezaz_api::SensorWhiteBalanceGains& gains,
                                                const std::optional<WhiteBalanceRegisters>& layout,
                                                uint32_t post_process, SensorProgram& program) const {
  CHECK(layout) << setup_.name << " cannot find WB gains register setting for sensor post process " << post_process;
  const int32_t base_gain_factor = layout->base_gain_factor;
  CHECK_GT(base_gain_factor, 0) << setup_.name << " base_gain_factor for white balance gain should be greater than 0";
  const auto code = [&](float gain) { return SaturatingCast<uint16_t>(gain * static_cast<float>(base_gain_factor)); };
  const SensorRegisterSetting red = {layout->red, code(gains.r)};
  const SensorRegisterSetting green = {layout->green, code(gains.g)};
  const SensorRegisterSetting blue = {layout->blue, code(gains.b)};
  absl::InlinedVector<SensorRegisterSetting, 4> writes = {red, green, blue};
  if (layout->second_green) writes = {green, red, blue, {*layout->second_green, green.value}};

  const bool hold = setup_.properties.white_balance_hold;
  if (hold) program.Set(registers_.group_hold_start);
  if (registers_.HasWideRegisters()) {
    program.Set(writes);
  } else {
    for (const auto& [address, value] : writes) program.Set(address, value >> 8);
    for (const auto& [address, value] : writes) program.Set(address + 1, value & 0xFF);
  }
  if (hold) program.Set(registers_.group_hold_end);
  if (setup_.debug.verbose_settings_log) {
    LOG(INFO) << fmt::format(
        "{} apply WB gains (hold parameter = {:d}, post process type = {}), R: {}[0x{:x}] G: {}[0x{:x}] B: {}[0x{:x}]",
        setup_.name, hold, post_process, gains.r, red.value, gains.g, green.value, gains.b, blue.value);
  }
}

void SensorSideSettings::ApplyXtcLensPosition(const rezaz_api::SensorLensPosition& lens, SensorProgram& program) const {
  const auto& xtc = *registers_.xtc;
  const double travel = static_cast<double>(lens.macro) - lens.infinity;
  const double way = static_cast<double>(lens.current) - lens.infinity;
  const int32_t position = travel == 0 ? -1 : SaturatingRound<int32_t>(xtc.full_scale_position * way / travel);
  if (position < 0) {
    LOG_EVERY_N_SEC(WARNING, 1) << setup_.name << "xtc_pos lens position " << position << " is invalid.";
    return;
  }
  if (setup_.debug.verbose_settings_log) {
    LOG(INFO) << fmt::format(
        "{} xtc_pos lens position current : {} macro : {} infinity : {} apply xtc lens position : {} position page "
        "0x{:x} offset 0x{:x}",
        setup_.name, lens.current, lens.macro, lens.infinity, position, xtc.position_page, xtc.position_offset);
  }
  program.Set(registers_.page_select, xtc.position_page);
  program.Set(xtc.position_offset, position);
  program.Set(registers_.page_select, registers_.default_page);
}

void SensorSideSettings::AppendPhaseDetection(const Frame& frame, SensorProgram& program) {
  const rezaz_api::SensorPerFrameSettings& settings = frame.settings;
  const SensorDebugOptions& debug = setup_.debug;
  if (registers_.pd_window_base && Changes(written_.pd_rois, settings.pd_rois)) {
    program.Set(BuildRegionWindowSettings(settings.pd_rois));
  }
  if (registers_.pd_exposure && settings.zavav_pd_select && Changes(written_.pd_exposure, *settings.zavav_pd_select)) {
    program.Set(GetPdExposureSettings(*settings.zavav_pd_select));
  }
  if (debug.dodud_merger_override && registers_.dodud_merger_select &&
      Changes(written_.merger_select, GetForcedMergerSelect(frame.frame_number))) {
    LOG(INFO) << setup_.name << " dodud v2s force to : " << *written_.merger_select;
    program.Set(GetDodudMergerSelectSettings(*written_.merger_select));
  }
  if (!frame.is_streaming) return;
  if (!registers_.dodud_pd_select_configs.empty() && settings.dodud_pd_type &&
      Changes(written_.dodud_pd_type, *settings.dodud_pd_type)) {
    program.Set(GetDodudPdSelectSettings(*settings.dodud_pd_type));
  }
  if (!registers_.vavuzad_pd_select_configs.empty() && settings.vavuzad_pd_type &&
      Changes(written_.vavuzad_pd_type, *settings.vavuzad_pd_type)) {
    program.Set(GetVavuzadPdSelectSettings(*settings.vavuzad_pd_type));
  }
}

SensorRegisterSettings SensorSideSettings::BuildRegionWindowSettings(
    const std::vector<rezaz_api::PdafRoi>& rois) const {
  if (rois.size() > kMaxPdWindows) {
    LOG(WARNING) << "Invalid PD ROI size. PD setting is not updated";
    return {};
  }
  SensorRegisterSettings settings;
  uint64_t address = *registers_.pd_window_base;
  for (const rezaz_api::PdafRoi& roi : rois) {
    for (const uint32_t edge : {roi.start_x, roi.start_y, roi.start_x + roi.grid_width * roi.cell_width,
                                roi.start_y + roi.grid_height * roi.cell_height}) {
      settings.push_back({address++, edge >> 8 & 0xFF});
      settings.push_back({address++, edge & 0xFF});
    }
  }
  return settings;
}

SensorRegisterSettings SensorSideSettings::GetPdExposureSettings(uint32_t exposure_index) const {
  if (exposure_index != kShortExposure && exposure_index != kLongExposure) {
    LOG(WARNING) << "Unsupported exposure value:" << exposure_index;
    return {};
  }
  const bool is_short = exposure_index == kShortExposure;
  const std::optional<uint64_t> value =
      is_short ? registers_.pd_exposure->short_value : registers_.pd_exposure->long_value;
  if (!value) LOG(WARNING) << (is_short ? "No PD short exposure value" : "No PD long exposure value");
  if (!value || !registers_.HasWideRegisters()) return {};
  return {{registers_.pd_exposure->address, *value}};
}

std::span<const SensorRegisterSetting> SensorSideSettings::GetDodudPdSelectSettings(PdafDodudType type) const {
  if (const PdafDodudType forced{setup_.debug.dodud_pd_select}; forced != PdafDodudType::kInvalid && forced != type) {
    LOG_EVERY_N_SEC(INFO, 1) << "Overwrite dodud pd type from " << type << " to " << forced;
    type = forced;
  }
  const SensorRegisterSettings* const settings = FindPdSelection(registers_.dodud_pd_select_configs, EnumToValue(type));
  if (settings == nullptr) {
    LOG(WARNING) << "Unsupported dodud pd select value:" << int{EnumToValue(type)};
    return {};
  }
  LOG(INFO) << "dodud update type: " << type;
  return *settings;
}

std::span<const SensorRegisterSetting> SensorSideSettings::GetVavuzadPdSelectSettings(uint8_t type) const {
  if (const uint8_t forced = setup_.debug.vavuzad_pd_select; forced != 0 && forced != type) {
    LOG(WARNING) << "Overwrite vavuzad pd type from" << VavuzadTypeName(type) << " to " << VavuzadTypeName(forced);
    type = forced;
  }
  const SensorRegisterSettings* const settings = FindPdSelection(registers_.vavuzad_pd_select_configs, type);
  if (settings == nullptr) {
    LOG(WARNING) << "Unsupported vavuzad pd select value:" << VavuzadTypeName(type);
    return {};
  }
  LOG(WARNING) << "vavuzad pd update type: " << VavuzadTypeName(type);
  return *settings;
}

std::span<const SensorRegisterSetting> SensorSideSettings::GetDodudMergerSelectSettings(int32_t select) const {
  return (*registers_.dodud_merger_select)[select];
}

void SensorSideSettings::BuildFourValueSettings(const std::array<int32_t, 4>& data, SensorProgram& program) const {
  const auto& pattern = registers_.test_pattern;
  for (size_t i = 0; i < data.size(); ++i) {
    const uint64_t address = (*pattern.data)[i];
    const uint32_t value = static_cast<uint32_t>(data[i]) >> (32 - pattern.data_bits);  // the highest bits count
    if (registers_.register_bits >= pattern.data_bits) {
      program.Set(address, value);
    } else {
      program.Set(address, value >> registers_.register_bits);
      program.Set(address + 1, value & 0xFF);
    }
  }
}

void SensorSideSettings::AppendStreamControl(int32_t pattern, const rezaz_api::SensorModeInfo& mode,
                                             SensorProgram& program) const {
  const auto& registers = registers_.test_pattern;
  if (pattern == kBlackPattern) {
    for (const uint64_t address : registers.cleared_for_black) program.Set(address, 0);
    pattern = kSolidColorPattern;
  }
  const bool alternate = (mode.post_process & kSeveralImages) != 0 && registers.alternate_mode != kNoRegister;
  program.Set(alternate ? registers.alternate_mode : registers.mode, pattern);
  if (registers.cleared_afterwards) program.Set(*registers.cleared_afterwards, 0);
}

void SensorSideSettings::AppendDpcEnable(SensorProgram& program) const {
  const std::optional<uint32_t> value = kEnableDpc.Find();
  if (!value) return;
  if (!SystemProperties::GetInstance().Set(kEnableDpc.name, "").ok()) {
    LOG(WARNING) << setup_.name << ": Failed to clear enable sensor DPC property";
  }
  LOG(INFO) << setup_.name << ": dpc_enable:" << *value;
  if (*value > 1) {
    LOG(WARNING) << setup_.name << ": dpc_enable value is not allowed:" << *value;
    return;
  }
  program.Set(*registers_.dpc_enable, *value, "dpc_enable");
}

void SensorSideSettings::AddTestSettings(bool remosaic, SensorProgram& program) const {
  const std::string path = StrCat(kTestSettingsDirectory, setup_.name, remosaic ? "_RM" : "");
  std::ifstream file(DevicePath(path));
  if (!file) {
    LOG(WARNING) << setup_.name << " failed to open test setting file " << path;
    return;
  }
  LOG(INFO) << setup_.name << " adding test settings: ";
  for (uint32_t address = 0, value = 0; file >> std::hex >> address >> value;) {
    LOG(INFO) << fmt::format(" 0x{:x} 0x{:x}", address, value);
    program.Set(address == kWaitInFile ? kNoRegister : address, value);
  }
}

}  // namespace rezaz
