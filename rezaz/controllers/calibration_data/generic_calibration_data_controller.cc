#include "rezaz/controllers/calibration_data/generic_calibration_data_controller.h"

#include <fmt/format.h>

#include <algorithm>

#include "rezaz/api/log/log.h"
#include "rezaz/api/properties/sensor_module_properties.h"
#include "rezaz/api/properties/system_properties.h"
#include "rezaz/api/status/status_builder.h"
#include "rezaz/controllers/calibration_data/module_calibration_dump.h"
#include "rezaz/controllers/calibration_data/replacement_module.h"
#include "rezaz/drivers/eeprom/eeprom_driver.h"

namespace rezaz {
namespace {

constexpr struct FocusTags {
  ModuleSpec camera;
  FatpTag infinity;
  FatpTag macro;
} kFocusTags[] = {
    {{CameraPosition::kFront, LensType::kNormal}, FatpTag::kFrontInfinityDac, FatpTag::kFrontMacroDac},
    {{CameraPosition::kRear, LensType::kNormal}, FatpTag::kRearInfinityDac, FatpTag::kRearMacroDac},
    {{CameraPosition::kRear, LensType::kWide}, FatpTag::kRearWideInfinityDac, FatpTag::kRearWideMacroDac},
    {{CameraPosition::kRear, LensType::kTele}, FatpTag::kRearTeleInfinityDac, FatpTag::kRearTeleMacroDac},
};

constexpr uint8_t kKnownRevisions[] = {0x00, 0x01, 0x02, 0x03, 0x10, 0x11, 0x12,
                                       0x13, 0x20, 0x21, 0x30, 0x40, 0x41, 0xFF};

StatusOr<EepromImage> GetImage(const EepromDriver& eeprom) {
  StatusOr<EepromImage> image = eeprom.GetData();
  if (!image.ok())
    LOG(ERROR) << "Fail to cache calibration data due to error in getting EEPROM raw data " << image.status();
  return image;
}

}  // namespace

GenericCalibrationDataController::GenericCalibrationDataController(const std::shared_ptr<EepromDriver>& eeprom,
                                                                   const CalibrationDataConfig* config,
                                                                   const std::string& dump_directory)
    : config_(*config), data_(*config, GetImage(*eeprom)) {
  is_service_replacement_module_ = IsReplacementModule(config_, data_.geo, GetFatpEntries());
  WriteReplacementFlags(config_, is_service_replacement_module_);

  const bool factory_mode = kFactoryTest.Get();
  if (factory_mode) PublishFatpProperties();
  if (factory_mode || kDumpSensorEepromData.Get()) {
    DumpModuleCalibration(config_, data_, eeprom->GetDataBlocks(), dump_directory);
  }
}

template <typename Result>
Result GenericCalibrationDataController::ForSetting(const float* setting,
                                                    Result ModuleCalibration::PerSetting::* kind) const {
  const float wanted = setting != nullptr ? *setting : setting_;
  for (const auto& [value, records] : data_.per_setting) {
    if (value == wanted) return records.*kind;
  }
  return NotFoundError("Value not found");
}

StatusOr<AutoFocusCalibration> GenericCalibrationDataController::GetAutoFocusCalibration(const float* setting) const {
  return ForSetting(setting, &ModuleCalibration::PerSetting::auto_focus);
}

StatusOr<std::vector<PdafCalibration>> GenericCalibrationDataController::GetPdafCalibration(
    const float* setting) const {
  return ForSetting(setting, &ModuleCalibration::PerSetting::pdaf);
}

StatusOr<LensShadingCalibration> GenericCalibrationDataController::GetLensShadingCalibration(
    const float* setting) const {
  return ForSetting(setting, &ModuleCalibration::PerSetting::lens_shading);
}

StatusOr<std::vector<FatpEntry>> GenericCalibrationDataController::GetFatpEntries() const {
  const FocusTags* const tags = std::ranges::find(kFocusTags, config_.camera_id, &FocusTags::camera);
  if (!data_.fatp.ok() || tags == std::end(kFocusTags) || !HasData(config_.auto_focus)) return data_.fatp;

  ASSIGN_OR_RETURN(const AutoFocusCalibration focus, data_.per_setting.at(0).auto_focus);
  std::vector<FatpEntry> entries = *data_.fatp;
  entries.push_back({tags->infinity, fmt::format("0x{:x}", static_cast<uint32_t>(focus.infinity_select_dac))});
  entries.push_back({tags->macro, fmt::format("0x{:x}", static_cast<uint32_t>(focus.macro_select_dac))});
  return entries;
}

std::optional<uint8_t> GenericCalibrationDataController::GetModuleRevision() const {
  const std::vector<FatpEntry> entries = GetFatpEntries().value_or(std::vector<FatpEntry>());
  const auto entry = std::ranges::find(entries, FatpTag::kModuleRevision, &FatpEntry::tag);
  if (entry == entries.end()) return std::nullopt;

  const std::optional<uint8_t> revision = ParseFatpNumber<uint8_t>(entry->value);
  if (!revision) {
    LOG(ERROR) << "Failed to parse module revision string '" << entry->value << "' as uint8_t";
  } else if (std::ranges::count(kKnownRevisions, *revision) == 0) {
    LOG(ERROR) << fmt::format("Unknown module revision value: 0x{:x}", *revision);
    return std::nullopt;
  }
  return revision;
}

void GenericCalibrationDataController::PublishFatpProperties() const {
  LOG(INFO) << config_.name << " FATP mode is enabled, will set FATP system properties.";
  const StatusOr<std::vector<FatpEntry>> entries = GetFatpEntries();
  if (!entries.ok()) {
    LOG(ERROR) << "There was an error while setting FATP system properties for " << config_.name << ". "
               << entries.status();
    return;
  }
  for (const auto& [tag, value] : *entries) {
    const StatusOr<std::string> key = GetFatpSystemPropertyKey(tag);
    if (!key.ok()) {
      LOG(INFO) << "Skipping FATP tag " << static_cast<int32_t>(tag) << " as it has no system property key";
      continue;
    }
    LOG(INFO) << *key << " : " << value;
    if (const Status status = SetFatpSystemProperty(tag, value); !status.ok()) {
      LOG(ERROR) << config_.name << "Error setting property key: " << *key << " with value: " << value << "; "
                 << status;
    }
  }
}

}  // namespace rezaz
